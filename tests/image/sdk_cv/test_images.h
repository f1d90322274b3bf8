// Small images and what they hold.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "image/sdk_cv/engine.h"

namespace sdk_cv {

// As many images as `values` fills, one after the other.
template <class T = uint8_t>
IMat Image(PixelFormat format, int rows, int cols, const std::vector<T>& values) {
  const size_t size = IMat(DEV_CPU, 1, rows, cols, format).ByteSize(), bytes = values.size() * sizeof(T);
  EXPECT_EQ(bytes % size, 0u);
  IMat m(DEV_CPU, static_cast<int>(bytes / size), rows, cols, format);
  std::copy(values.begin(), values.end(), m.Data<T>());
  return m;
}

template <class T>
std::vector<T> Values(const IMat& m) {
  const IMat dense = m.To(DEV_CPU, StepMode::kDense, BufferMode::kOne);
  return {dense.Data<T>(), dense.Data<T>() + dense.ByteSize() / sizeof(T)};
}

// Binds an operation to an engine.
class Use {
 public:
  Use(const ImageEngine* Context::*setting, const ImageEngine& engine) : setting_(setting) {
    Context::Instance().*setting_ = &engine;
  }
  ~Use() { Context::Instance().*setting_ = nullptr; }

 private:
  const ImageEngine* Context::*setting_;
};

}  // namespace sdk_cv
