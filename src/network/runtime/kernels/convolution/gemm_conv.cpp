/*
 * Computes grouped convolutions as products of packed weights with a panel of inputs, which has
 * one row of vectors for every four steps of depth. Forward walks the groups and feeds TileGemm in
 * one of four ways: from the tensor itself, from a padded copy of a single channel, from
 * three-channel images read under the filter, or from panels gathered block by block. Pack puts
 * the weights in the order of the panel rows, so it has to change together with both Im2col
 * functions. The scratch size adds up the parts that the forward pass lays out in the scratch.
 */
#include "network/runtime/kernels/convolution/gemm_conv.h"

#include <arm_neon.h>

#include <algorithm>
#include <limits>

#include "network/kernels/lanes.h"
#include "network/kernels/panels.h"
#include "network/kernels/transpose.h"
#include "network/kernels/window.h"
#include "network/runtime/kernels/convolution/group.h"
#include "network/runtime/kernels/convolution/tile_gemm.h"

namespace vrk {
namespace {

// One group's product. The depth of the tuning is not read.
int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }
int64_t StoredDepth(const ConvShape& s) { return int64_t{base::RoundUp(s.GroupInputs(), 4)} * s.Taps(); }

// `step` counts floats, not vectors, and may be below 4: the gray image passes its stride, so that
// neighbouring loads overlap. Each load reads four floats, however few of them matter.
void CopyVectors(const float* in, int64_t step, int64_t count, float* out) {
  for (; count >= 4; count -= 4, in += 4 * step, out += 16) {
    const float32x4_t a = vld1q_f32(in), b = vld1q_f32(in + step), c = vld1q_f32(in + 2 * step),
                      e = vld1q_f32(in + 3 * step);
    vst1q_f32(out, a);
    vst1q_f32(out + 4, b);
    vst1q_f32(out + 8, c);
    vst1q_f32(out + 12, e);
  }
  for (; count > 0; --count, in += step, out += 4) vst1q_f32(out, vld1q_f32(in));
}

// With a single channel four columns of the filter make a vector, not four channels of which three are missing.
bool IsGray(const ConvShape& s) { return s.GroupInputs() == 1; }
// A 5 x 5 filter takes 8 columns, so its depth is 5 * 8 = 40, where StoredDepth gives 4 * 25 =
// 100.
int64_t GrayColumns(const ConvShape& s) { return base::RoundUp(s.kernel_w, 4); }
int64_t Depth(const ConvShape& s) { return IsGray(s) ? s.kernel_h * GrayColumns(s) : StoredDepth(s); }

// The channel by itself, with its border; a filter row may reach past the last one.
struct GrayImage {
  // The 3 extra floats let a vector that starts at the very last pixel be loaded whole. A 28 x 28
  // image with padding 2 needs 32 * 32 + 3 = 1027 floats, rounded up to 1028.
  int64_t width, floats;
  explicit GrayImage(const ConvShape& s)
      : width(s.w + 2 * int64_t{s.pad_w}),
        floats(base::RoundUp<int64_t>(width * (s.h + 2 * int64_t{s.pad_h}) + 3, 4)) {}

  // Clears everything first: the border then reads as zeros, and Im2col needs no bounds checks.
  void Fill(const ConvShape& s, const float* in, float* image) const {
    std::fill_n(image, floats, 0.0f);
    for (int64_t y = 0; y < s.h; ++y)
      kernels::SplitPlanes<1>(in + 4 * y * s.w, 0, s.w, image + (y + s.pad_h) * width + s.pad_w);
  }
  void Im2col(const ConvShape& s, const float* image, int64_t first, int64_t count, float* out) const {
    // With out_w 28, first 50 and count 50 the start is y 1, x 22, and the runs are 6, 28 and 16
    // pixels long. Each run fills its own columns of every panel row, so rows lie 4 * count floats
    // apart, not 4 * run.
    int64_t y = first / s.out_w, x = first % s.out_w;
    for (int64_t done = 0; done < count;) {  // row by row of the output
      const int64_t run = std::min(count - done, s.out_w - x);
      float* row = out + 4 * done;
      for (int64_t ky = 0; ky < s.kernel_h; ++ky)
        for (int64_t kx = 0; kx < s.kernel_w; kx += 4, row += 4 * count) {
          const float* in = image + (y * s.stride_h + ky * s.dilation_h) * width + x * s.stride_w + kx * s.dilation_w;
          const int64_t lanes = std::min<int64_t>(s.kernel_w - kx, 4);
          if (s.dilation_w == 1) {
            CopyVectors(in, s.stride_w, run, row);
            if (lanes < 4) kernels::ClearLanes(row, run, lanes);  // their weights are 0, but 0 times infinity is not
          } else {
            // With dilation the four lanes are not neighbours in the image and are picked singly:
            // i / 4 is the output pixel, i % 4 the filter column within the vector.
            for (int64_t i = 0; i < 4 * run; ++i)
              row[i] = i % 4 < lanes ? in[i / 4 * s.stride_w + i % 4 * s.dilation_w] : 0.0f;
          }
        }
      done += run;
      ++y;
      x = 0;
    }
  }
};

// Under these conditions the input tensor already has the layout of a panel as wide as the whole
// image.
bool ReadsInPlace(const ConvShape& s) {
  return s.Taps() == 1 && s.stride_h == 1 && s.stride_w == 1 && s.pad_h == 0 && s.pad_w == 0;
}

// Colour images at stride 2, as most networks start: the kernel takes its inputs from under the filter.
bool IsColour(const ConvShape& s) {
  // ConvolveColour has the stride of 2 written in, and ColourTaps steps through the weights in
  // bands of 8 rows, so a band of 4 must not occur.
  return s.GroupInputs() == 3 && s.stride_w == 2 && Rows(s) % 8 == 0 && s.Block().rows % 8 == 0;
}
// In bytes. The two extra entries are the head, which carries the count, and a zeroed one behind
// the last tap.
uint64_t TapsSize(const ConvShape& s) { return IsColour(s) ? sizeof(SgemmTap) * (s.Taps() + 2) : 0; }

// The taps that have weights, listed for the kernel, and the rectangle around them. Filters that come from another kind
// of border begin with rows and columns of zeros.
struct ColourTaps {
  static constexpr int64_t kPixelBytes = 4 * sizeof(float);
  static constexpr int64_t kTapWeights = 8 * 4;  // in a band: 8 rows by four inputs

  int64_t top = std::numeric_limits<int64_t>::max(), left = top, bottom = 0, right = 0;

  ColourTaps(const ConvShape& s, const float* weights, SgemmTap* list) {
    SgemmTap* const taps = list + 1;
    int64_t count = 0;
    for (int64_t tap = 0; tap < s.Taps(); ++tap) {
      // A filter of zeros thus lists its last tap, which also gives the rectangle real bounds.
      const bool last_chance = count == 0 && tap + 1 == s.Taps();  // the kernel needs one
      if (!HasWeights(s, weights, tap) && !last_chance) continue;
      const int64_t y = tap / s.kernel_w * s.dilation_h, x = tap % s.kernel_w * s.dilation_w;
      top = std::min(top, y);
      bottom = std::max(bottom, y);
      left = std::min(left, x);
      right = std::max(right, x);
      taps[count++] = {.inputs = (y * s.w + x) * kPixelBytes, .weights = tap * kTapWeights * int64_t{sizeof(float)}};
    }
    // Offsets now count from the corner of the rectangle, where ConvolveColour points the kernel.
    // With image width 224 and an undilated 3 x 3 filter whose first row and column are zero, tap
    // 4 gets 0 bytes, tap 5 gets 16 and tap 7 gets 224 * 16 = 3584.
    for (int64_t i = 0; i < count; ++i) taps[i].inputs -= (top * s.w + left) * kPixelBytes;
    list->inputs = 4 * count;
    taps[count] = {};
  }

  // One list serves all bands, so a tap can be dropped only if its weights are zero in every band.
  static bool HasWeights(const ConvShape& s, const float* weights, int64_t tap) {
    for (int64_t row = 0; row < Rows(s); row += 8) {
      const float* first = weights + row * Depth(s) + tap * kTapWeights;
      if (std::any_of(first, first + kTapWeights, [](float weight) { return weight != 0; })) return true;
    }
    return false;
  }
};

// Output pixels first to end, a block at a time. im2col(first, count, panel) gathers the inputs of a block.
template <class Im2col>
void GatherAndMultiply(const ConvShape& s, TileGemm product, int64_t first, int64_t end, float* panel, float* out,
                       Im2col im2col) {
  for (; first < end; first += s.Block().columns) {
    const int64_t count = std::min<int64_t>(s.Block().columns, end - first);
    im2col(first, count, panel);
    // The panel is just as wide as this block, while c_plane stays that of the whole output.
    product.b_plane = count;
    product.Run(panel, out + 4 * first, count);
  }
}

void ConvolveBlocks(const ConvShape& s, const TileGemm& product, const ConvData& d, int64_t begin, int64_t end) {
  // The panel goes behind the tap list, because ConvolveColour still reads the list after
  // gathering the ends of a row.
  float* const behind_taps = d.scratch + TapsSize(s) / sizeof(float);
  GatherAndMultiply(s, product, begin, end, behind_taps, d.out, [&](int64_t first, int64_t count, float* panel) {
    Nc4hw4Im2col(s, d.in, (s.GroupInputs() + 3) / 4, first, count, panel);
  });
}

void ConvolveGray(const ConvShape& s, const TileGemm& product, const ConvData& d) {
  const GrayImage gray(s);
  gray.Fill(s, d.in, d.scratch);
  GatherAndMultiply(
      s, product, 0, s.OutPixels(), d.scratch + gray.floats, d.out,
      [&](int64_t first, int64_t count, float* panel) { gray.Im2col(s, d.scratch, first, count, panel); });
}

// In each output row the pixels from left to right have all taps inside the image, and their inputs are read where they
// are. Those at the ends are gathered.
void ConvolveColour(const ConvShape& s, const TileGemm& product, const ConvData& d) {
  auto* const list = reinterpret_cast<SgemmTap*>(d.scratch);
  const ColourTaps taps(s, product.a, list);
  TileGemm in_place = product;
  in_place.taps = list;
  // `from` gives the first pixel whose leftmost tap is inside, `to` the end of those whose
  // rightmost tap is. Width 224, a full 3 x 3 filter, padding 1 and 112 output columns give 1 and
  // 112: pixel 0 is gathered, 1 to 111 are read in place.
  const kernels::Inside from(taps.left - s.pad_w, 2, s.out_w, s.w), to(taps.right - s.pad_w, 2, s.out_w, s.w);
  const int64_t in_x = 2 * from.begin - s.pad_w + taps.left;
  for (int64_t y = 0; y < s.out_h; ++y) {
    const int64_t in_y = y * s.stride_h - s.pad_h + taps.top, row = y * s.out_w, end = row + s.out_w;
    const bool rows_inside = in_y >= 0 && in_y + taps.bottom - taps.top < s.h;
    // If taps lie above or below the image, left and right both become the end of the row, and the
    // first ConvolveBlocks call does all of it.
    const int64_t left = rows_inside ? row + from.begin : end;
    // In a narrow image the right bound can fall before the left one; the maximum then leaves
    // nothing to read in place.
    const int64_t right = std::max(left, std::min(end, row + to.begin + to.count));
    ConvolveBlocks(s, product, d, row, left);
    if (left < right) in_place.Run(d.in + 4 * (in_y * s.w + in_x), d.out + 4 * left, right - left);
    ConvolveBlocks(s, product, d, right, end);
  }
}

int Forward(const ConvShape& s, const ConvData& d, Ending ending) {
  const int64_t pixels = s.OutPixels(), rows = Rows(s), depth = Depth(s);
  ForEachGroup(s, d, [&](int64_t group, const ConvData& g) {
    // ForEachGroup hands on the weights unshifted, so the group's share is found here. This
    // b_plane holds for the in-place product; GatherAndMultiply replaces it.
    const TileGemm product{.a = d.weights + group * rows * depth,
                           .rows = rows,
                           .block_rows = s.Block().rows,
                           .depth = depth,
                           .b_plane = pixels,
                           .c_plane = pixels,
                           .bias = g.bias,
                           .ending = ending,
                           .three = s.GroupInputs() == 3};
    // Has to come before the gray case, as GemmConvScratchSize reserves no image for a 1 x 1
    // filter that reads in place.
    if (ReadsInPlace(s))
      product.Run(g.in, g.out, pixels);
    else if (IsGray(s))
      ConvolveGray(s, product, g);
    else if (IsColour(s))
      ConvolveColour(s, product, g);
    else
      ConvolveBlocks(s, product, g, 0, pixels);
  });
  return kOk;
}

}  // namespace

void Nc4hw4Im2col(const ConvShape& s, const float* in, int64_t blocks, int64_t first, int64_t count, float* out) {
  int64_t y = first / s.out_w, x = first % s.out_w;
  for (int64_t done = 0; done < count;) {  // row by row of the output
    const int64_t run = std::min(count - done, s.out_w - x);
    float* row = out + 4 * done;
    for (int64_t block = 0; block < blocks; ++block)
      for (int64_t ky = 0; ky < s.kernel_h; ++ky)
        for (int64_t kx = 0; kx < s.kernel_w; ++kx, row += 4 * count) {
          const int64_t in_y = y * s.stride_h - s.pad_h + ky * s.dilation_h;
          const int64_t in_x = x * s.stride_w - s.pad_w + kx * s.dilation_w;
          // A row outside the image passes a count of 0, and the two fills then clear the whole
          // run. With padding 1 and stride 1, the first filter column has in_x -1 at x 0: one zero
          // vector, then pixels from 0 on.
          const kernels::Inside inside(in_x, s.stride_w, in_y >= 0 && in_y < s.h ? run : 0, s.w);
          std::fill_n(row, 4 * inside.begin, 0.0f);
          if (inside.count > 0)
            CopyVectors(in + ((block * s.h + in_y) * s.w + in_x + inside.begin * s.stride_w) * 4,
                        int64_t{4} * s.stride_w, inside.count, row + 4 * inside.begin);
          std::fill(row + 4 * (inside.begin + inside.count), row + 4 * run, 0.0f);
        }
    done += run;
    ++y;
    x = 0;
  }
}

bool GemmConvFits(const ConvShape& s) {
  return s.Block().rows % 4 == 0 && s.Block().columns % 10 == 0 && s.Block().depth >= StoredDepth(s);
}

uint64_t GemmConvPackedWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * Depth(s); }

// weight(group, output, channel, tap). Depth: blocks of four channels, then filter taps, then channels.
template <class Weight>
static void Pack(const ConvShape& s, Weight weight, float* packed) {
  const int64_t inputs = s.GroupInputs(), outputs = s.GroupOutputs(), taps = s.Taps();
  for (int64_t group = 0; group < s.group; ++group)
    for (int64_t first = 0; first < outputs; first += s.Block().rows) {
      // Follows the row order of Nc4hw4Im2col. With 9 taps, step 41 lies in vector 10, which is
      // tap 1 of the second block, and so belongs to channel 5. Channels that only fill up a block
      // get 0.
      const auto value = [&](int64_t row, int64_t step) {
        const int64_t channel = step / 4 / taps * 4 + step % 4;
        return channel < inputs ? weight(group, first + row, channel, step / 4 % taps) : 0.0f;
      };
      // With kernel_w 5, step 12 is y 1, x 4 and so tap 9; step 13 has x 5 and gets 0.
      const auto gray_value = [&](int64_t row, int64_t step) {
        const int64_t y = step / GrayColumns(s), x = step % GrayColumns(s);
        return x < s.kernel_w ? weight(group, first + row, 0, y * s.kernel_w + x) : 0.0f;
      };
      const int64_t rows = std::min<int64_t>(s.Block().rows, outputs - first);
      // Bands start afresh in each block of rows, because TileGemm::Run walks the weights that
      // way.
      packed = IsGray(s) ? kernels::PackBands(0, rows, Depth(s), gray_value, packed)
                         : kernels::PackBands(0, rows, Depth(s), value, packed);
    }
}

void GemmConvPackWeights(const ConvShape& s, const float* raw, float* packed) {
  const auto weight = [&](int64_t group, int64_t output, int64_t channel, int64_t tap) {
    return raw[((group * s.GroupOutputs() + output) * s.GroupInputs() + channel) * s.Taps() + tap];
  };
  Pack(s, weight, packed);
}

uint64_t GemmConvScratchSize(const ConvShape& s) {
  const int64_t panel = ReadsInPlace(s) ? 0 : Depth(s) * std::min<int64_t>(s.Block().columns, s.OutPixels());
  // Same order as in the scratch: the copies made for groups, then the gray image or the tap list,
  // then one panel.
  const uint64_t front = IsGray(s) && !ReadsInPlace(s) ? 4 * GrayImage(s).floats : TapsSize(s);
  return GroupScratchSize(s) + front + 4 * panel;
}

bool TiledGemmConvFits(const ConvShape& s) {
  // GemmConvRepack needs the depth to be a multiple of 4, so that no vector of four channels is
  // split between blocks.
  return s.Block().rows % 8 == 0 && s.Block().columns % 10 == 0 && s.Block().depth % 4 == 0;
}

// Counts four channels even for a single one, so it can exceed the packed size.
uint64_t GemmConvStoredWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * StoredDepth(s); }

void GemmConvRepack(const ConvShape& s, const float* stored, float* packed) {
  const int64_t rows = Rows(s), channels = base::RoundUp(s.GroupInputs(), 4), taps = s.Taps();
  const int64_t block_rows = s.Block().rows, block_channels = s.Block().depth;
  const auto weight = [&](int64_t group, int64_t output, int64_t channel, int64_t tap) {
    // Blocks of rows, in them blocks of channels, in them bands of 8 rows and perhaps one of 4.
    const int64_t top = output / block_rows * block_rows, height = std::min(block_rows, rows - top);
    // Take 12 rows in blocks of 16, 4 channels and one tap. Output 9, channel 2 is in the band
    // that starts at row 8 and has 4 rows, at 8 * 4 + 2 * 4 + 1 = 41.
    const int64_t left = channel / block_channels * block_channels, width = std::min(block_channels, channels - left);
    const int64_t band = (output - top) / 8 * 8, band_rows = std::min<int64_t>(8, height - band);
    const int64_t row = output - top - band, column = channel - left;
    return stored[((group * rows + top) * channels + left * height + band * width) * taps +
                  ((column / 4 * taps + tap) * 4 + column % 4) * band_rows + row];
  };
  Pack(s, weight, packed);
}

int GemmConvForward(const ConvShape& s, const ConvData& d) { return Forward(s, d, Ending::kNone); }
int GemmConvForwardRelu(const ConvShape& s, const ConvData& d) { return Forward(s, d, Ending::kRelu); }
int GemmConvForwardRelu6(const ConvShape& s, const ConvData& d) { return Forward(s, d, Ending::kRelu6); }

}  // namespace vrk
