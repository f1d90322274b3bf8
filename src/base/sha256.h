// SHA-256 of FIPS 180-4.
#pragma once

#include <cstdint>

namespace base {

inline constexpr int kSha256Bytes = 32;

// Null data is the empty message. A null `out` gets nothing.
void Sha256(const uint8_t* data, uint64_t length, uint8_t* out);

}  // namespace base
