// What the tests of the engine need besides networks from texts: messages made in code, and binary files.
#pragma once

#include <string>
#include <vector>

#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/layers/test_net.h"
#include "network/vrkwrapper/messages.h"

namespace qmt::vrkwrapper {

// The status of the check_error that the call throws, or 0.
template <class Call>
int StatusOf(Call call) {
  try {
    call();
    return 0;
  } catch (const check_error& error) {
    return error.status();
  }
}

inline void AddInput(caffe::NetParameter& network, const std::string& name, std::initializer_list<int64_t> nchw) {
  network.add_input(name);
  network.add_input_shape()->mutable_dim()->Add(nchw.begin(), nchw.end());
}

// The layer has the name of its top.
inline caffe::LayerParameter& AddLayer(caffe::NetParameter& network, const std::string& type, const std::string& top,
                                       const std::vector<std::string>& bottoms) {
  caffe::LayerParameter& layer = *network.add_layer();
  layer.set_type(type);
  layer.set_name(top);
  layer.add_top(top);
  for (const std::string& bottom : bottoms) layer.add_bottom(bottom);
  return layer;
}

inline void AddBlob(caffe::LayerParameter& layer, const Floats& values) {
  layer.add_blobs()->mutable_data()->Add(values.begin(), values.end());
}

inline std::vector<uint64_t> ShapeOf(const TensorDesc& desc) {
  return {desc.dims[3], desc.dims[2], desc.dims[1], desc.dims[0]};
}

inline Floats ValuesOf(const Tensor& tensor) {
  Floats values(tensor.count);
  tensor.getFloatMemoryData(values.data());
  return values;
}

// The bytes of 32-bit numbers, for binary files.
template <class Number = uint32_t>
std::string Words(std::initializer_list<std::type_identity_t<Number>> numbers) {
  return {reinterpret_cast<const char*>(numbers.begin()), numbers.size() * sizeof(Number)};
}

}  // namespace qmt::vrkwrapper
