#include "network/runtime/kernels/convolution/gemm_conv.h"

#include <arm_neon.h>

#include <algorithm>
#include <limits>

#include "network/kernels/panels.h"
#include "network/kernels/window.h"
#include "network/runtime/kernels/convolution/group.h"
#include "network/runtime/kernels/convolution/tile_gemm.h"

namespace vrk {
namespace {

// One group's product. Tuning words: rows and columns of a block, and a depth that is not read.
int64_t Rows(const ConvShape& s) { return base::RoundUp(s.GroupOutputs(), 4); }
int64_t StoredDepth(const ConvShape& s) { return int64_t{base::RoundUp(s.GroupInputs(), 4)} * s.Taps(); }

void CopyVectors(const float* in, int64_t step, int64_t count, float* out) {
  for (; count >= 4; count -= 4, in += 4 * step, out += 16) {
    const float32x4_t a = vld1q_f32(in), b = vld1q_f32(in + step), c = vld1q_f32(in + 2 * step),
                      e = vld1q_f32(in + 3 * step);
    vst1q_f32(out, a), vst1q_f32(out + 4, b), vst1q_f32(out + 8, c), vst1q_f32(out + 12, e);
  }
  for (; count > 0; --count, in += step, out += 4) vst1q_f32(out, vld1q_f32(in));
}

// With a single channel four columns of the filter make a vector, not four channels of which three are missing.
bool IsGray(const ConvShape& s) { return s.GroupInputs() == 1; }
int64_t GrayColumns(const ConvShape& s) { return base::RoundUp(s.kernel_w, 4); }
int64_t Depth(const ConvShape& s) { return IsGray(s) ? s.kernel_h * GrayColumns(s) : StoredDepth(s); }

// The channel by itself, with its border; a filter row may reach past the last one.
struct GrayImage {
  int64_t width, floats;
  explicit GrayImage(const ConvShape& s)
      : width(s.w + 2 * int64_t{s.pad_w}),
        floats(base::RoundUp<int64_t>(width * (s.h + 2 * int64_t{s.pad_h}) + 3, 4)) {}

  void Fill(const ConvShape& s, const float* in, float* image) const {
    std::fill_n(image, floats, 0.0f);
    for (int64_t y = 0; y < s.h; ++y) {
      float* row = image + (y + s.pad_h) * width + s.pad_w;
      int64_t x = 0;
      for (; x + 4 <= s.w; x += 4, in += 16) vst1q_f32(row + x, vld4q_f32(in).val[0]);
      for (; x < s.w; ++x, in += 4) row[x] = *in;
    }
  }
  void Im2col(const ConvShape& s, const float* image, int64_t first, int64_t count, float* out) const {
    for (int64_t y = first / s.out_w, x = first % s.out_w, done = 0, run; done < count; ++y, x = 0, done += run) {
      run = std::min(count - done, s.out_w - x);
      float* row = out + 4 * done;
      for (int64_t ky = 0; ky < s.kernel_h; ++ky)
        for (int64_t kx = 0; kx < s.kernel_w; kx += 4, row += 4 * count) {
          const float* in = image + (y * s.stride_h + ky * s.dilation_h) * width + x * s.stride_w + kx * s.dilation_w;
          if (s.dilation_w == 1)
            CopyVectors(in, s.stride_w, run, row);
          else
            for (int64_t i = 0; i < 4 * run; ++i)
              row[i] = kx + i % 4 < s.kernel_w ? in[i / 4 * s.stride_w + i % 4 * s.dilation_w] : 0.0f;
        }
    }
  }
};

bool ReadsInPlace(const ConvShape& s) {
  return s.Taps() == 1 && s.stride_h == 1 && s.stride_w == 1 && s.pad_h == 0 && s.pad_w == 0;
}

// Colour images at stride 2, as most networks start: the kernel takes its inputs from under the filter.
bool IsColour(const ConvShape& s) {
  return s.GroupInputs() == 3 && s.stride_w == 2 && Rows(s) % 8 == 0 && s.tuning[0] % 8 == 0;
}
int64_t TapsSize(const ConvShape& s) { return IsColour(s) ? 16 * (s.Taps() + 2) : 0; }

// The taps that have weights, and the outputs for which all of them lie inside the image. Filters that come from
// another kind of border begin with rows and columns of zeros.
struct ColourTaps {
  int64_t* list;
  int64_t top = std::numeric_limits<int64_t>::max(), left = top, bottom = 0, right = 0;  // of the taps

  ColourTaps(const ConvShape& s, const float* weights, int64_t* memory) : list(memory) {
    int64_t* next = list + 2;
    for (int64_t tap = 0; tap < s.Taps(); ++tap) {
      const auto has_weights = [&](int64_t row) {  // bands of 8 rows, four inputs for each tap
        const float* first = weights + row * Depth(s) + tap * 32;
        return std::any_of(first, first + 32, [](float weight) { return weight != 0; });
      };
      int64_t row = 0;
      while (row < Rows(s) && !has_weights(row)) row += 8;
      if (row >= Rows(s) && (tap + 1 < s.Taps() || next > list + 2)) continue;  // at least one stays
      const int64_t y = tap / s.kernel_w * s.dilation_h, x = tap % s.kernel_w * s.dilation_w;
      top = std::min(top, y), bottom = std::max(bottom, y), left = std::min(left, x), right = std::max(right, x);
      *next++ = (y * s.w + x) * 16;
      *next++ = tap * 128;
    }
    for (int64_t* place = list + 2; place < next; place += 2) *place -= (top * s.w + left) * 16;
    list[0] = 2 * (next - list - 2);
    next[0] = next[1] = 0;
  }
};

template <Ending kEnding>
int Forward(const ConvShape& s, const ConvData& d) {
  const int64_t pixels = s.OutPixels(), rows = Rows(s), depth = Depth(s);
  ForEachGroup(s, d, [&](int64_t group, const ConvData& g) {
    TileGemm product{.a = d.weights + group * rows * depth,
                     .rows = rows,
                     .block_rows = s.tuning[0],
                     .depth = depth,
                     .b_plane = pixels,
                     .c_plane = pixels,
                     .bias = g.bias,
                     .ending = kEnding,
                     .three = s.GroupInputs() == 3};
    if (ReadsInPlace(s)) return product.Run(g.in, g.out, pixels);
    const GrayImage gray(s);
    float* const front = g.scratch;  // the gray image or the list of taps
    float* const panel = front + (IsGray(s) ? gray.floats : TapsSize(s) / 4);
    if (IsGray(s)) gray.Fill(s, g.in, front);
    const auto gather = [&](int64_t first, int64_t end) {
      for (; first < end; first += s.tuning[1]) {
        const int64_t count = product.b_plane = std::min<int64_t>(s.tuning[1], end - first);
        if (IsGray(s))
          gray.Im2col(s, front, first, count, panel);
        else
          Nc4hw4Im2col(s, g.in, base::RoundUp(s.GroupInputs(), 4) / 4, first, count, panel);
        product.Run(panel, g.out + 4 * first, count);
      }
    };
    if (!IsColour(s)) return gather(0, pixels);

    // In each output row the pixels from left to right have all taps inside the image, and their inputs are read where
    // they are. Those at the ends are gathered.
    const ColourTaps taps(s, product.a, reinterpret_cast<int64_t*>(front));
    TileGemm in_place = product;
    in_place.taps = taps.list;
    const kernels::Inside from(taps.left - s.pad_w, 2, s.out_w, s.w), to(taps.right - s.pad_w, 2, s.out_w, s.w);
    for (int64_t y = 0; y < s.out_h; ++y) {
      const int64_t in_y = y * s.stride_h - s.pad_h + taps.top, row = y * s.out_w, end = row + s.out_w;
      const int64_t left = in_y >= 0 && in_y + taps.bottom - taps.top < s.h ? row + from.begin : end;
      const int64_t right = std::max(left, std::min(end, row + to.begin + to.count));
      gather(row, left);
      if (left < right)
        in_place.Run(g.in + (in_y * s.w + from.begin * 2 - s.pad_w + taps.left) * 4, g.out + 4 * left, right - left);
      gather(right, end);
    }
  });
  return kOk;
}

}  // namespace

void Nc4hw4Im2col(const ConvShape& s, const float* in, int64_t blocks, int64_t first, int64_t count, float* out) {
  for (int64_t y = first / s.out_w, x = first % s.out_w, done = 0, run; done < count; ++y, x = 0, done += run) {
    run = std::min(count - done, s.out_w - x);
    float* row = out + 4 * done;
    for (int64_t block = 0; block < blocks; ++block)
      for (int64_t ky = 0; ky < s.kernel_h; ++ky)
        for (int64_t kx = 0; kx < s.kernel_w; ++kx, row += 4 * count) {
          const int64_t in_y = y * s.stride_h - s.pad_h + ky * s.dilation_h;
          const int64_t in_x = x * s.stride_w - s.pad_w + kx * s.dilation_w;
          const kernels::Inside inside(in_x, s.stride_w, in_y >= 0 && in_y < s.h ? run : 0, s.w);
          std::fill_n(row, 4 * inside.begin, 0.0f);
          if (inside.count > 0)
            CopyVectors(in + ((block * s.h + in_y) * s.w + in_x + inside.begin * s.stride_w) * 4, 4 * s.stride_w,
                        inside.count, row + 4 * inside.begin);
          std::fill(row + 4 * (inside.begin + inside.count), row + 4 * run, 0.0f);
        }
  }
}

bool GemmConvFits(const ConvShape& s) {
  return s.tuning[0] % 4 == 0 && s.tuning[1] % 10 == 0 && s.tuning[2] >= StoredDepth(s);
}

uint64_t GemmConvPackedWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * Depth(s); }

// weight(group, output, channel, tap). Depth: blocks of four channels, then filter taps, then channels.
template <class Weight>
static void Pack(const ConvShape& s, Weight weight, float* packed) {
  const int64_t inputs = s.GroupInputs(), outputs = s.GroupOutputs(), taps = s.Taps();
  for (int64_t group = 0; group < s.group; ++group)
    for (int64_t first = 0; first < outputs; first += s.tuning[0]) {
      const auto value = [&](int64_t row, int64_t step) {
        const int64_t channel = step / 4 / taps * 4 + step % 4;
        return channel < inputs ? weight(group, first + row, channel, step / 4 % taps) : 0.0f;
      };
      const auto gray_value = [&](int64_t row, int64_t step) {
        const int64_t y = step / GrayColumns(s), x = step % GrayColumns(s);
        return x < s.kernel_w ? weight(group, first + row, 0, y * s.kernel_w + x) : 0.0f;
      };
      const int64_t rows = std::min<int64_t>(s.tuning[0], outputs - first);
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
  const int64_t panel = ReadsInPlace(s) ? 0 : Depth(s) * std::min<int64_t>(s.tuning[1], s.OutPixels());
  const uint64_t front = IsGray(s) && !ReadsInPlace(s) ? 4 * GrayImage(s).floats : TapsSize(s);
  return GroupScratchSize(s) + front + 4 * panel;
}

bool TiledGemmConvFits(const ConvShape& s) {
  return s.tuning[0] % 8 == 0 && s.tuning[1] % 10 == 0 && s.tuning[2] % 4 == 0;
}

uint64_t GemmConvStoredWeightSize(const ConvShape& s) { return 4 * s.group * Rows(s) * StoredDepth(s); }

void GemmConvRepack(const ConvShape& s, const float* stored, float* packed) {
  const int64_t rows = Rows(s), channels = base::RoundUp(s.GroupInputs(), 4), taps = s.Taps();
  const int64_t block_rows = s.tuning[0], block_channels = s.tuning[2];
  const auto weight = [&](int64_t group, int64_t output, int64_t channel, int64_t tap) {
    // Blocks of rows, in them blocks of channels, in them bands of 8 rows and perhaps one of 4.
    const int64_t top = output / block_rows * block_rows, height = std::min(block_rows, rows - top);
    const int64_t left = channel / block_channels * block_channels, width = std::min(block_channels, channels - left);
    const int64_t band = (output - top) / 8 * 8, band_rows = std::min<int64_t>(8, height - band);
    const int64_t row = output - top - band, column = channel - left;
    return stored[((group * rows + top) * channels + left * height + band * width) * taps +
                  ((column / 4 * taps + tap) * 4 + column % 4) * band_rows + row];
  };
  Pack(s, weight, packed);
}

int GemmConvForward(const ConvShape& s, const ConvData& d) { return Forward<Ending::kNone>(s, d); }
int GemmConvForwardRelu(const ConvShape& s, const ConvData& d) { return Forward<Ending::kRelu>(s, d); }
int GemmConvForwardRelu6(const ConvShape& s, const ConvData& d) { return Forward<Ending::kRelu6>(s, d); }

}  // namespace vrk
