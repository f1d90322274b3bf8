// Network texts and weight files, for the commands of this folder. Failures are told on standard error.
#pragma once

#include <cstdint>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "runtime/compiler/compiler.h"

namespace tools {

inline bool ReadFile(const std::string& path, std::vector<uint8_t>* bytes) {
  std::ifstream file(path, std::ios::binary);
  bytes->assign(std::istreambuf_iterator<char>(file), {});
  if (!file.is_open() || file.bad()) return std::fprintf(stderr, "cannot read %s\n", path.c_str()), false;
  return true;
}

inline bool WriteFile(const std::string& path, const std::vector<uint8_t>& bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (!file.flush()) return std::fprintf(stderr, "cannot write %s\n", path.c_str()), false;
  return true;
}

// The container, or nothing. `weights` may be empty: then the text names none.
inline std::vector<uint8_t> CompileFiles(const std::string& text, const std::string& weights, bool half) {
  std::vector<uint8_t> source, stored;
  vrk::WeightMap map;
  if (!ReadFile(text, &source) || (!weights.empty() && !ReadFile(weights, &stored))) return {};
  if (!weights.empty() && !vrk::ReadWeights(stored, &map))
    return std::fprintf(stderr, "%s: not a weight file\n", weights.c_str()), std::vector<uint8_t>();
  std::string error;
  std::vector<uint8_t> bytes = vrk::CompileNetwork({source.begin(), source.end()}, map, half, &error);
  if (bytes.empty()) std::fprintf(stderr, "%s: %s\n", text.c_str(), error.c_str());
  return bytes;
}

}  // namespace tools
