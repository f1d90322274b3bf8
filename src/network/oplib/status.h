// What every function of the operator library answers, and how it counts sizes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

namespace oplib {

enum OpStatus : int {
  kSuccess = 0,
  kNotSupported = 1,
  kNotImplemented = 2,
  kNullPointer = 6,  // only from the functions of TensorDesc; operators answer a null with kInvalidArguments
  kInvalidArguments = 7,
  kIndexOutOfBound = 8,
  kMismatchedDimensions = 9,
  kAllocationFailed = 11,
  kNotInitialized = 14,
  kKeyNotFound = 16,
  kUnknownError = 255,
};

constexpr uint64_t kSizeLimit = uint64_t{1} << 56;

// The product of the factors, at most kSizeLimit. Sums of such sizes cannot wrap, and a size that nobody can have fails
// where it is allocated.
template <class... Factors>
constexpr uint64_t Bytes(Factors... factors) {
  uint64_t product = 1;
  for (uint64_t factor : {static_cast<uint64_t>(factors)...}) {
    const bool wrapped = __builtin_mul_overflow(product, factor, &product);
    product = wrapped ? kSizeLimit : std::min(product, kSizeLimit);
  }
  return product;
}

}  // namespace oplib
