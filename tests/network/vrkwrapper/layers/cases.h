// The table of all layer types. A case is a network of one layer; layers_test.cpp runs it as a text and as a message,
// whole and damaged. Choose values that differ in every direction, so that a swap shows.
#pragma once

#include <array>
#include <numeric>
#include <string>
#include <vector>

#include "network/oplib/status.h"

namespace qmt::vrkwrapper {

using Floats = std::vector<float>;

inline Floats Counting(size_t count, float first = 1) {
  Floats values(count);
  std::iota(values.begin(), values.end(), first);
  return values;
}

struct Blob {
  std::array<int64_t, 4> nchw = {};
  Floats values = {};  // of a bottom: all, or none for 1, 2, 3 ...; of a top: the first ones
};

enum class Form { kText, kMessage };

struct LayerCase {
  std::string type;
  std::string settings = {};  // as they stand in the block of the layer
  std::vector<Blob> bottoms = {};
  Floats weights = {};
  std::vector<Blob> tops = {{}};

  // With which the load, the reshape or the run is refused. Then only the number of tops counts.
  int status = oplib::kSuccess;
  std::string log = {};    // a part of a line that is logged. Without this and a status, nothing is
  float tolerance = 1e-6;  // of max(1, |value|)
  bool in_place = false;   // has to run with its first bottom as its first top
  bool allocates = false;  // at every run
  std::vector<Form> forms = {Form::kText, Form::kMessage};
};

using LayerCases = std::vector<LayerCase>;

LayerCases AllCases();

// Each in the file of its family.
LayerCases ConvolutionCases();
LayerCases CorrelationCases();
LayerCases DetectionCases();
LayerCases ElementwiseCases();
LayerCases MatrixCases();
LayerCases MovementCases();
LayerCases NormalisationCases();
LayerCases PoolingCases();
LayerCases RecurrentCases();
LayerCases ReductionCases();
LayerCases RegionCases();
LayerCases SamplingCases();
LayerCases ViewCases();

}  // namespace qmt::vrkwrapper
