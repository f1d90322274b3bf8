// A model package whose network is played by the test.
#pragma once

#include <string>

#include "cv_face.h"
#include "face/detect/fake_net.h"
#include "sdk_model/packages.h"

// Takes an input of `side` x `side` pixels, or with another height; its outputs have these numbers of values per face.
class PlayedNet : public FakeNet {
 public:
  PlayedNet(int channels, int side, std::vector<int> outputs, std::function<Blobs(FakeNet&, const Blobs&)> run,
            int height = 0)
      : FakeNet(std::move(run)), input_{1, channels, height ? height : side, side}, outputs_(std::move(outputs)) {}

  bool Init(protector::TarModelResource&, const std::string&, cv_model_net_config_t) override { return true; }
  shape_t GetInputDimension(int) override { return input_; }
  shape_t GetOutputDimension(int i) override { return {1, outputs_.at(i), 1, 1}; }

 private:
  shape_t input_;
  std::vector<int> outputs_;
};

// `settings` is the JSON text of the entry `entry`.
inline std::unique_ptr<protector::ModelLoader> PlayedPackage(const std::string& entry, const std::string& settings,
                                                             const std::string& net,
                                                             std::function<protector::CaffeModel*()> network) {
  static int last_engine = 99;
  const int engine = ++last_engine;  // each package has networks of its own
  kv_model::ModelMeta meta;
  meta.set_name("T");
  AddEntry(&meta, entry.c_str(), kv_model::CUSTOM, {"settings.json"});
  AddEntry(&meta, net.c_str(), kv_model::CAFFE, {"net"});
  auto loader = Open(protector::WriteTar({{"meta.conf", ToBytes(meta)}, {"settings.json", ToBytes(settings)}}));
  protector::ModelKindRegistry::Instance().Register(engine, std::move(network));
  loader->SetNetConfig(net, {static_cast<uint32_t>(engine), nullptr});
  return loader;
}

// The code of the exception that a component throws; CV_OK for none.
template <class Body>
int CodeOf(Body body) {
  try {
    body();
    return CV_OK;
  } catch (const kvsdk::core::CV_Common_Exception& error) {
    return error.code;
  }
}
