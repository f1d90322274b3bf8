// The models that are no networks.
#pragma once

#include <libsvm/svm.h>

#include <string_view>
#include <vector>

#include "sdk_model/model.h"

namespace kv_model {
class ModelFile;
}

namespace protector {

// Subtracts a mean and projects to fewer dimensions.
class PCAModel : public Model {
 public:
  bool Init(const TarModelResource& resource, const kv_model::ModelFile& entry);

  uint32_t GetOutputDimension() const { return columns_; }
  std::vector<float> Project(const std::vector<float>& x) const;  // empty when x has the wrong length

 private:
  std::vector<float> mean_, projection_;  // one row of the projection for each value of the mean, or no row at all
  uint32_t columns_ = 0;
};

// Maps a score through a table, linear between its entries.
class NormModel : public Model {
 public:
  bool Init(const TarModelResource& resource, const kv_model::ModelFile& entry);

  void Run(float& score) const;  // unchanged with an empty table

 private:
  std::vector<float> thresholds_, values_;
};

// A support-vector machine, from the text form of libsvm.
class SVMModel : public Model {
 public:
  SVMModel() = default;
  SVMModel(const SVMModel&) = delete;

  bool Init(const TarModelResource& resource, const kv_model::ModelFile& entry);

  double Predict(const std::vector<float>& x) const;  // a class label, or the value of a regression

 private:
  bool Read(std::string_view text);

  svm_model model_{};  // points into the vectors below
  std::vector<svm_node> nodes_;
  std::vector<svm_node*> vectors_;
  std::vector<double> coefficients_, rho_;
  std::vector<double*> rows_;
  std::vector<int> labels_, counts_;
};

}  // namespace protector

// Writes values[i] for a score at thresholds[i], which increase; linear in between, the end values outside. -1 for a
// null `out` or a count below 1.
int cv_common_feature_map_score_by_table(const float* thresholds, const float* values, int count, float* out,
                                         float score);
