// What the tests of all operators hand in: descriptors, contexts, and buffers that end at a page without access.
#pragma once

#include <gmock/gmock.h>

#include <array>
#include <cstdint>
#include <vector>

#include "network/kernels/kernel_call.h"
#include "network/oplib/context.h"
#include "network/oplib/descriptor.h"

namespace oplib {

constexpr float kOne = 1, kZero = 0;  // alpha and beta, as the layers pass them

inline TensorDesc Desc(const Shape& shape, uint32_t elem_type = kFloat32) {
  TensorDesc desc;
  tensor_desc_set_4d(elem_type, shape[0], shape[1], shape[2], shape[3], &desc);
  return desc;
}

// Stands where a function takes a pointer to a descriptor: tile_check(..., Described({4, 4, 3, 1}), ...).
struct Described {
  explicit Described(const Shape& shape, uint32_t elem_type = kFloat32) : desc(Desc(shape, elem_type)) {}
  operator const TensorDesc*() const { return &desc; }

  TensorDesc desc;
};

// Stands where a function takes a context.
class Context {
 public:
  explicit Context(int threads) { EXPECT_EQ(op_context_create(&context_, threads), kSuccess); }
  ~Context() { op_context_destroy(context_); }
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  operator OpContext*() const { return context_; }
  OpContext& operator*() const { return *context_; }

 private:
  OpContext* context_ = nullptr;
};

// Floats with their descriptor. Without a seed or values they are all not-a-number.
struct Tensor : GuardedFloats {
  explicit Tensor(const Shape& shape) : GuardedFloats(Desc(shape).count), desc(Desc(shape)) {}
  Tensor(const Shape& shape, uint32_t seed) : Tensor(shape) { Fill(seed); }
  Tensor(const Shape& shape, std::initializer_list<float> given) : Tensor(shape) {
    EXPECT_EQ(given.size(), size());
    std::copy_n(given.begin(), std::min(given.size(), size()), data());
  }
  ~Tensor() { EXPECT_TRUE(FrontIntact()); }

  float& at(int64_t n, int64_t c, int64_t y, int64_t x) {
    return (*this)[((n * desc.channels() + c) * desc.height() + y) * desc.width() + x];
  }
  float OrZero(int64_t n, int64_t c, int64_t y, int64_t x) {
    return y >= 0 && y < desc.height() && x >= 0 && x < desc.width() ? at(n, c, y, x) : 0;
  }
  std::vector<float> vector() { return {data(), data() + size()}; }

  TensorDesc desc;
};

// A workspace of exactly the reported size.
struct Workspace : GuardedFloats {
  explicit Workspace(uint64_t bytes) : GuardedFloats((bytes + 3) / 4) {}
  ~Workspace() { EXPECT_TRUE(FrontIntact()); }
};

// What a shape rule answers: Infer(interp_infer_shape, &desc, &input) == Shape{...}, or == kRefused.
constexpr Shape kRefused = {-kInvalidArguments};
constexpr Shape kMismatched = {-kMismatchedDimensions};

template <class Rule, class... Arguments>
Shape Infer(Rule rule, const Arguments&... arguments) {
  uint64_t ndims = 0, dims[kMaxDims] = {};
  if (const int status = rule(arguments..., &ndims, dims)) return {-status};
  EXPECT_EQ(ndims, 4u);
  return {int64_t(dims[0]), int64_t(dims[1]), int64_t(dims[2]), int64_t(dims[3])};
}

// body(n, c, y, x) for every element, in the order of memory.
template <class Body>
void ForElements(const TensorDesc& desc, Body body) {
  for (int64_t n = 0; n < desc.batch(); ++n)
    for (int64_t c = 0; c < desc.channels(); ++c)
      for (int64_t y = 0; y < desc.height(); ++y)
        for (int64_t x = 0; x < desc.width(); ++x) body(n, c, y, x);
}

// Every element equals expected(n, c, y, x); with a tolerance, within that share of it, or of 1 if that is more.
template <class Expected>
testing::AssertionResult Holds(Tensor& tensor, Expected expected, double tolerance = 0) {
  testing::AssertionResult result = testing::AssertionSuccess();
  ForElements(tensor.desc, [&](int64_t n, int64_t c, int64_t y, int64_t x) {
    const float found = tensor.at(n, c, y, x), wanted = expected(n, c, y, x);
    if (!result || found == wanted || std::abs(found - wanted) <= tolerance * std::max(std::abs(wanted), 1.0f)) return;
    result = testing::AssertionFailure() << found << " in place of " << wanted << " at image " << n << ", channel " << c
                                         << ", row " << y << ", column " << x;
  });
  return result;
}

}  // namespace oplib
