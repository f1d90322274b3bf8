// How the face components refuse a package or an image: the condition that does not hold becomes a line of the log.
#pragma once

#include <string>

#include "base/check.h"
#include "cv_face.h"

namespace kvsdk {

// For a component that cannot be made of a sound package: says so in the log, and returns CV_E_MODEL_FAILED.
int RefusePackage();

// Returns `holds`.
bool Holds(bool holds, const char* condition, base::Place at = base::Place::Here());

// Throws CV_Common_Exception with the code unless `holds`.
void Require(bool holds, const char* condition, int code = CV_E_MODEL_FAILED, base::Place at = base::Place::Here());
// The same for an operation that answers with a code: throws it unless it is 0.
inline void RequireOk(int code, const char* condition, base::Place at = base::Place::Here()) {
  Require(code == CV_OK, condition, code, at);
}

struct Refusal {
  int code = CV_OK;
  std::string condition{};
};

// Why the component of this name cannot cut crops out of the image; code 0 when it can. The codes are VisitImage's.
Refusal RefusalOf(const char* component, const cv_image_t* image);
// The code of it, after its log line.
int CheckImage(const char* component, const cv_image_t* image, base::Place at = base::Place::Here());

}  // namespace kvsdk
