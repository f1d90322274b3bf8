// The networks inside the library as descriptions for the layer engine.
#pragma once

#include <fstream>
#include <iterator>
#include <stdexcept>

#include "network/runtime/compiler/compiler.h"
#include "network/runtime/compiler/line.h"
#include "network/vrkwrapper/engine_test.h"

// A file of what the packages are made of.
inline std::string ReadPart(const std::string& path) {
  std::ifstream file(CVFACE_PARTS "/" + path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

class OwnNetwork {
 public:
  explicit OwnNetwork(const std::string& folder) : text(ReadPart(folder + "/net.txt")) {
    const std::string bytes = ReadPart(folder + "/weights.bin");
    if (!vrk::ReadWeights({bytes.begin(), bytes.end()}, &weights)) throw std::runtime_error("no weights in " + folder);
    // Fit 2 doubles a map and leaves out what has no room. The layer engine cannot do that, so here both engines use
    // fit 0, which scales the map into the room.
    const std::string doubled = "words: 0 0 2\n";
    for (size_t at = text.find(doubled); at != text.npos; at = text.find(doubled))
      text.replace(at, doubled.size(), "words: 0 0 0\n");
    for (const std::string& directive : vrk::Split(text, "\n"))
      if (vrk::Line line(directive); !line.Empty()) Add(line);
  }

  std::string text;
  vrk::WeightMap weights;
  caffe::NetParameter description;  // with the weights
  std::vector<std::string> outputs;

 private:
  void Add(vrk::Line& line) {
    const std::string directive = line.Next("directive");
    std::vector<std::string> words = line.Rest();
    if (directive == "input") {
      description.add_input(words[0]);
      for (int axis = 1; axis <= 4; ++axis) description.add_input_dim(std::stoi(words[axis]));
    } else if (directive == "output") {
      outputs = words;
    } else if (directive == "conv") {
      AddConvolution(words[0], words[1], line);
    } else if (directive == "pool") {
      caffe::PoolingParameter& pool = *Layer("Pooling", words[0], words[1]).mutable_pooling_param();
      pool.set_pool(words[2] == "max" ? pool.MAX : pool.AVE);
      pool.set_kernel_size(std::stoi(line.Option("k")));
      pool.set_stride(std::stoi(line.Option("s")));
      pool.set_ceil_mode(words.back() == "ceil");
    } else {
      AddKernel(words[0].substr(words[0].rfind('.') + 1), words);
    }
    line.CheckAllTaken();
  }

  void AddConvolution(const std::string& top, const std::string& bottom, vrk::Line& line) {
    caffe::LayerParameter& layer = Layer("Convolution", top, bottom);
    caffe::ConvolutionParameter& convolution = *layer.mutable_convolution_param();
    convolution.set_num_output(std::stoi(line.Option("out")));
    convolution.set_kernel_size(std::stoi(line.Option("k")));
    convolution.set_stride(std::stoi(line.Option("s", "1")));
    convolution.set_pad(std::stoi(line.Option("p", "0")));
    convolution.set_group(std::stoi(line.Option("g", "1")));
    for (const char* key : {"w", "b"}) qmt::vrkwrapper::AddBlob(layer, weights.at(line.Option(key)));
    if (line.Option("act", "none") == "relu") Layer("ReLU", top, top).set_name(top + ".relu");
  }

  // The words are the kernel, its output, its inputs, "words:" and its settings.
  void AddKernel(const std::string& kernel, const std::vector<std::string>& words) {
    const std::map<std::string, std::string> types = {{"relu", "ReLU"},      {"prelu_std", "PReLU"}, {"add", "Eltwise"},
                                                      {"concat", "Concat"},  {"interp", "Interp"},   {"log", "Log"},
                                                      {"sigmoid", "Sigmoid"}};
    caffe::LayerParameter& layer = Layer(types.at(kernel), words[1], words[2]);
    if (kernel == "prelu_std") qmt::vrkwrapper::AddBlob(layer, weights.at(words.back().substr(2)));
    if (kernel == "interp") layer.mutable_interp_param()->set_align_corners(false);
    if (kernel == "log") layer.mutable_log_param()->set_shift(std::stof(words.back().substr(2)));
  }

  caffe::LayerParameter& Layer(const std::string& type, const std::string& top, const std::string& bottoms) {
    return qmt::vrkwrapper::AddLayer(description, type, top, vrk::Split(bottoms, ","));
  }
};
