// Winograd convolutions. B4F3 makes tiles of 4 x 4 outputs with a 3 x 3 filter, and so on; S2 has stride 2. The tuning
// words limit the input rows and columns of a block, and the input and output channels of a product.
#include <algorithm>
#include <limits>

#include "network/kernels/small_gemm.h"
#include "network/kernels/window.h"
#include "network/kernels/winograd/tile.h"
#include "network/kernels/winograd/weights.h"
#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {
namespace {

using namespace kernels::winograd;

// Rows and columns of tiles in a block by the limits of its input, and from there the tiles that it may have.
template <class F>
int64_t BlockTiles(const ConvShape& s) {
  const auto side = [](int64_t out, int64_t limit) {
    return std::min((out + F::m - 1) / F::m, std::max<int64_t>(1, (limit - F::r + F::step) / (F::m * F::step)));
  };
  return base::RoundUp<int64_t>(side(s.out_h, s.tuning[0]) * side(s.out_w, s.tuning[1]), 10);
}

// The tiles of an image run row by row. A block of them at a time goes through the input transform, one product for
// each position inside a tile, and the output transform.
template <class F>
class Winograd {
 public:
  static constexpr int64_t kPositions = F::n * F::n;
  static constexpr Sums kSums = F::n > 4 ? Sums::kPaired : Sums::kInOrder;  // pairs save nothing in the smallest tiles

  Winograd(const ConvShape& s, const ConvData& d, Border border, Activation activation)
      : s_(s),
        d_(d),
        beyond_(border == kMirroredBorder ? kernels::Beyond::kMirror : kernels::Beyond::kZero),
        lowest_(vdupq_n_f32(activation == kRelu ? 0 : -std::numeric_limits<float>::infinity())) {}

  int Run() {
    const int64_t block = BlockTiles<F>(s_), tiles = tile_cols_ * ((s_.out_h + F::m - 1) / F::m);
    products_ = inputs_ + kPositions * in_channels_ * block;
    for (int64_t image = 0; image < s_.n; ++image)
      for (first_ = 0; first_ < tiles; first_ += block) {
        count_ = std::min(block, tiles - first_);
        slots_ = base::RoundUp<int64_t>(count_, 10);
        TransformInputs(d_.in + image * in_channels_ * s_.Pixels());
        const float* weights = d_.weights;
        for (int64_t channel = 0; channel < out_channels_; channel += s_.tuning[3]) {
          const int64_t rows = std::min<int64_t>(s_.tuning[3], out_channels_ - channel);
          weights = Multiply(weights, rows);
          for (int64_t row = 0; row < rows; row += 4)
            TransformOutputs(rows, row, vld1q_f32(d_.bias + channel + row),
                             d_.out + (image * out_channels_ + channel + row) * s_.OutPixels());
        }
      }
    return kOk;
  }

 private:
  // The first output pixel of a tile of the block
  int64_t Row(int64_t tile) const { return (first_ + tile) / tile_cols_ * F::m; }
  int64_t Col(int64_t tile) const { return (first_ + tile) % tile_cols_ * F::m; }

  // For each product's channels and each position a matrix of channels by tiles, in panels of 10 tiles.
  void TransformInputs(const float* image) {
    float* out = inputs_;
    for (int64_t first = 0; first < in_channels_; first += s_.tuning[2]) {
      const int64_t channels = std::min<int64_t>(s_.tuning[2], in_channels_ - first), position = channels * slots_;
      for (int64_t tile = 0, run; tile < count_; tile += run) {  // tiles side by side in one panel
        run = std::min({10 - tile % 10, count_ - tile, tile_cols_ - (first_ + tile) % tile_cols_});
        for (int64_t channel = 0; channel < channels; channel += 4)
          TransformRun(image + (first + channel) * s_.Pixels(), Row(tile) * F::step - s_.pad_h,
                       Col(tile) * F::step - s_.pad_w, run,
                       out + tile / 10 * 10 * channels + channel * 10 + tile % 10 * 4, position);
      }
      out += kPositions * position;
    }
  }

  void TransformRun(const float* plane, int64_t y, int64_t x, int64_t tiles, float* out, int64_t position) {
    constexpr int64_t kTile = F::m * F::step, kOverlap = F::n - kTile;
    float copy[4 * F::n * (10 * kTile + kOverlap)];
    const float* window = plane + 4 * (y * s_.w + x);
    int64_t width = s_.w, left = x;  // of the plane, and where the window begins in it
    if (y < 0 || y + F::n > s_.h) {
      width = tiles * kTile + kOverlap, left = 0;
      (beyond_ == kernels::Beyond::kMirror
           ? kernels::CopyWindow<4, kernels::Beyond::kMirror>
           : kernels::CopyWindow<4, kernels::Beyond::kZero>)(plane, s_.h, s_.w, y, x, F::n, width, copy);
      window = copy;
    }
    TransformInput<F, kSums, 10>(
        tiles,
        [&](int j, float32x4_t(&column)[F::n]) CVFACE_UNROLLED {
          const int64_t from = kernels::SourceOf(beyond_, left + j, width);
          const float* at = window + 4 * (from - left);
          Unroll<F::n>([&](auto i)
                           CVFACE_UNROLLED { column[i] = from < 0 ? vdupq_n_f32(0) : vld1q_f32(at + i * 4 * width); });
        },
        [&](int tile, int i, int j, float32x4_t value)
            CVFACE_UNROLLED { vst1q_f32(out + 4 * tile + (i * F::n + j) * position, value); });
  }

  // The products of `rows` output channels; returns the weights of the next ones.
  const float* Multiply(const float* weights, int64_t rows) {
    const float* inputs = inputs_;
    for (int64_t first = 0; first < in_channels_; first += s_.tuning[2]) {
      const int64_t depth = std::min<int64_t>(s_.tuning[2], in_channels_ - first);
      const kernels::SmallGemm gemm = kernels::PickSmallGemm(rows, count_, first == 0);
      for (int64_t p = 0; p < kPositions; ++p, weights += rows * depth, inputs += depth * slots_)
        gemm.run(weights, inputs, products_ + p * rows * slots_, rows, gemm.columns, depth);
    }
    return weights;
  }

  // Four channels of the products to their output plane. Each position's products lie in bands of 8 rows (the last may
  // have 4), in a band in panels of 10 tiles, in a panel four rows after the other.
  void TransformOutputs(int64_t rows, int64_t row, float32x4_t bias, float* plane) {
    const int64_t band = row / 8 * 8, height = std::min<int64_t>(8, rows - band), stride = 4 * s_.out_w;
    const int64_t position = rows * slots_;
    const float32x4_t lowest = lowest_;
    const float* products = products_ + band * slots_ + (row - band) * 10;
    for (int64_t tile = 0; tile < count_; ++tile) {
      const float* in = products + tile / 10 * 10 * height + tile % 10 * 4;
      const int64_t height_left = s_.out_h - Row(tile), width_left = s_.out_w - Col(tile);
      const bool whole = height_left >= F::m && width_left >= F::m;
      float copy[4 * F::m * F::m];
      float* const out = plane + Row(tile) * stride + 4 * Col(tile);
      float* const to = whole ? out : copy;
      const int64_t to_stride = whole ? stride : 4 * F::m;
      TransformOutput<F, kSums, false>(
          [&](int j, float32x4_t(&column)[F::n]) CVFACE_UNROLLED {
            const float* at = in + j * position;
            Unroll<F::n>([&](auto i) CVFACE_UNROLLED { column[i] = vld1q_f32(at), at += F::n * position; });
          },
          bias,
          [&](int i, int j, float32x4_t value)
              CVFACE_UNROLLED { vst1q_f32(to + i * to_stride + 4 * j, vmaxq_f32(value, lowest)); });
      if (whole) continue;
      for (int64_t i = 0; i < std::min<int64_t>(F::m, height_left); ++i)
        std::copy_n(copy + i * to_stride, 4 * std::min<int64_t>(F::m, width_left), out + i * stride);
    }
  }

  const ConvShape& s_;
  const ConvData& d_;
  const kernels::Beyond beyond_;
  const float32x4_t lowest_;  // of an output value
  const int64_t in_channels_ = base::RoundUp(s_.c, 4), out_channels_ = base::RoundUp(s_.outputs, 4);
  const int64_t tile_cols_ = (s_.out_w + F::m - 1) / F::m;
  float *const inputs_ = d_.scratch, *products_ = nullptr;
  int64_t first_ = 0, count_ = 0, slots_ = 0;  // the block's tiles, and their number in whole panels
};

template <class F, Activation kActivation = kNoActivation, Border kBorder = kZeroBorder>
int Run(const ConvShape& s, const ConvData& d) {
  return Winograd<F>(s, d, kBorder, kActivation).Run();
}

template <class F>
bool Fits(const ConvShape& s) {
  return s.kernel_h == F::r && s.kernel_w == F::r && s.stride_h == F::step && s.stride_w == F::step && s.group == 1 &&
         std::min(s.tuning[0], s.tuning[1]) >= F::n && s.tuning[2] % 4 == 0 && s.tuning[3] % 4 == 0;
}

template <class F>
uint64_t WeightSize(const ConvShape& s) {
  return 4ull * F::n * F::n * base::RoundUp(s.c, 4) * base::RoundUp(s.outputs, 4);
}

template <class F>
void TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  PackAll<F>(raw, s.c, s.tuning[2], s.outputs, s.tuning[3], packed);
}

// There is also place for a block of the input and for spare tiles, which nothing uses: `kSpare` of four floats and
// `kSpareInputs` times ten of all inputs.
template <class F, int kSpare, int kSpareInputs>
uint64_t ScratchSize(const ConvShape& s) {
  const uint64_t inputs = base::RoundUp(s.c, 4), outputs = base::RoundUp(s.outputs, 4), halo = F::r - F::step;
  const uint64_t rows = std::min(base::RoundUp(s.out_h, F::m), s.tuning[0]);
  const uint64_t cols = std::min(base::RoundUp(s.out_w, F::m), s.tuning[1]);
  const uint64_t tiles = base::RoundUp<uint64_t>(rows * cols / (F::m * F::m), 10);
  return 4 * (inputs * (F::step * rows + halo) * (F::step * cols + halo) +
              F::n * F::n * (tiles * (inputs + outputs) + 4 * kSpare + 10 * inputs * kSpareInputs));
}

constexpr auto WinogradB2F3WeightSize = WeightSize<F2x3>, WinogradB2F3ScratchSize = ScratchSize<F2x3, 0, 0>;
constexpr auto WinogradB2F3TransformWeights = TransformWeights<F2x3>;
constexpr auto WinogradB2F3Run = Run<F2x3>, WinogradB2F3RunRelu = Run<F2x3, kRelu>,
               WinogradB2F3RunReflect = Run<F2x3, kNoActivation, kMirroredBorder>,
               WinogradB2F3RunReflectRelu = Run<F2x3, kRelu, kMirroredBorder>;

constexpr auto WinogradB2F5WeightSize = WeightSize<B2F5>, WinogradB2F5ScratchSize = ScratchSize<B2F5, 1, 0>;
constexpr auto WinogradB2F5TransformWeights = TransformWeights<B2F5>;
constexpr auto WinogradB2F5Run = Run<B2F5>, WinogradB2F5RunRelu = Run<B2F5, kRelu>;

constexpr auto WinogradB2F5S2WeightSize = WeightSize<B2F5S2>, WinogradB2F5S2ScratchSize = ScratchSize<B2F5S2, 2, 0>;
constexpr auto WinogradB2F5S2TransformWeights = TransformWeights<B2F5S2>;
constexpr auto WinogradB2F5S2Run = Run<B2F5S2>, WinogradB2F5S2RunRelu = Run<B2F5S2, kRelu>;

constexpr auto WinogradB3F2WeightSize = WeightSize<B3F2>, WinogradB3F2ScratchSize = ScratchSize<B3F2, 0, 1>;
constexpr auto WinogradB3F2TransformWeights = TransformWeights<B3F2>;
constexpr auto WinogradB3F2Run = Run<B3F2>, WinogradB3F2RunRelu = Run<B3F2, kRelu>;

constexpr auto WinogradB4F3WeightSize = WeightSize<F4x3>, WinogradB4F3ScratchSize = ScratchSize<F4x3, 1, 1>;
constexpr auto WinogradB4F3TransformWeights = TransformWeights<F4x3>;
constexpr auto WinogradB4F3Run = Run<F4x3>, WinogradB4F3RunRelu = Run<F4x3, kRelu>,
               WinogradB4F3RunReflect = Run<F4x3, kNoActivation, kMirroredBorder>,
               WinogradB4F3RunReflectRelu = Run<F4x3, kRelu, kMirroredBorder>;

constexpr auto WinogradB4F5WeightSize = WeightSize<B4F5>, WinogradB4F5ScratchSize = ScratchSize<B4F5, 1, 0>;
constexpr auto WinogradB4F5TransformWeights = TransformWeights<B4F5>;
constexpr auto WinogradB4F5Run = Run<B4F5>, WinogradB4F5RunRelu = Run<B4F5, kRelu>;

constexpr auto WinogradB6F3WeightSize = WeightSize<F6x3>, WinogradB6F3ScratchSize = ScratchSize<F6x3, 1, 1>;
constexpr auto WinogradB6F3TransformWeights = TransformWeights<F6x3>;
constexpr auto WinogradB6F3Run = Run<F6x3>, WinogradB6F3RunRelu = Run<F6x3, kRelu>,
               WinogradB6F3RunReflect = Run<F6x3, kNoActivation, kMirroredBorder>,
               WinogradB6F3RunReflectRelu = Run<F6x3, kRelu, kMirroredBorder>;

constexpr auto WinogradB7F3WeightSize = WeightSize<B7F3>, WinogradB7F3ScratchSize = ScratchSize<B7F3, 1, 1>;
constexpr auto WinogradB7F3TransformWeights = TransformWeights<B7F3>;
constexpr auto WinogradB7F3Run = Run<B7F3>, WinogradB7F3RunRelu = Run<B7F3, kRelu>,
               WinogradB7F3RunReflect = Run<B7F3, kNoActivation, kMirroredBorder>,
               WinogradB7F3RunReflectRelu = Run<B7F3, kRelu, kMirroredBorder>;

}  // namespace

using enum Place;
using enum Dilation;
using enum BorderWord;

// Tuning words, place, alignment, dilation; fits, weight bytes, pack, scratch bytes; border word, runs.
// clang-format off
constexpr ConvMember
    kConvWinogradB2F3 = {4, kArena, 128, kNone,
                  Fits<F2x3>, WinogradB2F3WeightSize, WinogradB2F3TransformWeights, WinogradB2F3ScratchSize,
                  kRead, {{WinogradB2F3Run, WinogradB2F3RunRelu}, {WinogradB2F3RunReflect, WinogradB2F3RunReflectRelu}}},
    kConvWinogradB2F5 = {4, kHeap, 128, kNone,
                  Fits<B2F5>, WinogradB2F5WeightSize, WinogradB2F5TransformWeights, WinogradB2F5ScratchSize,
                  kUnread, {{WinogradB2F5Run, WinogradB2F5RunRelu}}},
    kConvWinogradB2F5S2 = {4, kHeap, 128, kNone,
                  Fits<B2F5S2>, WinogradB2F5S2WeightSize, WinogradB2F5S2TransformWeights, WinogradB2F5S2ScratchSize,
                  kUnread, {{WinogradB2F5S2Run, WinogradB2F5S2RunRelu}}},
    kConvWinogradB3F2 = {4, kArena, 128, kNone,
                  Fits<B3F2>, WinogradB3F2WeightSize, WinogradB3F2TransformWeights, WinogradB3F2ScratchSize,
                  kRead, {{WinogradB3F2Run, WinogradB3F2RunRelu}}},
    kConvWinogradB4F3 = {4, kArena, 128, kNone,
                  Fits<F4x3>, WinogradB4F3WeightSize, WinogradB4F3TransformWeights, WinogradB4F3ScratchSize,
                  kRead, {{WinogradB4F3Run, WinogradB4F3RunRelu}, {WinogradB4F3RunReflect, WinogradB4F3RunReflectRelu}}},
    kConvWinogradB4F5 = {4, kHeap, 128, kNone,
                  Fits<B4F5>, WinogradB4F5WeightSize, WinogradB4F5TransformWeights, WinogradB4F5ScratchSize,
                  kUnread, {{WinogradB4F5Run, WinogradB4F5RunRelu}}},
    kConvWinogradB6F3 = {4, kArena, 128, kNone,
                  Fits<F6x3>, WinogradB6F3WeightSize, WinogradB6F3TransformWeights, WinogradB6F3ScratchSize,
                  kRead, {{WinogradB6F3Run, WinogradB6F3RunRelu}, {WinogradB6F3RunReflect, WinogradB6F3RunReflectRelu}}},
    kConvWinogradB7F3 = {4, kArena, 128, kNone,
                  Fits<B7F3>, WinogradB7F3WeightSize, WinogradB7F3TransformWeights, WinogradB7F3ScratchSize,
                  kRead, {{WinogradB7F3Run, WinogradB7F3RunRelu}, {WinogradB7F3RunReflect, WinogradB7F3RunReflectRelu}}};
// clang-format on

}  // namespace vrk
