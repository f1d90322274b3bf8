/*
 * Checks what Mat headers record and which Status the colour entry points return for images that
 * are null, empty, of the wrong size or too narrowly laid out. The fixture hands out headers over
 * one shared block, so all of them start at the same byte; calls that are expected to succeed keep
 * input and output in separate buffers. Apart from one alpha byte, only the status is looked at,
 * not the pixels.
 */
#include <gtest/gtest.h>

#include <vector>

#include "image/fastcv/colour.h"

namespace QMT::fastcv {
namespace {

using u8 = unsigned char;

// Headers over one block that is large enough for all of them.
class FastColourEntry : public testing::Test {
 protected:
  // A step of 0 stands for packed rows: 5 columns of 3 bytes give a step of 15.
  Mat Header(int rows, int cols, int channels = 1, size_t step = 0) {
    return Mat(rows, cols, channels, 1, block_.data(), step);
  }
  std::vector<u8> block_ = std::vector<u8>(4096);
  Mat empty_;
};

TEST_F(FastColourEntry, HeaderRefersToItsMemory) {
  const Mat bound = Header(4, 5, 3, 20);
  EXPECT_EQ(bound.dims, 2);
  EXPECT_EQ(bound.step, 20u);
  EXPECT_EQ(bound.total, 20u);
  // Four rows of 20 bytes, so the 5 bytes of padding in the last row count too.
  EXPECT_EQ(bound.dataEnd - bound.data, 80);
  EXPECT_FALSE(Mat(bound).ownsData);
  EXPECT_EQ(Header(4, 5, 3).step, 15u);
  EXPECT_EQ(Mat(4, 5, 3, 4, block_.data()).step, 60u);
  // A step of 14 cannot hold a row of 15 bytes, so the header ends up with no dimensions, as it
  // does for negative rows.
  EXPECT_EQ(Header(4, 5, 3, 14).dims, 0);
  EXPECT_EQ(Header(-1, 5).dims, 0);
  // A step in bytes that is no multiple of four is cut to whole floats.
  EXPECT_EQ(ElementStride<float>(Mat(1, 5, 3, 4, block_.data(), 62)), 15u);
}

TEST_F(FastColourEntry, ChecksInterleavedImages) {
  const auto run = BGR2BGRAImage<u8, 3, u8, 4>;
  Mat out = Header(4, 5, 4);
  // Both conditions hold here, and the null output is reported ahead of the empty input.
  EXPECT_EQ(run(empty_, nullptr), kInvalidArgument);
  EXPECT_EQ(run(empty_, &out), kNotInitialised);
  EXPECT_EQ(run(Header(4, 5, 3), &empty_), kNotInitialised);
  EXPECT_EQ(run(Header(3, 5, 3), &out), kInvalidArgument);
  EXPECT_EQ(run(Header(4, 4, 3), &out), kInvalidArgument);
  EXPECT_EQ(run(Header(4, 5, 2), &out), kInvalidArgument);
  EXPECT_EQ(run(Mat(4, 5, 3, 1, nullptr), &out), kInvalidArgument);
  EXPECT_EQ(run(Header(4, 5, 3, size_t{1} << 31), &out), kInvalidArgument);
  std::vector<u8> pixels(80);
  Mat other(4, 5, 4, 1, pixels.data());
  EXPECT_EQ(run(Header(4, 5, 3), &other), kOk);
  EXPECT_EQ(pixels[79], 255);

  Mat same = Header(4, 5, 3);
  EXPECT_EQ((RGB2BGRImage<u8, 3, u8, 3>(Header(4, 5, 3), &same)), kNotImplemented);
  // Sizes are compared before kNotImplemented is reported: three rows against four give
  // kInvalidArgument.
  EXPECT_EQ((RGB2BGRImage<u8, 3, u8, 3>(Header(3, 5, 3), &same)), kInvalidArgument);
  EXPECT_EQ((GRAY2RGBImage<u8, 1, u8, 3>(empty_, &same)), kNotInitialised);
}

TEST_F(FastColourEntry, ChecksYuvInOneBuffer) {
  // yuv_rows counts luma and chroma together, 6 + 3 = 9 for 6 rows. Ten equals no height plus its
  // half rounded up, since 6 gives 9 and 7 gives 11; NV21 refuses it and I420 takes it.
  const struct {
    int height, width, yuv_rows;
    size_t yuv_step;
    Status nv21, i420;
  } kCases[] = {
      {6, 4, 9, 0, kOk, kOk},
      {6, 4, 11, 0, kOk, kOk},
      {6, 4, 10, 0, kInvalidArgument, kOk},
      {6, 4, 8, 0, kInvalidArgument, kInvalidArgument},
      {6, 4, 12, 0, kOk, kInvalidArgument},
      {6, 5, 9, 5, kInvalidArgument, kInvalidArgument},  // no room for the last pair
      {6, 5, 9, 6, kOk, kInvalidArgument},
      {5, 4, 9, 0, kOk, kInvalidArgument},
  };
  std::vector<u8> colour(1024);
  for (const auto& [height, width, yuv_rows, yuv_step, nv21, i420] : kCases) {
    Mat image(height, width, 3, 1, colour.data()), yuv = Header(yuv_rows, width, 1, yuv_step);
    EXPECT_EQ((BGR2NV21Image<u8, 3, u8, 1>(image, &yuv)), nv21) << height << ' ' << width << ' ' << yuv_rows;
    EXPECT_EQ((NV212BGRImage<u8, 1, u8, 3>(yuv, &image)), nv21) << height << ' ' << width << ' ' << yuv_rows;
    EXPECT_EQ((BGR2I420Image<u8, 3, u8, 1>(image, &yuv)), i420) << height << ' ' << width << ' ' << yuv_rows;
    EXPECT_EQ((I4202BGRImage<u8, 1, u8, 3>(yuv, &image)), i420) << height << ' ' << width << ' ' << yuv_rows;
  }
}

TEST_F(FastColourEntry, ChecksYuvInPlanes) {
  std::vector<u8> colour(1024);
  Mat image(6, 4, 3, 1, colour.data());
  // For 6 x 4 pixels the pairs need 3 rows of 4 bytes, and each separate plane 3 rows of 2. few
  // lacks a row, and wide differs from uv only in its step of 8, where y has 4.
  Mat y = Header(6, 4), uv = Header(3, 4), few = Header(2, 4), wide = Header(3, 4, 1, 8), chroma = Header(3, 2);
  Mat thin = Header(3, 1);
  EXPECT_EQ((NV212BGRImage<u8, 1, u8, 3>(y, uv, nullptr)), kInvalidArgument);
  EXPECT_EQ((NV212BGRImage<u8, 1, u8, 3>(y, empty_, &image)), kNotInitialised);
  EXPECT_EQ((NV212BGRImage<u8, 1, u8, 3>(y, uv, &image)), kOk);
  EXPECT_EQ((NV212BGRImage<u8, 1, u8, 3>(y, wide, &image)), kInvalidArgument);
  EXPECT_EQ((NV212BGRImage<u8, 1, u8, 3>(y, few, &image)), kInvalidArgument);
  EXPECT_EQ((BGR2NV21Image<u8, 3, u8, 1>(image, &y, &uv)), kOk);
  EXPECT_EQ((BGR2NV21Image<u8, 3, u8, 1>(image, &y, &few)), kInvalidArgument);
  EXPECT_EQ((I4202BGRImage<u8, 1, u8, 3>(y, chroma, chroma, &image)), kOk);
  EXPECT_EQ((I4202BGRImage<u8, 1, u8, 3>(y, chroma, thin, &image)), kInvalidArgument);
  EXPECT_EQ((BGR2I420Image<u8, 3, u8, 1>(image, &y, &chroma, &chroma)), kOk);
  EXPECT_EQ((BGR2I420Image<u8, 3, u8, 1>(image, &uv, &chroma, &chroma)), kInvalidArgument);
  EXPECT_EQ((BGR2I420Image<u8, 3, u8, 1>(image, &y, nullptr, &chroma)), kInvalidArgument);
}

}  // namespace
}  // namespace QMT::fastcv
