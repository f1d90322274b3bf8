/*
 * Runs FillPolygon on small images and compares the result with fixed bytes or pictures. Draw
 * turns contours into the pointer and count arrays that FillPolygon takes and hands back the
 * image. Picture turns one-channel bytes into text, so a failed case can be read as a drawing. The
 * two smooth outline tests compare exact bytes, the table of cases compares pictures, and the last
 * test feeds random contours without looking at the result.
 */
#include "image/vrkcv/polygon.h"

#include <gmock/gmock.h>

#include <random>
#include <string>
#include <vector>

namespace {

using vrk::cv::arm::FillPolygon;
using vrk::cv::arm::Point;
using Contour = std::vector<Point>;
using Bytes = std::vector<uint8_t>;

// C is the number of interleaved channels. The pointers handed to FillPolygon point into contours,
// which has to stay unchanged until the call returns.
template <int C = 1>
Bytes Draw(int height, int width, const std::vector<Contour>& contours, int line_type, int colour = 255, int shift = 0,
           Point offset = {0, 0}, Bytes image = {}) {
  // The cast comes first so that the product is formed in size_t. Bytes that resize adds are 0, so
  // the default image starts out black.
  image.resize(size_t(height) * width * C);
  std::vector<const Point*> points;
  std::vector<int> counts;
  for (const Contour& contour : contours) {
    points.push_back(contour.data());
    counts.push_back(static_cast<int>(contour.size()));
  }
  // The channels get different values, 255, 127 and 63 for a colour of 255, so swapped channels
  // would show. With C = 1 the first one matters.
  const int colours[3] = {colour, colour / 2, colour / 4};
  FillPolygon<C>(height, width, width, image.data(), points.data(), counts.data(), static_cast<int>(points.size()),
                 colours, line_type, shift, offset);
  return image;
}

// Marks every pixel above 0.
std::string Picture(const Bytes& image, int width) {
  std::string picture;
  for (size_t i = 0; i < image.size(); ++i) {
    picture += image[i] ? '#' : '.';
    // A row ends after every width bytes, which fits one-channel images only.
    if ((i + 1) % width == 0) picture += '\n';
  }
  return picture;
}

TEST(Polygon, SmoothOutlineAroundASquare) {
  const Bytes image = Draw(12, 12, {{{3, 3}, {8, 3}, {8, 8}, {3, 8}}}, 16);
  // These are rows and columns 2 to 9 of the image: the square from 3 to 8 and a ring of one pixel
  // around it. The values differ from side to side, so the table cannot be mirrored.
  const Bytes expected[8] = {{0, 25, 51, 53, 53, 53, 27, 0},         {25, 255, 255, 255, 255, 255, 255, 31},
                             {51, 255, 255, 255, 255, 255, 255, 58}, {53, 255, 255, 255, 255, 255, 255, 58},
                             {53, 255, 255, 255, 255, 255, 255, 58}, {53, 255, 255, 255, 255, 255, 255, 58},
                             {27, 209, 233, 232, 232, 234, 212, 33}, {0, 31, 58, 58, 58, 58, 33, 0}};
  for (int y = 0; y < 12; ++y)
    for (int x = 0; x < 12; ++x) {
      const bool near = x >= 2 && x < 10 && y >= 2 && y < 10;
      EXPECT_EQ(image[12 * y + x], near ? expected[y - 2][x - 2] : 0) << x << "," << y;
    }
  const Bytes colour = Draw<3>(12, 12, {{{3, 3}, {8, 3}, {8, 8}, {3, 8}}}, 16);
  for (int c = 0; c < 3; ++c) {
    // 255 >> c gives 255, 127 and 63, the same values as the divisions in Draw, so each channel of
    // the colour image must equal a grey image drawn with that value.
    const Bytes channel = Draw(12, 12, {{{3, 3}, {8, 3}, {8, 8}, {3, 8}}}, 16, 255 >> c);
    for (size_t i = 0; i < channel.size(); ++i) ASSERT_EQ(colour[3 * i + c], channel[i]);
  }
}

// One side rises, one falls and one is steep; two are clipped.
TEST(Polygon, SmoothOutlineAroundATriangle) {
  // clang-format off
  const uint8_t expected[12][14] = {
      {  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0},
      {  0,   0,   0,   0,   0,   0,   0,   0,   6,  29,   2,   0,   0,   0},
      {  0,   0,   0,   0,   0,   0,  12,  79, 205, 255,  35,   0,   0,   0},
      {  0,   0,   0,   0,  20, 103, 216, 255, 255, 255, 148,   0,   0,   0},
      {  0,   0,  16, 125, 228, 255, 255, 255, 255, 255, 225,  20,   0,   0},
      {  0,   0, 147, 255, 255, 255, 255, 255, 255, 255, 255,  84,   0,   0},
      {  0, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 181,   0,   0},
      {255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 186,  23,   0},
      {  0,   0, 141, 255, 255, 255, 255, 255, 255, 255, 255, 255,  21,   0},
      {  0,   0,  16,  72, 128, 176, 216, 184, 255, 255, 255, 255,   0,   0},
      {  0,   0,   0,   0,   0,   0,  16,  29,  16,   0,   0,   0,   0,   0},
      {  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0},
  };
  // clang-format on
  const Bytes image = Draw(12, 14, {{{-2, 7}, {9, 2}, {12, 10}}}, 16);
  for (int y = 0; y < 12; ++y)
    for (int x = 0; x < 14; ++x) EXPECT_EQ(image[14 * y + x], expected[y][x]) << x << "," << y;
}

TEST(Polygon, DrawsWhatTheContoursSay) {
  // Pixels inside both contours stay empty, but outlines are still drawn. Columns 2 and 4 are
  // sides of one of the squares, so in the second case only column 3 of rows 2 and 3 is left out.
  // The far contour spans 4000000000 in x, more than a 32-bit int can hold.
  const Contour square = {{1, 1}, {4, 1}, {4, 4}, {1, 4}}, overlap = {{2, 1}, {6, 1}, {6, 4}, {2, 4}};
  const Contour steep = {{1, 0}, {3, 5}}, far = {{-2000000000, 2}, {2000000000, 2}, {3, 2000000000}};
  const struct {
    const char* name;
    std::vector<Contour> contours;
    int line_type, shift;
    const char* picture;
  } cases[] = {
      {"square", {square}, 8, 0, "........\n.####...\n.####...\n.####...\n.####...\n........\n"},
      {"the overlap stays empty",
       {square, overlap},
       8,
       0,
       "........\n.######.\n.##.###.\n.##.###.\n.######.\n........\n"},
      {"a point and a square",
       {{{6, 1}}, square},
       8,
       0,
       "........\n.####.#.\n.####...\n.####...\n.####...\n........\n"},
      {"a single point", {{{2, 3}}}, 8, 0, "........\n........\n........\n..#.....\n........\n........\n"},
      {"nothing", {{}}, 8, 0, "........\n........\n........\n........\n........\n........\n"},
      {"8-connected", {steep}, 0, 0, ".#......\n.#......\n..#.....\n..#.....\n...#....\n...#....\n"},
      {"4-connected", {steep}, 1, 0, ".#......\n.##.....\n..#.....\n..##....\n...#....\n...#....\n"},
      {"fractions",
       {{{7, 6}, {13, 6}, {13, 14}, {7, 14}}},
       8,
       2,
       "........\n........\n..##....\n..##....\n..##....\n........\n"},
      {"from above", {{{4, -4}, {8, 4}, {0, 4}}}, 8, 0, "..#####.\n.######.\n.#######\n########\n########\n........\n"},
      {"far away", {far}, 8, 0, "........\n........\n########\n########\n########\n########\n"},
      {"no such shift", {square}, 8, 17, "........\n........\n........\n........\n........\n........\n"},
  };
  // With a shift of 2 the coordinates count quarters of a pixel. In the case of fractions x runs
  // from 1.75 to 3.25 and fills columns 2 and 3, while y runs from 1.5 to 3.5 and fills rows 2 to
  // 4. A shift of 17 draws nothing.
  for (const auto& [name, contours, line_type, shift, picture] : cases)
    EXPECT_EQ(Picture(Draw(6, 8, contours, line_type, 255, shift), 8), picture) << name;
  // Index 10 is column 2 of row 1, on the upper side of the square. A colour of 300 is held at 255
  // and does not wrap to 44.
  EXPECT_EQ(Draw(6, 8, {square}, 8, 300)[10], 255);
  EXPECT_EQ(Picture(Draw(6, 4, {{{1, 1}, {3, 1}, {3, 3}, {1, 3}}}, 16), 4), "....\n.###\n.###\n....\n....\n....\n")
      << "too narrow for a smooth outline";
  // The offset is added to each corner: {1, 1} becomes {3, 2} and {4, 4} becomes {6, 5}.
  EXPECT_EQ(Draw(6, 8, {square}, 8, 255, 0, {2, 1}), Draw(6, 8, {{{3, 2}, {6, 2}, {6, 5}, {3, 5}}}, 8));
}

TEST(Polygon, StaysInsideTheImage) {
  // The fixed seed gives the same contours on each run, so a failing round can be repeated.
  std::mt19937 random(5);
  for (int round = 0; round < 2000; ++round) {
    // The range is a power of two from 1 to 2^30. Small ranges put corners in or near the image,
    // large ones put them far outside.
    const int height = 1 + random() % 12, width = 1 + random() % 12, range = 1 << (random() % 31);
    Contour contour(random() % 5);
    for (Point& point : contour)
      point = {static_cast<int>(random() % range) - range / 2, static_cast<int>(random() % range) - range / 2};
    // Shifts run from 0 to 16, and the three line types take turns. Contours have 0 to 4 points,
    // so empty ones, single points and lines occur too.
    const int types[] = {0, 1, 16};
    Draw(height, width, {contour}, types[round % 3], 255, random() % 17);
  }
}

}  // namespace
