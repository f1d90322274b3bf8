/*
 * Warps one patch per face out of an image and lays the normalised planes of all patches in one
 * new array. The public functions differ only in how they work out the transform of a face;
 * CropBatch does the rest and calls back for each transform just before it warps. The caller's
 * transforms array is filled on the way, and with landmarks it is also read, as it holds the crops
 * of the call before.
 */
#include "face/align/imat_crop.h"

#include <algorithm>
#include <cstring>

#include "face/align/crop.h"
#include "image/sdk_cv/operations.h"

using imgbase::CropTransformPair;

namespace {

// What lies outside of the image: mid-gray, opaque.
constexpr struct {
  sdk_cv::PixelFormat format;
  // In the channel order of the format beside it: alpha is the 255, first for ARGB and ABGR, last
  // for RGBA and BGRA. It must match because the warp runs before the colour conversion.
  sdk_cv::Scalar colour;
} kBorders[] = {
    {sdk_cv::PIX_FMT_GRAY8, {127, 0, 0, 0}},      {sdk_cv::PIX_FMT_BGR24, {127, 127, 127, 0}},
    {sdk_cv::PIX_FMT_RGB24, {127, 127, 127, 0}},  {sdk_cv::PIX_FMT_ARGB, {255, 127, 127, 127}},
    {sdk_cv::PIX_FMT_ABGR, {255, 127, 127, 127}}, {sdk_cv::PIX_FMT_RGBA, {127, 127, 127, 255}},
    {sdk_cv::PIX_FMT_BGRA, {127, 127, 127, 255}},
};

struct PatchFormat {
  int width, height;
  cv_pixel_format format;
};

// `place(i)` sets transform i.
template <class Place>
std::unique_ptr<float[]> CropBatch(const sdk_cv::IMat& image, size_t count, const PatchFormat& wanted,
                                   CropTransformPair* transforms, Place place) {
  const auto [width, height, format] = wanted;
  // The table doubles as the list of accepted image formats: one without a row is refused before a
  // transform is changed.
  const auto border = std::find_if(std::begin(kBorders), std::end(kBorders),
                                   [&](const auto& row) { return row.format == image.Format(); });
  const bool gray = format == CV_PIX_FMT_GRAY8, rgb = format == CV_PIX_FMT_RGB888;
  base::Check(border != std::end(kBorders) && (gray || rgb || format == CV_PIX_FMT_BGR888),
              "!\"Unexpected PixelFormat\"");
  const sdk_cv::PixelFormat colours = rgb ? sdk_cv::PIX_FMT_RGB24 : sdk_cv::PIX_FMT_BGR24;
  const int channels = gray ? 1 : 3;
  const size_t plane = size_t(width) * height;
  auto batch = std::make_unique<float[]>(count * channels * plane);
  float* planes = batch.get();
  for (size_t i = 0; i < count; ++i) {
    place(i);
    sdk_cv::Matrix3x3 matrix;
    // The warp gets the way from patch to image, so that each patch pixel finds its source.
    // `place` must have set it by now.
    std::memcpy(&matrix, transforms[i].crop_to_image, sizeof matrix);
    sdk_cv::IMat patch = sdk_cv::WarpPerspective(image, matrix, {width, height}, image.Format(),
                                                 sdk_cv::INTERP_BILINEAR, sdk_cv::BORDER_CONSTANT, border->colour);
    patch = sdk_cv::CvtColor(patch, gray ? sdk_cv::PIX_FMT_GRAY8 : colours);
    (gray ? ConvertU8ToF32 : ConvertC3U8ToPlanarF32)(patch.Data(), planes, width, height);
    // The bytes came as red, green, blue; exchanging the outer planes gives the same order as for
    // BGR888.
    if (rgb) std::swap_ranges(planes, planes + plane, planes + 2 * plane);
    for (int c = 0; c < channels; ++c) SampleStdDev(planes + c * plane, static_cast<int>(plane));
    planes += channels * plane;
  }
  return batch;
}

}  // namespace

std::unique_ptr<float[]> FastCropFacesByAngle(const sdk_cv::IMat& image, const std::vector<cv_rect_t>& rects,
                                              const std::vector<float>& degrees, int input_width, int input_height,
                                              cv_pixel_format format, CropTransformPair* transforms, float ratio) {
  base::Assert(rects.size() == degrees.size(), "rects.size() == degrees.size()");
  base::Assert(input_width == input_height, "input_width == input_height");
  return CropBatch(image, rects.size(), {input_width, input_height, format}, transforms, [&](size_t i) {
    const auto [l, t, r, b] = rects[i];
    const auto middle = [](int a, int b) { return static_cast<float>((int64_t{a} + b) / 2); };
    // In 64 bits, since the difference of two ints may not fit in one; at least 1, so that an
    // empty box still has a side. A box 100 to 200 across and 50 to 200 down has side 150 and
    // centre (150, 125); at ratio 0.2 the square measures 150 * 1.4 = 210.
    const int64_t side = std::max<int64_t>({int64_t{r} - l, int64_t{b} - t, 1});
    transforms[i] =
        TurnedSquare({middle(l, r), middle(t, b)}, static_cast<float>(side) * (2 * ratio + 1), degrees[i], input_width);
  });
}

std::unique_ptr<float[]> FastCropFacesByOrientation(const sdk_cv::IMat& image, const std::vector<cv_rect_t>& rects,
                                                    int input_width, int input_height, cv_pixel_format format,
                                                    CropTransformPair* transforms, int orientation, float ratio) {
  return CropBatch(image, rects.size(), {input_width, input_height, format}, transforms, [&](size_t i) {
    transforms[i] = imgbase::CropRectTransform(Widen(rects[i], ratio), input_width, input_height, orientation);
  });
}

// Entry i of `transforms` must stand for the same face from call to call, since the new fit is
// weighed against it and may be dropped in its favour.
std::unique_ptr<float[]> FastCropFacesByLandmarks(const sdk_cv::IMat& image,
                                                  const std::vector<std::vector<Point3f>>& landmarks,
                                                  const std::vector<imgbase::Point_<float>>& mean_shape,
                                                  int input_width, int input_height, cv_pixel_format format,
                                                  CropTransformPair* transforms, bool similarity, float threshold) {
  const auto fit = similarity ? EstimateSimilarityToMeanPose : EstimatePerspectiveToMeanPose;
  return CropBatch(image, landmarks.size(), {input_width, input_height, format}, transforms, [&](size_t i) {
    UpdateTransformIfMoved(transforms[i], fit(landmarks[i], mean_shape), input_width, input_height, threshold);
  });
}
