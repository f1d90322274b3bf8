#include "runtime/kernels/statistics.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace vrk {
namespace {

constexpr float kLowest = std::numeric_limits<float>::lowest();

// visit(i, g, lanes) for every vector i of a blocked tensor: g is the vector of its statistic, `lanes` the number of
// channels in it.
template <class Visit>
void ForEachVector(const Dims& dims, const Axes& axes, Visit visit) {
  const auto [n, c, h, w] = dims;
  const auto [stat_n, stat_c, stat_h, stat_w] = Reduced(dims, axes);
  const int64_t stat_blocks = (stat_c + 3) / 4;
  int64_t i = 0;
  for (int64_t image = 0; image < n; ++image)
    for (int64_t block = 0; block < (c + 3) / 4; ++block)
      for (int64_t y = 0; y < h; ++y) {
        const int64_t row = ((axes[0] ? 0 : image) * stat_blocks + (axes[1] ? 0 : block)) * stat_h + (axes[2] ? 0 : y);
        for (int64_t x = 0; x < w; ++x)
          visit(i++, row * stat_w + (axes[3] ? 0 : x), std::min<int64_t>(c - 4 * block, 4));
      }
}

// Statistic = add(statistic, value, g) over all values, in their order, from a start value. Over channels the lanes are
// joined at the end, padding lanes left out, and all four get the result.
template <class Add, class Join>
void Accumulate(const float* in, const Dims& dims, const Axes& axes, float start, float* stats, Add add, Join join) {
  const int64_t vectors = StatisticsScratchSize(dims, axes) / 16;
  std::fill_n(stats, 4 * vectors, start);
  static constexpr uint32_t kLanes[] = {~0u, ~0u, ~0u, ~0u, 0, 0, 0};
  ForEachVector(dims, axes, [&](int64_t i, int64_t g, int64_t lanes) {
    const float32x4_t before = vld1q_f32(stats + 4 * g);
    vst1q_f32(stats + 4 * g, vbslq_f32(vld1q_u32(kLanes + 4 - lanes), add(before, vld1q_f32(in + 4 * i), g), before));
  });
  if (axes[1])
    for (float* s = stats; s < stats + 4 * vectors; s += 4) std::fill_n(s, 4, join(join(join(s[0], s[1]), s[2]), s[3]));
}

template <class Add>
void Sum(const float* in, const Dims& dims, const Axes& axes, float* stats, Add add) {
  Accumulate(in, dims, axes, 0, stats, add, std::plus<float>());
}
float32x4_t AddValue(float32x4_t sum, float32x4_t x, int64_t) { return vaddq_f32(sum, x); }
float32x4_t AddMagnitude(float32x4_t sum, float32x4_t x, int64_t) { return vaddq_f32(sum, vabsq_f32(x)); }
float32x4_t AddSquare(float32x4_t sum, float32x4_t x, int64_t) { return vfmaq_f32(sum, x, x); }
// Of the distance to a mean.
auto AddSquareFrom(const float* means) {
  return [means](float32x4_t sum, float32x4_t x, int64_t g) {
    return AddSquare(sum, vsubq_f32(x, vld1q_f32(means + 4 * g)), g);
  };
}

template <class F>
void Update(float* values, int64_t count, F f) {
  for (int64_t i = 0; i < count; ++i) values[i] = f(values[i]);
}

// How many values become one.
float Count(const Dims& dims, const Axes& axes) {
  int64_t count = 1;
  for (int axis = 0; axis < 4; ++axis) count *= axes[axis] ? dims[axis] : 1;
  return static_cast<float>(count);
}

void SoftmaxRows(const float* in, int64_t rows, int64_t length, float* out) {
  for (int64_t row = 0; row < rows; ++row, in += length, out += length) {
    const float most = *std::max_element(in, in + length);
    float sum = 0;
    for (int64_t i = 0; i < length; ++i) sum += out[i] = std::exp(in[i] - most);
    Update(out, length, [scale = 1 / sum](float x) { return x * scale; });
  }
}

}  // namespace

bool MeanWords::Valid() const {
  const Axes axes = Flagged();
  return std::ranges::count(axes, true) > 0 &&  // a single run of flags: one beginning
         axes[0] + (!axes[0] && axes[1]) + (!axes[1] && axes[2]) + (!axes[2] && axes[3]) == 1;
}

void Mean::Run(const RuntimeTensor& in, float*, const RuntimeTensor& out) const {
  Sum(in.Data(), in.dims, Flagged(), out.Data(), AddValue);
  Update(out.Data(), out.PaddedElements(), [n = Count(in.dims, Flagged())](float x) { return x / n; });
}

void Variance::Run(const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) const {
  const float count = Count(in.dims, Flagged());
  Sum(in.Data(), in.dims, Flagged(), scratch, AddValue);
  Update(scratch, out.PaddedElements(), [=](float x) { return x / count; });
  Sum(in.Data(), in.dims, Flagged(), out.Data(), AddSquareFrom(scratch));
  Update(out.Data(), out.PaddedElements(), [=](float x) { return x / (count - 1); });
}

Axes Reduction::Flagged() const {
  const int first = first_axis < 0 ? first_axis + 4 : first_axis;
  return {first <= 0, first <= 1, first <= 2, first <= 3};
}

Dims Reduction::Shape(const Dims& in) const {
  return first_axis < -4 || first_axis > 3 ? Dims{} : Reduced(in, Flagged());
}

void Reduction::Run(const RuntimeTensor& in, float*, const RuntimeTensor& out) const {
  const auto sum = [&](auto add) { Sum(in.Data(), in.dims, Flagged(), out.Data(), add); };
  const auto reduce = [&](float start, auto add, auto join) {
    Accumulate(in.Data(), in.dims, Flagged(), start, out.Data(), add, join);
  };
  using Vector = float32x4_t;
  switch (operation) {
    case 1:
      return sum(AddValue);
    case 2:
      return sum(AddMagnitude);
    case 3:
      return sum(AddSquare);
    case 4:
      sum(AddValue);
      return Update(out.Data(), out.PaddedElements(), [n = Count(in.dims, Flagged())](float x) { return x / n; });
    case 5:
      return reduce(
          1, [](Vector a, Vector x, int64_t) { return vmulq_f32(a, x); }, std::multiplies<float>());
    case 6:
      return reduce(
          kLowest, [](Vector a, Vector x, int64_t) { return vmaxq_f32(x, a); },
          [](float a, float b) { return std::max(a, b); });
    case 7:
      return reduce(
          -kLowest, [](Vector a, Vector x, int64_t) { return vminq_f32(x, a); },
          [](float a, float b) { return std::min(a, b); });
  }
}

int MomentNormKernel::Set(int64_t groups, float epsilon, const uint32_t* constants) {
  const int64_t channels = Input().dims[1];
  if (groups < 1 || channels % groups) return kInvalidData;
  groups_ = groups;
  epsilon_ = epsilon;
  if (!constants) return kOk;
  scale_ = runtime().GetConstantFloat(constants[0]);
  bias_ = runtime().GetConstantFloat(constants[1]);
  return std::min(scale_.count, bias_.count) >= channels ? kOk : kInvalidData;
}

int MomentNormKernel::Execute() {
  const auto [n, c, h, w] = Input().dims;
  const Axes axes{false, false, true, true};
  const int64_t padded = Input().PaddedChannels(), together = c / groups_;
  float *means = Scratch(), *factors = means + n * padded;
  // From sums over each channel to the mean of its group.
  const auto average = [&, n = n, c = c, plane = h * w](float* sums) {
    for (int64_t image = 0; image < n; ++image, sums += padded)
      for (float* group = sums; group < sums + c; group += together) {
        float sum = 0;
        for (int64_t i = 0; i < together; ++i) sum += group[i];
        std::fill_n(group, together, sum / static_cast<float>(together * plane));
      }
  };
  Sum(Input().Data(), Input().dims, axes, means, AddValue);
  average(means);
  Sum(Input().Data(), Input().dims, axes, factors, AddSquareFrom(means));
  average(factors);
  for (int64_t i = 0; i < n * padded; ++i) {
    const float scale = !scale_.data || i % padded >= c ? 1 : scale_.data[i % padded];
    factors[i] = scale / std::sqrt(factors[i] + epsilon_);
  }
  ForEachVector(Input().dims, axes, [&](int64_t i, int64_t g, int64_t) {
    const float32x4_t bias = bias_.data ? vld1q_f32(bias_.data + 4 * g % padded) : vdupq_n_f32(0);
    const float32x4_t x = vsubq_f32(vld1q_f32(Input().Data() + 4 * i), vld1q_f32(means + 4 * g));
    vst1q_f32(Output().Data() + 4 * i, vfmaq_f32(bias, x, vld1q_f32(factors + 4 * g)));
  });
  return kOk;
}

int InstanceNormKernel::Init(const uint32_t* words, uint32_t bytes) {
  struct {
    uint32_t constants[2], unread;
    float epsilon;
    uint32_t affine;
  } p;
  if (int status = ReadParams(words, bytes, &p)) return status;
  return Set(Input().dims[1], p.epsilon, p.affine ? p.constants : nullptr);
}

int GroupNormKernel::Init(const uint32_t* words, uint32_t bytes) {
  struct {
    uint32_t constants[2];
    float epsilon;
    uint32_t unread[2], groups;
  } p;
  if (int status = ReadParams(words, bytes, &p)) return status;
  return Set(p.groups, p.epsilon, p.constants);
}

int NormalizeKernel::Init(const uint32_t* words, uint32_t bytes) {
  struct {
    uint32_t norm;
    float scale;
    uint32_t along_axis, axis;
  } p{};
  if (bytes < 8 || (bytes > 8 && bytes < sizeof p)) return kInvalidData;
  std::memcpy(&p, words, std::min<size_t>(bytes, sizeof p));
  norm_ = p.norm, scale_ = p.scale, along_axis_ = p.along_axis, axis_ = p.axis;
  return axis_ <= 3 ? kOk : kInvalidData;
}

Axes NormalizeKernel::Flagged() const {
  if (along_axis_) return {axis_ == 0, axis_ == 1, axis_ == 2, axis_ == 3};
  return {false, true, norm_ == 2, norm_ == 2};
}

int NormalizeKernel::Execute() {
  if (norm_ != 2 && (norm_ != 1 || along_axis_)) return kRejectedValue;
  float* const lengths = Scratch();
  const int64_t count = ScratchSize() / 4;
  if (norm_ == 1) {
    Sum(Input().Data(), Input().dims, Flagged(), lengths, AddMagnitude);
  } else {
    Sum(Input().Data(), Input().dims, Flagged(), lengths, AddSquare);
    Update(lengths, count, [](float x) { return std::sqrt(x + 1e-12f); });
  }
  // The scale counts for the length of the image and along axis 0 only.
  const float scale = norm_ == 2 && (!along_axis_ || axis_ == 0) ? scale_ : 1;
  ForEachVector(Input().dims, Flagged(), [&](int64_t i, int64_t g, int64_t) {
    const float32x4_t x = vmulq_n_f32(vld1q_f32(Input().Data() + 4 * i), scale);
    vst1q_f32(Output().Data() + 4 * i, vdivq_f32(x, vld1q_f32(lengths + 4 * g)));
  });
  return kOk;
}

int SoftmaxKernel::Init(const uint32_t* words, uint32_t bytes) {
  return bytes >= 4 && (axis_ = words[0]) <= 3 && (!Input().IsPlain() || axis_ == 1) ? kOk : kInvalidData;
}

int SoftmaxKernel::Execute() {
  const auto [n, c, h, w] = Input().dims;
  float* const out = Output().Data();
  if (Input().IsPlain()) {
    SoftmaxRows(Input().Data(), n, c * h * w, out);
    return kOk;
  }
  const int64_t count = ScratchSize() / 8;
  float *most = Scratch(), *sums = most + count;
  Accumulate(
      Input().Data(), Input().dims, Flagged(), kLowest, most,
      [](float32x4_t a, float32x4_t x, int64_t) { return vmaxq_f32(x, a); },
      [](float a, float b) { return std::max(a, b); });
  ForEachVector(Input().dims, Flagged(), [&](int64_t i, int64_t g, int64_t lanes) {
    for (int64_t lane = 0; lane < lanes; ++lane)
      out[4 * i + lane] = std::exp(Input().Data()[4 * i + lane] - most[4 * g + lane]);
  });
  Sum(out, Input().dims, Flagged(), sums, AddValue);
  Update(sums, count, [](float x) { return 1 / x; });
  ForEachVector(Input().dims, Flagged(), [&](int64_t i, int64_t g, int64_t) {
    vst1q_f32(out + 4 * i, vmulq_f32(vld1q_f32(out + 4 * i), vld1q_f32(sums + 4 * g)));
  });
  return kOk;
}

void TopKSoftmax::Run(const RuntimeTensor& in, float*, const RuntimeTensor& out) const {
  struct Kept {
    float value;
    int64_t position;
  };
  const int64_t length = in.Elements() / in.dims[0], k = kept;
  std::vector<Kept> heap(k);  // the smallest first
  std::vector<float> values(k), shares(k);
  std::fill_n(out.Data(), out.Elements(), 0.f);
  for (int64_t row = 0; row < in.dims[0]; ++row) {
    const float* from = in.Data() + row * length;
    for (int64_t i = 0; i < k; ++i) heap[i] = {from[i], i};
    std::ranges::stable_sort(heap, {}, &Kept::value);
    for (int64_t i = k; i < length; ++i) {
      if (from[i] < heap[0].value) continue;  // of equal values the later one stays
      heap[0] = {from[i], i};
      for (int64_t parent = 0, child; (child = 2 * parent + 1) < k; parent = child) {
        if (child + 1 < k && heap[child].value > heap[child + 1].value) ++child;
        if (heap[parent].value <= heap[child].value) break;
        std::swap(heap[parent], heap[child]);
      }
    }
    std::ranges::transform(heap, values.begin(), &Kept::value);
    SoftmaxRows(values.data(), 1, k, shares.data());
    for (int64_t i = 0; i < k; ++i) out.Data()[row * length + heap[i].position] = shares[i];
  }
}

}  // namespace vrk
