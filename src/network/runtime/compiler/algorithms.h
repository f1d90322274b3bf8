// Which member of the convolution family computes a convolution.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

struct ConvChoice {
  std::string type;              // of the kernel
  std::vector<uint32_t> tuning;  // its own parameter words
};

// `name` is one of a member or empty: then the first that suits. Throws CompileError when none can compute it.
ConvChoice ChooseConvolution(ConvShape shape, std::string_view name);

}  // namespace vrk
