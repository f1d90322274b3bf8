// A caller's frame brought to the size, turn and format that the components work on.
#pragma once

#include <memory>

#include "cv_face.h"

// The longer side that a creation flag asks for: the highest of 0x80 to 0x02 that is set, 0 for none.
unsigned ResizeConfigFromFlags(unsigned flags);

struct ResizePlan {
  bool resize = false;
  int width = 0, height = 0;
  float scale = 1;  // from the caller's size to the new one, along the longer side
};
ResizePlan ShouldResize(unsigned configuration, int width, int height);

// Frees an image that the library made.
struct ImageAutoRelease {
  void operator()(cv_image_t* image) const;
};
using FrameCopy = std::unique_ptr<cv_image_t, ImageAutoRelease>;

int AllocateImage(int width, int height, uint32_t format, FrameCopy* image);

// Every operation returns a code; after one that is not 0 the image is as it was.
class WorkingImage {
 public:
  // Refers to the caller's pixels and examines the record.
  int Wrap(const void* pixels, uint32_t format, int width, int height, int stride);
  int Wrap(const cv_image_t& frame);

  int Crop(const cv_rect_t& rect);  // it has to lie inside the image
  int ResizeTo(int width, int height);
  int Resize(unsigned configuration);
  int Resize(ResizePlan plan);
  int Turn(int quarters);  // 0 to 3, clockwise
  int Convert(cv_pixel_format format);

  const cv_image_t& get() const { return copy_ ? *copy_ : frame_; }
  bool is_copy() const { return copy_ != nullptr; }
  const cv_image_t& given() const { return frame_; }

 private:
  template <class Operation>
  int Replace(int width, int height, uint32_t format, Operation operation);

  cv_image_t frame_{};
  FrameCopy copy_;
};
