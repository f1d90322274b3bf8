#include "network/oplib/regions.h"

#include <cmath>

namespace oplib {
namespace {

bool ArePoolingOperands(const TensorDesc* input, const TensorDesc* regions, const TensorDesc* output) {
  return Is4D(input, output) && regions->ndims == 2 && InSet(input->elem_type, kFloatTypes) && SameType(input, regions);
}

// One axis of a region of ROIAlignPooling, which reaches to the far side of its last pixel.
struct AlignAxis {
  AlignAxis(float low, float high, float scale, int64_t bins, int64_t samples) : start(scale * low) {
    const float length = static_cast<float>((double{high} + 1) * scale) - start;
    size = (length > 1 ? length : 1) / static_cast<float>(bins);
    step = size / static_cast<float>(samples + 1);
  }
  float FusedEdge(int64_t bin) const { return std::fma(static_cast<float>(bin), size, start); }
  float Edge(int64_t bin) const { return start + static_cast<float>(bin) * size; }

  float start, size, step;
};

float32x4_t SampledMaximum(const FourPlanes& planes, const AlignAxis& vertical, const AlignAxis& horizontal,
                           int64_t row, int64_t column, int64_t samples) {
  const float top = IntoMap(vertical.FusedEdge(row), planes.height);
  const float bottom = IntoMap(vertical.FusedEdge(row + 1), planes.height);
  const float left = IntoMap(horizontal.Edge(column), planes.width);
  const float right = IntoMap(horizontal.Edge(column + 1), planes.width);
  float32x4_t most = vdupq_n_f32(-1);
  bool sampled = false;
  for (int64_t i = 1; i <= samples; ++i) {
    const float y = std::fma(static_cast<float>(i), vertical.step, top);
    for (int64_t j = 1; j <= samples && y < bottom; ++j) {
      const float x = std::fma(static_cast<float>(j), horizontal.step, left);
      if (!(x < right)) break;
      most = kernels::Greater(most, planes.Between(y, x));
      sampled = true;
    }
  }
  return sampled ? most : vdupq_n_f32(0);
}

}  // namespace

std::array<float, 5> RegionList::Record(int64_t i) const {
  const float* values = records + i * length;
  if (length == 4) return {static_cast<float>(i), values[0], values[1], values[2], values[3]};
  return {values[0], values[1], values[2], values[3], values[4]};
}

bool RegionList::Fits(int64_t images) const {
  for (int64_t i = 0; i < count; ++i)
    if (!kernels::ReadRegion(Record(i), images)) return false;
  return true;
}

kernels::Region RegionList::operator[](int64_t i) const {
  const auto [image, x1, y1, x2, y2] = Record(i);
  return {base::Saturate<int64_t>(image), x1, y1, x2, y2};
}

OpStatus roipooling_set_param(ROIPoolingDesc* desc, uint64_t pooled_w, uint64_t pooled_h, float spatial_scale) {
  if (pooled_w == 0 || pooled_h == 0 || !(spatial_scale > 0)) return kInvalidArguments;
  return Set(desc, {.pooled_w = pooled_w, .pooled_h = pooled_h, .spatial_scale = spatial_scale});
}

OpStatus roipooling_get_param(const ROIPoolingDesc* desc, uint64_t* pooled_w, uint64_t* pooled_h,
                              float* spatial_scale) {
  if (AnyNull(desc, pooled_w, pooled_h, spatial_scale)) return kInvalidArguments;
  *pooled_w = desc->pooled_w;
  *pooled_h = desc->pooled_h;
  *spatial_scale = desc->spatial_scale;
  return kSuccess;
}

OpStatus roipooling_infer_shape(const ROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                                uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, regions, out_ndims, out_dims)) return kInvalidArguments;
  return GiveShape({int64_t(desc->pooled_w), int64_t(desc->pooled_h), input->channels(), regions->height()}, out_ndims,
                   out_dims);
}

OpStatus roipooling_check(const ROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                          const TensorDesc* output) {
  return Require(!AnyNull(desc, input, regions, output) && ArePoolingOperands(input, regions, output));
}

OpStatus roipooling_get_workspace_size(const OpContext* context, const ROIPoolingDesc* desc, const TensorDesc* input,
                                       const TensorDesc* regions, const TensorDesc* output, uint64_t* bytes,
                                       uint64_t* index_bytes) {
  if (AnyNull(context, desc, input, regions, output, bytes, index_bytes)) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotSupported;
  *bytes = Bytes(output->count, ElementSize(output->elem_type));
  *index_bytes = Bytes(output->count, sizeof(int32_t));
  return kSuccess;
}

void roipooling_kernel(int64_t region_count, int64_t out_count, int64_t record_length, int64_t width, int64_t height,
                       int64_t channels, int64_t pooled_w, int64_t pooled_h, const float* src, const float* records,
                       float* dst, float* maxima, int32_t* argmax, float spatial_scale, float alpha, float beta) {
  const RegionList regions{.records = records, .length = record_length, .count = region_count};
  const RegionBins bins{.map = src,
                        .channels = channels,
                        .height = height,
                        .width = width,
                        .rows = pooled_h,
                        .columns = pooled_w,
                        .out = maxima};
  for (int64_t i = 0; i < regions.count; ++i) {
    const kernels::Region region = regions[i];
    const auto vertical = kernels::RoiAxis::Rounded(region.y1, region.y2, spatial_scale, pooled_h);
    const auto horizontal = kernels::RoiAxis::Rounded(region.x1, region.x2, spatial_scale, pooled_w);
    bins.Fill(i, region.image, [&](const Plane& plane, int64_t row, int64_t column) {
      const Maximum most = BinMaximum(vertical.Bin(row, height), horizontal.Bin(column, width), plane);
      *argmax++ = static_cast<int32_t>(most.y * width + most.x);
      return most.value;
    });
  }
  for (int64_t i = 0; i < out_count; ++i) dst[i] = std::fma(maxima[i], alpha, beta == 0 ? 0 : beta * dst[i]);
}

OpStatus roipooling_forward(const OpContext*, const ROIPoolingDesc* desc, const float* alpha, const TensorDesc* input,
                            const float* src, const TensorDesc* regions, const float* records, const float* beta,
                            const TensorDesc* output, float* dst, float* workspace, int32_t* argmax) {
  if (!IsFloat32(input)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  const RegionList list{.records = records, .length = regions->width(), .count = regions->height()};
  if (list.length < 5 || !list.Fits(input->batch())) return kInvalidArguments;
  roipooling_kernel(list.count, output->count, list.length, input->width(), input->height(), input->channels(),
                    desc->pooled_w, desc->pooled_h, src, records, dst, workspace, argmax, desc->spatial_scale, *alpha,
                    *beta);
  return kSuccess;
}

int roialignpooling_forward(const TensorDesc* input, int64_t out_count, const float* src, int64_t channels,
                            int64_t height, int64_t width, int64_t pooled_h, int64_t pooled_w, const float* records,
                            float* dst, int64_t record_length, int64_t sample_num, float spatial_scale) {
  // The code 0 would pass for a success.
  if (!IsFloat32(input)) return input->elem_type != 0 ? static_cast<int>(input->elem_type) : kNotSupported;
  if (out_count == 0) return kSuccess;
  if (pooled_w < 1 || pooled_h < 1 || channels < 1) return kInvalidArguments;
  const RegionList regions{
      .records = records, .length = record_length, .count = out_count / pooled_w / pooled_h / channels};
  if (regions.length < 5 || !regions.Fits(input->batch())) return kInvalidArguments;
  const RegionBins bins{.map = src,
                        .channels = channels,
                        .height = height,
                        .width = width,
                        .rows = pooled_h,
                        .columns = pooled_w,
                        .out = dst};
  for (int64_t i = 0; i < regions.count; ++i) {
    const kernels::Region region = regions[i];
    const AlignAxis vertical(region.y1, region.y2, spatial_scale, pooled_h, sample_num);
    const AlignAxis horizontal(region.x1, region.x2, spatial_scale, pooled_w, sample_num);
    bins.FillByFours(i, region.image, [&](const FourPlanes& planes, int64_t row, int64_t column) {
      return SampledMaximum(planes, vertical, horizontal, row, column, sample_num);
    });
  }
  return kSuccess;
}

OpStatus psroipooling_set_param(PSROIPoolingDesc* desc, uint64_t output_dim, uint64_t group_w, uint64_t group_h,
                                float spatial_scale, float roi_scale) {
  if (output_dim == 0 || group_w == 0 || group_h == 0 || !(spatial_scale > 0)) return kInvalidArguments;
  return Set(desc, {.output_dim = output_dim,
                    .group_w = group_w,
                    .group_h = group_h,
                    .spatial_scale = spatial_scale,
                    .roi_scale = roi_scale});
}

OpStatus psroipooling_set_param_noroi(PSROIPoolingDesc* desc, uint64_t output_dim, uint64_t group_w, uint64_t group_h,
                                      float spatial_scale) {
  return psroipooling_set_param(desc, output_dim, group_w, group_h, spatial_scale, 1);
}

OpStatus psroipooling_get_param(const PSROIPoolingDesc* desc, uint64_t* output_dim, uint64_t* group_w,
                                uint64_t* group_h, float* spatial_scale, float* roi_scale) {
  if (AnyNull(desc, output_dim, group_w, group_h, spatial_scale, roi_scale)) return kInvalidArguments;
  *output_dim = desc->output_dim;
  *group_w = desc->group_w;
  *group_h = desc->group_h;
  *spatial_scale = desc->spatial_scale;
  *roi_scale = desc->roi_scale;
  return kSuccess;
}

OpStatus psroipooling_get_param_noroi(const PSROIPoolingDesc* desc, uint64_t* output_dim, uint64_t* group_w,
                                      uint64_t* group_h, float* spatial_scale) {
  float roi_scale;
  return psroipooling_get_param(desc, output_dim, group_w, group_h, spatial_scale, &roi_scale);
}

OpStatus psroipooling_infer_shape(const PSROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                                  uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, regions, out_ndims, out_dims)) return kInvalidArguments;
  return GiveShape({int64_t(desc->group_w), int64_t(desc->group_h), int64_t(desc->output_dim), regions->height()},
                   out_ndims, out_dims);
}

OpStatus psroipooling_check(const PSROIPoolingDesc* desc, const TensorDesc* input, const TensorDesc* regions,
                            const TensorDesc* output) {
  return Require(!AnyNull(desc, input, regions, output) && ArePoolingOperands(input, regions, output) &&
                 SameType(input, output));
}

OpStatus rpnproposal_set_param(RpnProposalDesc* desc, uint32_t pre_nms_top_n, uint32_t post_nms_top_n, float min_size,
                               float nms_thresh) {
  return Set(desc, {.pre_nms_top_n = pre_nms_top_n,
                    .post_nms_top_n = post_nms_top_n,
                    .min_size = min_size,
                    .nms_thresh = nms_thresh});
}

OpStatus rpnproposal_get_param(const RpnProposalDesc* desc, uint32_t* pre_nms_top_n, uint32_t* post_nms_top_n,
                               float* min_size, float* nms_thresh) {
  if (!desc) return kInvalidArguments;
  Give(pre_nms_top_n, desc->pre_nms_top_n);
  Give(post_nms_top_n, desc->post_nms_top_n);
  Give(min_size, desc->min_size);
  Give(nms_thresh, desc->nms_thresh);
  return kSuccess;
}

OpStatus rpnproposal_infer_shape(const TensorDesc* scores, const RpnProposalDesc* desc, uint64_t ratio_count,
                                 uint64_t scale_count, uint64_t* out_ndims, uint64_t* proposal_dims,
                                 uint64_t* anchor_dims) {
  if (AnyNull(scores, desc) || !Is4D(scores)) return kInvalidArguments;
  Give(out_ndims, 4);
  if (AnyNull(proposal_dims, anchor_dims)) return kSuccess;
  if (const OpStatus status = GiveShape({1, 1, 6, desc->post_nms_top_n}, nullptr, proposal_dims)) return status;
  return GiveShape({4, int64_t(Bytes(ratio_count, scale_count)), 1, 1}, nullptr, anchor_dims);
}

OpStatus rpnproposal_check(const RpnProposalDesc* desc, const TensorDesc* scores, const TensorDesc* deltas,
                           const TensorDesc* image_info, const TensorDesc* output) {
  return Require(!AnyNull(desc, scores, deltas, image_info, output) && InSet(scores->elem_type, kWideFloatTypes) &&
                 InSet(image_info->elem_type, kWideFloatTypes) && SameType(scores, deltas, output) &&
                 Is4D(scores, deltas, output));
}

}  // namespace oplib
