#include "image/sdk_cv/operations.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numeric>
#include <vector>

#include "base/check.h"
#include "image/sdk_cv/engine.h"

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace sdk_cv {
namespace {

template <class T>
std::vector<T> Values(const IMat& m) {
  const IMat dense = m.To(DEV_CPU);
  return {dense.Data<T>(), dense.Data<T>() + dense.ByteSize() / sizeof(T)};
}

template <class T>
IMat Tensor(const DimArray& dims, const std::vector<T>& values, ElementType type) {
  IMat m(DEV_CPU, dims, type);
  std::copy(values.begin(), values.end(), m.Data<T>());
  return m;
}

IMat Image(PixelFormat format, int rows, int cols, const std::vector<uint8_t>& bytes) {
  IMat m(DEV_CPU, 1, rows, cols, format);
  EXPECT_EQ(bytes.size(), m.ByteSize());
  std::copy(bytes.begin(), bytes.end(), m.Data());
  return m;
}

TEST(Operations, ReturnTheInputWhenThereIsNothingToDo) {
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
}

TEST(Operations, RefuseWhatTheyCannotServe) {
  IMat gray(DEV_CPU, 1, 4, 6, PIX_FMT_GRAY8), bgr(DEV_CPU, 1, 4, 6, PIX_FMT_BGR24),
      small(DEV_CPU, 1, 3, 3, PIX_FMT_GRAY8);
  IMat yuyv(DEV_CPU, 1, 4, 6, PIX_FMT_YUYV), other_yuyv(DEV_CPU, 1, 6, 4, PIX_FMT_YUYV);
  const IMat maps(DEV_CPU, {4, 6}, ELEMENT_TYPE_FLOAT), tensor(DEV_CPU, {1, 2, 2, 3}, ELEMENT_TYPE_UINT8);
  const Matrix3x3 identity{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  struct {
    std::function<void()> run;
    const char* message;
  } const kCases[] = {
      {[&] { CvtColor(gray, small); }, "in.Cols() == out.Cols()"},
      {[&] { Resize(gray, bgr, INTERP_BILINEAR); }, "in.Format() == out.Format()"},
      {[&] { Resize(yuyv, other_yuyv, INTERP_BILINEAR); }, "0"},
      {[&] { Crop(gray, 4, 0, small); }, "left + out.Cols() <= in.Cols()"},
      {[&] { Crop(gray, 0, 0, 7, 4); }, "right <= in.Cols()"},
      {[&] { Rotate(gray, 90, gray); }, "in.Rows() == out.Cols() && in.Cols() == out.Rows()"},
      {[&] { Rotate(gray, 360); }, "unsupported rotate degree"},
      {[&] {
         WarpAffine(gray, identity, {0, 4}, PIX_FMT_GRAY8, INTERP_BILINEAR, BORDER_CONSTANT, {});
       },
       "dst_size.width > 0"},
      {[&] { Remap(gray, maps, maps, INTERP_BILINEAR, BORDER_CONSTANT, {}); }, "0"},
      {[&] { GaussianBlur(gray, 3, 1, BORDER_CONSTANT); }, "BORDER_REFLECT_101"},
      {[&] { ConvertType(IMat(DEV_CPU, 1, 2, 2, PIX_FMT_BGRA), ELEMENT_TYPE_FLOAT); }, "not supported"},
      {[&] { Normalize(tensor, {}, {}); }, "only supports FLOAT"},
      {[&] { Normalize(bgr, {}, {}); }, "packed-format"},
      {[&] { Flip(IMat(), true); }, "PIX_FMT_NONE"},
      {[&] { CvtColor(gray, PIX_FMT_BGR24, DEV_CUDA); }, "0"},
  };
  for (const auto& [run, message] : kCases) {
    try {
      run();
      ADD_FAILURE() << message;
    } catch (const base::ImageError& error) {
      EXPECT_THAT(error.what(), testing::HasSubstr(message));
    }
  }
}

TEST(ConvertType, KeepsValuesAndTheLowByte) {
  const IMat bytes = Image(PIX_FMT_BGR24, 1, 2, {0, 1, 128, 255, 7, 9});
  const IMat floats = ConvertType(bytes, ELEMENT_TYPE_FLOAT);
  EXPECT_EQ(floats.Format(), PIX_FMT_BGRF);
  EXPECT_THAT(Values<float>(floats), ElementsAre(0, 1, 128, 255, 7, 9));
  const float values[] = {1.99f, 254.5f, 256, 300, -3, NAN};
  std::copy(std::begin(values), std::end(values), floats.Data<float>());
  EXPECT_THAT(Values<uint8_t>(ConvertType(floats, ELEMENT_TYPE_UINT8)), ElementsAre(1, 254, 0, 44, 0, 0));
}

TEST(ConvertLayout, MovesChannelsAndBack) {
  std::vector<uint16_t> values(2 * 3 * 2 * 2);
  std::iota(values.begin(), values.end(), 0);
  const IMat planes = Tensor({2, 3, 2, 2}, values, ELEMENT_TYPE_UINT16);
  const IMat pixels = ConvertLayout(planes, NCHW, NHWC);
  EXPECT_EQ(pixels.Dims(), (DimArray{2, 2, 2, 3}));
  EXPECT_EQ(Values<uint16_t>(pixels)[1], 4);
  EXPECT_EQ(Values<uint16_t>(pixels)[12 + 5], 12 + 9);
  EXPECT_EQ(Values<uint16_t>(ConvertLayout(pixels, NHWC, NCHW)), values);
}

TEST(Normalize, TakesAMeanForEachPlane) {
  const IMat planes = Image(PIX_FMT_BGRP24, 1, 2, {10, 20, 10, 20, 10, 20});
  const IMat out = Normalize(planes, {10, 0, 20, 0}, {2, 10, 1, 1});
  EXPECT_EQ(out.Format(), PIX_FMT_BGRPF);
  EXPECT_THAT(Values<float>(out), ElementsAre(0, 5, 1, 2, -10, 0));

  const IMat padded(DEV_CPU, 1, 1, 2, PIX_FMT_BGRP24, planes.Data(), {8, 2, 2, 1});  // not contiguous: one mean for all
  EXPECT_THAT(Values<float>(Normalize(padded, {10, 0, 20, 0}, {2, 10, 1, 1})), ElementsAre(0, 5, 0, 5, 0, 5));
}

TEST(ZscoreNormalize, MeasuresEveryPlane) {
  const std::vector<float> expected{-1, 0, 1, -1, 0, 1, 0, 0, 0};
  EXPECT_THAT(Values<float>(ZscoreNormalize(Image(PIX_FMT_BGRP24, 1, 3, {1, 2, 3, 10, 20, 30, 100, 100, 100}))),
              Pointwise(FloatNear(1e-5f), expected));
  const IMat constant(DEV_CPU, 1, 256, 280, PIX_FMT_GRAY8);  // the sum is above 2^24
  std::fill(constant.Data(), constant.Data() + constant.ByteSize(), 255);
  EXPECT_THAT(Values<float>(ZscoreNormalize(constant)), testing::Each(0));
}

TEST(CropView, SharesThePixels) {
  const IMat image(DEV_CPU, 1, 8, 10, PIX_FMT_RGB24);
  const IMat view = CropView(image, 2, 1, 6, 5);
  EXPECT_EQ(view.Rows(), 4);
  EXPECT_EQ(view.Cols(), 4);
  EXPECT_EQ(view.Data(), image.Data() + (1 * 10 + 2) * 3);
}

// A device whose engine works from the device side and returns early.
class OtherDevice : public DeviceContextCPU {
 public:
  struct DeviceSide : SyncObject {
    void SyncWrite(const AbstractDeviceContext&, bool from_device, bool) override { EXPECT_TRUE(from_device); }
    void Sync(const AbstractDeviceContext&, bool from_device) override { EXPECT_TRUE(from_device); }
  };
  OtherDevice() { device_ = DEV_CUDA; }
  std::shared_ptr<SyncObject> CreateSyncObject(const std::vector<Buffer>&) const override {
    return std::make_shared<DeviceSide>();
  }
  void Synchronize() override { ++waits; }
  int waits = 0;
};

int Invert(const IMat& in, IMat& out) {
  EXPECT_EQ(in.Device(), DEV_CUDA);
  EXPECT_EQ(out.Device(), DEV_CUDA);
  for (size_t i = 0; i < in.ByteSize(); ++i) out.Data()[3 * i] = static_cast<uint8_t>(~in.Data()[i]);
  return 0;
}
constexpr EngineFunction<FormatPair> kInvert[] = {{{{PIX_FMT_GRAY8, PIX_FMT_BGR24}}, Invert}};

TEST(Engines, CanWorkOnAnotherDevice) {
  Context& context = Context::Instance();
  auto* device = new OtherDevice;
  context.devices[DEV_CUDA].reset(device);
  ImageEngine engine{"other", {DEV_CUDA}, true, true};
  engine.cvt = kInvert;
  context.engine_cvt = &engine;

  const IMat gray = Image(PIX_FMT_GRAY8, 1, 2, {1, 2});
  IMat bgr = Image(PIX_FMT_BGR24, 1, 2, {0, 0, 0, 0, 0, 0});
  CvtColor(gray, bgr);
  EXPECT_THAT(Values<uint8_t>(bgr), ElementsAre(254, testing::_, testing::_, 253, testing::_, testing::_));
  EXPECT_EQ(device->waits, 1);
  int status = 1;
  EXPECT_EQ(CvtColor(gray, PIX_FMT_BGR24, DEV_DEFAULT, &status).Device(), DEV_CUDA);
  EXPECT_EQ(status, 1);  // still running
  EXPECT_EQ(device->waits, 1);
  EXPECT_THROW(CvtColor(gray, PIX_FMT_BGR24, DEV_CPU), base::ImageError);
  EXPECT_THROW(CvtColor(gray, PIX_FMT_RGB24), base::ImageError);

  context.engine_cvt = nullptr;
  context.devices[DEV_CUDA].reset();
}

}  // namespace
}  // namespace sdk_cv
