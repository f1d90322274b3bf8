// A network whose answers the test gives.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "cv_face.h"
#include "sdk_model/model.h"

inline protector::ShadowBlob Blob(const std::array<int, 4>& shape, const std::vector<float>& values = {}) {
  protector::ShadowBlob blob(shape);
  std::copy(values.begin(), values.end(), reinterpret_cast<float*>(blob.data.get()));
  return blob;
}

inline std::vector<float> Values(const protector::ShadowBlob& blob) {
  const auto* values = reinterpret_cast<const float*>(blob.data.get());
  return {values, values + blob.count};
}

class FakeNet : public protector::CaffeModel {
 public:
  using Blobs = std::vector<protector::ShadowBlob>;

  explicit FakeNet(std::function<Blobs(FakeNet&, const Blobs&)> run = nullptr) : run_(std::move(run)) {}
  explicit FakeNet(const Blobs& outputs) : run_([outputs](FakeNet&, const Blobs&) { return outputs; }) {}

  bool Init(protector::TarModelResource&, const std::string& name, cv_model_net_config_t) override {
    network_name = name;
    return true;
  }
  Blobs Run(Blobs& inputs, const char*, const char*, bool) override {
    ++runs;
    if (inputs.back().data_type() == sdk_cv::ELEMENT_TYPE_FLOAT) seen = Values(inputs.back());
    return run_(*this, inputs);
  }
  protector::ShadowBlob GetBlobByName(const std::string& name, bool) override {
    const auto blob = named.find(name);
    if (blob == named.end()) throw kvsdk::core::CV_Common_Exception("blob not found", CV_E_OPERATION_FAILED);
    return blob->second;
  }
  void ReleaseNet() override { ++releases; }

  std::string network_name;
  std::map<std::string, protector::ShadowBlob> named;
  std::vector<float> seen;  // the last input of the last run on floats
  int runs = 0, releases = 0;

 private:
  std::function<Blobs(FakeNet&, const Blobs&)> run_;
};
