// An image over a buffer of its own, of exactly the size that is given.
#pragma once

#include <cstdint>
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
