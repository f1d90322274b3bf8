#include "face/common/refusal.h"

#include "base/android_log.h"
#include "base/errors.h"
#include "image/cimage/image.h"

namespace kvsdk {

int RefusePackage() {
  base::PrintModelFailure("[sdk_common] the package lacks what this function needs: is it one of another family?");
  return CV_E_MODEL_FAILED;
}

bool Holds(bool holds, const char* condition, base::Place at) {
  if (!holds) base::LogFailedCheck(condition, at);
  return holds;
}

void Require(bool holds, const char* condition, int code, base::Place at) {
  if (!Holds(holds, condition, at)) throw core::CV_Common_Exception(code);
}

Refusal RefusalOf(const char* component, const cv_image_t* image) {
  const int code = VisitImage(image, [](const auto&) {});
  if (code == CV_OK) return {};
  if (code == CV_E_INVALID_PIXEL_FORMAT || code == CV_E_MODEL_FAILED)  // the second: 4:2:0 with an odd side
    return {code, std::string("!\"") + component +
                      " only can process GRAY8, RGB888, RGBA8888, BGR888, BGRA8888 format image!\""};
  cv_image_t packed = image ? *image : cv_image_t{};
  packed.stride = 0;
  const bool stride_alone = ExamineImage(image) == CV_E_INVALID_ARGUMENT && ExamineImage(&packed) == CV_OK;
  return {code, stride_alone ? "t >= bytes_per_pixel * _w" : "the image can be read"};
}

int CheckImage(const char* component, const cv_image_t* image, base::Place at) {
  const auto [code, condition] = RefusalOf(component, image);
  Holds(code == CV_OK, condition.c_str(), at);
  return code;
}

}  // namespace kvsdk
