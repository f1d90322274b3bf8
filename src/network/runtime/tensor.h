// The tensors of a network, and the status codes of the runtime.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "base/numeric.h"
#include "network/kernels/limits.h"

namespace vrk {

enum Status : int {
  kOk = 0,
  kNoMemory = -1,
  kInvalidData = -4,     // bad argument, container, parameters or constants
  kRejectedValue = -10,  // unknown option, or a parameter value that a kernel cannot compute
  kBadShape = -11,       // empty shapes, or inputs that do not fit together
};

using kernels::kMaxBlockBytes, kernels::kMaxElements, kernels::kMaxExtent;

enum class Layout : uint8_t {
  kPlain = 1,     // NCHW
  kBlocked = 2,   // NC4HW4: element (n, c, y, x) at ((n * ceil(C / 4) + c / 4) * H * W + y * W + x) * 4 + c % 4
  kBlocked8 = 3,  // NC8HW8, only for codes
};

constexpr int64_t PadChannels(Layout layout, int64_t channels) {
  return base::RoundUp<int64_t>(channels, layout == Layout::kPlain ? 1 : layout == Layout::kBlocked ? 4 : 8);
}

// The codes of sdk_cv::ElementType.
enum class Element : uint8_t { kCode = 1, kFloat = 10 };

// Extents N, C, H, W.
using Dims = std::array<int64_t, 4>;

// What the 8-bit codes of a tensor stand for: code * scale + minimum.
struct CodeRange {
  float scale = 1;
  float minimum = 0;
  uint32_t zero_point = 0;
  uint32_t bits = 8;
};

struct RuntimeTensor {
  std::string name;
  Dims dims{1, 1, 1, 1};
  Layout layout = Layout::kBlocked;
  Element element = Element::kFloat;
  CodeRange codes;
  bool keep = false;  // memory of its own: readable between runs
  void* data = nullptr;

  float* Data() const { return static_cast<float*>(data); }
  uint8_t* Codes() const { return static_cast<uint8_t*>(data); }

  // kBadShape for an extent below 1, kInvalidData beyond the limits; the old extents stay then.
  int SetDims(int64_t n, int64_t c, int64_t h, int64_t w);
  int SetDims(const Dims& d) { return SetDims(d[0], d[1], d[2], d[3]); }

  bool IsPlain() const { return layout == Layout::kPlain; }
  int64_t PaddedChannels() const { return PadChannels(layout, dims[1]); }
  int64_t Elements() const { return dims[0] * dims[1] * dims[2] * dims[3]; }
  int64_t PaddedElements() const { return dims[0] * PaddedChannels() * dims[2] * dims[3]; }
  // Of an element of a float tensor.
  int64_t Offset(int64_t n, int64_t c, int64_t y, int64_t x) const {
    if (IsPlain()) return ((n * dims[1] + c) * dims[2] + y) * dims[3] + x;
    return (((n * PaddedChannels() / 4 + c / 4) * dims[2] + y) * dims[3] + x) * 4 + c % 4;
  }
  int64_t PaddedBytes() const { return PaddedElements() * (element == Element::kFloat ? 4 : 1); }
};

}  // namespace vrk
