#include "face/attribute/face_image.h"

#include <cmath>
#include <span>

#include "face/align/crop.h"

namespace kvsdk {

int CutFace(const cv_image_t& frame, const cv_face_landmarks_t& landmarks, FaceBorder border, ImagePtr* face) {
  const int count = landmarks.count;
  if (!landmarks.points || !CanCutFace(count)) return CV_E_INVALID_ARGUMENT;
  cv_point2_t points[106];
  for (int i = 0; i < count; ++i) {
    points[i] = {landmarks.points[i].x, landmarks.points[i].y};
    if (!std::isfinite(points[i].x) || !std::isfinite(points[i].y)) return CV_E_INVALID_ARGUMENT;
  }
  float eye_distance = 0;
  cv_face_eye_distance(points, count, &eye_distance);
  if (eye_distance == 0) return CV_E_INVALID_ARGUMENT;

  cv_image_t* made = nullptr;
  const int code = cv_common_crop_face_by_points(&frame, reinterpret_cast<const float*>(points), count, &made, border);
  face->reset(made);
  return code;
}

int CutWindow(const cv_image_t& image, const cv_rect_t& window, cv_pixel_format format, int width, int height,
              WorkingImage* cut) {
  if (const int code = cut->Wrap(image)) return code;
  if (const int code = cut->Crop(window)) return code;
  if (const int code = cut->Convert(format)) return code;
  return cut->ResizeTo(width, height);
}

void ToPlanar(const cv_image_t& image, float* planes) {
  const auto convert = PlanesOf(image) == 1 ? ConvertU8ToF32 : ConvertC3U8ToPlanarF32;
  convert(static_cast<const uint8_t*>(image.data), planes, image.width, image.height);
}

void NormalizeToPlanarMeanStd(const cv_image_t& image, const std::vector<float>& mean,
                              const std::vector<float>& deviation, float* planes) {
  ToPlanar(image, planes);
  NormalizePlanesStatic(planes, PlanesOf(image), image.width, image.height, mean, deviation);
}

void NormalizeToPlanarScaled(const cv_image_t& image, float* planes) {
  float scaled[256];
  for (int v = 0; v < 256; ++v) scaled[v] = static_cast<float>(v * 3.2 / 255 - 1.6);
  ToPlanar(image, planes);
  for (float& value : std::span(planes, size_t(PlanesOf(image)) * image.width * image.height))
    value = scaled[static_cast<int>(value)];
}

}  // namespace kvsdk
