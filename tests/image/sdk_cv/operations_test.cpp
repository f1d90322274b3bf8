/*
 * Checks the public image operations through whichever engine the context selects. An operation
 * either makes its result or fills an image that the caller passes, and the large table runs both
 * forms against the same expected values. A status pointer reports 0 for finished work, 2 when the
 * input itself is returned, and 1 when a device is still working. The last tests install a device
 * and engine of their own to follow images from the CPU to a device and back. Settings are changed
 * in the shared context, so each test keeps them to its own scope.
 */
#include "image/sdk_cv/operations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numeric>
#include <vector>

#include "base/check.h"
#include "image/sdk_cv/formats.h"
#include "test_images.h"

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace sdk_cv {
namespace {

// T has to match the element type, and the values have to fit the dimensions, since neither is
// checked here.
template <class T>
IMat Tensor(const DimArray& dims, const std::vector<T>& values, ElementType type) {
  IMat m(DEV_CPU, dims, type);
  std::copy(values.begin(), values.end(), m.Data<T>());
  return m;
}

// An operation that would change nothing must return before it looks for an engine, because none
// would accept this format for most of these calls. The result then shares the pixels of the
// input.
TEST(Operations, KeepTheImageWhenThereIsNothingToDo) {
  const IMat in = Image(PIX_FMT_UYVY, 1, 2, {1, 2, 3, 4});  // no engine resizes or rotates it
  const auto same = [&](auto operation) {
    int status = 0;
    EXPECT_EQ(operation(&status).Data(), in.Data());
    EXPECT_EQ(status, 2);
  };
  same([&](int* status) { return CvtColor(in, PIX_FMT_UYVY, DEV_DEFAULT, status); });
  same([&](int* status) { return Resize(in, 2, 1, INTERP_AREA, DEV_DEFAULT, status); });
  same([&](int* status) { return Crop(in, 0, 0, 2, 1, DEV_DEFAULT, status); });
  same([&](int* status) { return Rotate(in, 0, DEV_DEFAULT, status); });
  same([&](int* status) { return ConvertType(in, ELEMENT_TYPE_UINT16, DEV_DEFAULT, status); });
  same([&](int* status) { return ConvertLayout(in, NHWC, NHWC, DEV_DEFAULT, status); });

  // An image supplied by the caller has to receive the pixels even if there is nothing to convert,
  // so here the data is copied.
  const auto copied = [&](auto operation) {
    IMat out = Image(PIX_FMT_UYVY, 1, 2, {0, 0, 0, 0});
    operation(out);
    EXPECT_EQ(Values<uint8_t>(out), Values<uint8_t>(in));
  };
  copied([&](IMat& out) { CvtColor(in, out); });
  copied([&](IMat& out) { Resize(in, out, INTERP_AREA); });
  copied([&](IMat& out) { Crop(in, 0, 0, out); });
  copied([&](IMat& out) { Rotate(in, 0, out); });
}

// The answer covers engines that are used without being set. A conversion that only the portable
// engine offers is therefore reported as missing, although setting that engine would make it work.
TEST(Operations, KnowWhichFormatsTheyConvert) {
  EXPECT_TRUE(CanConvert(PIX_FMT_NV12, PIX_FMT_RGBA));   // the fast engine
  EXPECT_TRUE(CanConvert(PIX_FMT_YUYV, PIX_FMT_BGR24));  // the internal engine
  EXPECT_FALSE(CanConvert(PIX_FMT_BGR24, PIX_FMT_YUYV));
  EXPECT_FALSE(CanConvert(PIX_FMT_BGRF, PIX_FMT_BGRPF));  // only the portable engine
}

// Each row of the table makes a new image, fills a given one, and finally runs again with an
// engine that can do nothing. The third step proves that the operation obeys its own setting and
// does not fall back to another engine.
TEST(Operations, MakeANewImageOrFillAGivenOne) {
  // Puts each image into its own buffer, so an operation that walks from one image into the next
  // would read the wrong memory.
  const auto apart = [](const IMat& m) { return m.To(DEV_CPU, StepMode::kDense, BufferMode::kSeparate); };
  // Twelve values for 2 rows of 3 pixels make two images. The second has ten times the values of
  // the first, so mixing them up shows in the result.
  const IMat gray = apart(Image(PIX_FMT_GRAY8, 2, 3, {1, 2, 3, 4, 5, 6, 10, 20, 30, 40, 50, 60}));
  const IMat bgr = apart(Image(PIX_FMT_BGR24, 1, 1, {1, 2, 3, 4, 5, 6}));
  const IMat row = Image(PIX_FMT_GRAY8, 1, 4, {0, 100, 0, 0});
  const IMat planes = apart(Tensor<uint8_t>({2, 2, 1, 2}, {1, 2, 3, 4, 5, 6, 7, 8}, ELEMENT_TYPE_UINT8));
  // Output 0 reads column 2 of row 0 and output 1 reads column 0 of row 1, which gives 3 and 4.
  const IMat columns = Tensor<float>({1, 2}, {2, 0}, ELEMENT_TYPE_FLOAT);
  const IMat rows = Tensor<float>({1, 2}, {0, 1}, ELEMENT_TYPE_FLOAT);
  // Stays in force for the whole table. The idle engine replaces it for the end of the Remap row
  // only.
  const Use portable(&Context::engine_remap, VrkcvCpuEngine());  // no other engine serves it
  // Output x, y reads input x + 2, y + 1 with the first matrix and x + 1, y with the second.
  const Matrix3x3 shift{{{1, 0, 2}, {0, 1, 1}, {0, 0, 1}}}, aside{{{1, 0, 1}, {0, 1, 0}, {0, 0, 1}}};
  const Scalar border{9, 8, 7, 6};
  // With this sigma a neighbour at distance 1 weighs exp(-1 / (2 * sigma^2)) = 1/2 of the centre,
  // so the weights are 1/4, 1/2 and 1/4. The row 0, 100, 0, 0 starts with 50 because the reflected
  // border shows the 100 on both sides of the first pixel.
  constexpr float kSigma = 0.8493218f;  // weights the neighbours of a pixel with 1/4 each
  const auto image = [](int number, int rows, int cols, PixelFormat format) {
    return IMat(DEV_CPU, number, rows, cols, format);
  };
  constexpr auto kLinear = INTERP_BILINEAR;
  constexpr auto kDevice = DEV_DEFAULT;
  // Claims the CPU but has no function for any operation, so a call that reaches it must fail.
  const ImageEngine idle{"idle", {DEV_CPU}};
  const struct {
    const char* name;
    // The context member that selects the engine of this operation. It is a pointer to a member,
    // so the loop can swap the engine without knowing the operation.
    const ImageEngine* Context::*setting;
    std::function<IMat(int* status)> make;
    std::function<void(IMat& out)> fill;
    // Serves twice: as the target of the second form, and as the expected shape and format of the
    // first.
    IMat out;
    // The values of both images in turn. Floats serve for byte results as well, which are compared
    // with the same tolerance.
    std::vector<float> values;
  } cases[] = {
      {"CvtColor",
       &Context::engine_cvt,
       [&](int* status) { return CvtColor(bgr, PIX_FMT_RGB24, kDevice, status); },
       [&](IMat& out) { CvtColor(bgr, out); },
       image(2, 1, 1, PIX_FMT_RGB24),
       {3, 2, 1, 6, 5, 4}},
      {"Resize",
       &Context::engine_resize,
       [&](int* status) { return Resize(gray, 1, 2, kLinear, kDevice, status); },
       [&](IMat& out) { Resize(gray, out, kLinear); },
       image(2, 2, 1, PIX_FMT_GRAY8),
       {2, 5, 20, 50}},
      {"Crop",
       &Context::engine_crop,
       [&](int* status) { return Crop(gray, 1, 1, 3, 2, kDevice, status); },
       [&](IMat& out) { Crop(gray, 1, 1, out); },
       image(2, 1, 2, PIX_FMT_GRAY8),
       {5, 6, 50, 60}},
      {"Rotate 90",
       &Context::engine_rotate,
       [&](int* status) { return Rotate(gray, 90, kDevice, status); },
       [&](IMat& out) { Rotate(gray, 90, out); },
       image(2, 3, 2, PIX_FMT_GRAY8),
       {4, 1, 5, 2, 6, 3, 40, 10, 50, 20, 60, 30}},
      {"Rotate 180",
       &Context::engine_rotate,
       [&](int* status) { return Rotate(gray, 180, kDevice, status); },
       [&](IMat& out) { Rotate(gray, 180, out); },
       image(2, 2, 3, PIX_FMT_GRAY8),
       {6, 5, 4, 3, 2, 1, 60, 50, 40, 30, 20, 10}},
      {"Flip",
       &Context::engine_flip,
       [&](int* status) { return Flip(gray, true, kDevice, status); },
       [&](IMat& out) { Flip(gray, true, out); },
       image(2, 2, 3, PIX_FMT_GRAY8),
       {3, 2, 1, 6, 5, 4, 30, 20, 10, 60, 50, 40}},
      {"Flip top and bottom",
       &Context::engine_flip,
       [&](int* status) { return Flip(gray, false, kDevice, status); },
       [&](IMat& out) { Flip(gray, false, out); },
       image(2, 2, 3, PIX_FMT_GRAY8),
       {4, 5, 6, 1, 2, 3, 40, 50, 60, 10, 20, 30}},
      {"WarpAffine",
       &Context::engine_warp_affine,
       [&](int* status) {
         // Output 0 reads the 6 at column 2, row 1. Output 1 reads column 3, outside the image,
         // and gets 0 although the border given is 9.
         return WarpAffine(gray, shift, {2, 1}, PIX_FMT_GRAY8, kLinear, BORDER_CONSTANT, border, kDevice, status);
       },
       [&](IMat& out) { WarpAffine(gray, shift, out, kLinear, BORDER_CONSTANT, border); },
       image(2, 1, 2, PIX_FMT_GRAY8),
       {6, 0, 60, 0}},  // its border is black
      {"WarpAffine to floats",
       &Context::engine_warp_affine,
       [&](int* status) {
         // Float output does use the given border. Output 0 is the 2 at column 1. Output 1 reads
         // column 2, which has no neighbour to its right, and also gets the 9.
         return WarpAffine(gray, aside, {2, 1}, PIX_FMT_GRAYF32, kLinear, BORDER_CONSTANT, border, kDevice, status);
       },
       [&](IMat& out) { WarpAffine(gray, aside, out, kLinear, BORDER_CONSTANT, border); },
       image(2, 1, 2, PIX_FMT_GRAYF32),
       {2, 9, 20, 9}},
      {"WarpPerspective",
       &Context::engine_warp_perspective,
       [&](int* status) {
         // The same shift as in the byte case above, but the pixel outside now has the border
         // value.
         return WarpPerspective(gray, shift, {2, 1}, PIX_FMT_GRAYF32, kLinear, BORDER_CONSTANT, border, kDevice,
                                status);
       },
       [&](IMat& out) { WarpPerspective(gray, shift, out, kLinear, BORDER_CONSTANT, border); },
       image(2, 1, 2, PIX_FMT_GRAYF32),
       {6, 9, 60, 9}},
      {"Remap",
       &Context::engine_remap,
       [&](int* status) { return Remap(gray, columns, rows, kLinear, BORDER_CONSTANT, border, kDevice, status); },
       [&](IMat& out) { Remap(gray, out, columns, rows, kLinear, BORDER_CONSTANT, border); },
       image(2, 1, 2, PIX_FMT_GRAY8),
       {3, 4, 30, 40}},
      {"GaussianBlur",
       &Context::engine_gaussian_blur,
       [&](int* status) { return GaussianBlur(row, 3, kSigma, BORDER_DEFAULT, kDevice, status); },
       [&](IMat& out) { GaussianBlur(row, out, 3, kSigma); },
       image(1, 1, 4, PIX_FMT_GRAY8),
       {50, 50, 25, 0}},
      {"ConvertType",
       &Context::engine_cvt_type,
       [&](int* status) { return ConvertType(bgr, ELEMENT_TYPE_FLOAT, kDevice, status); },
       [&](IMat& out) { ConvertType(bgr, out); },
       image(2, 1, 1, PIX_FMT_BGRF),
       {1, 2, 3, 4, 5, 6}},
      {"ConvertLayout",
       &Context::engine_cvt_layout,
       [&](int* status) { return ConvertLayout(planes, NCHW, NHWC, kDevice, status); },
       [&](IMat& out) { ConvertLayout(planes, NCHW, NHWC, out); },
       IMat(DEV_CPU, {2, 1, 2, 2}, ELEMENT_TYPE_UINT8),
       {1, 3, 2, 4, 5, 7, 6, 8}},
      {"Normalize",
       &Context::engine_normalize,
       [&](int* status) {
         // Gray uses the first mean and the first divisor for both images: (1 - 2) / 4 = -0.25 and
         // (60 - 2) / 4 = 14.5. The 7 and the 5 must have no effect.
         return Normalize(gray, {2, 7}, {4, 5}, kDevice, status);
       },
       [&](IMat& out) {
         Normalize(gray, out, {2, 7}, {4, 5});
       },
       image(2, 2, 3, PIX_FMT_GRAYF32),
       {-0.25f, 0, 0.25f, 0.5f, 0.75f, 1, 2, 4.5f, 7, 9.5f, 12, 14.5f}},
      {"ZscoreNormalize",
       &Context::engine_zscore_normalize,
       [&](int* status) { return ZscoreNormalize(row, kDevice, status); },
       [&](IMat& out) { ZscoreNormalize(row, out); },
       image(1, 1, 4, PIX_FMT_GRAYF32),
       {-0.5f, 1.5f, -0.5f, -0.5f}},
  };
  for (const auto& [name, setting, make, fill, given, values] : cases) {
    SCOPED_TRACE(name);
    // Starts with a value other than the expected 0, so a status that is never written is noticed.
    int status = 1;
    const IMat made = make(&status);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(made.Dims(), given.Dims());
    EXPECT_EQ(made.Format(), given.Format());
    // A new image follows its input: the inputs of two images are in separate buffers, and the
    // single row is not.
    EXPECT_EQ(made.Separate(), made.Number() == 2);  // as the input
    IMat out = given;
    fill(out);
    const auto near = Pointwise(FloatNear(1e-5f), values);
    for (const IMat& result : {made, out}) {
      if (result.ElemType() == ELEMENT_TYPE_FLOAT) {
        EXPECT_THAT(Values<float>(result), near);
      } else {
        EXPECT_THAT(Values<uint8_t>(result), near);
      }
    }
    // Has to come after the real results and end with this pass, because later rows use the same
    // setting again, such as the two rotations.
    const Use none(setting, idle);
    EXPECT_THROW(make(&status), base::ImageError);
  }
}

TEST(Operations, RefuseWhatTheyCannotServe) {
  // The shapes differ in few ways, so that a call breaks the condition named beside it and not an
  // earlier one.
  IMat gray(DEV_CPU, 1, 4, 6, PIX_FMT_GRAY8), bgr(DEV_CPU, 1, 4, 6, PIX_FMT_BGR24),
      small(DEV_CPU, 1, 3, 3, PIX_FMT_GRAY8);
  IMat two(DEV_CPU, 2, 4, 6, PIX_FMT_GRAY8), floats(DEV_CPU, 1, 3, 3, PIX_FMT_GRAYF32);
  IMat yuyv(DEV_CPU, 1, 4, 6, PIX_FMT_YUYV), other_yuyv(DEV_CPU, 1, 6, 4, PIX_FMT_YUYV);
  const IMat maps(DEV_CPU, {4, 6}, ELEMENT_TYPE_FLOAT), byte_map(DEV_CPU, {4, 6}, ELEMENT_TYPE_UINT8);
  IMat tensor(DEV_CPU, {1, 2, 2, 3}, ELEMENT_TYPE_UINT8), other_maps(DEV_CPU, {4, 5}, ELEMENT_TYPE_FLOAT);
  const Matrix3x3 identity{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  struct {
    std::function<void()> run;
    // A part of the error text. Where it is the text of a condition, it shows which check refused
    // the call, so rewording that condition also means changing the entry here.
    const char* message;
  } const kCases[] = {
      {[&] { CvtColor(gray, small); }, "in.Cols() == out.Cols()"},
      {[&] { Resize(gray, bgr, INTERP_BILINEAR); }, "in.Format() == out.Format()"},
      {[&] { Resize(yuyv, other_yuyv, INTERP_BILINEAR); }, "0"},
      {[&] { Crop(gray, 4, 0, small); }, "left + out.Cols() <= in.Cols()"},
      {[&] { Crop(gray, 0, 2, small); }, "top + out.Rows() <= in.Rows()"},
      {[&] { Crop(gray, 0, 0, 7, 4); }, "right <= in.Cols()"},
      {[&] { Rotate(gray, 90, gray); }, "in.Rows() == out.Cols() && in.Cols() == out.Rows()"},
      {[&] { Rotate(gray, 180, small); }, "in.Rows() == out.Rows() && in.Cols() == out.Cols()"},
      {[&] { Rotate(gray, 360); }, "unsupported rotate degree"},
      {[&] { WarpAffine(two, identity, gray, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "in.Number() == out.Number()"},
      {[&] {
         // A width of 0 is refused before an output image is made.
         WarpAffine(gray, identity, {0, 4}, PIX_FMT_GRAY8, INTERP_BILINEAR, BORDER_CONSTANT, {});
       },
       "dst_size.width > 0"},
      {[&] { Remap(gray, maps, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "0"},
      {[&] { Remap(two, gray, maps, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "in.Number() == out.Number()"},
      {[&] { Remap(gray, bgr, maps, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "in.Format() == out.Format()"},
      {[&] { Remap(gray, small, maps, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "out.Dim(1) == map1.Dim(0)"},
      {[&] { Remap(gray, byte_map, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "map1.ElemType()"},
      {[&] { GaussianBlur(gray, 3, 1, BORDER_CONSTANT); }, "BORDER_REFLECT_101"},
      {[&] { GaussianBlur(gray, small, 3, 1); }, "in.Dims() == out.Dims()"},
      {[&] { ConvertType(gray, floats); }, "in.Dims() == out.Dims()"},
      {[&] { ConvertLayout(tensor, NCHW, NHWC, tensor); }, "out.Dims() == GetOutputDims(in, from, to)"},
      {[&] { ConvertType(IMat(DEV_CPU, 1, 2, 2, PIX_FMT_BGRA), ELEMENT_TYPE_FLOAT); }, "not supported"},
      {[&] { Normalize(tensor, {}, {}); }, "only supports FLOAT"},
      {[&] { Normalize(bgr, {}, {}); }, "packed-format"},
      {[&] { Normalize(gray, two, {}, {}); }, "in.Number() == out.Number()"},
      {[&] { Normalize(small, small, {}, {}); }, "does not match in.Format()"},
      {[&] { Normalize(maps, other_maps, {}, {}); }, "in.Dims() == out.Dims()"},
      {[&] { Flip(IMat(), true); }, "PIX_FMT_NONE"},
      {[&] { CvtColor(gray, PIX_FMT_BGR24, DEV_CUDA); }, "0"},
  };
  for (const auto& [run, message] : kCases) {
    try {
      run();
      // Reached only if the call did not throw. Its own failure is not an exception, so the
      // handler below does not hide it.
      ADD_FAILURE() << message;
    } catch (const base::ImageError& error) {
      EXPECT_THAT(error.what(), testing::HasSubstr(message));
    }
  }
}

// The way to floats is exact. The way back cuts the fraction and keeps the low byte, so 300
// becomes 44 and 256 becomes 0. Negative numbers and NaN become 0.
TEST(ConvertType, KeepsValuesAndTheLowByte) {
  const IMat bytes = Image(PIX_FMT_BGR24, 1, 2, {0, 1, 128, 255, 7, 9});
  const IMat floats = ConvertType(bytes, ELEMENT_TYPE_FLOAT);
  EXPECT_EQ(floats.Format(), PIX_FMT_BGRF);
  EXPECT_THAT(Values<float>(floats), ElementsAre(0, 1, 128, 255, 7, 9));
  const float values[] = {1.99f, 254.5f, 256, 300, -3, NAN};
  // The converted image has its own memory, so it can be overwritten to serve as the input of the
  // way back.
  std::copy(std::begin(values), std::end(values), floats.Data<float>());
  EXPECT_THAT(Values<uint8_t>(ConvertType(floats, ELEMENT_TYPE_UINT8)), ElementsAre(1, 254, 0, 44, 0, 0));
}

TEST(ConvertType, NamesTheFormatOfTheSameChannels) {
  constexpr std::pair<PixelFormat, PixelFormat> kPairs[] = {{PIX_FMT_GRAY8, PIX_FMT_GRAYF32},
                                                            {PIX_FMT_BGR24, PIX_FMT_BGRF},
                                                            {PIX_FMT_RGB24, PIX_FMT_RGBF},
                                                            {PIX_FMT_BGRP24, PIX_FMT_BGRPF},
                                                            {PIX_FMT_RGBP24, PIX_FMT_RGBPF}};
  for (const auto& [bytes, floats] : kPairs) {
    EXPECT_EQ(ConvertType(IMat(DEV_CPU, 1, 2, 3, bytes), ELEMENT_TYPE_FLOAT).Format(), floats);
    EXPECT_EQ(ConvertType(IMat(DEV_CPU, 1, 2, 3, floats), ELEMENT_TYPE_UINT8).Format(), bytes);
    // Interleaved float formats name no float format of their own, and without one a call to
    // Normalize would have no format for its result.
    if (InfoOf(floats).as_float == PIX_FMT_NONE) continue;  // pixels of several channels are not normalised
    // The empty mean subtracts nothing, but the divisors have to be given as 1, since an empty
    // scalar would divide by 0.
    EXPECT_EQ(Normalize(IMat(DEV_CPU, 1, 2, 3, bytes), {}, {1, 1, 1}).Format(), floats);
    EXPECT_EQ(Normalize(IMat(DEV_CPU, 1, 2, 3, floats), {}, {1, 1, 1}).Format(), floats);
  }
}

TEST(ConvertType, ChangesTheLayoutAsWell) {
  // Two images with two planes of two values. Pixel 0 of the first image takes 1 from the first
  // plane and 3 from the second.
  const IMat planes = Tensor<uint8_t>({2, 2, 1, 2}, {1, 2, 3, 4, 5, 6, 7, 8}, ELEMENT_TYPE_UINT8);
  int status = 1;
  const IMat pixels = ConvertType(planes, NCHW, NHWC, ELEMENT_TYPE_FLOAT, DEV_CPU, DEV_DEFAULT, &status);
  EXPECT_EQ(pixels.Dims(), (DimArray{2, 1, 2, 2}));
  EXPECT_EQ(pixels.ElemType(), ELEMENT_TYPE_FLOAT);
  EXPECT_THAT(Values<float>(pixels), ElementsAre(1, 3, 2, 4, 5, 7, 6, 8));
  EXPECT_EQ(status, 0);
  // A change of layout alone is still work and reports 0. Only the call below, with the same
  // layout and type, returns its input and reports 2.
  ConvertType(planes, NCHW, NHWC, ELEMENT_TYPE_UINT8, DEV_CPU, DEV_DEFAULT, &status);
  EXPECT_EQ(status, 0);
  ConvertType(planes, NCHW, NCHW, ELEMENT_TYPE_UINT8, DEV_CPU, DEV_DEFAULT, &status);
  EXPECT_EQ(status, 2);
}

// A temporary or moved image may be overwritten, so the flip needs no second buffer.
TEST(Flip, WorksInTheMemoryThatItTakesOver) {
  IMat image = Image(PIX_FMT_GRAY8, 1, 2, {1, 2});
  // Has to be read before the move, after which the image should no longer be used.
  const uint8_t* memory = image.Data();
  const IMat flipped = Flip(std::move(image), true);
  EXPECT_EQ(flipped.Data(), memory);
  EXPECT_THAT(Values<uint8_t>(flipped), ElementsAre(2, 1));
}

TEST(ConvertLayout, MovesChannelsAndBack) {
  // A template lambda, so that one body checks elements of one, two, four and eight bytes. T has
  // to agree with the element type passed beside it.
  const auto check = []<class T>(ElementType type, T first) {
    std::vector<T> values(2 * 3 * 2 * 4);
    std::iota(values.begin(), values.end(), first);
    const IMat planes = Tensor({2, 3, 2, 4}, values, type);
    const IMat pixels = ConvertLayout(planes, NCHW, NHWC);
    EXPECT_EQ(pixels.Dims(), (DimArray{2, 2, 4, 3}));
    // Element 1 is channel 1 of the first pixel. A plane has 2 * 4 = 8 values, so it comes from
    // values[8].
    EXPECT_EQ(Values<T>(pixels)[1], values[8]);
    // In the second image, which starts at 24, element 5 is channel 2 of pixel 1. In planes that
    // is 2 * 8 + 1 = 17.
    EXPECT_EQ(Values<T>(pixels)[24 + 5], values[24 + 17]);
    const IMat back = ConvertLayout(pixels, NHWC, NCHW);
    EXPECT_EQ(back.Dims(), planes.Dims());
    EXPECT_EQ(Values<T>(back), values);
  };
  // Counting starts just below the top of the type and wraps round after 16 values, so high and
  // low numbers both occur.
  check(ELEMENT_TYPE_UINT8, uint8_t{0xF0});
  check(ELEMENT_TYPE_UINT16, uint16_t{0xFFF0});
  check(ELEMENT_TYPE_FLOAT, 0.1f);
  check(ELEMENT_TYPE_DOUBLE, 0.1);
}

TEST(Normalize, TakesAMeanForEachPlane) {
  const IMat planes = Image(PIX_FMT_BGRP24, 1, 2, {10, 20, 10, 20, 10, 20, 30, 40, 50, 60, 70, 80});
  // Plane 0 gives (10 - 10) / 2 = 0 and (20 - 10) / 2 = 5, plane 1 is divided by 10, and plane 2
  // loses 20. The second image starts again with the first mean.
  const IMat out = Normalize(planes, {10, 0, 20, 0}, {2, 10, 1, 1});
  EXPECT_EQ(out.Format(), PIX_FMT_BGRPF);
  EXPECT_THAT(Values<float>(out), ElementsAre(0, 5, 1, 2, -10, 0, 10, 15, 5, 6, 50, 60));

  // The input is already float here and is normalised again, with fractions and negative values:
  // (-10 - 3) / 4 = -3.25.
  EXPECT_THAT(Values<float>(Normalize(out, {1, 2, 3}, {1, 2, 4})),
              ElementsAre(-1, 4, -0.5f, 0, -3.25f, -0.75f, 9, 14, 1.5f, 2, 11.75f, 14.25f));

  // One mean for everything in images with gaps and in tensors.
  const IMat padded(DEV_CPU, 1, 1, 2, PIX_FMT_BGRP24, planes.Data(), {8, 2, 2, 1});
  // The three planes hold the same bytes, so equal results show that the first mean and divisor
  // were used throughout.
  EXPECT_THAT(Values<float>(Normalize(padded, {10, 0, 20, 0}, {2, 10, 1, 1})), ElementsAre(0, 5, 0, 5, 0, 5));
  const IMat tensor = Tensor<float>({2, 2}, {1, 2, 3, 4}, ELEMENT_TYPE_FLOAT);
  EXPECT_THAT(Values<float>(Normalize(tensor, {2, 9}, {4, 9})), ElementsAre(-0.25f, 0, 0.25f, 0.5f));
}

// The deviation divides by one less than the number of values: 1, 2, 3 has deviation 1 and becomes
// -1, 0, 1. A plane of equal values has deviation 0 and must give zeros, not the result of a
// division by 0.
TEST(ZscoreNormalize, MeasuresEveryPlane) {
  const auto near = [](const std::vector<float>& values) { return Pointwise(FloatNear(1e-5f), values); };
  const IMat planes = Image(PIX_FMT_BGRP24, 1, 3, {1, 2, 3, 10, 20, 30, 100, 100, 100, 3, 2, 1, 7, 7, 7, 5, 3, 4});
  const std::vector<float> expected{-1, 0, 1, -1, 0, 1, 0, 0, 0, 1, 0, -1, 0, 0, 0, 1, -1, 0};
  EXPECT_THAT(Values<float>(ZscoreNormalize(planes)), near(expected));
  EXPECT_THAT(Values<float>(ZscoreNormalize(ConvertType(planes, ELEMENT_TYPE_FLOAT))), near(expected));

  // Images with gaps and tensors are measured as a whole.
  const IMat padded(DEV_CPU, 1, 1, 1, PIX_FMT_BGRP24, planes.Data(), {9, 1, 1, 1});
  EXPECT_THAT(Values<float>(ZscoreNormalize(padded)), near({-1, 0, 1}));
  const IMat tensor = Tensor<float>({3, 1}, {0.5f, 1, 1.5f}, ELEMENT_TYPE_FLOAT);
  EXPECT_THAT(Values<float>(ZscoreNormalize(tensor)), near({-1, 0, 1}));

  // 256 * 280 * 255 is 18278400. A float no longer holds every integer of that size, so a sum kept
  // in one could move the mean away from 255 and leave values other than 0.
  const IMat constant(DEV_CPU, 1, 256, 280, PIX_FMT_GRAY8);  // the sum is above 2^24
  std::fill(constant.Data(), constant.Data() + constant.ByteSize(), 255);
  EXPECT_THAT(Values<float>(ZscoreNormalize(constant)), testing::Each(0));
}

// A crop can share memory if one start and one set of steps describe it. That holds for
// interleaved pixels and for planes of equal size. In NV21 the cropped luma and chroma do not
// follow each other at one step, so the pixels are copied.
TEST(CropView, SharesThePixelsWhereItCan) {
  std::vector<uint8_t> bytes(2 * 24);
  std::iota(bytes.begin(), bytes.end(), 0);
  const struct {
    PixelFormat format;
    int rows, cols, left, top, right, bottom;
    bool shared;
    std::vector<uint8_t> values;  // of two images
  } cases[] = {{PIX_FMT_RGB24, 2, 4, 1, 1, 3, 2, true, {15, 16, 17, 18, 19, 20, 39, 40, 41, 42, 43, 44}},
               {PIX_FMT_BGRP24, 2, 4, 2, 1, 3, 2, true, {6, 14, 22, 30, 38, 46}},
               {PIX_FMT_NV21, 4, 4, 2, 2, 4, 4, false, {10, 11, 14, 15, 22, 23, 34, 35, 38, 39, 46, 47}}};
  // In RGB24 the crop starts at row 1, column 1: 12 + 3 = 15. In NV21 it starts at 2 * 4 + 2 = 10,
  // and its chroma is in the second row behind the 16 bytes of luma, at 16 + 4 + 2 = 22.
  for (const auto& [format, rows, cols, left, top, right, bottom, shared, values] : cases) {
    const IMat image = Image(format, rows, cols, bytes);
    const IMat view = CropView(image, left, top, right, bottom);
    EXPECT_EQ(view.Rows(), bottom - top);
    EXPECT_EQ(view.Cols(), right - left);
    EXPECT_EQ(Values<uint8_t>(view), values) << "format " << format;
    // Bytes equal their offsets, so the first value is also the distance from the start of the
    // image to a shared view.
    EXPECT_EQ(view.Data() == image.Data() + values[0], shared);
  }
}

// A device whose engine works from the device side and returns early.
class OtherDevice : public DeviceContextCPU {
 public:
  // Stands for the state of one image between CPU and device. It moves no data, since both sides
  // use the same memory, and only records whether the last write was left running.
  struct DeviceSide : SyncObject {
    void SyncWrite(const AbstractDeviceContext&, bool from_device, bool asyncly) override {
      EXPECT_TRUE(from_device);
      pending = asyncly;
    }
    void Sync(const AbstractDeviceContext&, bool from_device) override { EXPECT_TRUE(from_device); }
    bool IsDone(const AbstractDeviceContext&) override { return !pending; }
    bool pending = false;
  };
  // Poses as the other device while its memory still comes from the CPU context, so the test can
  // read device images directly.
  OtherDevice() { device_ = DEV_CUDA; }
  std::shared_ptr<SyncObject> CreateSyncObject(const std::vector<Buffer>&) const override {
    // Kept here as well as by the image, so the test can look at the object later. The list is
    // mutable because this method is const.
    images.push_back(std::make_shared<DeviceSide>());
    return images.back();
  }
  // Counts the waits and does nothing else, which lets the test tell blocking calls from those
  // that return early.
  void Synchronize() override { ++waits; }
  int waits = 0;
  mutable std::vector<std::shared_ptr<SyncObject>> images;  // in the order of their making
};

// Writes the first byte of each output pixel and leaves the other two alone, so the test must not
// look at those. The loop counts bytes, which are pixels only because the input is dense gray.
int Invert(const IMat& in, IMat& out) {
  EXPECT_EQ(in.Device(), DEV_CUDA);
  EXPECT_EQ(out.Device(), DEV_CUDA);
  for (size_t i = 0; i < in.ByteSize(); ++i) out.Data()[3 * i] = static_cast<uint8_t>(~in.Data()[i]);
  return 0;
}
// Works in the memory of the second image alone and needs at least two pixels. The input and the
// direction are ignored.
int Exchange(const IMat&, IMat& image, bool) {
  EXPECT_EQ(image.Device(), DEV_CUDA);
  std::swap(image.Data()[0], image.Data()[1]);
  return 0;
}
// Returns 0, which means success, only if both maps arrived on the device. It writes no output, so
// only the status and the kept inputs can be checked.
int TakeMaps(const IMat&, IMat&, const IMat& map1, const IMat& map2, InterpType, BorderMode, const Scalar&) {
  return map1.Device() != DEV_CUDA || map2.Device() != DEV_CUDA;
}
// The tables pair a format with its function. A format that is missing here makes the operation
// fail, which the test uses below.
constexpr EngineFunction<FormatPair> kInvert[] = {{{{PIX_FMT_GRAY8, PIX_FMT_BGR24}}, Invert}};
constexpr EngineFunction<PixelFormat, bool> kExchange[] = {{{PIX_FMT_GRAY8}, Exchange}};
constexpr EngineFunction<PixelFormat, const IMat&, const IMat&, InterpType, BorderMode, const Scalar&> kTakeMaps[] = {
    {{PIX_FMT_GRAY8}, TakeMaps}};

TEST(Engines, CanWorkOnAnotherDevice) {
  Context& context = Context::Instance();
  // The context owns the device from the next line on. The plain pointer is kept to read the
  // counters, and it must not be used after the reset at the end.
  auto* device = new OtherDevice;
  context.devices[DEV_CUDA].reset(device);
  ImageEngine engine{"other", {DEV_CUDA}, true, true};
  engine.cvt = kInvert;
  engine.flip = kExchange;
  engine.remap = kTakeMaps;
  {
    const Use convert(&Context::engine_cvt, engine), flip(&Context::engine_flip, engine);
    const Use remap(&Context::engine_remap, engine);

    IMat gray = Image(PIX_FMT_GRAY8, 1, 2, {1, 2});
    IMat bgr = Image(PIX_FMT_BGR24, 1, 2, {0, 0, 0, 0, 0, 0});
    CvtColor(gray, bgr);
    // 254 and 253 are the inverted 1 and 2. Reading them on the CPU is allowed because a call that
    // fills a given image waits for the device first.
    EXPECT_THAT(Values<uint8_t>(bgr), ElementsAre(254, testing::_, testing::_, 253, testing::_, testing::_));
    EXPECT_EQ(device->waits, 1);
    // The result is dropped: an image that the caller keeps is flipped in place, again with one
    // wait.
    Flip(gray, true);
    EXPECT_THAT(Values<uint8_t>(gray), ElementsAre(2, 1));
    EXPECT_EQ(device->waits, 2);

    // Still running, and what it reads is kept.
    int status = 1;
    // Emptied so that the first entry belongs to the image made by the next call.
    device->images.clear();
    IMat running = CvtColor(gray, PIX_FMT_BGR24, DEV_DEFAULT, &status);
    EXPECT_EQ(running.Device(), DEV_CUDA);
    // With a status pointer the call may return early. It reports 1, and the image is not marked
    // as done.
    EXPECT_EQ(status, 1);
    EXPECT_FALSE(running.IsSyncDone());
    // The unfinished result holds on to its input, so the caller could release the gray image
    // while the device still reads it.
    EXPECT_EQ(device->images[0]->dependencies_.size(), 1u);
    device->images.clear();
    const IMat maps(DEV_CPU, {1, 2}, ELEMENT_TYPE_FLOAT);
    Remap(gray, maps, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}, DEV_DEFAULT, &status);
    // The result depends on the image and both maps. The maps get such objects too, so the
    // position of the result in the list is not relied on.
    EXPECT_TRUE(std::any_of(device->images.begin(), device->images.end(),
                            [](const auto& image) { return image->dependencies_.size() == 3; }));
    EXPECT_EQ(device->waits, 2);

    // The engine serves only its own device, so asking for the CPU is an error and not a reason to
    // choose another engine.
    EXPECT_THROW(CvtColor(gray, PIX_FMT_BGR24, DEV_CPU), base::ImageError);
    EXPECT_THROW(CvtColor(gray, PIX_FMT_RGB24), base::ImageError);
    const IMat tensor = Tensor<uint8_t>({1, 2, 1, 2}, {1, 2, 3, 4}, ELEMENT_TYPE_UINT8);
    // No type or layout engine was set here, yet the result must still be delivered on the device
    // that was asked for.
    EXPECT_EQ(ConvertType(tensor, NCHW, NHWC, ELEMENT_TYPE_FLOAT, DEV_CUDA).Device(), DEV_CUDA);
  }
  // Removes the device again, since other tests expect that requests for it fail.
  context.devices[DEV_CUDA].reset();
}

}  // namespace
}  // namespace sdk_cv
