// The compiled networks with numbers of the tests' own, which are exact as halves.
#pragma once

#include <bit>
#include <cmath>
#include <vector>

#include "base/half.h"
#include "network/compiled_nets/context.h"

// Weights are scaled so that values keep their size from layer to layer.
inline std::vector<uint16_t> TestConstants(const qmt::compiled::Architecture& architecture) {
  using qmt::compiled::Op;
  std::vector<float> values;
  const auto append = [&](unsigned count, int exponent) {
    for (unsigned i = 0; i < count; ++i) {
      uint32_t x = static_cast<uint32_t>(values.size() + 1) * 2654435761u;
      x = (x ^ x >> 15) * 2246822519u;
      values.push_back(std::ldexp(static_cast<float>(x >> 24) - 127.5f, -7 - exponent));
    }
  };
  for (const auto& layer : architecture.layers) {
    const unsigned of_an_output = layer.in_channels * layer.kernel * layer.kernel;
    const bool weighs = layer.op == Op::kConvolution || layer.op == Op::kFull;
    if (weighs) append(of_an_output * layer.channels, (std::bit_width(of_an_output) - 1) / 2);
    if (weighs || layer.op == Op::kPrelu) append(layer.channels, 2);
  }
  std::vector<uint16_t> halves(values.size());
  FloatArrayToHalf(values.data(), halves.data(), values.size());
  return halves;
}

template <auto kArchitecture>
struct TestNetwork {
  static inline std::vector<uint16_t> constants;
  static inline qmt::compiled::CompiledNetwork network{"test", kArchitecture, nullptr, nullptr};

  // Back to the state before the first init.
  static void Reset() {
    if (constants.empty()) constants = TestConstants(kArchitecture());
    const auto* bytes = reinterpret_cast<const uint8_t*>(constants.data());
    network = {"test", kArchitecture, bytes, bytes + 2 * constants.size()};
  }

  // Returns the name.
  static const char* Register(const char* name) {
    Reset();
    qmt::VRKNetManager::instance().registerNet(name, qmt::compiled::initNet<network>, qmt::compiled::deinitNet);
    return name;
  }
};

// Three planes whose values differ in every direction.
inline std::vector<float> TestInput(int side) {
  std::vector<float> image;
  for (int c = 0; c < 3; ++c)
    for (int y = 0; y < side; ++y)
      for (int x = 0; x < side; ++x)
        image.push_back(static_cast<float>((7 * x + 13 * y + 29 * c + x * y % 11) % 64 - 32));
  return image;
}
