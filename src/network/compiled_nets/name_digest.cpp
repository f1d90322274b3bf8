/*
 * Writes a name's SHA-256 as text into a caller's buffer of 65 characters; the byte 0x1F becomes
 * '4' (15), then 'C' (1).
 */
#include "network/compiled_nets/name_digest.h"

#include "base/sha256.h"

namespace qmt::compiled {

void BlobNameDigest(const char* name, uint64_t length, char* text) {
  constexpr char DigestAlphabet[] = "7C2E90B5F3A816D4";
  uint8_t digest[base::kSha256Bytes];
  base::Sha256(reinterpret_cast<const uint8_t*>(name), length, digest);
  for (const uint8_t byte : digest) {
    *text++ = DigestAlphabet[byte & 15];
    *text++ = DigestAlphabet[byte >> 4];
  }
  *text = 0;
}

}  // namespace qmt::compiled
