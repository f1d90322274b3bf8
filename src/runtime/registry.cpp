/*
 * Holds the fixed table that links the type name of a kernel to its limits and its maker, and
 * looks rows up by exact name.
 */
#include "runtime/registry.h"

#include <algorithm>

#include "runtime/kernels/convolution.h"
#include "runtime/kernels/copy.h"
#include "runtime/kernels/elementwise.h"

namespace vrk {
namespace {

using enum Layouts;
using enum Fixed;

// Find takes the first row whose type matches, so a second row with the same name would never be
// reached.
constexpr KernelRow kKernels[] = {
    // type, fewest and most inputs, outputs, layouts, what is fixed, maker
    {"VRK3.arm64.fp32.convolution.depthwise", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvDepthwise>},
    {"VRK3.arm64.fp32.convolution.gemm", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvGemm>},
    {"VRK3.arm64.fp32.convolution.gemmdirect", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvGemmDirect>},
    {"VRK3.fp32.copy", 1, 1, 1, kAny, kNothing, Make<CopyKernel>},
    {"VRK3.fp32.relu", 1, 1, 1, kBlocked, kNothing, Make<ElementKernel<ReluNc4hw4>>},
};

}  // namespace

// The view and the pointers from Find stay valid for the whole program, since the table is
// constant.
std::span<const KernelRow> KernelRegistry::Rows() { return kKernels; }

const KernelRow* KernelRegistry::Find(std::string_view type) {
  const KernelRow* row = std::ranges::find(kKernels, type, &KernelRow::type);
  return row == std::end(kKernels) ? nullptr : row;
}

}  // namespace vrk
