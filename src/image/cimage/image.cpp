/*
 * Builds, checks and frees cv_image_t records and translates them to and from sdk_cv::IMat. The
 * public allocators fill an ImageRequest and pass it to Allocate, while ExamineImage is the gate
 * that cv_image_to_imat puts in front of a caller's record. Data is either one block with the
 * images of a batch back to back, or, with image_pointers set, a table with one pointer per image.
 * Sizes are computed in 64 bits and held against kMaxBytes before they are narrowed to the int
 * strides of the record and of IMat.
 */
#include "image/cimage/image.h"

#include <cstdlib>
#include <limits>
#include <new>
#include <vector>

#include "base/errors.h"
#include "image/sdk_cv/formats.h"

namespace {

// Limit for one image, not for a batch: count has no part in it. Anything below it fits the 32-bit
// stride field and the int steps of an IMat.
constexpr int64_t kMaxBytes = std::numeric_limits<int32_t>::max();

sdk_cv::PixelFormat FormatOf(const cv_image_t& image) {
  return cv_pixel_format_to_sdk_cv(static_cast<cv_pixel_format>(image.pixel_format));
}

bool IsSubsampled(uint32_t format) {
  return format == CV_PIX_FMT_YUV420P || format == CV_PIX_FMT_NV12 || format == CV_PIX_FMT_NV21;
}

// PIX64 gets its pixel size here and not from the format table. A result of 0 for a positive width
// means that the format has no pixel size, which Allocate uses as its format check.
int64_t PackedStride(uint32_t format, int width) {
  const int pixel = format == CV_PIX_FMT_PIX64
                        ? 8
                        : sdk_cv::PixelSize(cv_pixel_format_to_sdk_cv(static_cast<cv_pixel_format>(format)));
  return int64_t{width} * pixel;
}

// A 4:2:0 image has half as many chroma bytes as luma bytes: stride 640 and height 480 give 307200
// / 2 * 3 = 460800. Halving first is exact because callers have refused odd heights before.
int64_t ImageBytes(uint32_t format, int64_t stride, int height) {
  return IsSubsampled(format) ? stride * height / 2 * 3 : stride * height;
}

// The stride is tested first so that the product cannot overflow: with both factors below 2^31,
// even one and a half times the product stays below 2^63.
bool IsTooLarge(uint32_t format, int64_t stride, int height) {
  return stride > kMaxBytes || ImageBytes(format, stride, height) > kMaxBytes;
}

// The defaults describe one zeroed CPU image, so a caller names just what differs.
struct ImageRequest {
  cv_pixel_format format;
  int width, height;
  int count = 1;
  cv_device_t device = CV_DEVICE_CPU;
  bool zeroed = true;
};

// Writes *out on success alone; on failure the caller's pointer keeps its value.
int Allocate(const ImageRequest& request, cv_image_t** out) {
  const auto& [format, width, height, count, device, zeroed] = request;
  // Stands before the general check, so its code wins: a 641 x 0 NV12 request gives
  // CV_E_MODEL_FAILED, a 640 x 0 one CV_E_INVALID_ARGUMENT.
  if (IsSubsampled(format) && (width % 2 || height % 2)) return CV_E_MODEL_FAILED;
  if (width < 1 || height < 1 || count < 0 || !out || device != CV_DEVICE_CPU) return CV_E_INVALID_ARGUMENT;
  const int64_t stride = PackedStride(format, width);
  if (stride == 0) return CV_E_INVALID_PIXEL_FORMAT;
  if (IsTooLarge(format, stride, height)) return CV_E_OUT_OF_MEMORY;
  // The owner deletes the record again if the pixels cannot be allocated below.
  ImagePtr image(new (std::nothrow) cv_image_t{});
  if (!image) return CV_E_OUT_OF_MEMORY;
  image->count = count ? count : 1;
  const size_t bytes = ImageBytes(format, stride, height);
  // calloc checks the product of count and size itself. The plain product for malloc stays within
  // kMaxBytes because AllocateUnfilledImage, which alone clears `zeroed`, leaves count at 1.
  image->data = zeroed ? std::calloc(image->count, bytes) : std::malloc(image->count * bytes);
  if (!image->data) return CV_E_OUT_OF_MEMORY;
  image->pixel_format = format;
  image->width = width;
  image->height = height;
  image->stride = static_cast<int32_t>(stride);
  *out = image.release();
  return CV_OK;
}

}  // namespace

int64_t RowStride(const cv_image_t& image) {
  return image.stride ? image.stride : PackedStride(image.pixel_format, image.width);
}

// The first failing test decides the code. The format comes before the sizes because the row
// length below depends on it.
int ExamineImage(const cv_image_t* image) {
  if (!image || !image->data) return CV_E_INVALID_ARGUMENT;
  if (FormatOf(*image) == sdk_cv::PIX_FMT_NONE) return CV_E_INVALID_PIXEL_FORMAT;
  if (image->device > CV_DEVICE_OCL || image->width < 1 || image->height < 1 || image->count < 0)
    return CV_E_INVALID_ARGUMENT;
  if (IsSubsampled(image->pixel_format) && (image->width % 2 || image->height % 2)) return CV_E_MODEL_FAILED;
  const int64_t row = PackedStride(image->pixel_format, image->width);
  // Stride 0 is let through as packed rows; a negative one is below any row length and fails here.
  if (image->stride && image->stride < row) return CV_E_INVALID_ARGUMENT;
  if (image->pixel_format == CV_PIX_FMT_GRAYF32 && image->stride % 4) return CV_E_INVALID_ARGUMENT;
  // RowStride, not the stored stride, so that packed images are measured too.
  if (IsTooLarge(image->pixel_format, RowStride(*image), image->height)) return CV_E_OUT_OF_MEMORY;
  // In a pointer table one missing image refuses the whole batch. A count of 0 still has its first
  // entry checked.
  for (int i = 0; image->image_pointers && i < CountOf(image); ++i) {
    if (!cv_image_get_data(image, i)) return CV_E_INVALID_ARGUMENT;
  }
  return CV_OK;
}

int cv_image_allocate_ex(int count, int width, int height, int strict, cv_pixel_format format, cv_device_t device,
                         cv_image_t** out) {
  const int code =
      Allocate({.format = format, .width = width, .height = height, .count = count, .device = device}, out);
  // Just the format error becomes an exception; the other failures come back as codes even when
  // strict.
  if (strict && code == CV_E_INVALID_PIXEL_FORMAT)
    throw kvsdk::core::CV_Common_DEV_Exception("cv_image_allocate_ex allocate error", -1);
  return code;
}

int AllocateUnfilledImage(int width, int height, cv_pixel_format format, cv_image_t** out) {
  return Allocate({.format = format, .width = width, .height = height, .zeroed = false}, out);
}

int cv_image_allocate_one(int width, int height, int, cv_pixel_format format, cv_image_t** out) {
  return cv_image_allocate(width, height, format, out);
}

int cv_image_allocate(int width, int height, cv_pixel_format format, cv_image_t** out) {
  return Allocate({.format = format, .width = width, .height = height}, out);
}

// With a pointer table this frees the table, not the images it points to. Pixels on another device
// are left alone and the record alone is deleted. The record must come from new and its CPU data
// from malloc or calloc, as in Allocate.
void cv_image_release(cv_image_t* image) {
  if (!image) return;
  if (image->device == CV_DEVICE_CPU) std::free(image->data);
  delete image;
}

// The index is not checked against count. In one block, image 3 of a packed 4 x 2 BGR888 batch
// begins at byte 3 * 24 = 72.
uint8_t* cv_image_get_data(const cv_image_t* image, int index) {
  if (!image || !image->data) return nullptr;
  if (image->image_pointers) return static_cast<uint8_t**>(image->data)[index];
  return static_cast<uint8_t*>(image->data) + index * ImageBytes(image->pixel_format, RowStride(*image), image->height);
}

sdk_cv::PixelFormat cv_pixel_format_to_sdk_cv(cv_pixel_format format) {
  for (const auto& info : sdk_cv::kFormats) {
    if (info.c_format == static_cast<int>(format)) return info.format;
  }
  return sdk_cv::PIX_FMT_NONE;
}

cv_pixel_format sdk_cv_to_cv_pixel_format(sdk_cv::PixelFormat format) {
  return static_cast<cv_pixel_format>(sdk_cv::InfoOf(format).c_format);
}

sdk_cv::IMat cv_image_to_imat(const cv_image_t* image) {
  if (const int code = ExamineImage(image)) throw kvsdk::core::CV_Common_Exception(code);
  const auto device = static_cast<sdk_cv::IMatDevice>(sdk_cv::DEV_CPU + image->device);
  const sdk_cv::PixelFormat format = FormatOf(*image);
  const auto stride = static_cast<int>(RowStride(*image));
  // Bytes from image to image, row to row, pixel to pixel and element to element: packed 640 x 480
  // BGR888 gives 921600, 1920, 3, 1.
  const sdk_cv::DimArray steps{static_cast<int>(ImageBytes(image->pixel_format, stride, image->height)), stride,
                               sdk_cv::PixelSize(format), sdk_cv::ElementSize(sdk_cv::InfoOf(format).element)};
  // Meaningful for a pointer table alone; otherwise data holds pixels and this pointer is not
  // followed.
  auto** first = static_cast<void**>(image->data);
  sdk_cv::IMat imat = image->image_pointers ? sdk_cv::IMat(device, image->height, image->width, format,
                                                           std::vector<void*>(first, first + CountOf(image)), {}, steps)
                                            : sdk_cv::IMat(device, CountOf(image), image->height, image->width, format,
                                                           image->data, steps);
  // What lies between the rows can be other pixels of the caller, and after the last row it can be missing. Only the
  // chroma of YUV420P does not keep to the rows of the luma.
  imat.GetRep()->region_ = format != sdk_cv::PIX_FMT_YUV420P;
  return imat;
}

// The record borrows the pixels of the IMat, so it must not outlive them.
cv_image_t imat_to_cv_image(const sdk_cv::IMat& imat, int begin, int end) {
  base::Check(imat.IsImage(), "imat.IsImage()");
  cv_image_t image{};
  const int format = sdk_cv::InfoOf(imat.Format()).c_format;
  if (begin < 0 || end > imat.Number() || end <= begin || format < 0) return image;
  // A record made here has one pointer and one stride, so several images must follow each other
  // without gaps.
  if (end - begin > 1 && (!imat.Contiguous() || imat.Separate())) return image;
  image.data = imat.Data(begin);
  image.pixel_format = format;
  image.width = imat.Cols();
  image.height = imat.Rows();
  image.stride = imat.Steps()[1];
  image.device = imat.Device() - sdk_cv::DEV_CPU;
  image.count = end - begin;
  return image;
}
