/*
 * Checks how an image describes, owns, copies and shares its memory, and how device contexts are
 * created. Most tests fill a buffer with bytes that equal their own offsets, wrap images or
 * regions around it, and then read values or pointers to see which memory was reached. Steps are
 * distances in bytes, one for each dimension, and gaps between rows or images show up as steps
 * larger than the data they span. The padding test changes the process-wide context, so it has to
 * switch alignment off again before other tests create images.
 */
#include "image/sdk_cv/imat.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <numeric>
#include <vector>

#include "base/check.h"
#include "image/sdk_cv/engine.h"
#include "image/sdk_cv/formats.h"
#include "image/sdk_cv/operations.h"

namespace sdk_cv {
namespace {

// Byte i holds i, so a value read through a view or a copy names the place it came from. The
// buffers here stay below 256 bytes, so no value occurs twice.
std::vector<uint8_t> Counting(size_t size) {
  std::vector<uint8_t> bytes(size);
  std::iota(bytes.begin(), bytes.end(), 0);
  return bytes;
}

// Dimensions and steps run from the outermost inwards. BGR24 with 4 rows of 6 pixels has 18 bytes
// in a row and 72 in an image. Planar formats put the channels before the rows. NV12 counts its
// chroma as extra rows, so 4 rows become 6.
TEST(IMat, TakesItsShapeFromTheFormat) {
  struct {
    PixelFormat format;
    DimArray dims, steps;
    ElementType element;
  } const kCases[] = {
      {PIX_FMT_BGR24, {2, 4, 6, 3}, {72, 18, 3, 1}, ELEMENT_TYPE_UINT8},
      {PIX_FMT_RGB565, {2, 4, 6, 1}, {48, 12, 2, 2}, ELEMENT_TYPE_UINT16},
      {PIX_FMT_UYVY, {2, 4, 6, 1}, {48, 12, 2, 2}, ELEMENT_TYPE_UINT16},
      {PIX_FMT_RGBPF, {2, 3, 4, 6}, {288, 96, 24, 4}, ELEMENT_TYPE_FLOAT},
      {PIX_FMT_NV12, {2, 6, 6, 1}, {36, 6, 1, 1}, ELEMENT_TYPE_UINT8},
  };
  for (const auto& c : kCases) {
    // The default device is resolved when the image is made, so the image reports the CPU.
    const IMat image(DEV_DEFAULT, 2, 4, 6, c.format);
    EXPECT_EQ(image.Dims(), c.dims) << c.format;
    EXPECT_EQ(image.Steps(), c.steps) << c.format;
    EXPECT_EQ(image.ElemType(), c.element) << c.format;
    EXPECT_EQ(image.Device(), DEV_CPU);
    EXPECT_TRUE(image.Contiguous());
  }
}

TEST(IMat, RefusesWhatCannotBeAnImage) {
  uint8_t pixel = 0;
  // The number of known formats is the first value that is not a format.
  EXPECT_THROW(IMat(DEV_CPU, 1, 4, 4, static_cast<PixelFormat>(kFormats.size())), std::invalid_argument);
  // NV21 has one row of chroma for two rows of luma, so an odd height is refused.
  EXPECT_THROW(IMat(DEV_CPU, 1, 5, 4, PIX_FMT_NV21), std::invalid_argument);
  EXPECT_THROW(IMat(DEV_CPU, 1, 4, -4, PIX_FMT_GRAY8), base::ImageError);
  EXPECT_THROW(IMat(DEV_CPU, 0, 4, 4, PIX_FMT_GRAY8), base::ImageError);
  EXPECT_THROW(IMat(DEV_CPU, 1, 4, 4, PIX_FMT_GRAY8, static_cast<void*>(nullptr)), base::ImageError);
  // Memory that the caller supplies needs a definite device; the default is not accepted for it.
  EXPECT_THROW(IMat(DEV_DEFAULT, 1, 1, 1, PIX_FMT_GRAY8, &pixel), base::ImageError);
  EXPECT_THROW(IMat(DEV_CUDA, 1, 1, 1, PIX_FMT_GRAY8, &pixel), base::ImageError);
  EXPECT_THROW(IMat(DEV_CPU, {3}, ELEMENT_TYPE_FLOAT), base::ImageError);
  // 50000 * 50000 is 2.5 billion, more than a 32-bit int holds. The size must not wrap to
  // something small that could be allocated.
  EXPECT_THROW(IMat(DEV_CPU, 1, 50000, 50000, PIX_FMT_GRAY8), std::bad_alloc);
}

TEST(IMat, CopiesBetweenLayouts) {
  std::vector<uint8_t> padded = Counting(2 * 3 * 8);  // two images of 3 rows, 5 bytes of 8 used
  const IMat in(DEV_CPU, 2, 3, 5, PIX_FMT_GRAY8, padded.data(), {24, 8, 1, 1});
  EXPECT_FALSE(in.Contiguous());

  // Starts as true so that the test sees the copy clear it: a copy on the CPU has finished when
  // the call returns.
  bool pending = true;
  const IMat dense = in.To(DEV_CPU, StepMode::kDense, BufferMode::kSame, &pending);
  EXPECT_FALSE(pending);
  EXPECT_EQ(dense.ByteSize(), 30u);
  for (int i = 0; i < 2; ++i) {
    for (int y = 0; y < 3; ++y) {
      // The source position is counted with its steps, 24 per image and 8 per row, while the dense
      // copy has 5 bytes per row.
      for (int x = 0; x < 5; ++x) EXPECT_EQ(dense.Data(i)[5 * y + x], 24 * i + 8 * y + x);
    }
  }

  // 0xEE marks bytes that no copy has touched.
  std::vector<uint8_t> first(24, 0xEE), second(24, 0xEE);
  IMat separate(DEV_CPU, 3, 5, PIX_FMT_GRAY8, {first.data(), second.data()}, {}, {24, 8, 1, 1});
  dense.CopyTo(separate);
  // Offset 8 starts row 1 of the second image, whose source byte is 24 + 8 = 32.
  EXPECT_EQ(second[8], 32);
  EXPECT_EQ(second[13], 0xEE);  // the gap of a row
  in.CopyTo(separate);          // equal steps: with the gaps
  EXPECT_EQ(second[13], 37);

  // One target differs in its columns, the other only in its element type, and both are refused.
  IMat other(DEV_CPU, 2, 3, 4, PIX_FMT_GRAY8), wide(DEV_CPU, in.Dims(), ELEMENT_TYPE_UINT16);
  EXPECT_THROW(in.CopyTo(other), base::ImageError);
  EXPECT_THROW(in.CopyTo(wide), base::ImageError);
  // Images with several planes in one buffer are not copied between different steps.
  const IMat planes(DEV_CPU, 1, 2, 2, PIX_FMT_YUV420P);
  IMat apart(DEV_CPU, 1, 2, 2, PIX_FMT_YUV420P, {12, 4, 1, 1});
  EXPECT_THROW(planes.CopyTo(apart), base::ImageError);
}

// Equal steps allow a copy of whole rows with their gaps. For a region the gap holds pixels of the
// surrounding image, so one region on either side is enough to limit the copy to the elements.
TEST(IMat, CopiesOnlyTheElementsOfARegion) {
  const auto copied = [](bool from_region, bool to_region) {
    std::vector<uint8_t> source = Counting(12), target(12, 0xEE);
    const IMat from(DEV_CPU, 1, 2, 3, PIX_FMT_GRAY16, source.data()),
        to(DEV_CPU, 1, 2, 3, PIX_FMT_GRAY16, target.data());
    // Has the same shape, steps and memory as the region below, but is an image in its own right.
    // Only the region mark differs.
    const IMat narrow_from(DEV_CPU, 1, 2, 2, PIX_FMT_GRAY16, source.data(), from.Steps());
    IMat narrow_to(DEV_CPU, 1, 2, 2, PIX_FMT_GRAY16, target.data(), from.Steps());
    const DimArray start{0, 0, 0, 0}, size{1, 2, 2, 1};
    IMat part = to.Region(start, size);
    (from_region ? from.Region(start, size) : narrow_from).CopyTo(to_region ? part : narrow_to);
    return target;
  };
  // A row is 6 bytes, of which two 16-bit pixels use 4. The bytes at 4, 5, 10 and 11 belong to the
  // neighbouring pixels and keep their mark.
  const std::vector<uint8_t> elements{0, 1, 2, 3, 0xEE, 0xEE, 6, 7, 8, 9, 0xEE, 0xEE};
  EXPECT_EQ(copied(true, true), elements);
  EXPECT_EQ(copied(true, false), elements);
  EXPECT_EQ(copied(false, true), elements);
  EXPECT_EQ(copied(false, false), Counting(12));  // two whole images: with the gaps
}

TEST(IMat, KeepsTheOwnersOfItsMemory) {
  const auto first = std::make_shared<std::array<uint8_t, 4>>(), second = std::make_shared<std::array<uint8_t, 4>>();
  IMat one;
  {
    const IMat both(DEV_CPU, 2, 2, PIX_FMT_GRAY8, {first->data(), second->data()}, {first, second});
    // One owner is the local pointer and the other is the image.
    EXPECT_EQ(first.use_count(), 2);
    // A single image keeps the owner of its own buffer only. When the pair is gone the first array
    // is released, while the second is still held.
    one = both.GetImage(1);
  }
  EXPECT_EQ(one.Data(), second->data());
  EXPECT_EQ(first.use_count(), 1);
  EXPECT_EQ(second.use_count(), 2);
}

TEST(IMat, DefaultStepsArePaddedOnRequest) {
  EXPECT_EQ(IMat(DEV_CPU, 2, 3, 5, PIX_FMT_BGR24, DefaultSteps()).Steps(), (DimArray{45, 15, 3, 1}));
  Context& context = Context::Instance();
  // The exponents mean multiples of 2^3 = 8 columns and 2^1 = 2 rows. They have no effect until
  // alignment is switched on.
  context.column_exponent = 3;
  context.row_exponent = 1;
  EXPECT_TRUE(IMat(DEV_CPU, 2, 3, 5, PIX_FMT_BGR24, DefaultSteps()).Contiguous());
  context.align = true;
  // 5 columns grow to 8 and 3 rows to 4, so a row has 8 * 3 = 24 bytes and an image 4 * 24 = 96.
  // Planes are padded one by one, as the next line shows: 32 per row, 128 per plane, 384 per
  // image.
  EXPECT_EQ(IMat(DEV_CPU, 2, 3, 5, PIX_FMT_BGR24, DefaultSteps()).Steps(), (DimArray{96, 24, 3, 1}));
  EXPECT_EQ(IMat(DEV_CPU, 2, 3, 5, PIX_FMT_RGBPF, DefaultSteps()).Steps(), (DimArray{384, 128, 32, 4}));
  // Tensors have no rows and columns in this sense and stay dense.
  EXPECT_EQ(IMat(DEV_CPU, {3, 5}, ELEMENT_TYPE_FLOAT, DefaultSteps()).Steps(), (DimArray{20, 4}));
  EXPECT_EQ(IMat(DEV_CPU, 2, 4, 8, PIX_FMT_GRAY8, DefaultSteps()).Steps(), (DimArray{32, 8, 1, 1}));
  // Without a request for default steps, an image is dense even while alignment is on.
  const IMat dense(DEV_CPU, 2, 3, 5, PIX_FMT_GRAY8);
  EXPECT_TRUE(dense.Contiguous());
  EXPECT_EQ(dense.CreateLike(DEV_CPU, StepMode::kDefault).Steps(), (DimArray{32, 8, 1, 1}));
  EXPECT_EQ(CvtColor(dense, PIX_FMT_BGR24).Steps(), (DimArray{96, 24, 3, 1}));
  // The context is shared by the whole process, and other tests expect dense images.
  context.align = false;
}

TEST(IMat, IsMadeLikeAnother) {
  std::vector<uint8_t> bytes = Counting(2 * 3 * 8);
  const DimArray padded = {24, 8, 1, 1}, dense = {15, 5, 1, 1};
  const IMat one(DEV_CPU, 2, 3, 5, PIX_FMT_GRAY8, bytes.data(), padded);
  // Both pointers lead into one buffer, yet the image counts as separate because it was given a
  // pointer for each image.
  const IMat two(DEV_CPU, 3, 5, PIX_FMT_GRAY8, {&bytes[0], &bytes[24]}, {}, padded);
  struct {
    const IMat& in;
    StepMode step_mode;
    BufferMode buffer_mode;
    DimArray steps;
    bool separate;
  } const kCases[] = {{one, StepMode::kDense, BufferMode::kSeparate, dense, true},
                      {one, StepMode::kSame, BufferMode::kSame, padded, false},
                      {two, StepMode::kDefault, BufferMode::kSame, dense, true},
                      {two, StepMode::kSame, BufferMode::kOne, padded, false}};
  for (const auto& [in, step_mode, buffer_mode, steps, separate] : kCases) {
    // DEV_NONE keeps the device of the source.
    const IMat copy = in.To(DEV_NONE, step_mode, buffer_mode);
    EXPECT_EQ(copy.Device(), DEV_CPU);
    EXPECT_EQ(copy.Steps(), steps);
    EXPECT_EQ(copy.Separate(), separate);
    // The last pixel of the second image, row 2 and column 4, is reached through the steps of the
    // copy.
    EXPECT_EQ(copy.Data(1)[2 * steps[1] + 4], 24 + 16 + 4);
  }
}

TEST(IMat, ViewsShareTheirPixels) {
  std::vector<uint8_t> bytes = Counting(2 * 60);
  IMat image(DEV_CPU, 2, 4, 5, PIX_FMT_BGR24, bytes.data());
  const IMat part = image.Region({1, 1, 1, 0}, {1, 2, 2, 3});
  // The second image starts at 4 * 5 * 3 = 60. Row 1 adds 15 bytes and column 1 adds 3.
  EXPECT_EQ(part.Data(), bytes.data() + 60 + 18);
  EXPECT_FALSE(part.Contiguous());
  const IMat copy = part.To(DEV_CPU);
  // The region mark must not pass to a copy with memory of its own, nor to a whole image taken
  // from a batch. Otherwise later copies would leave out gaps for no reason.
  EXPECT_FALSE(copy.GetRep()->region_);
  EXPECT_FALSE(image.GetImage(1).GetRep()->region_);
  // Rows of the copy are 6 bytes long, so offset 6 is its second row, which was row 2, column 1 of
  // the source: 2 * 15 + 3 = 33.
  EXPECT_EQ(copy.Data()[6], 60 + 33);
  EXPECT_EQ(image.GetImage(1).Data(), bytes.data() + 60);
  EXPECT_THROW(image.GetImage(2), base::ImageError);
  // Rows 3 and 4 are asked for, but the last row is 3.
  EXPECT_THROW(image.Region({0, 3, 0, 0}, {1, 2, 5, 3}), base::ImageError);
}

TEST(DeviceFactory, KeepsTheCreatorOfHigherPriority) {
  DeviceFactory& factory = DeviceFactory::Instance();
  // Each call makes a new context.
  EXPECT_NE(factory.Create(DEV_CPU), factory.Create(DEV_CPU));
  const auto create = [] { return new DeviceContextCPU; };
  // A second creator for the CPU with priority 10 ends the process, and so does a request for a
  // device that has no creator. Death tests run the statement in a child process, so the factory
  // of this process is left as it was.
  EXPECT_DEATH(factory.registerDeviceCreator(DEV_CPU, create, "other", 10),
               "registerDeviceCreator failed : DEV_CPU other");
  EXPECT_DEATH(factory.Create(DEV_CUDA), "device not found : DEV_CUDA");
  EXPECT_EQ(DeviceFactory::DeviceName(DEV_DEFAULT), "DEV_UNKNOW");
}

}  // namespace
}  // namespace sdk_cv
