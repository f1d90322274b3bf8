#include "face/detect/input.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "base/errors.h"
#include "base/numeric.h"
#include "face/common/refusal.h"

namespace kvsdk::detection {
namespace {

// The sides of image and entry that the rules for the factor compare.
struct Sides {
  float width, height;   // of the image
  float entry0, entry1;  // the first two numbers of the entry
  float shorter() const { return entry0 / std::min(width, height); }
  float longer() const { return entry1 / std::max(width, height); }
};

enum Size { kScaled, kScaledHeight, kEntry, kCorner };  // the last: scaled, on a canvas of the entry's size

constexpr struct {
  std::string_view name;
  Size size;
  float (*factor)(const Sides&);
} kPolicies[] = {
    {"default", kScaled, [](const Sides& s) { return std::min(std::max(s.shorter(), 1.0f), s.longer()); }},
    {"fix_range", kScaled, [](const Sides& s) { return std::min(s.shorter(), s.longer()); }},
    {"fix_width", kScaledHeight, [](const Sides& s) { return s.entry1 / s.width; }},
    {"fill_bnd", kCorner, [](const Sides& s) { return std::min(s.entry0 / s.height, s.entry1 / s.width); }},
    {"fix_scale", kEntry, [](const Sides& s) { return std::min(s.shorter(), s.longer()); }},
    {"fix_size", kEntry, [](const Sides& s) { return std::min(s.shorter(), s.longer()); }},
    {"fix_width_height", kEntry, [](const Sides&) { return 1.0f; }},
};

void Draw(const cv_image_t& image, bool nearest, cv_image_t* drawn) {
  const int code =
      nearest ? ResizeNearest(&image, drawn) : cv_common_image_resize(&image, drawn, CV_IMAGE_RESIZE_BILINEAR);
  RequireOk(code, "the image is resized");
}

// Copies luma and chroma of an NV21 picture into the upper left corner of a canvas.
void CopyToCorner(const cv_image_t& image, cv_image_t* canvas) {
  const auto copy = [&](int64_t from_row, int64_t to_row, int rows) {
    for (int y = 0; y < rows; ++y)
      std::memcpy(cv_image_get_data(canvas, 0) + (to_row + y) * canvas->stride,
                  cv_image_get_data(&image, 0) + (from_row + y) * image.stride, image.stride);
  };
  copy(0, 0, image.height);
  copy(image.height, canvas->height, image.height / 2);
}

}  // namespace

ImagePtr NewImage(int width, int height, uint32_t format, ImagePtr spare) {
  if (spare && spare->width == width && spare->height == height && spare->pixel_format == format) return spare;
  spare.reset();
  cv_image_t* image = nullptr;
  RequireOk(cv_image_allocate(width, height, static_cast<cv_pixel_format>(format), &image), "the image is allocated");
  return ImagePtr(image);
}

ImagePtr ConvertedImage(const cv_image_t& image, uint32_t format, ImagePtr spare) {
  ImagePtr converted = NewImage(image.width, image.height, format, std::move(spare));
  RequireOk(cv_common_color_convert(&image, converted.get()), "the image is converted");
  return converted;
}

bool IsReady(const cv_image_t& image, uint32_t format) {
  return image.pixel_format == format && image.device == CV_DEVICE_CPU && !image.image_pointers &&
         RowStride(image) == int64_t{image.width} * (format == CV_PIX_FMT_BGR888 ? 3 : 1);
}

ResizePlan PlanResize(const std::string& policy, int width, int height, const std::vector<int>& entry, bool even) {
  const auto rule =
      std::find_if(std::begin(kPolicies), std::end(kPolicies), [&](const auto& row) { return row.name == policy; });
  if (rule == std::end(kPolicies)) return {1, width, height, width, height};
  if (entry.size() < 2) throw core::CV_Common_Exception("an entry of \"scale\" has fewer than two numbers", -4);
  const Sides sides{static_cast<float>(width), static_cast<float>(height), static_cast<float>(entry[0]),
                    static_cast<float>(entry[1])};
  const float factor = rule->factor(sides);
  if (!(factor > 0 && std::isfinite(factor)))
    throw core::CV_Common_Exception("an entry of \"scale\" gives no size", -4);

  const auto side = [&](int exact) { return even ? std::max(exact, 2) & ~1 : std::max(exact, 1); };
  const int scaled_width = side(base::Saturate<int>(sides.width * factor));
  const int scaled_height = side(base::Saturate<int>(sides.height * factor));
  switch (rule->size) {
    case kScaled:
      return {factor, scaled_width, scaled_height, scaled_width, scaled_height};
    case kScaledHeight:
      return {factor, side(entry[1]), scaled_height, side(entry[1]), scaled_height};
    case kEntry:
      return {factor, side(entry[1]), side(entry[0]), side(entry[1]), side(entry[0])};
    case kCorner:
      return {factor, std::min(scaled_width, entry[1]), std::min(scaled_height, entry[0]), entry[1], entry[0]};
  }
  __builtin_unreachable();
}

ImagePtr DrawForNetwork(const cv_image_t& image, const ResizePlan& plan, bool nearest, ImagePtr spare) {
  ImagePtr canvas = NewImage(plan.canvas_width, plan.canvas_height, image.pixel_format, std::move(spare));
  const bool covered = plan.width == plan.canvas_width && plan.height == plan.canvas_height;
  if (!covered) std::fill(cv_image_get_data(canvas.get(), 0), cv_image_get_data(canvas.get(), 1), 0);
  if (covered || image.pixel_format != CV_PIX_FMT_NV21) {
    cv_image_t corner = *canvas;
    corner.width = plan.width;
    corner.height = plan.height;
    Draw(image, nearest, &corner);
  } else {  // a view of the corner would have its chroma under the drawn luma
    const ImagePtr drawn = NewImage(plan.width, plan.height, image.pixel_format);
    Draw(image, nearest, drawn.get());
    CopyToCorner(*drawn, canvas.get());
  }
  return canvas;
}

int PixelBytes(uint32_t format) {
  switch (format) {
    case CV_PIX_FMT_GRAY8:
      return 1;
    case CV_PIX_FMT_BGR888:
      return 3;
    case CV_PIX_FMT_BGRA8888:
      return 4;
    default:
      return 0;
  }
}

int ResizeNearest(const cv_image_t* source, cv_image_t* target) {
  if (source->pixel_format != target->pixel_format) {
    std::fputs("Input image pixel format mismatch.", stderr);
    return CV_E_OPERATION_FAILED;
  }
  const int size = PixelBytes(source->pixel_format);
  if (!size) {
    std::fputs("Image pixel_format not supported.", stderr);
    return CV_E_OPERATION_FAILED;
  }
  const auto nearest = [](int from, int to) {
    const float step = to == 1 ? 0 : static_cast<float>(from - 1) / static_cast<float>(to - 1);
    std::vector<int> positions(to);
    for (int i = 0; i < to; ++i) positions[i] = std::min((static_cast<int>(2 * i * step) + 1) >> 1, from - 1);
    return positions;
  };
  const std::vector<int> columns = nearest(source->width, target->width),
                         rows = nearest(source->height, target->height);
  for (int y = 0; y < target->height; ++y) {
    const uint8_t* from = cv_image_get_data(source, 0) + rows[y] * RowStride(*source);
    uint8_t* to = cv_image_get_data(target, 0) + y * RowStride(*target);
    for (int column : columns) to = std::copy_n(from + column * size, size, to);
  }
  return CV_OK;
}

namespace {

// What becomes of each byte value of a channel.
template <class T>
using ValueTable = std::array<T, 256>;

void FillTable(const VostrelParameters& params, int channel, float scale, ValueTable<float>* table) {
  if (params.image_std[channel] == 0)
    throw core::CV_Common_Exception(
        "each channel needs a number in \"image_mean\" and one other than 0 in \"image_std\"", -4);
  for (int value = 0; value < 256; ++value)
    (*table)[value] =
        std::fma(static_cast<float>(value), scale, -params.image_mean[channel]) / params.image_std[channel];
}
void FillTable(const VostrelParameters&, int, float scale, ValueTable<uint8_t>* table) {
  for (int value = 0; value < 256; ++value)
    (*table)[value] = static_cast<uint8_t>(base::Saturate<int>(static_cast<float>(value) * scale));
}

template <class T>
void FillChannels(const cv_image_t& image, const VostrelParameters& params, float scale, bool together,
                  const protector::ShadowBlob& blob) {
  const int channels = blob.shape[1], width = blob.shape[3];
  const int64_t plane = int64_t{width} * blob.shape[2], stride = RowStride(image);
  const uint8_t* pixels = cv_image_get_data(&image, 0);
  for (int c = 0; c < channels; ++c) {
    ValueTable<T> table;
    FillTable(params, c, scale, &table);
    T* out = reinterpret_cast<T*>(blob.data.get()) + c * (together ? 1 : plane);
    const int out_step = together ? channels : 1;
    const bool chroma = image.pixel_format == CV_PIX_FMT_NV21 && c > 0;
    for (int y = 0; y < image.height; ++y, out += int64_t{width} * out_step) {
      if (chroma) {  // a pair V, U for two by two pixels
        const uint8_t* row = pixels + (image.height + y / 2) * stride + (c == 1);
        for (int x = 0; x < image.width; ++x) out[x] = table[row[x & ~1]];
      } else {
        const int step = image.pixel_format == CV_PIX_FMT_BGR888 ? 3 : 1;
        const uint8_t* row = pixels + y * stride + (step == 3 ? c : 0);
        for (int x = 0; x < image.width; ++x) out[x * out_step] = table[row[x * step]];
      }
    }
  }
}

}  // namespace

void CheckInputFormat(const VostrelParameters& params) {
  const bool plain = (params.image_scale_factor == 0 || params.image_scale_factor == 1) && params.size_divisor <= 1;
  const cv_pixel_format format = params.inputimage_format;
  if (format != CV_PIX_FMT_GRAY8 && format != CV_PIX_FMT_BGR888 && !(format == CV_PIX_FMT_NV21 && plain))
    throw core::CV_Common_Exception("this \"inputimage_format\" does not work, or not with these settings", -4);
}

protector::ShadowBlob FillBlob(const cv_image_t& image, const VostrelParameters& params, protector::ShadowBlob spare) {
  const float scale = params.image_scale_factor == 0 ? 1 : params.image_scale_factor;
  const int divisor = std::max(params.size_divisor, 1);
  const bool gray = image.pixel_format == CV_PIX_FMT_GRAY8, bgr = image.pixel_format == CV_PIX_FMT_BGR888;
  const auto filled_up = [&](int size) { return base::Saturate<int>(base::RoundUp<int64_t>(size, divisor)); };
  const protector::ShadowBlob::shape_t shape = {1, gray ? 1 : 3, filled_up(image.height), filled_up(image.width)};
  const auto type = params.is_int8 ? sdk_cv::ELEMENT_TYPE_UINT8 : sdk_cv::ELEMENT_TYPE_FLOAT;
  // What is filled up has to be 0, as in a new blob.
  const bool reuse = spare.data && spare.shape == shape && spare.element_type == type && divisor == 1;
  const protector::ShadowBlob blob = reuse ? std::move(spare) : protector::ShadowBlob(shape, type);
  const bool together = bgr && params.input_tensor_type == 1;
  if (params.is_int8)
    FillChannels<uint8_t>(image, params, scale, together, blob);
  else
    FillChannels<float>(image, params, scale, together, blob);
  return blob;
}

}  // namespace kvsdk::detection
