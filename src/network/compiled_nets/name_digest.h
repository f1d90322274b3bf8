// A compiled network keeps no names of blobs and layers, only these digests of them.
#pragma once

#include <array>
#include <cstdint>

namespace qmt::compiled {

using DigestText = std::array<char, 65>;

// SHA-256 as 64 characters and a zero: the low half of each byte first, in an alphabet of our own.
void BlobNameDigest(const char* name, uint64_t length, char* text);

}  // namespace qmt::compiled
