// Packages for attributes and features whose networks are played by the test, and images and faces to show them.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "cv_face.h"
#include "face/detect/fake_net.h"
#include "image/cimage/test_image.h"
#include "network/runtime/compiler/compiler.h"
#include "sdk_model/packages.h"

struct Script {
  std::array<int, 4> input = {1, 3, 8, 8};
  int length = 0;               // of the output for one face, as the network declares it; 0: that of the answer
  std::vector<float> answer{};  // for the whole batch; none is a failed run
  std::map<std::string, protector::ShadowBlob> named{};

  std::array<int, 4> seen_shape{};  // of the last run
  std::vector<float> seen{};
  bool seen_bytes = false;
  int releases = 0;

  float Seen(int c, int y, int x) const { return seen.at((c * seen_shape[2] + y) * seen_shape[3] + x); }
};

// By the name of the network.
inline std::map<std::string, Script> scripts;

class ScriptedNet : public FakeNet {
 public:
  Blobs Run(Blobs& inputs, const char*, const char*, bool) override {
    Script& script = scripts.at(network_name);
    const protector::ShadowBlob& input = inputs.at(0);
    const auto* floats = reinterpret_cast<const float*>(input.data.get());
    script.seen_shape = input.shape;
    script.seen_bytes = input.element_type == sdk_cv::ELEMENT_TYPE_UINT8;
    if (script.seen_bytes)
      script.seen.assign(input.data.get(), input.data.get() + input.count);
    else
      script.seen.assign(floats, floats + input.count);
    named = script.named;
    if (script.answer.empty()) return {};
    return {Blob({input.num(), static_cast<int>(script.answer.size()) / input.num(), 1, 1}, script.answer)};
  }
  shape_t GetInputDimension(int) override { return scripts.at(network_name).input; }
  shape_t GetOutputDimension(int) override { return {1, GetOutputFeatureLength(), 1, 1}; }
  int GetOutputFeatureLength() override {
    const Script& script = scripts.at(network_name);
    return script.length ? script.length : static_cast<int>(script.answer.size());
  }
  void ReleaseNet() override { ++scripts.at(network_name).releases; }
};

struct AttributePackage {
  // An entry with a file for each text.
  AttributePackage& Add(const char* name, const std::vector<std::string>& texts,
                        kv_model::ModelType type = kv_model::CUSTOM) {
    kv_model::ModelFile* entry = AddEntry(&meta, name, type, {});
    for (const std::string& text : texts) {
      files.push_back({"file" + std::to_string(files.size()), ToBytes(text)});
      entry->add_file(files.back().name);
    }
    return *this;
  }
  // In the place of a network that is compiled to code.
  AttributePackage& Played(const char* name, Script script) {
    protector::ModelKindRegistry::Instance().Register(KV_HARDCODE, [] { return new ScriptedNet; });
    scripts[name] = std::move(script);
    return Add(name, {}, kv_model::CAFFE);
  }
  // A network of the package's own.
  AttributePackage& Compiled(const char* name, const std::string& text, const vrk::WeightMap& weights = {}) {
    std::string error;
    files.push_back({name + std::string("/model.vncr"), vrk::CompileNetwork(text, weights, false, &error)});
    EXPECT_EQ(error, "");
    AddEntry(&meta, name, kv_model::CAFFE, {name});
    return *this;
  }

  protector::Bytes Tar() const {
    std::vector<protector::PackageFile> all = files;
    all.push_back({"meta.conf", ToBytes(meta)});
    return protector::WriteTar(all);
  }
  std::unique_ptr<protector::ModelLoader> Open() const {
    auto loader = ::Open(Tar());
    loader->SetNetConfig("", {KV_HARDCODE, nullptr});
    return loader;
  }

  kv_model::ModelMeta meta;
  std::vector<protector::PackageFile> files;
};

struct Category {
  std::string name;
  int first, last;
  std::vector<std::string> labels{};  // none: one for each value
  std::string calculator{};
};

// The text of "attribute_param".
inline std::string CategoriesText(const std::vector<Category>& categories) {
  std::string names, objects;
  for (const Category& category : categories) {
    std::string labels;
    for (const std::string& label : category.labels) labels += ",\"" + label + "\"";
    for (int i = category.first; category.labels.empty() && i <= category.last; ++i) labels += ",\"label\"";
    names += ",\"" + category.name + "\"";
    objects += ",\"" + category.name + "\":{\"feature_start\":" + std::to_string(category.first) +
               ",\"feature_end\":" + std::to_string(category.last) + ",\"calculator\":\"" + category.calculator +
               "\",\"labels\":[" + labels.erase(0, 1) + "]}";
  }
  return "{\"category\":[" + names.erase(0, 1) + "]" + objects + "}";
}

// Settings for a network on the usual window of the face image, 8 x 8 pixels of BGR. Of equal keys the last one counts,
// so `changes` (with a comma in front) can replace any.
inline std::string FaceParameters(const std::string& changes = "") {
  return R"({"image_mean":[],"image_std":[],"LayerNames":[],"channel":3,"is_RGB":false,"crop_size":[144,144],
             "crop_y_offset":15,"Resize":[8,8])" +
         changes + "}";
}
inline std::string NetEntry(const std::string& changes = "") {
  return R"({"net_name":"net","crop_size":144,"crop_center_y_offset":15,"final_size":8,"channel":3)" + changes + "}";
}
inline std::string EngineParam(const std::string& changes = "") { return "{\"net\":[" + NetEntry(changes) + "]}"; }
inline std::string MatrixParam(const std::string& changes = "") {
  return R"({"crop_height":144,"crop_width":144,"crop_center_y_offset":15,"final_height":8,"final_width":8,
             "categories":{"gender":{"0":"Female","1":"Male"},"age":true})" +
         changes + "}";
}

// Blue is x, green y, red 7.
inline TestImage Ramps(int width = 178, int height = 218) {
  Bytes pixels;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) pixels.insert(pixels.end(), {uint8_t(x), uint8_t(y), 7});
  return TestImage(CV_PIX_FMT_BGR888, width, height, pixels, 3 * width);
}

// The byte that a network input from -1.6 to 1.6 stands for.
inline float ByteOf(float scaled) { return (scaled + 1.6f) * 255 / 3.2f; }

// A face that lies in a frame as it will in its face image, moved by dx and dy. Its landmarks span x from 70 to 108 and
// y from 112 to 153.
struct UprightFace {
  explicit UprightFace(int count = 106, float dx = 0, float dy = 0) : points(count, {89.4324f, 153.514f, 0}) {
    const int left_eye = count == 21 ? 16 : std::min(104, count - 2);
    points[left_eye] = {70.745f, 112, 0};
    points[left_eye + 1] = {108.237f, 112, 0};
    for (cv_point3_t& point : points) point = {point.x + dx, point.y + dy, 0};
    record.landmarks.points = points.data();
    record.landmarks.count = count;
  }
  UprightFace(const UprightFace&) = delete;

  std::vector<cv_point3_t> points;
  cv_face_result_t record{};
};
