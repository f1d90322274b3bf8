// Operators that pool a grid of bins out of every region of a feature map, and what the layers with poolings of their
// own share with them. A list of regions is a tensor {values of a record, regions}.
#pragma once

#include <array>
#include <limits>

#include "network/kernels/regions.h"
#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// ROIPooling: the maximum of the whole pixels of each bin, 0 for a bin outside the map.
struct ROIPoolingDesc {
  uint64_t pooled_w = 0, pooled_h = 0;
  float spatial_scale = 0;
};
inline constexpr auto roipooling_create = Create<ROIPoolingDesc>;
inline constexpr auto roipooling_destroy = Destroy<ROIPoolingDesc, kSuccess>;
inline constexpr auto roipooling_copy_param = Copy<ROIPoolingDesc>;
OpStatus roipooling_set_param(ROIPoolingDesc* desc, uint64_t pooled_w, uint64_t pooled_h, float spatial_scale);
OpStatus roipooling_get_param(const ROIPoolingDesc* desc, uint64_t* pooled_w, uint64_t* pooled_h, float* spatial_scale);
OpStatus roipooling_infer_shape(const ROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                                uint64_t* out_ndims, uint64_t* out_dims);
OpStatus roipooling_check(const ROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                          const TensorDesc* output);
OpStatus roipooling_get_workspace_size(const OpContext* context, const ROIPoolingDesc* desc, const TensorDesc* input,
                                       const TensorDesc* regions, const TensorDesc* output, uint64_t* bytes,
                                       uint64_t* index_bytes);
// `argmax` receives the place of each maximum in its plane, or -1.
OpStatus roipooling_forward(const OpContext* context, const ROIPoolingDesc* desc, const float* alpha,
                            const TensorDesc* input, const float* src, const TensorDesc* regions, const float* records,
                            const float* beta, const TensorDesc* output, float* dst, float* workspace, int32_t* argmax);
void roipooling_kernel(int64_t region_count, int64_t out_count, int64_t record_length, int64_t width, int64_t height,
                       int64_t channels, int64_t pooled_w, int64_t pooled_h, const float* src, const float* records,
                       float* dst, float* maxima, int32_t* argmax, float spatial_scale, float alpha, float beta);

// ROIAlignPooling: the maximum of -1 and of sample_num x sample_num values between the pixels of each bin, 0 for a bin
// without samples. An input that is not kFloat32 is answered with its element type.
int roialignpooling_forward(const TensorDesc* input, int64_t out_count, const float* src, int64_t channels,
                            int64_t height, int64_t width, int64_t pooled_h, int64_t pooled_w, const float* records,
                            float* dst, int64_t record_length, int64_t sample_num, float spatial_scale);

// PSROIPooling: settings and shape. Its layer computes.
struct PSROIPoolingDesc {
  uint64_t output_dim = 0, group_w = 0, group_h = 0;
  float spatial_scale = 0, roi_scale = 0;
};
inline constexpr auto psroipooling_create = Create<PSROIPoolingDesc>;
inline constexpr auto psroipooling_destroy = Destroy<PSROIPoolingDesc, kSuccess>;
inline constexpr auto psroipooling_copy_param = Copy<PSROIPoolingDesc>;
OpStatus psroipooling_set_param(PSROIPoolingDesc* desc, uint64_t output_dim, uint64_t group_w, uint64_t group_h,
                                float spatial_scale, float roi_scale);
OpStatus psroipooling_set_param_noroi(PSROIPoolingDesc* desc, uint64_t output_dim, uint64_t group_w, uint64_t group_h,
                                      float spatial_scale);
OpStatus psroipooling_get_param(const PSROIPoolingDesc* desc, uint64_t* output_dim, uint64_t* group_w,
                                uint64_t* group_h, float* spatial_scale, float* roi_scale);
OpStatus psroipooling_get_param_noroi(const PSROIPoolingDesc* desc, uint64_t* output_dim, uint64_t* group_w,
                                      uint64_t* group_h, float* spatial_scale);
OpStatus psroipooling_infer_shape(const PSROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                                  uint64_t* out_ndims, uint64_t* out_dims);
OpStatus psroipooling_check(const PSROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                            const TensorDesc* output);

// RpnProposal: settings and shape. Its layers compute.
struct RpnProposalDesc {
  uint32_t pre_nms_top_n = 0, post_nms_top_n = 0;
  float min_size = 0, nms_thresh = 0;
};
inline constexpr auto rpnproposal_create = Create<RpnProposalDesc>;
inline constexpr auto rpnproposal_destroy = Destroy<RpnProposalDesc>;
inline constexpr auto rpnproposal_copy_param = Copy<RpnProposalDesc>;
OpStatus rpnproposal_set_param(RpnProposalDesc* desc, uint32_t pre_nms_top_n, uint32_t post_nms_top_n, float min_size,
                               float nms_thresh);
OpStatus rpnproposal_get_param(const RpnProposalDesc* desc, uint32_t* pre_nms_top_n, uint32_t* post_nms_top_n,
                               float* min_size, float* nms_thresh);
// Gives both lists of extents, or none.
OpStatus rpnproposal_infer_shape(const TensorDesc* scores, const RpnProposalDesc* desc, uint64_t ratio_count,
                                 uint64_t scale_count, uint64_t* out_ndims, uint64_t* proposal_dims,
                                 uint64_t* anchor_dims);
OpStatus rpnproposal_check(const RpnProposalDesc* desc, const TensorDesc* scores, const TensorDesc* deltas,
                           const TensorDesc* image_info, const TensorDesc* output);

// `count` records of `length` values each, which is four or more. From five on, a record begins with image index, x1,
// y1, x2, y2. One of four has only the corners, and region i then lies in image i; the forwards above refuse those.
struct RegionList {
  const float* records;
  int64_t length, count;

  std::array<float, 5> Record(int64_t i) const;
  // Whether every region lies in one of so many images and has coordinates that can be computed with.
  bool Fits(int64_t images) const;
  kernels::Region operator[](int64_t i) const;
};

// One channel of one image.
struct Plane {
  const float* pixels;
  int64_t height, width;

  float operator()(int64_t y, int64_t x) const { return pixels[y * width + x]; }
  float Between(float y, float x) const { return kernels::AddBetween(0.f, y, x, height, width, *this); }
};

// Four channels, one in each lane, so that they share the work of finding places and weights.
struct FourPlanes {
  std::array<const float*, 4> pixels;
  int64_t height, width;

  float32x4_t operator()(int64_t y, int64_t x) const {
    const int64_t at = y * width + x;
    return float32x4_t{pixels[0][at], pixels[1][at], pixels[2][at], pixels[3][at]};
  }
  float32x4_t Between(float y, float x) const {
    return kernels::AddBetween(vdupq_n_f32(0), y, x, height, width, *this);
  }
};

// The feature map of a region pooling, and its output of `rows` x `columns` bins for each region and channel.
struct RegionBins {
  const float* map;
  int64_t channels, height, width;
  int64_t rows, columns;
  float* out;

  Plane PlaneOf(int64_t image, int64_t channel) const {
    return {map + (image * channels + channel) * height * width, height, width};
  }

  // The bins of one region, in the order of memory, from value(plane, row, column).
  template <class Value>
  void Fill(int64_t region, int64_t image, Value value) const {
    float* bin = out + region * channels * rows * columns;
    for (int64_t channel = 0; channel < channels; ++channel)
      for (int64_t row = 0; row < rows; ++row)
        for (int64_t column = 0; column < columns; ++column) *bin++ = value(PlaneOf(image, channel), row, column);
  }

  // The same from value(four planes, row, column). Lanes beyond the last channel repeat it.
  template <class Value>
  void FillByFours(int64_t region, int64_t image, Value value) const {
    for (int64_t first = 0; first < channels; first += 4) {
      const int64_t lanes = std::min<int64_t>(channels - first, 4), bins = rows * columns;
      FourPlanes planes{.pixels = {}, .height = height, .width = width};
      for (int64_t i = 0; i < 4; ++i) planes.pixels[i] = PlaneOf(image, first + std::min(i, lanes - 1)).pixels;
      for (int64_t bin = 0; bin < bins; ++bin) {
        const float32x4_t values = value(planes, bin / columns, bin % columns);
        for (int64_t i = 0; i < lanes; ++i) out[(region * channels + first + i) * bins + bin] = values[i];
      }
    }
  }
};

struct Maximum {
  float value;
  int64_t y = 0, x = -1;  // as long as no pixel has been taken
};

// Of pixel(y, x) over a bin: the first of equal values, never not-a-number, and 0 for an empty bin.
template <class Pixel>
Maximum BinMaximum(const kernels::IntSpan& rows, const kernels::IntSpan& columns, Pixel pixel) {
  if (rows.Length() < 1 || columns.Length() < 1) return {.value = 0};
  Maximum most = {.value = std::numeric_limits<float>::lowest()};
  for (int64_t y = rows.begin; y < rows.end; ++y)
    for (int64_t x = columns.begin; x < columns.end; ++x)
      if (pixel(y, x) > most.value) most = {pixel(y, x), y, x};
  return most;
}

// The nearest place in a map of this extent; the first for not-a-number.
inline float IntoMap(float place, int64_t extent) {
  return place > 0 ? std::min(place, static_cast<float>(extent - 1)) : 0;
}

}  // namespace oplib
