// run_network NET.txt [WEIGHTS.bin]: runs a network once, then again for tools/cost to count it. Prints each
// output's sum, so that a change of results does not go unnoticed.
#include <malloc.h>

#include <cstdio>
#include <numeric>

#include "network/runtime/vrk3_runtime.h"
#include "tools/command.h"
#include "tools/measured.h"

static int RunNetwork(const char* text, const char* weights) {
  vrk::VRK3Runtime runtime;
  {
    const std::vector<uint8_t> bytes = tools::CompileFiles(text, weights, false);
    if (runtime.LoadMemory(bytes.data(), bytes.size())) return 1;
  }
  vrk::TensorInfo tensor;
  for (size_t i = 0; runtime.Input(i, &tensor) == 0; ++i) {
    std::vector<float> values(tensor.elements);
    for (size_t j = 0; j < values.size(); ++j) values[j] = static_cast<float>(j * 7 % 31) / 31;
    if (runtime.CopyIn(tensor.name, 10, values.data(), values.size())) return 1;
  }
  if (runtime.Run()) return 1;
  malloc_trim(0);  // what compiling has left behind is not the network's memory
  int status = 0;
  tools::Measure([&] { status = runtime.Run(); });
  for (size_t i = 0; runtime.Output(i, &tensor) == 0; ++i) {
    std::vector<float> values(tensor.elements);
    if (runtime.CopyOut(tensor.name, 10, values.data(), values.size())) return 1;
    std::printf("%s %zu values, sum %.6g\n", tensor.name.c_str(), values.size(),
                std::accumulate(values.begin(), values.end(), 0.0));
  }
  return status ? 1 : 0;
}

int main(int argc, char** argv) {
  if (argc < 2 || argc > 3) {
    std::fputs("usage: run_network NET.txt [WEIGHTS.bin]\n", stderr);
    return 2;
  }
  return tools::Run("run_network", [&] { return RunNetwork(argv[1], argc == 3 ? argv[2] : ""); });
}
