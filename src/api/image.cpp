// Image functions of the C interface.
#include "image/cimage/image.h"

#include "api/guard.h"

cv_result_t cv_common_image_color_convert(const cv_image_t* src, cv_image_t* dst) {
  return Guard([&] { return cv_common_color_convert(src, dst); });
}

cv_result_t cv_common_image_size_crop(const cv_image_t* src, const cv_rect_t* rect, cv_image_t* dst) {
  return Guard([&] { return cv_common_image_crop(src, rect, dst); });
}

void cv_common_image_release(cv_image_t* image) {
  // The body returns nothing, so an exception ends here and the caller gets no sign of it.
  Guard([&] { cv_image_release(image); });
}
