// The detector for objects in named classes of which two belong together: where the second one lies in the first tells
// how the object is turned.
#pragma once

#include <string>
#include <vector>

#include "face/detect/vostrel.h"

namespace kvsdk::detection {

struct ClassPairParameters {
  std::vector<std::string> classtypes;  // names by label
  int detect_label = 0;                 // the class whose record becomes the result
  bool orient = false;
};

// Works like its base unless the settings have "extend_process_param".
class DetectorVostrelLicenseAdapter : public DetectorVostrel<cv_detection_result_t> {
 public:
  bool Init(protector::ModelLoader& loader) override;
  // One result: the best record of the class, turned.
  void Detect(const cv_image_t* image, cv_detection_result_t** results, int* count) override;

  ClassPairParameters pair;
};

// A reader for ReadParameterEntry; the context is a ClassPairParameters.
bool ParseOrientationParameters(const std::string& file_name, std::istream& in, void* context);

}  // namespace kvsdk::detection
