#include "face/detect/merge.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <vector>

#include "face/detect/input.h"
#include "image/cimage/image.h"

namespace kvsdk {
namespace {

float Area(const cv_rect_t& rect) {  // both edges belong to it
  return static_cast<float>(std::max<int64_t>(0, int64_t{rect.right} - rect.left + 1) *
                            std::max<int64_t>(0, int64_t{rect.bottom} - rect.top + 1));
}

cv_rect_t Common(const cv_rect_t& a, const cv_rect_t& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

bool LiesIn(const cv_rect_t& face, const cv_rect_t& region) {
  const float common = Area(Common(face, region));
  return common / (Area(face) + Area(region) - common) > 0.0001 && common / Area(face) >= 0.95;
}

// Mean of all bytes inside the image; 0 without a pixel there.
float Brightness(const cv_rect_t& face, const cv_image_t& image, int channels) {
  const cv_rect_t inside = Common(face, {0, 0, image.width - 1, image.height - 1});
  const float pixels = Area(inside);
  if (pixels == 0) return 0;
  int64_t sum = 0;
  for (int y = inside.top; y <= inside.bottom; ++y) {
    const uint8_t* row = cv_image_get_data(&image, 0) + y * RowStride(image);
    sum = std::accumulate(row + int64_t{inside.left} * channels, row + (int64_t{inside.right} + 1) * channels, sum);
  }
  return static_cast<float>(sum) / (channels * pixels);
}

struct CenterScores {
  float centring;  // 1 in the middle of the region, towards 0 near an edge
  float margin;    // the smallest distance to an edge, in sides of the region
};
CenterScores ComputeRectCenterScores(const cv_rect_t& face, const cv_rect_t& region) {
  const auto score = [](float low, float high, float begin, float end) {
    const float before = (low + high) * 0.5f - begin, behind = end - (low + high) * 0.5f;
    return CenterScores{std::min(before, behind) / std::max(before, behind), std::min(before, behind) / (end - begin)};
  };
  const auto f = [](int value) { return static_cast<float>(value); };
  const CenterScores x = score(f(face.left), f(face.right), f(region.left), f(region.right));
  const CenterScores y = score(f(face.top), f(face.bottom), f(region.top), f(region.bottom));
  return {x.centring * y.centring, std::min(x.margin, y.margin)};
}

int ChannelCount(uint32_t format) {
  return format <= CV_PIX_FMT_NV21 ? 1 : detection::PixelBytes(format);  // of 4:2:0 images, the luma
}

// Of two faces in a region: the darker one when it is clearly darker, else the lower one when their places differ.
// -1 for neither.
int BetterOfTwo(const cv_rect_t& a, const cv_rect_t& b, const cv_rect_t& region, const cv_image_t& image,
                int channels) {
  const float brightness[] = {Brightness(a, image, channels), Brightness(b, image, channels)};
  const float mean = (brightness[0] + brightness[1]) * 0.5f;
  for (int i : {0, 1})
    if (brightness[i] < 0.9 * mean) return i;
  const CenterScores first = ComputeRectCenterScores(a, region), second = ComputeRectCenterScores(b, region);
  if (std::abs(first.centring - second.centring) < 0.2 && std::abs(first.margin - second.margin) < 0.2) return -1;
  return a.bottom > b.bottom ? 0 : 1;
}

// Of three and more: one far below all others, else the only one of some width. -1 for none.
int BestOfMany(const std::vector<cv_rect_t>& faces, const cv_rect_t& region) {
  const auto count = static_cast<float>(faces.size());
  if (faces.size() >= 4) {
    std::vector<float> offsets;  // of the centres from their mean height
    for (const cv_rect_t& face : faces)
      offsets.push_back((static_cast<float>(face.top) + static_cast<float>(face.bottom)) * 0.5f);
    const float mean = std::accumulate(offsets.begin(), offsets.end(), 0.0f) / count;
    float sum = 0;
    for (float& offset : offsets) {
      offset -= mean;
      sum += std::abs(offset);
    }
    const auto [highest, lowest] = std::minmax_element(offsets.begin(), offsets.end());
    const auto limit = [&](float offset) { return 1.25 * (sum - std::abs(offset)) / (count - 1); };
    if (std::abs(*lowest) > limit(*lowest) && std::abs(*highest) < limit(*highest))
      return static_cast<int>(lowest - offsets.begin());
  }
  int wide = -1;
  for (size_t i = 0; i < faces.size(); ++i) {
    const auto width = [](const cv_rect_t& rect) { return static_cast<float>(int64_t{rect.right} - rect.left); };
    if (!(width(faces[i]) / width(region) >= 0.1)) continue;
    if (wide >= 0) return -1;
    wide = static_cast<int>(i);
  }
  return wide;
}

}  // namespace

int MergeDetections(cv_detection_result_t* first, int first_count, const cv_detection_result_t* second,
                    int second_count, const cv_image_t* image, cv_detection_result_t** out, int* out_count,
                    int* out_kind) {
  if (!first || first_count <= 0) return CV_OK;
  if (!image || !image->data || !out || !out_count || !out_kind) return CV_E_INVALID_ARGUMENT;
  if (!second || second_count <= 0) {
    *out = first;
    *out_count = first_count;
    *out_kind = -1;
    return CV_OK;
  }

  std::vector<bool> keep(first_count);  // a later region overrules an earlier one
  for (const cv_detection_result_t& judge : std::span(second, second_count)) {
    std::vector<int> inside;
    std::vector<cv_rect_t> faces;
    for (int i = 0; i < first_count; ++i) {
      if (LiesIn(first[i].rect, judge.rect)) {
        inside.push_back(i);
        faces.push_back(first[i].rect);
      } else {
        keep[i] = true;
      }
    }
    int best = -1;
    if (inside.size() == 2) {
      const int channels = ChannelCount(image->pixel_format);
      if (channels == 0) return CV_E_INVALID_ARGUMENT;
      best = BetterOfTwo(faces[0], faces[1], judge.rect, *image, channels);
    } else if (inside.size() > 2) {
      best = BestOfMany(faces, judge.rect);
    }
    // The worse of two keeps what an earlier region said of it.
    if (inside.size() != 2 || best < 0)
      for (int i : inside) keep[i] = false;
    if (best >= 0) keep[inside[best]] = true;
  }

  const auto small = [&](const cv_rect_t& face) {
    return image->height < image->width ? int64_t{face.bottom} - face.top < 0.06 * image->height
                                        : int64_t{face.right} - face.left < 0.06 * image->width;
  };
  std::vector<cv_detection_result_t> kept;
  for (int i = 0; i < first_count; ++i)
    if (keep[i] && !small(first[i].rect)) kept.push_back(first[i]);
  *out = kept.empty() ? nullptr : new cv_detection_result_t[kept.size()];
  std::copy(kept.begin(), kept.end(), *out);
  *out_count = static_cast<int>(kept.size());
  *out_kind = kept.empty() ? 0 : 1;
  return CV_OK;
}

}  // namespace kvsdk
