/*
 * Carries one frame through crop, resize, rotation and colour conversion. Wrap stores a
 * description of the caller's pixels in frame_ without copying them; a step that changes something
 * builds a new image and puts it into copy_, and the next step starts from there. A step that
 * fails leaves the current image as it was. ShouldResize works out target sizes apart from any
 * image.
 */
#include "image/cimage/working_image.h"

#include <algorithm>

#include "base/api_log.h"
#include "base/numeric.h"
#include "image/cimage/image.h"

// Returns the highest flag from 0x80 down to 0x02: 0x14 gives 0x10. Bit 0 and the bits above 0x80
// are ignored.
unsigned ResizeConfigFromFlags(unsigned flags) {
  for (unsigned bit = 0x80; bit > 1; bit >>= 1)
    if (flags & bit) return bit;
  return 0;
}

// The longer side gets the length of the flag and the other follows in proportion: 1280 x 720 with
// flag 8 becomes 640 x 360 at scale 0.5. Smaller images are enlarged. The configuration must be a
// single flag; a combination matches none and gives an empty plan.
ResizePlan ShouldResize(unsigned configuration, int width, int height) {
  int length = 0;
  for (const auto& [flag, target] :
       {std::pair{2u, 320}, {4, 480}, {8, 640}, {16, 720}, {32, 960}, {64, 1080}, {128, 1280}})
    if (configuration == flag) length = target;
  if (!length) return {};
  base::ApiLog("face_utils", "ShouldResize")({1, 635}, "ShouldResize dstlen:%d\n", length);

  ResizePlan plan;
  const bool wide = width >= height;
  plan.scale = static_cast<float>(length) / static_cast<float>(wide ? width : height);
  // At least 1, since a very flat image would otherwise lose its short side: 5000 x 2 scaled to
  // 320 leaves 0.128 of a row.
  const int other = std::max(base::Saturate<int>(plan.scale * static_cast<float>(wide ? height : width)), 1);
  plan.width = wide ? length : other;
  plan.height = wide ? other : length;
  plan.resize = plan.width != width || plan.height != height;
  return plan;
}

void ImageAutoRelease::operator()(cv_image_t* image) const {
  base::ApiLog("face_utils", "operator()")({1, 202}, "Image auto release:%p\n", static_cast<void*>(image));
  cv_image_release(image);
}

// On failure `made` is still null, so the reset leaves *image empty.
int AllocateImage(int width, int height, uint32_t format, FrameCopy* image) {
  cv_image_t* made = nullptr;
  const int code = cv_image_allocate(width, height, static_cast<cv_pixel_format>(format), &made);
  image->reset(made);
  return code;
}

// The pixels are borrowed and must stay valid as long as the frame is used.
int WorkingImage::Wrap(const void* pixels, uint32_t format, int width, int height, int stride) {
  cv_image_t frame{};
  frame.data = const_cast<void*>(pixels);  // only read
  frame.pixel_format = format;
  frame.width = width;
  frame.height = height;
  frame.stride = stride;
  frame.count = 1;
  return Wrap(frame);
}

int WorkingImage::Wrap(const cv_image_t& frame) {
  // Drops the result of the previous frame, which would otherwise stay in place of the new one.
  // `frame` must therefore not be the record that copy_ owns.
  copy_.reset();
  frame_ = frame;
  return ExamineImage(&frame_);
}

// The old copy is the source of the operation, so it is released by the move at the end and not
// earlier. When a step fails, `next` frees the new image.
template <class Operation>
int WorkingImage::Replace(int width, int height, uint32_t format, Operation operation) {
  FrameCopy next;
  if (const int code = AllocateImage(width, height, format, &next)) return code;
  if (const int code = operation(&get(), next.get())) return code;
  copy_ = std::move(next);
  return CV_OK;
}

// Checked before the allocation, so width and height are at least 1. An odd size cut from a 4:2:0
// image fails in the allocation with CV_E_MODEL_FAILED.
int WorkingImage::Crop(const cv_rect_t& rect) {
  if (!LiesInside(rect, get())) return CV_E_INVALID_ARGUMENT;
  return Replace(rect.right - rect.left, rect.bottom - rect.top, get().pixel_format,
                 [&](const cv_image_t* from, cv_image_t* to) { return cv_common_image_crop(from, &rect, to); });
}

int WorkingImage::ResizeTo(int width, int height) {
  if (width == get().width && height == get().height) return CV_OK;
  return Replace(width, height, get().pixel_format, [](const cv_image_t* from, cv_image_t* to) {
    return cv_common_image_resize(from, to, CV_IMAGE_RESIZE_BILINEAR);
  });
}

int WorkingImage::Resize(unsigned configuration) {
  return Resize(ShouldResize(configuration, get().width, get().height));
}

int WorkingImage::Resize(ResizePlan plan) {
  const uint32_t format = get().pixel_format;
  if (!plan.resize) return CV_OK;
  // 4:2:0 images need even sides or the allocation refuses them, so odd ones are rounded up: 640 x
  // 361 becomes 640 x 362.
  if (format == CV_PIX_FMT_YUV420P || format == CV_PIX_FMT_NV12 || format == CV_PIX_FMT_NV21) {
    plan.width += plan.width % 2;
    plan.height += plan.height % 2;
  }
  return ResizeTo(plan.width, plan.height);
}

// One or three quarters swap the sides, two keep them. Values outside 0 to 3 are refused by the
// rotation, which takes no such angle.
int WorkingImage::Turn(int quarters) {
  if (quarters == 0) return CV_OK;
  const int width = get().width, height = get().height;
  const bool upright = quarters == 2;
  return Replace(
      upright ? width : height, upright ? height : width, get().pixel_format,
      [&](const cv_image_t* from, cv_image_t* to) { return cv_common_image_rotate(from, to, 90 * quarters); });
}

int WorkingImage::Convert(cv_pixel_format format) {
  if (get().pixel_format == static_cast<uint32_t>(format)) return CV_OK;
  cv_image_t* made = nullptr;
  // Does not go through Replace, which allocates zeroed memory: the conversion fills the whole
  // image, so clearing it first would be wasted.
  if (const int code = AllocateUnfilledImage(get().width, get().height, format, &made)) return code;
  // Takes ownership before the conversion, so a failure there releases the new image and copy_
  // stays as it is.
  FrameCopy next(made);
  if (const int code = cv_common_color_convert(&get(), made)) return code;
  copy_ = std::move(next);
  return CV_OK;
}
