/*
 * Ties the type names stored in a network to the code that computes them. It is one constant
 * table, searched by name, and nothing registers itself at run time. RuntimeImp::AddKernel finds
 * the row, checks the tensor counts, calls the maker, compares the layouts and then initializes
 * the kernel. The layer keeps its row: later reshapes compare the extents it declares fixed, and
 * the sharing of work between layers goes by its role. A new kernel therefore needs a row here,
 * and a wrong entry in it changes what is accepted or merged, not just what is found.
 */
#include "network/runtime/registry.h"

#include <algorithm>

#include "network/runtime/kernels/convolution/convolution.h"
#include "network/runtime/kernels/copy.h"
#include "network/runtime/kernels/correlation.h"
#include "network/runtime/kernels/elementwise.h"
#include "network/runtime/kernels/fc.h"
#include "network/runtime/kernels/interp.h"
#include "network/runtime/kernels/lstm.h"
#include "network/runtime/kernels/matmul.h"
#include "network/runtime/kernels/movement.h"
#include "network/runtime/kernels/pooling.h"
#include "network/runtime/kernels/regions.h"
#include "network/runtime/kernels/scale.h"
#include "network/runtime/kernels/slice.h"
#include "network/runtime/kernels/spatial.h"
#include "network/runtime/kernels/statistics.h"

namespace vrk {
namespace {

using enum Layouts;
using enum Fixed;
using enum Role;

// By the files in kernels/ that hold them.
// clang-format off
constexpr KernelRow kKernels[] = {  // type, fewest and most inputs, outputs, layouts, what is fixed, maker, role
    // convolution/convolution.h
    {"VRK3.arm64.fp32.convolution.depthwise", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvDepthwise>},
    {"VRK3.arm64.fp32.convolution.directconv", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvDirect>},
    {"VRK3.arm64.fp32.convolution.directconv.cto4c", 1, 1, 1, kPlainToBlocked, kChannels, MakeConvolution<kConvDirectCto4c>},
    {"VRK3.arm64.fp32.convolution.gemm", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvGemm>},
    {"VRK3.arm64.fp32.convolution.gemmdirect", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvGemmDirect>},
    {"VRK3.arm64.fp32.convolution.tilegemm", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvTileGemm>},
    {"VRK3.arm64.fp32.convolution.tilegemm.cto4c", 1, 1, 1, kPlainToBlocked, kChannels, MakeConvolution<kConvTileGemmCto4c>},
    {"VRK3.arm64.fp32.convolution.winograd.b2f3", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB2F3>},
    {"VRK3.arm64.fp32.convolution.winograd.b2f5", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB2F5>},
    {"VRK3.arm64.fp32.convolution.winograd.b2f5s2", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB2F5S2>},
    {"VRK3.arm64.fp32.convolution.winograd.b3f2", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB3F2>},
    {"VRK3.arm64.fp32.convolution.winograd.b4f3", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB4F3>},
    {"VRK3.arm64.fp32.convolution.winograd.b4f5", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB4F5>},
    {"VRK3.arm64.fp32.convolution.winograd.b6f3", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB6F3>},
    {"VRK3.arm64.fp32.convolution.winograd.b7f3", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kConvWinogradB7F3>},
    {"VRK3.fp32.deconv", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kDeconv>},
    {"VRK3.fp32.deconv.original_filter", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kDeconvOriginalFilter>},
    {"VRK3.fp32.deconv_with_group", 1, 1, 1, kBlocked, kChannels, MakeConvolution<kDeconvWithGroup>},
    // copy.h
    {"VRK3.fp32.copy", 1, 1, 1, kAny, kNothing, Make<CopyKernel>},
    // correlation.h
    {"VRK3.fp32.correlation1d", 2, 2, 1, kBlocked, kNothing, Make<Operator<Correlation1d, Correlation1dScratchSize>>},
    {"VRK3.fp32.correlation2d", 2, 2, 1, kBlocked, kNothing, Make<Correlation2dKernel>},
    // elementwise.h
    {"VRK3.fp32.add", 2, 2, 1, kBlocked, kNothing, Make<PairKernel<AddNc4hw4>>, kAddition},
    {"VRK3.fp32.log", 1, 1, 1, kBlocked, kNothing, Make<ElementKernel<LogNc4hw4>>},
    {"VRK3.fp32.mul", 2, 2, 1, kBlocked, kNothing, Make<PairKernel<MulForward>>},
    {"VRK3.fp32.power", 1, 1, 1, kAlike, kNothing, Make<ElementKernel<PowerNc4hw4, PowerFlat>>},
    {"VRK3.fp32.prelu_shared", 1, 1, 1, kBlocked, kNothing, Make<UnitKernel<Unit::kSharedSlope>>, kActivation},
    {"VRK3.fp32.prelu_std", 1, 1, 1, kBlocked, kChannels, Make<UnitKernel<Unit::kSlopes>>, kActivation},
    {"VRK3.fp32.relu", 1, 1, 1, kBlocked, kNothing, Make<UnitKernel<Unit::kRelu>>, kActivation},
    {"VRK3.fp32.relu6", 1, 1, 1, kAlike, kNothing, Make<ElementKernel<Relu6Nc4hw4, Relu6Flat, 1>>},
    {"VRK3.fp32.scales", 1, 1, 1, kBlocked, kNothing, Make<ElementKernel<ScalesForward>>},
    {"VRK3.fp32.sigmoid", 1, 1, 1, kAlike, kNothing, Make<ElementKernel<SigmoidNc4hw4, SigmoidNchw>>},
    {"VRK3.fp32.sqrt", 1, 1, 1, kBlocked, kNothing, Make<ElementKernel<SqrtNc4hw4>>},
    {"VRK3.fp32.sub", 2, 2, 1, kBlocked, kNothing, Make<PairKernel<SubForward>>},
    {"VRK3.fp32.tanh", 1, 1, 1, kBlocked, kNothing, Make<ElementKernel<TanhNc4hw4>>},
    // fc.h
    {"VRK3.fp32.fc", 1, 1, 1, kAlike, kImage, MakeFc<>},
    {"VRK3.fp32.fc_v2", 1, 1, 1, kBlocked, kImage, MakeFc<true>},
    {"VRK3.fp32.fc_v3", 1, 1, 1, kPlain, kImage, MakeFc<>},
    // interp.h
    {"VRK3.fp32.interp", 1, 2, 1, kBlocked, kNothing, Make<InterpKernel>},
    // lstm.h
    {"VRK3.fp32.lstm", 1, 3, 3, kPlain, kNothing, Make<LstmKernel>},
    {"VRK3.fp32.lstmcell", 1, 3, 2, kPlain, kNothing, Make<LstmCellKernel>},
    // matmul.h
    {"VRK3.fp32.matmul", 2, 2, 1, kBlocked, kNothing, Make<Operator<MatmulForward, MatmulScratchSize>>},
    // movement.h
    {"VRK3.fp32.mirror", 1, 1, 1, kAlike, kNothing, Make<EitherLayout<MirrorNc4hw4, MirrorNchw>>},
    {"VRK3.fp32.nnupsample", 1, 1, 1, kBlocked, kNothing, Make<Operator<NnUpsampleNc4hw4>>},
    {"VRK3.fp32.reflection_pad", 1, 1, 1, kBlocked, kNothing, Make<Operator<ReflectionPadNc4hw4>>},
    {"VRK3.fp32.reshape", 1, 1, 1, kBlocked, kNothing, Make<Operator<ReshapeNc4hw4, ReshapeScratchSize>>},
    {"VRK3.fp32.subpixeldown", 1, 1, 1, kBlocked, kNothing, Make<Operator<SubpixelForward<SubpixelDown>>>},
    {"VRK3.fp32.subpixelup", 1, 1, 1, kBlocked, kNothing, Make<Operator<SubpixelForward<SubpixelUp>>>},
    {"VRK3.fp32.tile", 1, 1, 1, kBlocked, kNothing, Make<Operator<TileForward>>},
    {"VRK3.fp32.transpose", 1, 1, 1, kAlike, kNothing, Make<EitherLayout<TransposeNc4hw4, TransposePlain>>},
    // pooling.h
    {"VRK3.fp32.pooling.max_f2s2_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMaxDispatch>>},
    {"VRK3.fp32.pooling.max_f3s1_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMaxF3S1>>},
    {"VRK3.fp32.pooling.max_f3s2_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMaxF3S2>>},
    {"VRK3.fp32.pooling.max_global_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMaxDispatch>>},
    {"VRK3.fp32.pooling.max_naive_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMaxDispatch>>},
    {"VRK3.fp32.pooling.mean_exclude_f2s2_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMeanExcludeDispatch>>},
    {"VRK3.fp32.pooling.mean_exclude_f3s1_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMeanExcludeF3S1>>},
    {"VRK3.fp32.pooling.mean_exclude_global_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMeanExcludeDispatch>>},
    {"VRK3.fp32.pooling.mean_exclude_naive_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMeanExcludeDispatch>>},
    {"VRK3.fp32.pooling.mean_include_pooling", 1, 1, 1, kBlocked, kNothing, Make<Operator<PoolMeanIncludeDispatch>>},
    // regions.h
    {"VRK3.fp32.prob_nms", 1, 1, 1, kBlocked, kNothing, Make<Operator<ProbNmsForward, ProbNmsScratchSize>>},
    {"VRK3.fp32.psroipooling", 2, 2, 1, kBlocked, kNothing, Make<Operator<PsRoiPoolingForward>>},
    {"VRK3.fp32.roialign", 2, 2, 1, kBlocked, kNothing, Make<Operator<RoiAlignForward>>},
    {"VRK3.fp32.roialignpooling", 2, 2, 1, kBlocked, kNothing, Make<Operator<RoiAlignPoolingForward>>},
    {"VRK3.fp32.roialignpoolingpod", 2, 2, 1, kAlike, kNothing, Make<EitherLayout<RoiAlignPodForwardNc4hw4, RoiAlignPodForwardNchw>>},
    {"VRK3.fp32.roipooling", 2, 2, 1, kBlocked, kNothing, Make<Operator<RoiPoolingForward>>},
    // scale.h
    {"VRK3.fp32.scale", 1, 2, 1, kBlocked, kNothing, Make<ScaleKernel>},
    // slice.h
    {"VRK3.fp32.concat", 1, kMany, 1, kBlocked, kNothing, Make<ConcatKernel>, kConcatenation},
    {"VRK3.fp32.slice", 1, 1, kMany, kBlocked, kNothing, Make<SliceKernel>},
    // spatial.h
    {"VRK3.fp32.draw_heatmap", 1, 1, 1, kBlockedToAny, kNothing, Make<EitherLayout<DrawHeatmapNc4hw4, DrawHeatmapNchw>>},
    {"VRK3.fp32.localconvolution", 2, 2, 1, kBlocked, kNothing, Make<Operator<LocalConvForward>>},
    {"VRK3.fp32.main_transform", 2, 2, 1, kBlocked, kNothing, Make<Operator<MainTransformForward>>},
    {"VRK3.fp32.roi_transform", 2, 2, 1, kBlocked, kNothing, Make<Operator<RoiTransformForward>>},
    {"VRK3.fp32.warp", 2, 2, 1, kBlocked, kNothing, Make<Operator<WarpForward>>},
    {"VRK3.fp32.windowgather", 2, 2, 1, kBlocked, kNothing, Make<Operator<WindowGatherNc4hw4>>},
    {"VRK3.fp32.windowscatter", 3, 3, 1, kBlocked, kNothing, Make<Operator<WindowScatterNc4hw4>>},
    // statistics.h
    {"VRK3.fp32.groupnorm", 1, 1, 1, kBlocked, kChannels, Make<GroupNormKernel>},
    {"VRK3.fp32.instance_norm", 1, 1, 1, kBlocked, kChannels, Make<InstanceNormKernel>},
    {"VRK3.fp32.mean", 1, 1, 1, kBlocked, kNothing, Make<Operator<MeanForward>>},
    {"VRK3.fp32.normalize", 1, 1, 1, kBlocked, kNothing, Make<NormalizeKernel>},
    {"VRK3.fp32.reduction", 1, 1, 1, kBlocked, kNothing, Make<Operator<ReductionForward>>},
    {"VRK3.fp32.softmax", 1, 1, 1, kAlike, kNothing, Make<SoftmaxKernel>},
    {"VRK3.fp32.topksoftmax", 1, 1, 1, kPlain, kNothing, Make<Operator<TopKSoftmax, TopKScratchSize>>},
    {"VRK3.fp32.variance", 1, 1, 1, kBlocked, kNothing, Make<Operator<VarianceForward, MeanScratchSize>>},
};
// clang-format on

}  // namespace

// A view of the table itself, not a copy, so it stays valid as long as the program runs, and its
// elements cannot be changed through it. The rows stand grouped by header and not sorted by name,
// so a binary search over them would fail. Several names may share one maker, as three of the
// maximum poolings do, so a maker does not identify a row. An upper count of kMany means no limit:
// a concatenation takes one input or more, and for a slice AddKernel asks for at least one output.
std::span<const KernelRow> KernelRegistry::Rows() { return kKernels; }

// The whole name has to match, with its case. Some names are the beginning of others, such as the
// direct convolution and its variant ending in cto4c, or fc and fc_v2, and these differ in the
// layouts they take, so a search by prefix could pick a kernel that misreads its tensors. The
// result points into the table and may be kept: each layer holds on to it for as long as it exists
// and reads layouts, fixed extents, role and name through it. The argument is needed just during
// the call.
const KernelRow* KernelRegistry::Find(std::string_view type) {
  // Compares the type field of each row in turn and stops at the first match, so each name must
  // stand in the table once; a second row of the same name could not be reached. The search is
  // linear, which costs little because AddKernel calls it once for each kernel while a network is
  // built, and running the network goes through the stored row instead. Searching an array gives a
  // plain pointer, which can be returned as it is.
  const KernelRow* row = std::ranges::find(kKernels, type, &KernelRow::type);
  // The end of the table is one past the last row and must not be read, so a failed search is
  // turned into null. Callers have to test for it before they touch the row: AddKernel does so
  // first of all and reports the unknown type by name, before any count is checked or kernel made.
  return row == std::end(kKernels) ? nullptr : row;
}

}  // namespace vrk
