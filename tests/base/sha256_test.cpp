/*
 * Compares digests of messages of the letter "a" with known ones, written in hexadecimal.
 */
#include "base/sha256.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(Sha256, DigestsMessagesAroundTheEndOfABlock) {
  const struct {
    // Padding needs at least nine bytes, so 55 is the longest message that fits into one block of
    // 64 and 56 needs a second. 64 fills a block exactly and 200 takes several.
    size_t letters;  // "a", so many times
    const char* digest;
  } kCases[] = {
      {0, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
      {3, "9834876dcfb05cb167a5c24953eba58c4ac89b1adf57f28f2f9d09af107ee8f0"},
      {55, "9f4390f8d30c2dd92ec9f095b65e2b9ae9b0a925a5258e241c9f1e910f734318"},
      {56, "b35439a4ac6f0948b6d6f9e3c6af0f5f590ce20f1bde7090ef7970686ec6738a"},
      {64, "ffe054fe7ae0cb6dc65c3af9b61d5209f439851db43d0ba5997337df154668eb"},
      {200, "c2a908d98f5df987ade41b5fce213067efbcc21ef2240212a41e54b5e7c28ae5"},
  };
  for (const auto& [letters, expected] : kCases) {
    const std::vector<uint8_t> message(letters, 'a');
    uint8_t digest[base::kSha256Bytes];
    base::Sha256(message.data(), message.size(), digest);
    std::string text;
    // The high half of the byte comes first.
    for (uint8_t byte : digest) text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    EXPECT_EQ(text, expected) << letters;
  }
}

}  // namespace
