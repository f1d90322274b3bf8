// The largest tensors and blocks of memory that the engines take.
#pragma once

#include <cstdint>

namespace kernels {

inline constexpr int64_t kMaxExtent = 1 << 24;
inline constexpr int64_t kMaxElements = 1 << 28;            // of one tensor, with its padding
inline constexpr int64_t kMaxBlockBytes = (1LL << 31) - 1;  // of an arena, a tensor, a workspace, all constants

}  // namespace kernels
