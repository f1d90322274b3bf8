// Warps of C images by points, and the face crops.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <tuple>
#include <vector>

#include "image/cimage/image.h"
#include "image/cimage/test_image.h"

namespace {

// Pictures whose channels rise evenly in both directions, so that every position has a value.
struct ColourFormat : Format {
  // One letter for each byte of a pixel, in memory order, so it needs as many letters as `pixel`
  // says.
  const char* channels;
};
constexpr ColourFormat kGray{{CV_PIX_FMT_GRAY8, 1}, "Y"}, kBgr{{CV_PIX_FMT_BGR888, 3}, "BGR"},
    kRgba{{CV_PIX_FMT_RGBA8888, 4}, "RGBA"}, kBgra{{CV_PIX_FMT_BGRA8888, 4}, "BGRA"};

// The value is linear in x and y, so interpolating between pixels gives it back except for
// rounding. The offsets 5 and 10 tell the channels apart: at (10, 10) blue is 20, green 25 and red
// 30. In the largest picture, 100 x 122, red reaches about 221 and still fits a byte.
double ValueAt(char channel, double x, double y) {
  if (channel == 'A') return 255;
  return 1.4 * x + 0.6 * y + (channel == 'G' ? 5 : channel == 'R' ? 10 : 0);
}

TestImage Slope(const ColourFormat& format, int width, int height) {
  TestImage image = Image(format, width, height, 4);
  const TestPlane plane = Planes(format, image)[0];
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      for (int c = 0; c < format.pixel; ++c)
        plane.At(x, y)[c] = static_cast<uint8_t>(std::lrint(ValueAt(format.channels[c], x, y)));
  return image;
}

struct WarpCase {
  const ColourFormat &from, &to;
};

}  // namespace

// source() leads from a pixel of the result to its place in the input, and the points are the
// references sent through it. The factor is 0.75, the root of 0.45 squared plus 0.6 squared. Two
// pairs give four equations, just enough for turn, scale and shift.
TEST(WarpByPoints, CarriesPointsOntoTheirReferences) {
  // Turned, scaled and moved. Two pairs tell that, and the third does not count.
  const auto source = [](double x, double y) {
    return std::pair{0.45 * x + 0.6 * y - 3.92, -0.6 * x + 0.45 * y + 9.13};
  };
  const float references[] = {2, 2, 18, 3, 9, 9};
  float points[6] = {};
  for (int i = 0; i < 2; ++i)
    std::tie(points[2 * i], points[2 * i + 1]) = source(references[2 * i], references[2 * i + 1]);
  const WarpCase kCases[] = {{kGray, kGray}, {kBgr, kBgr}, {kRgba, kRgba}, {kGray, kBgr}, {kBgr, kRgba}, {kBgra, kBgr}};
  for (const auto& [from, to] : kCases)
    for (int mode : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << from.channels << " to " << to.channels << ", mode " << mode);
      const TestImage in = Slope(from, 20, 14);
      TestImage out = Image(to, 24, 22, 4);
      ASSERT_EQ(cv_common_warp_image_by_points(&in, points, 2, references, &out, mode), CV_OK);
      const TestPlane plane = Planes(to, out)[0];
      for (int y = 0; y < out.height; ++y)
        for (int x = 0; x < out.width; ++x) {
          const auto [at_x, at_y] = source(x, y);
          // The slope goes on for a pixel before the first column and row, and ends with the last ones.
          const bool inside = at_x > -1 && at_x < in.width - 1 && at_y > -1 && at_y < in.height - 1;
          // Mode 2 repeats the edge: 25 in a width of 20 becomes 19, and -3.92 becomes 0. A place
          // between -1 and 0 is kept, because the slope goes on there.
          const auto nearest = [](double at, int size) { return at > -1 ? std::min(at, size - 1.0) : 0; };
          for (int c = 0; c < to.pixel; ++c) {
            // A gray input gives the same value to each colour channel of the result.
            const char channel = from.format == CV_PIX_FMT_GRAY8 ? 'Y' : to.channels[c];
            const double border = mode == 0 ? 0 : channel == 'A' ? 255 : 127;
            const double value = ValueAt(channel, nearest(at_x, in.width), nearest(at_y, in.height));
            // In that strip before the first column or row the slope can drop below zero, as with
            // -0.7 for gray at (-0.5, 0), and a byte stops at 0.
            ASSERT_NEAR(plane.At(x, y)[c], inside || mode == 2 ? std::max(value, 0.0) : border, 1.6) << x << ", " << y;
          }
        }
    }

  const auto warp = [&](auto* in, auto* out) {
    return cv_common_warp_image_by_points(in, points, 2, references, out, 1);
  };
  for (const auto& [from, to] : {WarpCase{kBgr, kBgr}, {kBgr, kRgba}}) {
    const TestImage first = Slope(from, 20, 14);
    TestImage second = first;
    std::ranges::reverse(second.bytes);
    ExpectBatches(first, second, Image(to, 24, 22), warp);
  }

  // Gray to BGR is served above, but BGR to gray is not. The modes 3 and -1 lie just outside the
  // valid 0 to 2.
  const TestImage gray = Slope(kGray, 12, 12), bgr = Slope(kBgr, 12, 12);
  TestImage out = gray;
  EXPECT_EQ(cv_common_warp_image_by_points(&bgr, points, 2, references, &out, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&gray, points, 0, references, &out, 1), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&gray, points, 2, references, &out, 3), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_warp_image_by_points(&gray, points, 2, references, &out, -1), CV_E_INVALID_ARGUMENT);
}

TEST(CropFace, PutsEyesAndMouthIntoTheTemplate) {
  // Half as large as the template, and moved. The corners of the mouth lie around its place there. The frame ends
  // before the last columns of the face.
  const auto source = [](double x, double y) { return std::pair{x / 2 + 20, y / 2 + 10}; };
  const struct {
    int count, left_eye, right_eye, left_corner, right_corner;
  } kLandmarks[] = {{21, 16, 17, 19, 20}, {106, 104, 105, 84, 90}};
  const WarpCase kCases[] = {{kGray, kGray}, {kRgba, kRgba}, {kBgr, kBgr}, {kBgra, kBgr}};
  for (const auto& [count, left_eye, right_eye, left_corner, right_corner] : kLandmarks)
    for (const auto& [from, to] : kCases) {
      SCOPED_TRACE(testing::Message() << count << " landmarks, " << from.channels);
      // All landmarks except the four set below stay at zero, so the result is right only if the
      // others have no influence on it. The same points serve both frames.
      std::vector<float> points(2 * count);
      const auto put = [&](int i, double x, double y) { std::tie(points[2 * i], points[2 * i + 1]) = source(x, y); };
      put(left_eye, 70.745, 112);
      put(right_eye, 108.237, 112);
      // The offsets of the two corners cancel, so only the middle of the mouth lies on the
      // template's (89.4324, 153.514). Matching each corner by itself would tilt the face.
      put(left_corner, 89.4324 - 12, 153.514 + 4);
      put(right_corner, 89.4324 + 12, 153.514 - 4);
      const TestImage frame = Slope(from, 100, 122);
      // Halving every byte, alpha included, makes the second expected value simply half of the
      // first.
      TestImage dark(frame);
      for (uint8_t& value : dark.bytes) value /= 2;
      const TestBatch frames(frame, dark, true);
      cv_image_t* out = nullptr;
      EXPECT_EQ(cv_common_crop_face_by_points(&frames, points.data(), 68, &out, 1), CV_E_INVALID_ARGUMENT);
      EXPECT_EQ(out, nullptr);
      ASSERT_EQ(cv_common_crop_face_by_points(&frames, points.data(), count, &out, 0), CV_OK);
      const ImagePtr faces(out);
      // The function chooses the format of the result: BGRA frames give BGR faces, while the other
      // formats are kept.
      EXPECT_EQ(faces->pixel_format, static_cast<uint32_t>(to.format));
      EXPECT_EQ(faces->width, 178);
      EXPECT_EQ(faces->height, 218);
      ASSERT_EQ(faces->count, 2);
      for (int y = 0; y < 218; y += 31)
        for (int x = 0; x < 178; x += 29)
          for (int c = 0; c < to.pixel; ++c) {
            const auto [at_x, at_y] = source(x, y);
            // Column 99 is the last of the frame and is reached at x = 158. Of the sampled columns
            // only 174 lies beyond it, at 107, and is expected to be 0 in every channel.
            const double value = at_x < 99 ? ValueAt(to.channels[c], at_x, at_y) : 0;
            const ptrdiff_t at = (y * 178 + x) * to.pixel + c;
            EXPECT_NEAR(cv_image_get_data(out, 0)[at], value, 1.6) << x << ", " << y;
            EXPECT_NEAR(cv_image_get_data(out, 1)[at], value / 2, 1.6) << x << ", " << y;
          }
    }
}
