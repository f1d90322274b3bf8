/*
 * Runs each form of convolution, chosen by an id, and compares it with a scalar loop over the
 * definition. Descriptors holds what the size queries need; Convolution adds the data, packs the
 * weights, runs the forward and computes the expected output. Check ties them together: the
 * workspace query decides whether an id accepts a layer, the ids that do must form the string
 * written in the case, and each is run on one thread and on several. Further tests fix the sizes
 * in bytes, the refusals and the use of null pointers.
 */
#include "network/oplib/conv/convolution.h"

#include <cmath>
#include <optional>
#include <string>

#include "network/kernels/core_type.h"
#include "network/oplib/operands.h"

namespace oplib {
namespace {

// Height before width, unlike the shapes of tensors, which begin with the width. The one-argument
// constructor is implicit so that a layer can say .kernel = 3 for a square.
struct Pair {
  int64_t h, w;
  constexpr Pair(int64_t both) : h(both), w(both) {}
  constexpr Pair(int64_t height, int64_t width) : h(height), w(width) {}
};

// The tensors have c * groups input channels and outputs * groups output channels.
struct Layer {
  int64_t c, outputs;  // of a group
  Pair image, kernel, stride = 1, pad = 0, dilation = 1;
  int64_t groups = 1, batch = 1;
};

std::ostream& operator<<(std::ostream& out, const Layer& l) {
  return out << l.c << " to " << l.outputs << " channels, " << l.image.h << " x " << l.image.w << " pixels, filter "
             << l.kernel.h << " x " << l.kernel.w << ", stride " << l.stride.h << ", pad " << l.pad.h;
}

enum Border { kZeros, kMirrored };
constexpr uint32_t kIds[] = {2, 3, 4, 6, 7, 8};

// The descriptors of a layer, and the queries.
struct Descriptors {
  explicit Descriptors(const Layer& l)
      : input(Desc({l.image.w, l.image.h, l.c * l.groups, l.batch})),
        filter(Desc({l.kernel.w, l.kernel.h, l.c, l.outputs * l.groups})) {
    // The mode follows the dilation. Ids 3, 6, 7 and 8 refuse to pack weights in the dilated mode
    // even when the dilation is 1, so a plain layer must not be marked as dilated.
    convolution_set_param_2d_dilated(&desc, l.pad.h, l.pad.w, l.stride.h, l.stride.w, l.dilation.h, l.dilation.w,
                                     l.groups, l.dilation.h * l.dilation.w == 1 ? kUndilated : kDilated);
    output = Desc(Infer(convolution_infer_shape, &desc, &input, &filter));
    EXPECT_EQ(convolution_check(&desc, &input, &filter, &output), kSuccess);
  }

  // The bytes, or the negated status.
  int64_t WorkspaceSize(int threads, uint32_t id, Border border = kZeros) const {
    // The query reads only the number of threads, so a context without pools is enough, even for
    // kMaxThreads.
    const OpContext context{.thread_count = static_cast<uint32_t>(threads)};
    const auto query = border == kMirrored ? reflec_convolution_get_workspace_size : convolution_get_workspace_size;
    uint64_t bytes = 0;
    const int status = query(&context, &input, &filter, &output, &desc, &id, &bytes);
    return status == kSuccess ? static_cast<int64_t>(bytes) : -status;
  }
  int64_t PackedSize(uint32_t id) const {
    const OpContext context;
    // Starts at 1 to show that a refused query sets it to 0: otherwise the result would be one
    // more than the negated status that the tests expect.
    uint64_t bytes = 1;
    const int status = convolution_get_packed_weight_size(&context, &desc, &filter, id, &bytes);
    return static_cast<int64_t>(bytes) - status;
  }

  TensorDesc input, filter, output;
  ConvolutionDesc desc;
};

struct Convolution : Descriptors {
  explicit Convolution(const Layer& l)
      : Descriptors(l),
        layer(l),
        in(ShapeOf(&input), 1),
        weights(ShapeOf(&filter), 2),
        bias({output.channels(), 1, 1, 1}, 3) {}

  // Packs the weights and runs the forward, all buffers of exactly their sizes.
  OpStatus Run(const OpContext* context, uint32_t id, Border border, Tensor& out) {
    // A refused layer reports a negated status in place of a size. It becomes an empty buffer, so
    // that the forward can still be called and its own status seen.
    Workspace workspace(std::max<int64_t>(WorkspaceSize(context->thread_count, id, border), 0));
    Workspace packed(std::max<int64_t>(PackedSize(id), 0));
    // The status is dropped on purpose of the callers below: some ids refuse to pack, and the
    // tests then look at what the forward returns. Packing comes first because the forward reads
    // its result.
    convolution_prepack_weights(context, &desc, &filter, id, weights.data(), workspace.data(), packed.data());
    const auto forward = border == kMirrored ? reflec_convolution_forward : convolution_forward;
    return forward(context, &input, in.data(), &filter, weights.data(), &bias.desc, bias.data(), &desc, id,
                   workspace.data(), packed.data(), &output, out.data());
  }

  float Pixel(Border border, int64_t n, int64_t c, int64_t y, int64_t x) {
    // Mirrors without repeating the edge: for a size of 4, index -1 reads 1 and index 4 reads 2.
    // This works only while the pad is smaller than the side. With a side of 2, index -2 would
    // read 2, which is outside.
    const auto mirror = [](int64_t i, int64_t size) { return i < size ? std::abs(i) : 2 * (size - 1) - i; };
    if (border == kMirrored) return in.at(n, c, mirror(y, layer.image.h), mirror(x, layer.image.w));
    return y >= 0 && y < layer.image.h && x >= 0 && x < layer.image.w ? in.at(n, c, y, x) : 0;
  }

  // The definition.
  void Expect(Border border, bool bias_first, Tensor& expected) {
    const Layer& l = layer;
    // o / l.outputs is the group, so with 3 inputs and 5 outputs in each group, output 7 reads
    // channels 3 to 5.
    ForElements(output, [&](int64_t n, int64_t o, int64_t y, int64_t x) {
      // Adding the bias at the start or at the end rounds differently. As ids up to 4 are compared
      // without tolerance, the reference has to add it where the tested form does.
      float sum = bias_first ? bias[o] : 0;
      // The order of the loops matters for the same reason: channels outside, then the rows and
      // columns of the filter, in one fused chain. Without channels the sum is just the bias.
      for (int64_t c = 0; c < l.c; ++c)
        for (int64_t ky = 0; ky < l.kernel.h; ++ky)
          for (int64_t kx = 0; kx < l.kernel.w; ++kx)
            sum = std::fma(weights.at(o, c, ky, kx),
                           Pixel(border, n, o / l.outputs * l.c + c, y * l.stride.h - l.pad.h + ky * l.dilation.h,
                                 x * l.stride.w - l.pad.w + kx * l.dilation.w),
                           sum);
      expected.at(n, o, y, x) = bias_first ? sum : sum + bias[o];
    });
  }

  Layer layer;
  Tensor in, weights, bias;
};

// Ids are written as digits in the order of kIds. An empty string means that the layer is tried
// and no id may accept it, which is not the same as null.
struct Case {
  const char* ids;           // that accept the layer
  const char* mirrored_ids;  // null: not tried
  Layer layer;
};

// Every id that accepts the layer equals the definition, and no bit depends on the threads.
void Check(const Case& test, int threads = 4) {
  const Context one(1), many(threads);
  Convolution conv(test.layer);
  // One input and one output in each of several groups. A single group of that shape counts as an
  // ordinary convolution.
  const bool depthwise = test.layer.groups > 1 && test.layer.c == 1 && test.layer.outputs == 1;
  for (Border border : {kZeros, kMirrored}) {
    const char* ids = border == kZeros ? test.ids : test.mirrored_ids;
    if (!ids) continue;
    std::string accepted;
    std::optional<Tensor> expected;
    for (uint32_t id : kIds) {
      // Only this status means that an id does not apply. Another error lets the id through, and
      // the runs below then report it.
      if (conv.WorkspaceSize(1, id, border) == -kNotSupported) continue;
      SCOPED_TRACE(testing::Message() << test.layer << ", id " << id << (border == kMirrored ? ", mirrored" : ""));
      accepted += std::to_string(id);
      // The definition is costly, so one result serves all ids of a border. The exception is
      // depthwise, where id 3 adds the bias first and the others last, so it is computed for each
      // id.
      if (!expected || depthwise) conv.Expect(border, depthwise && id == 3, expected.emplace(ShapeOf(&conv.output)));
      Tensor alone(ShapeOf(&conv.output)), shared(ShapeOf(&conv.output));
      EXPECT_EQ(conv.Run(one, id, border, alone), kSuccess);
      EXPECT_EQ(conv.Run(many, id, border, shared), kSuccess);
      // Ids 2, 3 and 4 must match the reference exactly. Ids 6, 7 and 8 get there by other
      // arithmetic and may differ by 1e-3.
      EXPECT_TRUE(Holds(
          alone, [&](auto... place) { return expected->at(place...); }, id <= 4 ? 0 : 1e-3));
      // This holds for the approximate ids as well: how the work is split may not change the order
      // in which values are added.
      EXPECT_TRUE(shared.SameBits(alone));
    }
    EXPECT_EQ(accepted, ids) << test.layer;
  }
}

// Ids 2 and 4 have no mirrored border, so they are missing from the second list.
constexpr const char *kAll = "234678", *kAllMirrored = "3678", *kNone = "";

TEST(Convolution, EveryShapeOfFilterAndImage) {
  // A mirrored border needs a pad below the side: pad 5 on a height of 6 passes, while pad 1 on a
  // 1 x 1 image is refused. The 1 x 1 filters have 143, 288 and 290 output pixels, the remainders
  // given below being those of 144. In the rows that end with the input, a width of 40 with filter
  // 7 and stride 3 leaves (40 - 7) / 3 = 11 steps exactly.
  const Case kCases[] = {
      // Around the sides of the tiles, 12, 14, 24, 48 and 72, and with windows that lie inside the image.
      {kAll, kAllMirrored, {.c = 3, .outputs = 5, .image = {25, 49}, .kernel = 3, .pad = 1}},
      {kAll, kAllMirrored, {.c = 2, .outputs = 3, .image = {10, 24}, .kernel = 3, .pad = 1}},
      {kAll, kAllMirrored, {.c = 1, .outputs = 2, .image = {5, 48}, .kernel = 3, .pad = 1}},
      {kAll, kAllMirrored, {.c = 2, .outputs = 1, .image = {76, 77}, .kernel = 3}},
      {kAll, kAllMirrored, {.c = 2, .outputs = 2, .image = {6, 7}, .kernel = 3, .pad = {5, 2}}},
      {kAll, kNone, {.c = 2, .outputs = 2, .image = 1, .kernel = 3, .pad = 1}},
      {kAll, kNone, {.c = 1, .outputs = 2, .image = {3, 2}, .kernel = 3, .pad = {1, 27}}},
      {"2347", kNone, {.c = 2, .outputs = 3, .image = {53, 55}, .kernel = 5}},
      {"2347", kNone, {.c = 3, .outputs = 2, .image = {9, 18}, .kernel = 5, .pad = {2, 1}}},
      {"234", kNone, {.c = 3, .outputs = 2, .image = {26, 51}, .kernel = 3, .stride = 2}},
      {"234", kNone, {.c = 3, .outputs = 2, .image = {25, 35}, .kernel = 3, .stride = 2, .pad = 1}},
      {"234", kNone, {.c = 2, .outputs = 3, .image = {33, 27}, .kernel = 5, .stride = 2}},
      {"234", kNone, {.c = 2, .outputs = 3, .image = {12, 37}, .kernel = 5, .stride = 2, .pad = 2}},
      // 1 x 1: a last run of 143, 0 and 2 pixels; with a pad or unequal strides it is a filter like any other.
      {"24", kNone, {.c = 3, .outputs = 13, .image = {11, 13}, .kernel = 1}},
      {"24", kNone, {.c = 5, .outputs = 4, .image = {12, 24}, .kernel = 1}},
      {"24", kNone, {.c = 4, .outputs = 9, .image = {19, 57}, .kernel = 1, .stride = 2}},
      {"24", kNone, {.c = 300, .outputs = 13, .image = 6, .kernel = 1, .pad = 1}},
      {"24", kNone, {.c = 2, .outputs = 3, .image = {5, 34}, .kernel = 1, .stride = {1, 2}}},
      // Each way to load a row: the last window ends with the input.
      {"24", kNone, {.c = 2, .outputs = 3, .image = {13, 40}, .kernel = 7, .stride = 3}},
      {"24", kNone, {.c = 2, .outputs = 3, .image = {5, 55}, .kernel = {2, 4}, .stride = 3}},
      {"24", kNone, {.c = 2, .outputs = 3, .image = {6, 66}, .kernel = 2, .stride = 4}},
      {"24", kNone, {.c = 2, .outputs = 3, .image = {11, 63}, .kernel = {1, 3}, .stride = 5, .pad = {0, 1}}},
      {"24", kNone, {.c = 3, .outputs = 5, .image = {15, 20}, .kernel = 3, .pad = 2, .dilation = {2, 3}}},
      {"24", kNone, {.c = 2, .outputs = 3, .image = {11, 30}, .kernel = 3, .stride = {3, 2}, .pad = 1, .dilation = 2}},
      {"24", kNone, {.c = 2, .outputs = 2, .image = 23, .kernel = 23, .pad = 1}},
      // Groups and images.
      {kAll, kAllMirrored, {.c = 3, .outputs = 5, .image = {5, 6}, .kernel = 3, .pad = 1, .groups = 2, .batch = 2}},
      {kAll, "678", {.c = 1, .outputs = 1, .image = {7, 10}, .kernel = 3, .pad = 1, .groups = 21, .batch = 2}},
      {kAll, "678", {.c = 1, .outputs = 1, .image = 3, .kernel = 3, .groups = 2}},
      {"234", kNone, {.c = 1, .outputs = 1, .image = 8, .kernel = 3, .stride = 2, .groups = 7}},
      {"234", kNone, {.c = 1, .outputs = 1, .image = {13, 9}, .kernel = 3, .stride = 2, .pad = {1, 4}, .groups = 8}},
      {"247", kNone, {.c = 1, .outputs = 1, .image = 6, .kernel = 5, .pad = 2, .groups = 3}},
      // No input: the bias.
      {kAll, kAllMirrored, {.c = 0, .outputs = 3, .image = 4, .kernel = 3}},
      {kAll, kNone, {.c = 2, .outputs = 3, .image = 0, .kernel = 3, .pad = 2}},
  };
  for (const Case& test : kCases) Check(test);
}

// The accepted ids depend on the stride first and then on the filter: with stride 2 neither 7 nor
// 8 nor 6 applies, and with stride 1 a filter of 5 still allows 7. Null skips the mirrored border.
TEST(Convolution, EveryTailOfTheDirectForms) {
  for (int64_t outputs : {4, 7, 12, 13, 17, 24, 27})
    for (int64_t kernel : {3, 5})
      for (int64_t stride : {1, 2})
        Check({stride == 2   ? "234"
               : kernel == 3 ? kAll
                             : "2347",
               nullptr,
               {.c = outputs == 4 ? 9 : 1,
                .outputs = outputs,
                .image = {5, 31},
                .kernel = kernel,
                .stride = stride,
                .pad = 1}});
}

TEST(Convolution, OneChannelMoreThanABlock) {
  // 385, 145, 17 and 257 are one above 384, 144, 16 and 256, so a last block holds a single
  // channel. Partial sums must carry on from one block to the next in the same chain, or the exact
  // comparison fails.
  const Case kCases[] = {
      {kAll, kAllMirrored, {.c = 385, .outputs = 2, .image = {3, 4}, .kernel = 3}},
      {kAll, nullptr, {.c = 2, .outputs = 145, .image = {4, 15}, .kernel = 3}},
      {"2347", nullptr, {.c = 17, .outputs = 3, .image = {6, 18}, .kernel = 5}},
      {"24", nullptr, {.c = 257, .outputs = 145, .image = {1, 5}, .kernel = 1}},
      {"24", nullptr, {.c = 10, .outputs = 3, .image = {8, 20}, .kernel = 7}},
  };
  for (const Case& test : kCases) Check(test);
}

TEST(Convolution, SplitsAmongThreads) {
  // 63 inputs stand just below the limit of 64 for a split by channels, and 67 x 70 and 66 x 65
  // just above it, where the shares of the four threads are unequal.
  const Case kCases[] = {
      // By channels: from 64 on both sides, for 1 x 1 from 128, for direct convolution above 16 outputs.
      {kAll, kAllMirrored, {.c = 64, .outputs = 64, .image = {2, 3}, .kernel = 3, .pad = 1}},
      {kAll, nullptr, {.c = 63, .outputs = 64, .image = 3, .kernel = 3}},
      {kAll, nullptr, {.c = 67, .outputs = 70, .image = {3, 27}, .kernel = 3}},
      {"234", nullptr, {.c = 66, .outputs = 65, .image = {5, 7}, .kernel = 5, .stride = 2}},
      {"24", nullptr, {.c = 115, .outputs = 65, .image = {2, 14}, .kernel = 2}},
      {"24", nullptr, {.c = 130, .outputs = 129, .image = {1, 146}, .kernel = 1}},
      {"24", nullptr, {.c = 128, .outputs = 128, .image = {3, 5}, .kernel = 1, .stride = 2}},
      // By pieces, fewer than threads and more.
      {kAll, kAllMirrored, {.c = 2, .outputs = 3, .image = {25, 74}, .kernel = 3, .pad = 1}},
      {"24", nullptr, {.c = 3, .outputs = 5, .image = {48, 49}, .kernel = 1}},
      {"24", nullptr, {.c = 3, .outputs = 5, .image = 47, .kernel = 1, .stride = 2}},
      // Piece by piece, and by blocks of a depthwise shape.
      {kAll, kAllMirrored, {.c = 2, .outputs = 36, .image = {3, 26}, .kernel = 3, .pad = 1}},
      {"234", nullptr, {.c = 1, .outputs = 1, .image = 9, .kernel = 3, .stride = 2, .pad = 1, .groups = 22}},
  };
  for (const Case& test : kCases) Check(test);
}

TEST(Convolution, MoreThreadsThanChannels) {
  // 64 channels cannot occupy 65 threads, so at least one thread gets an empty share and must cope
  // with it.
  Check({kAll, nullptr, {.c = 64, .outputs = 64, .image = 3, .kernel = 3}}, 65);
}

TEST(Convolution, EveryKindOfCoreGivesTheSame) {
  // The form is a global setting that lasts until it is changed. It is set before Check packs the
  // weights and stays the same through the forward.
  for (auto form : {kernels::kOutOfOrder, kernels::kCortexA53, kernels::kCortexA55}) {
    kernels::SetCoreForm(form);
    Check({kAll, nullptr, {.c = 2, .outputs = 12, .image = {5, 14}, .kernel = 3, .pad = 1}});
    Check({kAll, nullptr, {.c = 1, .outputs = 1, .image = {5, 14}, .kernel = 3, .pad = 1, .groups = 4}});
  }
  // Restored so that later tests are not bound to the last form of the loop.
  kernels::SetCoreForm(kernels::kUnknownCore);
}

TEST(Convolution, SizesInBytes) {
  const Layer common = {.c = 16, .outputs = 32, .image = 56, .kernel = 3, .pad = 1};
  // Packed weights are floats with the outputs rounded up to a multiple of 4. For the common
  // layer, id 6 stores 4 x 4 values for each pair of channels, 16 * 32 * 16 * 4 = 32768 bytes, and
  // id 8 stores 8 x 8, which gives 131072. With 29 outputs and a 5 x 5 filter, id 3 needs 5 * 32 *
  // 25 * 4 = 16000.
  const struct {
    uint32_t id;
    Layer layer;
    // The last case needs 5124037120 bytes on four threads, more than 32 bits can hold, so these
    // have to be 64 bits wide. Id 2 packs nothing and reports 0.
    int64_t one_thread, four_threads, packed;
  } kCases[] = {
      {2, common, 2179584, 3299968, 0},
      {3, common, 80128, 539968, 18432},
      {4, common, 106560, 430848, 18432},
      {6, common, 444672, 2517568, 32768},
      {7, common, 1005120, 4021184, 73728},
      {8, common, 1250560, 1250560, 131072},
      {2, {.c = 300, .outputs = 64, .image = 3, .kernel = 1}, 80896, 118144, 0},
      {3, {.c = 5, .outputs = 29, .image = 30, .kernel = 5, .stride = 2}, 31808, 69824, 16000},
      {3, {.c = 5, .outputs = 16, .image = 26, .kernel = 3, .stride = 2}, 21760, 87168, 2880},
      {3, {.c = 3, .outputs = 9, .image = 60, .kernel = 5, .groups = 2}, 46336, 186432, 7200},
      {3, {.c = 1, .outputs = 1, .image = 5, .kernel = 3, .pad = 1, .groups = 9}, 2624, 10688, 432},
      {3, {.c = 1, .outputs = 1, .image = 8, .kernel = 3, .stride = 2, .groups = 9}, 1200, 4992, 432},
      {4, {.c = 300, .outputs = 130, .image = 12, .kernel = 1}, 248832, 429184, 158400},
      {4, {.c = 3, .outputs = 150, .image = 48, .kernel = 1}, 85248, 362048, 2432},
      {4, {.c = 3, .outputs = 150, .image = 47, .kernel = 1, .stride = 2}, 92160, 367104, 2432},
      {4, {.c = 100, .outputs = 600, .image = 26, .kernel = 3, .stride = 2}, 773632, 819648, 2160000},
      {4, {.c = 500, .outputs = 70, .image = 50, .kernel = 5, .stride = 2}, 8672448, 30352640, 3600000},
      {4, {.c = 100, .outputs = 64, .image = 76, .kernel = 2, .stride = 3}, 725056, 4055872, 102400},
      {6, {.c = 16, .outputs = 16, .image = {10, 24}, .kernel = 3, .pad = 1}, 125184, 660672, 16384},
      {7, {.c = 900, .outputs = 70, .image = 50, .kernel = 5}, 42932480, 43124160, 16588800},
      {8, {.c = 64, .outputs = 600, .image = 20, .kernel = 3}, 660736, 11490752, 9830400},
      {3, {.c = 256, .outputs = 64, .image = 2048, .kernel = 3, .pad = 1}, 729088, 5124037120, 589824},
  };
  for (const auto& [id, layer, one_thread, four_threads, packed] : kCases) {
    SCOPED_TRACE(testing::Message() << layer << ", id " << id);
    const Descriptors conv(layer);
    EXPECT_EQ(conv.WorkspaceSize(1, id), one_thread);
    EXPECT_EQ(conv.WorkspaceSize(4, id), four_threads);
    EXPECT_EQ(conv.PackedSize(id), packed);
  }
}

TEST(Convolution, SizesThatNobodyCanHaveDoNotWrap) {
  constexpr int kLargest = std::numeric_limits<int32_t>::max();
  const Descriptors conv({.c = kLargest, .outputs = kLargest, .image = kLargest, .kernel = 3});
  // A product that wrapped could come out small or negative and lead to a buffer that is far too
  // short. A size at or above the limit is expected instead, and a refusal would fail too, being
  // negative.
  for (uint32_t id : kIds) EXPECT_GE(conv.WorkspaceSize(kMaxThreads, id), int64_t{kSizeLimit}) << id;
}

TEST(Convolution, WhatDoesNotApplyIsRefusedOrLeavesTheOutputAlone) {
  const Layer plain = {.c = 2, .outputs = 2, .image = 6, .kernel = 3};
  const Layer large_pad = {.c = 2, .outputs = 2, .image = {6, 2}, .kernel = 3, .pad = 2};
  const Layer five = {.c = 2, .outputs = 2, .image = 6, .kernel = 5};
  const Layer pointwise = {.c = 2, .outputs = 2, .image = 6, .kernel = 1};
  const Layer depthwise = {.c = 1, .outputs = 1, .image = 6, .kernel = 3, .groups = 2};
  const Layer depthwise_five = {.c = 1, .outputs = 1, .image = 6, .kernel = 5, .groups = 2};
  const Layer dilated = {.c = 2, .outputs = 2, .image = 6, .kernel = 3, .dilation = 2};
  // With zeros at the border, an id that does not apply still returns success from the forward and
  // only leaves the output as it was. The caller has to learn it from the workspace query. The
  // mirrored forward mostly reports an error, except for the 5 x 5 filter.
  const struct {
    const Layer& layer;
    uint32_t id;
    Border border;
    OpStatus forward;
  } kCases[] = {
      {plain, 5, kZeros, kSuccess},
      {pointwise, 3, kZeros, kSuccess},
      {pointwise, 6, kZeros, kSuccess},
      {five, 8, kZeros, kSuccess},
      {dilated, 7, kZeros, kSuccess},
      {depthwise_five, 3, kZeros, kSuccess},
      {plain, 2, kMirrored, kNotImplemented},
      {plain, 4, kMirrored, kNotImplemented},
      {plain, 9, kMirrored, kNotImplemented},
      {depthwise, 3, kMirrored, kNotImplemented},
      {five, 3, kMirrored, kSuccess},
      {five, 7, kMirrored, kSuccess},
      {large_pad, 3, kMirrored, kInvalidArguments},
      {large_pad, 6, kMirrored, kInvalidArguments},
  };
  const Context context(1);
  for (const auto& [layer, id, border, forward] : kCases) {
    SCOPED_TRACE(testing::Message() << layer << ", id " << id);
    Convolution conv(layer);
    Tensor out(ShapeOf(&conv.output)), untouched(ShapeOf(&conv.output));
    // The query gives the same answer for each row of the table, even where the forward says
    // success or names another error.
    EXPECT_EQ(conv.WorkspaceSize(1, id, border), -kNotSupported);
    EXPECT_EQ(conv.Run(context, id, border, out), forward);
    EXPECT_TRUE(out.SameBits(untouched));
  }
}

TEST(Convolution, TypesModesAndNulls) {
  const Context context(1);
  Convolution conv({.c = 50, .outputs = 9, .image = 4, .kernel = 3});
  Tensor out(ShapeOf(&conv.output));
  uint64_t bytes = 0;
  EXPECT_EQ(
      convolution_get_workspace_size(context, &conv.input, &conv.filter, &conv.output, &conv.desc, nullptr, &bytes),
      kInvalidArguments);
  EXPECT_EQ(conv.PackedSize(5), -kInvalidArguments);

  // The mode is changed after the descriptors were checked, and the dilation stays 1.
  conv.desc.mode = kDilated;  // without a dilation: packed GEMM is right all the same
  for (uint32_t id : {3, 6, 7, 8}) {
    EXPECT_EQ(conv.PackedSize(id), -kInvalidArguments);
    EXPECT_EQ(convolution_prepack_weights(context, &conv.desc, &conv.filter, id, nullptr, nullptr, nullptr),
              kInvalidArguments);
  }
  Tensor expected(ShapeOf(&conv.output));
  conv.Expect(kZeros, false, expected);
  // Id 4 does not mind the mode, so its result must still be exact.
  EXPECT_TRUE(conv.Run(context, 4, kZeros, out) == kSuccess && out.SameBits(expected));

  conv.desc.stride[0] = 0;
  EXPECT_EQ(conv.WorkspaceSize(1, 4), -kInvalidArguments);
  // Put back before the types change, or the next refusals could come from the stride.
  conv.desc.stride[0] = 1;

  // The output keeps its type; only the input and the filter change.
  conv.input.elem_type = conv.filter.elem_type = kFloat16;
  EXPECT_EQ(conv.WorkspaceSize(1, 2), -kNotSupported);
  EXPECT_EQ(conv.PackedSize(4), -kInvalidArguments);
  // Packing reports success for this type although all its buffers are null, so it must return
  // without using them. The size query for the same weights is an error.
  EXPECT_EQ(convolution_prepack_weights(context, &conv.desc, &conv.filter, 4, nullptr, nullptr, nullptr), kSuccess);
  EXPECT_EQ(conv.Run(context, 2, kZeros, out), kNotImplemented);
}

TEST(Convolution, PlainGemmTakesANullBias) {
  const Context context(1);
  Convolution conv({.c = 2, .outputs = 3, .image = 4, .kernel = 3, .groups = 2});
  Tensor out(ShapeOf(&conv.output)), expected(ShapeOf(&conv.output));
  // Zeros in the reference stand for the bias that is not passed. They have to be in place before
  // Expect reads them.
  conv.bias.Fill([](size_t) { return 0; });
  conv.Expect(kZeros, false, expected);
  // Id 2 needs no packed weights, so that pointer may be null as well.
  Workspace workspace(conv.WorkspaceSize(1, 2));
  EXPECT_EQ(convolution_forward(context, &conv.input, conv.in.data(), &conv.filter, conv.weights.data(), nullptr,
                                nullptr, &conv.desc, 2, workspace.data(), nullptr, &conv.output, out.data()),
            kSuccess);
  EXPECT_TRUE(out.SameBits(expected));
}

}  // namespace
}  // namespace oplib
