// Gender and age of the faces of a video: the classification family.
#include <algorithm>
#include <cmath>
#include <span>
#include <string_view>

#include "api/attribute_history.h"
#include "api/face_record.h"
#include "api/guard.h"
#include "api/steps.h"
#include "base/numeric.h"
#include "face/attribute/face_image.h"
#include "face/attribute/operations.h"
#include "image/cimage/working_image.h"

namespace {

constexpr char kFile[] = "face_attribute_classify";

struct ClassifyHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kClassification;
  static constexpr int32_t cache_length = 50;

  explicit ClassifyHandle(uint32_t config) : HandleBase(kKind), resize_img(ResizeConfigFromFlags(config)) {}

  kvsdk::AttributeFace* attribute = nullptr;
  const unsigned resize_img;
  bool after_reset = false;  // the next gender is decided without the history
  uint32_t frame_count = 0;  // for the log

  std::vector<int32_t> face_ids;  // of the call in progress
  ScoreHistory id_map;
  LabelHistory attribute_cache;  // its vote goes only to the log
};

constexpr PackageLines kPackageLines = {
    .load = {.before = "FACE_SDK cv_face_create_attribute_handle before load model\n",
             .after = "FACE_SDK cv_face_create_attribute_handle load external model return %d\n"},
    .engine = {.before = "FACE_SDK cv_face_create_attribute net_config.engine = KV_HARDCODE\n",
               .after = "FACE_SDK  cv_common_set_model_config, ret: %d\n"},
    .create = {.before = "FACE_SDK cv_face_create_attribute_handle before\n",
               .after = "FACE_SDK cv_face_create_attribute_handle return %d\n"},
    .unload = "FACE_SDK cv_face_destroy_attribute_handle release model\n",
    .unloader = "ReleaseModel"};

// ---- Gender ----

constexpr float kFemaleBelow = 0.255f;
constexpr double kLeastMale = 0.51;     // as a float it is a little less, and counts as below this limit
constexpr float kTrustedLandmarks = 9;  // a point_score
constexpr int32_t kNoId = -1;

// Whether the middle half of the face lies in the image.
bool IsInside(const cv_face_landmarks_t& landmarks, const cv_image_t& image) {
  const cv_rect_t box = RectFromLandmarks(landmarks);
  const auto quarter = [](int64_t from, int64_t to) { return (3 * from + to) / 4; };
  return quarter(box.left, box.right) >= 0 && quarter(box.top, box.bottom) >= 0 &&
         quarter(box.right, box.left) < image.width && quarter(box.bottom, box.top) < image.height;
}

// What this frame tells of a face.
struct Sighting {
  bool female_wins;  // "Female" is the network's likeliest label
  float male_score;
  bool inside;
  bool steadied;  // every face is, but the first after a reset
};

struct Gender {
  bool male;
  float score;
  float own_score;  // for the log: the sighting's, or what has taken its place
};

// The whole rule, from the network's answer to the caller's.
Gender DecideGender(const base::ApiLog& log, ScoreHistory& id_map, const cv_face_result_t& face, const Sighting& seen) {
  // Which male score counts. A face with trusted landmarks goes by the mean of its history, and adds to that while it
  // is inside the image. Any other goes by its own score. For a face that is at the border and has no history yet,
  // kLeastMale takes the place of its own score and starts the history.
  float own = seen.male_score, score = own;
  if (seen.steadied) {
    if (face.id == kNoId) id_map.erase(kNoId);
    const int known = queue_id(id_map, face.id);
    log(1, "Landmarks score :%f\n", face.landmarks.point_score);
    const bool trusted = face.landmarks.point_score > kTrustedLandmarks;
    if (seen.inside) {
      log(1, "update cache\n");
      if (trusted) insert_id(id_map, face.id, own);
    } else if (known == 0) {
      log(1, "insert now id\n");
      own = static_cast<float>(kLeastMale);
      insert_id(id_map, face.id, own);
    }
    print_map_info(id_map);
    log(1, "attribute_face_id:%d count:%d\n", face.id, known);
    score = trusted ? get_gender_cache_score(id_map, face.id) : own;
    log(1, "attribute_test_1 id:%d %f\n", face.id, score);
  }

  // What that score gives. Only below kLeastMale is it doubled, so the result jumps there: 0.50 gives 1, and 0.52 gives
  // 0.52. A steadied male is never reported with the score of a female.
  if (seen.female_wins && score < kFemaleBelow) return {.male = false, .score = 2 * score, .own_score = own};
  if (score >= kLeastMale) return {.male = true, .score = score, .own_score = own};
  float doubled = std::min(2 * score, 1.f);
  if (seen.steadied) doubled = std::max(doubled, static_cast<float>(kLeastMale));
  return {.male = true, .score = doubled, .own_score = own};
}

void DecodeGender(const base::ApiLog& log, ClassifyHandle& handle, const cv_attribute_category_t& category,
                  const cv_face_result_t& face, bool inside, cv_face_attribute_classify_t* out) {
  if (category.label_count < 2) return;
  static unsigned decisions = 0;  // behind face_sdk_mutex
  const cv_attribute_label_t& likeliest = category.labels[category.label_index];
  const float score = category.labels[1].score;
  log(1, "attribute_test_1 face id:%d index:%u gender:%s score:%.2lf score2:%f\n", face.id, decisions, likeliest.label,
      likeliest.score, score);
  ++decisions;
  const auto [voted, mean] =
      add_cache(face.id, category.category, likeliest.label, handle.cache_length, handle.attribute_cache, score);
  log(1, "attribute_face_id:%d gender:%s score:%.2lf\n", face.id, voted.c_str(), mean);

  const Sighting seen = {.female_wins = std::string_view(likeliest.label) == "Female",
                         .male_score = score,
                         .inside = inside,
                         .steadied = !handle.after_reset};
  handle.after_reset = false;
  const Gender gender = DecideGender(log, handle.id_map, face, seen);
  out->gender = gender.male;
  out->gender_score = gender.score;
  log(1, "attribute_test_1 output id:%d gender:%d:%s score:%f female_thr:%f result_score:%f frame_count:%u\n", face.id,
      out->gender, gender.male ? "Male" : "Female", gender.score, kFemaleBelow,
      seen.steadied ? gender.own_score : gender.score, handle.frame_count);
}

// ---- The other categories ----

float DecodeAge(const cv_attribute_category_t& category) {
  float age = 0;
  for (int j = 0; j < category.label_count; ++j) age = std::fma(static_cast<float>(j), category.labels[j].score, age);
  return age;
}

void DecodeRace(const base::ApiLog& log, const cv_attribute_category_t& category, cv_face_attribute_classify_t* out) {
  int shares[4] = {};
  if (category.label_count == 4) {
    for (int j = 0; j < 4; ++j) shares[j] = std::clamp(base::RoundSaturate<int>(50 * category.labels[j].score), 0, 50);
    log(1, "yellow: %d, black: %d, white: %d, brown: %d\n", shares[0], shares[1], shares[2], shares[3]);
  } else {
    log(2, "race_cnt is not 4\n");
  }
  out->yellow = shares[0];
  out->black = shares[1];
  out->white = shares[2];
  out->brown = shares[3];
}

// ---- A frame ----

// Brings the caller's frame to the handle's size and to BGR.
int Prepare(const base::ApiLog& log, const ClassifyHandle& handle, WorkingImage& frame) {
  log(1, "inst->resize_img:%u\n", handle.resize_img);
  if (const ResizePlan plan = ShouldResize(handle.resize_img, frame.get().width, frame.get().height); plan.resize) {
    constexpr StepLines kLines = {.before = "FACE_SDK should image resize\n", .timer = "cv_common_image_resize"};
    if (const int code = Logged(log, kLines, [&] { return frame.Resize(plan); })) return code;
    log(1, "FACE_SDK should image resize end %d,%d scale:%f\n", frame.get().width, frame.get().height, plan.scale);
  }
  if (frame.get().pixel_format == CV_PIX_FMT_BGR888) return CV_OK;
  return Logged(log, {.timer = "cv_common_color_convert", .after = "covert bgr: %d\n"},
                [&] { return frame.Convert(CV_PIX_FMT_BGR888); });
}

int ClassifyFace(const base::ApiLog& log, ClassifyHandle& handle, const WorkingImage& frame,
                 const cv_face_result_t& face, cv_face_attribute_classify_t* out) {
  log(1, "cv_face_attribute_classify face id: %d\n", face.id);
  if (!kvsdk::CanCutFace(face.landmarks.count)) return CV_E_INVALID_ARGUMENT;  // before so many points are copied
  const LandmarksArray scaled(new cv_face_landmarks_t[1](), {1});
  DeepCopyLandmarks(face.landmarks, scaled[0]);
  if (const int code = ScaleLandmark(scaled[0], {frame.get(), 0, frame.given()})) return code;
  log(1, "Landmarks_clone point[10]:%f:%f\n", scaled[0].points[10].x, scaled[0].points[10].y);

  cv_attribute_category_t* categories = nullptr;
  int count = 0;
  const int code = base::Timed(log, "cv_face_attribute_classify", [&] {
    return cv_face_attribute_detect_with_landmarks(handle.attribute, &frame.get(), scaled.get(), &categories, &count);
  });
  const CategoryArray owner(categories, {count});
  log(1, "cv_face_attribute_classify:%d %d %p\n", code, count, static_cast<void*>(categories));
  if (code) return code;

  for (int k = 0; k < count; ++k) {
    const std::string_view name = categories[k].category;
    log(1, "attribute_info[%d].category:%s\n", k, categories[k].category);
    if (name == "Age") out->age = DecodeAge(categories[k]);
    if (name == "Race") DecodeRace(log, categories[k], out);
    if (name == "Gender") DecodeGender(log, handle, categories[k], face, IsInside(face.landmarks, frame.given()), out);
  }
  return CV_OK;
}

// However a call ends, only its own faces keep their labels.
struct EndOfFrame {
  ClassifyHandle& handle;
  ~EndOfFrame() {
    prune_cache(handle.face_ids, handle.attribute_cache);
    handle.face_ids.clear();
  }
};

int ClassifyFaces(const base::ApiLog& log, ClassifyHandle& handle, const WorkingImage& frame,
                  std::span<const cv_face_result_t> faces, cv_face_attribute_classify_t* out) {
  if (std::ranges::count(faces, kNoId, &cv_face_result_t::id)) handle.attribute_cache.clear();
  ++handle.frame_count;
  clear_ids(handle.id_map, faces.data(), static_cast<int32_t>(faces.size()));
  const EndOfFrame end{handle};
  for (const cv_face_result_t& face : faces) {
    handle.face_ids.push_back(face.id);
    if (const int code = ClassifyFace(log, handle, frame, face, out)) return code;
    ++out;
  }
  return CV_OK;
}

}  // namespace

cv_result_t cv_face_create_attribute_handle(cv_handle_t* handle, const char* model_path, uint32_t config) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_create_attribute_handle");
        if (!handle) return CV_E_INVALID_ARGUMENT;
        const lockHelper lock(face_sdk_mutex);
        log(1, "FACE_SDK cv_face_create_attribute_handle in >>>>>>>>>>>>>>>>>>>>:%s\n",
            model_path ? model_path : "(null)");
        *handle = nullptr;
        if (!model_path) return CV_E_INVALID_HANDLE;
        HandlePtr<ClassifyHandle, cv_face_destroy_attribute_handle> made(new (std::nothrow) ClassifyHandle(config));
        if (!made) return CV_E_OUT_OF_MEMORY;
        LoggedPackage package(log, kPackageLines);
        if (const int code = package.Open(model_path, KV_HARDCODE)) return code;
        if (const int code = package.Create(cv_face_attribute_create, &made->attribute)) return code;
        log(1, "FACE_SDK cv_face_create_attribute_handle out return %d\n", CV_OK);
        const unsigned resize = made->resize_img;
        *handle = static_cast<HandleBase*>(made.release());
        log(1, "FACE_SDK cv_face_create_attribute_handle handle %p config:%u %p\n", *handle, resize, *handle);
        return CV_OK;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_attribute_handle(cv_handle_t handle) {
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_destroy_attribute_handle");
    log(1, "FACE_SDK cv_face_destroy_attribute_handle in >>>>>>>>>>>>>>>>>>>>:%p\n", handle);
    DestroyHandle<ClassifyHandle>(handle, [](auto& classify) { cv_face_attribute_destroy(classify.attribute); });
  });
}

void cv_face_attribute_classify_reset(cv_handle_t handle) {
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_attribute_classify_reset");
    log(1, "FACE_SDK cv_face_attribute_classify_reset in >>>>>>>>>>>>>>>>>>>>:%p\n", handle);
    auto* classify = FromHandle<ClassifyHandle>(handle);
    if (!classify) return;
    const lockHelper lock(classify->mutex);
    classify->attribute_cache.clear();
    classify->id_map.clear();
    classify->frame_count = 0;
    classify->after_reset = true;
  });
}

cv_result_t cv_face_attribute_classify_detect(cv_handle_t handle, const void* image, cv_pixel_format pixel_format,
                                              int image_width, int image_height, int image_stride,
                                              const cv_face_result_t* faces, int faces_count,
                                              cv_face_attribute_classify_t** attribute_infos) {
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_attribute_classify_detect");
    cv_face_attribute_classify_t* records = attribute_infos ? *attribute_infos : nullptr;
    log(1, "FACE_SDK cv_face_attribute_classify_detect in >>>>>>>>>>>>>>>>>>>>\n");
    log(1,
        "FACE_SDK cv_face_attribute_classify_detect handle:%p image：%d width:%d height:%d stride:%d format:%d face:%p "
        "count:%d *attribute_infos:%p\n",
        handle, LowBits(image), image_width, image_height, image_stride, pixel_format, static_cast<const void*>(faces),
        faces_count, static_cast<void*>(records));
    const auto refuse = [&](const char* what, cv_result_t code = CV_E_INVALID_ARGUMENT) {
      log(1, "FACE_SDK cv_face_attribute_classify_detect invalid %s\n", what);
      return code;
    };
    auto* classify = FromHandle<ClassifyHandle>(handle);
    if (!classify) return refuse("handle", CV_E_INVALID_HANDLE);
    if (!image) return refuse("param image");
    // After a frame without faces the caller's pointer may be that of an array which is released.
    const size_t count = std::max(faces_count, 0);
    if (count > 0 && !faces) return CV_E_INVALID_ARGUMENT;
    if (count > 0 && !kvsdk::CanCutFace(faces[0].landmarks.count)) {
      log(1, "FACE_SDK cv_face_attribute_classify_detect invalid param points_count:%d\n", faces[0].landmarks.count);
      return CV_E_INVALID_ARGUMENT;
    }
    if (!records) return refuse("param attribute type");
    if (image_height < 1 || image_stride < 1 || image_width < 1) return refuse("image size");

    const lockHelper lock(face_sdk_mutex);
    WorkingImage frame;
    int code = frame.Wrap(image, pixel_format, image_width, image_height, image_stride);
    if (!code) code = Prepare(log, *classify, frame);
    if (!code) code = ClassifyFaces(log, *classify, frame, {faces, count}, records);
    if (code) return code;
    if (count == 0 && pixel_format == CV_PIX_FMT_BGR888) code = CV_E_INVALID_ARGUMENT;  // nothing has been done
    log(1, "FACE_SDK cv_face_attribute_classify_detect out return %d\n", code);
    return code;
  });
}
