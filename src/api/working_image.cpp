#include "api/working_image.h"

#include "base/numeric.h"
#include "cimage/image.h"

unsigned ResizeConfigFromFlags(unsigned flags) {
  for (unsigned bit = 0x80; bit > 1; bit >>= 1)
    if (flags & bit) return bit;
  return 0;
}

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
  const int other = base::Saturate<int>(plan.scale * static_cast<float>(wide ? height : width));
  plan.width = wide ? length : other;
  plan.height = wide ? other : length;
  plan.resize = plan.width != width || plan.height != height;
  return plan;
}

void ImageAutoRelease::operator()(cv_image_t* image) const {
  base::ApiLog("face_utils", "operator()")({1, 202}, "Image auto release:%p\n", static_cast<void*>(image));
  cv_image_release(image);
}

int AllocateImage(int width, int height, uint32_t format, FrameCopy* image) {
  cv_image_t* made = nullptr;
  const int code = cv_image_allocate(width, height, static_cast<cv_pixel_format>(format), &made);
  image->reset(made);
  return code;
}

int WorkingImage::Wrap(const void* pixels, uint32_t format, int width, int height, int stride) {
  frame_ = {};
  frame_.data = const_cast<void*>(pixels);  // only read
  frame_.pixel_format = format;
  frame_.width = width;
  frame_.height = height;
  frame_.stride = stride;
  frame_.count = 1;
  return ExamineImage(&frame_);
}

int WorkingImage::Resize(unsigned configuration) {
  const cv_image_t& from = get();
  ResizePlan plan = ShouldResize(configuration, from.width, from.height);
  if (!plan.resize) return CV_OK;
  const uint32_t format = from.pixel_format;
  if (format == CV_PIX_FMT_YUV420P || format == CV_PIX_FMT_NV12 || format == CV_PIX_FMT_NV21) {
    plan.width += plan.width % 2;
    plan.height += plan.height % 2;
  }
  FrameCopy resized;
  if (const int code = AllocateImage(plan.width, plan.height, format, &resized)) return code;
  if (const int code = cv_common_image_resize(&from, resized.get(), CV_IMAGE_RESIZE_BILINEAR)) return code;
  copy_ = std::move(resized);
  scale_ = plan.scale;
  return CV_OK;
}

int WorkingImage::Convert(cv_pixel_format format) {
  const cv_image_t& from = get();
  if (from.pixel_format == static_cast<uint32_t>(format)) return CV_OK;
  FrameCopy converted;
  if (const int code = AllocateImage(from.width, from.height, format, &converted)) return code;
  if (const int code = cv_common_color_convert(&from, converted.get())) return code;
  copy_ = std::move(converted);
  return CV_OK;
}
