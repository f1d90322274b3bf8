// A template package whose network is played by the test. The feature of a face is the first value of its exemplar.
#pragma once

#include <functional>
#include <string>

#include "face/played_package.h"
#include "face/track/template_core.h"

class TemplateNet : public FakeNet {
 public:
  // `answer` gets the faces' features and their search regions.
  using Answer = std::function<Blobs(int faces, const float* features, const protector::ShadowBlob& regions)>;

  TemplateNet(int exemplar, int instance, Answer answer) : sides_{exemplar, instance}, answer_(std::move(answer)) {
    named["feature"] = Blob({1, 1, 1, 1});
  }
  bool Init(protector::TarModelResource&, const std::string&, cv_model_net_config_t) override { return true; }
  shape_t GetInputDimension(int i) override { return {1, 1, sides_[i], sides_[i]}; }
  void SetBlobReadWrite(const std::string&) override {}
  void SetBlobByName(const std::string& name, protector::ShadowBlob& blob) override { named[name] = blob; }

  using FakeNet::Run;
  Blobs Run(Blobs& inputs, const std::vector<std::string>& from, const std::vector<std::string>&, bool) override {
    const int faces = inputs[0].num();
    if (from[0] == "init") {
      protector::ShadowBlob features({faces, 1, 1, 1});
      for (int i = 0; i < faces; ++i) Values(features)[i] = Values(inputs[0])[i * sides_[0] * sides_[0]];
      named["feature"] = features;
    }
    return answer_(faces, Values(named["feature"]), inputs[1]);
  }

  static float* Values(const protector::ShadowBlob& blob) { return reinterpret_cast<float*>(blob.data.get()); }

 private:
  int sides_[2];
  Answer answer_;
};

// The settings with some of them replaced: later keys count.
inline std::string TemplateSettings(const std::string& more) {
  return R"({"iou_smooth_threshold":0.9,"has_rotate":false,"two_thread_maxsamplerate":10,"total_stride":8,)"
         R"("context_amount":0.5,"ratios":[1],"score_size":3,"penalty_k":0,"window_influence":0,"lr":0,)"
         R"("init_from":"init","init_to":"feature","track_from":"track","track_to":"delta",)"
         R"("shared_tensor":"feature","batch_mode":true)" +
         more + "}";
}

inline std::unique_ptr<kvsdk::TemplateCore> PlayedCore(const std::string& more, int exemplar, int instance,
                                                       TemplateNet::Answer answer) {
  const auto package = PlayedPackage("param", TemplateSettings(more), "track",
                                     [&] { return new TemplateNet(exemplar, instance, answer); });
  return std::make_unique<kvsdk::TemplateCore>(*package);
}
