/*
 * Computes where each face crop lies in an image and turns the crops into network input. A
 * transform pair holds the matrix from image to crop and its inverse; the geometry functions build
 * such pairs from landmarks, boxes or a stored matrix. CutPatches warps the image once for each
 * pair, and FillNetworkInput splits the patch into planes and normalises them in place. The
 * patches follow one another in one buffer, in the order of the transforms.
 */
#include "face/align/crop.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numbers>

#include "base/check.h"
#include "base/errors.h"
#include "base/numeric.h"
#include "image/cimage/image.h"
#include "image/sdk_framework/warp.h"

using imgbase::CImageRef;
using imgbase::CropTransformPair;
using imgbase::Point_;

// ---- Planes ----

float SampleStdDev(float* values, int n) {
  // Shifts and scales the values in place and returns the divisor. The values 1, 2, 3 have mean 2
  // and variance 2 / 2 = 1, and become about -1, 0 and 1.
  base::Assert(n >= 1, "n >= 1");
  const float count = static_cast<float>(n);
  // Several sums, so that the compiler can add them side by side.
  const auto sum = [&](auto term) {
    float sums[16] = {};
    int i = 0;
    for (; i + 16 <= n; i += 16)
      for (int lane = 0; lane < 16; ++lane) sums[lane] = term(values[i + lane], sums[lane]);
    // The rest, fewer than 16 values, goes to the first sum: of 35 values, the last three.
    for (; i < n; ++i) sums[0] = term(values[i], sums[0]);
    float total = 0;
    for (float part : sums) total += part;
    return total;
  };
  const float mean = sum([](float v, float s) { return s + v; }) / count;
  // Has to come before the second sum, which squares the values as distances from the mean.
  for (int i = 0; i < n; ++i) values[i] -= mean;
  const float variance = sum([](float v, float s) { return std::fma(v, v, s); }) / static_cast<float>(n - 1);
  // The small term keeps the divisor above zero for a plane whose values are all equal.
  const float divisor = std::sqrt(variance) + 1e-6f;
  for (int i = 0; i < n; ++i) values[i] /= divisor;
  return divisor;
}

void ConvertU8ToF32(const unsigned char* src, float* dst, int width, int height) {
  // The product is taken in ptrdiff_t, where it does not overflow as an int would, and a negative
  // one copies nothing.
  std::copy_n(src, std::max<ptrdiff_t>(ptrdiff_t{width} * height, 0), dst);
}

void CopyF32Plane(const float* src, float* dst, int width, int height) {
  std::copy_n(src, std::max<ptrdiff_t>(ptrdiff_t{width} * height, 0), dst);
}

void ConvertU8ImageToNormalizedF32(const CImageRef<unsigned char>& src, CImageRef<float>& dst) {
  const int width = src.Width(), height = src.Height();
  if (width < 1 || height < 1) return;
  base::Check(height <= dst.Height(), "r < height && r>=0");
  // The normalisation below treats the picture as one run of width * height floats, so gaps
  // between rows would be counted as pixels. A single row has no gap to test.
  base::Check(width == dst.Width() && (height == 1 || dst.Row(1) == dst.Row(0) + width),
              "dst is packed and as wide as src");
  for (int y = 0; y < height; ++y) ConvertU8ToF32(src.Row(y), dst.Row(y), width, 1);
  SampleStdDev(dst.Row(0), width * height);
}

void ConvertC3U8ToPlanarF32(const uint8_t* src, float* dst, int a, int b) {
  const ptrdiff_t n = ptrdiff_t{a} * b;
  // Splits interleaved pixels into three planes of n values. With n = 4, bytes 3, 4 and 5 of pixel
  // 1 go to places 1, 5 and 9.
  for (ptrdiff_t j = 0; j < n; ++j) {
    dst[j] = src[3 * j];
    dst[n + j] = src[3 * j + 1];
    dst[2 * n + j] = src[3 * j + 2];
  }
}

void NormalizePlanesStandard(float* data, int planes, int a, int b) {
  const ptrdiff_t n = ptrdiff_t{planes} * a * b;
  // Maps 0 to -0.5 and 255 to 0.5.
  for (ptrdiff_t i = 0; i < n; ++i) data[i] = data[i] / 255 - 0.5f;
}

void NormalizePlanesStatic(float* data, int planes, int a, int b, const std::vector<float>& mean,
                           const std::vector<float>& deviation) {
  const ptrdiff_t n = ptrdiff_t{a} * b;
  for (int plane = 0; plane < planes; ++plane, data += n) {
    // Both lists need an entry for each plane; FillNetworkInput asserts this before it calls.
    const float m = mean[plane], d = deviation[plane];
    for (ptrdiff_t i = 0; i < n; ++i) data[i] = (data[i] - m) / d;
  }
}

protector::ShadowBlob ToIntegers(const float* values, const protector::ShadowBlob::shape_t& shape,
                                 sdk_cv::ElementType type) {
  protector::ShadowBlob blob(shape, type);
  for (uint32_t i = 0; i < blob.count; ++i) {
    if (type == sdk_cv::ELEMENT_TYPE_INT16)
      reinterpret_cast<int16_t*>(blob.data.get())[i] = static_cast<int16_t>(base::Saturate<int32_t>(values[i]));
    else
      blob.data.get()[i] = static_cast<uint8_t>(base::Saturate<uint32_t>(values[i]));
  }
  return blob;
}

// ---- Geometry ----

namespace {

std::vector<Point_<float>> FirstPoints(const std::vector<Point3f>& points, size_t n) {
  std::vector<Point_<float>> result(n);
  for (size_t i = 0; i < n; ++i) result[i] = {points[i].x, points[i].y};
  return result;
}

}  // namespace

CropTransformPair EstimateSimilarityToMeanPose(const std::vector<Point3f>& landmarks,
                                               const std::vector<Point_<float>>& mean_pose) {
  // Points are paired by index, so the longer list is cut to the length of the shorter.
  const size_t n = std::min(landmarks.size(), mean_pose.size());
  CropTransformPair pair;
  imgbase::findNonreflectiveSimilarity(FirstPoints(landmarks, n).data(), mean_pose.data(), static_cast<int>(n),
                                       pair.image_to_crop, pair.crop_to_image);
  return pair;
}

CropTransformPair EstimatePerspectiveToMeanPose(const std::vector<Point3f>& landmarks,
                                                const std::vector<Point_<float>>& mean_pose) {
  const size_t n = std::min(landmarks.size(), mean_pose.size());
  CropTransformPair pair;
  // The mean pose is passed first and the landmarks second, so the result leads from the crop to
  // the image. The other direction is its inverse.
  imgbase::findPerspectiveTransform({mean_pose.begin(), mean_pose.begin() + n}, FirstPoints(landmarks, n),
                                    pair.crop_to_image);
  imgbase::InvertMatrix3x3(pair.crop_to_image, pair.image_to_crop);
  // A perspective matrix means the same at any scale, and the division makes its last entry 1. The
  // divisor is copied first because the loop changes that entry too.
  const float last = pair.image_to_crop[8];
  for (float& value : pair.image_to_crop) value /= last;
  return pair;
}

void UpdateTransformIfMoved(CropTransformPair& current, const CropTransformPair& candidate, int width, int height,
                            float threshold) {
  // Maps two opposite corners of the crop into the image with both transforms and compares where
  // they land. If they move by 3 and 1 pixels and the current diagonal is 200, the measure is 4 /
  // 200 = 0.02; the candidate is taken only when that exceeds the threshold.
  std::vector<Point_<float>> was = {{0, 0}, {static_cast<float>(width), static_cast<float>(height)}}, is = was;
  imgbase::TransformPoints(current.crop_to_image, was, was);
  imgbase::TransformPoints(candidate.crop_to_image, is, is);
  const auto distance = [](Point_<float> a, Point_<float> b) {
    const float dx = a.x - b.x, dy = a.y - b.y;
    return std::sqrt(std::fma(dx, dx, dy * dy));
  };
  const float moved = distance(was[0], is[0]) + distance(was[1], is[1]);
  // The added 0.001 keeps the division defined when the current crop has shrunk to a point.
  const float diagonal = static_cast<float>(distance(was[0], was[1]) + 0.001);
  if (moved / diagonal > threshold) current = candidate;
}

imgbase::FaceBox Widen(const cv_rect_t& rect, float ratio) {
  // Moves each edge outwards by ratio times the width or height, then returns corner and size.
  // With a ratio of 0.25, edges at 100 and 200 go to 75 and 225, which makes a width of 150.
  const auto [l, t, r, b] = rect;
  const float w = static_cast<float>(int64_t{r} - l), h = static_cast<float>(int64_t{b} - t);
  const auto move = [&](int edge, float by) {
    // Each edge is limited to int but kept in 64 bits, because the difference of two such edges
    // can exceed an int. That difference is limited again below.
    return int64_t{base::Saturate<int>(std::fma(ratio, by, static_cast<float>(edge)))};
  };
  const int64_t left = move(l, -w), top = move(t, -h);
  return {static_cast<int>(left), static_cast<int>(top), base::Saturate<int>(move(r, w) - left),
          base::Saturate<int>(move(b, h) - top)};
}

CropTransformPair CropTransform(const float image_to_crop[9]) {
  CropTransformPair pair;
  std::copy_n(image_to_crop, 9, pair.image_to_crop);
  imgbase::InvertMatrix3x3(pair.image_to_crop, pair.crop_to_image);
  return pair;
}

bool IsFinite(const CropTransformPair& pair) {
  const auto finite = [](const float(&m)[9]) {
    return std::all_of(m, m + 9, [](float value) { return std::isfinite(value); });
  };
  // Both matrices are tested, since finite entries in one do not ensure finite entries in its
  // inverse.
  return finite(pair.image_to_crop) && finite(pair.crop_to_image);
}

CropTransformPair TurnedSquare(Point_<float> centre, float side, float degrees, int width, Point_<float> shift) {
  CropTransformPair pair;
  const float angle = static_cast<float>(static_cast<double>(degrees) * std::numbers::pi / 180);
  const float middle[2] = {centre.x, centre.y};
  imgbase::MakeRotationMatrices(middle, pair.image_to_crop, pair.crop_to_image, angle,
                                static_cast<float>(width) / side);
  // The division is between integers, so widths of 112 and 113 both give 56.
  const float half = static_cast<float>(width / 2);
  // Brings the centre of the square to the middle of the crop, moved by `shift`. With a width of
  // 112, no shift and a centre at x = 300, the term is 56 - 300 = -244.
  pair.image_to_crop[2] += half - centre.x + shift.x;
  pair.image_to_crop[5] += half - centre.y + shift.y;
  // Only image_to_crop has been moved, so the inverse is computed anew to match it.
  return CropTransform(pair.image_to_crop);
}

CropTransformPair TurnedSquareAround(const cv_rect_t& box, float ratio, float degrees, int width, Point_<float> shift) {
  const auto [l, t, r, b] = box;
  // Added in 64 bits, because the sum of two coordinates can exceed an int.
  const auto middle = [](int a, int b) { return static_cast<float>(int64_t{a} + b) * 0.5f; };
  // At least 1, so that an empty box does not give TurnedSquare a side of zero to divide by.
  const int64_t side = std::max<int64_t>({int64_t{b} - t, int64_t{r} - l, 1});
  // The margin counts on both sides: a ratio of 0.25 makes 1.5 times the longer edge, so a box of
  // 80 by 100 gives a square of 150.
  return TurnedSquare({middle(l, r), middle(t, b)}, static_cast<float>(side) * std::fma(2.f, ratio, 1.f), degrees,
                      width, shift);
}

// ---- Patches ----

namespace {

// Where the bytes of a pixel type stand, and its name among the C formats.
template <class T>
struct PixelTraits;
// A grey pixel puts its one byte into all three planes. It needs no kFormat, because the branch
// that reads it is discarded for one-byte pixels.
template <>
struct PixelTraits<uint8_t> {
  static constexpr int kB = 0, kG = 0, kR = 0;
};
template <>
struct PixelTraits<imgbase::Pixel_BGR_888> {
  static constexpr int kFormat = CV_PIX_FMT_BGR888, kB = 0, kG = 1, kR = 2;
};
template <>
struct PixelTraits<imgbase::Pixel_RGB_888> {
  static constexpr int kFormat = CV_PIX_FMT_RGB888, kB = 2, kG = 1, kR = 0;
};
template <>
struct PixelTraits<imgbase::Pixel_BGRA_8888> {
  static constexpr int kFormat = CV_PIX_FMT_BGRA8888, kB = 0, kG = 1, kR = 2;
};
template <>
struct PixelTraits<imgbase::Pixel_RGBA_8888> {
  static constexpr int kFormat = CV_PIX_FMT_RGBA8888, kB = 2, kG = 1, kR = 0;
};

// A packed patch -> planes -> normalised.
template <class T>
void FillNetworkInput(const CImageRef<T>& patch, int channels, const InputSettings& input, float* destination) {
  base::Assert(destination, "patch_data != nullptr");
  base::Assert(channels == 1 || channels == 3,
               "!\"fast_align_getZscore_deep only can process 1 or 3 channels model input!\"");
  const int width = patch.Width(), height = patch.Height();
  const ptrdiff_t n = ptrdiff_t{width} * height;
  const auto* bytes = reinterpret_cast<const uint8_t*>(patch.data);
  using Pixel = PixelTraits<T>;
  // For colour pixels the offsets put the planes in the order blue, green, red, whatever their
  // order in memory.
  if (channels == 3) {
    for (ptrdiff_t i = 0; i < n; ++i) {
      destination[i] = bytes[i * sizeof(T) + Pixel::kB];
      destination[n + i] = bytes[i * sizeof(T) + Pixel::kG];
      destination[2 * n + i] = bytes[i * sizeof(T) + Pixel::kR];
    }
  } else if constexpr (sizeof(T) == 1) {
    ConvertU8ToF32(bytes, destination, width, height);
  } else {
    imgbase::OwnedImage<uint8_t> gray(width, height);
    cv_image_t from{}, to{};
    from.data = patch.data;
    from.pixel_format = Pixel::kFormat;
    to.data = gray.data;
    from.width = to.width = to.stride = width;
    from.height = to.height = height;
    from.stride = static_cast<int32_t>(width * sizeof(T));
    if (const int code = cv_common_color_convert(&from, &to))  // there can be no memory for it
      throw kvsdk::core::CV_Common_Exception("cv_common_color_convert(&src, &dst) == 0", code);
    ConvertU8ToF32(gray.data, destination, width, height);
  }

  // With a setting other than these three the planes keep their values from 0 to 255.
  if (input.normalize == InputSettings::kStandard) {
    NormalizePlanesStandard(destination, channels, width, height);
  } else if (input.normalize == InputSettings::kStatic) {
    base::Assert(input.Serves(channels, "input_c==norm_mean.size()&&input_c==norm_std.size()"), "the lists fit");
    NormalizePlanesStatic(destination, channels, width, height, input.norm_mean, input.norm_std);
  } else if (input.normalize == InputSettings::kEachPlane) {
    // Each plane is normalised by its own mean and deviation, not by those of the whole patch.
    for (int plane = 0; plane < channels; ++plane) SampleStdDev(destination + plane * n, static_cast<int>(n));
  }
}

}  // namespace

int CutPatches(const cv_image_t* image, const std::vector<CropTransformPair>& transforms,
               const protector::ShadowBlob::shape_t& shape, const InputSettings& settings, float* patches) {
  const auto [n, channels, height, width] = shape;
  return VisitImage(image, [&]<class T>(const CImageRef<T>& view) {
    const auto warp = settings.interpolate == InputSettings::kNearest ? imgbase::WarpPerspectiveNearest<T>
                                                                      : imgbase::WarpPerspectiveBilinear<T>;
    // One patch serves all faces, since its pixels are copied into the network input before the
    // next warp.
    imgbase::OwnedImage<T> patch(width, height);
    float* next = patches;
    for (const CropTransformPair& transform : transforms) {
      warp(view, patch, transform.crop_to_image, imgbase::kWarpConstant, nullptr);
      FillNetworkInput<T>(patch, channels, settings, next);
      // A crop of 112 by 112 with 3 channels takes 37632 floats.
      next += size_t(width) * height * channels;
    }
  });
}

std::unique_ptr<float[]> CutPatches(const cv_image_t* image, const std::vector<CropTransformPair>& transforms,
                                    const protector::ShadowBlob::shape_t& shape, const InputSettings& settings) {
  const auto [n, channels, height, width] = shape;
  const size_t size = size_t(width) * height * channels;
  // The number of patches follows the transforms, not the first entry of the shape. The nothrow
  // form returns null on failure, which lets the code below throw an exception with its own error
  // code.
  std::unique_ptr<float[]> patches(new (std::nothrow) float[transforms.size() * size]);
  if (!patches)
    throw kvsdk::core::CV_Common_DEV_Exception("fast_align_getZscore_batch_deep new error", CV_E_OUT_OF_MEMORY);
  const int code = CutPatches(image, transforms, shape, settings, patches.get());
  base::Assert(code == CV_OK, "the image can be read");
  return patches;
}
