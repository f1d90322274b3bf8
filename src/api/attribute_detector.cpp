// Many attributes of one face, as whole numbers: the attribute detector.
#include <algorithm>
#include <span>
#include <string_view>
#include <vector>

#include "api/guard.h"
#include "api/steps.h"
#include "base/numeric.h"
#include "face/attribute/face_image.h"
#include "face/attribute/operations.h"
#include "face/common/frame_part.h"
#include "image/cimage/working_image.h"

namespace {

constexpr char kFile[] = "face_attribute";

struct AttributesHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kAttributes;
  explicit AttributesHandle(unsigned flags) : HandleBase(kKind), resize_img(ResizeConfigFromFlags(flags)) {}

  kvsdk::AttributeBase* attribute = nullptr;
  const unsigned resize_img;
};

constexpr PackageLines kPackageLines = {
    .load = {.before = "FACE_SDK cv_face_create_attribute_detector before load model\n",
             .after = "FACE_SDK cv_face_create_attribute_detector load external model return %d\n",
             .before_line = 136,
             .after_line = 138},
    .engine = {.before = "FACE_SDK cv_face_create_attribute_detector net_config.engine = KV_HARDCODE\n",
               .before_line = 161},
    .create = {.before = "FACE_SDK cv_face_create_attribute_detector before cv_face_attribute_trevask_create\n",
               .after = "FACE_SDK cv_face_create_attribute_detector cv_face_attribute_trevask_create return %d\n",
               .before_line = 165,
               .after_line = 167},
    .unload = "FACE_SDK cv_face_destroy_attribute_detector cv_common_unload_model\n",
    .unload_line = 86};

// ---- From scores to entries ----

constexpr double kRounding = 0.449;

int Whole(float score) { return base::Saturate<int>(score); }
int Rounded(float score) { return base::Saturate<int>(score + kRounding); }
int WholePercent(float score) { return Whole(score * 100); }
int Percent(float score) { return Rounded(score * 100); }
int PercentAgainst(float score) { return base::Saturate<int>(100 - (score * 100 + kRounding)); }
int PercentOfFive(float score) { return std::clamp(Whole(score * 20), 0, 100); }

// The lines of an entry take the name of its category, its index and its value.
constexpr char kUsualLine[] = "FACE_SDK feature %s results_attribute_feature[%d]:%d\n";
constexpr char kOtherLine[] = "FACE_SDK cv_face_attribute_detect %s results_attribute_feature[%d]: %d\n";

struct Entry {
  int index;
  const char* category;
  int (*formula)(float score);
  int label = 0;
  const char* line = kUsualLine;
};

constexpr Entry kEntries[] = {
    {.index = 0, .category = "age", .formula = Rounded},
    {.index = 1, .category = "gender", .formula = Percent},
    {.index = 2, .category = "attractive", .formula = Rounded},
    {.index = 3, .category = "glasses", .formula = PercentAgainst},
    {.index = 4, .category = "glasses", .formula = Percent, .label = 2},
    {.index = 5, .category = "smile", .formula = Percent},
    {.index = 6, .category = "mask", .formula = Percent, .label = 1},
    {.index = 8, .category = "eye", .formula = Percent, .label = 1},
    {.index = 9, .category = "mouth", .formula = Percent, .label = 1},
    {.index = 10, .category = "beard", .formula = Percent, .label = 1},
    {.index = 11, .category = "luma", .formula = Whole},
    {.index = 12, .category = "skin", .formula = PercentOfFive},
    {.index = 13, .category = "quality", .formula = Percent},
    {.index = 14, .category = "cover", .formula = Percent},
    {.index = 15, .category = "expression", .formula = Percent, .line = kOtherLine},
    {.index = 16, .category = "quality_pic", .formula = Percent, .line = kOtherLine},
    {.index = 17, .category = "u", .formula = Whole, .line = nullptr},
    {.index = 18, .category = "v", .formula = Whole, .line = nullptr},
};
constexpr int kFirstRace = 20;

using Results = std::span<int, CV_FACE_ATTRIBUTE_ENTRIES>;

// An entry for each label, as far as there is room.
void FillAll(const cv_attribute_category_t& category, int (*formula)(float), std::span<int> entries) {
  for (int j = 0; j < category.label_count && j < std::ssize(entries); ++j)
    entries[j] = formula(category.labels[j].score);
}

void Fill(const base::ApiLog& log, const cv_attribute_category_t& category, Results features, Results emotions) {
  const std::string_view name = category.category;
  if (name == "race") FillAll(category, WholePercent, features.subspan(kFirstRace));
  if (name == "emotion") FillAll(category, Percent, emotions);
  for (const Entry& entry : kEntries) {
    if (name != entry.category || entry.label >= category.label_count) continue;
    const float score = category.labels[entry.label].score;
    if (name == "quality_pic") log(1, "FACE_SDK cv_face_attribute_detect quality_pic:%f\n", score);
    features[entry.index] = entry.formula(score);
    if (entry.line) log(1, entry.line, entry.category, entry.index, features[entry.index]);
  }
}

// Of categories with the same name the first one counts.
void FillResults(const base::ApiLog& log, std::span<const cv_attribute_category_t> categories, Results features,
                 Results emotions) {
  std::ranges::fill(features, -1);
  std::ranges::fill(emotions, -1);
  for (auto category = categories.begin(); category != categories.end(); ++category) {
    log({1, 349}, "FACE_SDK feature category:%s length:%d\n", category->category, category->label_count);
    const std::string_view name = category->category;
    if (std::none_of(categories.begin(), category, [&](const auto& earlier) { return name == earlier.category; }))
      Fill(log, *category, features, emotions);
  }
}

// ---- From the frame to the face image ----

int Resize(const base::ApiLog& log, const AttributesHandle& handle, WorkingImage& frame) {
  log({1, 303}, "inst->resize_img:%u\n", handle.resize_img);
  const ResizePlan plan = ShouldResize(handle.resize_img, frame.get().width, frame.get().height);
  if (!plan.resize) return CV_OK;
  log({1, 305}, "FACE_SDK cv_face_attribute_detector_detect should image resize\n");
  if (const int code = frame.Resize(plan)) return code;
  log({1, 313}, "FACE_SDK cv_face_attribute_detector_detect should image resize end %d,%d scale:%f\n",
      frame.get().width, frame.get().height, plan.scale);
  return CV_OK;
}

int Classify(const base::ApiLog& log, const AttributesHandle& handle, const WorkingImage& frame,
             const cv_face_landmarks_t& landmarks, cv_attribute_category_t** categories, int* count) {
  const cv_point3_t* points = landmarks.points;
  log({1, 320}, "FACE_SDK pt3d_to_2d point[10] x:%f y:%f\n", points[10].x, points[10].y);
  log({1, 321}, "FACE_SDK pt3d_to_2d point[11] x:%f y:%f\n", points[11].x, points[11].y);
  log({1, 323}, "FACE_SDK cv_common_crop_face_by_points:%p %p %d\n", static_cast<const void*>(&frame.get()),
      static_cast<const void*>(points), landmarks.count);
  std::vector<cv_point3_t> moved(points, points + landmarks.count);
  const kvsdk::FramePart part(frame.get(), 0, frame.given());
  for (cv_point3_t& point : moved) part.MoveToImage(point);
  cv_face_landmarks_t in_image = landmarks;
  in_image.points = moved.data();
  ImagePtr face;
  int code = kvsdk::CutFace(frame.get(), in_image, kvsdk::kBlackBorder, &face);
  log({1, 325}, "FACE_SDK cv_common_crop_face_by_points\n");
  if (code) return code;
  code = cv_face_attribute_detect_single(handle.attribute, face.get(), categories, count);
  log({1, 334}, "FACE_SDK cv_image_release img_face begin\n");
  face.reset();
  log({1, 337}, "FACE_SDK cv_image_release img_face end\n");
  log({1, 339}, "FACE_SDK featureCount:%d\n", *count);
  return code;
}

}  // namespace

cv_result_t cv_face_create_attribute_detector(cv_handle_t* handle, const char* model_path, int flags) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_create_attribute_detector");
        if (!handle) return CV_E_INVALID_ARGUMENT;
        const lockHelper lock(face_sdk_mutex);
        log({1, 102}, "FACE_SDK cv_face_create_attribute_detector in >>>>>>>>>>>>>>>>>>>>\n");
        *handle = nullptr;
        HandlePtr<AttributesHandle, cv_face_destroy_attribute_detector> made(new (std::nothrow)
                                                                                 AttributesHandle(flags));
        if (!made) return CV_E_OUT_OF_MEMORY;
        if (!model_path) return CV_E_INVALID_ARGUMENT;
        LoggedPackage package(log, kPackageLines);
        if (const int code = package.Open(model_path, KV_HARDCODE)) return code;
        if (const int code = package.Create(cv_face_attribute_trevask_create, &made->attribute)) return code;
        log({1, 175}, "FACE_SDK cv_face_create_attribute_detector out return %d\n", CV_OK);
        log({1, 201}, "FACE_SDK cv_face_create_attribute_detector resize config %u\n", made->resize_img);
        *handle = static_cast<HandleBase*>(made.release());
        log({1, 202}, "FACE_SDK cv_face_create_attribute_detector handle %p\n", *handle);
        return CV_OK;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_attribute_detector(cv_handle_t handle) {
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_destroy_attribute_detector");
    log({1, 212}, "FACE_SDK cv_face_destroy_attribute_detector in >>>>>>>>>>>>>>>>>>>>\n");
    DestroyHandle<AttributesHandle>(handle, [](auto& detector) { cv_face_attribute_destroy(detector.attribute); });
  });
}

cv_result_t cv_face_attribute_detector_detect(cv_handle_t handle, const void* image, cv_pixel_format pixel_format,
                                              int width, int height, int stride, const cv_face_result_t* face,
                                              int* results_attribute_feature, int* results_emotion) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_attribute_detector_detect");
    log({1, 260}, "FACE_SDK cv_face_attribute_detect in >>>>>>>>>>>>>>>>>>>>\n");
    if (!face || !face->landmarks.points) return CV_E_INVALID_ARGUMENT;
    log({1, 262},
        "FACE_SDK cv_face_attribute_detector_detect image：%d width:%d height:%d stride:%d format:%d face:%p "
        "face id:%d\n",
        LowBits(image), width, height, stride, pixel_format, static_cast<const void*>(face), face->id);
    const auto refuse = [&](int line, const char* what, cv_result_t code = CV_E_INVALID_ARGUMENT) {
      log({1, line}, "FACE_SDK cv_face_attribute_detect invalid %s\n", what);
      return code;
    };
    const auto* detector = FromHandle<AttributesHandle>(handle);
    if (!detector) return refuse(264, "handle", CV_E_INVALID_HANDLE);
    if (!image) return refuse(268, "param image");
    if (!kvsdk::CanCutFace(face->landmarks.count)) {
      log({1, 273}, "FACE_SDK cv_face_attribute_detect invalid param points_count:%d\n", face->landmarks.count);
      return CV_E_INVALID_ARGUMENT;
    }
    if (!results_attribute_feature || !results_emotion) return refuse(278, "param attribute type");
    if (height < 1 || stride < 1 || width < 1) return refuse(282, "image size");

    const lockHelper lock(face_sdk_mutex);
    WorkingImage frame;
    cv_attribute_category_t* categories = nullptr;
    int count = 0;
    int code = frame.Wrap(image, pixel_format, width, height, stride);
    if (!code) code = Resize(log, *detector, frame);
    if (!code) code = Classify(log, *detector, frame, face->landmarks, &categories, &count);
    if (code) return code;
    const CategoryArray owner(categories, {count});
    FillResults(log, {categories, categories + count}, Results(results_attribute_feature, Results::extent),
                Results(results_emotion, Results::extent));
    log({1, 501}, "FACE_SDK cv_face_attribute_detect out return %d\n", CV_OK);
    return CV_OK;
  });
}
