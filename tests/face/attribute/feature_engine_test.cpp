// The feature engine and the extractor handle around it.
#include <gmock/gmock.h>

#include <cmath>

#include "face/attribute/attribute_package.h"
#include "face/attribute/feature/extractor.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatNear;
using testing::Pointwise;
using verif_engine::Engine;

namespace {

FeatureExtractorPtr Create(const AttributePackage& package, int expected = CV_OK) {
  Engine* engine = nullptr;
  EXPECT_EQ(cv_common_feature_extractor_create_from_model(package.Open().get(), &engine), expected);
  if (engine) engine->model = nullptr;
  return FeatureExtractorPtr(engine);
}

AttributePackage OneNet(const std::vector<float>& answer, const std::string& changes = "") {
  return AttributePackage().Add("param", {EngineParam(changes)}).Played("net", {.length = 2, .answer = answer});
}

// Doubles and exchanges two values.
std::string Projection(uint32_t inputs = 2) {
  kv_model::PCAParam param;
  param.mutable_mean()->set_rows(1);
  param.mutable_mean()->set_cols(inputs);
  param.mutable_mean()->mutable_data()->Resize(inputs, 0);
  kv_model::Matrix& matrix = *param.mutable_projection();
  matrix.set_rows(inputs);
  matrix.set_cols(3);
  matrix.mutable_data()->Resize(3 * inputs, 0);
  matrix.set_data(1, 2);
  matrix.set_data(3, 2);
  return param.SerializeAsString();
}

std::vector<float> Values(const cv_feature_header_t* record) {
  return {ValuesOf(record).begin(), ValuesOf(record).end()};
}

}  // namespace

TEST(FeaturePatches, LieInAWindowThatShrinksAtTheEdges) {
  const struct {
    int width, height, crop_width, crop_height, offset;
    cv_rect_t window;  // empty: refused
  } cases[] = {
      {178, 218, 144, 144, 15, {17, 52, 161, 196}},
      {178, 218, 178, 178, 0, {0, 20, 177, 198}},
      {178, 218, 144, 144, 109, {}},
      {178, 218, 144, 144, -500, {}},
      {200, 100, 100, 100, 40, {50, 80, 150, 99}},
      {200, 100, 30, 100, -40, {85, 0, 115, 19}},
      {100, 100, 30, 100, 40, {0, 0, 100, 100}},
      {100, 120, INT32_MAX, -4, 0, {}},
  };
  for (const auto& [width, height, crop_width, crop_height, offset, window] : cases) {
    const int w = std::max(window.right - window.left, 1), h = std::max(window.bottom - window.top, 1);
    const Engine::config_entry entry = {.net_name = "",
                                        .crop_size = crop_height,
                                        .crop_center_y_offset = offset,
                                        .final_size = h,
                                        .channel = 2,
                                        .crop_width = crop_width,
                                        .final_width = w};
    const TestImage image = Ramps(width, height);
    Bytes planes(2 * w * h);
    ASSERT_EQ(Engine().crop_by_config(&image, planes.data(), entry), window.right ? CV_OK : CV_E_INVALID_ARGUMENT)
        << width << " " << offset;
    if (!window.right) continue;
    EXPECT_THAT((std::array<int, 4>{planes[0], planes[w * h], planes[w * h - 1] + 1, planes.back() + 1}),
                ElementsAre(window.left, window.top, window.right, window.bottom));
  }
}

TEST(FeaturePatches, HoldTheChannelsThatAreAskedFor) {
  // Two images of 2 x 2 pixels with a gap after each row; the second is brighter by 100.
  const auto batch = [](int format, int size) {
    Bytes bytes;
    for (int row = 0; row < 4; ++row) {
      for (int i = 0; i < 2 * size; ++i) bytes.push_back(row / 2 * 100 + (row % 2 * 2 + i / size) * 10 + i % size);
      bytes.push_back(255);
    }
    TestImage images(format, 2, 2, bytes, 2 * size + 1);
    images.count = 2;
    return images;
  };
  const TestImage bgr = batch(CV_PIX_FMT_BGR888, 3), rgba = batch(CV_PIX_FMT_RGBA8888, 4);
  const TestImage bgra = batch(CV_PIX_FMT_BGRA8888, 4), gray = batch(CV_PIX_FMT_GRAY8, 1);
  const struct {
    const TestImage& images;
    int channels, tensor_type;
    std::vector<float> first;  // none: refused
  } cases[] = {
      {gray, 1, 0, {0, 10, 20, 30}},
      {bgr, 2, 0, {0, 10, 20, 30, 1, 11, 21, 31}},
      {rgba, 4, 0, {2, 12, 22, 32, 1, 11, 21, 31, 0, 10, 20, 30, 3, 13, 23, 33}},
      {rgba, 4, 1, {0, 1, 2, 3, 10, 11, 12, 13, 20, 21, 22, 23, 30, 31, 32, 33}},
      {rgba, 3, 1, {2, 1, 0, 12, 11, 10, 22, 21, 20, 32, 31, 30}},
      {bgra, 3, 1, {0, 1, 2, 10, 11, 12, 20, 21, 22, 30, 31, 32}},
      {bgra, 4, 0, {}},
      {bgr, 0, 0, {}},
      {bgr, -1, 0, {}},
  };
  for (const auto& [images, channels, tensor_type, first] : cases) {
    Engine engine;
    engine.input_tensor_type = tensor_type;
    engine.configs = {{.net_name = "", .crop_size = 2, .final_size = 2, .channel = channels, .final_width = 2}};
    std::vector<Engine::patch2d> patches;
    ASSERT_EQ(engine.CropPatches(&images, patches), first.empty() ? CV_E_INVALID_ARGUMENT : CV_OK) << channels;
    if (first.empty()) continue;
    std::vector<float> expected = first, bytes;
    for (float value : first) expected.push_back(value + 100);
    for (float value : patches[0].data) bytes.push_back(ByteOf(value));
    EXPECT_THAT(bytes, Pointwise(FloatNear(1e-3f), expected)) << channels << " " << tensor_type;
  }
}

TEST(FeatureEngine, PutsTheOutputsOfItsNetworksSideBySide) {
  const std::string wide =
      NetEntry(R"(,"net_name":"wide","crop_width":100,"final_width":16,"extra_normalize_offset":2)");
  AttributePackage package;
  package.meta.mutable_version()->set_major_number(105);
  package.meta.mutable_version()->set_minor_number(2);
  package.Add("param", {EngineParam(R"(,"extra_normalize_offset":1,"final_width":99)"), "{\"net\":[" + wide + "]}"});
  package.Played("net", {.length = 3, .answer = {3, 4, 5, /* second image */ 0, 0, -2}});
  package.Played("wide", {.input = {1, 3, 8, 16}, .length = 1, .answer = {7, 8}});
  const FeatureExtractorPtr extractor = Create(package);
  int length = 0;
  uint32_t version = 0;
  EXPECT_EQ(cv_common_feature_extractor_get_feature_length(extractor.get(), &length), CV_OK);
  EXPECT_EQ(cv_common_feature_extractor_get_version(extractor.get(), &version), CV_OK);
  EXPECT_EQ(length, 4);
  EXPECT_EQ(version, 1050002u);
  cv_common_feature_extractor_release_net(extractor.get());
  EXPECT_EQ(scripts["wide"].releases, 1);

  TestImage images = Ramps(178, 2 * 218);
  images.height = 218;
  images.count = 2;
  cv_feature_header_t** records = nullptr;
  ASSERT_EQ(cv_common_feature_extractor_extract(extractor.get(), &images, 0, &records), CV_OK);
  EXPECT_THAT(scripts["wide"].seen_shape, ElementsAre(2, 3, 8, 16));
  EXPECT_THAT(Values(records[0]), Pointwise(FloatNear(1e-6f), {0.6f, 0.8f, 1.f, 7.f}));
  EXPECT_THAT(Values(records[1]), ElementsAre(0, 0, -1, 8));
  EXPECT_EQ(records[1]->version, 1050002u - (1 << 20));
  cv_common_release_array_list(records, 2);
}

TEST(FeatureEngine, RefusesPackagesThatItCannotUse) {
  std::string many = "{\"net\":[" + NetEntry();
  for (int i = 0; i < 200; ++i) many += "," + NetEntry();
  for (const std::string& param : {std::string("{\"net\":[]}"), std::string("// no\n") + EngineParam(), many + "]}",
                                   EngineParam(R"(,"channel":"3")"), EngineParam(R"(,"net_name":"other")")})
    EXPECT_FALSE(Create(AttributePackage().Add("param", {param}).Played("net", {}), CV_E_MODEL_FAILED));
  EXPECT_FALSE(Create(OneNet({}).Add("pca", {"\xff"}, kv_model::PCA), CV_E_MODEL_FAILED));
}

TEST(FeatureExtractor, HandsOutOnlyWhatTheNetworksAnswered) {
  const struct {
    AttributePackage (*package)();
    int permute;
    std::vector<float> values;  // none: -4
  } cases[] = {
      {[] {
         return OneNet({3, 4});
       },
       0,
       {3, 4}},
      {[] {
         return OneNet({0, 4});
       },
       5,
       {329, 404}},
      {[] {
         return OneNet({3, 4}).Add("pca", {Projection()}, kv_model::PCA);
       },
       0,
       {8, 6, 0}},
      {[] {
         return OneNet({3, 4}).Add("pca", {Projection(3)}, kv_model::PCA);
       },
       0,
       {}},
      {[] {
         return OneNet({0, 0});
       },
       1,
       {}},
      {[] { return OneNet({}); }, 0, {}},
      {[] { return OneNet({3}); }, 0, {}},
      {[] {
         return OneNet({3, 4}, R"(,"final_size":9)");
       },
       0,
       {}},
      {[] {
         return OneNet({3, 4}, R"(,"final_size":1e9)");
       },
       0,
       {}},
      {[] {
         return OneNet({3, 4}, R"(,"crop_center_y_offset":109)");
       },
       0,
       {}},
  };
  const TestImage image = Ramps();
  for (const auto& row : cases) {
    const FeatureExtractorPtr extractor = Create(row.package());
    cv_feature_header_t* record = nullptr;
    const int code = cv_common_feature_extractor_extract_single(extractor.get(), &image, row.permute, &record);
    const FeaturePtr owner(record);
    ASSERT_EQ(code, row.values.empty() ? CV_E_OPERATION_FAILED : CV_OK) << &row - cases;
    ASSERT_EQ(record != nullptr, code == CV_OK);
    if (!record) continue;
    EXPECT_THAT(Values(record), ElementsAreArray(row.values));
    EXPECT_EQ(IsPermuted(*record), row.permute != 0);
    int length = 0;
    cv_common_feature_extractor_get_feature_length(extractor.get(), &length);
    EXPECT_EQ(length, std::ssize(row.values));
  }
}

TEST(FeatureExtractor, CutsFacesByTheirLandmarks) {
  const FeatureExtractorPtr extractor = Create(OneNet({3, 4}));
  TestImage frame = Ramps();
  const UprightFace face, moved(106, 30, 0), small(21);
  const cv_face_landmarks_t faces[] = {face.record.landmarks, moved.record.landmarks, small.record.landmarks};
  for (const auto& [count, code] : {std::pair{2, CV_OK}, {3, CV_E_INVALID_ARGUMENT}}) {
    cv_feature_header_t** records = nullptr;
    EXPECT_EQ(cv_common_feature_extractor_extract_by_landmarks(extractor.get(), &frame, faces, count, 0, &records),
              code);
    EXPECT_THAT(Values(records[1]), ElementsAre(3, 4));
    EXPECT_NEAR(ByteOf(scripts["net"].Seen(0, 4, 0)), 30 + 17 + 8.5, 2);  // the middle of the first of eight columns
    EXPECT_EQ(records[count - 1] == nullptr, code != CV_OK);
    cv_common_release_array_list(records, count);
  }
  cv_feature_header_t** records = nullptr;
  EXPECT_EQ(cv_common_feature_extractor_extract_by_landmarks(extractor.get(), &frame, faces, 0, 0, &records),
            CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_feature_extractor_extract(nullptr, &frame, 0, &records), CV_E_INVALID_HANDLE);
  frame.count = -1;
  EXPECT_EQ(cv_common_feature_extractor_extract(extractor.get(), &frame, 0, &records), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(records, nullptr);
}

TEST(FeatureExtractor, IsCopiedOnlyWhileItsPackageIsOpen) {
  AttributePackage package;
  package.Add("param", {EngineParam()}).Compiled("net", "input data 1 3 8 8\npool v data mean global\noutput v\n");
  const auto loader = package.Open();
  Engine *open = nullptr, *closed = nullptr, *copy = nullptr;
  ASSERT_EQ(cv_common_feature_extractor_create_from_model(loader.get(), &open), CV_OK);
  ASSERT_EQ(cv_common_feature_extractor_create_from_file(PackageOnDisk(package.Tar(), "net").path.c_str(), &closed),
            CV_OK);
  EXPECT_EQ(cv_common_feature_extractor_create_from_handle(closed, &copy), CV_E_OPERATION_FAILED);
  ASSERT_EQ(cv_common_feature_extractor_create_from_handle(open, &copy), CV_OK);
  cv_common_feature_extractor_destroy(open);

  const TestImage image = Ramps();
  for (Engine* engine : {closed, copy}) {
    cv_common_feature_extractor_release_net(engine);
    cv_feature_header_t* record = nullptr;
    ASSERT_EQ(cv_common_feature_extractor_extract_single(engine, &image, 0, &record), CV_OK);
    EXPECT_NEAR(ByteOf(Values(record)[0]), 88.5, 1);  // the middle of the window
    EXPECT_NEAR(ByteOf(Values(record)[1]), 123.5, 1);
    cv_common_feature_release(record);
    cv_common_feature_extractor_destroy(engine);
  }
}
