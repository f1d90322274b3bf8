// Networks for tests, from a description that is written as a text.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "network/vrkwrapper/errors.h"
#include "network/vrkwrapper/layers/cases.h"
#include "network/vrkwrapper/net.h"

namespace qmt::vrkwrapper {

// The message that a text stands for, by caffe.proto. Keys and values that the schema lacks are left out.
caffe::NetParameter MessageOf(const std::string& text);

bool InitFromText(NetModel& model, const std::string& text, const WeightsMap& weights = {});

// False also when the engine throws.
bool Succeeds(auto step) {
  try {
    return step();
  } catch (const check_error&) {
    return false;
  } catch (const insufficient_memory&) {
    return false;
  }
}

// While it lives, the engine's log comes here and not to the standard error.
class EngineLog {
 public:
  EngineLog();
  ~EngineLog();

  const std::string& text() const { return text_; }
  // Of the first check that has failed, or 0.
  int status() const;

 private:
  std::string text_;
  FILE* const standard_error_ = stderr;
};

// The declaration of an input.
std::string Input(const std::string& name, const std::array<int64_t, 4>& nchw);

// No step throws: each answers false when the engine refuses it.
struct TestNet {
  // Convolutions take the first algorithm that applies.
  explicit TestNet(uint32_t element_type = oplib::kFloat32);

  // The model, the net and its first reshape.
  bool Load(const std::string& text, const WeightsMap& weights = {}, Form form = Form::kMessage);
  bool Reshape(const std::string& input, const std::array<int64_t, 4>& nchw);
  bool Run();
  bool Run(const std::string& start, const std::string& end);

  void SetShape(const std::string& name, const std::array<int64_t, 4>& nchw);
  void Set(const std::string& name, const Floats& values);
  Blob Get(const std::string& name) const;

  NetModel model;
  Net net;
};

}  // namespace qmt::vrkwrapper
