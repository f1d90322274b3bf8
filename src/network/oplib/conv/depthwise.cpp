// Depthwise convolution, 3 x 3 at stride 1 or 2. Four planes at a time are joined into pixels of four lanes, with their
// border; the kernel filters these, and the result is split into planes again.
#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/core_type.h"
#include "network/kernels/panels.h"
#include "network/oplib/conv/schedule.h"
#include "network/oplib/planes.h"

namespace oplib::conv {
namespace {

// Four channels of 9 taps, which is also the distance between the packed weights of two blocks.
constexpr int64_t kBlockWeights = 4 * 9;

// A worker's joined input and output. The reported size rounds the output up to 4 columns and 4 rows, at stride 2 to 3.
uint64_t ScratchBytes(const Conv& conv) {
  // Forward lays out its buffers by the exact extents. These are never larger than the rounded
  // ones, so input and output both fit into the slot.
  const int64_t rows = base::RoundUp<int64_t>(conv.out_h, conv.stride_h == 1 ? 4 : 3), cols = RoundUp4(conv.out_w);
  return FloatBytes(4, conv.RowsUnder(rows), conv.ColumnsUnder(cols)) + FloatBytes(4, rows, cols);
}

uint64_t convolution_depthwise3x3_get_workspace_size(const Conv& conv, int threads) {
  // With several threads, 10 channels make 3 blocks and add 192 bytes.
  const uint64_t reserve = threads > 1 ? 64 * DivideUp(conv.c, 4) : 0;
  return Bytes(threads, ScratchBytes(conv)) + reserve;
}

uint64_t convolution_depthwise3x3_get_packed_weight_size(const Conv& conv) {
  // A last block that is not full takes the room of a full one: 10 channels need 3 * 36 = 108
  // floats.
  return conv.HasKernel(3) ? FloatBytes(DivideUp(conv.c, 4), kBlockWeights) : 0;
}

void convolution_depthwise3x3_prepack_weights(const Conv& conv, int, const float* raw, float* packed) {
  const auto weight = [&](int64_t channel, int64_t tap) { return raw[9 * channel + tap]; };
  // PackBand returns where the next band starts. Forward looks for block i at i * kBlockWeights,
  // so the order and the size of the bands must stay as they are.
  for (int64_t first = 0; first < conv.c; first += 4) packed = kernels::PackBand(first, conv.c, 4, 9, weight, packed);
}

template <DsconvFn* kKernel>
void Forward(const OpContext& context, const Conv& conv, const ConvData& data) {
  const int64_t rows = conv.RowsUnder(conv.out_h), cols = conv.ColumnsUnder(conv.out_w);
  const int64_t flags = kernels::DetectCoreType() == 1 ? int64_t{kDsconvInOrder} : 0;
  const Area scratch{.offset = 0, .slot = ScratchBytes(conv)};
  // Blocks write to separate output planes and workers have separate scratch, so the blocks can
  // run in any order.
  ForItems(context, Pool::kStatic, DivideUp(conv.c, 4), [&](int64_t block, int worker) {
    const int64_t first = 4 * block;
    // Of 10 channels, the third block starts at 8 and has 2.
    const int count = std::min<int64_t>(conv.c - first, 4);
    float* const in = scratch.At(data.workspace, worker);
    float* const out = in + 4 * rows * cols;
    // The kernel gets four biases even for a block that is not full. Copying `count` of them keeps
    // the read within the caller's array and leaves 0 in the spare lanes.
    float bias[4] = {};
    std::copy_n(data.bias + first, count, bias);
    // The window starts at minus the pads, so the border is joined together with the image and the
    // kernel needs no special case for edges.
    JoinWindow(data.in + first * conv.h * conv.w, count, conv.h, conv.w, -conv.pad_h, -conv.pad_w, rows, cols, 0, in);
    kKernel(in, conv.out_h, conv.out_w, cols, conv.out_w, data.weights + block * kBlockWeights, bias, out, flags);
    // Splitting `count` planes drops the spare lanes, which have no plane in the output.
    SplitWindow(out, conv.out_w, count, conv.out_h, conv.out_w, data.out + first * conv.Pixels());
  });
}

constexpr auto convolution_depthwise3x3_s1_forward_parallel = Forward<dsconv_f3s1>;
constexpr auto convolution_depthwise3x3_s2_forward_parallel = Forward<dsconv_f3s2>;
constexpr auto convolution_depthwise3x3_s1_forward = OnCaller<Forward<dsconv_f3s1>>;
constexpr auto convolution_depthwise3x3_s2_forward = OnCaller<Forward<dsconv_f3s2>>;

template <ForwardFn* kStride1, ForwardFn* kStride2>
void ByStride(const OpContext& context, const Conv& conv, const ConvData& data) {
  (conv.stride_h == 1 ? kStride1 : kStride2)(context, conv, data);
}

}  // namespace

// The stride alone can pick the forward, because `supported` admits no shape but 3 x 3 at stride 1
// or 2.
const Algorithm kDepthwise = {
    .supported = [](const Conv& conv) { return conv.Is(3, 1) || conv.Is(3, 2); },
    .workspace_size = convolution_depthwise3x3_get_workspace_size,
    .packed_size = convolution_depthwise3x3_get_packed_weight_size,
    .prepack = convolution_depthwise3x3_prepack_weights,
    .forward = ByStride<convolution_depthwise3x3_s1_forward, convolution_depthwise3x3_s2_forward>,
    .forward_parallel =
        ByStride<convolution_depthwise3x3_s1_forward_parallel, convolution_depthwise3x3_s2_forward_parallel>,
};

}  // namespace oplib::conv
