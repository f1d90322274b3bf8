// The layers of the four networks that are compiled to code. All take three planes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace qmt::compiled {

enum class Op { kConvolution, kRelu, kPrelu, kMaxPool, kAveragePool, kConcat, kSum, kFlatten, kFull, kSoftmax };

inline constexpr int kMaxInputs = 3;

struct Layer {
  Op op;
  std::vector<int> inputs;  // blobs; 0 is the input of the network
  int output = 0;           // the first input itself for a layer that works in place
  int in_channels = 0;      // of a fully connected layer: all values of an image
  int channels = 0;
  int kernel = 1, stride = 1;  // a convolution has the pad kernel / 2, a pooling none
  bool round_up = false;       // the extents of a pooling
  uint32_t algorithm = 0;      // of a convolution
};

struct Architecture {
  int side;  // of the input that it is made for
  std::vector<Layer> layers = {};
  std::vector<int> outputs = {};
  // "data", then "layer1", "layer2" and so on. A blob is called after the layer that first writes it, but those of a
  // convolution and the PReLU behind it have each other's names.
  std::vector<std::string> layer_names = {}, blob_names = {};
};

// Sides of 49 to 64, any batch. Outputs "age_classifier", one value, and "gender_probability", two.
Architecture MatrixAttributes();
// Sides of 113 to 240, one image. Probabilities of 2 and of 100 classes side by side; 1.9.5 has 4 more behind them.
Architecture FaceAttributes175();
Architecture FaceAttributes195();
// Sides of 65 to 128, any batch. One value, and two scores.
Architecture SmallAttributes();

}  // namespace qmt::compiled
