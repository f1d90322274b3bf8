#include "face/attribute/feature/comparator.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <queue>
#include <utility>

#include "face/attribute/feature/similarity.h"
#include "face/common/package.h"
#include "network/fmath/fmath.h"

namespace kvsdk {

bool FeatureSet::Init(protector::ModelLoader& loader) {
  norm_model_ = LoadModel<protector::NormModel>(loader, "normal");
  return norm_model_ != nullptr;
}

bool FeatureSet::MapScore(float& score) const {
  if (norm_model_) norm_model_->Run(score);
  return norm_model_ != nullptr;
}

bool FeatureSet::PrepareFeature(const cv_feature_header_t* record, cv_feature_header_t** out) {
  cv_feature_header_t* plain = nullptr;
  if (!IsPermuted(*record))
    plain = CopyFeature(record).release();
  else if (cv_common_feature_depermute(record, &plain) != CV_OK)
    return false;
  FeaturePtr prepared(plain);
  if (cv_common_feature_normalize(plain) != CV_OK) return false;
  *out = prepared.release();
  return true;
}

bool FeatureSet::Fits(const cv_feature_header_t* record) const {
  return SameModel(record->version, version_) && ValuesOf(record).size() == dimension_;
}

// In an order that leaves the set usable when memory runs out.
void FeatureSet::AddSlots(size_t count) {
  const size_t first = slot_ids_.size();
  matrix_.resize((first + count) * dimension_);
  slot_ids_.resize(first + count, kNoId);
  for (size_t slot = first; slot < first + count; ++slot) free_slots_.push_back(static_cast<uint32_t>(slot));
}

void FeatureSet::Keep(std::span<const float> values, int32_t id) {
  if (free_slots_.empty()) AddSlots(1);
  const uint32_t slot = free_slots_.front();
  slot_of_id_[id] = slot;
  free_slots_.pop_front();
  slot_ids_[slot] = id;
  std::ranges::copy(values, &matrix_[slot * dimension_]);
}

bool FeatureSet::AddFeatures(const cv_feature_header_t* const* records, uint32_t count, int32_t* ids) {
  bool first = true;
  for (uint32_t i = 0; i < count; ++i) {
    ids[i] = kNoId;
    const cv_feature_header_t* record = records[i];
    if (!record || ValuesOf(record).empty()) continue;
    if (dimension_ == 0) {
      dimension_ = ValuesOf(record).size();
      version_ = record->version;
    }
    if (first && free_slots_.empty()) AddSlots(count - i);  // grows once for the whole batch
    first = false;

    cv_feature_header_t* prepared = nullptr;
    if (!Fits(record) || !PrepareFeature(record, &prepared)) continue;
    const FeaturePtr owner(prepared);
    if (next_id_ == INT32_MAX) return false;
    Keep(ValuesOf(prepared), next_id_);
    ids[i] = next_id_++;
  }
  return true;
}

bool FeatureSet::RemoveFeature(int32_t id) {
  const auto found = slot_of_id_.find(id);
  if (found == slot_of_id_.end()) return false;
  const uint32_t slot = found->second;
  free_slots_.push_back(slot);
  slot_ids_[slot] = kNoId;
  std::fill_n(&matrix_[slot * dimension_], dimension_, 0.f);
  slot_of_id_.erase(found);
  return true;
}

bool FeatureSet::GetFeature(int32_t id, bool permute, cv_feature_header_t** out) const {
  const auto found = slot_of_id_.find(id);
  if (found == slot_of_id_.end()) return false;
  *out = NewFeature(version_, {&matrix_[found->second * dimension_], dimension_}).release();
  if (permute) cv_common_feature_permute(*out);
  return true;
}

bool FeatureSet::Search(const cv_feature_header_t* query, uint32_t k, int32_t* ids, float* scores,
                        uint32_t* count) const {
  if (!query || (dimension_ != 0 && !Fits(query))) return false;
  if (slot_ids_.empty()) {
    *count = 0;
    return true;
  }
  cv_feature_header_t* prepared = nullptr;
  if (!PrepareFeature(query, &prepared)) return false;
  const FeaturePtr owner(prepared);
  std::vector<float> cosines(slot_ids_.size());
  QMT::fmath::armMatrixGemv_n<float>(0, cosines.size(), dimension_, 1, matrix_.data(), ValuesOf(prepared).data(), 0,
                                     cosines.data());

  using Hit = std::pair<float, size_t>;                             // cosine, slot
  std::priority_queue<Hit, std::vector<Hit>, std::greater<>> best;  // the weakest of them on top
  for (size_t slot = 0; slot < cosines.size() && k > 0; ++slot) {
    if (slot_ids_[slot] == kNoId) continue;
    if (best.size() == k && best.top().first < cosines[slot]) best.pop();
    if (best.size() < k) best.emplace(cosines[slot], slot);
  }
  *count = static_cast<uint32_t>(best.size());
  for (; !best.empty(); best.pop()) {
    ids[best.size() - 1] = slot_ids_[best.top().second];
    scores[best.size() - 1] = best.top().first;
  }
  return true;
}

}  // namespace kvsdk

using kvsdk::FeatureSet;

namespace {

// Null for an unknown id.
float FeatureSet::Update::*ParameterOf(int id) {
  switch (id) {
    case CV_FEATURE_UPDATE_THRESHOLD:
      return &FeatureSet::Update::threshold;
    case CV_FEATURE_UPDATE_BASE_SCORE:
      return &FeatureSet::Update::base_score;
    case CV_FEATURE_UPDATE_WEIGHT_AT_ONE:
      return &FeatureSet::Update::weight_at_one;
    case CV_FEATURE_UPDATE_WEIGHT_AT_BASE:
      return &FeatureSet::Update::weight_at_base;
    default:
      return nullptr;
  }
}

float WeightOfKept(const FeatureSet::Update& update, float score) {
  const float rise = (score - update.base_score) * (update.weight_at_one - update.weight_at_base);
  return static_cast<float>(update.weight_at_base + rise / (1.0 - update.base_score));
}

}  // namespace

cv_result_t cv_common_feature_comparator_create(protector::ModelLoader* loader, FeatureSet** out) {
  if (loader && out) *out = nullptr;
  return kvsdk::CreateFromPackage<FeatureSet>(loader, out);
}

cv_result_t cv_common_feature_comparator_create_from_file(const char* path, FeatureSet** out) {
  return kvsdk::CreateFromFile(path, cv_common_feature_comparator_create, out);
}

void cv_common_feature_comparator_destroy(FeatureSet* handle) { delete handle; }

cv_result_t cv_common_feature_comparator_map_score(const FeatureSet* handle, float score, float* out) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!out) return CV_E_INVALID_ARGUMENT;
  if (!handle->MapScore(score)) return CV_E_OPERATION_FAILED;
  *out = score;
  return CV_OK;
}

cv_result_t cv_common_feature_comparator_update_feature(const FeatureSet* handle, cv_feature_header_t* kept,
                                                        const cv_feature_header_t* seen, float score) {
  if (!handle) return CV_E_INVALID_HANDLE;
  if (!kept || !seen || IsPermuted(*kept) || IsPermuted(*seen) || kept->len != seen->len) return CV_E_INVALID_ARGUMENT;
  if (score < handle->update.threshold || ValuesOf(kept).empty()) return CV_OK;
  const float weight = WeightOfKept(handle->update, score);
  const FeaturePtr blend = CopyFeature(kept);
  const std::span<float> values = ValuesOf(blend.get());
  const std::span<const float> others = ValuesOf(seen);
  for (size_t k = 0; k < values.size(); ++k) values[k] = std::fma(values[k], weight, (1 - weight) * others[k]);
  if (const int code = cv_common_feature_normalize(blend.get())) return code;
  std::ranges::copy(values, ValuesOf(kept).begin());
  return CV_OK;
}

cv_result_t cv_common_feature_comparator_set_param(FeatureSet* handle, int id, float value) {
  if (!handle) return CV_E_INVALID_HANDLE;
  const auto parameter = ParameterOf(id);
  if (!parameter) return CV_E_INVALID_ARGUMENT;
  handle->update.*parameter = value;
  return CV_OK;
}

cv_result_t cv_common_feature_comparator_get_param(const FeatureSet* handle, int id, float* out) {
  if (!handle) return CV_E_INVALID_HANDLE;
  const auto parameter = ParameterOf(id);
  if (!out || !parameter) return CV_E_INVALID_ARGUMENT;
  *out = handle->update.*parameter;
  return CV_OK;
}
