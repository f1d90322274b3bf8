/*
 * Divides values by a figure gathered from a group of their neighbours: summed exponentials for
 * softmax, variances for the two batch normalizations, windowed squares for LRN, magnitudes or
 * lengths for Normalize; row sums and the shapes of Reduce come last. The functions keep no state
 * between calls. A setter fills a descriptor, a check tests the tensors, a size query tells how
 * much workspace to bring, and forward works in the caller's buffers; forward reads descriptors
 * without a null test, so the checks belong before it. Tensors lie channel plane after channel
 * plane, so the loops here stride by plane_size to stay on a pixel and by image_size to reach the
 * next image. They finish the figure of a group before they overwrite that group.
 */
#include "network/oplib/statistics.h"

#include <cmath>

#include "network/fmath/fmath.h"
#include "network/kernels/lanes.h"
#include "network/oplib/double_lanes.h"
#include "network/oplib/elementwise.h"
#include "network/oplib/parallel.h"
#include "network/oplib/pooling.h"
#include "network/oplib/vec.h"

namespace oplib {
namespace {

using kernels::All, kernels::Fma, kernels::ForEach, kernels::LaneSum, kernels::Load, kernels::Map, kernels::Store;

// The additions are grouped into lanes by LaneSum, so the last bits can differ from those of a
// plain left-to-right loop.
float Sum(int64_t count, const float* values) {
  return LaneSum(count, [=](auto sum, auto load) { return sum + load(values); });
}

// The sum of (value - centre)^2, not yet divided by the count. MomentsOf passes the mean;
// normalize_l2_kernel passes 0 and so gets the plain sum of squares. For 1 and 3 around 2 it is 1
// + 1 = 2.
float SquaredDistance(int64_t count, const float* values, float centre) {
  return LaneSum(count, [=](auto sum, auto load) {
    const auto distance = load(values) - centre;
    return Fma(distance, distance, sum);
  });
}

// The steps of a softmax, for the chunk of a group that one worker has.
void chunk_max(int64_t n, const float* x, float* largest) { *largest = vec_max(n, x); }
// Subtracts by adding -s. With s = 0, as in the plain softmax, this step just carries x over to y,
// where chunk_exp_sum then works in place.
void chunk_sub_scalar(int64_t n, const float* x, float* y, float s) { vec_add_scalar(n, x, y, -s); }
void chunk_exp_sum(int64_t n, const float* x, float* y, float* sum) {
  vec_exp(n, x, y);
  *sum = Sum(n, y);
}
// Divides once and multiplies n times; the result can differ in the last bit from n divisions.
void chunk_scale_by_reciprocal(int64_t n, float* y, float s) { vec_scale(n, y, y, 1 / s); }

// Softmax of one group spread over the workers, in up to three passes: largest value, exponentials
// with their sums, scaling. Each pass needs a figure from all chunks of the pass before, so they
// can't be merged. The count must not be 0, which softmax_forward sees to, since the sum and the
// maximum would have no chunk to read.
void SoftmaxInChunks(const OpContext& context, bool shifted, int64_t count, const float* src, float* dst) {
  // A group smaller than the number of threads fills fewer partial results: 3 values on 4 threads
  // give 3 chunks. Reducing over thread_count instead would read floats that were never set.
  const int64_t chunks = std::min<int64_t>(context.thread_count, count);
  // Each worker writes only its own slot of `partial`, so no lock is needed. `largest` stays 0 for
  // the plain algorithm and makes the subtraction below harmless.
  float partial[kMaxThreads], largest = 0;
  if (shifted) {
    ForRanges(context, count,
              [&](int64_t begin, int64_t end, int worker) { chunk_max(end - begin, src + begin, &partial[worker]); });
    // The maximum of the chunk maxima is that of the whole group. All chunks must subtract this
    // same number, else their exponentials would not share one scale.
    largest = vec_max(chunks, partial);
  }
  // The first pass has finished reading src by now, so this one may overwrite it when dst is the
  // same buffer. The slots of `partial` are used again, now for sums.
  ForRanges(context, count, [&](int64_t begin, int64_t end, int worker) {
    chunk_sub_scalar(end - begin, src + begin, dst + begin, largest);
    chunk_exp_sum(end - begin, dst + begin, dst + begin, &partial[worker]);
  });
  // This sum of chunk sums is rounded differently for each way of splitting the group, which is
  // where the thread count gets into the last bits.
  const float sum = vec_sum(chunks, partial);
  ForRanges(context, count,
            [&](int64_t begin, int64_t end, int) { chunk_scale_by_reciprocal(end - begin, dst + begin, sum); });
}

// Each image is one row of values.
void softmax_prob_by_row(const OpContext& context, bool shifted, float alpha, const TensorDesc& input, const float* src,
                         float beta, float* dst, float* copy) {
  // The chunked path knows neither alpha nor beta. Within this distance of 1 and 0 they are taken
  // as exactly that, so alpha = 1.000001 is dropped, while alpha = 1.001 goes to the matrix
  // routines.
  constexpr double kNear = 0.00001;
  const int64_t images = input.batch(), size = input.image_size();
  if (context.thread_count > 1 && std::abs(alpha - 1) < kNear && std::abs(beta) < kNear) {
    // Images run one after another, and the threads share the values within each of them.
    for (int64_t n = 0; n < images; ++n) SoftmaxInChunks(context, shifted, size, src + n * size, dst + n * size);
    return;
  }
  // src is const, so the shifted rows go to `copy`, which must hold images * size floats;
  // softmax_get_workspace_size counts in one copy of the input for this. The plain algorithm reads
  // src directly and leaves `copy` alone.
  if (shifted) QMT::fmath::armMatrixSubMaxByRow(1, images, size, size, src, copy);
  QMT::fmath::armMatrixProbByRow(1, images, size, size, alpha, shifted ? copy : src, beta, dst);
}

// Two steps for InDouble: each is rounded to a float only at its end.
float64x2_t AddExp(float64x2_t x, float64x2_t sum) { return Exp(x) + sum; }
// Multiplies before it divides and adds the old value last, all in double. Changing this order can
// change the rounded result.
float64x2_t AddShare(float64x2_t x, float64x2_t alpha, float64x2_t sum, float64x2_t old) {
  return Exp(x) * alpha / sum + old;
}

// Over the channels of one pixel, or of four neighbours. With x[c] = src[c] - shift,
//   dst[c] = alpha * e^x[c] / (e^x[0] + e^x[1] + ...) + beta * dst[c].
// The shift is the largest of the channels, or 0.
template <class V>
void SoftmaxOverChannels(bool shifted, float alpha, int64_t plane, int64_t size, const float* src, float beta,
                         float* dst) {
  // `src` points at the pixel in its first channel, and `at` moves by whole planes: with 3
  // channels of 20 pixels it takes 0, 20 and 40, and size is 60. With a vector V, four pixels must
  // remain in the plane, or the load would run into the next channel.
  V shift = All<V>(0);
  if (shifted) {
    shift = Load<V>(src);
    // Starts at the second channel, as the first is already in `shift`. Each lane keeps a maximum
    // of its own, since neighbouring pixels are separate groups.
    for (int64_t at = plane; at < size; at += plane) shift = kernels::Greater(shift, Load<V>(src + at));
  }
  V sum = All<V>(0);
  // For channels 1 and 3 the shift is 3, x is -2 and 0, and the sum is 0.135 + 1 = 1.135; with
  // alpha 1 and beta 0 the shares are 0.119 and 0.881. After the shift no exponent is above 0, so
  // no term exceeds 1.
  for (int64_t at = 0; at < size; at += plane) sum = InDouble(AddExp, Load<V>(src + at) - shift, sum);
  // Writing begins only once the sum is complete. Each channel is loaded again before its own
  // store, so dst may be src and no shifted copy is needed.
  for (int64_t at = 0; at < size; at += plane) {
    const V x = Load<V>(src + at) - shift;
    // With beta 0 the old output is not read at all. Multiplying it by 0 would not do, because a
    // NaN or infinity left in the buffer would come through as NaN.
    const V old = beta == 0 ? All<V>(0) : Load<V>(dst + at) * beta;
    Store(dst + at, InDouble(AddShare, x, All<V>(alpha), sum, old));
  }
}

// The pixels `begin` to `end` of one image.
void SoftmaxOfPixels(bool shifted, float alpha, const TensorDesc& input, int64_t begin, int64_t end, const float* src,
                     float beta, float* dst) {
  const int64_t plane = input.plane_size(), size = input.image_size();
  int64_t i = begin;
  // Four pixels at a time while they fit, then singles: 0 to 10 gives vectors at 0 and 4 and
  // singles at 8 and 9. The range is within one plane, so i never has to step over a channel.
  for (; i + 4 <= end; i += 4) SoftmaxOverChannels<float32x4_t>(shifted, alpha, plane, size, src + i, beta, dst + i);
  for (; i < end; ++i) SoftmaxOverChannels<float>(shifted, alpha, plane, size, src + i, beta, dst + i);
}

// body(at) with the start of a channel's plane in each image.
template <class Body>
void ForPlanesOf(const TensorDesc& tensor, int64_t channel, Body body) {
  // With planes of 20 and images of 60 values, channel 2 of two images starts at 40 and 100. The
  // order is that of the images, and the body does its own loop over the plane.
  for (int64_t n = 0; n < tensor.batch(); ++n) body(n * tensor.image_size() + channel * tensor.plane_size());
}

// Both start at 0 because MomentsOf adds to them plane by plane.
struct Moments {
  float mean = 0, variance = 0;
};

// Mean and variance of one channel over all pixels of all images, in two passes. The variance
// divides by the count itself, not by one less: 1 and 3 give mean 2 and variance 1.
Moments MomentsOf(const TensorDesc& input, const float* src, int64_t channel) {
  const int64_t plane = input.plane_size();
  // The batch and the plane must not be empty, or this divides by 0; both forward functions return
  // early on an empty input.
  const float share = 1 / static_cast<float>(input.batch() * plane);
  Moments moments;
  ForPlanesOf(input, channel, [&](int64_t at) { moments.mean += Sum(plane, src + at); });
  // Has to come before the second pass, which measures distances from the finished mean.
  moments.mean *= share;
  ForPlanesOf(input, channel, [&](int64_t at) { moments.variance += SquaredDistance(plane, src + at, moments.mean); });
  moments.variance *= share;
  return moments;
}

// moments_of(channel) gives the statistics.
template <class Statistics>
void NormalizeChannels(const OpContext& context, const TensorDesc& input, const float* src, const float* scale,
                       const float* shift, float* dst, float* factors, float eps, Statistics moments_of) {
  // Workers divide up the channels, not the images, since the statistics span the whole batch. A
  // channel's planes and its slot in `factors` belong to one worker, so nothing is locked;
  // moments_of runs on these workers too and must write nothing that channels share.
  ForRanges(context, input.channels(), [&](int64_t begin, int64_t end, int) {
    for (int64_t c = begin; c < end; ++c) {
      // Taken in full before any plane of this channel is written. That is what permits dst to be
      // src: other channels never read these planes.
      const Moments moments = moments_of(c);
      // Root and division happen once per channel. For a channel of equal values the variance is 0
      // and eps alone keeps the divisor above 0. With scale 2, variance 3 and eps 1 the factor is
      // 2 / 2 = 1.
      const float factor = scale[c] / std::sqrt(moments.variance + eps), offset = shift[c];
      factors[c] = factor;
      // Generic in V so that Map can apply it to values of different width. With mean 4, factor 1
      // and offset 5, an x of 6 becomes (6 - 4) * 1 + 5 = 7.
      const auto normalized = [=]<class V>(V x) { return Fma(x - moments.mean, All<V>(factor), All<V>(offset)); };
      ForPlanesOf(input, c, [&](int64_t at) { Map(input.plane_size(), dst + at, normalized, src + at); });
    }
  });
}

// Works on each pixel by itself, across its channels. Signs are kept: channels 1 and -3 have the
// sum 4 and become 0.25 and -0.75.
void NormalizeL1(const TensorDesc& input, const float* src, float* dst) {
  const int64_t plane = input.plane_size(), size = input.image_size();
  for (int64_t n = 0; n < input.batch(); ++n, src += size, dst += size)
    ForEach(0, plane, [&](auto load, auto store) {
      // The type comes from what `load` returns, so the same body serves each width ForEach calls
      // it with. The sum is complete before the first store, so dst may be src.
      auto sum = All<decltype(load(src))>(0);
      for (int64_t at = 0; at < size; at += plane) sum = sum + kernels::Abs(load(src + at));
      const auto factor = 1.0f / sum;
      for (int64_t at = 0; at < size; at += plane) store(dst + at, factor * load(src + at));
    });
}

}  // namespace

// Compares algorithm and mode with the last value of their enums, so a value added behind those
// must be let in here and in softmax_forward. Passing here is not enough to run: softmax_forward
// takes 32-bit floats only.
OpStatus softmax_check(uint32_t algorithm, uint32_t mode, const TensorDesc* input, const TensorDesc* output) {
  return Require(CheckSameShape(input, output) == kSuccess && algorithm <= kSoftmaxShifted &&
                 mode <= kSoftmaxPerPixel && InSet(input->elem_type, kFloatAndByteTypes));
}

// Algorithm and mode are ignored, so one size fits all of them. The part that grows with the input
// is room for the shifted copy in softmax_prob_by_row.
OpStatus softmax_get_workspace_size(const OpContext* context, uint32_t, uint32_t, const TensorDesc* input,
                                    const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, input, output, size) || !SameShape(input, output)) return kInvalidArguments;
  *size = Bytes(input->count, ElementSize(input->elem_type)) + ThreadReserve(*context, 64);
  return kSuccess;
}

OpStatus softmax_forward(const OpContext* context, uint32_t algorithm, uint32_t mode, const float* alpha,
                         const TensorDesc* input, const float* src, const float* beta, const TensorDesc*, float* dst,
                         void* workspace) {
  if (mode > kSoftmaxPerPixel || algorithm > kSoftmaxShifted) return kNotSupported;
  if (!IsFloat32(input)) return kNotImplemented;
  // Must precede the split into chunks, which counts on at least one value per group.
  if (input->count == 0) return kSuccess;
  const bool shifted = algorithm == kSoftmaxShifted;
  if (mode == kSoftmaxPerImage) {
    softmax_prob_by_row(*context, shifted, *alpha, *input, src, *beta, dst, static_cast<float*>(workspace));
    return kSuccess;
  }
  // The ranges are pixel positions within a plane, and a worker handles its positions in every
  // image. Pixels are independent groups, so workers meet neither in dst nor in a sum, and the
  // workspace stays unused.
  ForRanges(*context, input->plane_size(), [&](int64_t begin, int64_t end, int) {
    for (int64_t n = 0, size = input->image_size(); n < input->batch(); ++n)
      SoftmaxOfPixels(shifted, *alpha, *input, begin, end, src + n * size, *beta, dst + n * size);
  });
  return kSuccess;
}

// The fields are named in the order BNDesc declares them, as C++20 demands, which is not the order
// of the parameters.
OpStatus bn_set_param(BNDesc* desc, bool moving_average, bool statistics_flag, float var_eps, float decay) {
  return Set(
      desc, {.var_eps = var_eps, .moving_average = moving_average, .decay = decay, .statistics_flag = statistics_flag});
}

OpStatus bn_get_param(const BNDesc* desc, float* var_eps, float* decay, bool* moving_average, bool* statistics_flag) {
  if (!desc) return kInvalidArguments;
  Give(var_eps, desc->var_eps);
  Give(decay, desc->decay);
  Give(moving_average, desc->moving_average);
  Give(statistics_flag, desc->statistics_flag);
  return kSuccess;
}

// The null test stands first because the later terms read through the pointers. dims[2] is the
// number of channels, and scale and shift need one value for each. Their type only has to match
// the input's; bn_forward asks for 32-bit floats.
OpStatus bn_check(const BNDesc* desc, const TensorDesc* input, const TensorDesc* scale, const TensorDesc* shift,
                  const TensorDesc* output) {
  return Require(!AnyNull(desc, input, scale, shift, output) && SameShape(input, output) && Is4D(input) &&
                 SameType(input, scale, shift) && scale->count == input->dims[2] && shift->count == input->dims[2]);
}

OpStatus bn_check_stats(const BNDesc* desc, const TensorDesc* input, const TensorDesc* scale, const TensorDesc* shift,
                        const TensorDesc* statistics, const TensorDesc* output) {
  // Goes first so that input is known to be non-null before its dims are read below.
  if (const OpStatus status = bn_check(desc, input, scale, shift, output)) return status;
  // Three values per channel are asked for, so 8 channels need 24. bn_forward reads the first 16
  // of them, means and then variances.
  return Require(statistics && statistics->count == 3 * input->dims[2]);
}

OpStatus bn_get_workspace_size(const OpContext* context, const BNDesc*, const TensorDesc* input,
                               const TensorDesc* scale, const TensorDesc* shift, const TensorDesc* output,
                               uint64_t* statistics_size, uint64_t* workspace_size) {
  // Statistics and scratch each take two floats per channel: 64 bytes for 8 channels, with the
  // thread reserve added to the scratch. In batch mode bn_forward fills the scratch with means and
  // then factors.
  if (AnyNull(context, input, scale, shift, output, statistics_size, workspace_size)) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotSupported;
  *statistics_size = Bytes(2, input->channels(), sizeof(float));
  *workspace_size = *statistics_size + ThreadReserve(*context, 96);
  return kSuccess;
}

OpStatus bn_forward(const OpContext* context, const BNDesc* desc, const TensorDesc* input, const float* src,
                    const TensorDesc*, const float* scale, const TensorDesc*, const float* shift, const TensorDesc*,
                    float* dst, const float* statistics, void* workspace) {
  if (!IsFloat32(input)) return kNotSupported;
  if (input->count == 0) return kSuccess;
  // What is left here depends on the branch: factors from the start with stored statistics, or
  // means followed by factors with those of the batch.
  float* const scratch = static_cast<float*>(workspace);
  // One flag is enough to choose the stored values. With neither set, `statistics` is never read.
  // This function does not use `decay`, nor does it update stored statistics.
  if (desc->moving_average || desc->statistics_flag)
    bn_normalize_stored_stats(*context, *input, src, scale, shift, dst, statistics, statistics + input->channels(),
                              scratch, desc->var_eps);
  else
    bn_normalize_batch_stats(*context, *input, src, scale, shift, dst, scratch, scratch + input->channels(),
                             desc->var_eps);
  return kSuccess;
}

void bn_normalize_batch_stats(const OpContext& context, const TensorDesc& input, const float* src, const float* scale,
                              const float* shift, float* dst, float* means, float* factors, float eps) {
  NormalizeChannels(context, input, src, scale, shift, dst, factors, eps, [&](int64_t c) {
    // The mean is recorded on the way, as NormalizeChannels keeps only the factor. Slot c belongs
    // to the worker that has channel c, so the writes don't collide.
    const Moments moments = MomentsOf(input, src, c);
    means[c] = moments.mean;
    return moments;
  });
}

void bn_normalize_stored_stats(const OpContext& context, const TensorDesc& input, const float* src, const float* scale,
                               const float* shift, float* dst, const float* means, const float* variances,
                               float* factors, float eps) {
  NormalizeChannels(context, input, src, scale, shift, dst, factors, eps, [&](int64_t c) {
    return Moments{means[c], variances[c]};
  });
}

OpStatus batchnorm_set_param(BatchNormDesc* desc, bool use_global_stats, float eps, float moving_average_fraction) {
  // Filled by position, in the order of the struct and not of the parameters. The first two are
  // both floats, so swapping them would still compile.
  return Set(desc, {eps, moving_average_fraction, use_global_stats});
}

OpStatus batchnorm_get_param(const BatchNormDesc* desc, float* eps, float* moving_average_fraction,
                             bool* use_global_stats) {
  if (!desc) return kInvalidArguments;
  Give(eps, desc->eps);
  Give(moving_average_fraction, desc->moving_average_fraction);
  Give(use_global_stats, desc->use_global_stats);
  return kSuccess;
}

OpStatus batchnorm_check(const BatchNormDesc* desc, const TensorDesc* input, const TensorDesc* mean,
                         const TensorDesc* variance, const TensorDesc* scale_factor, const TensorDesc* output) {
  // Settles first that input can be read and is 4D, which dims[2] below depends on.
  if (const OpStatus status = CheckSameFloats4D(input, output)) return status;
  // Stricter than bn_check: a list must have a single dimension, not just the right count. The
  // scale factor is such a list with one value.
  const auto is_list = [&](const TensorDesc* list, uint64_t count) {
    return list && SameType(input, list) && list->ndims == 1 && list->count == count;
  };
  return Require(desc && is_list(mean, input->dims[2]) && is_list(variance, input->dims[2]) &&
                 is_list(scale_factor, 1));
}

OpStatus batchnorm_get_workspace_size(const OpContext* context, const BatchNormDesc*, const TensorDesc* input,
                                      const TensorDesc* mean, const TensorDesc* variance, const TensorDesc*,
                                      const TensorDesc* output, uint64_t* size) {
  if (const OpStatus status = RequireFloat32(input, kNotSupported, context, mean, variance, output, size))
    return status;
  *size = Bytes(3, input->count, sizeof(float)) + Bytes(input->channels(), input->dims[3] + 2, sizeof(float));
  return kSuccess;
}

OpStatus batchnorm_forward(const OpContext*, const BatchNormDesc* desc, const float* alpha, const TensorDesc* input,
                           const float* src, const TensorDesc*, const float* mean, const TensorDesc*,
                           const float* variance, const TensorDesc*, float* scale_factor, const float* beta,
                           const TensorDesc*, float* dst, void*) {
  if (!IsFloat32(input)) return kNotSupported;
  if (input->count == 0) return kSuccess;
  // Turns the stored sums into averages: with weight 4, a stored mean of 10 counts as 2.5. A
  // weight of 0 means nothing was gathered, and mean and variance then become 0 instead of the
  // result of a division by 0.
  const float share = *scale_factor == 0 ? 0 : 1 / *scale_factor;
  for (int64_t c = 0; c < input->channels(); ++c) {
    const Moments moments =
        desc->use_global_stats ? Moments{share * mean[c], share * variance[c]} : MomentsOf(*input, src, c);
    // Found once per channel. Should the variance be 0, the divisor is the root of eps.
    const float deviation = std::sqrt(moments.variance + desc->eps);
    ForPlanesOf(*input, c, [&](int64_t at) {
      // Blend gets absolute offsets, so the lambda loads from src itself; src + at would add the
      // offset twice.
      kernels::Blend(at, at + input->plane_size(), dst, *alpha, *beta,
                     [=](auto load) { return (load(src) - moments.mean) / deviation; });
    });
  }
  // Once per run and after all channels, from the old weight. With a fraction of 0.9 it goes from
  // 0 to 1, then 1.9, then 2.71. Stored statistics leave it unchanged.
  if (!desc->use_global_stats) *scale_factor = std::fma(*scale_factor, desc->moving_average_fraction, 1.0f);
  return kSuccess;
}

OpStatus lrn_set_param(LRNDesc* desc, uint32_t norm_region, uint64_t local_size, float alpha, float beta, float k) {
  return Set(desc, {.local_size = local_size, .alpha = alpha, .beta = beta, .k = k, .norm_region = norm_region});
}

OpStatus lrn_get_param(const LRNDesc* desc, uint32_t* norm_region, uint64_t* local_size, float* alpha, float* beta,
                       float* k) {
  if (!desc) return kInvalidArguments;
  Give(norm_region, desc->norm_region);
  Give(local_size, desc->local_size);
  Give(alpha, desc->alpha);
  Give(beta, desc->beta);
  Give(k, desc->k);
  return kSuccess;
}

// local_size must be above 0: the averaging weight divides by it, and the unsigned local_size - 1
// in lrn_within_channel_forward would wrap around at 0.
OpStatus lrn_check(const LRNDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(desc, input, output) && desc->norm_region <= kLRNWithinChannel && desc->local_size > 0 &&
                 InRange(desc->local_size) && SameShape(input, output) && Is4D(input));
}

OpStatus lrn_get_workspace_size(const OpContext* context, const LRNDesc* desc, const TensorDesc* input,
                                const TensorDesc*, uint64_t* size, uint64_t* size2) {
  if (const OpStatus status = RequireFloat32(input, kNotSupported, context, desc)) return status;
  const uint64_t tensor = Bytes(input->count, sizeof(float));
  const uint64_t padded = Bytes(input->width(), input->height(), input->dims[2] + desc->local_size - 1, sizeof(float));
  // The two regions use the buffers differently. Across channels, the running sums are in the
  // first and the squares in the second. Within a channel, squares and factors both go into the
  // first, and the second may be empty.
  const bool across = desc->norm_region == kLRNAcrossChannels;
  Give(size, across ? tensor : Bytes(7, tensor));
  Give(size2, across ? tensor + padded : 0);
  return kSuccess;
}

OpStatus lrn_forward(const OpContext* context, const LRNDesc* desc, const float* blend_alpha, const TensorDesc* input,
                     const float* src, const float* blend_beta, const TensorDesc* output, float* dst, void* workspace,
                     void* workspace2) {
  float *const first = static_cast<float*>(workspace), *const second = static_cast<float*>(workspace2);
  if (desc->norm_region == kLRNWithinChannel)
    return lrn_within_channel_forward(context, input, src, desc->local_size, second, first, output, dst, blend_alpha,
                                      blend_beta, desc->alpha, desc->beta);
  if (desc->norm_region != kLRNAcrossChannels) return kNotSupported;
  // The kernel adds to what it finds in the workspace, so k has to be there first. For other types
  // nothing is written, as the call below refuses them. The square region skips this and takes its
  // constant from the shift of its power step.
  if (IsFloat32(input)) vec_set(input->count, first, desc->k);
  return lrn_across_channels_forward(input->elem_type, input->batch(), input->channels(), input->plane_size(), src,
                                     desc->local_size, second, first, dst, desc->alpha, desc->beta, blend_alpha,
                                     blend_beta);
}

// Channel c sums the squares of channels c - before to c + behind. A local_size of 5 gives 2 and
// 2; an even one reaches further behind, so 4 gives 1 and 2.
void lrn_across_channels_kernel(int64_t batch, int64_t channels, int64_t plane_size, const float* src,
                                int64_t local_size, float* workspace2, float* workspace, float* dst, float alpha,
                                float beta, float blend_alpha, float blend_beta) {
  const int64_t count = Bytes(batch, channels, plane_size), before = (local_size - 1) / 2;
  const int64_t behind = local_size - 1 - before;
  // Divides by the full window even at the first and last channels, where part of it lies outside
  // the image. Missing channels thus count as zeros.
  const float weight = alpha / static_cast<float>(local_size);
  float *const squares = workspace2, *const sums = workspace;
  // All squares come first, because a plane is read twice: when it enters the window and again
  // when it leaves.
  vec_sqr(count, src, squares);
  // A running sum: each channel starts from the one before, takes a plane in and lets one go.
  for (int64_t image = 0; image < count; image += channels * plane_size) {
    // Each image starts anew from the k in its first plane, so neither sums nor rounding errors
    // pass from one image to the next.
    float* sum = sums + image;
    // Planes outside the image are skipped, so the loops need no special case for the edges. `sum`
    // is captured by reference: after it moves on, the same lambda adds to the next channel.
    const auto add = [&](int64_t c, float factor) {
      if (c >= 0 && c < channels) vec_axpy(plane_size, squares + image + c * plane_size, sum, factor);
    };
    for (int64_t c = 0; c <= behind && c < channels; ++c) add(c, weight);
    // With a local_size of 3 and 4 channels, channel 0 holds 0 and 1. Channel 1 adds 2, channel 2
    // adds 3 and drops 0, channel 3 drops 1. The cost per channel doesn't grow with the window.
    for (int64_t c = 1; c < channels; ++c) {
      // Copy before advancing: the new plane has to inherit the finished sum of its predecessor, k
      // included. This overwrites whatever the workspace held there.
      vec_copy(plane_size, sum, sum + plane_size);
      sum += plane_size;
      add(c + behind, weight);
      add(c - before - 1, -weight);
    }
  }
  // In place, from k + weighted squares to the factor for x. src was only read so far, and dst is
  // first written in the blend below, so they may be one buffer.
  vec_powx(count, sums, sums, -beta);
  kernels::Blend(0, count, dst, blend_alpha, blend_beta, [=](auto load) { return load(sums) * load(src); });
}

// Lets only 32-bit floats through to the kernel and reads the blend factors from their pointers.
// It doesn't fill in k.
OpStatus lrn_across_channels_forward(uint32_t elem_type, int64_t batch, int64_t channels, int64_t plane_size,
                                     const float* src, int64_t local_size, float* workspace2, float* workspace,
                                     float* dst, float alpha, float beta, const float* blend_alpha,
                                     const float* blend_beta) {
  if (elem_type != kFloat32) return kNotImplemented;
  lrn_across_channels_kernel(batch, channels, plane_size, src, local_size, workspace2, workspace, dst, alpha, beta,
                             *blend_alpha, *blend_beta);
  return kSuccess;
}

OpStatus lrn_within_channel_forward(const OpContext* context, const TensorDesc* input, const float* src,
                                    uint64_t local_size, float*, float* workspace, const TensorDesc* output, float* dst,
                                    const float* blend_alpha, const float* blend_beta, float alpha, float beta) {
  if (!IsFloat32(input)) return kNotSupported;
  const uint64_t count = input->count, pad = (local_size - 1) / 2;
  // Describes (1 + alpha * mean)^-beta, to be applied to the averaged squares.
  const PowerDesc power = {.power = -beta, .scale = alpha, .shift = 1};
  const float one = 1, zero = 0;
  PoolingDesc average;
  // Stride 1 with this padding gives each pixel a window of its own. A local_size of 5 has pad 2,
  // so a width w stays w + 4 - 5 + 1 = w.
  pooling_set_param_2d_ceil(&average, kPoolingPaddedAverage, local_size, local_size, pad, pad, 1, 1);

  // Two tensors side by side in one buffer, since pooling reads the squares while it writes the
  // averages.
  float *const squares = workspace, *const factors = workspace + count;
  vec_sqr(count, src, squares);
  pooling_forward_average(context, &average, input, squares, output, factors);
  // Input and output are the same memory. Blending with 1 and 0 replaces the averages instead of
  // adding to them; the caller's own blend factors are used only in the last step.
  power_forward(context, &power, &one, input, factors, &zero, output, factors);
  kernels::Blend(0, count, dst, *blend_alpha, *blend_beta, [=](auto load) { return load(factors) * load(src); });
  return kSuccess;
}

OpStatus normalize_set_param(NormalizeDesc* desc, uint32_t mode, float coeff) {
  return Set(desc, {.coeff = coeff, .mode = mode});
}

OpStatus normalize_get_param(const NormalizeDesc* desc, float* coeff, uint32_t* mode) {
  // All three pointers are required, since both results are written straight through them.
  if (AnyNull(desc, coeff, mode)) return kInvalidArguments;
  *coeff = desc->coeff;
  *mode = desc->mode;
  return kSuccess;
}

OpStatus normalize_infer_shape(const NormalizeDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                               uint64_t* out_dims) {
  return desc ? CopyShape(input, out_ndims, out_dims) : kInvalidArguments;
}

OpStatus normalize_check(const NormalizeDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return desc ? CheckSameFloats4D(input, output) : kInvalidArguments;
}

OpStatus normalize_check_forward(const OpContext* context, const NormalizeDesc* desc, const TensorDesc* input,
                                 const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, desc, output);
}

OpStatus normalize_forward(const OpContext*, const NormalizeDesc* desc, const TensorDesc* input, const float* src,
                           const TensorDesc*, float* dst) {
  // The modes start at 1, so a descriptor with mode 0 is refused here. An unknown mode is reported
  // before a wrong type, and with another status.
  if (desc->mode != kNormalizeL1 && desc->mode != kNormalizeL2) return kNotSupported;
  if (!IsFloat32(input)) return kNotImplemented;
  if (input->count == 0) return kSuccess;
  // The groups differ: L1 works on the channels of each pixel and ignores `coeff`, while L2 takes
  // a whole image as one vector.
  if (desc->mode == kNormalizeL1)
    NormalizeL1(*input, src, dst);
  else
    normalize_l2_kernel(input->batch(), src, dst, input->image_size(), desc->coeff);
  return kSuccess;
}

// For the values 3 and 4 with coeff 10, the squares add up to 25, the factor is 10 / 5 = 2 and the
// result is 6 and 8. Each item is measured before it is written, so dst may be src.
void normalize_l2_kernel(int64_t items, const float* src, float* dst, int64_t item_size, float coeff) {
  for (int64_t i = 0; i < items; ++i, src += item_size, dst += item_size) {
    // The small term is added in double and then rounded to a float: next to 25 it vanishes, but
    // for an item of zeros it keeps the root at about 1e-6 and the factor finite.
    const auto squares = static_cast<float>(SquaredDistance(item_size, src, 0) + 1e-12);  // zeros stay zeros
    vec_scale(item_size, src, dst, static_cast<float>(coeff / std::sqrt(double{squares})));
  }
}

OpStatus getsum_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, output);
}

OpStatus getsum_forward(const OpContext*, const float* alpha, const TensorDesc* input, const float* src,
                        const float* beta, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotImplemented;
  // Only dims[1] and dims[0] are read: the input is one matrix of dims[1] rows with dims[0] values
  // each.
  QMT::fmath::armMatrixGetSum(1, input->dims[1], input->dims[0], *alpha, src, *beta, dst);
  return kSuccess;
}

OpStatus reduce_infer_shape(uint64_t axis, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(input, out_ndims, out_dims) || axis > 3 || !Is4D(input) || !IsFloat32(input)) return kInvalidArguments;
  Shape shape = ShapeOf(input);
  // The reduced axis stays as a 1, so the result is still 4D: 8, 6, 4, 2 over axis 2 gives 8, 6,
  // 1, 2. The test of axis above keeps this index in range.
  shape[axis] = 1;
  return GiveShape(shape, out_ndims, out_dims);
}

// Mode 0 is the only one accepted. Of the output just the 4D form is tested, so agreement with
// reduce_infer_shape is up to the caller.
OpStatus reduce_check(uint64_t axis, uint32_t mode, const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(input, output) && axis <= 3 && mode == 0 && Is4D(input, output) && IsFloat32(input));
}

}  // namespace oplib
