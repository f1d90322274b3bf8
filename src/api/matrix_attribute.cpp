// Gender and age of all faces of an image: the matrix family. It has a handle of its own, or works through one of the
// classification ("attribute mode").
#include <atomic>
#include <cstring>
#include <vector>

#include "api/guard.h"
#include "api/steps.h"
#include "face/attribute/face_image.h"
#include "face/attribute/matrix_classifier.h"
#include "face/common/landmarks.h"
#include "image/cimage/working_image.h"

namespace {

constexpr char kFile[] = "face_matrix_attribute";

constexpr PackageLines kPackageLines = {.engine = {.after = "FACE_SDK matrix cv_common_set_model_config ret:%d\n"},
                                        .create = {.before = "FACE_SDK before cv_matrix_face_attribute_create\n",
                                                   .after = "FACE_SDK cv_matrix_face_attribute_create return %d\n"}};

// The handle given to callers is the address of the HandleBase part, which is what FromHandle
// casts back from, so each conversion has to go through HandleBase. The classifier is a raw
// pointer that the destructor does not free; the destroy function does that first, and the package
// closes afterwards with the record.
struct MatrixHandle : HandleBase {
  static constexpr HandleKind kKind = HandleKind::kMatrix;
  explicit MatrixHandle(const base::ApiLog& log) : HandleBase(kKind), model(log, kPackageLines) {}

  LoggedPackage model;  // stays open
  MatrixAttributeClassifier* classifier = nullptr;
};

// Set by the first successful create in attribute mode and never cleared, not even when that
// handle is destroyed. It is atomic because handles may be created and used on different threads.
constinit std::atomic<bool> attribute_mode = false;  // a handle has been made in that mode

// A handle has its own mode. What is no handle of this family gets the answer of the mode that the process has used.
bool InAttributeMode(cv_handle_t handle) {
  // A classification handle gives true whatever the flag says, and a matrix handle gives false
  // even when the flag is set. Only the rest, such as null, depends on the flag, so the answer for
  // null can change during the life of the process.
  return IsOfKind(handle, HandleKind::kClassification) || (attribute_mode && !FromHandle<MatrixHandle>(handle));
}

cv_result_t CreateMatrixHandle(const base::ApiLog& log, const char* model_path, cv_handle_t* handle) {
  // Held until the function returns, so matrix handles are created one at a time.
  const lockHelper lock(face_sdk_mutex);
  log(1, "matrix model_path:%s\n", model_path);
  *handle = nullptr;
  // An early return below runs the full destroy function on the half-made record. It recognises
  // the matrix kind even when attribute mode has been used, and it locks the record's own mutex,
  // not face_sdk_mutex, which is still held here and cannot be locked twice. When the allocation
  // fails the pointer is null and the deleter does not run.
  HandlePtr<MatrixHandle, cv_face_destroy_matrix_attribute_detector> made(new (std::nothrow) MatrixHandle(log));
  if (!made) return CV_E_OUT_OF_MEMORY;
  if (const int code = made->model.Open(model_path)) return code;
  log(1, "FACE_SDK matrix cv_common_load_model ret:%d\n", CV_OK);
  if (const int code = made->model.SetEngine(KV_HARDCODE)) return code;
  if (const int code = made->model.Create(cv_matrix_face_attribute_create, &made->classifier)) return code;
  *handle = static_cast<HandleBase*>(made.release());
  log(1, "FACE_SDK cv_matrix_create_attribute_detector out return %d %p\n", CV_OK, *handle);
  return CV_OK;
}

int ConvertToBgr(const base::ApiLog& log, WorkingImage& frame) {
  // A frame that is BGR already is used as it stands, without a copy.
  if (frame.get().pixel_format == CV_PIX_FMT_BGR888) return CV_OK;
  const int code = frame.Convert(CV_PIX_FMT_BGR888);
  // The conversion reports one code for two steps. Out of memory is logged as a failed allocation,
  // with no line for the conversion; with any other code the allocation is logged as CV_OK and the
  // code goes to the conversion line.
  const bool allocated = code != CV_E_OUT_OF_MEMORY;
  // After a successful conversion get() returns the converted image, while given() still returns
  // the caller's.
  const void *given = &frame.given(), *converted = code ? nullptr : &frame.get();
  log(1, "cv_image_allocate return:%d %p\n", allocated ? CV_OK : code, converted);
  if (allocated) log(1, "cv_common_color_convert return:%d\n temp_cv_image:%p image_res:%p", code, given, converted);
  return code;
}

cv_result_t Classify(const base::ApiLog& log, const MatrixHandle& handle, const WorkingImage& frame,
                     const cv_face_landmarks_t* landmarks, int count, cv_face_matrix_attribute_t* records) {
  log(1, "hanlde:%p image:%p landmarks:%p face count:%d\n", static_cast<void*>(handle.classifier),
      static_cast<const void*>(&frame.get()), static_cast<const void*>(landmarks), count);
  // The classifier allocates the result. It has to be read before it is released below, so gender
  // and age are copied out first.
  cv_matrix_attribute_result_t* result = nullptr;
  const int code = cv_matrix_face_attribute_classify(handle.classifier, &frame.get(), landmarks, count, &result);
  log(1, "FACE_SDK cv_matrix_face_attribute_classify return:%d\n", code);
  if (frame.is_copy()) log(1, "cv_image_release\n");
  if (code) return code;
  // Without records the loop is skipped, but the result is still released, and the missing array
  // is reported only after that. The caller's array needs room for as many records as there are
  // faces.
  for (int i = 0; records && i < count; ++i) {
    records[i].gender = result->faces[i].gender;
    records[i].age = result->faces[i].age;
  }
  cv_matrix_face_attribute_release_result(result);
  return records ? CV_OK : CV_E_INVALID_ARGUMENT;
}

// The results argument points to the caller's pointer to one array, so face i goes to
// (*results)[i] and not to results[i]. Nothing is allocated here: both pointers must be set, and
// the array must hold a record for each classified face.
cv_result_t CovertAttributeResultToMatrix(const std::vector<cv_face_attribute_classify_t>& classified,
                                          cv_face_matrix_attribute_t** results) {
  const base::ApiLog log(kFile, "CovertAttributeResultToMatrix");
  const int count = static_cast<int>(classified.size());
  const void *from = classified.data(), *to = results;
  log(1, "classify_results:%p face_count:%d matrix_results:%p\n", from, count, to);
  if (results && !*results) log(1, "Matrix result is invaild\n");
  if (!results || !*results) return CV_E_INVALID_ARGUMENT;
  for (int i = 0; i < count; ++i) {
    const cv_face_attribute_classify_t& face = classified[i];
    log(1, "Face index:%d matrix_results:%p classify_results:%p\n", i, to, from);
    log(1, "Face index:%d matrix_results:%p *matrix_results:%p classify_results:%p\n", i, to,
        static_cast<void*>(*results), from);
    (*results)[i].gender = face.gender;
    (*results)[i].age = face.age;
    log(1, "Face index:%d age:%f label:%d-%f\n", i, face.age, face.gender, face.gender_score);
  }
  return CV_OK;
}

// The two modes of cv_face_matrix_attribute_detect, with its arguments.

cv_result_t DetectInAttributeMode(cv_handle_t handle, const void* image, cv_pixel_format format, int width, int height,
                                  int stride, const cv_face_result_t* faces, int count,
                                  cv_face_matrix_attribute_t** results, int results_count) {
  const base::ApiLog log(kFile, "cv_face_matrix_attribute_detect");
  log(1, "Run attribute classify\n");
  // Checked before the vector is sized, because a negative count would turn into a huge unsigned
  // size.
  if (count < 1) return CV_E_INVALID_ARGUMENT;
  std::vector<cv_face_attribute_classify_t> classified(count);
  // The classification takes the address of a pointer to the records, hence a variable of its own.
  // It fills this temporary array, from which only gender and age go on to the caller.
  cv_face_attribute_classify_t* records = classified.data();
  int code = cv_face_attribute_classify_detect(handle, image, format, width, height, stride, faces, count, &records);
  if (code) return code;
  log(1,
      "attribute_handle:%p data:%p format:%d width:%d height:%d stride:%d face:%p count:%d results_attribute:%p "
      "count:%d\n",
      handle, image, format, width, height, stride, static_cast<const void*>(faces), count, static_cast<void*>(results),
      results_count);
  code = CovertAttributeResultToMatrix(classified, results);
  log(1, "CovertAttributeResultToMatrix return:%d\n", code);
  // After a failed conversion nothing is listed. The id comes from the caller's faces, which are
  // in the same order as the records.
  for (int i = 0; !code && i < count; ++i)
    log(1, "CovertAttributeResultToMatrix results_attribute[%d] info id:%d age:%f gender:%d\n", i, faces[i].id,
        records[i].age, records[i].gender);
  return code;
}

cv_result_t DetectInMatrixMode(cv_handle_t handle, const void* image, cv_pixel_format format, int width, int height,
                               int stride, const cv_face_result_t* faces, int count,
                               cv_face_matrix_attribute_t** results, int results_count) {
  const base::ApiLog log(kFile, "cv_face_matrix_attribute_detect");
  log(1,
      "FACE_SDK cv_face_matrix_attribute_detect handle:%p image:%p format:%d width:%d height:%d stride:%d face:%p "
      "face_count:%d\n",
      handle, image, format, width, height, stride, static_cast<const void*>(faces), count);
  // A null handle gets here as long as no handle was made in attribute mode, and so does a handle
  // of another kind, such as a tracker. Both end with CV_E_INVALID_HANDLE.
  auto* matrix = FromHandle<MatrixHandle>(handle);
  if (!matrix) return CV_E_INVALID_HANDLE;
  // Held across the exported function called below, which works on the same handle and takes no
  // lock. It must not lock this mutex itself, since a std::mutex cannot be locked twice by one
  // thread.
  const lockHelper lock(matrix->mutex);
  if (!faces) log(1, "FACE_SDK cv_face_attribute_detect invalid param face !\n");
  if (!faces || count < 1) return CV_E_INVALID_ARGUMENT;
  // The records start zeroed and the deleter knows their number, so the copies are freed on return
  // and also when a later copy throws.
  const LandmarksArray landmarks(new cv_face_landmarks_t[count](), {count});
  // A wrong point count is not trusted with a copy. Its record stays empty, and is refused like any such.
  for (int i = 0; i < count; ++i)
    if (kvsdk::CanCutFace(faces[i].landmarks.count)) DeepCopyLandmarks(faces[i].landmarks, landmarks[i]);
  // From here on both entry points share one path. The handle is looked up and the arguments are
  // checked once more there.
  const int code = cv_face_matrix_attribute_detect_with_landmarks(handle, image, format, width, height, stride,
                                                                  landmarks.get(), count, results, results_count);
  log(1, "FACE_SDK matrix attribute detect out return:%d\n", code);
  return code;
}

}  // namespace

cv_result_t cv_face_create_matrix_attribute_detector(cv_handle_t* handle, const char* model_path, uint32_t config) {
  return Guard(
      [&]() -> cv_result_t {
        const base::ApiLog log(kFile, "cv_face_create_matrix_attribute_detector");
        if (!handle || !model_path) return CV_E_INVALID_ARGUMENT;
        // The whole path is searched, with case respected, so a folder named FaceAttribute selects
        // the classification as well as a file of that name. The config matters only for that
        // mode, as a matrix handle is made without it.
        if (!std::strstr(model_path, "FaceAttribute")) return CreateMatrixHandle(log, model_path, handle);
        log(1, "Run face attribute mode\n");
        const cv_result_t code = cv_face_create_attribute_handle(handle, model_path, config);
        // Set only on success, so a failed create does not change how null handles are answered
        // afterwards.
        if (code == CV_OK) attribute_mode = true;
        return code;
      },
      CV_E_MODEL_FAILED);
}

void cv_face_destroy_matrix_attribute_detector(cv_handle_t handle) {
  // The handle decides where it goes, so handles of both modes can exist side by side and be
  // destroyed in any order. Once attribute mode has been used, null is passed on as well.
  if (InAttributeMode(handle)) return cv_face_destroy_attribute_handle(handle);
  Guard([&] {
    const base::ApiLog log(kFile, "cv_face_destroy_matrix_attribute_detector");
    log(1, "FACE_SDK cv_face_destroy_matrix_attribute_detector hanlde:%p\n", handle);
    // The classifier is destroyed under the record's mutex, so a detect call that holds it
    // finishes first. The package closes only afterwards, when the record is deleted.
    DestroyHandle<MatrixHandle>(handle, [](auto& matrix) { cv_matrix_face_attribute_destroy(matrix.classifier); });
  });
}

// Only the classification is reset. For a matrix handle the call does nothing.
void cv_face_matrix_attribute_reset(cv_handle_t handle) {
  if (InAttributeMode(handle)) cv_face_attribute_classify_reset(handle);
}

cv_result_t cv_face_matrix_attribute_detect(cv_handle_t handle, const void* image, cv_pixel_format pixel_format,
                                            int width, int height, int stride, const cv_face_result_t* faces,
                                            int face_count, cv_face_matrix_attribute_t** results_attribute,
                                            int results_count) {
  // Both functions have the same signature, so the mode is chosen once and the arguments are
  // passed on unchanged.
  const auto detect = InAttributeMode(handle) ? DetectInAttributeMode : DetectInMatrixMode;
  return Guard([&] {
    return detect(handle, image, pixel_format, width, height, stride, faces, face_count, results_attribute,
                  results_count);
  });
}

cv_result_t cv_face_matrix_attribute_detect_with_landmarks(cv_handle_t handle, const void* image,
                                                           cv_pixel_format pixel_format, int width, int height,
                                                           int stride, const cv_face_landmarks_t* landmarks,
                                                           int face_count,
                                                           cv_face_matrix_attribute_t** results_attribute,
                                                           int /*results_count*/) {
  // The classification takes whole face records, and bare landmarks are not enough to make them.
  if (InAttributeMode(handle)) return CV_E_NOT_SUPPORTED;
  return Guard([&]() -> cv_result_t {
    const base::ApiLog log(kFile, "cv_face_matrix_attribute_detect_with_landmarks");
    log(1,
        "FACE_SDK cv_face_matrix_attribute_detect_with_landmarks handle:%p image:%p format:%d width:%d height:%d "
        "stride:%d landmarks:%p face_count:%d\n",
        handle, image, pixel_format, width, height, stride, static_cast<const void*>(landmarks), face_count);
    const auto refuse = [&](const char* what) {
      log(1, "FACE_SDK cv_face_attribute_detect invalid param %s\n", what);
      return CV_E_INVALID_ARGUMENT;
    };
    const auto* matrix = FromHandle<MatrixHandle>(handle);
    // The handle is checked before the other arguments, so a wrong handle together with a null
    // image gives CV_E_INVALID_HANDLE.
    if (!matrix) return CV_E_INVALID_HANDLE;
    if (!image) return refuse("image");
    if (!landmarks) return refuse("landmarks");
    if (face_count < 1) return CV_E_INVALID_ARGUMENT;
    // Only the first record is looked at here, which is why the face count has to be checked
    // before this line.
    if (!kvsdk::CanCutFace(landmarks[0].count)) return refuse("points_count");

    // Declared out here so that the converted image lives until the classifier has finished with
    // it.
    WorkingImage frame;
    if (const int code = frame.Wrap(image, pixel_format, width, height, stride)) return code;
    if (const int code = ConvertToBgr(log, frame)) return code;
    // A missing results pointer is passed on as null and not refused at once, so the classifier
    // still runs before CV_E_INVALID_ARGUMENT comes back.
    return Classify(log, *matrix, frame, landmarks, face_count, results_attribute ? *results_attribute : nullptr);
  });
}
