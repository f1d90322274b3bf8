// The three attribute families on small packages.
#include <gmock/gmock.h>

#include <cmath>
#include <thread>

#include "api/attribute_history.h"
#include "api/attributes.h"
#include "base/allocations.h"
#include "base/android_log.h"
#include "face/attribute/attribute_package.h"

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// Holds back the lines that every classification writes to standard error.
class Attributes : public testing::Test {
 protected:
  Attributes() { testing::internal::CaptureStderr(); }
  ~Attributes() override {
    const std::string errors = testing::internal::GetCapturedStderr();
    if (HasFailure()) std::fputs(errors.substr(0, 2000).c_str(), stderr);
  }

  const TestImage frame = Ramps();
  const UprightFace upright;
};

// The age is the mean blue of the window, which is where its middle lies in Ramps. A face is that of a woman, unless it
// lies low: 20 pixels below the usual place the male score is 0.7.
constexpr char kNetwork[] = R"(input data 1 3 8 8
pool mean data mean k=8 s=8
conv age_classifier mean k=1 out=1 w=blue b=const:127.5
conv none mean k=1 out=1 w=const:0 b=const:0
conv gender_probability mean k=1 out=2 w=green b=above_130 act=relu
kernel VRK3.fp32.concat values none,age_classifier,gender_probability words: 1
output values age_classifier gender_probability
)";

// `changes` go into the settings of the window.
AttributePackage SmallPackage(const Family& family, const std::string& changes = "", int last_value = 3) {
  constexpr float kByte = 255 / 3.2f;  // bytes from 0 to 255 are inputs from -1.6 to 1.6
  const vrk::WeightMap weights = {{"blue", {kByte, 0, 0}},
                                  {"green", {0, -0.05f * kByte, 0, 0, 0.05f * kByte, 0}},
                                  {"above_130", {1 - 0.05f * (127.5f - 130), 0.05f * (127.5f - 130)}}};
  AttributePackage package;
  if (&family == &kMatrix) return package.Add("param", {MatrixParam(changes)}).Compiled("attribute", kNetwork, weights);
  if (&family == &kClassification) {
    package.Add("attribute_param", {CategoriesText({{"Age", 0, 1}, {"Gender", 2, last_value, {"Female", "Male"}}})});
    return package.Add("parameters", {FaceParameters(changes)}).Compiled("model", kNetwork, weights);
  }
  package.Add("attribute_param", {CategoriesText({{"age", 1, 1}, {"gender", 3, last_value}})});
  return package.Add("param", {EngineParam(changes)}).Compiled("net", kNetwork, weights);
}

struct Handle : AttributeHandle {
  Handle(const Family& family, const AttributePackage& package, uint32_t flags = 0, const char* file = "package")
      : AttributeHandle(family, PackageOnDisk(package.Tar(), file).path, flags) {}
  explicit Handle(const Family& family, uint32_t flags = 0) : Handle(family, SmallPackage(family), flags) {}
};

MATCHER_P(Fails, code, "") {
  *result_listener << "code " << arg.code << ", age " << arg.age;
  return arg.code == code && arg.gender == kUnwritten && arg.age == kUnwritten;
}

MATCHER_P(IsAWomanOf, age, "") {
  *result_listener << "code " << arg.code << ", gender " << arg.gender << ", age " << arg.age;
  return arg.code == CV_OK && arg.gender == 0 && std::abs(arg.age - age) <= 1.5;
}

// A classification whose network answers with the male score that the test gives.
struct GenderPlay {
  explicit GenderPlay(uint32_t flags = 0)
      : handle(kClassification,
               AttributePackage()
                   .Add("parameters", {FaceParameters()})
                   .Add("attribute_param", {CategoriesText({{"Gender", 0, 1, {"Female", "Male"}}})})
                   .Played("model", {.length = 2}),
               flags) {}

  Handle handle;
};

}  // namespace

// ---- All families ----

TEST_F(Attributes, ComeFromTheNetworkOfThePackage) {
  TestImage nv21(CV_PIX_FMT_NV21, 178, 218, Bytes(178 * 218 * 3 / 2, 128), 178);
  const UprightFace moved(106, 10), small(21, 10);
  for (const Family* family : kFamilies) {
    SCOPED_TRACE(family->name);
    const Handle handle(*family), enlarging(*family, CV_FACE_DETECT_RESIZE_320);
    ASSERT_EQ(handle.result, CV_OK);
    EXPECT_THAT(handle.Ask(frame, upright.record), IsAWomanOf(88.5));
    EXPECT_THAT(handle.Ask(frame, moved.record), IsAWomanOf(98.5));
    EXPECT_THAT(enlarging.Ask(frame, moved.record), IsAWomanOf(98.5));
    EXPECT_THAT(enlarging.Ask(nv21, upright.record), IsAWomanOf(129));
    if (family == &kClassification)
      EXPECT_THAT(handle.Ask(frame, small.record), Fails(CV_E_INVALID_ARGUMENT));
    else
      EXPECT_THAT(handle.Ask(frame, small.record), IsAWomanOf(98.5));
  }
}

// Blue rises so steeply across the narrow windows that a tenth of a pixel shows.
TEST_F(Attributes, SeeTheSamePlaceInAResizedFrame) {
  constexpr int kLarger = 4, kWidth = 178 * kLarger, kHeight = 218 * kLarger;
  TestImage large(CV_PIX_FMT_BGR888, kWidth, kHeight, Bytes(3 * kWidth * kHeight), 3 * kWidth);
  for (int i = 0; i < kWidth * kHeight; ++i)
    large.bytes[3 * i] = static_cast<uint8_t>(std::clamp(128 + 3 * (i % kWidth - kWidth / 2), 0, 255));
  UprightFace face;
  for (cv_point3_t& point : face.points)
    point = {(point.x + 0.5f) * kLarger - 0.5f, (point.y + 0.5f) * kLarger - 0.5f, 0};
  for (const auto& [family, window] :
       {std::pair{&kAttributeDetector, R"(,"crop_size":16)"}, {&kClassification, R"(,"crop_size":[16,16])"}}) {
    const AttributePackage package = SmallPackage(*family, window);
    const Answer whole = Handle(*family, package).Ask(large, face.record);
    const Answer resized = Handle(*family, package, CV_FACE_DETECT_RESIZE_320).Ask(large, face.record);
    EXPECT_NEAR(whole.age, 128, 30) << family->name;
    EXPECT_NEAR(resized.age, whole.age, 1) << family->name;
  }
}

TEST_F(Attributes, SeeABorderWhereTheFrameEnds) {
  for (const Family* family : kFamilies)
    for (float shift : {-1000.f, 1e6f}) {
      const Answer answer = Handle(*family).Ask(frame, UprightFace(106, shift, shift).record);
      EXPECT_EQ(answer.code, CV_OK) << family->name;
      EXPECT_NEAR(answer.age, family == &kAttributeDetector ? 0 : 128, 1) << family->name;
    }
}

TEST_F(Attributes, AreRefusedForBadArguments) {
  const Handle other(kAttributeDetector), classification(kClassification);
  for (const Family* family : kFamilies) {
    SCOPED_TRACE(family->name);
    const Handle handle(*family);
    const cv_handle_t wrong = family == &kAttributeDetector ? classification.handle : other.handle;
    EXPECT_THAT(family->ask(nullptr, frame, &upright.record), Fails(CV_E_INVALID_HANDLE));
    EXPECT_THAT(family->ask(wrong, frame, &upright.record), Fails(CV_E_INVALID_HANDLE));
    family->destroy(wrong);  // it is still there for the next family
    EXPECT_THAT(family->ask(handle.handle, frame, nullptr), Fails(CV_E_INVALID_ARGUMENT));

    const std::pair<void (*)(cv_image_t&), int> images[] = {
        {[](cv_image_t& image) { image.data = nullptr; }, CV_E_INVALID_ARGUMENT},
        {[](cv_image_t& image) { image.width = 0; }, CV_E_INVALID_ARGUMENT},
        {[](cv_image_t& image) { image.height = -218; }, CV_E_INVALID_ARGUMENT},
        {[](cv_image_t& image) { --image.stride; }, CV_E_INVALID_ARGUMENT},
        {[](cv_image_t& image) { image.pixel_format = 99; }, CV_E_INVALID_PIXEL_FORMAT},
        {[](cv_image_t& image) { image.pixel_format = CV_PIX_FMT_GRAY16; }, CV_E_INVALID_PIXEL_FORMAT},
        {[](cv_image_t& image) { image.pixel_format = CV_PIX_FMT_NV21, --image.width; }, CV_E_MODEL_FAILED},
    };
    for (const auto& row : images) {
      cv_image_t image = frame;
      row.first(image);
      EXPECT_THAT(handle.Ask(image, upright.record), Fails(row.second)) << &row - images;
    }
    cv_image_t packed = frame;
    packed.stride = 0;
    EXPECT_EQ(handle.Ask(packed, upright.record).code, family == &kMatrix ? CV_OK : CV_E_INVALID_ARGUMENT);

    void (*const faces[])(cv_face_landmarks_t&) = {
        [](cv_face_landmarks_t& landmarks) { landmarks.points = nullptr; },
        [](cv_face_landmarks_t& landmarks) { landmarks.count = 68; },
        [](cv_face_landmarks_t& landmarks) { landmarks.count = -106; },
        [](cv_face_landmarks_t& landmarks) { landmarks.count = 50'000'000; },
        [](cv_face_landmarks_t& landmarks) { landmarks.points[104].x = NAN; },
        [](cv_face_landmarks_t& landmarks) { landmarks.points[3].y = INFINITY; },
        [](cv_face_landmarks_t& landmarks) { std::fill_n(landmarks.points, 106, cv_point3_t{}); },
    };
    for (const auto& spoil : faces) {
      UprightFace spoilt;
      spoil(spoilt.record.landmarks);
      EXPECT_THAT(handle.Ask(frame, spoilt.record), Fails(CV_E_INVALID_ARGUMENT)) << &spoil - faces;
    }
    EXPECT_THAT(handle.Ask(frame, upright.record), IsAWomanOf(88.5));
  }
}

TEST_F(Attributes, NeedAPackageThatServes) {
  int marker = 0;
  for (const Family* family : kFamilies) {
    SCOPED_TRACE(family->name);
    cv_handle_t handle = &marker;
    EXPECT_EQ(family->create(nullptr, "path", 0), CV_E_INVALID_ARGUMENT);
    EXPECT_EQ(family->create(&handle, nullptr, 0),
              family == &kClassification ? CV_E_INVALID_HANDLE : CV_E_INVALID_ARGUMENT);
    EXPECT_EQ(handle, family == &kMatrix ? &marker : nullptr);

    std::vector<protector::Bytes> packages = {ToBytes("a text"), SmallPackage(*family, ",,").Tar()};
    for (int entry = 0; entry < SmallPackage(*family).meta.model_file_size(); ++entry) {
      AttributePackage package = SmallPackage(*family);
      package.meta.mutable_model_file(entry)->set_name("another");
      packages.push_back(package.Tar());
    }
    for (const protector::Bytes& bytes : packages) {
      handle = &marker;
      EXPECT_EQ(family->create(&handle, PackageOnDisk(bytes).path.c_str(), 0), CV_E_MODEL_FAILED);
      EXPECT_EQ(handle, nullptr);
    }
  }
  for (const char* categories : {R"(,"categories":{})", R"(,"categories":["age"])"})
    EXPECT_EQ(Handle(kMatrix, SmallPackage(kMatrix, categories)).result, CV_E_MODEL_FAILED);
}

TEST_F(Attributes, AreNotMadeUpWhenThePackageLies) {
  const struct {
    const Family& family;
    const char* changes;
    int code;
    int last_value = 3;
  } cases[] = {
      {kAttributeDetector, "", CV_E_MODEL_FAILED, 4},
      {kAttributeDetector, R"(,"channel":1)", CV_E_OPERATION_FAILED},
      {kAttributeDetector, R"(,"crop_size":-1)", CV_E_OPERATION_FAILED},
      {kClassification, "", CV_E_OPERATION_FAILED, 4},
      {kClassification, R"(,"channel":1,"is_int8":true)", CV_E_OPERATION_FAILED},
      {kClassification, R"(,"crop_size":[500,500])", CV_E_INVALID_ARGUMENT},
      {kClassification, R"(,"Resize":[16,16])", CV_E_OPERATION_FAILED},  // four answers
      {kMatrix, R"(,"final_width":null)", CV_E_INVALID_ARGUMENT},
      {kMatrix, R"(,"crop_width":1)", CV_E_INVALID_ARGUMENT},
      {kMatrix, R"(,"crop_height":1e10,"crop_center_y_offset":-1e10)", CV_E_INVALID_ARGUMENT},
  };
  for (const auto& [family, changes, code, last_value] : cases) {
    const Handle handle(family, SmallPackage(family, changes, last_value));
    ASSERT_EQ(handle.result, CV_OK);
    EXPECT_THAT(handle.Ask(frame, upright.record), Fails(code)) << family.name << changes;
  }
  // A run that fails, with the outputs of an earlier one still there.
  const Script failing = {.named = {{"age_classifier", Blob({1, 1, 1, 1})}}};
  const Handle handle(kMatrix, AttributePackage().Add("param", {MatrixParam()}).Played("attribute", failing));
  EXPECT_THAT(handle.Ask(frame, upright.record), Fails(CV_E_OPERATION_FAILED));
  const GenderPlay classification;
  EXPECT_THAT(classification.handle.Ask(frame, upright.record), Fails(CV_E_OPERATION_FAILED));
}

TEST_F(Attributes, GiveACodeWhenMemoryRunsOut) {
  const TestImage gray(CV_PIX_FMT_GRAY8, 16, 16, Bytes(256, 50), 16);
  UprightFace face;
  for (cv_point3_t& point : face.points) point = {point.x / 14, point.y / 14, 0};
  face.record.landmarks.point_score = 10;
  for (const Family* family : kFamilies) {
    SCOPED_TRACE(family->name);
    const PackageOnDisk file(SmallPackage(*family).Tar());
    const Answer expected = AttributeHandle(*family, file.path).Ask(gray, face.record);
    ASSERT_EQ(expected.code, CV_OK);
    // A single failure shows what a later one would hide: that it was swallowed.
    for (const auto& [create, once] : {std::pair{true, false}, {false, false}, {false, true}}) {
      allocations.fails_once = once;
      int failures = 0;
      bool enough = false;
      for (long allowed = 0; !enough; allowed += create ? 1 + allowed / 32 : 1) {
        const long before = allocations.living;
        {
          if (create) allocations.left = allowed;
          const AttributeHandle handle(*family, file.path);
          if (!create) allocations.left = allowed;
          const Answer answer = create ? Answer{handle.result} : handle.Ask(gray, face.record);
          enough = allocations.left > 0;
          allocations.left = -1;
          failures += answer.code != CV_OK;
          EXPECT_THAT(answer.code, testing::AnyOf(CV_OK, CV_E_OUT_OF_MEMORY));
          EXPECT_EQ(handle.handle != nullptr, handle.result == CV_OK);
          if (!create && answer.code) {
            EXPECT_EQ(handle.Ask(gray, face.record).age, expected.age) << allowed;
          }
          if (!create && !answer.code) {
            EXPECT_THAT(answer, testing::FieldsAre(CV_OK, expected.gender, expected.age)) << allowed;
          }
        }
        EXPECT_EQ(allocations.living, before) << create << " " << allowed;
      }
      EXPECT_GT(failures, 10);
    }
  }
}

TEST_F(Attributes, WorkOnSeveralThreads) {
  std::vector<std::unique_ptr<PackageOnDisk>> files;
  std::vector<std::thread> threads;
  for (const Family* family : kFamilies) {
    files.push_back(std::make_unique<PackageOnDisk>(SmallPackage(*family).Tar(), family->name));
    for (const float shift : {0.f, 10.f})
      threads.emplace_back([this, family, shift, path = files.back()->path] {
        UprightFace face(106, shift);
        face.record.landmarks.point_score = 10;
        const AttributeHandle handle(*family, path);
        for (int i = 0; i < 3; ++i) EXPECT_THAT(handle.Ask(frame, face.record), IsAWomanOf(88.5 + shift));
      });
  }
  for (std::thread& thread : threads) thread.join();
}

// ---- The attribute detector ----

TEST_F(Attributes, FillTheEntriesOfTheirCategories) {
  const auto detect = [&](const std::vector<Category>& categories, const std::vector<float>& values) {
    AttributePackage package;
    package.Add("param", {EngineParam()}).Add("attribute_param", {CategoriesText(categories)});
    package.Played("net", {.length = static_cast<int>(values.size()), .answer = values});
    Entries entries;
    EXPECT_EQ(entries.Detect(Handle(kAttributeDetector, package).handle, frame, &upright.record), CV_OK);
    return entries;
  };
  const struct {
    const char* category;
    std::vector<float> values;
    std::map<int, int> entries;
  } cases[] = {
      {"age", {30.55f}, {{0, 30}}},
      {"age", {30.56f}, {{0, 31}}},
      {"age", {1e20f}, {{0, INT32_MAX}}},
      {"Age", {30}, {}},
      {"gender", {0.9955f, 0.1f}, {{1, 99}}},
      {"gender", {NAN}, {{1, 0}}},
      {"attractive", {-1}, {{2, 0}}},
      {"glasses", {0.9f, 0, 0.076f}, {{3, 9}, {4, 8}}},
      {"glasses", {0.9f, 0.1f}, {{3, 9}}},
      {"smile", {0.5}, {{5, 50}}},
      {"mask", {0.75, 0.25}, {{6, 25}}},
      {"mask", {0.75}, {}},
      {"eye", {0.75, 0.25}, {{8, 25}}},
      {"mouth", {0.75, 0.25}, {{9, 25}}},
      {"beard", {0.75, 0.25}, {{10, 25}}},
      {"luma", {99.9f}, {{11, 99}}},
      {"skin", {-0.2f}, {{12, 0}}},
      {"skin", {2.49f}, {{12, 49}}},
      {"skin", {5.5}, {{12, 100}}},
      {"quality", {0.5}, {{13, 50}}},
      {"cover", {0.5}, {{14, 50}}},
      {"expression", {0.5}, {{15, 50}}},
      {"quality_pic", {0.5}, {{16, 50}}},
      {"u", {7.9f}, {{17, 7}}},
      {"v", {7.9f}, {{18, 7}}},
      {"race", {0.109f, 0.25}, {{20, 10}, {21, 25}}},
  };
  for (const auto& [category, values, entries] : cases) {
    std::vector<int> expected(32, -1);
    for (const auto& [index, value] : entries) expected[index] = value;
    const Entries got = detect({{category, 0, static_cast<int>(values.size()) - 1}}, values);
    EXPECT_THAT(got.features, ElementsAreArray(expected)) << category;
    EXPECT_THAT(got.emotions, Each(-1));
  }
  const Entries crowded = detect({{"emotion", 0, 39}, {"race", 0, 39}}, std::vector(40, 0.109f));
  EXPECT_THAT(crowded.emotions, Each(11));
  EXPECT_EQ(std::ranges::count(crowded.features, 10), 12);
}

// ---- The classification ----

TEST_F(Attributes, AreDecodedByTheNameOfTheirCategory) {
  const auto classify = [&](const std::vector<Category>& categories) {
    AttributePackage package;
    package.Add("parameters", {FaceParameters()}).Add("attribute_param", {CategoriesText(categories)});
    package.Played("model", {.answer = {0.8f, 0.2f, 0.1f, 0.2f, 0.3f, 0.4f, 9, -1}});
    cv_face_attribute_classify_t record = {5, 5, 5, 1, 1, 1, 1, 0xAB};
    EXPECT_EQ(Classify(Handle(kClassification, package).handle, frame, &upright.record, 1, &record), CV_OK);
    EXPECT_EQ(record.unused, 0xABu);
    return std::vector<float>{float(record.gender), record.gender_score, record.age,         float(record.yellow),
                              float(record.black),  float(record.white), float(record.brown)};
  };
  EXPECT_THAT(classify({{"Gender", 0, 1, {"Female", "Male"}}, {"Age", 2, 4}, {"Race", 2, 5}}),
              ElementsAre(0, 0.4f, testing::FloatEq(0.8f), 5, 10, 15, 20));
  EXPECT_THAT(classify({{"Gender", 0, 1, {"female", "male"}}, {"Race", 4, 7}}),
              ElementsAre(1, 0.51f, 5, 15, 20, 50, 0));
  EXPECT_THAT(classify({{"Gender", 0, 1, {"Female"}}, {"age", 2, 4}, {"Race", 2, 4}}),
              ElementsAre(5, 5, 5, 0, 0, 0, 0));
}

TEST_F(Attributes, GenderIsSteadiedById) {
  struct Step {
    int id;
    float male;
    int gender;
    float score;
    float point_score = 9.5, shift = 0;
    bool reset = false;
  };
  const std::vector<Step> plays[] = {
      {{7, 0.9f, 1, 0.9f}, {7, 0.9f, 1, 0.9f}, {7, 0.1f, 1, 0.63333f}},
      {{-1, 0.9f, 1, 0.9f}, {-1, 0.9f, 1, 0.9f}, {-1, 0.1f, 0, 0.2f}},
      {{1, 0.9f, 1, 0.9f}, {0, 0.1f, 0, 0.2f}, {1, 0.3f, 1, 0.6f}, {0, 0.3f, 0, 0.4f}},
      // A frame in which "Male" wins is male against its history, with the least score of a male.
      {{7, 0.01f, 0, 0.02f}, {7, 0.01f, 0, 0.02f}, {7, 0.6f, 1, 0.51f}},
      // Landmarks that are not trusted neither use the history nor add to it.
      {{7, 0.9f, 1, 0.9f}, {7, 0.1f, 0, 0.2f, 9}, {7, 0.7f, 1, 0.8f}},
      {{7, 0.3f, 1, 0.6f, 1}, {7, 0.26f, 1, 0.52f, 1}},
      // At the border: the first frame counts as 0.51, later ones do not count.
      {{7, 0.1f, 1, 1, 9.5, -82}, {7, 0.9f, 1, 1, 9.5, -82}, {7, 0.01f, 1, 0.52f}},
      {{7, 0.1f, 0, 0.2f, 9.5, -81}, {7, 0.45f, 0, 0.2f, 9.5, 80}},
      // The first face after a reset is decided alone, and leaves no trace.
      {{7, 0.9f, 1, 0.9f}, {7, 0.2f, 0, 0.4f, 9.5, -82, true}, {7, 0.1f, 0, 0.2f}},
  };
  for (const auto& play : plays) {
    const GenderPlay classification(CV_FACE_DETECT_RESIZE_320);  // which changes nothing
    for (const Step& step : play) {
      if (step.reset) cv_face_attribute_classify_reset(classification.handle.handle);
      UprightFace face(106, step.shift);
      face.record.id = step.id;
      face.record.landmarks.point_score = step.point_score;
      scripts["model"].answer = {1 - step.male, step.male};
      cv_face_attribute_classify_t record{};
      ASSERT_EQ(Classify(classification.handle.handle, frame, &face.record, 1, &record), CV_OK);
      EXPECT_EQ(record.gender, step.gender) << &play - plays << " " << &step - play.data();
      EXPECT_NEAR(record.gender_score, step.score, 1e-5) << &play - plays << " " << &step - play.data();
    }
  }
}

TEST_F(Attributes, ClassificationEndsAtTheFirstFaceThatFails) {
  const Handle handle(kClassification);
  const UprightFace small(21);
  cv_face_result_t faces[] = {upright.record, small.record, upright.record};
  cv_face_attribute_classify_t records[3] = {};
  EXPECT_EQ(Classify(handle.handle, frame, faces, 3, records), CV_E_INVALID_ARGUMENT);
  EXPECT_NEAR(records[0].age, 88.5, 1);
  EXPECT_EQ(records[2].age, 0);
  EXPECT_EQ(Classify(handle.handle, frame, faces, 1, nullptr), CV_E_INVALID_ARGUMENT);
  faces[1].landmarks.count = 50'000'000;
  EXPECT_EQ(Classify(handle.handle, frame, faces, 3, records), CV_E_INVALID_ARGUMENT);

  const auto* released = reinterpret_cast<const cv_face_result_t*>(uintptr_t{64});
  cv_image_t rgb = frame;
  rgb.pixel_format = CV_PIX_FMT_RGB888;
  EXPECT_EQ(Classify(handle.handle, rgb, released, 0, records), CV_OK);
  EXPECT_EQ(Classify(handle.handle, frame, released, 0, records), CV_E_INVALID_ARGUMENT);
}

TEST_F(Attributes, HistoriesStayBounded) {
  const GenderPlay classification;
  scripts["model"].answer = {0.5, 0.5};
  UprightFace face;
  const UprightFace small(21);
  face.record.landmarks.point_score = 10;
  cv_face_attribute_classify_t records[2];
  const auto living_after = [&](int frames) {
    for (int i = 0; i < frames; ++i, ++face.record.id) {
      const cv_face_result_t faces[] = {face.record, small.record};  // the call fails at the second
      EXPECT_EQ(Classify(classification.handle.handle, frame, faces, 2, records), CV_E_INVALID_ARGUMENT);
    }
    return allocations.living.load();
  };
  const long settled = living_after(25);
  EXPECT_EQ(living_after(25), settled);
}

TEST(AttributeHistory, KeepsTheLastScoresOfALimitedNumberOfIds) {
  ScoreHistory history;
  for (int i = 1; i <= 30; ++i) insert_id(history, 5000, static_cast<float>(i));
  for (int id = 0; id < 1100; ++id) insert_id(history, id, 1);
  EXPECT_EQ(queue_id(history, 5000), 20);
  EXPECT_EQ(get_gender_cache_score(history, 5000), 20.5);
  EXPECT_EQ(history.size(), 1024u);
  EXPECT_EQ(queue_id(history, 76), 0);
  EXPECT_EQ(queue_id(history, 77), 1);

  cv_face_result_t faces[2]{};
  faces[0].id = 5000;
  faces[1].id = 77;
  clear_ids(history, faces, 0);
  clear_ids(history, faces, 2);
  EXPECT_EQ(queue_id(history, 77), 1) << "this face is in view";
  EXPECT_EQ(queue_id(history, 78), 0);
  EXPECT_EQ(queue_id(history, 79), 1);
  for (int i = 0; i < 1100; ++i) clear_ids(history, faces, 2);
  EXPECT_EQ(history.size(), 20u);
}

TEST(AttributeHistory, VotesAmongTheLastLabels) {
  LabelHistory history;
  const auto add = [&](const char* label, float score) { return add_cache(7, "Gender", label, 3, history, score); };
  EXPECT_EQ(add("Male", 0), ScoredLabel("", 0));
  EXPECT_EQ(add("Male", 0.5), ScoredLabel("Male", 0.25));
  EXPECT_EQ(add("Female", 0.5), ScoredLabel("Female", 0.5));
  EXPECT_EQ(add("Male", 0.25), ScoredLabel("Male", 0.375));  // the first has gone
  add_cache(8, "Gender", "Male", 3, history, 1);
  prune_cache({8, 9}, history);
  EXPECT_THAT(history, ElementsAre(testing::Key(8)));
}

// ---- The matrix family ----

TEST_F(Attributes, MatrixWritesAllRecordsOrNone) {
  const Handle handle(kMatrix);
  const UprightFace moved(21, 10), odd(240);
  const cv_face_result_t faces[] = {upright.record, moved.record, odd.record};
  cv_face_matrix_attribute_t records[3] = {{5, 5, {6, 7}}};
  EXPECT_EQ(DetectMatrix(handle.handle, frame, faces, 3, records), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(DetectMatrix(handle.handle, frame, faces, 0, records), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(DetectMatrix(handle.handle, frame, faces, 2, nullptr), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(records[0].age, 5);
  EXPECT_EQ(DetectMatrix(handle.handle, frame, faces, 2, records), CV_OK);
  EXPECT_NEAR(records[0].age, 88.5, 1);
  EXPECT_NEAR(records[1].age, 98.5, 1);
  EXPECT_THAT(records[0].unused, ElementsAre(6, 7));
}

TEST_F(Attributes, MatrixHandlesOfBothModesLiveSideBySide) {
  const UprightFace woman, man(106, 10, 20);
  cv_face_matrix_attribute_t answers[2], *records = answers;
  const auto expect_both = [&](int woman_at) {
    EXPECT_EQ(answers[woman_at].gender, 0);
    EXPECT_NEAR(answers[woman_at].age, 88.5, 1);
    EXPECT_EQ(answers[1 - woman_at].gender, 1);
    EXPECT_NEAR(answers[1 - woman_at].age, 98.5, 1);
  };
  const auto with_landmarks = [&](cv_handle_t handle) {
    const cv_face_landmarks_t landmarks[] = {woman.record.landmarks, man.record.landmarks};
    return cv_face_matrix_attribute_detect_with_landmarks(handle, frame.data, CV_PIX_FMT_BGR888, 178, 218, 0, landmarks,
                                                          2, &records, 0);
  };
  const Handle matrix(kMatrix);
  EXPECT_EQ(Handle(kMatrix, SmallPackage(kMatrix), 0, "FaceAttribute").result, CV_E_MODEL_FAILED);
  EXPECT_EQ(with_landmarks(nullptr), CV_E_INVALID_HANDLE);
  const Handle front(kMatrix, SmallPackage(kClassification), 0, "FaceAttribute");
  ASSERT_EQ(front.result, CV_OK);
  for (const Handle* handle : {&matrix, &front})
    for (const int woman_at : {0, 1}) {  // the second time the ids belong to others
      cv_face_result_t faces[2];
      faces[woman_at] = woman.record;
      faces[1 - woman_at] = man.record;
      for (int i : {0, 1}) {
        faces[i].id = i;
        faces[i].landmarks.point_score = 10;
      }
      EXPECT_EQ(DetectMatrix(handle->handle, frame, faces, 2, answers), CV_OK);
      expect_both(woman_at);
      cv_face_matrix_attribute_reset(handle->handle);
    }
  EXPECT_EQ(with_landmarks(matrix.handle), CV_OK);
  expect_both(0);
  EXPECT_EQ(with_landmarks(front.handle), CV_E_NOT_SUPPORTED);
  EXPECT_EQ(with_landmarks(nullptr), CV_E_NOT_SUPPORTED);
  EXPECT_EQ(DetectMatrix(front.handle, frame, &upright.record, 1, nullptr), CV_E_INVALID_ARGUMENT);

  // A face at the border is male at first, unless it is the first after a reset.
  UprightFace outside(106, -500);
  EXPECT_EQ(front.Ask(frame, outside.record).gender, 1);
  for (const Handle* handle : {&matrix, &front}) cv_face_matrix_attribute_reset(handle->handle);
  EXPECT_EQ(front.Ask(frame, outside.record).gender, 0);
}

// ---- The log ----

TEST_F(Attributes, AreLoggedOnRequest) {
  std::string lines;
  base::SetAndroidLogListener([&](int, const char*, const char* text) { lines += text; });
  UprightFace face;
  face.record.id = 7;
  face.record.landmarks.point_score = 10;
  for (const bool on : {false, true}) {
    EXPECT_EQ(lines, "");
    cv_face_open_log(on);
    for (const Family* family : kFamilies) EXPECT_EQ(Handle(*family).Ask(frame, face.record).code, CV_OK);
  }
  EXPECT_THAT(
      Handle(kAttributeDetector, SmallPackage(kAttributeDetector, R"(,"final_size":9)")).Ask(frame, face.record),
      Fails(CV_E_OPERATION_FAILED));
  cv_face_open_log(0);
  base::SetAndroidLogListener(nullptr);
  for (const char* line : {
           "[cv_face_create_attribute_detector:face_attribute(138)] FACE_SDK cv_face_create_attribute_detector load "
           "external model return 0\n",
           "] FACE_SDK feature gender results_attribute_feature[1]:0\n",
           "[releaseModel:face_attribute(86)] ",
           "Assert failed: patches2d[i].height == dim[2]\n",
           "] ID_MAP insert1 new id:7 count:1 score:0.000000\n",
           "] attribute_test_1 output id:7 gender:0:Female score:0.000000 female_thr:0.255000 result_score:0.000000 "
           "frame_count:1\n",
           "] FACE_SDK matrix attribute detect out return:0\n",
       })
    EXPECT_THAT(lines, testing::HasSubstr(line));
}
