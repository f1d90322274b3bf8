// cv_image_t: allocation, release, and the operations that the C interface and the face components apply to images.
// Every operation on records returns a code of cv_result_t. After a failure found by its checks the destination is
// unchanged. Two-image operations take two single images or two batches of equal count. Source and destination of a
// conversion, resize, rotation or crop can overlap.
#pragma once

#include <cstdint>
#include <memory>

#include "cv_face.h"
#include "image/sdk_cv/imat.h"
#include "image/sdk_framework/image_view.h"

// What an operation that reads pixels asks of a record:
//   CV_E_INVALID_ARGUMENT      null record or data, unknown device, empty size, negative count, a stride that is
//                              shorter than a row or ends inside a float
//   CV_E_INVALID_PIXEL_FORMAT  no operation takes the format
//   CV_E_MODEL_FAILED          a 4:2:0 image with an odd side
//   CV_E_OUT_OF_MEMORY         an image above INT32_MAX bytes
int ExamineImage(const cv_image_t* image);

// ---- The record ----

// A zeroed block for `count` images. `strict` makes an unknown format an exception.
int cv_image_allocate_ex(int count, int width, int height, int strict, cv_pixel_format format, cv_device_t device,
                         cv_image_t** out);
int cv_image_allocate_one(int width, int height, int ignored, cv_pixel_format format, cv_image_t** out);
int cv_image_allocate(int width, int height, cv_pixel_format format, cv_image_t** out);
// For one who writes every pixel before anything reads it: clearing a frame costs a good part of converting it.
int AllocateUnfilledImage(int width, int height, cv_pixel_format format, cv_image_t** out);
void cv_image_release(cv_image_t* image);

struct ImageDeleter {
  void operator()(cv_image_t* image) const { cv_image_release(image); }
};
using ImagePtr = std::unique_ptr<cv_image_t, ImageDeleter>;

int64_t RowStride(const cv_image_t& image);  // bytes from row to row
inline int CountOf(const cv_image_t* image) { return image->count == 0 ? 1 : image->count; }
inline bool LiesInside(const cv_rect_t& rect, const cv_image_t& image) {  // and holds a pixel
  const auto [left, top, right, bottom] = rect;
  return left >= 0 && top >= 0 && left < right && top < bottom && right <= image.width && bottom <= image.height;
}
// First byte of image `index` of a batch. Stride 0 means packed rows, here and everywhere in this file.
uint8_t* cv_image_get_data(const cv_image_t* image, int index);

// Examines the record and calls `visit` once with the typed view of image 0: imgbase::CImageRef<uint8_t>, or the colour
// views of BGR_888, RGB_888, BGRA_8888 and RGBA_8888. Another format gives CV_E_INVALID_PIXEL_FORMAT; after any code
// but CV_OK there was no call.
template <class Visitor>
int VisitImage(const cv_image_t* image, Visitor&& visit) {
  if (const int code = ExamineImage(image)) return code;
  if (image->device != CV_DEVICE_CPU) return CV_E_INVALID_ARGUMENT;
  const auto call = [&]<class Pixel>(Pixel) {
    visit(imgbase::ImageRefOf<Pixel>(cv_image_get_data(image, 0), image->width, image->height, image->stride));
    return int{CV_OK};
  };
  switch (image->pixel_format) {
    case CV_PIX_FMT_GRAY8:
      return call(uint8_t{});
    case CV_PIX_FMT_BGR888:
      return call(imgbase::Pixel_BGR_888{});
    case CV_PIX_FMT_RGB888:
      return call(imgbase::Pixel_RGB_888{});
    case CV_PIX_FMT_BGRA8888:
      return call(imgbase::Pixel_BGRA_8888{});
    case CV_PIX_FMT_RGBA8888:
      return call(imgbase::Pixel_RGBA_8888{});
    default:
      return CV_E_INVALID_PIXEL_FORMAT;
  }
}

// The other description of the same images. The first throws the code of an image that ExamineImage refuses; the second
// describes images begin to end - 1, or nothing (null data) when they do not exist or do not lie in one piece.
sdk_cv::IMat cv_image_to_imat(const cv_image_t* image);
cv_image_t imat_to_cv_image(const sdk_cv::IMat& imat, int begin, int end);
sdk_cv::PixelFormat cv_pixel_format_to_sdk_cv(cv_pixel_format format);
cv_pixel_format sdk_cv_to_cv_pixel_format(sdk_cv::PixelFormat format);

// ---- Operations ----

enum cv_image_resize_method : uint32_t { CV_IMAGE_RESIZE_BILINEAR, CV_IMAGE_RESIZE_AREA };

int cv_common_color_convert(const cv_image_t* src, cv_image_t* dst);
int cv_common_image_resize(const cv_image_t* src, cv_image_t* dst, cv_image_resize_method method);
int cv_common_image_rotate(const cv_image_t* src, cv_image_t* dst, int degree);  // 0, 90, 180, 270
int cv_common_image_crop(const cv_image_t* src, const cv_rect_t* rect, cv_image_t* dst);
int cv_common_image_flip(cv_image_t* image);  // left and right, in place

// Moves `n` points (x, y) of src as closely as possible onto the reference points in dst by turning, scaling and
// shifting. dst is GRAY8, BGR888 or RGBA8888. Outside of src: border_mode 0 gives 0, 1 mid-gray, 2 the nearest pixel.
int cv_common_warp_image_by_points(const cv_image_t* src, const float* src_points, int n, const float* ref_points,
                                   cv_image_t* dst, int border_mode);

// An upright face of 178 x 218 pixels by its 21 or 106 landmarks (x, y). The caller releases *out, also after a failure
// that left an image there.
int cv_common_crop_face_by_points(const cv_image_t* src, const float* points, int point_count, cv_image_t** out,
                                  int border_mode);

int cv_common_image_histogram_equalization(const cv_image_t* src, cv_image_t* dst);  // GRAY8; src may be dst

// width x height pairs: the first value of each goes to even_out, the second to odd_out, limited to 255. Only GRAY8
// images are written; others give CV_OK too.
int cv_common_split_u16_pairs(const uint16_t* pairs, int width, int height, cv_image_t* odd_out, cv_image_t* even_out);

// Stretches the values between the darkest and the brightest 0.01 % of the pixels to 0..255. Packed pixels.
void cv_common_image_gray16_to_gray8(const uint16_t* src, uint8_t* dst, int count);
