/*
 * Scales records to unit length and scores pairs of them by the dot product. Two plain records are
 * multiplied directly, and two permuted ones through a table of products that is indexed by step
 * names. For a mixed pair the permuted record is first turned into a plain copy. Scores with a
 * permuted record are approximate, as each step counts with its middle value.
 */
#include "face/attribute/feature/similarity.h"

#include <cmath>
#include <utility>
#include <vector>

#include "base/numeric.h"

namespace {

constexpr float kProductScale = 65536;

// For two names of steps: the product of their values, times kProductScale and cut to a whole number. A megabyte.
std::vector<int32_t> MakeProductTable() {
  std::vector<int32_t> table;
  table.reserve(kFeatureSteps * kFeatureSteps);
  // The largest entry comes from the last step with itself: 255.5 / 256 squared, times 65536, is
  // 65280.25 and is stored as 65280.
  for (int i = 0; i < kFeatureSteps; ++i)
    for (int j = 0; j < kFeatureSteps; ++j)
      table.push_back(static_cast<int32_t>(ValueOfName(i) * ValueOfName(j) * kProductScale));
  return table;
}

cv_result_t ComparePermuted(std::span<const float> a, std::span<const float> b, float* score) {
  // Built at the first comparison of two permuted records and never destroyed, so it stays usable
  // while the process shuts down.
  static const auto& products = *new std::vector<int32_t>(MakeProductTable());
  float sum = 0;
  for (size_t k = 0; k < a.size(); ++k) {
    const int i = base::Saturate<int>(a[k]), j = base::Saturate<int>(b[k]);
    // Checked before the lookup, as any other number would index outside the table.
    if (!IsStepName(i) || !IsStepName(j)) return kNoFeatureStep;
    sum += static_cast<float>(products[i * kFeatureSteps + j]);
  }
  *score = sum / kProductScale;
  return CV_OK;
}

}  // namespace

float kvsdk::CosineDistance::Compare(std::span<const float> a, std::span<const float> b) {
  float sum = 0;
  for (size_t k = 0; k < a.size(); ++k) sum = std::fma(a[k], b[k], sum);
  return sum;
}

cv_result_t cv_common_feature_normalize(cv_feature_header_t* record) {
  if (!record || IsPermuted(*record)) return CV_E_INVALID_ARGUMENT;
  const std::span<float> values = ValuesOf(record);
  const float norm = std::sqrt(kvsdk::CosineDistance::Compare(values, values));
  // A record without values also has the norm 0 and ends here.
  if (norm == 0 || !std::isfinite(norm)) return CV_E_OPERATION_FAILED;
  for (float& value : values) value /= norm;
  return CV_OK;
}

cv_result_t cv_common_feature_compare(const cv_feature_header_t* a, const cv_feature_header_t* b, float* score) {
  // Equal lengths are what lets both loops run over the first span alone.
  if (!a || !b || !score || !SameModel(a->version, b->version) || a->len != b->len) return CV_E_INVALID_ARGUMENT;
  if (IsPermuted(*a) && IsPermuted(*b)) return ComparePermuted(ValuesOf(a), ValuesOf(b), score);
  if (IsPermuted(*b)) std::swap(a, b);
  // Stays null when both are plain; the release at the end accepts that and supplies the CV_OK.
  cv_feature_header_t* plain = nullptr;
  if (IsPermuted(*a)) {
    if (const int code = cv_common_feature_depermute(a, &plain)) return code;
    a = plain;
  }
  *score = kvsdk::CosineDistance::Compare(ValuesOf(a), ValuesOf(b));
  return cv_common_feature_release(plain);
}
