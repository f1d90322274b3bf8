// What the networks of the feature engine see of an image.
#include <cmath>
#include <span>
#include <type_traits>
#include <utility>

#include "base/numeric.h"
#include "face/attribute/feature/engine.h"
#include "face/common/refusal.h"
#include "image/cimage/image.h"
#include "image/cimage/working_image.h"

namespace verif_engine {
namespace {

using Entry = Engine::config_entry;

// Upper bound for the values of one configuration over a whole batch: 268435456, which as floats
// take 1 GiB. It is a double because Examine forms the product it is compared with in double.
constexpr double kMaxPatchValues = 1 << 28;

// The ends of a window of `size` around `centre`. One that reaches an edge of the image shrinks on both sides, to a
// pixel less than would fit.
std::pair<int, int> Span(float centre, int size, int image_size) {
  // The second test works with the size that the first may already have cut, so a window too large
  // for both sides is fitted to both edges in turn. A window well inside keeps its size: centre 50
  // and size 40 in an image of 100 give 30 and 70.
  const auto room = static_cast<float>(image_size);
  if (centre < static_cast<float>(size / 2)) size = base::Saturate<int>(2 * centre - 0.5);
  if (room <= centre + static_cast<float>(size / 2)) size = base::Saturate<int>(2 * (room - centre) - 0.5);
  const float half = 0.5f * static_cast<float>(size);
  return {base::Saturate<int>(centre - half), base::Saturate<int>(centre + half)};
}

// crop_width is the width of the window and crop_size its height. The offset moves the centre down
// from the middle, and fmin stops it at the lower edge: a height of 200 and an offset of 15 put it
// at 115.
cv_rect_t Window(const cv_image_t& image, const Entry& entry) {
  const auto width = static_cast<float>(image.width), height = static_cast<float>(image.height);
  const float y = std::fmin(0.5f * height + static_cast<float>(entry.crop_center_y_offset), height);
  const auto [left, right] = Span(0.5f * width, entry.crop_width, image.width);
  const auto [top, bottom] = Span(y, entry.crop_size, image.height);
  return {left, top, right, bottom};
}

// The format an image is converted to before it is cut. RGBA stays as it is so that a network with
// four channels can still get the fourth byte; any other format becomes BGR unless one channel is
// asked for.
cv_pixel_format PatchFormat(const cv_image_t& images, const Entry& entry) {
  if (entry.channel == 1) return CV_PIX_FMT_GRAY8;
  return images.pixel_format == CV_PIX_FMT_RGBA8888 ? CV_PIX_FMT_RGBA8888 : CV_PIX_FMT_BGR888;
}

// The byte of a pixel that each channel takes.
std::span<const int> ChannelOrder(uint32_t format) {
  // The RGBA entry starts with byte 2, so that both colour formats yield blue, green, red in that
  // order, with alpha last.
  static constexpr int kGray[] = {0}, kBgr[] = {0, 1, 2}, kRgba[] = {2, 1, 0, 3};
  if (format == CV_PIX_FMT_GRAY8) return kGray;
  if (format == CV_PIX_FMT_BGR888) return kBgr;
  return kRgba;
}

// The first factor is widened so that the product is formed in size_t. A patch of 112 by 96 with 3
// channels has 32256 values.
size_t ValuesPerImage(const Entry& entry) { return size_t(entry.final_size) * entry.final_width * entry.channel; }

// Must pass before anything is allocated or written. The sizes are tested for being positive
// before they are multiplied, and the channel test keeps the writers from indexing past the end of
// ChannelOrder: four channels from a BGR image are refused, as that order has three entries.
cv_result_t Examine(const cv_image_t* images, const Entry& entry) {
  if (const int code = ExamineImage(images)) return code;
  if (images->device != CV_DEVICE_CPU || images->count < 0) return CV_E_INVALID_ARGUMENT;
  if (entry.final_size < 1 || entry.final_width < 1 || entry.channel < 1) return CV_E_INVALID_ARGUMENT;
  const ptrdiff_t input_channel = std::ssize(ChannelOrder(PatchFormat(*images, entry)));
  if (!kvsdk::Holds(input_channel >= entry.channel, "input_channel >= entry.channel")) return CV_E_INVALID_ARGUMENT;
  const double values = static_cast<double>(ValuesPerImage(entry)) * CountOf(images);
  return values <= kMaxPatchValues ? CV_OK : CV_E_INVALID_ARGUMENT;
}

template <class T>
T ValueOf(uint8_t byte) {
  // Floats are spread evenly from -1.6 for byte 0 to about 1.6 for byte 255; bytes pass through
  // unchanged.
  if constexpr (std::is_same_v<T, float>)
    return std::fma(static_cast<float>(byte), 0.012549019f, -1.6f);  // 3.2 / 255
  else
    return byte;
}

// One byte of every pixel, row after row, into values that lie `step` apart.
template <class T>
void WriteChannel(const cv_image_t& patch, int byte, ptrdiff_t step, T* out) {
  // Rows are found through the stride, as they may be longer than their pixels, while the output
  // is packed. With a width of 4 and a step of 3, the pixel at x 2, y 1 goes to place (4 + 2) * 3
  // = 18, counted from the start of its channel.
  const ptrdiff_t pixel_size = std::ssize(ChannelOrder(patch.pixel_format)), stride = RowStride(patch);
  const uint8_t* in = cv_image_get_data(&patch, 0) + byte;
  for (ptrdiff_t y = 0; y < patch.height; ++y)
    for (ptrdiff_t x = 0; x < patch.width; ++x)
      out[(y * patch.width + x) * step] = ValueOf<T>(in[y * stride + x * pixel_size]);
}

// Plane after plane.
template <class T>
void WritePlanar(const cv_image_t& patch, int channels, T* out) {
  const std::span<const int> order = ChannelOrder(patch.pixel_format);
  const ptrdiff_t plane = ptrdiff_t{patch.width} * patch.height;
  for (int c = 0; c < channels; ++c) WriteChannel(patch, order[c], 1, out + c * plane);
}

// Pixel after pixel. Pixels that keep all their bytes also keep their own order.
template <class T>
void WriteInterleaved(const cv_image_t& patch, int channels, T* out) {
  const std::span<const int> order = ChannelOrder(patch.pixel_format);
  // RGBA with four channels therefore stays red, green, blue, alpha, but with three it is written
  // as blue, green, red. For BGR and grey both choices are the same.
  const bool whole_pixels = channels == std::ssize(order);
  for (int c = 0; c < channels; ++c) WriteChannel(patch, whole_pixels ? c : order[c], channels, out + c);
}

template <class T>
cv_result_t CutPatches(const cv_image_t& images, int count, const Entry& entry, bool interleaved, T* out) {
  // Such an image skips the crop because Span would shrink even an exact fit, as its second test
  // includes equality. The offset and crop_width play no part then.
  const bool whole_image = entry.crop_size == images.width && entry.crop_size == images.height;
  for (int i = 0; i < count; ++i) {
    WorkingImage patch;
    int code =
        patch.Wrap(cv_image_get_data(&images, i), images.pixel_format, images.width, images.height, images.stride);
    // The first failure is kept and skips the remaining steps. What earlier images have written to
    // the output stays there.
    if (!code) code = patch.Convert(PatchFormat(images, entry));
    if (!code && !whole_image) code = patch.Crop(Window(images, entry));
    if (!code) code = patch.ResizeTo(entry.final_width, entry.final_size);
    if (code) return code;
    const auto write = interleaved ? WriteInterleaved<T> : WritePlanar<T>;
    write(patch.get(), entry.channel, out + i * ValuesPerImage(entry));
  }
  return CV_OK;
}

}  // namespace

// The output needs room for ValuesPerImage times the number of images. An input_tensor_type of 1
// selects interleaved pixels, any other value planes.
cv_result_t Engine::crop_by_config_batch(const cv_image_t* images, float* out, const Entry& entry) const {
  if (const int code = Examine(images, entry)) return code;
  return CutPatches(*images, CountOf(images), entry, input_tensor_type == 1, out);
}

// Cuts the first image only, and as raw bytes, since the type of the output selects the unscaled
// ValueOf. The size limit still counts the whole batch.
cv_result_t Engine::crop_by_config(const cv_image_t* image, unsigned char* out, const Entry& entry) const {
  if (const int code = Examine(image, entry)) return code;
  return CutPatches(*image, 1, entry, input_tensor_type == 1, out);
}

// Appends one patch per configuration, each with the values of the whole batch. Examine runs here
// too, ahead of the same call in crop_by_config_batch, because the vector is sized from these
// numbers. After a failure the patches of earlier configurations remain in the list.
cv_result_t Engine::CropPatches(const cv_image_t* images, std::vector<patch2d>& patches) const {
  for (const Entry& entry : configs) {
    if (const int code = Examine(images, entry)) return code;
    patch2d patch{.data = std::vector<float>(ValuesPerImage(entry) * CountOf(images)),
                  .height = entry.final_size,
                  .width = entry.final_width,
                  .channel = entry.channel,
                  .extra_normalize_offset = entry.extra_normalize_offset};
    if (const int code = crop_by_config_batch(images, patch.data.data(), entry)) return code;
    patches.push_back(std::move(patch));
  }
  return CV_OK;
}

}  // namespace verif_engine
