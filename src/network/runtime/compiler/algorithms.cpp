/*
 * Chooses the kernel type for a convolution and the tuning words that go with it. A table in order
 * of preference joins each member to a test of the shape and to a function that sizes its blocks.
 * The search writes a row's tuning into its own copy of the shape, then asks the member whether it
 * takes that shape, and goes on to the next row if it does not.
 */
#include "network/runtime/compiler/algorithms.h"

#include <algorithm>

#include "base/numeric.h"
#include "network/runtime/compiler/line.h"
#include "network/runtime/kernels/convolution/gemm_conv.h"

namespace vrk {
namespace {

using Tuning = std::vector<int32_t>;

// What a member can compute, its own row tells. Among several that can, these make the choice.
bool HasZeroBorder(const ConvShape& s) { return s.border == kZeroBorder; }
bool IsPlainWindow(const ConvShape& s) { return HasZeroBorder(s) && s.dilation_h == 1 && s.dilation_w == 1; }
bool IsMirrored(const ConvShape& s) { return s.border == kMirroredBorder; }
bool HasOneGroup(const ConvShape& s) { return s.group == 1; }
// Winograd wins over the other ways wherever its tiles are mostly filled.
template <int kLeast>  // output rows and columns
bool FillsTiles(const ConvShape& s) {
  // With 16 channels, 32 outputs and an output of 20 x 40, the least side is 20: too small for a
  // limit of 24, enough for one of 5.
  return std::min(s.c, s.outputs) >= 3 && std::min(s.out_h, s.out_w) >= kLeast;
}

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
  // An output 56 wide in tiles of 6 gives 10 columns and 5 rows, so a block of 32 x 62 with the
  // border of 2. The cap of 50 on the columns keeps the rows at 1 or more.
  const int32_t cols = std::clamp((s.out_w + kTile - 1) / kTile, 1, 50), rows = 50 / cols;
  return {rows * kTile + 2, cols * kTile + 2, std::min(R4(s.c), 128), std::min(R4(s.outputs), 64)};
}

struct Algorithm {
  const char* name;
  const ConvMember& member;
  bool (*suits)(const ConvShape&);  // null: only when it is named
  Tuning (*tuning)(const ConvShape&);
};

// Where both Winograd tests hold, as for 24 x 24 outputs, the order alone prefers the larger tile.
constexpr Algorithm kAlgorithms[] = {
    // the first that suits
    {"depthwise", kConvDepthwise, IsPlainWindow, NoTuning},
    {"gemmdirect", kConvGemmDirect, HasOneGroup, NoTuning},
    {"winograd.b6f3", kConvWinogradB6F3, FillsTiles<24>, TuneWinogradRows<6>},
    {"winograd.b4f3", kConvWinogradB4F3, FillsTiles<5>, TuneWinogradRows<4>},
    {"directconv", kConvDirect, IsMirrored, TuneDirect},
    {"gemm", kConvGemm, HasZeroBorder, TuneGemm},
    {"tilegemm", kConvTileGemm, nullptr, TuneTileGemm<50>},
    {"tilegemm.cto4c", kConvTileGemmCto4c, nullptr, TuneTileGemm<48>},
    {"directconv.cto4c", kConvDirectCto4c, nullptr, TuneDirect},
    {"winograd.b2f3", kConvWinogradB2F3, nullptr, TuneWinograd<18>},
    {"winograd.b2f5", kConvWinogradB2F5, nullptr, TuneWinograd<20>},
    {"winograd.b2f5s2", kConvWinogradB2F5S2, nullptr, TuneWinograd<35>},
    {"winograd.b3f2", kConvWinogradB3F2, nullptr, TuneWinograd<25>},
    {"winograd.b4f5", kConvWinogradB4F5, nullptr, TuneWinograd<36>},
    {"winograd.b7f3", kConvWinogradB7F3, nullptr, TuneWinograd<58>},
};

}  // namespace

ConvChoice ChooseConvolution(ConvShape shape, std::string_view name) {
  for (const Algorithm& row : kAlgorithms) {
    // A given name bypasses the test of the shape, which is how the rows without one are reached.
    if (name.empty() ? !row.suits || !row.suits(shape) : row.name != name) continue;
    const Tuning tuning = row.tuning(shape);
    std::ranges::copy(tuning, shape.tuning);
    if (!row.member.Takes(shape) || !row.member.Find(shape)) continue;
    // Without padding no window reaches past the edge, so a member that ignores the border word
    // still gives the right result.
    if (IsMirrored(shape) && (shape.pad_h || shape.pad_w) && row.member.border_word == BorderWord::kUnread)
      throw CompileError{std::string(row.name) + " pads with zeros only"};
    return {std::string("VRK3.arm64.fp32.convolution.") + row.name, {tuning.begin(), tuning.end()}};
  }
  // A named member that refuses the shape ends here too, since no other row has its name.
  throw CompileError{(name.empty() ? "no convolution kernel can" : std::string(name) + " cannot") + " compute this"};
}

}  // namespace vrk
