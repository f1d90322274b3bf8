/*
 * Folds a tensor along flagged axes into a smaller tensor of statistics, which a second pass may
 * then use to rescale the tensor. ForEachVector pairs each input vector with its statistic;
 * Accumulate folds on top of it, and sums, maxima and products differ in the start value and
 * functions they hand to it. A statistic must be finished before a pass reads it, and both passes
 * must flag the same axes, or their indices would not agree. Callers bring the memory for
 * statistics. Plain tensors go row by row, without vectors.
 */
#include "network/runtime/kernels/statistics.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

namespace vrk {
namespace {

using Vector = float32x4_t;

// The most negative finite float, so a maximum can start from it; min() would be the smallest
// positive one. Negated, it starts a minimum.
constexpr float kLowest = std::numeric_limits<float>::lowest();

// visit(i, g, lanes) for every vector i of a blocked tensor: g is the vector of its statistic, `lanes` the number of
// channels in it.
template <class Visit>
void ForEachVector(const Dims& dims, const Axes& axes, Visit visit) {
  const auto [n, c, h, w] = dims;
  const auto [stat_n, stat_c, stat_h, stat_w] = Reduced(dims, axes);
  // Four channels share a vector: 10 channels make (10 + 3) / 4 = 3 blocks, a reduced channel axis
  // makes 1.
  const int64_t stat_blocks = (stat_c + 3) / 4;
  int64_t i = 0;
  for (int64_t image = 0; image < n; ++image)
    for (int64_t block = 0; block < (c + 3) / 4; ++block)
      for (int64_t y = 0; y < h; ++y) {
        // A reduced axis counts as index 0, so all positions along it meet in one statistic. With
        // 2x8x4x5 reduced over height and width, image 1, block 1 gives row (1 * 2 + 1) * 1 + 0 =
        // 3 for every y, and g = 3 for every x.
        const int64_t row = ((axes[0] ? 0 : image) * stat_blocks + (axes[1] ? 0 : block)) * stat_h + (axes[2] ? 0 : y);
        for (int64_t x = 0; x < w; ++x)
          visit(i++, row * stat_w + (axes[3] ? 0 : x), std::min<int64_t>(c - 4 * block, 4));
      }
}

// Statistic = add(statistic, value, g) over all values, in their order, from a start value. Over channels the lanes are
// joined at the end, padding lanes left out, and all four get the result.
template <class Add, class Join>
void Accumulate(const RuntimeTensor& in, const Axes& axes, float start, float* stats, Add add, Join join) {
  // Bytes to vectors of four floats.
  const int64_t vectors = StatisticsSize(in.dims, axes) / 16;
  std::fill_n(stats, 4 * vectors, start);
  // Loading at 4 - lanes yields that many set lanes and then clear ones: 3 lanes start at entry 1
  // and read set, set, set, clear.
  static constexpr uint32_t kLanes[] = {~0u, ~0u, ~0u, ~0u, 0, 0, 0};
  ForEachVector(in.dims, axes, [&](int64_t i, int64_t g, int64_t lanes) {
    const Vector before = vld1q_f32(stats + 4 * g), after = add(before, vld1q_f32(in.Data() + 4 * i), g);
    // Padding lanes keep what they had instead of becoming 0. Over channels this matters: a short
    // last block must not wipe out what full blocks before it gathered in the same lane.
    vst1q_f32(stats + 4 * g, vbslq_f32(vld1q_u32(kLanes + 4 - lanes), after, before));
  });
  // Lanes 1, 2, 3, 4 of a sum become 10, 10, 10, 10, so later passes can use the vector for any
  // channel without asking whether channels were reduced.
  if (axes[1])
    for (float* s = stats; s < stats + 4 * vectors; s += 4) std::fill_n(s, 4, join(join(join(s[0], s[1]), s[2]), s[3]));
}

// The join is a plain addition whatever `add` does, because the lanes already hold sums of
// magnitudes or squares, which must not be squared again.
template <class Add>
void Sum(const RuntimeTensor& in, const Axes& axes, float* stats, Add add) {
  Accumulate(in, axes, 0, stats, add, std::plus<float>());
}
Vector AddValue(Vector sum, Vector x, int64_t) { return vaddq_f32(sum, x); }
Vector AddMagnitude(Vector sum, Vector x, int64_t) { return vaddq_f32(sum, vabsq_f32(x)); }
Vector AddSquare(Vector sum, Vector x, int64_t) { return vfmaq_f32(sum, x, x); }
// Of the distance to a mean.
auto AddSquareFrom(const float* means) {
  // The function holds the pointer and not the values, so the means must be complete, and stay in
  // place, while it is in use. They are found by g and therefore need the same axes.
  return [means](Vector sum, Vector x, int64_t g) { return AddSquare(sum, vsubq_f32(x, vld1q_f32(means + 4 * g)), g); };
}

void Largest(const RuntimeTensor& in, const Axes& axes, float* stats) {
  Accumulate(
      in, axes, kLowest, stats, [](Vector a, Vector x, int64_t) { return vmaxq_f32(x, a); },
      [](float a, float b) { return std::max(a, b); });
}

// The count is in floats and takes in padding lanes.
template <class F>
void Update(float* values, int64_t count, F f) {
  for (int64_t i = 0; i < count; ++i) values[i] = f(values[i]);
}

// How many values become one.
float Count(const Dims& dims, const Axes& axes) {
  int64_t count = 1;
  // Real channels count, not padded ones: 2x6x4x5 reduced over channels, height and width gives 6
  // * 4 * 5 = 120, although 8 channels are stored.
  for (int axis = 0; axis < 4; ++axis) count *= axes[axis] ? dims[axis] : 1;
  return static_cast<float>(count);
}

void Average(const RuntimeTensor& in, const Axes& axes, float* means) {
  Sum(in, axes, means, AddValue);
  // Dividing the statistic's size in bytes by 4 gives its floats. Padding lanes still hold the
  // start value 0 here and stay 0.
  Update(means, StatisticsSize(in.dims, axes) / 4, [n = Count(in.dims, axes)](float x) { return x / n; });
}

// Works on whole vectors, padding lanes included. Each vector is read before the same place is
// written.
void Divide(const RuntimeTensor& in, const Axes& axes, float scale, const float* stats, const RuntimeTensor& out) {
  ForEachVector(in.dims, axes, [&](int64_t i, int64_t g, int64_t) {
    const Vector x = vmulq_n_f32(vld1q_f32(in.Data() + 4 * i), scale);
    vst1q_f32(out.Data() + 4 * i, vdivq_f32(x, vld1q_f32(stats + 4 * g)));
  });
}

void NormalizeL1AcrossChannels(const NormalizeWords& words, const RuntimeTensor& in, float* sums,
                               const RuntimeTensor& out) {
  // One sum for each pixel. The scale word is not read: channels 1 and -3 have the sum 4 and
  // become 0.25 and -0.75.
  Sum(in, words.Flagged(), sums, AddMagnitude);
  Divide(in, words.Flagged(), 1, sums, out);
}

void NormalizeL2(const Axes& axes, const RuntimeTensor& in, float scale, float epsilon, float* lengths,
                 const RuntimeTensor& out) {
  Sum(in, axes, lengths, AddSquare);
  // The epsilon goes in under the root, so a length of 0 becomes 1e-6 with an epsilon of 1e-12 and
  // the division stays finite. Values 3 and 4 give 25, then 5, then 0.6 and 0.8 times the scale.
  Update(lengths, StatisticsSize(in.dims, axes) / 4, [=](float x) { return std::sqrt(x + epsilon); });
  Divide(in, axes, scale, lengths, out);
}

void NormalizeL2AcrossImage(const NormalizeWords& words, const RuntimeTensor& in, float* lengths,
                            const RuntimeTensor& out) {
  NormalizeL2(words.Flagged(), in, words.scale, 1e-12f, lengths, out);
}

// Across the images each of them adds its own epsilon, and the scale counts. Along other axes it does not.
void NormalizeL2AlongAxis(const NormalizeWords& words, const RuntimeTensor& in, float* lengths,
                          const RuntimeTensor& out) {
  const bool images = words.axis == 0;
  // With 8 images the sum under the root grows by 8e-12.
  const float epsilon = images ? 1e-12f * static_cast<float>(in.dims[0]) : 1e-12f;
  NormalizeL2(words.Flagged(), in, images ? words.scale : 1, epsilon, lengths, out);
}

// What becomes one softmax, by the axis word.
constexpr Axes kSoftmaxAxes[] = {
    {false, true, true, true}, {false, true, false, false}, {false, false, true, false}, {false, false, false, true}};

template <int kAxis>
void Softmax(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) {
  constexpr const Axes& axes = kSoftmaxAxes[kAxis];
  const int64_t count = StatisticsSize(in.dims, axes) / 4;
  // The maxima and the sums lie one behind the other in the scratch, which is why
  // SoftmaxScratchSize asks for twice the size of one statistic.
  float *most = scratch, *sums = most + count;
  // Taking the largest value off first keeps every exponent at 0 or below. Inputs 1000 and 1001
  // would both overflow a float; as -1 and 0 they give shares of about 0.27 and 0.73.
  Largest(in, axes, most);
  ForEachVector(in.dims, axes, [&](int64_t i, int64_t g, int64_t lanes) {
    // Padding lanes of the output are not written here, and the sum below masks them out.
    for (int64_t lane = 0; lane < lanes; ++lane)
      out.Data()[4 * i + lane] = std::exp(in.Data()[4 * i + lane] - most[4 * g + lane]);
  });
  Sum(out, axes, sums, AddValue);
  // One division for each sum, then multiplications. Along height or width the padding lanes still
  // have the sum 0 and turn infinite, so what the last pass leaves in them has no meaning.
  Update(sums, count, [](float x) { return 1 / x; });
  ForEachVector(in.dims, axes, [&](int64_t i, int64_t g, int64_t) {
    vst1q_f32(out.Data() + 4 * i, vmulq_f32(vld1q_f32(out.Data() + 4 * i), vld1q_f32(sums + 4 * g)));
  });
}
constexpr auto SoftmaxWholeImage = Softmax<0>, SoftmaxAlongC = Softmax<1>, SoftmaxAlongH = Softmax<2>,
               SoftmaxAlongW = Softmax<3>;

// `in` and `out` may be the same memory, as in TopKSoftmax: the maximum is found before the first
// write, and each value is read before it is replaced. A row needs at least one value, since the
// maximum is dereferenced.
void SoftmaxRows(const float* in, int64_t rows, int64_t length, float* out) {
  for (int64_t row = 0; row < rows; ++row, in += length, out += length) {
    const float most = *std::max_element(in, in + length);
    float sum = 0;
    for (int64_t i = 0; i < length; ++i) {
      out[i] = std::exp(in[i] - most);
      sum += out[i];
    }
    // The largest value adds exp(0) = 1, so the sum of finite values is at least 1 and can be
    // divided by.
    Update(out, length, [scale = 1 / sum](float x) { return x * scale; });
  }
}

struct Kept {
  float value;
  // Counted within the row, so that the share can be put back where the value came from.
  int64_t position;
};

// Fills the heap with the largest values of a row; the smallest of them comes first.
void TopKSelect(const float* row, int64_t length, std::span<Kept> heap) {
  const int64_t k = heap.size();
  // The first k values are the start, so the row must have at least that many; TopKWords::Shape
  // answers a larger `kept` with empty extents. Sorted upwards they already form a heap.
  for (int64_t i = 0; i < k; ++i) heap[i] = {row[i], i};
  for (int64_t i = 0; i < k; ++i)  // the exchanges decide which of equal values stay
    for (int64_t j = i + 1; j < k; ++j)
      if (heap[j].value < heap[i].value) std::swap(heap[i], heap[j]);
  for (int64_t i = k; i < length; ++i) {
    if (row[i] < heap[0].value) continue;  // of equal values the later one stays
    // The newcomer pushes out the smallest and sinks to its place. With k = 2 the row 3, 1, 2, 5
    // starts as 1, 3; the 2 makes it 2, 3, and the 5 makes it 5, 3 and after one exchange 3, 5.
    heap[0] = {row[i], i};
    int64_t parent = 0;
    for (int64_t child = 1; child < k; child = 2 * parent + 1) {
      // The smaller child has to move up, or it would end below a larger one.
      if (child + 1 < k && heap[child].value > heap[child + 1].value) ++child;
      if (heap[parent].value <= heap[child].value) break;
      std::swap(heap[parent], heap[child]);
      parent = child;
    }
  }
}

}  // namespace

bool MeanWords::Valid() const {
  const Axes axes = Flagged();
  int runs = 0;
  // Counts where a run of flags begins. Flags 0 1 1 0 give one run and pass, 1 0 1 0 give two and
  // fail, and no flags at all give none and fail too.
  for (int axis = 0; axis < 4; ++axis) runs += axes[axis] && (axis == 0 || !axes[axis - 1]);
  return runs == 1;
}

// The output has the shape of the statistic, so the sums grow directly in it and no scratch is
// needed.
void MeanForward(const MeanWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  Average(in, words.Flagged(), out.Data());
}

void VarianceForward(const MeanWords& words, const RuntimeTensor& in, float* means, const RuntimeTensor& out) {
  const Axes axes = words.Flagged();
  Average(in, axes, means);
  Sum(in, axes, out.Data(), AddSquareFrom(means));
  // Values 1, 2, 3, 4 have the mean 2.5 and squared distances adding up to 5, which divided by 3
  // gives about 1.67.
  Update(out.Data(), out.PaddedElements(), [n = Count(in.dims, axes) - 1](float x) { return x / n; });
}

Axes ReductionWords::Flagged() const {
  // -1 becomes 3 and flags the last axis alone, -3 becomes 1 and flags everything but the images.
  const int first = first_axis < 0 ? first_axis + 4 : first_axis;
  return {first <= 0, first <= 1, first <= 2, first <= 3};
}

Dims ReductionWords::Shape(const Dims& in) const {
  // Valid does not look at the axis, so the range is tested here. Without it -5 would turn into -1
  // and reduce everything, and 4 would reduce nothing.
  return first_axis < -4 || first_axis > 3 ? Dims{} : Reduced(in, Flagged());
}

void ReductionForward(const ReductionWords& words, const RuntimeTensor& in, const RuntimeTensor& out) {
  const Axes axes = words.Flagged();
  // Results go straight into the output. An operation outside 1 to 7 would leave it untouched;
  // Valid refuses those.
  switch (words.operation) {
    case 1:
      return Sum(in, axes, out.Data(), AddValue);
    case 2:
      return Sum(in, axes, out.Data(), AddMagnitude);
    case 3:
      return Sum(in, axes, out.Data(), AddSquare);
    case 4:
      return Average(in, axes, out.Data());
    case 5:
      // Starting from 1 keeps lanes without a channel neutral: channels 2, 3, 4 fill the lanes 2,
      // 3, 4, 1, and the join gives 24.
      return Accumulate(
          in, axes, 1, out.Data(), [](Vector a, Vector x, int64_t) { return vmulq_f32(a, x); },
          std::multiplies<float>());
    case 6:
      return Largest(in, axes, out.Data());
    case 7:
      return Accumulate(
          in, axes, -kLowest, out.Data(), [](Vector a, Vector x, int64_t) { return vminq_f32(x, a); },
          [](float a, float b) { return std::min(a, b); });
  }
}

void GroupNormForward(const RuntimeTensor& in, int64_t groups, const Affine& affine, float epsilon, float* scratch,
                      const RuntimeTensor& out) {
  const auto [n, c, h, w] = in.dims;
  const Axes axes{false, false, true, true};
  const int64_t padded = in.PaddedChannels(), together = c / groups;
  // The statistic has height and width 1, so the channels of an image lie at consecutive floats,
  // and a group is a plain range even where it crosses a vector. The second half of the scratch
  // holds first the variances, then the factors.
  float *means = scratch, *factors = means + n * padded;
  // From sums over each channel to the mean of its group.
  const auto average = [&, n = n, c = c, plane = h * w](float* sums) {
    for (int64_t image = 0; image < n; ++image, sums += padded)
      for (float* group = sums; group < sums + c; group += together) {
        float sum = 0;
        for (int64_t i = 0; i < together; ++i) sum += group[i];
        // Each channel gets the mean of its group, so the vector passes need not know about
        // groups. With 6 channels in 2 groups of 4x5 pixels, 3 sums are added and divided by 60.
        // The padding behind channel 6 is skipped.
        std::fill_n(group, together, sum / static_cast<float>(together * plane));
      }
  };
  Sum(in, axes, means, AddValue);
  average(means);
  // The distances are to the group's mean, so `average` must have run on the means before. The
  // second call divides by the full count, unlike VarianceForward.
  Sum(in, axes, factors, AddSquareFrom(means));
  average(factors);
  const auto& [scale, bias] = affine;
  // The loop also meets padding lanes. There the factor starts from 1, because the scale need not
  // hold more than one value for each channel.
  for (int64_t i = 0; i < n * padded; ++i)
    factors[i] = (scale.data && i % padded < c ? scale.data[i % padded] : 1) / std::sqrt(factors[i] + epsilon);
  ForEachVector(in.dims, axes, [&, &bias = bias](int64_t i, int64_t g, int64_t) {
    // Reads as (4 * g) % padded, the channel within the image: with 8 padded channels g = 3 gives
    // 4, the second block. Whole vectors are loaded, also behind the last channel.
    const Vector shift = bias.data ? vld1q_f32(bias.data + 4 * g % padded) : vdupq_n_f32(0);
    const Vector x = vsubq_f32(vld1q_f32(in.Data() + 4 * i), vld1q_f32(means + 4 * g));
    vst1q_f32(out.Data() + 4 * i, vfmaq_f32(shift, x, vld1q_f32(factors + 4 * g)));
  });
}

void InstanceNormForward(const RuntimeTensor& in, const Affine& affine, float epsilon, float* scratch,
                         const RuntimeTensor& out) {
  // As many groups as channels leaves one channel in each.
  GroupNormForward(in, in.dims[1], affine, epsilon, scratch, out);
}

int MomentNormKernel::ReadAffine(const uint32_t* constants) {
  affine_ = {runtime().GetConstantFloat(constants[0]), runtime().GetConstantFloat(constants[1])};
  // The smaller count decides for both: each needs at least one value for each channel.
  return std::min(affine_.scale.count, affine_.bias.count) >= Input().dims[1] ? kOk : kInvalidData;
}

int InstanceNormKernel::Init(const uint32_t* words, uint32_t bytes) {
  struct {
    uint32_t constants[2], unread;
    float epsilon;
    uint32_t affine;
  } p;
  if (int status = ReadParams(words, bytes, &p)) return status;
  epsilon_ = p.epsilon;
  // Without the flag affine_ stays as it was constructed and the constants are not looked up.
  return p.affine ? ReadAffine(p.constants) : kOk;
}

int InstanceNormKernel::Execute() {
  InstanceNormForward(Input(), affine_, epsilon_, Scratch(), Output());
  return kOk;
}

int GroupNormKernel::Init(const uint32_t* words, uint32_t bytes) {
  struct {
    uint32_t constants[2];
    float epsilon;
    uint32_t unread[2], groups;
  } p;
  if (int status = ReadParams(words, bytes, &p)) return status;
  epsilon_ = p.epsilon;
  groups_ = p.groups;
  // The test for 0 must come before the remainder. Six channels in 4 groups are refused. The
  // registry row fixes the channels, so the result still holds after a change of shape.
  return groups_ > 0 && Input().dims[1] % groups_ == 0 ? ReadAffine(p.constants) : kInvalidData;
}

int GroupNormKernel::Execute() {
  GroupNormForward(Input(), groups_, affine_, epsilon_, Scratch(), Output());
  return kOk;
}

Axes NormalizeWords::Flagged() const {
  if (along_axis) return {axis == 0, axis == 1, axis == 2, axis == 3};
  // Norm 1 takes the channels of each pixel, norm 2 the whole image.
  return {false, true, norm == 2, norm == 2};
}

int NormalizeForward(const NormalizeWords& words, const RuntimeTensor& in, float* lengths, const RuntimeTensor& out) {
  // Absolute values along a chosen axis, and norms other than 1 and 2, get past Valid and are
  // turned down here, at execution.
  if (words.norm == 1 && !words.along_axis)
    NormalizeL1AcrossChannels(words, in, lengths, out);
  else if (words.norm == 2)
    (words.along_axis ? NormalizeL2AlongAxis : NormalizeL2AcrossImage)(words, in, lengths, out);
  else
    return kRejectedValue;
  return kOk;
}

uint64_t SoftmaxScratchSize(const SoftmaxWords& words, const RuntimeTensor& in) {
  return in.IsPlain() ? 0 : 2 * StatisticsSize(in.dims, kSoftmaxAxes[words.axis]);
}

void SoftmaxNc4hw4(const SoftmaxWords& words, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) {
  // Indexed by the axis word, so the order must match kSoftmaxAxes.
  constexpr decltype(SoftmaxAlongC) kByAxis[] = {SoftmaxWholeImage, SoftmaxAlongC, SoftmaxAlongH, SoftmaxAlongW};
  kByAxis[words.axis](in, scratch, out);
}

void SoftmaxPlain(const SoftmaxWords&, const RuntimeTensor& in, float*, const RuntimeTensor& out) {
  // A row is everything that belongs to one image.
  SoftmaxRows(in.Data(), in.dims[0], in.Elements() / in.dims[0], out.Data());
}

uint64_t TopKScratchSize(const TopKWords& words, const RuntimeTensor&) {
  // The 64-bit factor keeps the product from wrapping at 32 bits, the width of `kept`.
  return words.kept * uint64_t{sizeof(Kept) + sizeof(float)};
}

void TopKSoftmax(const TopKWords& words, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) {
  const int64_t length = in.Elements() / in.dims[0], k = words.kept;
  // The heap comes first because its entries hold 64-bit positions and need the stricter
  // alignment; the floats can follow directly.
  const std::span heap(reinterpret_cast<Kept*>(scratch), k);
  float* const shares = reinterpret_cast<float*>(heap.data() + k);
  std::fill_n(out.Data(), out.Elements(), 0.f);
  for (int64_t row = 0; row < in.dims[0]; ++row) {
    TopKSelect(in.Data() + row * length, length, heap);
    std::ranges::transform(heap, shares, &Kept::value);
    SoftmaxRows(shares, 1, k, shares);
    // The shares are still in the order of the heap. A row 1, 3, 2 with k = 2 keeps 2 and 3, whose
    // shares 0.27 and 0.73 land at positions 2 and 1, giving 0, 0.73, 0.27.
    for (int64_t i = 0; i < k; ++i) out.Data()[row * length + heap[i].position] = shares[i];
  }
}

}  // namespace vrk
