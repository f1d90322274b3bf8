/*
 * Checks the clean-up of masks, their dilation and the area of polygons. Clean turns a drawing
 * into a mask with gaps between its rows, runs cleanMaskRegions on it in place and draws the
 * result again, so that the cases can be read as pictures. The dilation is compared with a
 * formula, and the areas with rectangles worked out by hand.
 */
#include "image/sdk_framework/mask_regions.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "image/imgcore/test_image.h"

namespace {

std::string Clean(const std::string& picture) {
  // Each line of the drawing ends in a newline, so a line takes width + 1 characters: 14
  // characters with the first newline at 6 make 14 / 7 = 2 rows. All lines must be equally long.
  const int width = static_cast<int>(picture.find('\n')), height = static_cast<int>(picture.size()) / (width + 1);
  TestImage<uint8_t> image(height, width, 1, 12);
  image.Fill([&](int x, int y, int) { return picture[y * (width + 1) + x] == '#' ? 255 : 0; });
  imgbase::CImageRef<uint8_t> mask(image.data(), width, height, image.stride);
  imgbase::cleanMaskRegions(mask);
  EXPECT_TRUE(image.GapsAreWhole());
  // A question mark stands for a value other than 0 and 255, which would make the comparison fail
  // visibly.
  std::string cleaned;
  for (int y = 0; y < height; ++y, cleaned += '\n')
    for (int x = 0; x < width; ++x) cleaned += image.At(x, y) == 255 ? '#' : image.At(x, y) ? '?' : '.';
  return cleaned;
}

TEST(MaskRegions, KeepsLargeRegionsAndFillsThem) {
  // Areas are those of the outline through the pixel centres: 7 by 7 pixels enclose 6 * 6 = 36, 5
  // by 4 enclose 12, and 3 by 4 enclose 6. The last is dropped beside the other two, yet a single
  // pixel that encloses nothing stays when it is alone.
  const struct {
    const char *name, *before, *after;
  } cases[] = {
      {"nothing", "......\n......\n", "......\n......\n"},
      {"one pixel", "......\n......\n...#..\n......\n......\n", "......\n......\n...#..\n......\n......\n"},
      {"a ring becomes solid, a speck goes",
       "................\n"
       ".########.......\n"
       ".########.......\n"
       ".##....##.......\n"
       ".##....##.......\n"
       ".##....##.......\n"
       ".##....##.......\n"
       ".########....##.\n"
       ".########....##.\n"
       "................\n",
       "########........\n"  // the gap to the border is closed
       "#########.......\n"
       "#########.......\n"
       "#########.......\n"
       "#########.......\n"
       "#########.......\n"
       "#########.......\n"
       "##########......\n"
       "#########.......\n"
       "########........\n"},
      {"regions that enclose 36, 12 and 6 pixels",
       "............................\n"
       "............................\n"
       "............................\n"
       "...#######.....#####.....###\n"
       "...#######.....#####.....###\n"
       "...#######.....#####.....###\n"
       "...#######.....#####.....###\n"
       "...#######..................\n"
       "...#######..................\n"
       "...#######..................\n"
       "............................\n"
       "............................\n"
       "............................\n",
       "............................\n"
       "............................\n"
       "............................\n"
       "...#######.....#####........\n"
       "...#######.....#####........\n"
       "...#######.....#####........\n"
       "...#######.....#####........\n"
       "...#######..................\n"
       "...#######..................\n"
       "...#######..................\n"
       "............................\n"
       "............................\n"
       "............................\n"},
  };
  for (const auto& [name, before, after] : cases) EXPECT_EQ(Clean(before), after) << name;
}

TEST(MaskRegions, DilatesByTwoSteps) {
  TestImage<uint8_t> image(6, 7, 1, 2);
  // Only values above 100 count as set. The 101 must spread to the 13 pixels within two steps,
  // while the others keep their 100 rather than become 0.
  image.Fill([](int x, int y, int) { return x == 3 && y == 2 ? 101 : 100; });
  imgbase::CImageRef<uint8_t> mask(image.data(), image.width, image.height, image.stride);
  imgbase::dilateMaskDiamond(mask);
  ExpectImage(image, [](int x, int y, int) { return std::abs(x - 3) + std::abs(y - 2) <= 2 ? 255 : 100; });
}

TEST(MaskRegions, MeasuresPolygons) {
  // Twice the area stays a whole number: 4 * 3 = 12 gives 24. The sign tells the direction in
  // which the corners are listed, and fewer than three corners enclose nothing.
  EXPECT_EQ(imgbase::polygonAreaTwice({{1, 2}, {5, 2}, {5, 5}, {1, 5}}), 24);
  EXPECT_EQ(imgbase::polygonAreaTwice({{1, 2}, {1, 5}, {5, 5}, {5, 2}}), -24);
  EXPECT_EQ(imgbase::polygonAreaTwice({{0, 0}, {4, 0}}), 0);
}

}  // namespace
