#include "sdk_model/value_models.h"

#include <gmock/gmock.h>

#include <cmath>

#include "sdk_model/packages.h"

using testing::ElementsAre;

namespace {

void Fill(kv_model::Matrix* matrix, uint32_t rows, uint32_t cols, std::initializer_list<float> data) {
  matrix->set_rows(rows);
  matrix->set_cols(cols);
  matrix->mutable_data()->Add(data.begin(), data.end());
}

// The only model of a package that is gone when the model is used.
template <class M>
std::unique_ptr<M> LoadModel(kv_model::ModelType type, const std::string& content,
                             const kv_model::ScoreNormalizationParameter& table = {}) {
  kv_model::ModelMeta meta;
  *AddEntry(&meta, "model", type, {"file"})->mutable_normalization_param() = table;
  return Load<M>(*Open(protector::WriteTar({{"meta.conf", ToBytes(meta)}, {"file", ToBytes(content)}})), "model");
}

std::unique_ptr<protector::SVMModel> LoadSvm(const std::string& text) {
  return LoadModel<protector::SVMModel>(kv_model::SVM, text);
}

}  // namespace

TEST(ValueModels, PcaProjects) {
  kv_model::PCAParam param;
  Fill(param.mutable_mean(), 1, 2, {1, 2});
  Fill(param.mutable_projection(), 2, 3, {1, 0, 2, 0, 1, 3});
  const auto pca = LoadModel<protector::PCAModel>(kv_model::PCA, param.SerializeAsString());
  ASSERT_TRUE(pca);
  EXPECT_EQ(pca->GetOutputDimension(), 3u);
  EXPECT_THAT(pca->Project({3, 5}), ElementsAre(2, 3, 13));
  EXPECT_THAT(pca->Project({3}), ElementsAre());

  Fill(param.mutable_projection(), 3, 3, {1, 1, 1});  // rows that the mean does not have
  EXPECT_FALSE(LoadModel<protector::PCAModel>(kv_model::PCA, param.SerializeAsString()));
}

TEST(ValueModels, NormMapsScores) {
  kv_model::ScoreNormalizationParameter table;
  for (float x : {0.2f, 0.4f, 0.8f}) table.add_threshold_src(x);
  for (float y : {0.f, 0.5f, 1.f}) table.add_threshold_dst(y);
  const auto norm = LoadModel<protector::NormModel>(kv_model::NORM, "", table);
  ASSERT_TRUE(norm);
  const float cases[][2] = {{0.1f, 0}, {0.2f, 0}, {0.3f, 0.25f}, {0.6f, 0.75f}, {0.8f, 1}, {0.9f, 1}};
  for (const auto& [score, expected] : cases) {
    float value = score;
    norm->Run(value);
    EXPECT_NEAR(value, expected, 1e-6) << score;
  }
  float unchanged = 7;
  LoadModel<protector::NormModel>(kv_model::NORM, "")->Run(unchanged);
  EXPECT_EQ(unchanged, 7);
  table.add_threshold_src(0.9f);
  EXPECT_FALSE(LoadModel<protector::NormModel>(kv_model::NORM, "", table));
}

TEST(ValueModels, SvmPredicts) {
  const std::string linear = "svm_type c_svc\nkernel_type linear\nnr_class 2\ntotal_sv 2\n";
  const std::string classes = "rho 0.5\nlabel 4 9\nnr_sv 1 1\n", vectors = "SV\n1 1:1 2:1 \n-1 2:2 \n";
  const auto svm = LoadSvm(linear + classes + vectors);
  ASSERT_TRUE(svm);
  EXPECT_EQ(svm->Predict({1, 0}), 4);  // x1 - x2 - 0.5 is above 0
  EXPECT_EQ(svm->Predict({1, 1}), 9);

  const auto regression =
      LoadSvm("svm_type epsilon_svr\nkernel_type rbf\ngamma 0.5\nnr_class 2\ntotal_sv 1\nrho -1\nSV\n2 1:3\n");
  ASSERT_TRUE(regression);
  EXPECT_NEAR(regression->Predict({2}), 2 * std::exp(-0.5) + 1, 1e-9);

  const std::string broken[] = {
      linear + classes,
      linear + vectors,
      linear + classes + "shape round\n" + vectors,
      linear + "rho 0.5\nlabel 4 9\nnr_sv 1 2\n" + vectors,
      linear + "rho 0.5\nlabel 4 9\nnr_sv 3 -1\n" + vectors,
      linear + "rho\nlabel 4 9\nnr_sv 1 1\n" + vectors,
      linear + classes + "SV\n1 1:1 2:1 \n",
      linear + classes + "SV\n1 2:1 1:1 \n-1 2:2 \n",
      linear + classes + "SV\n1 1 \n-1 2:2 \n",
      "svm_type c_svc\nkernel_type precomputed\nnr_class 2\ntotal_sv 2\n" + classes + vectors,
      "svm_type c_svc\nkernel_type rbf\nnr_class 2\ntotal_sv 2\n" + classes + vectors,
      "svm_type nu_svr\nkernel_type linear\nnr_class 1000\ntotal_sv 2000000000\nrho 1\n" + vectors,
  };
  for (const std::string& text : broken) EXPECT_FALSE(LoadSvm(text)) << text;
}
