#include "face/attribute/feature/engine.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/check.h"
#include "face/attribute/feature/similarity.h"
#include "face/common/outputs.h"
#include "face/common/package.h"
#include "face/common/refusal.h"

namespace verif_engine {
namespace {

constexpr size_t kMaxNets = 200;
constexpr int kPcaEntries = 3;  // their type in a package

using Entry = Engine::config_entry;
constexpr kvsdk::JsonField<Entry> kEntryFields[] = {
    {"net_name", kvsdk::OfSameKind<&Entry::net_name>},
    {"crop_size", kvsdk::OfSameKind<&Entry::crop_size>},
    {"crop_center_y_offset", kvsdk::OfSameKind<&Entry::crop_center_y_offset>},
    {"final_size", kvsdk::OfSameKind<&Entry::final_size>},
    {"channel", kvsdk::OfSameKind<&Entry::channel>},
    {"extra_normalize_offset", kvsdk::Always<&Entry::extra_normalize_offset>},
};

bool Fits(const Engine::patch2d& patch, const protector::ShadowBlob::shape_t& input) {
  return kvsdk::Holds(patch.channel == input[1], "patches2d[i].channel == dim[1]") &&
         kvsdk::Holds(patch.height == input[2], "patches2d[i].height == dim[2]") &&
         kvsdk::Holds(patch.width == input[3], "patches2d[i].width == dim[3]");
}

// Appends what the network answers to the feature of each image.
bool RunNet(protector::CaffeModel& net, const Engine::patch2d& patch, std::vector<std::vector<float>>& features) {
  const int n = static_cast<int>(features.size());
  protector::ShadowBlob::shape_t shape = net.GetInputDimension(0);
  if (!Fits(patch, shape)) return false;
  shape[0] = n;
  const auto [batch, c, h, w] = net.GetOutputDimension(0);
  const size_t length = size_t(c) * h * w;

  std::vector inputs{protector::ShadowBlob(const_cast<float*>(patch.data.data()), shape, sdk_cv::ELEMENT_TYPE_FLOAT,
                                           protector::BLOB_RESHAPE_ALWAYS)};
  const std::vector<protector::ShadowBlob> outputs = net.Run(inputs, false);
  if (outputs.empty() || !kvsdk::Holds(outputs[0].num() == n, "output_blob.num() == input_blob.num()")) return false;
  if (outputs[0].count != n * length) return false;
  const kvsdk::FaceOutput answers(outputs[0], n, length);
  for (int i = 0; i < n; ++i) {
    std::vector<float>& feature = features[i];
    const int earlier = static_cast<int>(feature.size()), split = patch.extra_normalize_offset;
    if (split > 0 && split < earlier) {
      Engine::NormalizeL2(feature.data(), split);
      Engine::NormalizeL2(feature.data() + split, earlier - split);
    }
    feature.insert(feature.end(), answers[i].begin(), answers[i].end());
  }
  return true;
}

}  // namespace

bool Engine::Init(protector::ModelLoader* loader, int threads) {
  if (inited) return true;
  inited = loader && LoadNets(*loader) && LoadPca(*loader);
  if (!inited) ReleaseModels();
  if (inited && threads > 1) pool = std::make_unique<Parallelizer>(threads);
  return inited;
}

bool Engine::ParseConfig(const kvsdk::Json& json) {
  if (json["input_tensor_type"].IsNumber()) input_tensor_type = json["input_tensor_type"].Integer();
  const kvsdk::Json nets = json["net"];
  for (size_t i = 0; i < nets.size(); ++i) {
    const kvsdk::Json net = nets[i];
    Entry entry;
    if (!kvsdk::ReadFields<Entry>(net, kEntryFields, entry)) return false;
    const bool has_width = net["crop_width"].IsNumber() && net["final_width"].IsNumber();
    entry.crop_width = has_width ? net["crop_width"].Integer() : entry.crop_size;
    entry.final_width = has_width ? net["final_width"].Integer() : entry.final_size;
    configs.push_back(std::move(entry));
  }
  return nets.size() > 0;
}

bool Engine::LoadNets(protector::ModelLoader& loader) {
  configs.clear();
  netinfos.clear();
  const bool read = kvsdk::ReadJsonEntry(loader, "param", [&](const kvsdk::Json& json) { return ParseConfig(json); });
  if (!read || configs.size() > kMaxNets) return false;
  version = loader.MajorVersion() * 10000 + loader.MinorVersion();
  for (const Entry& entry : configs) {
    netinfos.push_back({kvsdk::LoadNetwork(loader, entry.net_name)});
    if (!netinfos.back().net) return false;
  }
  return true;
}

// A package need not have one, but one that it lists has to load.
bool Engine::LoadPca(protector::ModelLoader& loader) {
  if (std::ranges::count(loader.NamesOfType(kPcaEntries), "pca") == 0) return true;
  pca = kvsdk::LoadModel<protector::PCAModel>(loader, "pca");
  return pca != nullptr;
}

bool Engine::RunNets(const std::vector<patch2d>& patches, int n, std::vector<std::vector<float>>& features) {
  base::Assert(patches.size() == netinfos.size(), "patches.size() == net_cnt");
  features.assign(n, {});
  for (size_t i = 0; i < netinfos.size(); ++i)
    if (!RunNet(*netinfos[i].net, patches[i], features)) return false;
  return true;
}

bool Engine::RunNetsSingle(const std::vector<patch2d>& patches, std::vector<float>& feature) {
  std::vector<std::vector<float>> features;
  if (!RunNets(patches, 1, features)) return false;
  feature = std::move(features[0]);
  return true;
}

bool Engine::ApplyPca(const std::vector<float>& feature, std::vector<float>& out) const {
  out = pca ? pca->Project(feature) : feature;
  return !pca || out.size() == GetPcaFeatureLength();
}

void Engine::NormalizeL2(float* values, int n) {
  const std::span all(values, std::max(n, 0));
  const float squares = kvsdk::CosineDistance::Compare(all, all);
  if (squares == 0) return;
  const float factor = 1 / std::sqrt(squares);
  for (float& value : all) value *= factor;
}

uint32_t Engine::GetNetFeatureLength() const {
  uint32_t length = 0;
  for (const netinfo& info : netinfos) {
    base::Assert(info.net != nullptr, "this->netinfos[i].net");
    length += info.net->GetOutputFeatureLength();
  }
  return length;
}

uint32_t Engine::GetPcaFeatureLength() const {
  base::Assert(pca != nullptr, "this->pca");
  return pca->GetOutputDimension();
}

void Engine::ReleaseNets() {
  for (const netinfo& info : netinfos) info.net->ReleaseNet();
}

void Engine::ReleaseModels() {
  netinfos.clear();
  pca.reset();
}

void Engine::Destroy() {
  pool.reset();
  configs.clear();
}

}  // namespace verif_engine
