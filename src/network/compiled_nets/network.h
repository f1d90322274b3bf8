// What all instances of a compiled network share, and never change.
#pragma once

#include <memory>

#include "base/memory.h"
#include "network/compiled_nets/architectures.h"
#include "network/compiled_nets/name_digest.h"
#include "network/oplib/conv/convolution.h"
#include "network/oplib/pooling.h"

namespace qmt::compiled {

// Zeros. Null, after a message, when there is no memory.
base::FreePtr<float> AlignedAlloc64(uint64_t bytes);

struct ReadyLayer : Layer {
  oplib::ConvolutionDesc convolution = {};
  oplib::PoolingDesc pooling = {};
  oplib::TensorDesc weight_desc = {}, bias_desc = {};
  base::FreePtr<float> weights = nullptr;  // a filter, slopes, or the packed rows of a fully connected layer
  base::FreePtr<float> bias = nullptr;
};

struct ReadyNetwork {
  int side;
  std::vector<ReadyLayer> layers;
  std::vector<int> outputs;
  std::vector<DigestText> layer_names, blob_names;
};

// A network as it lies in the library. Its constants are little-endian half floats without gaps, layer after layer:
//   convolution       the filter by output, input, row and column, then a bias for each output
//   PReLU             a slope for each channel
//   fully connected   a row for each output, then a bias for each
class CompiledNetwork {
 public:
  constexpr CompiledNetwork(const char* name, Architecture (*architecture)(), const uint8_t* begin, const uint8_t* end)
      : name_(name), architecture_(architecture), begin_(begin), end_(end) {}
  const char* name() const { return name_; }

  // Made at the first call, so that an application without attributes pays nothing, and kept from then on. Null without
  // the right number of constants, or without memory. The registry's mutex guards the call.
  const ReadyNetwork* Ready();

 private:
  std::unique_ptr<const ReadyNetwork> Build() const;

  const char* name_;
  Architecture (*architecture_)();
  const uint8_t *begin_, *end_;  // of the constants
  const ReadyNetwork* ready_ = nullptr;
};

DigestText DigestOf(const char* name);

}  // namespace qmt::compiled
