// vrk3_compiler NET.txt [WEIGHTS.bin] OUT.vncr [--half]: compiles a network text for the runtime.
#include <cstdio>
#include <cstring>

#include "tools/network_files.h"

int main(int argc, char** argv) {
  std::vector<std::string> files;
  bool half = false;
  for (int i = 1; i < argc; ++i) {
    if (std::strcmp(argv[i], "--half") == 0)
      half = true;
    else
      files.push_back(argv[i]);
  }
  if (files.size() < 2 || files.size() > 3) {
    std::fprintf(stderr, "usage: %s NET.txt [WEIGHTS.bin] OUT.vncr [--half]\n", argv[0]);
    return 2;
  }
  const std::vector<uint8_t> bytes = tools::CompileFiles(files[0], files.size() == 3 ? files[1] : "", half);
  return !bytes.empty() && tools::WriteFile(files.back(), bytes) ? 0 : 1;
}
