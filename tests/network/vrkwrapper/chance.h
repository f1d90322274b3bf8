// Choices that are the same in every run, and with every standard library. --gtest_random_seed gives others.
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <string>

class Chance {
 public:
  size_t Below(size_t end) { return generator_() % end; }
  const auto& OneOf(const auto& list) { return list[Below(std::size(list))]; }

  // One change to a file of any format.
  void Damage(std::string& bytes) {
    const std::string odd[] = {
        std::string(1, '\0'), "\1", "\x7F", "\xFF\xFF\xFF\xFF", "0", "9", "-", "99999", "{", "}"};
    const size_t at = Below(bytes.size()), length = 1 + Below(12);
    const std::string piece = bytes.substr(Below(bytes.size()), length), other = OneOf(odd);
    switch (Below(8)) {
      case 0:
        bytes.resize(at);
        break;
      case 1:
        bytes.erase(at, length);
        break;
      case 2:
        bytes.insert(at, piece);
        break;
      case 3:
      case 4:
        bytes.replace(at, other.size(), other);
        break;
      default:
        bytes[at] ^= 1 << Below(8);
    }
  }

 private:
  std::mt19937 generator_{static_cast<uint32_t>(GTEST_FLAG_GET(random_seed))};
};
