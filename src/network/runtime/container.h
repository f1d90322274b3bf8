// The `vncr` container of a compiled network, version 1: header, tensors, kernels, constants, pool, strings, data.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "network/runtime/constants.h"
#include "network/runtime/tensor.h"

namespace vrk {

struct KernelEntry {
  std::string type;
  std::vector<uint32_t> inputs, outputs;  // tensor indices
  std::vector<uint32_t> words;
};

// What a container says. Once read, names are unique, records are sound, and every tensor is computed exactly once
// before it is read. Types, shapes and parameters are checked when the kernels are made.
struct NetworkDescription {
  std::vector<RuntimeTensor> tensors;
  std::vector<KernelEntry> kernels;       // in the order of running
  std::vector<StoredConstant> constants;  // point into the container
  std::vector<uint32_t> inputs, outputs;
};

// kInvalidData with the cause when anything is wrong; reads nothing outside the bytes.
int ReadContainer(const void* bytes, uint64_t size, NetworkDescription* network, std::string* cause);

// The same description gives the same bytes. Equal strings are written once.
std::vector<uint8_t> WriteContainer(const NetworkDescription& network);

}  // namespace vrk
