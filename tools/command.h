// What the commands of this folder share: files, and how a failure is told.
#pragma once

#include <cstdint>
#include <cstdio>
#include <exception>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "network/runtime/compiler/compiler.h"

namespace tools {

using Bytes = std::vector<uint8_t>;

// The exit status that the body gives, or 1 for an exception, whose text goes to standard error.
template <class Body>
int Run(const char* command, Body body) {
  try {
    return body();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", command, error.what());
    return 1;
  }
}

inline Bytes ReadFile(const std::string& path) {
  try {
    std::ifstream file(path, std::ios::binary);
    if (file.is_open()) return Bytes(std::istreambuf_iterator<char>(file), {});
  } catch (const std::ios::failure&) {  // a folder
  }
  throw std::runtime_error("cannot read " + path);
}

inline void WriteFile(const std::string& path, const Bytes& bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
  if (!file.flush()) throw std::runtime_error("cannot write " + path);
}

// A container for the runtime. `weights` may be empty: then the text names none.
inline Bytes CompileFiles(const std::string& text, const std::string& weights, bool half) {
  const Bytes source = ReadFile(text);
  vrk::WeightMap map;
  if (!weights.empty() && !vrk::ReadWeights(ReadFile(weights), &map))
    throw std::runtime_error(weights + ": not a weight file");
  std::string error;
  Bytes bytes = vrk::CompileNetwork({source.begin(), source.end()}, map, half, &error);
  if (bytes.empty()) throw std::runtime_error(text + ": " + error);
  return bytes;
}

}  // namespace tools
