// Packages with one network for the layer engine.
#pragma once

#include <string>
#include <vector>

#include "sdk_model/packages.h"

struct LayerPackage {
  std::string description, weights;
  std::vector<std::string> outputs = {}, keep = {};
  std::string parameters = "";  // the settings of a detector

  // The package is called "M_Vostrel", its network "detect".
  protector::Bytes Pack() const {
    kv_model::ModelMeta meta;
    meta.set_name("M_Vostrel");
    meta.mutable_version()->set_major_number(1);
    AddEntry(&meta, "parameters", kv_model::CUSTOM, {"parameters.json"});
    kv_model::CaffeParam& listed = *AddEntry(&meta, "detect", kv_model::CAFFE, {"folder"})->mutable_caffe_param();
    for (const std::string& blob : outputs) listed.add_output_name(blob);
    for (const std::string& blob : keep) listed.add_keep_blob(blob);
    return protector::WriteTar({{"meta.conf", ToBytes(meta)},
                                {"parameters.json", ToBytes(parameters)},
                                {"folder/rel.prototxt.bin", ToBytes(description)},
                                {"folder/model.bin", ToBytes(weights)}});
  }

  // Null when the network does not load.
  std::unique_ptr<protector::CaffeModel> Load(const cv_model_net_option_t& option = {}) const {
    const auto loader = Open(Pack());
    loader->SetNetConfig("", {0, &option});
    return ::Load<protector::CaffeModel>(*loader, "detect");
  }
};
