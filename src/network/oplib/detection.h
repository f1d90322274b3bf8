// The operators at the end of detectors: default boxes, detections from their offsets and scores, points from heat
// maps.
#pragma once

#include <span>
#include <vector>

#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

// PriorBox: boxes around the centre of every cell of a feature map, in fractions of the image. The output has a row of
// boxes and a row of their variances.
struct PriorBoxDesc {
  float min_size = 0, max_size = 0;
  std::vector<float> ratios;  // 1, then the given ones; with `flip` each is followed by its reciprocal
  uint64_t priors_per_cell = 0;
  std::vector<float> variances;  // one for all four values of a box, or four
  bool clip = false, flip = false;
};
inline constexpr auto priorbox_create = Create<PriorBoxDesc>;
inline constexpr auto priorbox_destroy = Destroy<PriorBoxDesc, kSuccess>;
OpStatus priorbox_copy_param(const PriorBoxDesc* source, PriorBoxDesc* target);
// Refuses a ratio that is 1 or comes twice, and leaves the descriptor as it was.
OpStatus priorbox_set_param(PriorBoxDesc* desc, const float* ratios, uint64_t ratio_count, const float* variances,
                            uint64_t variance_count, bool flip, bool clip, float min_size, float max_size);
OpStatus priorbox_get_param(const PriorBoxDesc* desc, float* min_size, float* max_size, float* ratios,
                            uint64_t* ratio_count, float* variances, uint64_t* variance_count, bool* flip, bool* clip);
OpStatus priorbox_infer_shape(const PriorBoxDesc* desc, const TensorDesc* features, const TensorDesc* image,
                              uint64_t* out_ndims, uint64_t* out_dims);
OpStatus priorbox_check(const PriorBoxDesc* desc, const TensorDesc* features, const TensorDesc* image,
                        const TensorDesc* output);
OpStatus priorbox_check_forward(const OpContext* context, const PriorBoxDesc* desc, const TensorDesc* features,
                                const TensorDesc* image, const TensorDesc* output);
// Alpha and beta are not read.
OpStatus priorbox_forward(const OpContext* context, const PriorBoxDesc* desc, const float* alpha,
                          const TensorDesc* features, const TensorDesc* image, const float* beta,
                          const TensorDesc* output, float* dst);
void priorbox_generate(const PriorBoxDesc* desc, const TensorDesc* features, const TensorDesc* image,
                       const TensorDesc* output, float* dst);

// DetectionOutput. Locations and confidences are {values of an image, images}: for each prior four offsets, and a score
// per class. A record of the output is image, label, score, xmin, ymin, xmax, ymax.
struct DetectionOutputDesc {
  uint64_t num_classes = 0, background_label_id = 0;  // the four integers are read as signed 32-bit numbers
  float nms_threshold = 0;
  uint64_t top_k = 0, keep_top_k = 0;  // of a class, before suppression; of an image, after it. Negative: all
  float confidence_threshold = 0;
};
constexpr int64_t kDetectionRecordLength = 7;

inline constexpr auto detectionoutput_create = Create<DetectionOutputDesc>;
inline constexpr auto detectionoutput_destroy = Destroy<DetectionOutputDesc, kSuccess>;
inline constexpr auto detectionoutput_copy_param = Copy<DetectionOutputDesc>;
OpStatus detectionoutput_set_param(DetectionOutputDesc* desc, uint64_t num_classes, uint64_t background_label_id,
                                   uint64_t top_k, uint64_t keep_top_k, float nms_threshold,
                                   float confidence_threshold);
OpStatus detectionoutput_get_param(const DetectionOutputDesc* desc, uint64_t* num_classes,
                                   uint64_t* background_label_id, float* nms_threshold, uint64_t* top_k,
                                   uint64_t* keep_top_k, float* confidence_threshold);
OpStatus detectionoutput_check_forward(const DetectionOutputDesc* desc, const TensorDesc* locations,
                                       const TensorDesc* confidences, const TensorDesc* priors,
                                       const TensorDesc* output);
// Only checks: no workspace is needed.
OpStatus detectionoutput_get_workspace_size(const OpContext* context, const DetectionOutputDesc* desc,
                                            const TensorDesc* locations, const TensorDesc* confidences,
                                            const TensorDesc* priors, const TensorDesc* output);
// Writes at most dims[1] records, and sets dims[2] of the output to the number found, which can be greater. It
// allocates, and lets std::bad_alloc pass.
OpStatus detectionoutput_forward(const OpContext* context, const DetectionOutputDesc* desc, const TensorDesc* loc_desc,
                                 const float* loc, const TensorDesc* conf_desc, const float* conf,
                                 const TensorDesc* prior_desc, const float* priors, TensorDesc* out_desc, float* out);
// A prior has `location_classes` sets of offsets, of which the last counts.
void detectionoutput_compute(const DetectionOutputDesc* desc, int64_t images, int64_t prior_count,
                             int64_t location_classes, const float* loc, const float* conf, const float* priors,
                             TensorDesc* out_desc, float* out);

struct DetectionBox {
  float xmin, ymin, xmax, ymax;
};
// All three inputs hold four values for each prior.
void decode_bboxes_center_size(std::span<const float> priors, const float* variances, const float* offsets,
                               std::vector<DetectionBox>* decoded);
// Keeps, best first, the indices of the boxes that overlap no kept one too much.
void detection_nms(std::span<const DetectionBox> boxes, std::span<const float> scores, int32_t top_k,
                   std::vector<int64_t>* kept, float confidence_threshold, float nms_threshold);

// HeatMap2Coord: x, y and the value of the maximum of every plane, in a frame of coord_w x coord_h.
struct HeatMap2CoordDesc {
  int32_t coord_h = 0, coord_w = 0;
  bool coord_reposition = false;  // a quarter of a pixel toward the higher neighbour
};
using HeatMap2CoordParam = HeatMap2CoordDesc;
inline constexpr auto heatmap2coord_create = Create<HeatMap2CoordDesc>;
inline constexpr auto heatmap2coord_destroy = Destroy<HeatMap2CoordDesc, kSuccess>;
OpStatus heatmap2coord_set_param(HeatMap2CoordDesc* desc, int32_t coord_h, int32_t coord_w, bool coord_reposition);
OpStatus heatmap2coord_get_param(const HeatMap2CoordDesc* desc, int32_t* coord_h, int32_t* coord_w,
                                 bool* coord_reposition);
// Unlike the other shape rules, this one takes the extents before their number.
OpStatus heatmap2coord_infer_shape(const TensorDesc* input, uint64_t* out_dims, uint64_t* out_ndims);
OpStatus heatmap2coord_check(const uint64_t* input_dims, const uint64_t* output_dims);
OpStatus heatmap2coord_forward(const OpContext* context, const TensorDesc* input, const float* src,
                               const HeatMap2CoordDesc* desc, const TensorDesc* output, float* dst);
void heatmap2coord_kernel(const float* src, int64_t images, int64_t channels, int64_t height, int64_t width,
                          int32_t coord_h, int32_t coord_w, bool coord_reposition, float* dst);

}  // namespace oplib
