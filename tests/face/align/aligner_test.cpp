/*
 * Runs the two aligners on drawn frames with a network whose answers are fixed, and checks both
 * what the network is shown and what becomes of its answers. World stands in for the network: it
 * copies the input of a run, notes the layers asked for and answers from kAnswers. Place describes
 * where a crop lies in the frame, and ExpectFace uses it to carry the expected points from the
 * crop to the frame. A World has to outlive the aligners built from its packages, because their
 * networks refer back to it.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "base/logged.h"
#include "face/align/aligner_deep.h"
#include "face/align/aligner_occlusion.h"
#include "face/common/outputs.h"
#include "face/common/turned_box.h"
#include "face/played_package.h"
#include "face/slopes.h"

using namespace kvsdk;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatEq;
using testing::FloatNear;
using testing::Pointwise;

namespace {

// Width of the crops, and the `input_size` that the results have to report.
constexpr int kWidth = 16;
constexpr char kMeanPose[] = R"("mean_pose":[[3,6],[11,6],[7,14]])";  // its middle is (7, 10)

// What a network with every head answers for two faces.
const std::vector<float> kAnswers[][2] = {
    {{4, 5, 12, 6, 8, 15}, {5, 7, 11, 4, 9, 13}},  // points
    {{0.5f}, {0.75f}},                             // score
    {{2, 2, 3, 1, 0, 200}, {1, 3, 200, 0, 2, 2}},  // hidden and visible, for each point
    {{9, 0.25f, 9, 0.75f}, {9, 0.5f, 9, 1}},       // eyes: the second value of each pair
    {{0.1f}, {0.6f}},                              // mouth
    {{9, 2, 4, 6, 12}, {9, 3, 5, 7, 9}},           // a region: left, top, right, bottom behind another value
    {{10, 5}, {5, 15}},                            // its point, in twentieths of it
    {{9, 8, 4, 12, 12}, {9, 9, 5, 13, 9}},         // the second region
    {{5, 10, 15, 20}, {10, 10, 0, 5}},             // its two points
    {{9, 4, 12, 12, 16}, {9, 5, 11, 13, 15}},      // the third region, which is seen in a mirror
    {{5, 10}, {15, 5}},                            // its point
};
// Begins with a comma because it is appended to the mean pose inside one JSON object.
constexpr char kHeads[] = R"(,"has_score":true,"has_occlusion":true,"has_eye_score":true,"eye_threshold":0.5,
                              "has_mouth_score":true,"mouth_threshold":0.2,"has_roi":true,"roi_scale":20,
                              "crop_ratio":0.25)";

// What becomes of it. The points lie in the crop, those of the regions last.
const struct Expected {
  std::vector<float> points;
  float score;
  std::vector<uint8_t> visible;
  std::vector<float> visibility;
  float eyes[2], mouth;
} kFaces[] = {{.points = {4, 5, 12, 6, 8, 15, 4, 6, 9, 8, 11, 12, 10, 14},
               .score = 0.5f,
               .visible = {1, 0, 1, 1, 1, 1, 1},
               .visibility = {0.5f, 0.119203f, 1, 1, 1, 1, 1},
               .eyes = {0.4f, 0.9f},
               .mouth = 0.4f},
              {.points = {5, 7, 11, 4, 9, 13, 4, 8, 11, 7, 9, 6, 7, 12},
               .score = 0.75f,
               .visible = {1, 0, 1, 1, 1, 1, 1},
               .visibility = {0.880797f, 0, 0.5f, 1, 1, 1, 1},
               .eyes = {0.8f, 1},
               .mouth = 0.9f}};

// Drops z, so that points can be compared with plain lists of x and y.
std::vector<float> Flat(const std::vector<Point3f>& points) {
  std::vector<float> values;
  for (const Point3f& point : points) values.insert(values.end(), {point.x, point.y});
  return values;
}

// Gives the answers and keeps what its network was asked.
struct World {
  // What the latest run was shown, still normalised, with one crop per face.
  protector::ShadowBlob input;
  // Empty when the aligner named no layer.
  std::string first_layer, last_layer;
  size_t outputs = std::size(kAnswers);  // 0: the run fails

  // Passes both kinds of run on to World::Answer, so a test need not care which one the aligner
  // uses.
  struct Net : PlayedNet {
    Net(World& world, int channels, int height, const std::vector<int>& sizes)
        : PlayedNet(channels, kWidth, sizes, nullptr), world(world), shape{1, channels, height, kWidth} {}

    shape_t GetInputDimension(int) override { return shape; }
    Blobs Run(Blobs& inputs, const char* from, const char* to, bool) override {
      // Null names become empty strings, as a std::string cannot be made from null.
      return world.Answer(*this, inputs[0], from ? from : "", to ? to : "");
    }
    Blobs Run(Blobs& inputs, const std::vector<std::string>& from, const std::vector<std::string>& to, bool) override {
      return world.Answer(*this, inputs[0], from.at(0), to.at(0));
    }

    World& world;
    const shape_t shape;
  };

  // `more` is either empty or begins with a comma. The height of the crops may differ from their
  // width, which shows up mixed axes.
  std::unique_ptr<protector::ModelLoader> Package(const std::string& more, int channels = 3, int height = kWidth) {
    std::vector<int> sizes;
    // Sizes are per face; the number of faces is added when the network answers.
    for (const auto& answer : kAnswers) sizes.push_back(static_cast<int>(answer[0].size()));
    // The network keeps a reference to this World, so it must stay where it is and live longer
    // than the aligner.
    return PlayedPackage("param", "{" + std::string(kMeanPose) + more + "}", "align",
                         [=, this] { return new Net(*this, channels, height, sizes); });
  }

  // Answers for as many faces as the input holds, at most the two that kAnswers knows. The names
  // of the layers are noted but do not change the answer, so whatever a test sees left out was
  // left out by the aligner.
  FakeNet::Blobs Answer(FakeNet& net, const protector::ShadowBlob& shown, std::string from, std::string to) {
    input = protector::ShadowBlob(shown.shape, shown.element_type);  // the other one ends with the run
    std::copy_n(shown.data.get(), shown.count * sdk_cv::ElementSize(shown.element_type), input.data.get());
    first_layer = std::move(from);
    last_layer = std::move(to);
    FakeNet::Blobs blobs;
    for (size_t i = 0; i < outputs; ++i) {
      std::vector<float> values;
      // Values of the faces follow one another, so face 1 starts after all values of face 0.
      for (int face = 0; face < shown.num(); ++face)
        values.insert(values.end(), kAnswers[i][face].begin(), kAnswers[i][face].end());
      blobs.push_back(Blob({shown.num(), static_cast<int>(kAnswers[i][0].size()), 1, 1}, values));
    }
    // Without outputs there are no points to refine.
    if (outputs) {  // the second stage moves every point by (1, 1)
      std::vector<float> refined(blobs[0].count);
      const float* points = Floats(blobs[0], blobs[0].count);
      std::transform(points, points + refined.size(), refined.begin(), [](float value) { return value + 1; });
      net.named["second"] = Blob(blobs[0].shape, refined);
    }
    return blobs;
  }

  // Of face i, in a plane of the input.
  float Shown(int face, int plane, int x, int y) const {
    // Faces lie outermost, then planes, rows and pixels.
    const auto [n, channels, height, width] = input.shape;
    return Floats(input, input.count)[((face * channels + plane) * height + y) * width + x];
  }
};

// Two results along with the array of pointers the aligners take. The pointers lead into the
// object itself, so a copy would still point at the first one.
struct TwoFaces {
  landmarks_result faces[2], *pointers[2] = {&faces[0], &faces[1]};

  landmarks_result& operator[](int i) { return faces[i]; }
  operator landmarks_result**() { return pointers; }
};

// 64 by 64 pixels of one colour. The length of `pixel` is the number of bytes per pixel and so
// gives the stride.
struct Frame : TestImage {
  Frame(cv_pixel_format format, const Bytes& pixel)
      : TestImage(format, 64, 64, Bytes(64 * 64 * pixel.size()), 64 * static_cast<int>(pixel.size())) {
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = pixel[i % pixel.size()];
  }
};

// Where the pixels of a crop lie in the frame.
struct Place {
  float x, y;      // the first one
  float right[2];  // from pixel to pixel
  float down[2];

  Point3f operator()(float u, float v) const {
    return {x + u * right[0] + v * down[0], y + u * right[1] + v * down[1], 0};
  }
  // The middle of the mean pose comes to (x, y).
  static Place Around(float x, float y, float size, float degrees) {
    const float c = size * static_cast<float>(std::cos(Radians(degrees)));
    const float s = size * static_cast<float>(std::sin(Radians(degrees)));
    // Chosen so that the crop's point (7, 10) lands on (x, y): the first pixel is (x, y) less 7
    // steps to the right and 10 down.
    return {x - 7 * c + 10 * s, y - 7 * s - 10 * c, {c, s}, {-s, c}};
  }
  // The same three points as in kMeanPose. A face that has them needs exactly this place as its
  // crop.
  std::vector<Point3f> MeanPose() const { return {(*this)(3, 6), (*this)(11, 6), (*this)(7, 14)}; }
};

// Checks one result in both directions: the points of the crop must come out at their place in the
// frame, and the matrix in the result must lead them back into the crop.
void ExpectFace(const landmarks_result& face, const Expected& expected, const Place& place) {
  std::vector<Point3f> points;
  for (size_t k = 0; k < expected.points.size(); k += 2)
    points.push_back(place(expected.points[k], expected.points[k + 1]));
  EXPECT_THAT(Flat(face.points), Pointwise(FloatNear(1e-3f), Flat(points)));
  EXPECT_THAT(Flat(face.extra_points), Pointwise(FloatEq(), expected.points));
  // The transformation reads nine values, so a wrong size has to stop the check here.
  ASSERT_EQ(face.affine_matrix.size(), 9u);
  // Works in place: from here on `points` are in the crop.
  TransformPoints3(face.affine_matrix.data(), points);
  EXPECT_THAT(Flat(points), Pointwise(FloatNear(1e-3f), expected.points));
  EXPECT_EQ(face.input_size, kWidth);
  EXPECT_EQ(face.score, expected.score);
  EXPECT_EQ(face.occlusion, expected.visible);
  EXPECT_THAT(face.point_values, Pointwise(FloatNear(1e-5f), expected.visibility));
  EXPECT_THAT(face.eye_scores, Pointwise(FloatEq(), expected.eyes));
  EXPECT_FLOAT_EQ(face.mouth_score, expected.mouth);
}

}  // namespace

// Each way of choosing the crops must give the same answers at different places in the frame. The
// margin is a quarter of the longer side at both ends: a width of 32 becomes 48 around (26, 30.5),
// which starts at (2, 6) once cut to whole pixels. Over a crop of 16 by 24 that is 3 pixels a step
// across and 2 down. At a quarter turn the first pixel is the lower left corner, and going right
// in the crop goes up in the frame.
TEST(AlignerOcclusion, TwoFacesWithEveryHead) {
  // With their margins these are squares of 48 pixels from (2, 6) and of 24 from (21, 6).
  const std::vector<cv_rect_t> rects = {{10, 21, 42, 40}, {30, 10, 37, 26}};
  // Where the followed faces are put. Their crops must come out at the same places.
  const Place followed[] = {Place::Around(30, 28, 2, 20), Place::Around(45, 25, 1.5f, -40)};
  const Slopes frame;
  const struct {
    const char* name;
    int height;  // of the crops
    std::function<void(AlignerOcclusion&, TwoFaces&)> align;
    Place places[2];
  } cases[] = {
      {"upright",
       24,
       [&](auto& aligner, auto& faces) { aligner.AlignBatch(&frame, rects, faces, 0); },
       {{2, 6, {3, 0}, {0, 2}}, {21, 6, {1.5f, 0}, {0, 1}}}},
      {"a quarter turn",
       24,
       [&](auto& aligner, auto& faces) { aligner.AlignBatch(&frame, rects, faces, 90); },
       {{2, 54, {0, -3}, {2, 0}}, {21, 30, {0, -1.5f}, {1, 0}}}},
      {"by angle",
       16,
       [&](auto& aligner, auto& faces) {
         aligner.AlignRotatedRects(&frame, rects, {90, 30}, faces);
       },
       {Place::Around(26, 30.5f, 3, 90), Place::Around(33.5f, 18, 1.5f, 30)}},
      {"followed",
       24,
       [&](auto& aligner, auto& faces) {
         // Align starts from the landmarks of the previous frame, so they are set to a mean pose
         // that is moved, scaled and turned.
         for (int i : {0, 1}) faces[i].points = followed[i].MeanPose();
         aligner.Align(&frame, faces, 2);
       },
       {followed[0], followed[1]}},
  };
  // Must agree with norm_mean and norm_std in the settings below, since they undo that
  // normalisation.
  constexpr float kMean[] = {10, 20, 30}, kDeviation[] = {1, 2, 4};
  const std::string settings = std::string(kHeads) + R"(,"normalize":"static","norm_mean":[10,20,30],
                                                         "norm_std":[1,2,4],"interpolate":)";
  for (const bool nearest : {false, true})
    for (const auto& [name, height, align, places] : cases) {
      SCOPED_TRACE(name);
      World world;
      AlignerOcclusion aligner(*world.Package(settings + (nearest ? R"("nearest")" : R"("bilinear")"), 3, height), 0);
      TwoFaces faces;
      align(aligner, faces);
      ASSERT_THAT(world.input.shape, ElementsAre(2, 3, height, kWidth));
      for (int i : {0, 1}) {
        SCOPED_TRACE(i);
        ExpectFace(faces[i], kFaces[i], places[i]);
        // Three spots in three planes are enough to show a shift, a wrong turn or swapped colours,
        // because the colour of Slopes depends on the place.
        for (int plane : {0, 1, 2})
          for (const auto& [u, v] : {std::pair{5, 6}, {10, 7}, {7, 11}}) {
            // Back from (colour - mean) / deviation.
            const float colour = world.Shown(i, plane, u, v) * kDeviation[plane] + kMean[plane];
            const Point3f at = places[i](static_cast<float>(u), static_cast<float>(v));
            // The nearest pixel may lie some way off the exact spot, so that mode gets a wider
            // tolerance.
            EXPECT_NEAR(colour, Slopes::Colour(plane, at.x, at.y), nearest ? 3 : 1) << plane;
            // In plane 0 a value that is no multiple of 3 counts as a mixture, which nearest must
            // not produce.
            EXPECT_TRUE(!nearest || plane != 0 || std::fmod(colour, 3) == 0) << "mixed from two pixels";
          }
      }
    }
}

// A crop is kept while the face hardly moves, measured against the size of the crop.
TEST(AlignerOcclusion, StillFacesKeepTheirCrops) {
  World world;
  AlignerOcclusion aligner(*world.Package(kHeads), 0);
  const Frame frame(CV_PIX_FMT_GRAY8, {100});
  TwoFaces faces;
  // Puts both faces at x, the first at twice the scale, and returns copies of their matrices. The
  // results stay in `faces` from call to call, which is where the aligner finds the previous crop.
  const auto align_at = [&](float x) {
    faces[0].points = Place::Around(x, 20, 2, 0).MeanPose();
    faces[1].points = Place::Around(x, 30, 1, 0).MeanPose();
    aligner.Align(&frame, faces, 2);
    return std::pair(faces[0].affine_matrix, faces[1].affine_matrix);
  };
  const auto first = align_at(20);
  // The matrix leads from the frame to the crop, so a scale of 2 shows up as 0.5.
  EXPECT_NEAR(first.first[0], 0.5f, 1e-4);
  EXPECT_NEAR(first.second[0], 1, 1e-4);
  EXPECT_EQ(align_at(20.2f), first);  // each corner moves by 0.2 of 22.6 or 45.3 pixels
  // 0.3 of 45.3 pixels is 0.7 percent and keeps the crop, 0.3 of 22.6 is 1.3 percent and does not.
  // The distance counts from the kept crop at 20; from the points at 20.2 it would be too small
  // for either.
  const auto moved = align_at(20.3f);
  EXPECT_EQ(moved.first, first.first);
  EXPECT_NE(moved.second, first.second);
  aligner.SetConfig(AlignerOcclusion::kCropThreshold, 5, nullptr);
  // At the new setting 0.7 percent is enough for the first face too.
  EXPECT_NE(align_at(20.3f).first, first.first);

  // Zeros must not be taken for a crop that can be kept.
  faces[0].affine_matrix.assign(9, 0);  // a record that never had a crop
  EXPECT_NEAR(align_at(20).first[0], 0.5f, 1e-4);
}

TEST(AlignerOcclusion, EveryPixelFormatGivesTheSamePlanes) {
  const struct {
    cv_pixel_format format;
    // The same colour each time in the byte order of the format: blue 10, green 20, red 200. The
    // 99 is alpha and must not show up.
    std::vector<uint8_t> pixel;
  } cases[] = {{CV_PIX_FMT_BGR888, {10, 20, 200}},
               {CV_PIX_FMT_RGB888, {200, 20, 10}},
               {CV_PIX_FMT_BGRA8888, {10, 20, 200, 99}},
               {CV_PIX_FMT_RGBA8888, {200, 20, 10, 99}}};
  World world;
  constexpr char kStandard[] = R"(,"normalize":"standard")";
  AlignerOcclusion colour(*world.Package(std::string(kHeads) + kStandard), 0);
  // A network with one plane gets gray crops from the same colour frames.
  AlignerOcclusion gray(*world.Package(std::string(kHeads) + kStandard, 1, 12), 0);
  TwoFaces faces;
  // Undoes colour / 255 - 0.5 at pixel (x, x) of the first face.
  const auto shown = [&](int plane, int x) { return 255 * (world.Shown(0, plane, x, x) + 0.5f); };
  for (const auto& [format, pixel] : cases) {
    const Frame frame(format, pixel);
    // With its margin the square reaches from -15 to 15, so pixel 0 of the crop lies outside the
    // frame and pixel 11 inside.
    const std::vector<cv_rect_t> over_the_edge = {{-10, -10, 10, 10}};  // outside lies mid-gray
    colour.AlignRotatedRects(&frame, over_the_edge, {0}, faces);
    // The planes come in the order blue, green, red whatever the format. `plane` moves on in the
    // second check, after both have used it.
    for (int plane = 0; const float expected : {10.f, 20.f, 200.f}) {
      EXPECT_NEAR(shown(plane, 11), expected, 1e-3) << format;
      EXPECT_NEAR(shown(plane++, 0), 127, 1e-3) << format;
    }
    gray.AlignBatch(&frame, over_the_edge, faces, 0);
    // The usual weights of blue, green and red, here 72.7. Exchanging red and blue would give 94.
    EXPECT_NEAR(shown(0, 11), 0.114 * 10 + 0.587 * 20 + 0.299 * 200, 1) << format;
    EXPECT_NEAR(shown(0, 0), 127, 1) << format;
  }
}

// Without a "normalize" setting each plane of each face ends up with a mean of 0 and a variance of
// 1, so one plane must not influence another.
TEST(AlignerOcclusion, EachPlaneIsNormalisedByItself) {
  World world;
  AlignerOcclusion aligner(*world.Package(kHeads), 0);
  const Slopes frame;
  TwoFaces faces;
  aligner.AlignBatch(&frame, {{20, 10, 30, 20}, {30, 20, 50, 40}}, faces, 0);
  for (int i : {0, 1})
    for (int plane : {0, 1, 2}) {
      constexpr int kSize = kWidth * kWidth;
      double sum = 0, squares = 0;
      for (int k = 0; k < kSize; ++k) {
        const float value = world.Shown(i, plane, k % kWidth, k / kWidth);
        sum += value;
        squares += value * value;
      }
      EXPECT_NEAR(sum / kSize, 0, 1e-4) << i << plane;
      // The variance is taken over one less than the 256 pixels, as the aligner does.
      EXPECT_NEAR(squares / (kSize - 1), 1, 1e-4) << i << plane;
    }
}

TEST(AlignerOcclusion, NetworksOfWholeNumbers) {
  const Frame frame(CV_PIX_FMT_BGR888, {10, 20, 30});
  const struct {
    const char* setting;
    sdk_cv::ElementType type;
    // The means of 12.5 leave a half in each value. Bytes cannot hold -2 and stop at 0, 16-bit
    // numbers keep it.
    std::vector<int> values;  // -2.5, 7.5 and 17.5 are cut
  } cases[] = {{R"(,"is_int8":true)", sdk_cv::ELEMENT_TYPE_UINT8, {0, 7, 17}},
               {R"(,"is_int16":true)", sdk_cv::ELEMENT_TYPE_INT16, {-2, 7, 17}}};
  for (const auto& [setting, type, values] : cases) {
    World world;
    constexpr char kStatic[] = R"(,"normalize":"static","norm_mean":[12.5,12.5,12.5],"norm_std":[1,1,1])";
    AlignerOcclusion aligner(*world.Package(std::string(kHeads) + kStatic + setting), 0);
    TwoFaces faces;
    aligner.AlignBatch(&frame, {{20, 20, 40, 40}}, faces, 0);
    ASSERT_EQ(world.input.element_type, type);
    std::vector<int> seen;
    for (int plane : {0, 1, 2}) {
      const uint8_t* bytes = world.input.data.get();
      const int at = plane * kWidth * kWidth;
      // `at` counts elements, so the bytes are read as 16-bit numbers before they are indexed.
      seen.push_back(type == sdk_cv::ELEMENT_TYPE_UINT8 ? bytes[at] : reinterpret_cast<const int16_t*>(bytes)[at]);
    }
    EXPECT_EQ(seen, values);
    EXPECT_EQ(faces[0].score, 0.5f);
  }
}

TEST(AlignerOcclusion, RefusesWhatDoesNotFit) {
  World world;
  using testing::HasSubstr;
  // Each package is refused when the aligner is built, and the log must name the condition that
  // failed.
  const struct {
    const char *settings, *condition;
  } packages[] = {
      {R"(,"interpolate":"cubic")", R"(json["interpolate"].string_value()=="bilinear")"},
      {R"(,"align_from":"a")", "align_from.empty() == align_to.empty()"},
      {R"(,"normalize":"static")", R"(!json["norm_mean"].is_null())"},
      {R"(,"normalize":"static","norm_mean":[1,2],"norm_std":[1,2])", "input_channel==norm_mean.size()"},
      {R"(,"mean_pose":null)", R"(!json["mean_pose"].is_null())"},
      {R"(,"mean_pose":[[1]])", "point.size() >= 2"},
      {R"(,"has_roi":true)", "roi_param_dim[1] == 5"},
  };
  for (const auto& row : packages) {
    const auto construct = [&] { AlignerOcclusion aligner(*world.Package(row.settings), 0); };
    EXPECT_EQ(CodeOf(construct), CV_E_MODEL_FAILED) << row.settings;
    // Built a second time, because CodeOf gives the code and LoggedBy the text; LoggedBy drops the
    // exception.
    EXPECT_THAT(LoggedBy(construct), HasSubstr(row.condition));
  }
  // Two planes are refused, while a "normalize" that is no string is accepted.
  EXPECT_EQ(CodeOf([&] { AlignerOcclusion aligner(*world.Package("", 2), 0); }), CV_E_MODEL_FAILED);
  EXPECT_EQ(CodeOf([&] { AlignerOcclusion aligner(*world.Package(R"(,"normalize":1)"), 0); }), CV_OK);

  AlignerOcclusion aligner(*world.Package(kHeads), 0);
  TwoFaces faces;
  const landmarks_result& face = faces[0];
  // Spoils one thing at a time. 192 is the right stride for 64 pixels of three bytes, so the third
  // call below can fail only for its angle, and 100 is too short.
  const auto align = [&](cv_pixel_format format, int stride, int rotation) {
    Frame frame(format, {1, 2, 3});
    frame.stride = stride;
    return CodeOf([&] { aligner.AlignBatch(&frame, {{20, 20, 40, 40}}, faces, rotation); });
  };
  EXPECT_EQ(align(CV_PIX_FMT_NV21, 64, 0), CV_E_INVALID_PIXEL_FORMAT);
  EXPECT_EQ(align(CV_PIX_FMT_BGR888, 100, 0), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(align(CV_PIX_FMT_BGR888, 192, 45), CV_E_INVALID_ARGUMENT);
  EXPECT_THAT(LoggedBy([&] { align(CV_PIX_FMT_NV21, 64, 0); }),
              HasSubstr("AlignerOcclusion only can process GRAY8, RGB888, RGBA8888, BGR888, BGRA8888 format image!"));
  EXPECT_THAT(LoggedBy([&] { align(CV_PIX_FMT_BGR888, 100, 0); }), HasSubstr("t >= bytes_per_pixel * _w"));

  // The landmarks survive, so that the next frame can start from them.
  faces[0].points = {{20, 20, 0}, {36, 20, 0}, {28, 36, 0}};
  Frame chroma(CV_PIX_FMT_NV21, {1});
  EXPECT_EQ(CodeOf([&] { aligner.Align(&chroma, faces, 1); }), CV_E_INVALID_PIXEL_FORMAT);
  // Stops before the next line reads a point that is gone.
  ASSERT_EQ(face.points.size(), 3u);
  EXPECT_EQ(face.points[1].x, 36);

  // A network with an output more than the settings say, and one that fails.
  AlignerOcclusion mismatched(*world.Package(R"(,"has_score":true)"), 0);
  Frame frame(CV_PIX_FMT_GRAY8, {1});
  EXPECT_EQ(CodeOf([&] { mismatched.AlignBatch(&frame, {{20, 20, 40, 40}}, faces, 0); }), CV_E_OPERATION_FAILED);
  world.outputs = 0;
  EXPECT_EQ(CodeOf([&] { aligner.AlignBatch(&frame, {{20, 20, 40, 40}}, faces, 0); }), CV_E_OPERATION_FAILED);
}

// Both faces have the same rectangle and differ by their answers alone. The network gives three
// points a face; if the forced count were taken as the distance between faces, the second one
// would be read from the wrong place.
TEST(AlignerOcclusion, ForcedPointCountReadsEachFaceFromItsOwnStart) {
  const Frame frame(CV_PIX_FMT_GRAY8, {1});
  for (int count : {2, 5}) {
    World world;
    const std::string forced = R"(,"force_point_count":)" + std::to_string(count);
    AlignerOcclusion aligner(*world.Package(kHeads + forced), 0);
    // The four points of the regions are added to the forced count.
    EXPECT_EQ(aligner.GetPointsCount(), count + 4);
    TwoFaces faces;
    aligner.AlignBatch(&frame, {{20, 20, 36, 36}, {20, 20, 36, 36}}, faces, 0);
    std::vector<float> expected = kFaces[1].points;
    // Behind the three points of the network, which take six values.
    const auto regions = expected.begin() + 6;
    if (count == 2)
      expected.erase(regions - 2, regions);
    else
      expected.insert(regions, 4, 0.f);
    // With 2 the last point of the network is missing, with 5 two points of zeros fill the gap,
    // and the regions follow in both cases.
    EXPECT_THAT(Flat(faces[1].extra_points), Pointwise(FloatEq(), expected));
    EXPECT_EQ(faces[1].occlusion.size(), static_cast<size_t>(count + 4));
  }
}

// What a network does not answer is kept if it still fits the number of points, and otherwise
// cleared.
TEST(AlignerOcclusion, WithoutHeadsOnlyThePointsAreNew) {
  World world;
  world.outputs = 1;
  AlignerOcclusion aligner(*world.Package(""), 0);
  const Frame frame(CV_PIX_FMT_GRAY8, {1});
  TwoFaces faces;
  // Three entries match the three points and survive, the two of the other face do not.
  faces[0].occlusion = {1, 0, 1};
  faces[0].point_values = {1, 0.25f, 1};
  faces[1].occlusion = {1, 0};  // of another aligner's points
  faces[1].point_values = {1, 0.25f};
  faces[1].eye_scores[0] = faces[1].eye_scores[1] = faces[1].mouth_score = 0.5f;
  aligner.AlignBatch(&frame, {{20, 20, 36, 36}, {20, 20, 36, 36}}, faces, 0);
  EXPECT_THAT(faces[0].occlusion, ElementsAre(1, 0, 1));
  EXPECT_THAT(faces[0].point_values, ElementsAre(1, 0.25f, 1));
  EXPECT_THAT(faces[1].occlusion, ElementsAre());
  EXPECT_THAT(faces[1].point_values, ElementsAre());
  EXPECT_THAT(Flat(faces[1].extra_points), ElementsAre(5, 7, 11, 4, 9, 13));
  // Without heads, score and eyes count as 1 and the mouth as 0, whatever was there before.
  EXPECT_EQ(faces[1].score, 1);
  EXPECT_THAT(faces[1].eye_scores, ElementsAre(1, 1));
  EXPECT_EQ(faces[1].mouth_score, 0);
}

// The run can end at a layer of the package's choice, and then there are no points of regions. The
// second argument of the constructor gives the initial state of this switch.
TEST(AlignerOcclusion, StopsAtTheTopLayer) {
  const Frame frame(CV_PIX_FMT_GRAY8, {1});
  for (const bool stops : {true, false}) {
    World world;
    AlignerOcclusion aligner(*world.Package(std::string(kHeads) + R"(,"top_layer":"top")"), stops);
    // Starts with fresh results each time, so the number of points comes from this run alone.
    const auto expect_stop = [&](bool at_top, size_t points) {
      TwoFaces faces;
      aligner.AlignBatch(&frame, {{20, 20, 36, 36}}, faces, 0);
      EXPECT_EQ(world.last_layer, at_top ? "top" : "");
      EXPECT_EQ(faces[0].points.size(), points);
    };
    // Three points from the network, or seven with the four of the regions. World answers with all
    // outputs in both cases, so it is the aligner that leaves the regions out.
    expect_stop(stops, stops ? 3 : 7);
    aligner.SetConfig(AlignerOcclusion::kTopLayer, !stops, nullptr);
    EXPECT_EQ(aligner.GetConfig(AlignerOcclusion::kTopLayer), !stops);
    expect_stop(!stops, stops ? 7 : 3);
    // The count is that of the full run, even while the run stops early.
    EXPECT_EQ(aligner.GetPointsCount(), 7);

    // A staged run takes precedence: with both switched on the network does not stop at the top
    // layer.
    aligner.SetConfig(AlignerOcclusion::kTopLayer, 1, nullptr);
    aligner.SetConfig(AlignerOcclusion::kStagedRun, 1, nullptr);
    expect_stop(false, 7);
    aligner.SetConfig(AlignerOcclusion::kStagedRun, 0, nullptr);
    // Forces two points where the network gives three. At the top layer nothing is added to them.
    aligner.SetConfig(AlignerOcclusion::kPointCount, 2, nullptr);
    expect_stop(true, 2);
  }
}

// The second stage adds (1, 1) to each point, so the numbers tell which stage a result comes from.
// In the frame the refined points are used in both modes.
TEST(AlignerOcclusion, SecondStageRefinesThePoints) {
  World world;
  world.outputs = 1;
  AlignerOcclusion aligner(*world.Package(R"(,"align_from":"first","align_to":"second")", 1), 0);
  const Frame frame(CV_PIX_FMT_GRAY8, {100});
  TwoFaces faces;
  // The extra points are those of the first stage when the network runs as a whole.
  for (const bool staged : {false, true}) {
    aligner.SetConfig(AlignerOcclusion::kStagedRun, staged, nullptr);
    aligner.AlignBatch(&frame, {{16, 16, 32, 32}, {32, 16, 48, 32}}, faces, 0);
    EXPECT_EQ(world.first_layer, staged ? "first" : "");
    EXPECT_EQ(world.last_layer, staged ? "second" : "");
    for (int i : {0, 1}) {
      // Without a margin a rectangle of 16 pixels fills the crop one to one, so frame and crop
      // differ by its corner alone. The first point of face 0 lies at 16 + 4 + 1 = 21.
      const float left = i ? 32 : 16, x = kAnswers[0][i][0], y = kAnswers[0][i][1];
      EXPECT_NEAR(faces[i].points[0].x, left + x + 1, 1e-3) << staged;
      EXPECT_NEAR(faces[i].points[0].y, 16 + y + 1, 1e-3) << staged;
      EXPECT_EQ(faces[i].extra_points[0].x, staged ? x + 1 : x);
      EXPECT_EQ(faces[i].extra_points[0].y, staged ? y + 1 : y);
    }
  }
}

// This aligner has no heads but an optional score. Here the margin is half a side at both ends: 16
// pixels from 16 become 32 from 8, which gives 2 pixels a step across and, at a height of 32, 1
// down.
TEST(AlignerDeep, PointsAndScores) {
  World world;
  AlignerDeep aligner(*world.Package(R"(,"crop_ratio":0.5)", 1, 32));
  EXPECT_THAT(aligner.GetSupportedFormats(), ElementsAre(CV_PIX_FMT_GRAY8));
  const Frame frame(CV_PIX_FMT_GRAY8, {100});
  // With their margins these are squares of 32 pixels from (8, 8) and of 16 from (20, 12).
  const std::vector<cv_rect_t> rects = {{16, 16, 32, 32}, {24, 16, 32, 24}};
  const Place places[] = {{8, 8, {2, 0}, {0, 1}}, {20, 12, {1, 0}, {0, 0.5f}}};
  const struct {
    size_t outputs;
    // Without an output for the score it is 1.
    float scores[2];
  } cases[] = {{1, {1, 1}}, {2, {0.5f, 0.75f}}};
  TwoFaces faces;
  for (const auto& [outputs, scores] : cases) {
    world.outputs = outputs;
    aligner.AlignBatch(&frame, rects, faces, 0);
    EXPECT_THAT(world.input.shape, ElementsAre(2, 1, 32, kWidth));
    for (int i : {0, 1}) {
      const std::vector<float>& expected = kAnswers[0][i];
      // For the first face (8, 15) in the crop becomes (8 + 2 * 8, 8 + 15) = (24, 23) in the
      // frame.
      const Point3f last = places[i](expected[4], expected[5]);
      EXPECT_THAT(Flat(faces[i].extra_points), Pointwise(FloatEq(), expected));
      EXPECT_NEAR(faces[i].points[2].x, last.x, 1e-3);
      EXPECT_NEAR(faces[i].points[2].y, last.y, 1e-3);
      EXPECT_EQ(faces[i].score, scores[i]);
      EXPECT_EQ(faces[i].input_size, kWidth);
      ASSERT_EQ(faces[i].affine_matrix.size(), 36u);
      // The shift in x, counted in pixels of the crop: -8 / 2 = -4 for the first face, -20 for the
      // second.
      EXPECT_NEAR(faces[i].affine_matrix[2], -places[i].x / places[i].right[0], 1e-3);
    }
  }
  // One or two outputs are understood. A failed run and one output too many give the same error.
  for (size_t outputs : {0, 3}) {
    world.outputs = outputs;
    EXPECT_EQ(CodeOf([&] { aligner.AlignBatch(&frame, rects, faces, 0); }), CV_E_OPERATION_FAILED) << outputs;
  }
}

TEST(Aligners, SettingsAreThoseOfThePackage) {
  World world;
  constexpr char kSettings[] = R"(,"align_threshold":0.25,"quality_threshold":0.5,"roll_smooth_threshold":0.75)";
  // Each kind is built twice, with the settings and without, to see the defaults as well.
  AlignerOcclusion occlusion(*world.Package(kSettings), 0), plain(*world.Package(""), 0);
  AlignerDeep deep(*world.Package(kSettings)), plain_deep(*world.Package(""));
  const auto values = [](AlignerBase& aligner) {
    return std::vector{aligner.GetAlignThreshold(), aligner.GetQualityThreshold(), aligner.GetRollSmoothThreshold()};
  };
  EXPECT_THAT(values(occlusion), ElementsAre(0.25f, 0.5f, 0.75f));
  EXPECT_THAT(values(plain), ElementsAre(0.1f, 9.5f, 0.5f));
  // This aligner keeps 0.5 for the roll, whatever the package says. Its default for the alignment
  // also differs, 0.01 against 0.1.
  EXPECT_THAT(values(deep), ElementsAre(0.25f, 0.5f, 0.5f));
  EXPECT_THAT(values(plain_deep), ElementsAre(0.01f, 9.5f, 0.5f));
  EXPECT_THAT(occlusion.GetSupportedFormats(), ElementsAre(CV_PIX_FMT_GRAY8, CV_PIX_FMT_BGR888, CV_PIX_FMT_BGRA8888,
                                                           CV_PIX_FMT_RGB888, CV_PIX_FMT_RGBA8888));
  // The casts give both pointers the one type that the list needs.
  for (AlignerBase* aligner : {static_cast<AlignerBase*>(&occlusion), static_cast<AlignerBase*>(&deep)}) {
    const AlignerBase::Points pose = aligner->GetMeanPose();
    ASSERT_EQ(pose.size(), 3u);
    EXPECT_EQ(pose[1].x, 11);
    EXPECT_EQ(pose[2].y, 14);
  }
}
