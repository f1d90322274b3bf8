/*
 * Checks the operators that move elements without computing new ones, apart from scaling and
 * blending: joining, cutting, reshaping, cropping, permuting, tiling, reversing and padding. The
 * usual path is to infer the output shape, build a tensor of it, run the forward, and compare each
 * output element with the input element it should come from. Shapes list the innermost dimension
 * first, as x, y, c, n, whereas at() takes n, c, y, x. Refusal cases concentrate on sizes that
 * overflow and arguments that only look plausible.
 */
#include "network/oplib/layout.h"

#include "network/oplib/forward.h"

namespace oplib {
namespace {

using testing::ElementsAre;

constexpr Shape kShape = {5, 4, 3, 2};

float At(Tensor& tensor, const Shape& place) { return tensor.at(place[3], place[2], place[1], place[0]); }

class Layout : public WithThreads {};
INSTANTIATE_TEST_SUITE_P(Threads, Layout, kThreadCounts);

TEST_P(Layout, ConcatJoinsWhatSliceCuts) {
  for (uint64_t axis = 0; axis < 4; ++axis) {
    Shape other = kShape, none = kShape;
    other[axis] = 2;
    none[axis] = 0;
    Tensor a(kShape, 1), empty(none), b(other, 2);
    // The empty part sits between the others with null data, so it must neither add nor shift
    // anything.
    const TensorDesc* parts[] = {&a.desc, &empty.desc, &b.desc};
    const float* values[] = {a.data(), nullptr, b.data()};
    Tensor whole(Infer(concat_infer_shape, axis, 3, parts));
    EXPECT_EQ(concat_check(axis, 3, parts, &whole.desc), kSuccess);
    const auto joined = [&](int n, int c, int y, int x) {
      Shape place = {x, y, c, n};
      if (place[axis] < kShape[axis]) return At(a, place);
      // At axis 0, x = 6 lies past a's width of 5 and comes from b at x = 1.
      place[axis] -= kShape[axis];
      return At(b, place);
    };
    EXPECT_FORWARD(concat_forward(context, axis, &kOne, 3, parts, values, &kZero, &whole.desc, whole.data()));
    EXPECT_TRUE(Holds(whole, joined));

    Tensor first(kShape), last(other);
    void* cut[] = {first.data(), nullptr, last.data()};
    // slice_forward counts axes from the outermost and concat_forward from the innermost, hence 3
    // - axis: the width is 3 for one and 0 for the other.
    EXPECT_FORWARD(slice_forward(context, 3 - axis, 3, &whole.desc, whole.data(), parts, cut));
    EXPECT_TRUE(first.SameBits(a) && last.SameBits(b));

    EXPECT_FORWARD(concat_forward(context, axis, &kOne, 3, parts, values, &kOne, &whole.desc, whole.data()));
    EXPECT_TRUE(Holds(whole, [&](auto... at) { return 2 * joined(at...); }));
  }
}

TEST(Concat, RefusesInputsThatDisagree) {
  const Described a({4, 4, 3, 1}), b({4, 4, 5, 1}), huge({4, 4, INT32_MAX, 1}), odd({4, 4, 3, 1}, kInt8);
  const TensorDesc* inputs[] = {a, b, huge, odd};
  EXPECT_EQ(Infer(concat_infer_shape, 2, 2, inputs), (Shape{4, 4, 8, 1}));
  EXPECT_EQ(Infer(concat_infer_shape, 0, 2, inputs), kMismatched);
  EXPECT_EQ(Infer(concat_infer_shape, 4, 2, inputs), kRefused);
  EXPECT_EQ(Infer(concat_infer_shape, 2, 0, inputs), kRefused);
  // 3 + 5 + INT32_MAX channels no longer fit a signed 32-bit dimension, though each input's own
  // count does.
  EXPECT_EQ(Infer(concat_infer_shape, 2, 3, inputs), kRefused);
  EXPECT_EQ(concat_check(2, 4, inputs, a), kInvalidArguments);
}

TEST(Reshape, KeepsInfersAndRefuses) {
  // shape replaces num_axes axes starting at axis, counted from the outermost, so kShape reads 2,
  // 3, 4, 5 here. A 0 keeps the old dimension and -1 takes what is left: {0, -1} gives 2 and 120 /
  // 2 = 60, and {-1, 2} in place of 3, 4 gives 12 / 2 = 6. The result may hold fewer elements,
  // like 2 * 59, but not more, like 2 * 61.
  const struct {
    int32_t axis, num_axes;
    std::vector<int32_t> shape;
    Shape expected;
  } kCases[] = {
      {0, -1, {0, -1}, {1, 1, 60, 2}},
      {1, 2, {-1, 2}, {5, 2, 6, 2}},
      {-1, -1, {5, 1}, kShape},
      {1, 2, {12}, {1, 5, 12, 2}},
      {0, -1, {0, 59}, {1, 1, 59, 2}},
      {0, -1, {0, 61}, kRefused},
      {0, -1, {-1, -1}, kRefused},
      {0, -1, {2, -3}, kRefused},
      {0, -1, {1, 1, 1, 1, 1, 1, 1}, kRefused},
      {0, -1, {1, 1, 1, 1, 0}, kRefused},
      {0, -1, {1 << 16, 1 << 16, 1 << 16, 1 << 16}, kRefused},
      {5, -1, {1}, kRefused},
      {-5, -1, {1}, kRefused},
      {2, 3, {1}, kRefused},
      {2, -2, {1}, kRefused},
      {INT32_MAX, INT32_MAX, {1}, kRefused},
  };
  // Some refusals guard against wrapping: four dimensions of 1 << 16 multiply to 2^64, which is 0
  // in 64 bits and would look small enough.
  for (const auto& [axis, num_axes, shape, expected] : kCases)
    EXPECT_EQ(Infer(reshape_infer_shape, axis, num_axes, shape.size(), shape.data(), Described(kShape)), expected)
        << axis << " " << num_axes << " " << testing::PrintToString(shape);
}

TEST(Slice, CutsEquallyOrAtPoints) {
  // The points say where the 10 channels are cut, so n outputs need n - 1 ascending points of at
  // most 10; {3, 10} leaves an empty last piece. Without points the division must be even, which
  // 10 by 3 is not.
  const struct {
    uint64_t axis, outputs;
    std::vector<uint64_t> points, channels;
    OpStatus status = kSuccess;
  } kCases[] = {
      {1, 2, {}, {5, 5}},
      {1, 3, {3, 7}, {3, 4, 3}},
      {1, 3, {3, 10}, {3, 7, 0}},
      {1, 3, {}, {}, kMismatchedDimensions},
      {1, 0, {}, {}, kInvalidArguments},
      {4, 1, {}, {}, kInvalidArguments},
      {1, 2, {3, 7}, {}, kInvalidArguments},
      {1, 3, {7, 3}, {}, kInvalidArguments},
      {1, 3, {3, 11}, {}, kInvalidArguments},
  };
  for (const auto& [axis, outputs, points, channels, status] : kCases) {
    uint64_t ndims, dims[3][4];
    EXPECT_EQ(slice_infer_shape(axis, outputs, points.size(), points.data(), Described({5, 4, 10, 2}), &ndims, dims[0]),
              status);
    for (size_t i = 0; i < channels.size(); ++i) EXPECT_THAT(dims[i], ElementsAre(5, 4, channels[i], 2));
  }
}

TEST(Slice, TakesBytes) {
  const Described in({3, 2, 1, 1}, kUint8), left({1, 2, 1, 1}, kUint8), right({2, 2, 1, 1}, kUint8);
  const TensorDesc* outputs[] = {left, right};
  // The rows are abc and def, cut after one column. Each buffer has a zeroed spare byte that ends
  // the string, so a stray letter written there makes the comparison fail.
  char first[3] = {}, second[5] = {};
  void* cut[] = {first, second};
  slice_forward(nullptr, 3, 2, in, "abcdef", outputs, cut);
  EXPECT_STREQ(first, "ad");
  EXPECT_STREQ(second, "bcef");
}

TEST(Crop, TakesTheCentre) {
  const OpContext context;
  Tensor in({8, 5, 3, 2}, 1);
  CropDesc desc;
  EXPECT_EQ(crop_set_param(&desc, kCropUnsupported, 3, 2), kNotSupported);
  crop_set_param(&desc, kCropCentre, 9, 2);
  EXPECT_EQ(Infer(crop_infer_shape, &desc, &in.desc), kRefused);
  crop_set_param(&desc, kCropCentre, 3, 2);
  Tensor out(Infer(crop_infer_shape, &desc, &in.desc));
  EXPECT_EQ(ShapeOf(&out.desc), (Shape{3, 2, 3, 2}));
  for (const float alpha : {1, 2}) {
    EXPECT_FORWARD(crop_forward(&context, &desc, &alpha, &in.desc, in.data(), &kZero, &out.desc, out.data()));
    // The offsets are half the surplus, rounded down: (8 - 3) / 2 = 2 columns and (5 - 2) / 2 = 1
    // row.
    EXPECT_TRUE(Holds(out, [&](int n, int c, int y, int x) { return alpha * in.at(n, c, y + 1, x + 2); }));
  }
}

TEST(Permute, TakesEveryOrderAndNothingElse) {
  Tensor in(kShape, 1);
  uint64_t order[] = {0, 1, 2, 3};
  do {
    Tensor out(Infer(permute_infer_shape, 4, order, &in.desc));
    EXPECT_EQ(permute_check(4, order, &in.desc, &out.desc), kSuccess);
    EXPECT_FORWARD(
        permute_forward(nullptr, 4, order, &kOne, &in.desc, in.data(), &kZero, &out.desc, out.data(), nullptr));
    EXPECT_TRUE(Holds(out, [&](int n, int c, int y, int x) {
      Shape place;
      // Output axis i runs along input axis order[i]; with the order 1, 0, 2, 3 the output's x is
      // the input's y.
      for (int i = 0; i < 4; ++i) place[order[i]] = Shape{x, y, c, n}[i];
      return At(in, place);
    }));
  } while (std::next_permutation(order, order + 4));

  // next_permutation has wrapped round to 0, 1, 2, 3, so the shape stays the same and in.desc can
  // describe the output.
  const float alpha = 2, beta = 0.5;
  Tensor blended(kShape, 2), old(kShape, 2);
  EXPECT_FORWARD(
      permute_forward(nullptr, 4, order, &alpha, &in.desc, in.data(), &beta, &in.desc, blended.data(), nullptr));
  EXPECT_TRUE(Holds(blended, [&](auto... at) { return alpha * in.at(at...) + beta * old.at(at...); }));

  // Taking axis 0 twice gives matching shapes here because width and height are both 4, so the
  // order itself has to be checked.
  const uint64_t outside[] = {0, 9, 2, 3}, twice[] = {0, 0, 2, 3};
  EXPECT_EQ(Infer(permute_infer_shape, 4, outside, &in.desc), kRefused);
  EXPECT_EQ(permute_check(4, twice, Described({4, 4, 3, 2}), Described({4, 4, 3, 2})), kInvalidArguments);
}

TEST(Exchange, MovesTheWidthOutward) {
  Tensor in(kShape, 1), out(Infer(exchange_infer_shape, &in.desc));
  EXPECT_EQ(exchange_check(&in.desc, &out.desc), kSuccess);
  EXPECT_EQ(exchange_check(&in.desc, &in.desc), kInvalidArguments);
  EXPECT_FORWARD(exchange_forward(nullptr, &in.desc, in.data(), &out.desc, out.data()));
  // The output's shape is {4, 3, 2, 5}: the width becomes the outermost dimension and the others
  // move one place inward.
  EXPECT_TRUE(Holds(out, [&](int x, int n, int c, int y) { return in.at(n, c, y, x); }));
}

TEST(Tile, RepeatsAlongEveryAxis) {
  Tensor in(kShape, 1);
  for (TileDesc desc = {0, 3}; desc.axis < 4; ++desc.axis) {
    Tensor out(Infer(tile_infer_shape, &desc, &in.desc));
    EXPECT_EQ(out.size(), 3 * in.size());
    EXPECT_EQ(tile_check(&desc, &in.desc, &out.desc), kSuccess);
    EXPECT_FORWARD(tile_forward(nullptr, &desc, &in.desc, in.data(), &out.desc, out.data()));
    EXPECT_TRUE(Holds(out, [&](int n, int c, int y, int x) { return in.at(n % 2, c % 3, y % 4, x % 5); }));
  }
  // Axis 7 does not exist, 5 * INT32_MAX is too wide, and 2 * 2^63 wraps to 0 in 64 bits.
  for (const TileDesc desc : {TileDesc{7, 2}, TileDesc{0, INT32_MAX}, TileDesc{3, 1ul << 63}})
    EXPECT_EQ(Infer(tile_infer_shape, &desc, &in.desc), kRefused);
}

TEST(Subpixel, UpUndoesDown) {
  const SubpixelDesc down = {3, kSubpixelDown}, up = {3, kSubpixelUp}, huge = {1 << 16, kSubpixelDown};
  Tensor fine({12, 6, 2, 2}, 1), coarse(Infer(subpixel_infer_shape, &down, &fine.desc));
  Tensor back(Infer(subpixel_infer_shape, &up, &coarse.desc));
  EXPECT_EQ(ShapeOf(&coarse.desc), (Shape{4, 2, 18, 2}));
  EXPECT_EQ(subpixel_check(&up, &coarse.desc, &back.desc), kSuccess);
  EXPECT_EQ(subpixel_check(&down, Described({13, 6, 2, 2}), &coarse.desc), kInvalidArguments);
  EXPECT_EQ(Infer(subpixel_infer_shape, &huge, &fine.desc), kRefused);
  EXPECT_FORWARD(subpixel_forward(nullptr, &down, &fine.desc, fine.data(), &coarse.desc, coarse.data()));
  EXPECT_FORWARD(subpixel_forward(nullptr, &up, &coarse.desc, coarse.data(), &back.desc, back.data()));
  // Each 3 by 3 block becomes 9 channels, row by row: coarse channel 14 holds fine channel 1 at
  // row 1, column 2 of the blocks.
  EXPECT_TRUE(
      Holds(coarse, [&](int n, int c, int y, int x) { return fine.at(n, c / 9, 3 * y + c % 9 / 3, 3 * x + c % 3); }));
  EXPECT_TRUE(back.SameBits(fine));
}

TEST(Reverse, TurnsEachSegmentOfEachStream) {
  const OpContext context;
  // Streams are channels and steps are batches, so the indicator reads -3, 1, 1 for one stream and
  // -2, 1, 0 for the other. A negative value opens a segment of that length. Stream 0 reverses
  // three steps and stream 1 two; its last step, marked 0, keeps the -1 although beta is zero.
  Tensor indicator({1, 1, 2, 3}, {-3, -2, 1, 1, 1, 0}), in({2, 1, 2, 3}), out({2, 1, 2, 3});
  in.Fill([](int i) { return i; });
  out.Fill([](int) { return -1; });
  const auto run = [&] {
    return reverse_forward(&context, &kOne, &indicator.desc, indicator.data(), &in.desc, in.data(), &kZero, &out.desc,
                           out.data());
  };
  EXPECT_EQ(reverse_check(&indicator.desc, &in.desc, &out.desc), kSuccess);
  for (const Shape& other : {Shape{1, 1, 2, 4}, Shape{0, 1, 2, 3}})
    EXPECT_EQ(reverse_check(Described(other), &in.desc, &out.desc), kInvalidArguments);
  EXPECT_FORWARD(run());
  EXPECT_THAT(out.vector(), ElementsAre(8, 9, 6, 7, 4, 5, 2, 3, 0, 1, -1, -1));
  // A length of 4 runs past the three steps. This depends on the values, so the forward has to
  // report it.
  indicator[0] = -4;
  EXPECT_EQ(run(), kUnknownError);
}

TEST(ReflectionPad, GrowsOnBothSides) {
  ReflectionPadDesc desc;
  reflectionpad_set_param(&desc, 1, 2);
  EXPECT_EQ(Infer(reflectionpad_infer_shape, &desc, Described(kShape)), (Shape{7, 8, 3, 2}));
  EXPECT_EQ(reflectionpad_check(&desc, Described(kShape), Described({7, 8, 3, 2})), kSuccess);
  EXPECT_EQ(reflectionpad_check(&desc, Described(kShape), Described({9, 6, 3, 2})), kInvalidArguments);
  // Twice UINT32_MAX wraps to -2 in 32 bits and would leave a plausible width of 3; twice 1 << 30
  // is 2^31, one more than INT32_MAX.
  for (uint32_t pad : {UINT32_MAX, 1u << 30}) {
    reflectionpad_set_param(&desc, pad, 0);
    EXPECT_EQ(Infer(reflectionpad_infer_shape, &desc, Described(kShape)), kRefused);
  }
}

}  // namespace
}  // namespace oplib
