#include "network/runtime/compiler/algorithms.h"

#include <algorithm>

#include "base/numeric.h"
#include "network/runtime/kernels/convolution/gemm_conv.h"

namespace vrk {
namespace {

using Tuning = std::vector<int32_t>;

bool HasKernel(const ConvShape& s, int side) { return s.kernel_h == side && s.kernel_w == side; }
bool HasStride(const ConvShape& s, int stride) { return s.stride_h == stride && s.stride_w == stride; }
bool IsPlainWindow(const ConvShape& s) { return s.dilation_h == 1 && s.dilation_w == 1 && s.activation != kRelu6; }

bool DepthwiseSuits(const ConvShape& s) {
  return s.group == s.c && s.group == s.outputs && IsPlainWindow(s) && s.border == kZeroBorder;
}
bool GemmDirectSuits(const ConvShape& s) {
  return HasKernel(s, 1) && HasStride(s, 1) && s.pad_h == 0 && s.pad_w == 0 && s.group == 1;
}
// Winograd wins over the other ways wherever its tiles are mostly filled.
template <int kLeast>  // output rows and columns
bool WinogradSuits(const ConvShape& s) {
  return HasKernel(s, 3) && HasStride(s, 1) && IsPlainWindow(s) && s.group == 1 && std::min(s.c, s.outputs) >= 3 &&
         std::min(s.out_h, s.out_w) >= kLeast;
}
bool DirectSuits(const ConvShape& s) {
  return s.border == kMirroredBorder && (HasKernel(s, 3) || HasKernel(s, 5)) && (HasStride(s, 1) || HasStride(s, 2)) &&
         IsPlainWindow(s);
}
bool GemmSuits(const ConvShape& s) { return s.border == kZeroBorder; }

int32_t R4(int32_t x) { return base::RoundUp(x, 4); }

Tuning NoTuning(const ConvShape&) { return {}; }
Tuning TuneGemm(const ConvShape& s) {
  const auto words = GemmConvTuning(s);
  return {words.begin(), words.end()};
}
template <int kColumns>
Tuning TuneTileGemm(const ConvShape& s) {
  return {std::min(base::RoundUp(s.GroupOutputs(), 8), 32), kColumns, R4(s.GroupInputs())};
}
Tuning TuneDirect(const ConvShape& s) { return {std::min(R4(s.GroupInputs()), 64), 8, 16}; }
template <int kLimit>  // output rows and columns of a block: eight tiles with their border
Tuning TuneWinograd(const ConvShape& s) {
  return {kLimit, kLimit, std::min(R4(s.c), 128), std::min(R4(s.outputs), 64)};
}

template <int kTile>  // whole rows of tiles, about 50 of them in a block
Tuning TuneWinogradRows(const ConvShape& s) {
  const int32_t cols = std::clamp((s.out_w + kTile - 1) / kTile, 1, 50), rows = 50 / cols;
  return {rows * kTile + 2, cols * kTile + 2, std::min(R4(s.c), 128), std::min(R4(s.outputs), 64)};
}

struct Algorithm {
  const char* member;
  bool (*suits)(const ConvShape&);  // null: only when it is named
  Tuning (*tuning)(const ConvShape&);
};

constexpr Algorithm kAlgorithms[] = {
    // the first that suits
    {"depthwise", DepthwiseSuits, NoTuning},
    {"gemmdirect", GemmDirectSuits, NoTuning},
    {"winograd.b6f3", WinogradSuits<24>, TuneWinogradRows<6>},
    {"winograd.b4f3", WinogradSuits<5>, TuneWinogradRows<4>},
    {"directconv", DirectSuits, TuneDirect},
    {"gemm", GemmSuits, TuneGemm},
    {"tilegemm", nullptr, TuneTileGemm<50>},
    {"tilegemm.cto4c", nullptr, TuneTileGemm<48>},
    {"directconv.cto4c", nullptr, TuneDirect},
    {"winograd.b2f3", nullptr, TuneWinograd<18>},
    {"winograd.b2f5", nullptr, TuneWinograd<20>},
    {"winograd.b2f5s2", nullptr, TuneWinograd<35>},
    {"winograd.b3f2", nullptr, TuneWinograd<25>},
    {"winograd.b4f5", nullptr, TuneWinograd<36>},
    {"winograd.b7f3", nullptr, TuneWinograd<58>},
};

}  // namespace

ConvChoice ChooseConvolution(const ConvShape& shape, std::string_view member) {
  const auto* row = std::ranges::find_if(kAlgorithms, [&](const Algorithm& row) {
    return member.empty() ? row.suits && row.suits(shape) : row.member == member;
  });
  if (row == std::end(kAlgorithms)) return {};
  const Tuning tuning = row->tuning(shape);
  return {std::string("VRK3.arm64.fp32.convolution.") + row->member, {tuning.begin(), tuning.end()}};
}

}  // namespace vrk
