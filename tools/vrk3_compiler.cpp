// vrk3_compiler NET.txt [WEIGHTS.bin] OUT.vncr [--half]: compiles a network text for the runtime.
#include "tools/command.h"

// Compiles a network text, with weights if a file is named, and writes the container to the last
// path given.
int main(int argc, char** argv) {
  std::vector<std::string> files(argv + 1, argv + argc);
  // Taken out first, so --half may stand anywhere and the count below sees paths only.
  const bool half = std::erase(files, "--half") > 0;
  if (files.size() < 2 || files.size() > 3) {
    std::fputs(
        "usage: vrk3_compiler NET.txt [WEIGHTS.bin] OUT.vncr [--half]; "
        "src/network/runtime/compiler/compiler.h describes NET.txt\n",
        stderr);
    return 2;
  }
  return tools::Run("vrk3_compiler", [&] {
    tools::WriteFile(files.back(), tools::CompileFiles(files[0], files.size() == 3 ? files[1] : "", half));
    return 0;
  });
}
