// What every face component takes out of its model package: networks and JSON settings.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include "cv_face.h"
#include "face/common/json.h"
#include "face/common/refusal.h"
#include "image/sdk_framework/geometry.h"
#include "sdk_model/model.h"
#include "sdk_model/model_loader.h"
#include "sdk_model/open_package.h"

namespace kvsdk {

// Null when the package has no model of this name and kind.
template <class Kind>
std::unique_ptr<Kind> LoadModel(protector::ModelLoader& loader, const std::string& name) {
  std::unique_ptr<protector::Model> model(loader.LoadByName(name));
  auto* wanted = dynamic_cast<Kind*>(model.get());
  if (wanted) model.release();
  return std::unique_ptr<Kind>(wanted);
}

inline std::unique_ptr<protector::CaffeModel> LoadNetwork(protector::ModelLoader& loader, const std::string& name) {
  return LoadModel<protector::CaffeModel>(loader, name);
}

// Hands the files of a settings entry, in order, to `bool read(const Json&)`. False when the entry is missing, when a
// file is no JSON, or when the reader says so.
template <class Reader>
bool ReadJsonEntry(protector::ModelLoader& loader, const std::string& entry, Reader read) {
  const ParameterReader parse = [](const std::string&, std::istream& in, void* reader) {
    const std::optional<Json> json = Json::Parse(in);
    return json && (*static_cast<Reader*>(reader))(*json);
  };
  return ReadParameterEntry(loader, entry, parse, &read);
}

// The same into a record: false also when a field refuses its value.
template <class Record>
bool ReadSettings(protector::ModelLoader& loader, const std::string& entry,
                  std::type_identity_t<std::span<const JsonField<Record>>> fields, Record& record) {
  return ReadJsonEntry(loader, entry, [&](const Json& json) { return ReadFields<Record>(json, fields, record); });
}

// A list of [x, y]. False when an item has fewer than two numbers.
inline bool ReadPoints(const Json& value, std::vector<imgbase::Point_<float>>& points) {
  points.resize(value.size());
  for (size_t i = 0; i < points.size(); ++i) {
    const Json item = value[i];
    if (!Holds(item.size() >= 2, "point.size() >= 2")) return false;
    points[i] = {static_cast<float>(item[0].Number()), static_cast<float>(item[1].Number())};
  }
  return true;
}

// For a component that cannot do without the key "mean_pose".
inline bool ReadMeanPose(const Json& value, std::vector<imgbase::Point_<float>>& points) {
  return Holds(!value.IsNull(), R"(!json["mean_pose"].is_null())") && ReadPoints(value, points);
}

// For components that are set up by Init: CV_E_INVALID_ARGUMENT for a missing argument, CV_E_MODEL_FAILED when the
// package does not serve.
template <class Component, class Base>
int CreateFromPackage(protector::ModelLoader* loader, Base** out) {
  if (!loader || !out) return CV_E_INVALID_ARGUMENT;
  auto component = std::make_unique<Component>();
  if (!component->Init(*loader)) return RefusePackage();
  *out = component.release();
  return CV_OK;
}

// Makes a component from the package at a path, on the engines that the package itself asks for.
template <class Component>
int CreateFromFile(const char* path, int (*create)(protector::ModelLoader*, Component**), Component** out) {
  Package package;
  if (const int code = package.Open(path)) return code;
  return create(package.get(), out);
}

}  // namespace kvsdk
