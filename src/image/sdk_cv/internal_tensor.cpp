// The internal engine: element types, layouts and normalisation.
#include <cmath>
#include <type_traits>

#include "image/sdk_cv/internal_engine.h"
#include "image/sdk_cv/planes.h"
#include "image/sdk_cv/runs.h"

namespace sdk_cv {
namespace {

// Between bytes and floats, without rounding.
template <class In, class Out>
int ConvertType(const IMat& in, IMat& out) {
  ForRuns<In, Out>(in, out, [](const In* from, Out* to, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      if constexpr (std::is_same_v<In, float>) {
        to[i] = LowByte(from[i]);
      } else {
        // Bytes keep their value and are not scaled: 200 becomes 200.0.
        to[i] = from[i];
      }
    }
  });
  return 0;
}

// Input dimensions 1 to 3 become the output dimensions D1 to D3.
template <int D1, int D2, int D3, class T>
void Permute(const IMat& in, IMat& out) {
  // Steps are distances in bytes, so padding needs no special care here. Take 3 channels, 4 rows
  // and 5 columns of floats going from NCHW to NHWC, dense. Channel 1, row 2, column 3 is read at
  // 1*80 + 2*20 + 3*4 = 132 and written at 1*4 + 2*60 + 3*12 = 160.
  const DimArray &from = in.Steps(), &to = out.Steps();
  for (int n = 0; n < in.Number(); ++n) {
    for (ptrdiff_t i = 0; i < in.Dim(1); ++i) {
      for (ptrdiff_t j = 0; j < in.Dim(2); ++j) {
        const uint8_t* source = in.Data(n) + i * from[1] + j * from[2];
        uint8_t* target = out.Data(n) + i * to[D1] + j * to[D2];
        for (ptrdiff_t k = 0; k < in.Dim(3); ++k) {
          *reinterpret_cast<T*>(target + k * to[D3]) = *reinterpret_cast<const T*>(source + k * from[3]);
        }
      }
    }
  }
}

template <int D1, int D2, int D3>
int ConvertLayout(const IMat& in, IMat& out) {
  CheckContiguous(in, out);
  // Elements are moved and never computed with, so their size is enough to choose a type; floats
  // travel as uint32_t.
  switch (ElementSize(in.ElemType())) {
    case 1:
      Permute<D1, D2, D3, uint8_t>(in, out);
      break;
    case 2:
      Permute<D1, D2, D3, uint16_t>(in, out);
      break;
    case 4:
      Permute<D1, D2, D3, uint32_t>(in, out);
      break;
    case 8:
      Permute<D1, D2, D3, uint64_t>(in, out);
      break;
  }
  return 0;
}

// Calls body(input plane, output plane, channel) for every plane of two dense images, or once for two tensors.
template <class Body>
void ForChannels(const IMat& in, const IMat& out, Body body) {
  if (!in.IsImage()) return body(in, out, 0);
  const bool planar = InfoOf(in.Format()).layout == PixelLayout::kPlanar;
  for (int i = 0; i < in.Number(); ++i) {
    for (int c = 0; c < in.Channels(); ++c) {
      // A planar image is cut into regions of one channel. Otherwise the region is the whole
      // packed image for each c, which is right only with a single channel; CheckPlanes has to
      // refuse the rest beforehand.
      const DimArray start{i, planar ? c : 0, 0, 0}, size{1, planar ? 1 : in.Rows(), in.Dim(2), in.Dim(3)};
      body(in.Region(start, size), out.Region(start, size), c);
    }
  }
}

// Interleaved channels cannot be told apart by the loops over runs, so a packed image passes only
// with one channel. The two strings are the messages for a tensor that is not float and for a
// packed image.
void CheckPlanes(const IMat& in, const char* no_tensor, const char* no_packed) {
  base::Check(in.IsImage() || in.ElemType() == ELEMENT_TYPE_FLOAT, no_tensor);
  base::Check(!in.IsImage() || in.Channels() == 1 || InfoOf(in.Format()).layout == PixelLayout::kPlanar, no_packed);
}

template <class In>
int Normalize(const IMat& in, IMat& out, const Vec<double, 4>& mean, const Vec<double, 4>& std) {
  if (!in.Contiguous() || !out.Contiguous()) {  // one mean for all channels
    // Channels play no part on this path, so it needs no CheckPlanes. It computes in double and
    // rounds once, while the dense path computes in float, so last digits may differ.
    ForRuns<In, float>(in, out, [&](const In* from, float* to, size_t count) {
      for (size_t i = 0; i < count; ++i) to[i] = static_cast<float>((from[i] - mean[0]) / std[0]);
    });
    return 0;
  }
  CheckPlanes(in, "!\"pixel_norm_uchar_general NotImplemented\"",
              "!\"normalizing packed-format image is not implemented by ENGINE_INTERNAL\"");
  ForChannels(in, out, [&](const IMat& plane, const IMat& result, int channel) {
    // Mean and deviation have four entries, so a planar image may have at most four channels. A
    // tensor arrives once, with channel 0. With mean and deviation 127.5, the byte 255 becomes 1
    // and 0 becomes -1.
    const auto m = static_cast<float>(mean[channel]), s = static_cast<float>(std[channel]);
    ForRuns<In, float>(plane, result, [&](const In* from, float* to, size_t count) {
      for (size_t i = 0; i < count; ++i) to[i] = (from[i] - m) / s;
    });
  });
  return 0;
}

// To mean 0 and sample deviation 1. Sums in single precision would give a bright constant frame a deviation.
template <class In>
void Standardize(const IMat& in, const IMat& out) {
  // Byte sums are exact integers. A square is at most 65025, so 64 bits suffice for more than
  // 10^14 elements. Floats are summed in double.
  std::conditional_t<std::is_integral_v<In>, uint64_t, double> sum = 0, squares = 0;
  double total = 0;
  // The first pass only reads: the input stands in for the output too, and that pointer is
  // ignored. The sums gather over all runs before anything is written.
  ForRuns<In, In>(in, in, [&](const In* from, const In*, size_t count) {
    total += static_cast<double>(count);
    for (size_t i = 0; i < count; ++i) {
      const decltype(sum) value = from[i];
      sum += value;
      squares += value * value;
    }
  });
  // For the bytes 1, 2, 3 the sum is 6 and the squares add up to 14. That gives mean 2 and
  // variance (14 - 6*2) / 2 = 1, so the results are close to -1, 0 and 1.
  const double mean = sum / total, variance = (squares - sum * mean) / (total - 1);
  const auto m = static_cast<float>(mean);
  // Rounding can leave the variance slightly below zero, and its root would be NaN. The small
  // addend keeps the divisor above zero, so a plane of equal bytes becomes 0 instead of 0/0.
  const float deviation = static_cast<float>(std::sqrt(variance < 0 ? 0 : variance)) + 0.000001f;
  ForRuns<In, float>(in, out, [&](const In* from, float* to, size_t n) {
    for (size_t i = 0; i < n; ++i) to[i] = (from[i] - m) / deviation;
  });
}

template <class In>
int ZscoreNormalize(const IMat& in, IMat& out) {
  if (!in.Contiguous() || !out.Contiguous()) {  // everything together
    Standardize<In>(in, out);
    return 0;
  }
  CheckPlanes(in, "!\"pixel_zscore_norm_uchar_general NotImplemented\"",
              "!\"zscore-normalizing packed-format image is not implemented by ENGINE_INTERNAL\"");
  // Each plane of an image gets its own mean and deviation; a dense tensor is treated as one
  // plane.
  ForChannels(in, out, [](const IMat& plane, const IMat& result, int) { Standardize<In>(plane, result); });
  return 0;
}

// The numbers tell where input dimensions 1 to 3 go. From NCHW, C goes to place 3, H to 1 and W to
// 2.
constexpr EngineFunction<std::pair<DataLayout, DataLayout>> kCvtLayout[] = {
    {{{NCHW, NHWC}}, ConvertLayout<3, 1, 2>},
    {{{NHWC, NCHW}}, ConvertLayout<2, 3, 1>},
};
constexpr EngineFunction<std::pair<ElementType, ElementType>> kCvtType[] = {
    {{{ELEMENT_TYPE_UINT8, ELEMENT_TYPE_FLOAT}}, ConvertType<uint8_t, float>},
    {{{ELEMENT_TYPE_FLOAT, ELEMENT_TYPE_UINT8}}, ConvertType<float, uint8_t>},
};
// Keyed by element type alone, so the layout of an image has to be judged at run time, by
// CheckPlanes.
constexpr EngineFunction<ElementType, const Vec<double, 4>&, const Vec<double, 4>&> kNormalize[] = {
    {{ELEMENT_TYPE_UINT8}, Normalize<uint8_t>},
    {{ELEMENT_TYPE_FLOAT}, Normalize<float>},
};
constexpr EngineFunction<ElementType> kZscoreNormalize[] = {
    {{ELEMENT_TYPE_UINT8}, ZscoreNormalize<uint8_t>},
    {{ELEMENT_TYPE_FLOAT}, ZscoreNormalize<float>},
};

}  // namespace

void AddTensorOperations(ImageEngine& engine) {
  engine.cvt_layout = kCvtLayout;
  engine.cvt_type = kCvtType;
  engine.normalize = kNormalize;
  engine.zscore_normalize = kZscoreNormalize;
}

}  // namespace sdk_cv
