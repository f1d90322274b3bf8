// The feature of a face as a block of bytes that can be kept and exchanged: a header, then the values as floats, all
// little-endian. In a plain record the values are the numbers themselves. In a permuted one each is cut into one of 512
// steps from -1 to 1, and the steps are renamed by a fixed permutation.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "cv_face.h"

struct cv_feature_header_t {
  uint32_t version;   // bits 0 to 19: of the model that made the values; bit 31: permuted
  uint32_t reserved;  // 0, and carried along
  int32_t len;        // bytes, with the header
};

inline constexpr uint32_t kFeatureModelBits = 0xFFFFF, kFeaturePermuted = 1u << 31;

inline bool IsPermuted(const cv_feature_header_t& record) { return record.version & kFeaturePermuted; }
inline bool SameModel(uint32_t version, uint32_t other) { return ((version ^ other) & kFeatureModelBits) == 0; }

inline float* cv_common_feature_get_data(cv_feature_header_t* record) { return reinterpret_cast<float*>(record + 1); }
std::span<float> ValuesOf(cv_feature_header_t* record);
std::span<const float> ValuesOf(const cv_feature_header_t* record);

// ---- Memory ----

// Both ignore null, also inside the list, and return 0.
cv_result_t cv_common_feature_release(cv_feature_header_t* record);
cv_result_t cv_common_release_array_list(cv_feature_header_t** list, int count);

struct FeatureDeleter {
  void operator()(cv_feature_header_t* record) const { cv_common_feature_release(record); }
};
using FeaturePtr = std::unique_ptr<cv_feature_header_t, FeatureDeleter>;

struct FeatureArrayDeleter {
  int count;
  void operator()(cv_feature_header_t** list) const { cv_common_release_array_list(list, count); }
};
using FeatureArray = std::unique_ptr<cv_feature_header_t*[], FeatureArrayDeleter>;

FeaturePtr NewFeature(const cv_feature_header_t& header);                      // its values are zeros
FeaturePtr NewFeature(uint32_t model_version, std::span<const float> values);  // a plain one
FeaturePtr CopyFeature(const cv_feature_header_t* record);

// ---- Text ----

// Base64 with padding. `text` takes (len + 2) / 3 * 4 characters and a zero.
cv_result_t cv_common_feature_encode_base64(const cv_feature_header_t* record, char* text);
// A new record. Null unless the text is that of exactly one whole record.
cv_feature_header_t* cv_common_feature_decode_base64(const char* text);

// Up to three bytes for every group of four characters that has begun. It ends at the padding and examines nothing.
void Base64Decode(const char* text, size_t length, uint8_t* bytes, size_t* count);

// ---- Permutation ----

inline constexpr int kFeatureSteps = 512;

// For a value of a permuted record that names no step.
inline constexpr cv_result_t kNoFeatureStep = static_cast<cv_result_t>(0x81900004);

constexpr bool IsStepName(int name) { return name >= 0 && name < kFeatureSteps; }

// The name of a step, and the value in the middle of the step that has a name. 181 * 413 is 1 modulo 512.
constexpr int NameOfStep(int step) { return (181 * step + 73) % kFeatureSteps; }
constexpr float ValueOfName(int name) {
  const int step = 413 * (name + kFeatureSteps - 73) % kFeatureSteps;
  return (static_cast<float>(step) - 255.5f) / 256;
}

// In place. It does not ask whether the record is permuted already.
cv_result_t cv_common_feature_permute(cv_feature_header_t* record);
// A new plain record; CV_E_INVALID_ARGUMENT for one that is plain or holds nothing.
cv_result_t cv_common_feature_depermute(const cv_feature_header_t* record, cv_feature_header_t** out);
