/*
 * Wraps the C++ detectors in plain functions that check pointers and return codes. The create
 * functions meet in Create, and the detect functions pass through Begin, which clears the outputs
 * before a detector runs. A detector belongs to the caller until the destroy function, and a
 * result array until the release function. Merged detection holds two arrays at a time and has to
 * settle which of them outlives the call.
 */
#include "face/detect/entry.h"

#include <memory>

#include "face/common/package.h"
#include "face/detect/merge.h"
#include "face/detect/vostrel_class_pair.h"
#include "face/detect/vostrel_pro.h"
#include "image/cimage/image.h"
#include "sdk_model/open_package.h"

namespace {

using Vostrel = kvsdk::detection::DetectorVostrel<cv_detection_result_t>;
using Pro = kvsdk::detection::DetectorVostrelProTemp;
using Results = std::unique_ptr<cv_detection_result_t[]>;

template <class Detector>
int Create(protector::ModelLoader* loader, FaceDetector** handle) {
  // Clears the handle before anything can fail. The condition only guards this write: missing
  // pointers still go on to CreateFromPackage, which supplies the code.
  if (loader && handle) *handle = nullptr;
  return kvsdk::CreateFromPackage<Detector>(loader, handle);
}

// The checks that all detections share. Until the detector answers there are no faces.
int Begin(bool handles, const cv_image_t* image, cv_detection_result_t** results, int* count) {
  // The detector is checked first, so its code wins when other arguments are missing too. Both
  // early returns leave the outputs unwritten.
  if (!handles) return CV_E_INVALID_HANDLE;
  if (!image || !image->data || !results || !count) return CV_E_INVALID_ARGUMENT;
  *results = nullptr;
  *count = 0;
  return CV_OK;
}

bool ParseDetectorFamily(const std::string&, std::istream& in, void* context) {
  const auto json = kvsdk::Json::Parse(in);
  // Leaves the number at the 0 that cv_common_detection_get_model_family stored before.
  if (!json) return false;
  // Each property adds its own bit to 1: a second stage alone gives 3, orientations alone 5, both
  // 7.
  const bool second_stage = !(*json)["det"].IsNull(), orientations = (*json)["rpn"]["rpn_output_orientation"].Bool();
  *static_cast<int*>(context) = 1 + 2 * second_stage + 4 * orientations;
  return true;
}

}  // namespace

int cv_common_detection_vostrel_create(protector::ModelLoader* loader, FaceDetector** detector) {
  return Create<Vostrel>(loader, detector);
}

int cv_common_detection_vostrel_create_with_mode(protector::ModelLoader* loader, int mode, FaceDetector** detector) {
  if (mode == 0) return Create<Vostrel>(loader, detector);
  if (mode == 1) return Create<kvsdk::detection::DetectorVostrelLicenseAdapter>(loader, detector);
  // Leaves *detector as it was, since Create, which would clear it, is not reached.
  return CV_E_INVALID_ARGUMENT;
}

int cv_common_detection_vostrel_create_from_file(const char* model_path, FaceDetector** detector) {
  // Lives only until this function returns. That suffices, because a detector does not need its
  // package after Init.
  Package package;
  if (const int code = package.Open(model_path)) return code;
  return cv_common_detection_vostrel_create(package.get(), detector);
}

int cv_common_detection_vostrel_pro_create(protector::ModelLoader* loader, FaceDetector** detector) {
  return Create<Pro>(loader, detector);
}

// The virtual destructor of DetectorBase lets this one function serve every kind of detector. Null
// is allowed.
void cv_common_detection_vostrel_destroy(FaceDetector* detector) { delete detector; }

int cv_common_detection_vostrel_detect(FaceDetector* detector, const cv_image_t* image, cv_detection_result_t** results,
                                       int* count) {
  const int code = Begin(detector, image, results, count);
  // Whatever Detect throws passes on to the caller, who then finds null and 0 from Begin in the
  // outputs.
  if (code == CV_OK) detector->Detect(image, results, count);
  return code;
}

int cv_common_detection_vostrel_pro_detect(FaceDetector* detector, const cv_image_t* image,
                                           cv_detection_result_t** results, int* count) {
  return cv_common_detection_vostrel_detect(detector, image, results, count);
}

// For arrays from the detect functions, which are allocated with new[]. The count is not needed,
// and null is allowed.
void cv_common_detection_release_result(cv_detection_result_t* results, int) { delete[] results; }

int cv_common_detection_vostrel_detect_merged(FaceDetector* first, FaceDetector* second, const cv_image_t* image,
                                              cv_detection_result_t** results, int* count) {
  if (const int code = Begin(first && second, image, results, count)) return code;
  cv_detection_result_t *faces = nullptr, *regions = nullptr;
  int face_count = 0, region_count = 0, handed = 0;
  first->Detect(image, &faces, &face_count);
  // Takes ownership before the second detector runs, so the array is freed when that one throws.
  Results face_owner(faces);
  second->Detect(image, &regions, &region_count);
  const Results region_owner(regions);
  const int code = kvsdk::MergeDetections(faces, face_count, regions, region_count, image, results, count, &handed);
  // Without the release the caller would get an array that is freed on return. For any other value
  // of `handed` both inputs are freed here, and the merged result stands apart from them.
  if (handed == -1) face_owner.release();  // they are the result
  return code;
}

// `first` is not const because it can itself become the result. As in the function above, -1 in
// *handed says so, and the caller must then free that array only once.
int cv_common_detection_merge(cv_detection_result_t* first, int first_count, const cv_detection_result_t* second,
                              int second_count, const cv_image_t* image, cv_detection_result_t** results, int* count,
                              int* handed) {
  if (!results || !count) return CV_E_INVALID_ARGUMENT;
  *results = nullptr;
  *count = 0;
  return kvsdk::MergeDetections(first, first_count, second, second_count, image, results, count, handed);
}

int get_detector_threshold(FaceDetector* detector, float* threshold) {
  if (!detector) return CV_E_INVALID_HANDLE;
  if (!threshold) return CV_E_INVALID_ARGUMENT;
  *threshold = detector->GetThreshold();
  return CV_OK;
}

void cv_common_detection_vostrel_set_threshold(FaceDetector* detector, int index) {
  // Detectors without presets inherit an empty SelectThresholdPreset, so for them the call changes
  // nothing.
  if (detector) detector->SelectThresholdPreset(index);
}

void cv_common_detection_vostrel_release_nets(FaceDetector* detector) {
  // The cast gives null for a missing detector as well as for one of another type, and both are
  // passed over silently.
  if (auto* vostrel = dynamic_cast<Vostrel*>(detector)) vostrel->ReleaseNetworks();
}

void cv_common_detection_vostrel_set_resize_nearest(FaceDetector* detector, int on) {
  // Replaces the setting read from the package, so it belongs after creation.
  if (auto* vostrel = dynamic_cast<Vostrel*>(detector)) vostrel->params.is_resize_nearest = on != 0;
}

int cv_common_detection_get_model_family(protector::ModelLoader* loader, int* family) {
  if (!loader || !family) return CV_E_INVALID_ARGUMENT;
  const std::string& name = loader->ModelName();
  const auto has = [&](const char* part) { return name.find(part) != std::string::npos; };
  *family = 0;
  // These names are enough for an answer; their parameters are not read.
  if (has("Quenlix") || has("Dabrin") || has("Mollvane")) {
    *family = 1;
    return CV_OK;
  }
  if (!has("Vostrel")) return CV_E_MODEL_FAILED;
  // The parser writes straight into *family. For a name that matches nothing above, it keeps the 0
  // set earlier.
  return ReadParameterEntry(*loader, "parameters", ParseDetectorFamily, family) ? CV_OK : CV_E_MODEL_FAILED;
}
