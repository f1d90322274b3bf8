// run_operators LAYER...: runs layers of the operator library once, then again for tools/cost to count them. A ReLU
// follows each. Prints each layer's sum, so that a change of results does not go unnoticed.
//
//   ID:CHANNELS,SIDE,OUTPUTS,FILTER,STRIDE,GROUPS   a convolution with that algorithm and a pad of FILTER / 2
//   fc:INPUTS,OUTPUTS                               a fully connected layer
//
// Only one thread can be counted. With THREADS=T and WORKER=W the layers are planned for T threads, and what runs is
// the share of worker W with all that the caller does alone; the sums mean nothing then.
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <numeric>

#include "network/oplib/conv/convolution.h"
#include "network/oplib/elementwise.h"
#include "network/oplib/matrix.h"
#include "network/oplib/parallel.h"
#include "tools/command.h"
#include "tools/measured.h"

namespace {

using namespace oplib;

// Builds layers from their descriptions, runs each once, counts a second round through
// tools::Measure and prints the sums. Parse makes a Convolution or a FullyConnected, whose
// constructor describes the tensors, asks the library for buffer sizes, allocates and packs the
// weights, so that Run has only the forward pass and the ReLU left to do. The layers are
// independent: each has its own made-up input and buffers. THREADS and WORKER are read before main
// starts and decide, through kContext and kWorker, which items RunItems carries out.
int Setting(const char* name, int otherwise) {
  const char* text = std::getenv(name);
  return text ? std::atoi(text) : otherwise;
}

// Text that is not a number reads as 0 and is clamped to one thread. kWorker is computed from
// this, so it must stay below it.
const OpContext kContext{.thread_count = static_cast<uint32_t>(std::clamp(Setting("THREADS", 1), 1, kMaxThreads))};
// Kept below the thread count: THREADS=4 with WORKER=9 gives worker 3.
const int kWorker = std::clamp<int>(Setting("WORKER", 0), 0, kContext.thread_count - 1);

void Check(OpStatus status) {
  if (status != kSuccess) throw std::runtime_error("a layer was refused with status " + std::to_string(status));
}

// Repeats every 31 values and runs from -0.48 to about 0.49, so the ReLU meets both signs. Being
// the same in each run, the values leave the sums comparable.
std::vector<float> Floats(uint64_t count) {
  std::vector<float> values(count);
  for (size_t i = 0; i < count; ++i) values[i] = static_cast<float>(i * 7 % 31) / 31 - 0.48f;
  return values;
}

// A derived constructor must fill the three descriptors before it calls Allocate, and pack its
// weights after it.
struct Layer {
  TensorDesc input, filter, output;
  std::vector<float> in, weights, bias, packed, workspace, out;

  virtual ~Layer() = default;
  virtual OpStatus Forward() = 0;

  void Allocate(uint64_t packed_bytes, uint64_t workspace_bytes) {
    in = Floats(input.count);
    weights = Floats(filter.count);
    // One bias for each output, which both constructors give as the filter's last size.
    bias = Floats(filter.dims[filter.ndims - 1]);
    packed.resize(packed_bytes / sizeof(float));
    workspace.resize(workspace_bytes / sizeof(float));
    out.resize(output.count);
  }
  // The ReLU works in place on out, so the sum printed at the end is taken after it.
  void Run() {
    Check(Forward());
    Check(relu_forward(&kContext, kReluPlain, &output, out.data(), nullptr, nullptr, &output, out.data()));
  }
};

struct Convolution : Layer {
  ConvolutionDesc desc;
  uint32_t id;

  Convolution(uint32_t algorithm, int channels, int side, int outputs, int kernel, int stride, int groups)
      : id(algorithm) {
    uint64_t dims[4], packed_bytes, workspace_bytes;
    // For odd filters at stride 1 this pad keeps the side: a filter of 3 gets a pad of 1, and 56 +
    // 2 - 3 + 1 is 56 again.
    convolution_set_param_2d(&desc, kernel / 2, kernel / 2, stride, stride, groups, kUndilated);
    tensor_desc_set_4d(kFloat32, side, side, channels, 1, &input);
    // Each filter sees only the channels of its group: 32 channels in 32 groups leave a depth of
    // 1.
    tensor_desc_set_4d(kFloat32, kernel, kernel, channels / groups, outputs, &filter);
    Check(convolution_infer_shape(&desc, &input, &filter, nullptr, dims));
    tensor_desc_set_nd(kFloat32, 4, dims, &output);
    Check(convolution_check(&desc, &input, &filter, &output));
    // Takes id by address, so it comes before the calls that take id by value; packing and Forward
    // then agree on one algorithm.
    Check(convolution_get_workspace_size(&kContext, &input, &filter, &output, &desc, &id, &workspace_bytes));
    Check(convolution_get_packed_weight_size(&kContext, &desc, &filter, id, &packed_bytes));
    Allocate(packed_bytes, workspace_bytes);
    // Needs the buffers from Allocate. Done in the constructor, packing stays out of the count.
    Check(convolution_prepack_weights(&kContext, &desc, &filter, id, weights.data(), workspace.data(), packed.data()));
  }
  OpStatus Forward() override {
    return convolution_forward(&kContext, &input, in.data(), &filter, weights.data(), nullptr, bias.data(), &desc, id,
                               workspace.data(), packed.data(), &output, out.data());
  }
};

struct FullyConnected : Layer {
  FullyConnected(int inputs, int outputs) {
    uint64_t packed_bytes, workspace_bytes;
    tensor_desc_set_2d(kFloat32, inputs, 1, &input);
    tensor_desc_set_2d(kFloat32, inputs, outputs, &filter);
    tensor_desc_set_2d(kFloat32, outputs, 1, &output);
    Check(fc_get_workspace_size(&kContext, &input, &filter, &output, &workspace_bytes));
    Check(fc_get_packed_weight_size(&kContext, &filter, &packed_bytes));
    Allocate(packed_bytes, workspace_bytes);
    Check(fc_prepack_weights(&kContext, &filter, weights.data(), packed.data()));
  }
  OpStatus Forward() override {
    const float alpha = 1, beta = 0;
    return fc_forward(&kContext, &alpha, &input, in.data(), &filter, weights.data(), packed.data(), bias.data(), &beta,
                      &output, out.data(), workspace.data());
  }
};

// "fc:512,10" matches the first form; "1:32,56,64,3,1,1" fails there at its first character and
// matches the second. Sizes must be positive, while the ID is passed on unchecked for the library
// to judge.
std::unique_ptr<Layer> Parse(const char* text) {
  int id, channels, side, outputs, kernel, stride, groups;
  if (std::sscanf(text, "fc:%d,%d", &channels, &outputs) == 2 && std::min(channels, outputs) > 0)
    return std::make_unique<FullyConnected>(channels, outputs);
  if (std::sscanf(text, "%d:%d,%d,%d,%d,%d,%d", &id, &channels, &side, &outputs, &kernel, &stride, &groups) == 7 &&
      std::min({channels, side, outputs, kernel, stride, groups}) > 0)
    return std::make_unique<Convolution>(id, channels, side, outputs, kernel, stride, groups);
  throw std::runtime_error(std::string("not a layer: ") + text);
}

int RunLayers(std::span<char*> texts) {
  std::vector<std::unique_ptr<Layer>> layers;
  // All layers are built before the first one runs, so their buffers exist side by side during the
  // count.
  for (const char* text : texts) layers.push_back(Parse(text));
  for (const auto& layer : layers) layer->Run();
  tools::Measure([&] {
    for (const auto& layer : layers) layer->Run();
  });
  for (size_t i = 0; i < layers.size(); ++i)
    std::printf("%s sum %.6g\n", texts[i], std::accumulate(layers[i]->out.begin(), layers[i]->out.end(), 0.0));
  return 0;
}

}  // namespace

// Takes the place of the library's, which the linker then leaves out. Both pools deal the items in turn here.
void oplib::RunItems(const OpContext& context, Pool, int64_t items, void (*run)(void* body, int64_t item, int worker),
                     void* body) {
  // A single item goes to worker 0 and runs whichever WORKER is set, as the caller would do it
  // alone. Otherwise the share is every thread_count-th item: with 4 threads and worker 1, ten
  // items give 1, 5 and 9. A worker numbered past the last item does nothing.
  const int worker = context.thread_count == 1 || items == 1 ? 0 : kWorker;
  for (int64_t item = worker; item < items; item += context.thread_count) run(body, item, worker);
}

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fputs("usage: run_operators ID:CHANNELS,SIDE,OUTPUTS,FILTER,STRIDE,GROUPS | fc:INPUTS,OUTPUTS ...\n", stderr);
    return 2;
  }
  return tools::Run("run_operators", [&] { return RunLayers({argv + 1, argv + argc}); });
}
