// Photos for tests of the C interface, in any size, turn and pixel format.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "cv_face.h"
#include "examples/picture.h"

// A frame with rows of `padding` extra bytes.
struct Photo {
  // The data pointer of this header leads into pixels, so the two have to stay together.
  cv_image_t image{};
  std::vector<uint8_t> pixels;

  Photo() = default;
  Photo(int width, int height, cv_pixel_format format, int padding = 0) {
    // Bytes per pixel of the first plane, which is 1 for grey and for the three YUV formats.
    const int bytes = format == CV_PIX_FMT_BGR888 || format == CV_PIX_FMT_RGB888       ? 3
                      : format == CV_PIX_FMT_BGRA8888 || format == CV_PIX_FMT_RGBA8888 ? 4
                                                                                       : 1;
    const bool yuv = format == CV_PIX_FMT_NV12 || format == CV_PIX_FMT_NV21 || format == CV_PIX_FMT_YUV420P;
    image.pixel_format = format;
    image.width = width;
    image.height = height;
    // A colour row of 8 pixels with 64 bytes of padding has a stride of 8 * 3 + 64 = 88.
    image.stride = width * bytes + padding;
    // In the YUV formats the chroma follows the luma and takes half as many rows again: 8 x 8
    // pixels need 12 rows.
    pixels.assign(size_t(image.stride) * (yuv ? height * 3 / 2 : height), 0);
    image.data = pixels.data();
  }
  // A copy would keep a data pointer into the vector of the original. A move hands over the buffer
  // itself, so the pointer stays valid.
  Photo(const Photo&) = delete;
  Photo(Photo&&) = default;
  Photo& operator=(Photo&&) = default;

  // Three bytes per pixel are assumed and no bounds are checked.
  uint8_t* At(int x, int y) { return &pixels[size_t(y) * image.stride + 3 * x]; }  // of a colour image

  static Photo Read(const std::string& path) {
    const Picture picture = Picture::Read(path);
    Photo photo(picture.width, picture.height, CV_PIX_FMT_RGB888);
    if (!picture.pixels.empty()) std::memcpy(photo.pixels.data(), picture.pixels.data(), 3 * picture.pixels.size());
    return photo;
  }

  // Rows are packed while they are converted, and moved apart afterwards.
  Photo As(cv_pixel_format format, int padding = 0) const {
    Photo packed(image.width, image.height, format), photo(image.width, image.height, format, padding);
    // A failed conversion gives an empty Photo, which callers recognise by its null data.
    if (cv_common_image_color_convert(&image, &packed.image) != CV_OK) return {};
    // The rows are counted from the buffer and not from the height, so that chroma rows are moved
    // too.
    const size_t row = packed.image.stride, rows = packed.pixels.size() / row;
    for (size_t y = 0; y < rows; ++y) std::memcpy(&photo.pixels[y * photo.image.stride], &packed.pixels[y * row], row);
    return photo;
  }

  // Pixel (x, y) of the new image is pixel (m0 x + m1 y + m2, m3 x + m4 y + m5) / divisor of this one.
  Photo Map(int width, int height, const std::array<int, 6>& m, int divisor = 1) {
    // Both images are taken as three bytes per pixel, and the caller must choose a map that stays
    // inside this one.
    Photo photo(width, height, CV_PIX_FMT_RGB888);
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        std::memcpy(photo.At(x, y), At((m[0] * x + m[1] * y + m[2]) / divisor, (m[3] * x + m[4] * y + m[5]) / divisor),
                    3);
    return photo;
  }
};

struct Faces {
  cv_face_result_t* faces = nullptr;
  // No call that succeeds leaves -1 here, so a count of 0 was really written.
  int count = -1;

  Faces() = default;
  Faces(Faces&& other) noexcept { *this = std::move(other); }
  ~Faces() { cv_face_release_detector_result(faces, count); }
  // The old result goes to the other object, whose destructor releases it.
  Faces& operator=(Faces&& other) noexcept {
    std::swap(faces, other.faces);
    std::swap(count, other.count);
    return *this;
  }
  const cv_face_result_t& operator[](int i) const { return faces[i]; }

  // The call writes straight over faces and count, and nothing here releases an earlier result, so
  // take a fresh object for each call.
  cv_result_t Detect(cv_handle_t detector, const cv_image_t& image, int orientation = CV_ORIENTATION_0) {
    return cv_face_detect(detector, image.data, static_cast<cv_pixel_format>(image.pixel_format), image.width,
                          image.height, image.stride, orientation, &faces, &count);
  }
};

struct Detector {
  // The result is kept for the test to check, because ASSERT macros cannot be used in a
  // constructor.
  explicit Detector(uint32_t flags, const char* path = nullptr) {
    result = cv_face_create_detector(&handle, path, flags);
  }
  Detector(const Detector&) = delete;
  ~Detector() { cv_face_destroy_detector(handle); }

  cv_handle_t handle = nullptr;
  cv_result_t result;
};

// The expected values come in the order left, top, right, bottom, and there must be four of them.
inline void ExpectRect(const cv_rect_t& rect, std::vector<float> expected, float tolerance) {
  const std::vector<float> actual = {float(rect.left), float(rect.top), float(rect.right), float(rect.bottom)};
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(actual[i], expected[i], tolerance) << "side " << i;
}
