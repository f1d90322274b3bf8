/*
 * Lays prior boxes over a feature map, turns predicted offsets and class scores into a list of
 * detected boxes, and finds the maxima of heat maps. Priors are written as two rows, box edges and
 * then variances, and the detection output reads them in that same layout. There each image has
 * its offsets decoded into boxes, each class but the background filtered by score and overlap, and
 * the survivors written as records until the output is full. The heat maps share no state with the
 * rest. The forwards test the element type but not the settings, so the checks have to run before
 * them.
 */
#include "network/oplib/detection.h"

#include <cmath>

namespace oplib {
namespace {

// Not-a-number stays.
float ClampToUnit(float value) { return value < 0 ? 0 : value > 1 ? 1 : value; }

// Also used as the number 0 or 1: it adds one to the priors of a cell and shifts the index into
// the ratios. Both uses must agree, or PriorSize reads the wrong ratio.
bool HasMaxSizeBox(const PriorBoxDesc& desc) { return desc.max_size > 0 && desc.min_size < desc.max_size; }

// Four edges for every prior of every cell: 3 x 2 cells with 4 priors each give 96. The shape rule
// and the check both rely on it, and the generator takes its row length from the output that
// passed.
uint64_t PriorRowLength(const PriorBoxDesc& desc, const TensorDesc& features) {
  return Bytes(features.width(), features.height(), desc.priors_per_cell, 4);
}

// Takes a copy because it removes and sorts, while the order of the descriptor's own list carries
// meaning.
bool HasRepeats(std::vector<float> ratios) {
  // Not-a-number has no place in an ordering, so sorting with it would be undefined.
  std::erase_if(ratios, [](float ratio) { return std::isnan(ratio); });
  std::ranges::sort(ratios);
  // After sorting, the closest values are neighbours, so one pass over adjacent pairs finds any
  // two that differ by less than the tolerance.
  return std::ranges::adjacent_find(ratios, [](float a, float b) { return b - a < 1e-6; }) != ratios.end();
}

// Runs a step that changes the lists of a descriptor.
template <class Step>
OpStatus Allocating(Step step) {
  // An exception from a growing list ends here as a status. The steps build a complete new value
  // before they assign it, so a failed allocation while building leaves the descriptor as it was.
  try {
    return step();
  } catch (const std::bad_alloc&) {
    return kAllocationFailed;
  }
}

struct BoxSize {
  float width, height;
};

// The square of the least size comes first, then the one between both sizes, then a box for each further ratio.
BoxSize PriorSize(const PriorBoxDesc& desc, uint64_t prior) {
  if (prior == 0) return {desc.min_size, desc.min_size};
  if (HasMaxSizeBox(desc) && prior == 1) {
    // The geometric mean: sizes 40 and 90 give a side of 60.
    const float side = std::sqrt(desc.min_size * desc.max_size);
    return {side, side};
  }
  // Ratio 0 is the square that prior 0 has already covered. With a box between both sizes, prior 2
  // therefore reads ratio 1; without it, prior 1 does.
  const double root = std::sqrt(double{desc.ratios[prior - HasMaxSizeBox(desc)]});
  // Width over height equals the ratio and the area stays that of the least square: size 30 with
  // ratio 4 gives 60 x 15.
  return {static_cast<float>(root * desc.min_size), static_cast<float>(desc.min_size / root)};
}

struct Edges {
  float low, high;
};

// Of a prior along one axis, in fractions of the image.
Edges PriorEdges(int64_t cell, int64_t cells, int64_t pixels, float size) {
  // Pixels of the image for each cell. With 300 pixels, 10 cells and a size of 60, cell 0 has its
  // centre at 15 and its edges at -0.05 and 0.15, so priors at the border can reach outside the
  // image.
  const float step = static_cast<float>(pixels) / static_cast<float>(cells);
  const auto centre = static_cast<float>((static_cast<double>(cell) + 0.5) * step);
  return {static_cast<float>((centre - size * 0.5) / static_cast<double>(pixels)),
          static_cast<float>((centre + size * 0.5) / static_cast<double>(pixels))};
}

// A prior along one axis, moved by `shift` of its sizes and stretched by e to the `growth`.
Edges Decode(Edges prior, float shift, float growth) {
  // A prior from 0.2 to 0.6 with shift 0.5 and growth 0 keeps its size of 0.4, and its centre
  // moves from 0.4 to 0.6: the result runs from 0.4 to 0.8.
  const float prior_size = prior.high - prior.low;
  const float centre = std::fma(prior_size, shift, (prior.low + prior.high) * 0.5f);
  const auto size = static_cast<float>(std::exp(double{growth}) * prior_size);
  return {static_cast<float>(centre - size * 0.5), static_cast<float>(centre + size * 0.5)};
}

// A box with swapped edges counts as empty; without the test, two negative sides would multiply to
// a positive area.
float Area(const DetectionBox& box) {
  return box.xmax < box.xmin || box.ymax < box.ymin ? 0 : (box.xmax - box.xmin) * (box.ymax - box.ymin);
}

// Intersection over union: two 2 x 2 boxes that are shifted by 1 along one axis share 2 of 6,
// which gives 1/3.
float Overlap(const DetectionBox& a, const DetectionBox& b) {
  const float width = std::min(a.xmax, b.xmax) - std::max(a.xmin, b.xmin);
  const float height = std::min(a.ymax, b.ymax) - std::max(a.ymin, b.ymin);
  // Boxes that merely touch, or are empty, leave here, before the division could meet a union of
  // zero.
  if (width <= 0 || height <= 0) return 0;
  return width * height / (Area(a) + Area(b) - width * height);
}

struct Candidate {
  float score;
  int64_t prior;
};
// Compares scores alone. Equal scores keep the order of their priors only because the caller sorts
// stably.
bool score_index_greater(const Candidate& a, const Candidate& b) { return a.score > b.score; }

struct Detection {
  float score;
  int32_t label;
  int64_t prior;
};
bool score_label_index_greater(const Detection& a, const Detection& b) { return a.score > b.score; }

// Of one image: by label, and within a label best first.
std::vector<Detection> Detect(const DetectionOutputDesc& desc, std::span<const DetectionBox> boxes, const float* conf) {
  // The settings are unsigned 64-bit numbers, but a limit that is negative after the cast, such as
  // one stored from -1, means no limit.
  const auto classes = static_cast<int32_t>(desc.num_classes), most = static_cast<int32_t>(desc.keep_top_k);
  std::vector<Detection> found;
  std::vector<float> scores(boxes.size());
  std::vector<int64_t> kept;
  for (int32_t label = 0; label < classes; ++label) {
    if (label == static_cast<int32_t>(desc.background_label_id)) continue;
    // The scores of one prior lie together, class after class, so those of a single class are
    // gathered from places `classes` apart.
    for (size_t prior = 0; prior < scores.size(); ++prior) scores[prior] = conf[prior * classes + label];
    // The list of kept priors is emptied by the call, so one vector serves all classes.
    detection_nms(boxes, scores, static_cast<int32_t>(desc.top_k), &kept, desc.confidence_threshold,
                  desc.nms_threshold);
    for (int64_t prior : kept) found.push_back({.score = scores[prior], .label = label, .prior = prior});
  }
  // The limit holds across all classes of the image, so the best scores are picked first and then
  // grouped by label again. The second sort must be stable to keep each label best first: with a
  // limit of 2, scores 0.9 and 0.3 of label 1 and 0.8 of label 2 leave 0.9 and 0.8.
  if (most >= 0 && std::ssize(found) > most) {
    std::ranges::stable_sort(found, score_label_index_greater);
    found.resize(most);
    std::ranges::stable_sort(found, std::less(), &Detection::label);
  }
  return found;
}

// The place of a maximum along one axis, a quarter of a pixel toward the higher neighbour. These lie `step` apart.
float Repositioned(const float* maximum, int64_t step, int64_t place, int64_t extent) {
  const auto whole = static_cast<float>(place);
  // At a border one neighbour would lie outside the map or in another row, so the place stays
  // whole.
  if (place < 1 || place >= extent - 1) return whole;
  return maximum[-step] > maximum[step] ? whole - 0.25f : maximum[-step] < maximum[step] ? whole + 0.25f : whole;
}

}  // namespace

OpStatus priorbox_copy_param(const PriorBoxDesc* source, PriorBoxDesc* target) {
  if (AnyNull(source, target)) return kInvalidArguments;
  return Allocating([&] {
    *target = PriorBoxDesc(*source);
    return kSuccess;
  });
}

OpStatus priorbox_set_param(PriorBoxDesc* desc, const float* ratios, uint64_t ratio_count, const float* variances,
                            uint64_t variance_count, bool flip, bool clip, float min_size, float max_size) {
  // No variances at all is allowed and keeps the default; otherwise there is one for all four
  // edges, or one for each.
  if (!desc || (variance_count != 0 && (!variances || (variance_count != 1 && variance_count != 4))))
    return kInvalidArguments;
  if (std::any_of(variances, variances + variance_count, [](float v) { return v < 0; })) return kInvalidArguments;
  return Allocating([&] {
    // The leading ratio 1 stands for the square of the least size. PriorSize and
    // priorbox_get_param count on it being there.
    PriorBoxDesc made{
        .min_size = min_size, .max_size = max_size, .ratios = {1}, .variances = {0.1f}, .clip = clip, .flip = flip};
    for (float ratio : std::span(ratios, ratios ? ratio_count : 0)) {
      made.ratios.push_back(ratio);
      // The reciprocal directly follows its ratio, which lets priorbox_get_param pick out the
      // given ones by taking every second entry.
      if (flip) made.ratios.push_back(1 / ratio);
    }
    // The leading 1 takes part, so a caller who passes 1 is refused, and so is one who passes both
    // 2 and 0.5 with `flip`. The descriptor is still unchanged at this point.
    if (HasRepeats(made.ratios)) return kInvalidArguments;
    // Counted after the reciprocals are in: ratios 2 and 3 with `flip` and a greater maximum size
    // give 1 + 4 + 1 = 6.
    made.priors_per_cell = made.ratios.size() + HasMaxSizeBox(made);
    if (variance_count != 0) made.variances.assign(variances, variances + variance_count);
    *desc = std::move(made);
    return kSuccess;
  });
}

OpStatus priorbox_get_param(const PriorBoxDesc* desc, float* min_size, float* max_size, float* ratios,
                            uint64_t* ratio_count, float* variances, uint64_t* variance_count, bool* flip, bool* clip) {
  // Ratios without a place for their number are refused, as the caller could not tell how many
  // were written.
  if (!desc || (ratios && !ratio_count)) return kInvalidArguments;
  // A caller who learns of `flip` gets the ratios as they were given, any other their reciprocals too.
  const uint64_t step = flip && desc->flip ? 2 : 1, count = desc->ratios.empty() ? 0 : (desc->ratios.size() - 1) / step;
  // Skips the leading 1. From the stored 1, 2, 1/2, 3, 1/3 a step of 2 gives back 2 and 3.
  for (uint64_t i = 0; ratios && i < count; ++i) ratios[i] = desc->ratios[1 + i * step];
  if (variances) std::ranges::copy(desc->variances, variances);
  Give(min_size, desc->min_size);
  Give(max_size, desc->max_size);
  // Given even when `ratios` is null, so a caller can ask for the number first and then provide
  // the room.
  Give(ratio_count, count);
  Give(variance_count, desc->variances.size());
  Give(flip, desc->flip);
  Give(clip, desc->clip);
  return kSuccess;
}

OpStatus priorbox_infer_shape(const PriorBoxDesc* desc, const TensorDesc* features, const TensorDesc* image,
                              uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, features, image)) return kInvalidArguments;
  // One row for the edges and one for the variances. The image only has to be present, since its
  // size does not affect the shape.
  return GiveShape({int64_t(PriorRowLength(*desc, *features)), 2, 1, 1}, out_ndims, out_dims, 3);
}

OpStatus priorbox_check(const PriorBoxDesc* desc, const TensorDesc* features, const TensorDesc* image,
                        const TensorDesc* output) {
  // The generator indexes the ratios and divides by the number of variances, so neither list may
  // be empty.
  return Require(!AnyNull(desc, features, image, output) && desc->min_size > 0 && !desc->ratios.empty() &&
                 desc->priors_per_cell != 0 && !desc->variances.empty() &&
                 InSet(features->elem_type, kWideFloatTypes) && SameType(features, image, output) &&
                 output->dims[0] == PriorRowLength(*desc, *features) && output->dims[1] == 2 && output->dims[2] == 1);
}

OpStatus priorbox_check_forward(const OpContext* context, const PriorBoxDesc* desc, const TensorDesc* features,
                                const TensorDesc* image, const TensorDesc* output) {
  return RequireFloat32(features, kNotSupported, context, desc, image, output);
}

void priorbox_generate(const PriorBoxDesc* desc, const TensorDesc* features, const TensorDesc* image,
                       const TensorDesc* output, float* dst) {
  const int64_t row_length = output->width();
  // The size depends on the prior alone, so this is the outer loop, although the output is ordered
  // by cell first.
  for (uint64_t prior = 0; prior < desc->priors_per_cell; ++prior) {
    const BoxSize size = PriorSize(*desc, prior);
    for (int64_t row = 0; row < features->height(); ++row) {
      const Edges y = PriorEdges(row, features->height(), image->height(), size.height);
      for (int64_t column = 0; column < features->width(); ++column) {
        const Edges x = PriorEdges(column, features->width(), image->width(), size.width);
        const int64_t cell = row * features->width() + column;
        // All priors of a cell lie together: with 3 priors to a cell, prior 1 of cell 5 starts at
        // (5 * 3 + 1) * 4 = 64.
        std::ranges::copy(std::array{x.low, y.low, x.high, y.high}, dst + (cell * desc->priors_per_cell + prior) * 4);
      }
    }
  }
  // Only the first row holds edges; the variances behind it are not clamped.
  if (desc->clip) std::transform(dst, dst + row_length, dst, ClampToUnit);
  // A single variance repeats throughout, while four of them line up with the four edges of each
  // prior.
  for (int64_t i = 0; i < row_length; ++i) dst[row_length + i] = desc->variances[i % desc->variances.size()];
}

OpStatus priorbox_forward(const OpContext*, const PriorBoxDesc* desc, const float*, const TensorDesc* features,
                          const TensorDesc* image, const float*, const TensorDesc* output, float* dst) {
  if (!IsFloat32(output)) return kNotSupported;
  if (output->count != 0) priorbox_generate(desc, features, image, output, dst);
  return kSuccess;
}

OpStatus detectionoutput_set_param(DetectionOutputDesc* desc, uint64_t num_classes, uint64_t background_label_id,
                                   uint64_t top_k, uint64_t keep_top_k, float nms_threshold,
                                   float confidence_threshold) {
  // Stores the values untested; detectionoutput_check_forward is what refuses zero limits and
  // thresholds.
  return Set(desc, {.num_classes = num_classes,
                    .background_label_id = background_label_id,
                    .nms_threshold = nms_threshold,
                    .top_k = top_k,
                    .keep_top_k = keep_top_k,
                    .confidence_threshold = confidence_threshold});
}

OpStatus detectionoutput_get_param(const DetectionOutputDesc* desc, uint64_t* num_classes,
                                   uint64_t* background_label_id, float* nms_threshold, uint64_t* top_k,
                                   uint64_t* keep_top_k, float* confidence_threshold) {
  if (!desc) return kInvalidArguments;
  Give(num_classes, desc->num_classes);
  Give(background_label_id, desc->background_label_id);
  Give(nms_threshold, desc->nms_threshold);
  Give(top_k, desc->top_k);
  Give(keep_top_k, desc->keep_top_k);
  Give(confidence_threshold, desc->confidence_threshold);
  return kSuccess;
}

OpStatus detectionoutput_check_forward(const DetectionOutputDesc* desc, const TensorDesc* locations,
                                       const TensorDesc* confidences, const TensorDesc* priors,
                                       const TensorDesc* output) {
  if (AnyNull(desc, locations, confidences, priors, output)) return kInvalidArguments;
  const bool settings_hold = desc->num_classes != 0 && desc->top_k != 0 && desc->keep_top_k != 0 &&
                             desc->nms_threshold > 0 && desc->confidence_threshold > 0;
  const uint64_t prior_count = priors->dims[0] / 4;
  // The second row of the priors holds their variances, and dimension 1 of the other two inputs
  // counts the images. Locations and confidences may be longer than the priors need, but not
  // shorter.
  const bool inputs_suffice = priors->dims[1] == 2 && locations->dims[1] == confidences->dims[1] &&
                              locations->dims[0] >= 4 * prior_count &&
                              confidences->dims[0] >= Bytes(prior_count, desc->num_classes);
  return Require(settings_hold && inputs_suffice && output->width() == kDetectionRecordLength);
}

OpStatus detectionoutput_get_workspace_size(const OpContext* context, const DetectionOutputDesc* desc,
                                            const TensorDesc* locations, const TensorDesc* confidences,
                                            const TensorDesc* priors, const TensorDesc* output) {
  return RequireFloat32(confidences, kNotSupported, context, desc, locations, priors, output);
}

void decode_bboxes_center_size(std::span<const float> priors, const float* variances, const float* offsets,
                               std::vector<DetectionBox>* decoded) {
  decoded->clear();
  for (size_t i = 0; i + 4 <= priors.size(); i += 4) {
    // Priors, variances and offsets run in parallel, four values to a prior: the first two offsets
    // shift the centre, the last two stretch the size.
    const auto scaled = [&](size_t k) { return variances[i + k] * offsets[i + k]; };
    // Edges are stored as xmin, ymin, xmax, ymax, so those of one axis lie two apart.
    const Edges x = Decode({priors[i], priors[i + 2]}, scaled(0), scaled(2));
    const Edges y = Decode({priors[i + 1], priors[i + 3]}, scaled(1), scaled(3));
    decoded->push_back({.xmin = x.low, .ymin = y.low, .xmax = x.high, .ymax = y.high});
  }
}

void detection_nms(std::span<const DetectionBox> boxes, std::span<const float> scores, int32_t top_k,
                   std::vector<int64_t>* kept, float confidence_threshold, float nms_threshold) {
  std::vector<Candidate> candidates;
  // The comparison is false for not-a-number, which keeps such scores out of the sort below.
  for (int64_t prior = 0; prior < std::ssize(scores); ++prior)
    if (scores[prior] > confidence_threshold) candidates.push_back({scores[prior], prior});
  std::ranges::stable_sort(candidates, score_index_greater);
  // The cut comes before the suppression, so fewer than `top_k` boxes may be left in the end.
  if (top_k >= 0 && top_k < std::ssize(candidates)) candidates.resize(top_k);
  kept->clear();
  for (const Candidate& candidate : candidates) {
    // Only kept boxes suppress others. If A overlaps B and B overlaps C, but A and C lie apart,
    // then B falls to A and C stays.
    const auto spares = [&](int64_t better) { return Overlap(boxes[candidate.prior], boxes[better]) <= nms_threshold; };
    if (std::ranges::all_of(*kept, spares)) kept->push_back(candidate.prior);
  }
}

void detectionoutput_compute(const DetectionOutputDesc* desc, int64_t images, int64_t prior_count,
                             int64_t location_classes, const float* loc, const float* conf, const float* priors,
                             TensorDesc* out_desc, float* out) {
  // Dimension 2 of the output serves as the counter of records, and dimension 1 as the room for
  // them.
  out_desc->dims[2] = 0;
  // The offsets, which all classes share, bear the label -1: as the background they give no boxes.
  if (prior_count < 1 || location_classes < 1 || static_cast<int32_t>(desc->background_label_id) == -1) return;
  std::vector<float> offsets(4 * prior_count);
  std::vector<DetectionBox> boxes;
  for (int64_t image = 0; image < images; ++image) {
    // `loc` moves on through all images and is not reset between them. Of several location classes
    // the last one is used.
    for (int64_t prior = 0; prior < prior_count; ++prior, loc += 4 * location_classes)
      std::copy_n(loc + 4 * (location_classes - 1), 4, &offsets[4 * prior]);
    // The variances start right behind the edges, which number as many as the offsets.
    decode_bboxes_center_size({priors, offsets.size()}, priors + offsets.size(), offsets.data(), &boxes);
    for (const auto& [score, label, prior] : Detect(*desc, boxes, conf + image * prior_count * desc->num_classes)) {
      ++out_desc->dims[2];  // also for a record that finds no room
      // Counting goes on without writing, so a counter above dimension 1 tells the caller how many
      // records there would have been.
      if (out_desc->dims[2] > out_desc->dims[1]) continue;
      const DetectionBox& box = boxes[prior];
      for (float value : {static_cast<float>(image), static_cast<float>(label), score}) *out++ = value;
      // Edges are clamped only as they are written; the suppression has compared the boxes in
      // their full extent.
      for (float edge : {box.xmin, box.ymin, box.xmax, box.ymax}) *out++ = ClampToUnit(edge);
    }
  }
}

OpStatus detectionoutput_forward(const OpContext*, const DetectionOutputDesc* desc, const TensorDesc* loc_desc,
                                 const float* loc, const TensorDesc* conf_desc, const float* conf,
                                 const TensorDesc* prior_desc, const float* priors, TensorDesc* out_desc, float* out) {
  if (!IsFloat32(conf_desc)) return kNotSupported;
  // An output without elements is left untouched, its counter included.
  if (out_desc->count != 0)
    detectionoutput_compute(desc, loc_desc->height(), prior_desc->width() / 4, 1, loc, conf, priors, out_desc, out);
  return kSuccess;
}

OpStatus heatmap2coord_set_param(HeatMap2CoordDesc* desc, int32_t coord_h, int32_t coord_w, bool coord_reposition) {
  return Set(desc, {.coord_h = coord_h, .coord_w = coord_w, .coord_reposition = coord_reposition});
}

OpStatus heatmap2coord_get_param(const HeatMap2CoordDesc* desc, int32_t* coord_h, int32_t* coord_w,
                                 bool* coord_reposition) {
  // Unlike the other getters here, this one demands a place for every setting.
  if (AnyNull(desc, coord_h, coord_w, coord_reposition)) return kInvalidArguments;
  *coord_h = desc->coord_h;
  *coord_w = desc->coord_w;
  *coord_reposition = desc->coord_reposition;
  return kSuccess;
}

OpStatus heatmap2coord_infer_shape(const TensorDesc* input, uint64_t* out_dims, uint64_t* out_ndims) {
  if (!input) return kInvalidArguments;
  // Three values for each channel: x, y and the score.
  return GiveShape({1, 1, int64_t(Bytes(3, input->channels())), input->batch()}, out_ndims, out_dims);
}

OpStatus heatmap2coord_check(const uint64_t* input_dims, const uint64_t* output_dims) {
  return Require(!AnyNull(input_dims, output_dims) && output_dims[0] == 1 && output_dims[1] == 1 &&
                 output_dims[2] == 3 * input_dims[2] && output_dims[3] == input_dims[3]);
}

void heatmap2coord_kernel(const float* src, int64_t images, int64_t channels, int64_t height, int64_t width,
                          int32_t coord_h, int32_t coord_w, bool coord_reposition, float* dst) {
  // What a map reports when none of its values is greater.
  constexpr float kLeastScore = -1e6, kNowhere = -1e9;
  for (int64_t plane = 0; plane < images * channels; ++plane, src += height * width) {
    // A map without any greater value, for instance one full of not-a-number, reports this score
    // and coordinates scaled from the far negative place.
    float score = kLeastScore, x = kNowhere, y = kNowhere;
    int64_t best = -1;
    for (int64_t i = 0; i < height * width; ++i)
      if (src[i] > score) {
        // Only a strictly greater value replaces the best, so the first of equal maxima wins.
        score = src[i];
        best = i;
      }
    if (best >= 0) {
      // Planes are stored row by row: index 13 at width 5 is column 3 of row 2. Scaled to 100
      // pixels below, that column becomes 100 * 3.5 / 5 = 70, the centre of its cell.
      const int64_t column = best % width, row = best / width;
      // Neighbours along a row are 1 apart, those along a column a whole `width`.
      x = coord_reposition ? Repositioned(src + best, 1, column, width) : static_cast<float>(column);
      y = coord_reposition ? Repositioned(src + best, width, row, height) : static_cast<float>(row);
    }
    *dst++ = static_cast<float>(coord_w) * (x + 0.5f) / static_cast<float>(width);
    *dst++ = static_cast<float>(coord_h) * (y + 0.5f) / static_cast<float>(height);
    *dst++ = score;
  }
}

OpStatus heatmap2coord_forward(const OpContext*, const TensorDesc* input, const float* src,
                               const HeatMap2CoordDesc* desc, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  heatmap2coord_kernel(src, input->batch(), input->channels(), input->height(), input->width(), desc->coord_h,
                       desc->coord_w, desc->coord_reposition, dst);
  return kSuccess;
}

}  // namespace oplib
