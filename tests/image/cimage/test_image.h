// Images for the tests of the C image functions, over buffers of exactly their size.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

#include "cv_face.h"

using Bytes = std::vector<uint8_t>;

struct TestImage : cv_image_t {
  TestImage(int format, int width, int height, Bytes content, int stride = 0)
      : cv_image_t{}, bytes(std::move(content)) {
    data = bytes.data();
    pixel_format = static_cast<uint32_t>(format);
    this->width = width;
    this->height = height;
    this->stride = stride;
  }
  TestImage(const TestImage& other) : cv_image_t(other), bytes(other.bytes) {
    if (data) data = bytes.data();
  }

  Bytes bytes;
};

// Two images of one format and size: in one block, or by pointers, and then the second one lies in front of the first.
struct TestBatch : cv_image_t {
  TestBatch(const TestImage& first, const TestImage& second, bool pointers)
      : cv_image_t(first), size(first.bytes.size()), block(first.bytes) {
    block.insert(pointers ? block.begin() : block.end(), second.bytes.begin(), second.bytes.end());
    places[pointers ? 1 : 0] = block.data();
    places[pointers ? 0 : 1] = block.data() + size;
    data = pointers ? static_cast<void*>(places) : block.data();
    image_pointers = pointers;
    count = 2;
  }
  TestBatch(const TestBatch&) = delete;

  Bytes Image(int i) const { return {places[i], places[i] + size}; }

  size_t size;
  Bytes block;
  uint8_t* places[2];
};

// Whether run(source, destination) does to each image of a batch what it does to that image alone.
template <class Run>
void ExpectBatches(const TestImage& first, const TestImage& second, const TestImage& out, Run run) {
  TestImage alone[] = {out, out};
  ASSERT_EQ(run(&first, &alone[0]), CV_OK);
  ASSERT_EQ(run(&second, &alone[1]), CV_OK);
  ASSERT_NE(alone[0].bytes, alone[1].bytes);
  for (const auto& [from_pointers, to_pointers] : {std::pair{false, false}, {false, true}, {true, false}}) {
    const TestBatch src(first, second, from_pointers);
    TestBatch dst(out, out, to_pointers);
    ASSERT_EQ(run(&src, &dst), CV_OK);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(dst.Image(i), alone[i].bytes) << i << from_pointers << to_pointers;
  }
}

struct Format {
  int format, pixel;
  int chroma = 0;  // bytes of a chroma pixel in the 4:2:0 formats
};

// Rows of a plane with pixels of some bytes, as it lies in an image.
struct TestPlane {
  uint8_t* data;
  int width, height, pixel;
  ptrdiff_t stride;
  uint8_t* At(int x, int y) const { return data + y * stride + ptrdiff_t{x} * pixel; }
  Bytes Pixel(int x, int y) const { return {At(x, y), At(x, y) + pixel}; }
};

// With rising bytes.
inline TestImage Image(const Format& format, int width, int height, int gap = 0) {
  const int stride = width * format.pixel + gap;
  Bytes bytes(format.chroma ? stride * height * 3 / 2 : stride * height);
  std::iota(bytes.begin(), bytes.end(), 1);
  return TestImage(format.format, width, height, bytes, stride);
}

inline std::vector<TestPlane> Planes(const Format& format, const cv_image_t& image) {
  auto* data = static_cast<uint8_t*>(image.data);
  std::vector<TestPlane> planes{{data, image.width, image.height, format.pixel, image.stride}};
  if (!format.chroma) return planes;
  const int width = image.width / 2, height = image.height / 2;
  const ptrdiff_t stride = format.chroma == 2 ? image.stride : image.stride / 2;
  uint8_t* chroma = data + ptrdiff_t{image.height} * image.stride;
  planes.push_back({chroma, width, height, format.chroma, stride});
  if (format.chroma == 1) planes.push_back({chroma + height * stride, width, height, 1, stride});
  return planes;
}
