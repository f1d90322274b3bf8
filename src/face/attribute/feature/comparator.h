// Working with many features: a set to search in, the scale on which scores are shown, and the update of a kept feature
// by a newly seen one. One thread at a time.
#pragma once

#include <deque>
#include <memory>
#include <unordered_map>
#include <vector>

#include "face/attribute/feature/record.h"
#include "sdk_model/model_loader.h"
#include "sdk_model/value_models.h"

// The parameters of the update. The kept feature has a weight that is linear in the score.
enum {
  CV_FEATURE_UPDATE_THRESHOLD = 1,  // a lower score changes nothing
  CV_FEATURE_UPDATE_BASE_SCORE = 2,
  CV_FEATURE_UPDATE_WEIGHT_AT_ONE = 4,
  CV_FEATURE_UPDATE_WEIGHT_AT_BASE = 8
};

namespace kvsdk {

// The first record with values that a set is offered settles its model version and its number of values for good.
class FeatureSet {
 public:
  bool Init(protector::ModelLoader& loader);  // takes the normalisation model "normal"
  bool MapScore(float& score) const;

  // A new record: plain and normalised.
  static bool PrepareFeature(const cv_feature_header_t* record, cv_feature_header_t** out);

  // Writes an id for each record, -1 for one that cannot be kept. Ids are not used again; false when they have run out.
  bool AddFeatures(const cv_feature_header_t* const* records, uint32_t count, int32_t* ids);
  bool RemoveFeature(int32_t id);
  bool GetFeature(int32_t id, bool permute, cv_feature_header_t** out) const;  // a new record

  // The k records that are most like the query, the best first, with their cosines. False for a query that could not be
  // kept in the set; a new set takes any.
  bool Search(const cv_feature_header_t* query, uint32_t k, int32_t* ids, float* scores, uint32_t* count) const;

  struct Update {
    float threshold = 0, base_score = 0, weight_at_one = 0, weight_at_base = 0;
  } update;

 private:
  static constexpr int32_t kNoId = -1;

  bool Fits(const cv_feature_header_t* record) const;
  void AddSlots(size_t count);
  void Keep(std::span<const float> values, int32_t id);

  std::unique_ptr<protector::NormModel> norm_model_;
  std::vector<float> matrix_;        // a row for each slot; zeros in a free one
  std::deque<uint32_t> free_slots_;  // in the order in which they are used
  std::vector<int32_t> slot_ids_;
  std::unordered_map<int32_t, uint32_t> slot_of_id_;
  size_t dimension_ = 0;
  int32_t next_id_ = 0;
  uint32_t version_ = 0;
};

}  // namespace kvsdk

// A null handle gives CV_E_INVALID_HANDLE, any other null pointer and an unknown parameter CV_E_INVALID_ARGUMENT, a
// package that does not serve CV_E_MODEL_FAILED.
cv_result_t cv_common_feature_comparator_create(protector::ModelLoader* loader, kvsdk::FeatureSet** out);
cv_result_t cv_common_feature_comparator_create_from_file(const char* path, kvsdk::FeatureSet** out);
void cv_common_feature_comparator_destroy(kvsdk::FeatureSet* handle);

cv_result_t cv_common_feature_comparator_map_score(const kvsdk::FeatureSet* handle, float score, float* out);

// Blends `seen` into `kept` and normalises that. Both are plain and of one size, else CV_E_INVALID_ARGUMENT;
// CV_E_OPERATION_FAILED when the blend has no length. After a failure `kept` is as it was.
cv_result_t cv_common_feature_comparator_update_feature(const kvsdk::FeatureSet* handle, cv_feature_header_t* kept,
                                                        const cv_feature_header_t* seen, float score);

cv_result_t cv_common_feature_comparator_set_param(kvsdk::FeatureSet* handle, int id, float value);
cv_result_t cv_common_feature_comparator_get_param(const kvsdk::FeatureSet* handle, int id, float* out);
