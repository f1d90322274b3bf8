// The detectors from model packages, as the C interface uses them.
#include "face/detect/entry.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "face/detect/fake_net.h"
#include "face/detect/vostrel_class_pair.h"
#include "face/detect/vostrel_pro.h"
#include "image/cimage/test_image.h"
#include "sdk_model/packages.h"

using namespace kvsdk::detection;
using testing::ElementsAre;

namespace {

// The networks of all packages here: three boxes in a grid of 4 x 1 cells, the same score in both halves.
FakeNet::Blobs ThreeFaces(FakeNet&, const FakeNet::Blobs&) {
  return {Blob({1, 4, 1, 4}), Blob({1, 2, 1, 4}, {0.9f, 0, 0.8f, 0.7f, 0.9f, 0, 0.8f, 0.7f})};
}

protector::Bytes DetectorPackage(const std::string& parameters, const std::vector<std::string>& networks = {"rpn"},
                                 const char* name = "M_Test_Vostrel", bool refinement = true) {
  kv_model::ModelMeta meta;
  meta.set_name(name);
  AddEntry(&meta, "parameters", kv_model::CUSTOM, {"parameters.json"});
  AddEntry(&meta, "stage2_parameters", kv_model::CUSTOM, {"stage2.json"});
  if (refinement) AddEntry(&meta, "stage2_mean_std", kv_model::CUSTOM, {"mean_std"});
  for (const std::string& network : networks) AddEntry(&meta, network.c_str(), kv_model::CAFFE, {"network"});
  protector::ModelKindRegistry::Instance().Register(KV_COMPILED_GRAPH, [] { return new FakeNet(ThreeFaces); });
  return protector::WriteTar({{"meta.conf", ToBytes(meta)},
                              {"parameters.json", ToBytes(parameters)},
                              {"stage2.json", ToBytes(R"({"score_threshold":[0,0,0],"nms_threshold":0.7})")},
                              {"mean_std", protector::Bytes(64)},
                              {"network/model.vncr", {}}});
}

struct Detector {
  std::unique_ptr<protector::ModelLoader> loader;
  FaceDetector* handle = nullptr;
  int code;

  Detector(int (*create)(protector::ModelLoader*, FaceDetector**), const protector::Bytes& package)
      : loader(Open(package)), code(create(loader.get(), &handle)) {}
  Detector(int (*create)(protector::ModelLoader*, FaceDetector**), const std::string& parameters,
           const std::vector<std::string>& networks = {"rpn"})
      : Detector(create, DetectorPackage(parameters, networks)) {}
  ~Detector() { cv_common_detection_vostrel_destroy(handle); }

  float Threshold() const {
    float threshold = -1;
    get_detector_threshold(handle, &threshold);
    return threshold;
  }
};

constexpr char kRpn[] = R"("rpn":{"rpn_mod":"rpn","rpn_thres":0.5,"rpn_thres_low2":0.3,"custom_thresh_1":0.85,
    "rpn_pre_topk":9,"rpn_aft_topk":9,"rpn_nms":0.5},"image_mean":[0,0,0],"scale":[[]],"resize_type":"none",
    "stride":[16,16],"anchors":[[1,1,16,16]])";

std::string With(const std::string& more) { return std::string("{") + kRpn + more + "}"; }

TestImage Picture() { return {CV_PIX_FMT_BGR888, 64, 16, Bytes(64 * 16 * 3)}; }

template <int kMode>
int Create(protector::ModelLoader* loader, FaceDetector** handle) {
  return cv_common_detection_vostrel_create_with_mode(loader, kMode, handle);
}
constexpr auto CreatePair = Create<1>;

}  // namespace

TEST(DetectorPackages, StagesThatMustBeThere) {
  const struct {
    std::string parameters;
    std::vector<std::string> networks;
    int code;
    float threshold;
  } cases[] = {
      {With(""), {"rpn"}, CV_OK, 0.3f},
      {With(""), {"other"}, CV_E_MODEL_FAILED, -1},
      {With(R"(,"det":{"det_mod":"det","det_thres":0.4,"det_thres_low2":0.2})"), {"rpn", "det"}, CV_OK, 0.2f},
      {With(R"(,"det":{"det_mod":"det"})"), {"rpn"}, CV_E_MODEL_FAILED, -1},
      {With(R"(,"filter":{"filter_thres":0.6,"filter_thres_low2":0.1})"), {"rpn", "filter"}, CV_OK, 0.1f},
      {With(R"(,"filter":{"filter_thres":0.6})"), {"rpn"}, CV_E_MODEL_FAILED, -1},
      {With(""), {"rpn", "face_deploy_x48_bbox"}, CV_OK, 0.7f},
      {"{", {"rpn"}, CV_E_MODEL_FAILED, -1},
  };
  for (const auto& row : cases) {
    const Detector detector(cv_common_detection_vostrel_create, row.parameters, row.networks);
    EXPECT_EQ(detector.code, row.code) << row.parameters;
    EXPECT_EQ(detector.handle != nullptr, row.code == CV_OK);
    EXPECT_EQ(detector.Threshold(), row.threshold) << row.parameters;
  }
  const Detector incomplete(cv_common_detection_vostrel_create,
                            DetectorPackage(With(""), {"rpn", "face_deploy_x48_bbox"}, "M_Test_Vostrel", false));
  EXPECT_EQ(incomplete.code, CV_E_MODEL_FAILED);
  const Detector twice(cv_common_detection_vostrel_create, With(""));
  EXPECT_FALSE(twice.handle->Init(*twice.loader));
  EXPECT_EQ(twice.Threshold(), 0.3f);
}

TEST(DetectorPackages, DetectAndSettings) {
  Detector detector(Create<0>, With(""));
  TestImage picture = Picture();
  cv_detection_result_t* faces = nullptr;
  int count = 0;
  const auto detect = [&] {
    EXPECT_EQ(cv_common_detection_vostrel_detect(detector.handle, &picture, &faces, &count), CV_OK);
    cv_common_detection_release_result(faces, count);
    return count;
  };
  EXPECT_EQ(detect(), 3);
  cv_common_detection_vostrel_set_threshold(detector.handle, 2);
  EXPECT_EQ(detect(), 1);
  cv_common_detection_vostrel_set_threshold(detector.handle, 0);
  cv_common_detection_vostrel_set_resize_nearest(detector.handle, 1);
  auto& vostrel = dynamic_cast<DetectorVostrel<cv_detection_result_t>&>(*detector.handle);
  EXPECT_TRUE(vostrel.params.is_resize_nearest);
  cv_common_detection_vostrel_release_nets(detector.handle);
  EXPECT_EQ(static_cast<FakeNet&>(*vostrel.rpn_net).releases, 1);
  EXPECT_EQ(detect(), 3);

  picture.stride = 1;  // cannot be read: no faces, and the reason
  faces = reinterpret_cast<cv_detection_result_t*>(1);
  EXPECT_THROW(detect(), kvsdk::core::CV_Common_Exception);
  EXPECT_EQ(faces, nullptr);
  EXPECT_EQ(cv_common_detection_vostrel_detect(nullptr, nullptr, nullptr, nullptr), CV_E_INVALID_HANDLE);
  picture.data = nullptr;
  EXPECT_EQ(cv_common_detection_vostrel_detect(detector.handle, &picture, &faces, &count), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_detection_vostrel_create(nullptr, &detector.handle), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_common_detection_vostrel_create_with_mode(detector.loader.get(), 2, &detector.handle),
            CV_E_INVALID_ARGUMENT);
}

TEST(DetectorPackages, FromAFile) {
  FaceDetector* detector = nullptr;
  EXPECT_EQ(cv_common_detection_vostrel_create_from_file("/nowhere", &detector), CV_E_MODEL_FAILED);
  const PackageOnDisk file(DetectorPackage(With("")));
  ASSERT_EQ(cv_common_detection_vostrel_create_from_file(file.path.c_str(), &detector), CV_OK);
  float threshold = 0;
  EXPECT_EQ(get_detector_threshold(detector, &threshold), CV_OK);
  EXPECT_EQ(threshold, 0.3f);
  cv_common_detection_vostrel_destroy(detector);
}

TEST(DetectorPackages, TwoDetectors) {
  const Detector finder(cv_common_detection_vostrel_create, With("")),
      judge(cv_common_detection_vostrel_create, With(R"(,"scale":[])"));
  TestImage picture = Picture();
  cv_detection_result_t* faces = nullptr;
  int count = 0;
  EXPECT_EQ(cv_common_detection_vostrel_detect_merged(finder.handle, judge.handle, &picture, &faces, &count), CV_OK);
  EXPECT_EQ(count, 3);  // nothing judges them
  cv_common_detection_release_result(faces, count);
  EXPECT_EQ(cv_common_detection_vostrel_detect_merged(finder.handle, finder.handle, &picture, &faces, &count), CV_OK);
  EXPECT_EQ(count, 2);  // the last region drops its own face

  cv_detection_result_t* merged = nullptr;
  int merged_count = 0, handed = 0;
  EXPECT_EQ(cv_common_detection_merge(faces, 2, faces, 1, &picture, &merged, &merged_count, &handed), CV_OK);
  ASSERT_EQ(merged_count, 1);  // the first face is alone in a region
  EXPECT_EQ(merged->rect.left, faces[1].rect.left);
  cv_common_detection_release_result(merged, merged_count);
  cv_common_detection_release_result(faces, count);
  EXPECT_EQ(cv_common_detection_vostrel_detect_merged(judge.handle, finder.handle, &picture, &faces, &count), CV_OK);
  EXPECT_EQ(faces, nullptr);
  EXPECT_EQ(count, 0);
}

TEST(DetectorPackages, Family) {
  const struct {
    const char *name, *parameters;
    int code, family;
  } cases[] = {
      {"M_Vostrel", R"({"det":{},"rpn":{"rpn_output_orientation":true}})", CV_OK, 7},
      {"M_Vostrel", R"({"det":null,"rpn":{"rpn_output_orientation":true}})", CV_OK, 5},
      {"M_Vostrel", "{}", CV_OK, 1},
      {"M_Vostrel", "{", CV_E_MODEL_FAILED, 0},
      {"M_Quenlix_Vostrel", "{", CV_OK, 1},
      {"M_Dabrin", "{", CV_OK, 1},
      {"M_Mollvane", "{", CV_OK, 1},
      {"M_Other", "{}", CV_E_MODEL_FAILED, 0},
  };
  for (const auto& row : cases) {
    const Detector package(cv_common_detection_vostrel_create, DetectorPackage(row.parameters, {}, row.name));
    int family = -1;
    EXPECT_EQ(cv_common_detection_get_model_family(package.loader.get(), &family), row.code) << row.name;
    EXPECT_EQ(family, row.family) << row.name << row.parameters;
  }
}

TEST(ClassPair, TurnsTheObject) {
  const std::string orient =
      R"(,"extend_process_param":{"orient":{"classtypes":["back","car","plate"],"detect_label":)";
  Detector detector(CreatePair, With(orient + R"("car"}})"));
  const Detector of_plates(CreatePair, With(orient + R"("plate"}})"));
  ASSERT_EQ(detector.code, CV_OK);
  auto& adapter = dynamic_cast<DetectorVostrelLicenseAdapter&>(*detector.handle);
  EXPECT_EQ(adapter.pair.detect_label, 1);
  // Objects with labels 1 and 2 come from the all-in-one decoder.
  adapter.params.all_in_one = adapter.params.keep_label = true;
  adapter.params.rpn_output_name = {{"score", "box"}, {"score", "box"}};
  adapter.params.rpn_output_num = 2;
  adapter.params.stride_x = adapter.params.stride_y = {0, 0};
  using Found = std::vector<int>;  // left edge, label and orientation of the only result
  const auto detect = [&](const std::vector<std::pair<cv_rect_t, int>>& objects) -> Found {
    // One anchor for each object, the class with the highest score its own. The first object has the best score.
    const int count = static_cast<int>(objects.size());
    std::vector<std::vector<float>> anchors;
    std::vector<float> scores(3 * count);
    for (int i = 0; i < count; ++i) {
      const auto& [rect, label] = objects[i];
      anchors.push_back({float(rect.left), float(rect.top), float(rect.right), float(rect.bottom)});
      scores[label * count + i] = 0.9f - 0.1f * static_cast<float>(i);
    }
    adapter.params.anchors = {anchors, anchors};
    auto& net = static_cast<FakeNet&>(*adapter.rpn_net);
    net.named["score"] = Blob({1, 3 * count, 1, 1}, scores);
    net.named["box"] = Blob({1, 4 * count, 1, 1});
    const TestImage image(CV_PIX_FMT_BGR888, 200, 100, Bytes(200 * 100 * 3));
    cv_detection_result_t* results = nullptr;
    int found = 0;
    detector.handle->Detect(&image, &results, &found);
    const std::unique_ptr<cv_detection_result_t[]> owner(results);
    EXPECT_LE(found, 1);
    return found ? Found{results->rect.left, results->label, results->orientation} : Found{};
  };
  const std::pair car{cv_rect_t{2, 1, 102, 61}, 1}, plate{cv_rect_t{12, 6, 32, 21}, 2};
  EXPECT_EQ(detect({car, plate}), (Found{2, 2, 1}));
  EXPECT_EQ(detect({car, {{72, 6, 92, 21}, 2}}), (Found{2, 4, 3}));
  EXPECT_EQ(detect({car, {{42, 3, 62, 13}, 2}}), (Found{2, 1, 0}));
  EXPECT_EQ(detect({car, {{42, 45, 62, 55}, 2}}), (Found{2, 3, 2}));
  EXPECT_EQ(detect({car}), (Found{2, 1, 1}));
  EXPECT_EQ(detect({{car.first, 2}}), Found{});
  // The best of each class count.
  const std::pair another_car{cv_rect_t{112, 31, 192, 91}, 1}, another_plate{cv_rect_t{152, 80, 172, 90}, 2};
  EXPECT_EQ(detect({car, plate, another_car, another_plate}), (Found{2, 2, 1}));
  adapter.pair = dynamic_cast<DetectorVostrelLicenseAdapter&>(*of_plates.handle).pair;
  EXPECT_EQ(detect({car, plate, another_car, another_plate}), (Found{12, 2, 1}));
  EXPECT_EQ(detect({plate}), (Found{12, 1, 2}));
  adapter.pair.classtypes.pop_back();  // no pair: the objects stay as they are
  EXPECT_EQ(detect({plate}), (Found{12, 2, 2}));

  EXPECT_EQ(
      Detector(CreatePair, With(R"(,"extend_process_param":{"orient":{"classtypes":[],"detect_label":"car"}})")).code,
      CV_E_MODEL_FAILED);
  EXPECT_EQ(Detector(CreatePair, With("")).code, CV_OK);
}

TEST(DetectorPro, RunsOnMatrices) {
  Detector detector(cv_common_detection_vostrel_pro_create,
                    With(R"(,"det":{"det_mod":"det","det_thres":0.8},"resize_type":"fix_range","scale":[[8,32]],
                            "stride":[8,8],"anchors":[[1,1,8,8]])"),
                    {"rpn", "det"});
  ASSERT_EQ(detector.code, CV_OK);
  EXPECT_EQ(detector.Threshold(), 0.8f);
  auto& pro = dynamic_cast<DetectorVostrelProTemp&>(*detector.handle);
  pro.det_net =
      std::make_unique<FakeNet>(FakeNet::Blobs{Blob({3, 8, 1, 1}), Blob({3, 2, 1, 1}, {0, 0.8f, 0, 0.9f, 0, 0.1f})});
  pro.ReleaseNetworks();  // they go on working
  TestImage picture = Picture();
  cv_detection_result_t* faces = nullptr;
  int count = 0;
  EXPECT_EQ(cv_common_detection_vostrel_pro_detect(detector.handle, &picture, &faces, &count), CV_OK);
  const std::unique_ptr<cv_detection_result_t[]> owner(faces);
  ASSERT_EQ(count, 1);  // a score equal to the threshold is not enough
  EXPECT_EQ(faces->rect.left, 33);
  EXPECT_EQ(faces->rect.right, 47);
  EXPECT_EQ(faces->rect.bottom, 16);
  EXPECT_EQ(faces->label, 1);
  const std::vector<float>& regions = static_cast<FakeNet&>(*pro.det_net).seen;
  EXPECT_THAT(std::vector(regions.begin(), regions.begin() + 5),
              ElementsAre(0, 0.5f, 0.5f, testing::FloatEq((7 * 63 / 31.f + 1) / 2), 8));

  // Images of one size go through the same memory.
  FakeNet::Blobs seen;
  pro.rpn_net = std::make_unique<FakeNet>([&](FakeNet&, const FakeNet::Blobs& inputs) {
    seen.push_back(inputs[0]);
    return FakeNet::Blobs{Blob({1, 4, 1, 1}), Blob({1, 2, 1, 1})};
  });
  for (int call = 0; call < 2; ++call) pro.Detect(&picture, &faces, &count);
  ASSERT_EQ(seen.size(), 2u);
  EXPECT_EQ(seen[0].data, seen[1].data);
  pro.params.scale.push_back({16, 64});  // tried when the first size shows nothing
  pro.Detect(&picture, &faces, &count);
  EXPECT_EQ(seen.size(), 4u);

  pro.params.rpn_only = true;  // proposals alone are no faces here
  EXPECT_THROW(pro.Detect(&picture, &faces, &count), kvsdk::core::CV_Common_Exception);
}

// The picture is drawn half as large. What the package says of layout and scaling does not apply.
TEST(DetectorPro, EveryImageIsPrepared) {
  Detector detector(cv_common_detection_vostrel_pro_create,
                    With(R"(,"resize_type":"fix_size","scale":[[8,32]],"image_scale_factor":0.5,"all_in_one":true,
                            "is_int8":true,"input_tensor_type":1,"size_divisor":24,
                            "rpn_output_name":[["score","box"]],"stride":[16,8],"anchors":[[1,1,16,8]])"));
  ASSERT_EQ(detector.code, CV_OK);
  EXPECT_EQ(detector.Threshold(), 0.3f);
  auto& net = dynamic_cast<FakeNet&>(*dynamic_cast<DetectorVostrelProTemp&>(*detector.handle).rpn_net);
  net.named = {{"score", Blob({1, 1, 1, 2}, {0.7f, 0.9f})}, {"box", Blob({1, 4, 1, 2})}};
  const struct {
    cv_pixel_format format;
    int channels;
    uint8_t level;
  } images[] = {
      {CV_PIX_FMT_BGR888, 3, 50}, {CV_PIX_FMT_BGR888, 3, 70}, {CV_PIX_FMT_GRAY8, 1, 80}, {CV_PIX_FMT_GRAY8, 1, 90}};
  for (const auto& [format, channels, level] : images) {
    TestImage image(format, 64, 16, Bytes(64 * 16 * channels, level));
    std::vector<float> planes(3 * 8 * 32, level);
    if (channels == 3) {  // blue is brighter
      for (size_t i = 0; i < image.bytes.size(); i += 3) image.bytes[i] = level + 9;
      std::fill_n(planes.begin(), 8 * 32, level + 9);
    }
    cv_detection_result_t* faces = nullptr;
    int count = 0;
    EXPECT_EQ(cv_common_detection_vostrel_pro_detect(detector.handle, &image, &faces, &count), CV_OK);
    const std::unique_ptr<cv_detection_result_t[]> owner(faces);
    EXPECT_EQ(net.seen, planes);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(faces[0].rect.left, 33);
    EXPECT_EQ(faces[1].rect.right, 31);
    EXPECT_EQ(faces[1].rect.bottom, 16);
  }
}

TEST(DetectorPro, DumpsMatrices) {
  Bytes pixels{1, 2, 9, 3, 4, 9};
  const std::string path = testing::TempDir() + "matrix" + std::to_string(getpid());
  DumpMat(sdk_cv::IMat(sdk_cv::DEV_CPU, 1, 2, 2, sdk_cv::PIX_FMT_GRAY8, pixels.data(), {6, 3, 1, 1}), path.c_str());
  std::ifstream in(path, std::ios::binary);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(in), {}), "\x01\x02\x03\x04");
  std::filesystem::remove(path);
  DumpMat(sdk_cv::IMat(sdk_cv::DEV_CPU, 1, 2, 2, sdk_cv::PIX_FMT_GRAY8), "/nowhere/matrix");
}
