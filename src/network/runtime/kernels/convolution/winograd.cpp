// Winograd convolutions. B4F3 makes tiles of 4 x 4 outputs with a 3 x 3 filter, and so on; S2 has stride 2.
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
  return base::RoundUp<int64_t>(side(s.out_h, s.Limits().rows) * side(s.out_w, s.Limits().cols), 10);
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
        for (int64_t channel = 0; channel < out_channels_; channel += s_.Limits().outputs) {
          const int64_t rows = std::min<int64_t>(s_.Limits().outputs, out_channels_ - channel);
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
    for (int64_t first = 0; first < in_channels_; first += s_.Limits().inputs) {
      const int64_t channels = std::min<int64_t>(s_.Limits().inputs, in_channels_ - first),
                    position = channels * slots_;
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
      using kernels::Beyond, kernels::CopyWindow;
      const auto copy_window =
          beyond_ == Beyond::kMirror ? CopyWindow<4, Beyond::kMirror> : CopyWindow<4, Beyond::kZero>;
      width = tiles * kTile + kOverlap;
      left = 0;
      copy_window(plane, s_.h, s_.w, y, x, F::n, width, copy);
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
    for (int64_t first = 0; first < in_channels_; first += s_.Limits().inputs) {
      const int64_t depth = std::min<int64_t>(s_.Limits().inputs, in_channels_ - first);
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
            Unroll<F::n>([&](auto i) CVFACE_UNROLLED {
              column[i] = vld1q_f32(at);
              at += F::n * position;
            });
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
         std::min(s.Limits().rows, s.Limits().cols) >= F::n && s.Limits().inputs % 4 == 0 &&
         s.Limits().outputs % 4 == 0;
}

template <class F>
uint64_t WeightSize(const ConvShape& s) {
  return 4ull * F::n * F::n * base::RoundUp(s.c, 4) * base::RoundUp(s.outputs, 4);
}

template <class F>
void TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  PackAll<F>(raw, s.c, s.Limits().inputs, s.outputs, s.Limits().outputs, packed);
}

// Scratch also has place for a block of the input and for spare tiles, which nothing uses.
struct Traits {
  Place place = Place::kArena;
  BorderWord border_word = BorderWord::kUnread;
  bool mirrors = false;
  int spare_vectors = 0;  // for each position of a tile
  int spare_panels = 0;   // of ten tiles of all inputs
};

template <class F, Traits kTraits>
uint64_t ScratchSize(const ConvShape& s) {
  const uint64_t inputs = base::RoundUp(s.c, 4), outputs = base::RoundUp(s.outputs, 4), halo = F::r - F::step;
  const uint64_t rows = std::min(base::RoundUp(s.out_h, F::m), s.Limits().rows);
  const uint64_t cols = std::min(base::RoundUp(s.out_w, F::m), s.Limits().cols);
  const uint64_t tiles = base::RoundUp<uint64_t>(rows * cols / (F::m * F::m), 10);
  return 4 *
         (inputs * (F::step * rows + halo) * (F::step * cols + halo) +
          F::n * F::n * (tiles * (inputs + outputs) + 4 * kTraits.spare_vectors + 10 * inputs * kTraits.spare_panels));
}

template <class F, Traits kTraits>
constexpr ConvMember Member() {
  ConvMember member{.tuning_words = 4,
                    .place = kTraits.place,
                    .fits = Fits<F>,
                    .weight_bytes = WeightSize<F>,
                    .pack = TransformWeights<F>,
                    .scratch_bytes = ScratchSize<F, kTraits>,
                    .border_word = kTraits.border_word,
                    .run = {{Run<F>, Run<F, kRelu>}}};
  if constexpr (kTraits.mirrors) {
    member.run[kMirroredBorder][kNoActivation] = Run<F, kNoActivation, kMirroredBorder>;
    member.run[kMirroredBorder][kRelu] = Run<F, kRelu, kMirroredBorder>;
  }
  return member;
}

constexpr Traits kSmall3x3{.border_word = BorderWord::kRead, .mirrors = true};
constexpr Traits kLarge3x3{.border_word = BorderWord::kRead, .mirrors = true, .spare_vectors = 1, .spare_panels = 1};
constexpr Traits k2x2{.border_word = BorderWord::kRead, .spare_panels = 1};
constexpr Traits k5x5{.place = Place::kHeap, .spare_vectors = 1};
constexpr Traits kStrided5x5{.place = Place::kHeap, .spare_vectors = 2};

}  // namespace

constexpr ConvMember kConvWinogradB2F3 = Member<F2x3, kSmall3x3>();
constexpr ConvMember kConvWinogradB2F5 = Member<B2F5, k5x5>();
constexpr ConvMember kConvWinogradB2F5S2 = Member<B2F5S2, kStrided5x5>();
constexpr ConvMember kConvWinogradB3F2 = Member<B3F2, k2x2>();
constexpr ConvMember kConvWinogradB4F3 = Member<F4x3, kLarge3x3>();
constexpr ConvMember kConvWinogradB4F5 = Member<B4F5, k5x5>();
constexpr ConvMember kConvWinogradB6F3 = Member<F6x3, kLarge3x3>();
constexpr ConvMember kConvWinogradB7F3 = Member<B7F3, kLarge3x3>();

}  // namespace vrk
