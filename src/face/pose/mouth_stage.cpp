#include "face/pose/mouth_stage.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/numeric.h"
#include "face/align/crop.h"
#include "face/common/outputs.h"
#include "face/common/package.h"
#include "image/cimage/image.h"
#include "image/sdk_framework/warp.h"
#include "image/vrkcv/polygon.h"

namespace kvsdk {
namespace {

// Landmarks from the first to the last, up or down.
struct Run {
  int first, last;
};
constexpr Run kUpper106[] = {{84, 90}, {100, 96}};
constexpr Run kLower106[] = {{96, 96}, {103, 100}, {90, 95}, {84, 84}};
constexpr Run kUpper282[] = {{106, 122}, {139, 123}};
constexpr Run kLower282[] = {{123, 123}, {140, 154}, {139, 139}, {122, 122}, {169, 155}, {106, 106}};

constexpr struct {
  int count;
  std::span<const Run> lips[2];
} kOutlines[] = {{106, {kUpper106, kLower106}}, {282, {kUpper282, kLower282}}};

template <class T>
void StoreImage(const T* pixels, int width, int height, cv_pixel_format format, cv_image_t* image) {
  const size_t count = size_t(width) * height;
  if (!image->data) {
    image->data = new T[count];
    image->pixel_format = format;
    image->width = width;
    image->height = height;
    image->stride = static_cast<int32_t>(width * sizeof(T));
  }
  std::copy_n(pixels, count, static_cast<T*>(image->data));
}

}  // namespace

bool AlignmentLandmarkMouth::Init(protector::ModelLoader& package) {
  return AlignmentLandmarkBase::Init(package) && shape_[0] == 1;
}

std::optional<AlignmentLandmarkBase::PartRegion> AlignmentLandmarkMouth::GetPartRegion(int, const Points& face) const {
  const auto &left = face[84], &right = face[90], &upper = face[87], &lower = face[93];
  const float size = std::max(std::abs(right.x - left.x), std::abs(lower.y - upper.y));
  if (size < static_cast<float>(minimum_size_)) return {};
  return PartRegion{.centre = {(right.x + left.x) / 2, (upper.y + lower.y) / 2}, .side = size * ratio_, .steady = true};
}

// In pixels. Settings or landmarks that are no good could ask for gigabytes and minutes.
constexpr int64_t kLargestMap = 1 << 26;

std::optional<MapBox> LocateMap(int width, int height, const float image_to_map[9], const float map_to_image[9]) {
  const float w = static_cast<float>(width), h = static_cast<float>(height);
  std::vector<imgbase::Point_<float>> corners = {{0, 0}, {0, h}, {w, h}, {w, 0}};
  imgbase::TransformPoints(map_to_image, corners, corners);
  float left = corners[0].x, right = left, top = corners[0].y, bottom = top;
  for (const auto [x, y] : corners) {
    if (!std::isfinite(x) || !std::isfinite(y)) return {};
    left = std::min(left, x);
    right = std::max(right, x);
    top = std::min(top, y);
    bottom = std::max(bottom, y);
  }
  using base::Saturate;
  MapBox box{Saturate<int>(left), Saturate<int>(top), 0, 0, {}};
  box.width = Saturate<int>(int64_t{Saturate<int>(right)} - box.left);
  box.height = Saturate<int>(int64_t{Saturate<int>(bottom)} - box.top);
  if (box.width < 1 || box.height < 1 || int64_t{box.width} * box.height > kLargestMap) return {};
  const float x = static_cast<float>(box.left), y = static_cast<float>(box.top), *m = image_to_map;
  const float to_map[9] = {m[0], m[1], m[0] * x + m[1] * y + m[2], m[3], m[4], m[3] * x + m[4] * y + m[5], 0, 0, 1};
  std::copy_n(to_map, 9, box.to_map);
  return box;
}

bool AlignmentLandmarkMouthMask::Init(protector::ModelLoader& package) {
  using Mask = AlignmentLandmarkMouthMask;
  static constexpr JsonField<Mask> kFields[] = {
      {"occ_threshold",
       [](const Json& value, Mask& mask) {
         if (value.size() == 2 && value[0].IsNumber() && value[1].IsNumber()) Convert(value, &mask.occ_threshold);
         return true;
       }},
      {"crop_ratio", IfSameKind<&Mask::crop_ratio>},
      {"use_mask", IfSameKind<&Mask::use_mask>},
  };
  if (!LoadNetwork(package, "segmentation") || shape_[0] != 1) return false;
  if (!ReadSettings<Mask>(package, "param", kFields, *this)) return false;
  SetRegionParameters(0, crop_ratio);
  return true;
}

std::vector<float> AlignmentLandmarkMouthMask::DrawLips(const cv_extra_landmarks_t& landmarks,
                                                        const imgbase::CropTransformPair& crop) const {
  const int height = shape_[2], width = shape_[3];
  const imgbase::CropTransformPair frame = CropTransform(landmarks.affine_mat);
  std::vector<uint8_t> mask(size_t(width) * height);
  const auto outline = std::find_if(std::begin(kOutlines), std::end(kOutlines),
                                    [&](const auto& row) { return row.count == landmarks.count; });
  for (const std::span<const Run> lip : outline->lips) {
    Points points;
    for (const auto [first, last] : lip)
      for (int i = first, step = first < last ? 1 : -1; i != last + step; i += step)
        points.push_back({landmarks.points[i].x, landmarks.points[i].y});
    imgbase::TransformPoints(frame.crop_to_image, points, points);
    imgbase::TransformPoints(crop.image_to_crop, points, points);
    std::vector<vrk::cv::arm::Point> polygon(points.size());
    std::transform(points.begin(), points.end(), polygon.begin(), [](const auto& point) {
      return vrk::cv::arm::Point{base::RoundSaturate<int>(point.x), base::RoundSaturate<int>(point.y)};
    });
    const vrk::cv::arm::Point* contour = polygon.data();
    const int count = static_cast<int>(polygon.size()), colour = 255;
    vrk::cv::arm::FillPolygon(height, width, width, mask.data(), &contour, &count, 1, &colour, 16, 0, {0, 0});
  }
  std::vector<float> values(mask.begin(), mask.end());
  for (float& value : values) value /= 255;
  return values;
}

std::optional<AlignmentLandmarkMouthMask::Probabilities> AlignmentLandmarkMouthMask::Segment(
    const cv_image_t* image, const cv_extra_landmarks_t* landmarks, int key) {
  Crops crops;
  if (!landmarks || (landmarks->count != 106 && landmarks->count != 282)) return {};
  if (!PlaceCrops(landmarks, key, &crops)) return {};
  std::vector<float> lips;
  if (use_mask) lips = DrawLips(*landmarks, crops[0]);
  const Blobs outputs = WarpNormalizeRun(image, crops, use_mask ? &lips : nullptr);
  const auto [items, channels, height, width] = outputs[0].shape;
  if (height != shape_[2] || width != shape_[3] || outputs[0].count < size_t(width) * height) return {};
  return Probabilities{width, height, outputs[0], crops[0]};
}

bool AlignmentLandmarkMouthMask::GetMaskAffineMat(const cv_image_t* image, const cv_extra_landmarks_t* landmarks,
                                                  int key, cv_image_t* map, float image_to_crop[9],
                                                  float crop_to_image[9]) {
  if (!map || !image_to_crop || !crop_to_image) return false;
  const std::optional<Probabilities> found = Segment(image, landmarks, key);
  if (!found) return false;
  StoreImage(Floats(found->blob, 0), found->width, found->height, CV_PIX_FMT_GRAYF32, map);
  std::copy_n(found->crop.image_to_crop, 9, image_to_crop);
  std::copy_n(found->crop.crop_to_image, 9, crop_to_image);
  return true;
}

bool AlignmentLandmarkMouthMask::GetMask(const cv_image_t* image, const cv_extra_landmarks_t* landmarks, int key,
                                         cv_image_t* mask, float top_left[2]) {
  if (!mask || !top_left) return false;
  const std::optional<Probabilities> found = Segment(image, landmarks, key);
  if (!found) return false;
  const auto& [width, height, blob, crop] = *found;
  const std::optional<MapBox> box = LocateMap(width, height, crop.image_to_crop, crop.crop_to_image);
  if (!box) return false;
  const float* values = Floats(blob, 0);
  imgbase::OwnedImage<uint8_t> bytes(width, height), placed(box->width, box->height);
  std::transform(values, values + size_t(width) * height, bytes.data, ProbabilityToByte);
  imgbase::WarpPerspectiveBilinear<uint8_t>(bytes, placed, box->to_map, imgbase::kWarpZero);
  StoreImage(placed.data, box->width, box->height, CV_PIX_FMT_GRAY8, mask);
  top_left[0] = static_cast<float>(box->left);
  top_left[1] = static_cast<float>(box->top);
  return true;
}

bool AlignmentLandmarkMouthMask::GetMaskThreshold(float* first, float* second) const {
  if (!first || !second) return false;
  *first = occ_threshold[0];
  *second = occ_threshold[1];
  return true;
}

}  // namespace kvsdk

int cv_common_alignment_mouth_mask_create(protector::ModelLoader* loader, kvsdk::AlignmentLandmarkMouthMask** stage) {
  return kvsdk::CreateFromPackage<kvsdk::AlignmentLandmarkMouthMask>(loader, stage);
}

int cv_common_alignment_get_mask_affine_mat(kvsdk::AlignmentLandmarkMouthMask* stage, const cv_image_t* image,
                                            const cv_extra_landmarks_t* landmarks, int key, cv_image_t* map,
                                            float image_to_crop[9], float crop_to_image[9]) {
  if (!stage) return CV_E_INVALID_HANDLE;
  if (!landmarks || !landmarks->points || (landmarks->count != 106 && landmarks->count != 282) || !map ||
      !image_to_crop || !crop_to_image)
    return CV_E_INVALID_ARGUMENT;
  if (const int code = stage->CheckImage(image)) return code;
  const bool found = stage->GetMaskAffineMat(image, landmarks, key, map, image_to_crop, crop_to_image);
  return found ? CV_OK : CV_E_OPERATION_FAILED;
}

int cv_common_alignment_get_mask_threshold(const kvsdk::AlignmentLandmarkMouthMask* stage, float* first,
                                           float* second) {
  if (!stage) return CV_E_INVALID_HANDLE;
  return stage->GetMaskThreshold(first, second) ? CV_OK : CV_E_INVALID_ARGUMENT;
}
