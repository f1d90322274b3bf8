// Resizes images of interleaved channels.
//
// The two-tap resize blends two neighbouring source positions along each axis. Where they lie and in which parts is the
// matter of a rule: Linear, LinearShrink or AreaEnlarge. The area shrink averages what an output pixel covers.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>
#include <vector>

#include "image/imgcore/image.h"
#include "image/imgcore/neon.h"
#include "image/imgcore/store.h"

namespace imgcore {

// The source position `at` counts 1 - f, the one after it f.
struct Tap {
  int at;
  float f;
};

inline Tap TapAt(double position) {
  const float rounded = static_cast<float>(position), whole = std::floor(rounded);
  return {static_cast<int>(whole), rounded - whole};
}

// The weights of both positions: floats, or for bytes integers of which 2048 make a whole.
template <class T>
struct TapWeights;
template <>
struct TapWeights<float> {
  float first, second;
};
template <>
struct TapWeights<uint8_t> {
  int16_t first, second;
};

// Pixel centres keep their place. `in` and `out` are the sizes of an axis, `i` is an output position.
struct Linear {
  static Tap At(int in, int out, int i) {
    const float scale = 1 / (static_cast<float>(out) / static_cast<float>(in));
    return TapAt(std::fma(i + 0.5, scale, -0.5));
  }
  static void Weigh(float f, TapWeights<float>* weights) { *weights = {1 - f, f}; }
  // Each rounded by itself, halves to even: now and then the sum is not 2048.
  static void Weigh(float f, TapWeights<uint8_t>* weights) {
    *weights = {static_cast<int16_t>(std::rint((1 - f) * 2048)), static_cast<int16_t>(std::rint(f * 2048))};
  }
};

// Linear for images that grow nowhere, with exact scales and weights that make a whole.
struct LinearShrink {
  static Tap At(int in, int out, int i) {
    const Tap tap = TapAt(std::fma(i + 0.5, static_cast<double>(in) / out, -0.5));
    return tap.at < in - 1 ? tap : Tap{in - 2, 1};
  }
  static void Weigh(float f, TapWeights<uint8_t>* weights) {
    const auto second = static_cast<int16_t>(std::fma(f, 2048.f, 0.5f));
    *weights = {static_cast<int16_t>(2048 - second), second};
  }
};

// An output pixel inside one source pixel copies it; one across a border blends both sides.
template <class Real>
struct AreaEnlarge : Linear {
  static Tap At(int in, int out, int i) {
    const Real ratio = static_cast<Real>(out) / static_cast<Real>(in);
    const int at = static_cast<int>(std::floor(i * (1 / ratio)));
    const float beyond = static_cast<float>(std::fma(-static_cast<Real>(at + 1), ratio, static_cast<Real>(i + 1)));
    return {at, beyond > 0 ? beyond - std::floor(beyond) : 0};
  }
};

// The source positions of all values of an output row, and their weights. From `single` on only the first position, the
// last pixel of the source row, counts.
template <class T>
struct Columns {
  std::vector<int32_t> at;
  std::vector<TapWeights<T>> weights;
  size_t single;

  template <class Rule>
  Columns(Rule, int in, int out, int channels) : at(size_t(out) * channels), weights(at.size()), single(at.size()) {
    size_t value = 0;
    for (int i = 0; i < out; ++i) {
      Tap tap = Rule::At(in, out, i);
      if (tap.at < 0) tap = {0, 0};
      if (tap.at >= in - 1) {
        single = std::min(single, value);
        tap = {in - 1, 0};
      }
      for (int c = 0; c < channels; ++c, ++value) {
        at[value] = tap.at * channels + c;
        Rule::Weigh(tap.f, &weights[value]);
      }
    }
  }
};

// Blends within source rows, then between two of the rows that come out.
template <class T>
class TwoTap;

template <>
class TwoTap<float> {
 public:
  using Value = float;
  TwoTap(Columns<float> columns, size_t, int channels) : columns_(std::move(columns)), channels_(channels) {}

  size_t Size() const { return columns_.at.size(); }

  void AlongRow(const float* row, float* out) const {
    const auto& [at, weights, single] = columns_;
    for (size_t i = 0; i < single; ++i)
      out[i] = std::fma(row[at[i]], weights[i].first, row[at[i] + channels_] * weights[i].second);
    for (size_t i = single; i < at.size(); ++i) out[i] = row[at[i]];
  }
  template <int kRows>
  void AlongRows(std::array<const float*, kRows> rows, std::array<float*, kRows> out) const {
    for (int row = 0; row < kRows; ++row) AlongRow(rows[row], out[row]);
  }

  void Between(const float* upper, const float* lower, TapWeights<float> weights, float* out) const {
    for (size_t i = 0; i < Size(); ++i) out[i] = std::fma(upper[i], weights.first, lower[i] * weights.second);
  }

 private:
  Columns<float> columns_;
  int channels_;
};

// Blended bytes times 128. Their weights and the way they are cut decide the last bit of the result.
template <>
class TwoTap<uint8_t> {
 public:
  using Value = int16_t;
  TwoTap(Columns<uint8_t> columns, size_t row_size, int channels) : columns_(std::move(columns)), channels_(channels) {
    for (int registers : {1, 2, 4})
      if (MakeBlocks(row_size, 16 * registers)) {
        registers_ = registers;
        return;
      }
  }

  // Whole blocks.
  size_t Size() const { return (columns_.at.size() + 15) / 16 * 16; }

  void AlongRow(const uint8_t* row, int16_t* out) const { AlongRows<1>({row}, {out}); }

  template <int kRows>
  void AlongRows(std::array<const uint8_t*, kRows> rows, std::array<int16_t*, kRows> out) const {
    if (registers_ == 0)
      for (int row = 0; row < kRows; ++row) OneByOne(rows[row], out[row]);
    WithRegisters([&]<int kRegisters>() { LookUp<kRegisters>(rows, out); });
  }

  // (upper * first >> 16) + (lower * second >> 16), rounded by the last two bits.
  void Between(const int16_t* upper, const int16_t* lower, TapWeights<uint8_t> weights, uint8_t* out) const {
    const auto blend = [=](size_t i) {
      const int16x8_t sum = vshrq_n_s16(vqdmulhq_n_s16(Load<int16x8_t>(upper + i), weights.first), 1);
      return vqrshrun_n_s16(vsraq_n_s16(sum, vqdmulhq_n_s16(Load<int16x8_t>(lower + i), weights.second), 1), 2);
    };
    const size_t size = columns_.at.size();
    for (size_t i = 0; i < size; i += 16) Put(blend(i), blend(i + 8), size - i, out + i);
  }

  // Reductions by an even factor are the rounded means of four pixels, and need no more than that.
  bool IsMean(TapWeights<uint8_t> weights) const {
    return registers_ > 0 && halves_ && weights.first == 1024 && weights.second == 1024;
  }
  void Mean(const uint8_t* upper, const uint8_t* lower, uint8_t* out) const {
    WithRegisters([&]<int kRegisters>() {
      const auto blend = [=](const Block& block) {
        const uint8x16_t places = Load<uint8x16_t>(block.places);
        const uint8x16_t a = Pick<kRegisters>(upper + block.start, places);
        const uint8x16_t b = Pick<kRegisters>(lower + block.start, places);
        return vrshrn_n_u16(vaddl_u8(vget_low_u8(a), vget_low_u8(b)) + vaddl_high_u8(a, b), 2);
      };
      const Block* block = blocks_.data();
      const size_t size = columns_.at.size();
      for (size_t i = 0; i < size; i += 16, block += 2) Put(blend(block[0]), blend(block[1]), size - i, out + i);
    });
  }

 private:
  // Eight values whose sources lie in one stretch of the row: where it starts, the places of the first and then the
  // second positions in it, and the second weights times -16.
  struct Block {
    uint8_t places[16];
    int16_t weights[8];
    int32_t start;
  };

  template <class Run>
  void WithRegisters(Run run) const {
    if (registers_ == 1) run.template operator()<1>();
    if (registers_ == 2) run.template operator()<2>();
    if (registers_ == 4) run.template operator()<4>();
  }

  // Writes the first `left` of sixteen values.
  static void Put(uint8x8_t first, uint8x8_t second, size_t left, uint8_t* out) {
    const uint8x16_t bytes = vcombine_u8(first, second);
    if (left >= 16) return Store(out, bytes);
    uint8_t rest[16];
    Store(rest, bytes);
    std::memcpy(out, rest, left);
  }

  // False when the row is shorter than a stretch, when a block needs a longer one, or when a pair of weights does not
  // make a whole.
  bool MakeBlocks(size_t row_size, size_t stretch) {
    if (row_size < stretch) return false;
    const auto& [at, weights, single] = columns_;
    blocks_.assign(Size() / 8, {});
    halves_ = true;
    for (size_t i = 0; i < at.size(); ++i) {
      Block& block = blocks_[i / 8];
      if (i % 8 == 0) {  // with the whole first pixel: the next one may come from the same source
        block.start = std::min(at[i] - static_cast<int>(i % channels_), static_cast<int>(row_size - stretch));
      }
      const int first = at[i] - block.start, second = first + (i < single ? channels_ : 0);
      if (second >= static_cast<int>(stretch) || weights[i].first + weights[i].second != 2048) return false;
      block.places[i % 8] = static_cast<uint8_t>(first);
      block.places[i % 8 + 8] = static_cast<uint8_t>(second);
      block.weights[i % 8] = static_cast<int16_t>(weights[i].second * -16);
      halves_ &= weights[i].second == 1024;
    }
    return true;
  }

  void OneByOne(const uint8_t* row, int16_t* out) const {
    const auto& [at, weights, single] = columns_;
    for (size_t i = 0; i < single; ++i)
      out[i] = static_cast<int16_t>((row[at[i]] * weights[i].first + row[at[i] + channels_] * weights[i].second) >> 4);
    for (size_t i = single; i < at.size(); ++i) out[i] = static_cast<int16_t>(row[at[i]] << 7);
  }

  // The bytes at the places of a stretch of kRegisters vectors.
  template <int kRegisters>
  static uint8x16_t Pick(const uint8_t* from, uint8x16_t places) {
    const auto part = [from](int i) { return Load<uint8x16_t>(from + 16 * i); };
    if constexpr (kRegisters == 1) return vqtbl1q_u8(part(0), places);
    if constexpr (kRegisters == 2) return vqtbl2q_u8({part(0), part(1)}, places);
    if constexpr (kRegisters == 4) return vqtbl4q_u8({part(0), part(1), part(2), part(3)}, places);
  }

  // value = 128 * first + 128 * (second - first) * second weight / 2048, for the two bytes that a block picks. Each
  // step runs over two blocks of all rows, so that none waits for itself.
  template <int kRegisters, size_t kRows>
  void LookUp(std::array<const uint8_t*, kRows> rows, std::array<int16_t*, kRows> out) const {
    constexpr int kCount = 2 * kRows;  // k stands for block k % 2 in row k / 2
    const Block* const end = blocks_.data() + blocks_.size();
    ptrdiff_t at = 0;
    for (const Block* block = blocks_.data(); block < end; block += 2, at += 16) {
      const uint8x16_t places[2] = {Load<uint8x16_t>(block[0].places), Load<uint8x16_t>(block[1].places)};
      const int16x8_t weights[2] = {Load<int16x8_t>(block[0].weights), Load<int16x8_t>(block[1].weights)};
      uint8x16_t bytes[kCount];
      int16x8_t first[kCount], change[kCount];
      for (int k = 0; k < kCount; ++k) bytes[k] = Pick<kRegisters>(rows[k / 2] + block[k % 2].start, places[k % 2]);
      for (int k = 0; k < kCount; ++k) first[k] = vreinterpretq_s16_u16(vshll_n_u8(vget_low_u8(bytes[k]), 7));
      for (int k = 0; k < kCount; ++k) change[k] = first[k] - vreinterpretq_s16_u16(vshll_high_n_u8(bytes[k], 7));
      for (int k = 0; k < kCount; ++k) change[k] = vqdmulhq_s16(change[k], weights[k % 2]);
      for (int k = 0; k < kCount; ++k) Store(out[k / 2] + at + 8 * (k % 2), first[k] + change[k]);
    }
  }

  Columns<uint8_t> columns_;
  int channels_;
  int registers_ = 0;  // that a stretch fills; without one, values go one by one
  bool halves_ = false;
  std::vector<Block> blocks_;
};

template <class Rule, class T>
void ResizeTwoTap(Image<const T> in, Image<T> out, int channels) {
  if (in.Empty() || out.Empty()) return;
  const TwoTap<T> blend(Columns<T>(Rule(), in.width, out.width, channels), size_t(in.width) * channels, channels);
  std::vector<typename TwoTap<T>::Value> upper(blend.Size()), lower(blend.Size());
  int upper_row = -1, lower_row = -1;
  for (int y = 0; y < out.height; ++y) {
    const Tap tap = Rule::At(in.height, out.height, y);
    const int first = std::clamp(tap.at, 0, in.height - 1), second = std::clamp(tap.at + 1, 0, in.height - 1);
    TapWeights<T> weights;
    Rule::Weigh(tap.f, &weights);
    if constexpr (std::is_same_v<T, uint8_t>) {
      if (blend.IsMean(weights)) {
        blend.Mean(in.Row(first), in.Row(second), out.Row(y));
        continue;
      }
    }
    if (lower_row == first) {  // so each source row is blended about once
      std::swap(upper, lower);
      std::swap(upper_row, lower_row);
    }
    if (upper_row != first && lower_row != second) {
      blend.template AlongRows<2>({in.Row(first), in.Row(second)}, {upper.data(), lower.data()});
    } else if (upper_row != first) {
      blend.AlongRow(in.Row(first), upper.data());
    } else if (lower_row != second) {
      blend.AlongRow(in.Row(second), lower.data());
    }
    upper_row = first;
    lower_row = second;
    blend.Between(upper.data(), lower.data(), weights, out.Row(y));
  }
}

// Copies the pixel at the output position times the scale, cut to a whole number.
template <int C, class T, class Real>
void ResizeNearest(Image<const T> in, Image<T> out, Real scale_x, Real scale_y) {
  if (in.Empty() || out.Empty()) return;
  const auto source = [](int i, Real scale, int size) { return std::min(static_cast<int>(i * scale), size - 1); };
  std::vector<ptrdiff_t> at(out.width);
  for (int x = 0; x < out.width; ++x) at[x] = ptrdiff_t{C} * source(x, scale_x, in.width);
  for (int y = 0; y < out.height; ++y) {
    const T* from = in.Row(source(y, scale_y, in.height));
    T* to = out.Row(y);
    for (const ptrdiff_t place : at)
      for (int c = 0; c < C; ++c) *to++ = from[place + c];
  }
}

template <int C, class T>
void ResizeNearest(Image<const T> in, Image<T> out) {
  ResizeNearest<C>(in, out, 1 / (static_cast<double>(out.width) / in.width),
                   1 / (static_cast<double>(out.height) / in.height));
}

// The part of an output pixel that a source pixel fills.
struct Cover {
  int out, in;
  float part;
};

// Ascending output positions. Slivers of a thousandth of a pixel are dropped. Positions are rounded to Real before they
// are cut to whole pixels.
template <class Real>
std::vector<Cover> Covers(int in, int out, double scale) {
  constexpr double kSliver = 0.001;
  std::vector<Cover> covers;
  for (int i = 0; i < out; ++i) {
    const double start = i * scale, end = start + scale, width = std::min(scale, in - start);
    const int last = std::min(static_cast<int>(std::floor(static_cast<Real>(end))), in - 1);
    const int first = std::min(static_cast<int>(std::ceil(static_cast<Real>(start))), last);
    const auto add = [&](int at, double size) { covers.push_back({i, at, static_cast<float>(size / width)}); };
    if (first - start > kSliver) add(first - 1, first - start);
    for (int at = first; at < last; ++at) add(at, 1);
    if (end - last > kSliver) add(last, std::min({end - last, 1.0, width}));
  }
  return covers;
}

template <class Real, class T, class Store>
void ShrinkByCover(Image<const T> in, Image<T> out, int channels, double scale_x, double scale_y, Store store) {
  const std::vector<Cover> columns = Covers<Real>(in.width, out.width, scale_x);
  const std::vector<Cover> rows = Covers<Real>(in.height, out.height, scale_y);
  std::vector<float> line(size_t(out.width) * channels), sum(line.size());
  for (auto row = rows.begin(); row != rows.end();) {
    const int y = row->out;
    std::fill(sum.begin(), sum.end(), 0.f);
    for (; row != rows.end() && row->out == y; ++row) {
      const T* from = in.Row(row->in);
      std::fill(line.begin(), line.end(), 0.f);
      for (const Cover& column : columns)
        for (int c = 0; c < channels; ++c) {
          float& value = line[ptrdiff_t{column.out} * channels + c];
          value = std::fma(column.part, static_cast<float>(from[ptrdiff_t{column.in} * channels + c]), value);
        }
      for (size_t i = 0; i < sum.size(); ++i) sum[i] = std::fma(row->part, line[i], sum[i]);
    }
    std::transform(sum.begin(), sum.end(), out.Row(y), store);
  }
}

// The means of 2 x 2 pixels, for whole groups of eight of the `count` output pixels. Answers how many are done.
template <int C, class Store>
int HalveRows(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int count) {
  constexpr bool kRounds = std::is_same_v<Store, Rounded>;
  static_assert(kRounds || std::is_same_v<Store, Cut<>>);
  int x = 0;
  for (; x + 8 <= count; x += 8, upper += 16 * C, lower += 16 * C, out += 8 * C) {
    const auto above = LoadChannels<C>(upper), below = LoadChannels<C>(lower);
    uint8x8_t means[C];
    for (int c = 0; c < C; ++c) {
      const uint16x8_t sums = vpadalq_u8(vpaddlq_u8(above.val[c]), below.val[c]);
      means[c] = kRounds ? vrshrn_n_u16(sums, 2) : vshrn_n_u16(sums, 2);
    }
    StoreChannels<C>(out, means);
  }
  return x;
}

// Averages blocks of whole pixels. Blocks cut by the right and lower border average what is left of them.
template <class T, class Store>
void ShrinkByBlocks(Image<const T> in, Image<T> out, int channels, int block_width, int block_height, Store store) {
  using Sum = std::conditional_t<std::is_same_v<T, float>, float, int64_t>;
  const float share = 1 / static_cast<float>(block_width * block_height);
  for (int y = 0; y < out.height; ++y) {
    const int top = std::min(y * block_height, in.height), bottom = std::min(top + block_height, in.height);
    int x = 0;
    if constexpr (std::is_same_v<T, uint8_t>) {
      constexpr std::array kHalve = {HalveRows<1, Store>, HalveRows<2, Store>, HalveRows<3, Store>,
                                     HalveRows<4, Store>};
      if (block_width == 2 && block_height == 2 && bottom - top == 2 && channels >= 1 && channels <= 4)
        x = kHalve[channels - 1](in.Row(top), in.Row(top + 1), out.Row(y), std::min(out.width, in.width / 2));
    }
    for (T* to = out.Row(y) + ptrdiff_t{x} * channels; x < out.width; ++x) {
      const int left = std::min(x * block_width, in.width), right = std::min(left + block_width, in.width);
      const int pixels = (right - left) * (bottom - top);
      for (int c = 0; c < channels; ++c) {
        Sum sum = 0;
        for (int row = top; row < bottom; ++row)
          for (int column = left; column < right; ++column) sum += in.Row(row)[ptrdiff_t{column} * channels + c];
        const bool whole = pixels == block_width * block_height;
        const float average = whole ? static_cast<float>(sum) * share : static_cast<float>(sum) / std::max(pixels, 1);
        *to++ = store(average);
      }
    }
  }
}

// For images that grow nowhere.
template <class T, class Store>
void ShrinkByArea(Image<const T> in, Image<T> out, int channels, Store store) {
  if (in.Empty() || out.Empty()) return;
  if (in.width % out.width == 0 && in.height % out.height == 0)
    return ShrinkByBlocks(in, out, channels, in.width / out.width, in.height / out.height, store);
  ShrinkByCover<double>(in, out, channels, static_cast<double>(in.width) / out.width,
                        static_cast<double>(in.height) / out.height, store);
}

template <class T, class Store>
void ResizeArea(Image<const T> in, Image<T> out, int channels, Store store) {
  if (in.height >= out.height && in.width >= out.width) return ShrinkByArea(in, out, channels, store);
  ResizeTwoTap<AreaEnlarge<double>>(in, out, channels);
}

}  // namespace imgcore
