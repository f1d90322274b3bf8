// A small network from its text, for tests.
#pragma once

#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>
#include <string>
#include <vector>

#include "base/vrk_log.h"
#include "network/runtime/compiler/compiler.h"
#include "network/runtime/tensor.h"
#include "network/runtime/vrk3_runtime.h"

namespace vrk {

// Collects the lines of the runtime's log for as long as it lives.
struct LogLines : LogSink {
  LogLines() { SetLogSink(this); }
  // Sets null, not the sink that was there before, so two of these must not overlap in time.
  ~LogLines() { SetLogSink(nullptr); }
  void Write(const char*, int32_t, const char*, int32_t, const char* text, size_t length) override {
    lines.emplace_back(text, length);
  }
  std::vector<std::string> lines;
};

inline std::vector<uint8_t> Compile(const std::string& text, const WeightMap& weights = {}, bool half = false) {
  std::string error;
  std::vector<uint8_t> bytes = CompileNetwork(text, weights, half, &error);
  EXPECT_EQ(error, "") << text;
  return bytes;
}

// Gives changed bytes a checksum that is right.
inline void Seal(std::vector<uint8_t>* bytes) {
  // The sum starts behind its own field, bytes 16 to 19, so storing it does not change what it
  // covers. With fewer than 20 bytes the size would wrap around.
  const uint32_t crc = crc32(0, bytes->data() + 20, bytes->size() - 20);
  std::memcpy(bytes->data() + 16, &crc, 4);
}

struct Network : VRK3Runtime {
  explicit Network(const std::string& text, const WeightMap& weights = {}) {
    const std::vector<uint8_t> bytes = Compile(text, weights);
    // A constructor cannot use the ASSERT_ macros, which return, so a failed load is reported and
    // the object still comes to be.
    EXPECT_EQ(LoadMemory(bytes.data(), bytes.size()), kOk);
  }

  // Gives the status back instead of expecting kOk, so that a test can also check an input that is
  // refused.
  int In(const std::string& name, const std::vector<float>& values) {
    return CopyIn(name, 10, values.data(), values.size());
  }
  std::vector<float> Out(const std::string& name) {
    TensorInfo info;
    EXPECT_EQ(Find(name, &info), kOk) << name;
    std::vector<float> values(info.elements);
    EXPECT_EQ(CopyOut(name, 10, values.data(), values.size()), kOk) << name;
    return values;
  }
};

}  // namespace vrk
