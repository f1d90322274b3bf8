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
  float nothing = NAN;
  norm->Run(nothing);
  EXPECT_TRUE(std::isnan(nothing));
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

  // The first class wins over the second one when x1 - x2 is above 0.5, over the third when 3 x1 - x3 is above 1, and
  // the second over the third when 2 x2 - x3 is above -2.
  const auto three = LoadSvm(
      "svm_type nu_svc\nkernel_type linear\nnr_class 3\ntotal_sv 3\nrho 0.5 1 -2\nlabel 7 8 9\nnr_sv 1 1 1\n"
      "SV\n1 3 1:1\n-1 2 2:1\n-1 -1 3:1\n");
  ASSERT_TRUE(three);
  EXPECT_EQ(three->Predict({2, 1, 4.5}), 7);
  EXPECT_EQ(three->Predict({1, 0.75, 1.75}), 8);
  EXPECT_EQ(three->Predict({1, 0, 3}), 9);

  // x = (2, 1) with the vectors (3, 0) and (1, -1)
  const struct {
    const char* kernel;
    double first, second;
  } kernels[] = {
      {"linear", 6, 1},
      {"polynomial\ngamma 0.5\ncoef0 2\ndegree 3", 125, 2.5 * 2.5 * 2.5},
      {"rbf\ngamma 0.5", std::exp(-1), std::exp(-2.5)},
      {"sigmoid\ngamma 0.5\ncoef0 -1", std::tanh(2), std::tanh(-0.5)},
  };
  for (const auto& [kernel, first, second] : kernels) {
    const auto regression = LoadSvm(std::string("svm_type epsilon_svr\nkernel_type ") + kernel +
                                    "\nnr_class 2\ntotal_sv 2\nrho -1\nSV\n2 1:3\n-3 1:1 2:-1\n");
    ASSERT_TRUE(regression) << kernel;
    EXPECT_NEAR(regression->Predict({2, 1}), 2 * first - 3 * second + 1, 1e-9) << kernel;
  }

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
