/*
 * Computes 2D convolutions by the Winograd method for several tile and filter sizes, each given by
 * a traits type F. Run cuts every image into blocks of tiles. Inputs transforms the tiles of a
 * block into scratch memory, Outputs multiplies them with the packed weights, and Output turns the
 * products back into pixels and adds the bias. The weights have to be packed beforehand by the
 * TransformWeights function of the same F and the same tuning words, because Run walks through
 * them in that order without any check. The functions at the end bind each public name to one F.
 */
#include "runtime/kernels/winograd.h"

#include <algorithm>

#include "kernels/small_gemm.h"
#include "kernels/winograd/tile.h"
#include "kernels/winograd/weights.h"
#include "runtime/kernels/window.h"

namespace vrk {
namespace {

using namespace kernels::winograd;

// The convolution of one image, block by block: the tiles of a block go through the input transform, one product for
// each position inside a tile, and the output transform.
template <class F>
class Winograd {
 public:
  // Every tile yields this many values per channel, and each of them gets a matrix product of its
  // own: a tile of 6 x 6 leads to 36 products.
  static constexpr int64_t kPositions = F::n * F::n;

  // Keeps a reference to the shape, which must outlive the object. Tile counts are rounded up so
  // that the last tile may hang over the edge: 10 output rows in tiles of 4 give (10 + 3) / 4 = 3
  // tiles, of which the last has only 2 rows to deliver.
  explicit Winograd(const ConvShape& s)
      : s_(s),
        inputs_(base::RoundUp(s.c, 4)),
        outputs_(base::RoundUp(s.outputs, 4)),
        tile_rows_((s.out_h + F::m - 1) / F::m),
        tile_cols_((s.out_w + F::m - 1) / F::m) {}

  // The two switches are template parameters, so the choice of border and activation costs nothing
  // inside the loops.
  template <bool kMirror, bool kRelu>
  int Run(const ConvData& d) {
    // Tiles that fit into the limits of the input rows and columns
    const auto fit = [](int64_t tiles, int64_t limit) {
      // Neighbouring tiles share r - step input rows, so k tiles read k * m * step + r - step of
      // them. With a limit of 32, m = 4, r = 3 and step 1 this gives 30 / 4 = 7 tiles, which read
      // 30 rows. One tile is taken even if the limit is too small for it.
      return std::min<int64_t>(tiles, std::max<int64_t>(1, (limit - F::r + F::step) / (F::m * F::step)));
    };
    const int64_t rows = fit(tile_rows_, s_.tuning[0]), cols = fit(tile_cols_, s_.tuning[1]);
    tiles_ = d.scratch;
    // The products start behind the largest block of tiles. The border stays put for the whole
    // run, although blocks at the right and lower edge need less.
    products_ = tiles_ + kPositions * inputs_ * base::RoundUp<int64_t>(rows * cols, 10);
    for (int64_t image = 0; image < s_.n; ++image)
      for (int64_t row = 0; row < tile_rows_; row += rows)
        for (int64_t col = 0; col < tile_cols_; col += cols) {
          // Row, Col, Inputs and Outputs all read these members, so they must be set before either
          // pass over the block starts.
          first_row_ = row, first_col_ = col;
          block_cols_ = std::min(cols, tile_cols_ - col);
          count_ = std::min(rows, tile_rows_ - row) * block_cols_;
          // The product works on full panels of 10 tiles, so 23 tiles occupy 30 slots. The 7 spare
          // slots are neither filled by Inputs nor read by Output.
          slots_ = base::RoundUp<int64_t>(count_, 10);
          // Inputs has to come first: Outputs multiplies whatever tiles_ holds. The step from
          // image to image counts the padded channels, so 3 channels take the room of 4.
          Inputs<kMirror>(d.in + image * inputs_ * s_.Pixels());
          Outputs<kRelu>(d, d.out + image * outputs_ * s_.OutPixels());
        }
    return kOk;
  }

 private:
  // First output row of a tile. Tiles are numbered row by row inside the block: with 5 tiles per
  // row, m = 4 and a block at the origin, tile 7 is in the second row and third column, so Row
  // gives 4 and Col gives 8.
  int64_t Row(int64_t tile) const { return (first_row_ + tile / block_cols_) * F::m; }
  int64_t Col(int64_t tile) const { return (first_col_ + tile % block_cols_) * F::m; }

  // Each position is a matrix of the channels of one product by the tiles, in panels of 10 tiles.
  template <bool kMirror>
  void Inputs(const float* image) {
    float* out = tiles_;
    // The channels are cut into groups of tuning[2], and all positions of one group are stored
    // before the next group begins. Outputs reads the groups in the same order, so the two loops
    // must change together.
    for (int64_t first = 0; first < inputs_; first += s_.tuning[2]) {
      // position is the distance in floats between two positions of this group: 16 channels and 30
      // slots make 480.
      const int64_t channels = std::min<int64_t>(s_.tuning[2], inputs_ - first), position = channels * slots_;
      for (int64_t panel = 0; panel < slots_; panel += 10)
        for (int64_t block = 0; block < channels; block += 4) {
          const float* plane = image + (first + block) * s_.Pixels();
          for (int64_t tile = panel; tile < std::min(panel + 10, count_); ++tile) {
            // From output to input coordinates. The padding is subtracted here, so the tiles at
            // the top and left may start at a negative place.
            const int64_t y = Row(tile) * F::step - s_.pad_h, x = Col(tile) * F::step - s_.pad_w;
            float copy[4 * kPositions];
            const float* window = plane + 4 * (y * s_.w + x);
            int64_t stride = 4 * s_.w;
            // A tile that crosses an edge is first gathered in a small buffer, where the pixels
            // beyond the plane are zero or mirrored. Tiles inside are read straight from the
            // plane, which saves the copy; only the stride differs for the transform.
            if (y < 0 || x < 0 || y + F::n > s_.h || x + F::n > s_.w) {
              CopyWindow<4, kMirror ? Beyond::kMirror : Beyond::kZero>(plane, s_.h, s_.w, y, x, F::n, F::n, copy);
              window = copy, stride = 4 * F::n;
            }
            // Within a position come the panels, in a panel the blocks of four channels, in a
            // block the tiles. With 16 channels, tile 13 and block 4 the offset is 10 * 16 + 4 *
            // 10 + 3 * 4 = 212.
            float* at = out + panel * channels + block * 10 + (tile - panel) * 4;
            // The results of one tile are scattered, one vector into each position, so that every
            // product later finds its operand in one piece.
            TransformInput<F, Sums::kPaired>(
                [&](int i, int j) __attribute__((always_inline)) { return vld1q_f32(window + i * stride + 4 * j); },
                [&](int i, int j, float32x4_t value)
                    __attribute__((always_inline)) { vst1q_f32(at + (i * F::n + j) * position, value); });
          }
        }
      out += kPositions * position;
    }
  }

  // Multiplies the transformed block by the weights, one group of tuning[3] output channels at a
  // time, and writes each group out before the next one reuses products_.
  template <bool kRelu>
  void Outputs(const ConvData& d, float* image) {
    // This pointer is never set back within a block, while tiles starts again for every group of
    // outputs. The packed order is therefore outputs, then inputs, then positions.
    const float* weights = d.weights;
    for (int64_t first = 0; first < outputs_; first += s_.tuning[3]) {
      const int64_t rows = std::min<int64_t>(s_.tuning[3], outputs_ - first);
      const float* tiles = tiles_;
      for (int64_t input = 0; input < inputs_; input += s_.tuning[2]) {
        const int64_t depth = std::min<int64_t>(s_.tuning[2], inputs_ - input);
        // The flag is true for the first group of inputs only. All groups go to the same products,
        // which must hold the sum over the groups before Output reads them.
        const kernels::SmallGemm gemm = kernels::PickSmallGemm(rows, count_, input == 0);
        // depth * slots_ equals the position distance used by Inputs, and the product of each
        // position takes rows * slots_ floats.
        for (int64_t p = 0; p < kPositions; ++p, weights += rows * depth, tiles += depth * slots_)
          gemm.run(weights, tiles, products_ + p * rows * slots_, rows, gemm.columns, depth);
      }
      // The bias is read four values at a time, so it must be padded to a multiple of four
      // channels.
      for (int64_t row = 0; row < rows; row += 4)
        Output<kRelu>(rows, row, vld1q_f32(d.bias + first + row), image + (first + row) * s_.OutPixels());
    }
  }

  // Four channels of the products to the output plane. The products lie in bands of 8 rows (the last may have 4), in
  // each band in panels of 10 tiles, in each panel four rows after the other.
  template <bool kRelu>
  void Output(int64_t rows, int64_t row, float32x4_t bias, float* plane) {
    // With 12 rows, row 8 falls into the second band, which is only 4 high; the height is needed
    // below because it sets the size of a panel.
    const int64_t band = row / 8 * 8, height = std::min<int64_t>(8, rows - band), stride = 4 * s_.out_w;
    const float* products = products_ + band * slots_ + (row - band) * 10;
    for (int64_t tile = 0; tile < count_; ++tile) {
      // Skips the full panels, then the tiles in front within the panel: tile 13 in a band of 8
      // rows lies at 10 * 8 + 3 * 4 = 92.
      const float* in = products + tile / 10 * 10 * height + tile % 10 * 4;
      const int64_t y = Row(tile), x = Col(tile);
      float* out = plane + y * stride + 4 * x;
      // The transform writes m x m pixels in any case. At the right or lower edge that would run
      // into the next row or past the plane, so such a tile goes to a buffer first.
      float copy[4 * F::m * F::m];
      const bool whole = y + F::m <= s_.out_h && x + F::m <= s_.out_w;
      float* const to = whole ? out : copy;
      const int64_t to_stride = whole ? stride : 4 * F::m;
      TransformOutput<F, Sums::kPaired, false>(
          [&](int i, int j) __attribute__((always_inline)) { return vld1q_f32(in + (i * F::n + j) * rows * slots_); },
          bias,
          [&](int i, int j, float32x4_t value) __attribute__((always_inline)) {
            vst1q_f32(to + i * to_stride + 4 * j, kRelu ? vmaxq_f32(value, vdupq_n_f32(0)) : value);
          });
      if (whole) continue;
      // Only the part inside the image is copied: for a tile at row 8 of 10 with m = 4, min(4, 2)
      // = 2 rows.
      for (int64_t i = 0; i < std::min<int64_t>(F::m, s_.out_h - y); ++i)
        std::copy_n(copy + i * to_stride, 4 * std::min<int64_t>(F::m, s_.out_w - x), out + i * stride);
    }
  }

  const ConvShape& s_;
  const int64_t inputs_, outputs_, tile_rows_, tile_cols_;  // channels with their padding; tiles of the image
  // Both point into the scratch memory of the caller; nothing is owned or freed here.
  float *tiles_ = nullptr, *products_ = nullptr;
  int64_t first_row_ = 0, first_col_ = 0, block_cols_ = 0, count_ = 0, slots_ = 0;  // of the block, in tiles
};

// The limits on rows and columns must leave room for one tile, and the channel groups must be
// multiples of four because the loops step by blocks of four.
template <class F>
bool Fits(const ConvShape& s) {
  return s.kernel_h == F::r && s.kernel_w == F::r && s.stride_h == F::step && s.stride_w == F::step && s.group == 1 &&
         std::min(s.tuning[0], s.tuning[1]) >= F::n && s.tuning[2] % 4 == 0 && s.tuning[3] % 4 == 0;
}

// Size in bytes, with both channel counts padded: 3 inputs and 10 outputs with tiles of 6 x 6 need
// 4 * 36 * 4 * 12 = 6912.
template <class F>
uint64_t WeightSize(const ConvShape& s) {
  return 4ull * F::n * F::n * base::RoundUp(s.c, 4) * base::RoundUp(s.outputs, 4);
}

template <class F>
void TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  PackAll<F>(raw, s.c, s.tuning[2], s.outputs, s.tuning[3], packed);
}

// There is also place for a block of the input and for some spare floats, which nothing uses.
template <class F>
uint64_t ScratchSize(const ConvShape& s, uint64_t spare) {
  // halo is what the last tile reads beyond its own step: 2 rows for a filter of 3 with stride 1.
  const uint64_t inputs = base::RoundUp(s.c, 4), outputs = base::RoundUp(s.outputs, 4), halo = F::r - F::step;
  // Counted in output rows and not in tiles; the division by m * m below makes tiles of it.
  const uint64_t rows = std::min(base::RoundUp(s.out_h, F::m), s.tuning[0]);
  const uint64_t cols = std::min(base::RoundUp(s.out_w, F::m), s.tuning[1]);
  const uint64_t tiles = base::RoundUp<uint64_t>(rows * cols / (F::m * F::m), 10);
  // Bytes. Run holds the products of just one group of outputs at a time, so counting all outputs
  // is an upper bound.
  return 4 * (inputs * (F::step * rows + halo) * (F::step * cols + halo) + F::n * F::n * tiles * (inputs + outputs) +
              spare);
}

template <class F>
uint64_t SpareTile(const ConvShape& s) {
  return F::n * F::n * (4 + 10 * base::RoundUp(s.c, 4));
}

}  // namespace

bool WinogradB2F3Fits(const ConvShape& s) { return Fits<F2x3>(s); }
bool WinogradB2F5Fits(const ConvShape& s) { return Fits<B2F5>(s); }
bool WinogradB2F5S2Fits(const ConvShape& s) { return Fits<B2F5S2>(s); }
bool WinogradB3F2Fits(const ConvShape& s) { return Fits<B3F2>(s); }
bool WinogradB4F3Fits(const ConvShape& s) { return Fits<F4x3>(s); }
bool WinogradB4F5Fits(const ConvShape& s) { return Fits<B4F5>(s); }
bool WinogradB6F3Fits(const ConvShape& s) { return Fits<F6x3>(s); }
bool WinogradB7F3Fits(const ConvShape& s) { return Fits<B7F3>(s); }

uint64_t WinogradB2F3WeightSize(const ConvShape& s) { return WeightSize<F2x3>(s); }
uint64_t WinogradB2F5WeightSize(const ConvShape& s) { return WeightSize<B2F5>(s); }
uint64_t WinogradB2F5S2WeightSize(const ConvShape& s) { return WeightSize<B2F5S2>(s); }
uint64_t WinogradB3F2WeightSize(const ConvShape& s) { return WeightSize<B3F2>(s); }
uint64_t WinogradB4F3WeightSize(const ConvShape& s) { return WeightSize<F4x3>(s); }
uint64_t WinogradB4F5WeightSize(const ConvShape& s) { return WeightSize<B4F5>(s); }
uint64_t WinogradB6F3WeightSize(const ConvShape& s) { return WeightSize<F6x3>(s); }
uint64_t WinogradB7F3WeightSize(const ConvShape& s) { return WeightSize<B7F3>(s); }

void WinogradB2F3TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<F2x3>(s, raw, packed);
}
void WinogradB2F5TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<B2F5>(s, raw, packed);
}
void WinogradB2F5S2TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<B2F5S2>(s, raw, packed);
}
void WinogradB3F2TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<B3F2>(s, raw, packed);
}
void WinogradB4F3TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<F4x3>(s, raw, packed);
}
void WinogradB4F5TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<B4F5>(s, raw, packed);
}
void WinogradB6F3TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<F6x3>(s, raw, packed);
}
void WinogradB7F3TransformWeights(const ConvShape& s, const float* raw, float* packed) {
  TransformWeights<B7F3>(s, raw, packed);
}

// The second argument counts floats and is multiplied by 4 along with the rest, so 144 adds 576
// bytes.
uint64_t WinogradB2F3ScratchSize(const ConvShape& s) { return ScratchSize<F2x3>(s, 0); }
uint64_t WinogradB2F5ScratchSize(const ConvShape& s) { return ScratchSize<B2F5>(s, 144); }
uint64_t WinogradB2F5S2ScratchSize(const ConvShape& s) { return ScratchSize<B2F5S2>(s, 392); }
uint64_t WinogradB3F2ScratchSize(const ConvShape& s) { return ScratchSize<B3F2>(s, 160 * base::RoundUp(s.c, 4)); }
uint64_t WinogradB4F3ScratchSize(const ConvShape& s) { return ScratchSize<F4x3>(s, SpareTile<F4x3>(s)); }
uint64_t WinogradB4F5ScratchSize(const ConvShape& s) { return ScratchSize<B4F5>(s, 256); }
uint64_t WinogradB6F3ScratchSize(const ConvShape& s) { return ScratchSize<F6x3>(s, SpareTile<F6x3>(s)); }
uint64_t WinogradB7F3ScratchSize(const ConvShape& s) { return ScratchSize<B7F3>(s, SpareTile<B7F3>(s)); }

// Every call builds its own object, so calls share no state except the memory that the caller
// passes in d. The first switch selects the mirrored border, the second the clamp at zero.
int WinogradB2F3Run(const ConvShape& s, const ConvData& d) { return Winograd<F2x3>(s).Run<false, false>(d); }
int WinogradB2F3RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<F2x3>(s).Run<false, true>(d); }
int WinogradB2F3RunReflect(const ConvShape& s, const ConvData& d) { return Winograd<F2x3>(s).Run<true, false>(d); }
int WinogradB2F3RunReflectRelu(const ConvShape& s, const ConvData& d) { return Winograd<F2x3>(s).Run<true, true>(d); }
int WinogradB2F5Run(const ConvShape& s, const ConvData& d) { return Winograd<B2F5>(s).Run<false, false>(d); }
int WinogradB2F5RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<B2F5>(s).Run<false, true>(d); }
int WinogradB2F5S2Run(const ConvShape& s, const ConvData& d) { return Winograd<B2F5S2>(s).Run<false, false>(d); }
int WinogradB2F5S2RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<B2F5S2>(s).Run<false, true>(d); }
int WinogradB3F2Run(const ConvShape& s, const ConvData& d) { return Winograd<B3F2>(s).Run<false, false>(d); }
int WinogradB3F2RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<B3F2>(s).Run<false, true>(d); }
int WinogradB4F3Run(const ConvShape& s, const ConvData& d) { return Winograd<F4x3>(s).Run<false, false>(d); }
int WinogradB4F3RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<F4x3>(s).Run<false, true>(d); }
int WinogradB4F3RunReflect(const ConvShape& s, const ConvData& d) { return Winograd<F4x3>(s).Run<true, false>(d); }
int WinogradB4F3RunReflectRelu(const ConvShape& s, const ConvData& d) { return Winograd<F4x3>(s).Run<true, true>(d); }
int WinogradB4F5Run(const ConvShape& s, const ConvData& d) { return Winograd<B4F5>(s).Run<false, false>(d); }
int WinogradB4F5RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<B4F5>(s).Run<false, true>(d); }
int WinogradB6F3Run(const ConvShape& s, const ConvData& d) { return Winograd<F6x3>(s).Run<false, false>(d); }
int WinogradB6F3RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<F6x3>(s).Run<false, true>(d); }
int WinogradB6F3RunReflect(const ConvShape& s, const ConvData& d) { return Winograd<F6x3>(s).Run<true, false>(d); }
int WinogradB6F3RunReflectRelu(const ConvShape& s, const ConvData& d) { return Winograd<F6x3>(s).Run<true, true>(d); }
int WinogradB7F3Run(const ConvShape& s, const ConvData& d) { return Winograd<B7F3>(s).Run<false, false>(d); }
int WinogradB7F3RunRelu(const ConvShape& s, const ConvData& d) { return Winograd<B7F3>(s).Run<false, true>(d); }
int WinogradB7F3RunReflect(const ConvShape& s, const ConvData& d) { return Winograd<B7F3>(s).Run<true, false>(d); }
int WinogradB7F3RunReflectRelu(const ConvShape& s, const ConvData& d) { return Winograd<B7F3>(s).Run<true, true>(d); }

}  // namespace vrk
