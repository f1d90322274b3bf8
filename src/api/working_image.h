// The caller's frame brought to the size and format that the components work on.
#pragma once

#include <memory>

#include "base/api_log.h"
#include "base/timer.h"
#include "cv_face.h"

// The longer side that a creation flag asks for: the highest of 0x80 to 0x02 that is set, 0 for none.
unsigned ResizeConfigFromFlags(unsigned flags);

struct ResizePlan {
  bool resize = false;
  int width = 0, height = 0;
  float scale = 1;  // from the caller's size to the new one
};
ResizePlan ShouldResize(unsigned configuration, int width, int height);

// Frees an image that the library made.
struct ImageAutoRelease {
  void operator()(cv_image_t* image) const;
};
using FrameCopy = std::unique_ptr<cv_image_t, ImageAutoRelease>;

int AllocateImage(int width, int height, uint32_t format, FrameCopy* image);

// Every operation returns a code; after one that is not 0 the image is not to be used.
class WorkingImage {
 public:
  // Refers to the caller's pixels and examines the record.
  int Wrap(const void* pixels, uint32_t format, int width, int height, int stride);
  int Resize(unsigned configuration);
  int Convert(cv_pixel_format format);  // nothing when it has the format already

  const cv_image_t& get() const { return copy_ ? *copy_ : frame_; }
  float scale() const { return scale_; }

 private:
  cv_image_t frame_{};
  FrameCopy copy_;
  float scale_ = 1;
};

// Runs a step and logs "NAME time cost: MILLISECONDS".
template <class Step>
auto Timed(const base::ApiLog& log, const char* name, Step step) {
  const int64_t start = TimerNowMicros();
  const auto result = step();
  log(0, "%s time cost: %.3lf\n", name, static_cast<double>(TimerNowMicros() - start) / 1000);
  return result;
}
