// Every member of the convolution family against the plain definition.
#include "network/runtime/kernels/convolution/convolution.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <sstream>
#include <vector>

#include "base/allocations.h"
#include "network/kernels/core_type.h"
#include "network/kernels/kernel_call.h"
#include "network/runtime/test_network.h"

namespace vrk {
namespace {

// One row of the family with the settings it is tested under. `row` refers to the function table
// of the member, and `error` is the bound for the absolute difference from the definition.
struct Member {
  // What stands before a comma is the kernel type; the rest only tells entries apart.
  const char* name;
  const ConvMember& row;
  std::array<int32_t, 4> tuning;
  float error = 1e-4f;
  bool plain_input = false;
};
const Member kMembers[] = {
    {"depthwise", kConvDepthwise, {}},
    {"directconv", kConvDirect, {4, 4, 8}},
    {"directconv, one tile", kConvDirect, {64, 20, 24}},
    {"directconv.cto4c", kConvDirectCto4c, {2, 4, 8}, 1e-4f, true},
    {"gemm", kConvGemm, {8, 10, 1 << 20}},
    {"gemm, large blocks", kConvGemm, {12, 50, 1 << 20}},
    {"gemmdirect", kConvGemmDirect, {}},
    {"tilegemm", kConvTileGemm, {8, 10, 4}},
    {"tilegemm.cto4c", kConvTileGemmCto4c, {16, 24, 1 << 20}, 1e-4f, true},
    {"winograd.b2f3", kConvWinogradB2F3, {6, 6, 8, 12}},
    {"winograd.b2f5", kConvWinogradB2F5, {10, 10, 8, 12}},
    {"winograd.b2f5s2", kConvWinogradB2F5S2, {11, 11, 8, 12}},
    {"winograd.b3f2", kConvWinogradB3F2, {7, 7, 8, 12}},
    {"winograd.b4f3", kConvWinogradB4F3, {10, 10, 8, 12}},
    {"winograd.b4f5", kConvWinogradB4F5, {12, 12, 8, 12}},
    {"winograd.b6f3", kConvWinogradB6F3, {14, 14, 8, 12}},
    {"winograd.b7f3", kConvWinogradB7F3, {16, 16, 8, 12}, 2e-3f},
};

struct Size {
  int h, w;
  // Implicit, so that a table entry can say 3 for 3 x 3.
  Size(int both) : h(both), w(both) {}
  Size(int h, int w) : h(h), w(w) {}
};
struct Case {
  const char* name;
  int c, h, w, outputs;
  Size kernel, stride = 1, pad = 0;
  int group = 1;
  Size dilation = 1;
  int n = 1;
  Size zeros = 0;  // rows and columns of zeros that the filter begins with
};
// The values follow the order of the fields: "5 x 5, stride 2" has 7 channels of 13 x 12, 9
// outputs, padding 2 and 1, one group, no dilation and 2 images. Many channel and output counts
// are no multiples of 4, which leaves the last block partly filled.
const Case kCases[] = {
    {"1 x 1", 5, 7, 9, 13, 1},
    {"1 x 1, 20 outputs", 8, 3, 7, 20, 1, 1, 0, 1, 1, 2},
    {"1 x 1 in groups", 8, 5, 5, 16, 1, 1, 0, 2, 1, 2},
    {"1 x 1, strides 2 and 3", 4, 7, 9, 4, 1, {2, 3}},
    {"3 x 3", 6, 11, 13, 13, 3, 1, {2, 1}, 1, 1, 2},
    {"3 x 3 on colours, stride 2", 3, 17, 23, 16, 3, 2, {0, 1}, 1, 1, 2},
    {"3 x 3 on colours, strides 1 and 2", 3, 9, 12, 16, 3, {1, 2}, {1, 0}, 1, {2, 1}},
    {"3 x 3 on colours, strides 2 and 1", 3, 9, 12, 16, 3, {2, 1}, 1},
    {"3 x 3 on colours, in 4 x 4", 3, 18, 24, 16, 4, 2, 1, 1, 1, 2, 1},
    {"1 x 1 on colours, stride 2", 3, 5, 8, 8, 1, 2},
    {"8 x 7 on gray, strides 4 and 3", 1, 27, 31, 2, {8, 7}, {4, 3}},
    {"3 x 3 on gray, dilated", 1, 9, 12, 5, 3, 1, {1, 2}, 1, {2, 3}, 2},
    {"5 x 5 on gray", 1, 7, 6, 9, 5, 1, {1, 2}},
    {"3 x 3, strides 3 and 2", 5, 11, 9, 13, 3, {3, 2}, 1},
    {"3 x 3, wide border", 3, 4, 3, 4, 3, 1, 2},
    {"3 x 3, two rows of 5 outputs", 3, 4, 7, 12, 3, 1, 0, 3},
    {"3 x 3 in odd groups", 12, 9, 8, 12, 3, 1, 1, 2, 1, 2},
    {"3 x 3, dilated", 4, 12, 10, 5, 3, 1, {2, 1}, 1, {3, 2}},
    {"2 x 2", 5, 11, 9, 13, 2, 1, {1, 0}, 1, 1, 2},
    {"5 x 5", 9, 11, 14, 5, 5, 1, {1, 2}, 1, 1, 2},
    {"5 x 5, stride 2", 7, 13, 12, 9, 5, 2, {2, 1}, 1, 1, 2},
    {"4 x 2", 5, 9, 9, 8, {4, 2}, {1, 2}, {2, 1}},
    {"depthwise 3 x 3", 6, 11, 13, 6, 3, 1, 1, 6, 1, 2},
    {"depthwise 3 x 3, one row", 4, 1, 9, 4, 3, 1, 1, 4},
    {"depthwise 3 x 3, wide border", 4, 4, 6, 4, 3, 1, {2, 1}, 4},
    {"depthwise 3 x 3, stride 2", 6, 11, 12, 6, 3, 2, 1, 6, 1, 2},
    {"depthwise 3 x 3, strides 3 and 2", 4, 11, 9, 4, 3, {3, 2}, 1, 4},
    {"depthwise 4 x 4, stride 2", 4, 12, 24, 4, 4, 2, 1, 4},
    {"depthwise 4 x 3, strides 1 and 2", 6, 8, 12, 6, {4, 3}, {1, 2}, {1, 0}, 6},
    {"depthwise 3 x 3 in 4 x 4", 6, 12, 11, 6, 4, 2, 1, 6, 1, 2, 1},
    {"depthwise 3 x 3 in 4 x 4, strides 2 and 1", 4, 8, 9, 4, 4, {2, 1}, 1, 4, 1, 1, 1},
    {"depthwise 4 x 3 in 4 x 4", 4, 8, 9, 4, 4, 2, 1, 4, 1, 1, {0, 1}},
    {"depthwise 3 x 3 in 4 x 4, no border", 4, 12, 12, 4, 4, 2, 0, 4, 1, 1, 1},
    {"depthwise 3 x 3 in 5 x 5", 4, 12, 11, 4, 5, 2, 2, 4, 1, 1, 2},
    {"depthwise 5 x 5", 6, 9, 15, 6, 5, 1, {2, 1}, 6, 1, 2},
    {"depthwise 5 x 5, small", 4, 3, 3, 4, 5, 1, 2, 4},
    {"depthwise 5 x 5, stride 2", 4, 9, 15, 4, 5, 2, {1, 2}, 4},
};

float Ended(float value, int activation) {
  if (activation != kNoActivation) value = std::max(value, 0.0f);
  return activation == kRelu6 ? std::min(value, 6.0f) : value;
}

// The input at a row or column outside the image, or -1 for zero.
int Border(int at, int size, int border) {
  if (at >= 0 && at < size) return at;
  // Mirrors about the edge pixel without repeating it: for size 5, row -1 becomes 1 and row 5
  // becomes 3. What still lies outside after one reflection counts as zero.
  const int mirrored = at < 0 ? -at : 2 * size - 2 - at;
  return border == kMirroredBorder && mirrored >= 0 && mirrored < size ? mirrored : -1;
}

// Place of a value in an image whose channels are interleaved in fours: with 10 pixels, channel 5
// at pixel 2 is at (1 * 10 + 2) * 4 + 1 = 49.
size_t Blocked(int pixels, int channel, int pixel) { return (channel / 4 * pixels + pixel) * 4 + channel % 4; }

// Random numbers for one convolution, and its sums before any activation.
struct Numbers {
  // `in` and `plain` hold the same numbers, blocked and in plain order, so that each member can be
  // handed the order it reads.
  GuardedFloats in, plain, raw, bias;
  std::vector<float> sums;

  Numbers(const ConvShape& s, Size zeros)
      : in(s.n * base::RoundUp(s.c, 4) * s.Pixels()),
        plain(s.n * s.c * s.Pixels()),
        raw(s.outputs * s.GroupInputs() * s.Taps()),
        bias(s.outputs + 4) {
    const int image = base::RoundUp(s.c, 4) * s.Pixels();
    plain.Fill(1u), raw.Fill(2u), in.Fill([](size_t) { return 0.0f; });
    bias.Fill([](size_t i) { return i % 5 * 4.0f - 8; });  // for sums below 0 and above 6
    // The channels that round c up to a multiple of 4 are not touched by this copy and keep the
    // zeros of the fill.
    for (int i = 0; i < int(plain.size()); ++i)
      in[i / s.Pixels() / s.c * image + Blocked(s.Pixels(), i / s.Pixels() % s.c, i % s.Pixels())] = plain[i];
    // A 4 x 4 filter with zeros of 1 loses its first row and column and is a 3 x 3 filter in
    // effect.
    for (int i = 0; i < int(raw.size()); ++i)
      if (int tap = i % s.Taps(); tap / s.kernel_w < zeros.h || tap % s.kernel_w < zeros.w) raw[i] = 0;
    // The fill above also reached the four spare places behind the last bias. They belong to no
    // output and are cleared again.
    std::fill_n(&bias[s.outputs], 4, 0.0f);
    for (int n = 0; n < s.n; ++n)
      for (int o = 0; o < s.outputs; ++o)
        for (int pixel = 0; pixel < s.OutPixels(); ++pixel)
          sums.push_back(Sum(s, n, o, pixel / s.out_w, pixel % s.out_w));
  }

  float Sum(const ConvShape& s, int n, int o, int y, int x) {
    // First input channel of the group that o belongs to, counted over all images. With 12
    // channels and 12 outputs in 2 groups, output 7 starts at channel 6 of its image.
    const int inputs = s.GroupInputs(), first = n * s.c + o / s.GroupOutputs() * inputs;
    double sum = bias[o];
    for (int c = 0; c < inputs; ++c)
      for (int ky = 0; ky < s.kernel_h; ++ky)
        for (int kx = 0; kx < s.kernel_w; ++kx) {
          const int in_y = Border(y * s.stride_h - s.pad_h + ky * s.dilation_h, s.h, s.border);
          const int in_x = Border(x * s.stride_w - s.pad_w + kx * s.dilation_w, s.w, s.border);
          if (in_y < 0 || in_x < 0) continue;
          sum += double{raw[((o * inputs + c) * s.kernel_h + ky) * s.kernel_w + kx]} *
                 plain[((first + c) * s.h + in_y) * s.w + in_x];
        }
    return sum;
  }
};

void Check(const Member& member, const ConvShape& s, Numbers& numbers) {
  const int outputs = base::RoundUp(s.outputs, 4);
  // The caller has already put tuning, border and activation into s. The sizes that the member
  // gives are in bytes, hence the divisions by 4.
  GuardedFloats out(s.n * outputs * s.OutPixels()), before(out.size()), packed(member.row.weight_bytes(s) / 4);
  GuardedFloats scratch(member.row.scratch_bytes ? member.row.scratch_bytes(s) / 4 : 0);
  member.row.pack(s, numbers.raw.data(), packed.data());
  const ConvData data{member.plain_input ? numbers.plain.data() : numbers.in.data(), packed.data(), numbers.bias.data(),
                      scratch.data(), out.data()};
  // With a mirrored border directconv is compared only for heights 3 and 5 with equal strides of 1
  // or 2. For other shapes the lookup has to give nothing.
  const bool special = (s.kernel_h == 3 || s.kernel_h == 5) && s.stride_h < 3 && s.stride_w == s.stride_h;
  if (&member.row == &kConvDirect && s.border == kMirroredBorder && !special) {
    EXPECT_EQ(member.row.Find(s), nullptr);
    return;
  }
  for (kernels::CoreForm core : {kernels::kOutOfOrder, kernels::kCortexA53, kernels::kCortexA55}) {  // the same bits
    kernels::SetCoreForm(core);
    ASSERT_EQ(member.row.run[s.border][s.activation](s, data), kOk);
    // The first form has nothing to be compared with. Each later one must repeat the bits of the
    // one before it, which the copy below keeps.
    EXPECT_TRUE(core == kernels::kOutOfOrder || out.SameBits(before)) << "core " << core;
    std::copy_n(out.data(), out.size(), before.data());
  }
  float worst = 0;
  for (size_t i = 0; i < numbers.sums.size(); ++i) {
    // Undoes the order in which the sums were pushed: image, output, pixel. With 13 outputs, plane
    // 14 is output 1 of image 1 and lies behind the 16 planes that image 0 takes in blocked form.
    const int pixel = i % s.OutPixels(), plane = i / s.OutPixels();
    const float got =
        out[plane / s.outputs * outputs * s.OutPixels() + Blocked(s.OutPixels(), plane % s.outputs, pixel)];
    const float wanted = Ended(numbers.sums[i], s.activation);
    // std::max would drop a NaN and keep the old worst, so a NaN is turned into infinity, which
    // stays the largest.
    worst = std::isnan(got) ? INFINITY : std::max(worst, std::abs(got - wanted));
  }
  EXPECT_LT(worst, member.error) << "activation " << s.activation << ", border " << s.border;
  EXPECT_TRUE(out.FrontIntact() && scratch.FrontIntact() && packed.FrontIntact());
}

TEST(Convolution, EveryMemberEqualsTheDefinition) {
  for (const Case& c : kCases) {
    ConvShape s;
    s.kernel_h = c.kernel.h, s.kernel_w = c.kernel.w, s.stride_h = c.stride.h, s.stride_w = c.stride.w;
    s.pad_h = c.pad.h, s.pad_w = c.pad.w, s.dilation_h = c.dilation.h, s.dilation_w = c.dilation.w;
    s.group = c.group, s.outputs = c.outputs, s.n = c.n, s.c = c.c, s.h = c.h, s.w = c.w;
    // The number of filter places, rounded down: 13 rows with padding 2, 5 taps and stride 2 give
    // (13 + 4 - 4 - 1) / 2 + 1 = 7.
    s.out_h = (c.h + 2 * c.pad.h - (c.kernel.h - 1) * c.dilation.h - 1) / c.stride.h + 1;
    s.out_w = (c.w + 2 * c.pad.w - (c.kernel.w - 1) * c.dilation.w - 1) / c.stride.w + 1;
    for (s.border = 0; s.border < 2; ++s.border) {
      // The sums depend on the border but not on the activation, so they are made once per border
      // and shared by the members.
      Numbers numbers(s, c.zeros);
      for (const Member& member : kMembers) {
        SCOPED_TRACE(std::string(member.name) + ": " + c.name);
        std::copy_n(member.tuning.data(), 4, s.tuning);
        if (!member.row.Takes(s)) continue;
        // An empty entry in the table of run functions means that the member does not offer this
        // border with this activation.
        for (s.activation = 0; s.activation < 3; ++s.activation)
          if (member.row.run[s.border][s.activation]) Check(member, s, numbers);
      }
    }
  }
  // The core form outlives the test, so the last one set in Check is taken back here.
  kernels::SetCoreForm(kernels::kUnknownCore);
}

// By the compiler, and in a container of a stranger by the run.
TEST(Convolution, WhatAMemberCannotComputeIsRefused) {
  // The same convolution twice: as options for the compiler, and as the words of a ready kernel
  // line, with which the refusal is left to the run.
  const struct {
    const char *member, *options, *words;
  } kCases[] = {
      {"directconv", "k=3 p=1 act=relu6", "3 3 1 1 1 1 1 2 1 1 0 4 0 4 8 16"},
      {"directconv", "k=3,5 p=1,2 pad=reflect", "3 5 1 2 1 1 1 0 1 1 1 4 0 4 8 16"},
      {"depthwise", "k=3 p=1 g=4 act=relu6", "3 3 1 1 1 1 4 2 1 1 0 4 0"},
      {"winograd.b4f3", "k=3 p=1 act=relu6", "3 3 1 1 1 1 1 2 1 1 0 4 0 10 10 4 4"},
      {"tilegemm", "k=3 p=1 pad=reflect", "3 3 1 1 1 1 1 0 1 1 1 4 0 8 50 4"},
  };
  const std::string input = "input x 1 4 8 8\n", output = "\noutput y";
  // 240 values are enough for 4 outputs, 4 channels and the 15 taps of the 3 x 5 filter, and they
  // serve as the bias too.
  const WeightMap ones = {{"ones", std::vector<float>(4 * 4 * 15, 1)}};
  for (const auto& [member, options, words] : kCases) {
    std::string error;
    const std::string text = input + "conv y x out=4 w=const:1 b=const:1 algo=" + member + " " + options + output;
    EXPECT_TRUE(CompileNetwork(text, {}, false, &error).empty()) << text;
    EXPECT_EQ(error, "line 2: " + std::string(member) + " cannot compute this");

    Network network(
        input + "kernel VRK3.arm64.fp32.convolution." + member + " y x words: " + words + " c:ones c:ones 1" + output,
        ones);
    LogLines log;
    EXPECT_EQ(network.Run(), kRejectedValue) << text;
    EXPECT_EQ(network.Out("y"), std::vector<float>(256)) << text;
  }
}

TEST(Convolution, HugeStridesAreRefusedOrComputed) {
  const struct {
    const char* options;
    bool loads;
  } kCases[] = {
      {"s=1073741823,357913941 algo=directconv", false},  // the size of the scratch would wrap
      {"s=1,100000 algo=directconv", false},
      {"s=1,1000000000 algo=gemm", false},
      {"d=32768 algo=gemm", false},
      {"s=1,32767 algo=directconv", true},
      {"s=32767 d=32767 algo=gemm", true},
      {"s=32767 d=32767 algo=tilegemm.cto4c", true},
  };
  for (const auto& [options, loads] : kCases) {
    // One pixel under a 1 x 1 filter makes strides and dilations irrelevant to the result, which
    // is 1 + 2 + 3 + 4 = 10 for each output. Only their size is on trial.
    const std::string text = std::string("input x 1 4 1 1\nconv y x k=1 out=4 w=const:1 b=const:0 ") + options;
    std::string error;
    ASSERT_EQ(!CompileNetwork(text + "\noutput y", {}, false, &error).empty(), loads) << options << error;
    if (!loads) continue;
    Network network(text + "\noutput y");
    EXPECT_EQ(network.In("x", {1, 2, 3, 4}), kOk);
    EXPECT_EQ(network.Run(), kOk) << options;
    EXPECT_EQ(network.Out("y"), std::vector<float>(4, 10)) << options;
  }
}

// Each layer would transform the one shared constant into 64 MB of its own.
TEST(Convolution, WeightsPackedOnTheHeapCountAgainstTheLimit) {
  std::string text = "input x 1 1 5 5\n", error;
  // 34 layers of 64 MB come to 2176 MB, while the shared filter itself takes 6.25 MB.
  for (int i = 0; i < 34; ++i)
    text += "conv y" + std::to_string(i) + " x k=5 out=65536 w=filter b=bias algo=winograd.b4f5\n";
  const WeightMap weights = {{"filter", std::vector<float>(25 * 65536)}, {"bias", std::vector<float>(65536)}};
  LogLines log;
  allocations.largest = 0;
  EXPECT_TRUE(CompileNetwork(text + "output y0", weights, false, &error).empty());
  // A single packed constant of 64 MB would be over this, so none may be packed before the text is
  // refused.
  EXPECT_LT(allocations.largest, 32 << 20);
}

TEST(Convolution, PixelsOutsideTheWindowDoNotCount) {
  // Windows of 3 at stride 2 cover pixels 0 to 2 and 2 to 4, with sums 6 and 12. Pixel 5 is
  // infinite, and reading it, even with a weight of 0, would spoil a sum.
  Network network("input x 1 1 1 6\nconv y x k=1,3 s=1,2 out=2 w=const:1 b=const:0\noutput y");
  EXPECT_EQ(network.In("x", {1, 2, 3, 4, 5, INFINITY}), kOk);
  EXPECT_EQ(network.Run(), kOk);
  EXPECT_EQ(network.Out("y"), (std::vector<float>{6, 12, 6, 12}));
}

// Containers hold packed weights as well, whose form the stride does not change.
TEST(Convolution, DirectConvPacksAlikeForEveryStride) {
  ConvShape s;
  s.kernel_h = s.kernel_w = 3, s.c = 4, s.outputs = 13;
  GuardedFloats raw(13 * 4 * 9), packed(16 * 4 * 9), other(packed.size());
  kConvDirect.pack(s, raw.Fill(1u).data(), packed.data());
  s.stride_h = s.stride_w = 3;
  kConvDirect.pack(s, raw.data(), other.data());
  EXPECT_TRUE(other.SameBits(packed));
}

// 5 outputs of a filter that has no kernel of its own.
TEST(Convolution, DirectConvPacksTheLastOutputsTogether) {
  ConvShape s;
  s.c = 4, s.outputs = 5;
  GuardedFloats raw(5 * 4), packed(8 * 4);
  kConvDirect.pack(s, raw.Fill(1u).data(), packed.data());
  // One block of eight outputs per channel, in which the three places without an output hold 0.
  for (int output = 0; output < 8; ++output)
    for (int c = 0; c < 4; ++c) EXPECT_EQ(packed[8 * c + output], output < 5 ? raw[4 * output + c] : 0);
}

// Containers hold weights raw or packed; packed they are without a word behind the indices.
TEST(Convolution, TakesPackedWeights) {
  for (const Member& member : kMembers) {
    ConvShape s;
    s.c = s.outputs = 8, s.group = &member.row == &kConvDepthwise ? 8 : 1;
    std::copy_n(member.tuning.data(), 4, s.tuning);
    // Takes the first shape that the member fits, which for gemmdirect is 1 x 1, as it refuses 3 x
    // 3.
    for (const auto& [side, stride] : {std::pair{3, 1}, {1, 1}, {2, 1}, {5, 1}, {5, 2}}) {
      s.kernel_h = s.kernel_w = side, s.stride_h = s.stride_w = stride;
      if (member.row.fits(s)) break;
    }
    GuardedFloats in(8 * 9 * 9), raw(8 * s.GroupInputs() * s.Taps()), packed(member.row.weight_bytes(s) / 4);
    in.Fill(1u), raw.Fill(2u);
    member.row.pack(s, raw.data(), packed.data());
    const WeightMap weights = {{"raw", {raw.data(), raw.data() + raw.size()}},
                               {"packed", {packed.data(), packed.data() + packed.size()}},
                               {"bias", {1, 2, 3, 4, 5, 6, 7, 8}}};

    const std::string type(member.name, std::strcspn(member.name, ","));
    std::ostringstream text;
    // The words are kernel, padding, stride, group, activation, dilation, border, outputs and a 0,
    // then as many tuning words as the member has.
    text << "input x 1 8 9 9\nkernel VRK3.arm64.fp32.convolution." << type << " y x words: " << s.kernel_h << " "
         << s.kernel_w << " 0 0 " << s.stride_h << " " << s.stride_w << " " << s.group << " 0 1 1 0 8 0 ";
    for (int i = 0; i < member.row.tuning_words; ++i) text << s.tuning[i] << " ";
    // The last words name the two constants and say whether the weights are raw: 1 means raw, and
    // 0 or no word at all means packed.
    const auto run = [&](const char* last_words) {
      Network network(text.str() + last_words + "\noutput y", weights);
      EXPECT_EQ(network.In("x", {in.data(), in.data() + in.size()}) | network.Run(), kOk);
      return network.Out("y");
    };
    const std::vector<float> expected = run("c:raw c:bias 1");
    EXPECT_EQ(run("c:packed c:bias"), expected) << member.name;
    EXPECT_EQ(run("c:packed c:bias 0"), expected) << member.name;
  }
}

// Weights that a container holds in packed form, in blocks of 16 outputs by 4 channels.
TEST(Convolution, TileGemmTakesStoredBlocks) {
  ConvShape s;
  s.kernel_h = 3, s.kernel_w = 2, s.c = 10, s.outputs = 20, s.tuning[0] = 16, s.tuning[1] = 10, s.tuning[2] = 4;
  GuardedFloats raw(20 * 10 * 6), stored(20 * 12 * 6), packed(stored.size()), expected(stored.size());
  raw.Fill(1u), stored.Fill([](size_t) { return 0.0f; });
  for (int o = 0; o < 20; ++o)
    for (int c = 0; c < 10; ++c)
      for (int tap = 0; tap < 6; ++tap) {
        // Within 16 outputs come groups of 4 channels, in them two halves of 8 outputs, then tap
        // and channel. Output 9, channel 5, tap 2 lies at 384 + 192 + 72 + 1 = 649. The last four
        // outputs follow after 16 * 12 * 6 floats, in rows of 4.
        const int place = o < 16 ? c / 4 * 4 * 16 * 6 + o / 8 * 8 * 4 * 6 + (tap * 4 + c % 4) * 8 + o % 8
                                 : 16 * 12 * 6 + c / 4 * 4 * 4 * 6 + (tap * 4 + c % 4) * 4 + o % 4;
        stored[place] = raw[(o * 10 + c) * 6 + tap];
      }
  kConvTileGemm.pack(s, raw.data(), expected.data());
  // Both ways have to end in the same bits: converting the stored blocks, and packing the raw
  // weights directly.
  kConvTileGemm.stored.convert(s, stored.data(), packed.data());
  EXPECT_TRUE(packed.SameBits(expected));
}

}  // namespace
}  // namespace vrk
