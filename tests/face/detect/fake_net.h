// A network whose answers the test gives.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "sdk_model/model.h"

inline protector::ShadowBlob Blob(const std::array<int, 4>& shape, const std::vector<float>& values = {}) {
  protector::ShadowBlob blob(shape);
  std::copy(values.begin(), values.end(), reinterpret_cast<float*>(blob.data.get()));
  return blob;
}

class FakeNet : public protector::CaffeModel {
 public:
  using Blobs = std::vector<protector::ShadowBlob>;

  explicit FakeNet(std::function<Blobs(FakeNet&, const Blobs&)> run = nullptr) : run_(std::move(run)) {}

  bool Init(protector::TarModelResource&, const std::string& name, cv_model_net_config_t) override {
    network_name = name;
    return true;
  }
  Blobs Run(Blobs& inputs, const char*, const char*, bool) override {
    ++runs;
    return run_(*this, inputs);
  }
  protector::ShadowBlob GetBlobByName(const std::string& name, bool) override {
    const auto blob = named.find(name);
    if (blob == named.end()) throw kvsdk::core::CV_Common_Exception("blob not found", -4);
    return blob->second;
  }
  void ReleaseNet() override { ++releases; }

  std::string network_name;
  std::map<std::string, protector::ShadowBlob> named;
  int runs = 0, releases = 0;

 private:
  std::function<Blobs(FakeNet&, const Blobs&)> run_;
};
