/*
 * Implements the image operations as argument checks followed by a guarded call of an engine. Most
 * operations on two images go through Run, which wraps both records as IMat, copies the source if
 * it overlaps the destination, and turns exceptions into codes. Warping and histogram equalization
 * work on the records directly, so they call ExamineImage themselves and demand CPU images.
 * Cropping a face chains allocation, an optional colour conversion and the warp.
 */
#include "image/sdk_cv/operations.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/errors.h"
#include "image/cimage/image.h"
#include "image/fastcv/geometry.h"
#include "image/sdk_framework/geometry.h"
#include "image/sdk_framework/warp.h"

namespace {

// What the checks of all operations on two images have in common.
bool HavePixels(const cv_image_t* src, const cv_image_t* dst) { return src && dst && src->data && dst->data; }
bool SameSize(const cv_image_t* src, const cv_image_t* dst) {
  return src->width == dst->width && src->height == dst->height;
}
// Counts 0 and 1 both mean a single image, so they fit each other. Negative counts can pass here;
// ExamineImage refuses them later.
bool BatchesFit(const cv_image_t* src, const cv_image_t* dst) {
  return (src->count <= 1 && dst->count <= 1) || src->count == dst->count;
}
bool OnCpu(const cv_image_t* src, const cv_image_t* dst) {
  return src->device == CV_DEVICE_CPU && dst->device == CV_DEVICE_CPU;
}

// YUYV and UYVY can be converted and copied; no engine moves their pixels.
bool IsPackedPairs(const cv_image_t* image) {
  return image->pixel_format == CV_PIX_FMT_YUYV || image->pixel_format == CV_PIX_FMT_UYVY;
}

// Turns what `body` throws into a code.
template <class Body>
int Run(Body body) {
  // Also catches what cv_image_to_imat throws, so a record that ExamineImage refuses ends as a
  // code as well.
  try {
    body();
    return CV_OK;
  } catch (...) {
    return kvsdk::core::ResultOfException(CV_E_OPERATION_FAILED);
  }
}

// Where the pixels of a block lie, from its first byte on: `size` bytes every `step` bytes.
struct Rows {
  ptrdiff_t count, step, size;

  // The last row counts without its padding: 3 rows of 300 bytes every 320 bytes extend over 2 *
  // 320 + 300 = 940 bytes.
  ptrdiff_t Extent() const { return (count - 1) * step + size; }
};

// Describes one block of memory. Separate images have a block each, so a block holds one image;
// otherwise the rows of the whole batch run on in a single block.
Rows RowsOf(const sdk_cv::IMat& m) {
  const ptrdiff_t images = m.Separate() ? 1 : m.Number();
  if (!m.GetRep()->region_) return {1, 0, images * m.Steps()[0]};  // YUV420P, as one long row
  // Just the pixel bytes of a row are counted, so a neighbour that lies in the padding is not
  // taken for an overlap.
  return {images * m.Dim(1), m.Steps()[1], ptrdiff_t{m.Cols()} * m.Steps()[2]};
}

// Walks both row lists in address order, like a merge. Two crops side by side in one frame, bytes
// 0 to 99 and 200 to 299 of rows 640 bytes apart, interleave but share nothing, and the walk finds
// that out in linear time.
bool ShareBytes(const uint8_t* a, const Rows& a_rows, const uint8_t* b, const Rows& b_rows) {
  for (ptrdiff_t i = 0, j = 0; i < a_rows.count && j < b_rows.count;) {
    const uint8_t *x = a + i * a_rows.step, *y = b + j * b_rows.step;
    if (x < y + b_rows.size && y < x + a_rows.size) return true;
    // The row that begins earlier has ended before the other begins, and later rows of the other
    // block lie further on, so it can be dropped.
    ++(x < y ? i : j);
  }
  return false;
}

// Whether two images, or two batches, have pixels in common.
bool Overlap(const sdk_cv::IMat& a, const sdk_cv::IMat& b) {
  const Rows a_rows = RowsOf(a), b_rows = RowsOf(b);
  std::vector<const uint8_t*> others;  // the blocks of b by their place
  for (const auto& [begin, owner] : b.GetRep()->buffers_) others.push_back(static_cast<uint8_t*>(begin));
  // Blocks of b have equal extent, so sorted by start they are also sorted by end, which
  // partition_point below needs.
  std::ranges::sort(others);
  for (const auto& [begin, owner] : a.GetRep()->buffers_) {
    const auto* block = static_cast<uint8_t*>(begin);
    const auto ends_before = [&](const uint8_t* other) { return other + b_rows.Extent() <= block; };
    // Starts at the first block of b that ends after this block of a begins and stops at the first
    // that begins past its end. Just these candidates get the row by row comparison.
    for (auto other = std::ranges::partition_point(others, ends_before);
         other != others.end() && *other < block + a_rows.Extent(); ++other) {
      if (ShareBytes(block, a_rows, *other, b_rows)) return true;
    }
  }
  return false;
}

// Runs an operation on two images. Where they overlap, it gets a copy of the source.
template <class Operation>
int Run(const cv_image_t* src, const cv_image_t* dst, Operation operation) {
  return Run([&] {
    sdk_cv::IMat in = cv_image_to_imat(src), out = cv_image_to_imat(dst);
    // Without the copy the operation could read pixels it has already overwritten. The source is
    // the one replaced, since `out` must go on pointing at the caller's destination.
    if (Overlap(in, out)) in = in.To(sdk_cv::DEV_NONE, sdk_cv::StepMode::kSame);
    operation(in, out);
  });
}

// The brightness at two ranks of a 16-bit image becomes 0 and 255. Rows are `stride` bytes apart.
void StretchGray16(const uint8_t* src, ptrdiff_t src_stride, uint8_t* dst, ptrdiff_t dst_stride, int width,
                   int height) {
  // Copies the two bytes because an odd stride can put a value at an odd address, where a direct
  // uint16_t read is not allowed.
  const auto value = [&](int x, int y) {
    uint16_t v;
    std::memcpy(&v, src + y * src_stride + ptrdiff_t{2} * x, sizeof v);
    return int{v};
  };
  std::vector<int64_t> histogram(65536);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) ++histogram[value(x, y)];
  }
  // One pixel in 10000 is passed over at either end: 640 x 480 gives 307200 / 10000 = 30. Below
  // 10000 pixels it is 0, and the true minimum and maximum are used.
  const int64_t count = int64_t{width} * height, skip = count / 10000;
  // The value at a zero-based rank in sorted order. With 5 pixels of value 0 and 3 of value 7,
  // rank 6 uses up the first 5, leaves 1, and stops at 7. The rank must be below the pixel count,
  // or the search would run past the histogram.
  const auto at_rank = [&](int64_t rank) {
    int v = 0;
    while (rank >= histogram[v]) {
      rank -= histogram[v];
      ++v;
    }
    return v;
  };
  const int low = at_rank(skip), high = at_rank(count - 1 - skip);
  const auto stretched = [=](int v) {
    // When low equals high, this line and the next catch all values, so the division by zero is
    // not reached and a flat image becomes 0. With low 100 and high 1100, 600 becomes 500 * 255 /
    // 1000 = 127.
    if (v <= low) return 0;
    return v >= high ? 255 : (v - low) * 255 / (high - low);
  };
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) dst[y * dst_stride + x] = stretched(value(x, y));
  }
}

template <class Pixel>
void WarpImages(const cv_image_t* src, const cv_image_t* dst, const float* matrix, int border_mode) {
  const auto view = [](const cv_image_t* image, int i) {
    return imgbase::ImageRefOf<Pixel>(cv_image_get_data(image, i), image->width, image->height, image->stride);
  };
  // One matrix serves the whole batch. The index runs over src and is used for dst too, which
  // relies on BatchesFit.
  for (int i = 0; i < CountOf(src); ++i) {
    auto out = view(dst, i);
    imgbase::WarpPerspectiveBilinear<Pixel>(view(src, i), out, matrix, border_mode);
  }
}

// Whatever is neither GRAY8 nor BGR888 is treated as RGBA8888, so the caller must have limited the
// format to these three.
auto WarpFor(uint32_t format) {
  if (format == CV_PIX_FMT_GRAY8) return WarpImages<uint8_t>;
  return format == CV_PIX_FMT_BGR888 ? WarpImages<imgbase::Pixel_BGR_888> : WarpImages<imgbase::Pixel_RGBA_8888>;
}

}  // namespace

// The destination must have its size, format and pixels already; nothing is allocated for it here.
int cv_common_color_convert(const cv_image_t* src, cv_image_t* dst) {
  if (!HavePixels(src, dst) || !SameSize(src, dst) || !BatchesFit(src, dst)) return CV_E_INVALID_ARGUMENT;
  // This pair is stretched, not converted by CvtColor. Images of a batch get their own histogram,
  // so equal input values can come out differently in two of them.
  if (src->pixel_format == CV_PIX_FMT_GRAY16 && dst->pixel_format == CV_PIX_FMT_GRAY8) {
    if (!OnCpu(src, dst)) return CV_E_INVALID_ARGUMENT;
    return Run(src, dst, [](const sdk_cv::IMat& in, const sdk_cv::IMat& out) {
      for (int i = 0; i < in.Number(); ++i)
        StretchGray16(in.Data(i), in.Steps()[1], out.Data(i), out.Steps()[1], in.Cols(), in.Rows());
    });
  }
  const auto from = cv_pixel_format_to_sdk_cv(static_cast<cv_pixel_format>(src->pixel_format));
  const auto to = cv_pixel_format_to_sdk_cv(static_cast<cv_pixel_format>(dst->pixel_format));
  // Equal formats pass as a plain copy. Two unknown formats are equal too, as PIX_FMT_NONE, and
  // are refused by ExamineImage inside Run.
  if (from != to && !sdk_cv::CanConvert(from, to)) return CV_E_INVALID_PIXEL_FORMAT;
  return Run(src, dst, [](const sdk_cv::IMat& in, sdk_cv::IMat& out) { sdk_cv::CvtColor(in, out); });
}

int cv_common_image_resize(const cv_image_t* src, cv_image_t* dst, cv_image_resize_method method) {
  if (!HavePixels(src, dst)) return CV_E_INVALID_ARGUMENT;
  if (src->pixel_format != dst->pixel_format) return CV_E_INVALID_PIXEL_FORMAT;
  if (!BatchesFit(src, dst) || method > CV_IMAGE_RESIZE_AREA) return CV_E_INVALID_ARGUMENT;
  // At equal size nothing has to be resampled, so YUYV and UYVY get through as a copy.
  if (!SameSize(src, dst) && IsPackedPairs(src)) return CV_E_INVALID_PIXEL_FORMAT;
  const auto interp = method == CV_IMAGE_RESIZE_AREA ? sdk_cv::INTERP_AREA : sdk_cv::INTERP_BILINEAR;
  return Run(src, dst, [&](const sdk_cv::IMat& in, sdk_cv::IMat& out) { sdk_cv::Resize(in, out, interp); });
}

int cv_common_image_rotate(const cv_image_t* src, cv_image_t* dst, int degree) {
  if (!HavePixels(src, dst) || !BatchesFit(src, dst)) return CV_E_INVALID_ARGUMENT;
  if (src->pixel_format != dst->pixel_format) return CV_E_INVALID_PIXEL_FORMAT;
  const bool upright = degree == 0 || degree == 180, swaps = degree == 90 || degree == 270;
  const bool swapped = src->width == dst->height && src->height == dst->width;
  // The destination must fit exactly: 640 x 480 turned by 90 needs 480 x 640. Angles outside the
  // four, such as -90 or 360, set neither flag and fail here as well.
  if (!(upright && SameSize(src, dst)) && !(swaps && swapped)) return CV_E_INVALID_ARGUMENT;
  if (degree != 0 && IsPackedPairs(src)) return CV_E_INVALID_PIXEL_FORMAT;
  return Run(src, dst, [&](const sdk_cv::IMat& in, sdk_cv::IMat& out) { sdk_cv::Rotate(in, degree, out); });
}

int cv_common_image_crop(const cv_image_t* src, const cv_rect_t* rect, cv_image_t* dst) {
  if (!HavePixels(src, dst) || !rect) return CV_E_INVALID_ARGUMENT;
  if (src->pixel_format != dst->pixel_format) return CV_E_INVALID_PIXEL_FORMAT;
  const auto [left, top, right, bottom] = *rect;
  // right and bottom are exclusive, so a rectangle from 10 to 30 needs a destination 20 wide.
  if (!BatchesFit(src, dst) || !LiesInside(*rect, *src) || right - left != dst->width || bottom - top != dst->height) {
    return CV_E_INVALID_ARGUMENT;
  }
  // A rectangle as large as the source that lies inside it is the whole source, so YUYV and UYVY
  // are accepted here just for a copy.
  if (!SameSize(src, dst) && IsPackedPairs(src)) return CV_E_INVALID_PIXEL_FORMAT;
  return Run(src, dst,
             [&](const sdk_cv::IMat& in, sdk_cv::IMat& out) { sdk_cv::Crop(in, rect->left, rect->top, out); });
}

int cv_common_image_flip(cv_image_t* image) {
  if (!image || !image->data) return CV_E_INVALID_ARGUMENT;
  if (IsPackedPairs(image)) return CV_E_INVALID_PIXEL_FORMAT;
  return Run([&] {
    sdk_cv::IMat pixels = cv_image_to_imat(image);
    sdk_cv::Flip(pixels, true);
  });
}

// Finds one transform from the point pairs and applies it to the whole batch. Unlike the
// operations on two IMats, nothing here copies a source that overlaps dst.
int cv_common_warp_image_by_points(const cv_image_t* src, const float* src_points, int n, const float* ref_points,
                                   cv_image_t* dst, int border_mode) {
  if (!HavePixels(src, dst) || !src_points || !ref_points || n < 1 || !OnCpu(src, dst) || !BatchesFit(src, dst) ||
      border_mode < 0 || border_mode > 2) {
    return CV_E_INVALID_ARGUMENT;
  }
  const auto format = static_cast<cv_pixel_format>(dst->pixel_format);
  const bool colour = format == CV_PIX_FMT_BGR888 || format == CV_PIX_FMT_RGBA8888;
  // Gray output needs a gray source, while colour output accepts a source that can be converted to
  // it.
  const bool gray = format == CV_PIX_FMT_GRAY8 && src->pixel_format == CV_PIX_FMT_GRAY8;
  if (!colour && !gray) return CV_E_INVALID_ARGUMENT;
  if (const int code = ExamineImage(src)) return code;
  if (const int code = ExamineImage(dst)) return code;

  // Declared outside the branch because src points to this image until the warp is done.
  ImagePtr converted;
  if (src->pixel_format != dst->pixel_format) {
    cv_image_t* image = nullptr;
    // Takes the count of src so that the converted batch still fits dst. Not strict, because this
    // call stands outside Run and an exception would leave the function.
    if (const int code = cv_image_allocate_ex(src->count, src->width, src->height, 0, format, CV_DEVICE_CPU, &image)) {
      return code;
    }
    converted.reset(image);
    if (const int code = cv_common_color_convert(src, image)) return code;
    src = image;
  }
  return Run([&] {
    const auto points = [n](const float* xy) {
      std::vector<imgbase::Point_<float>> points;
      for (int i = 0; i < n; ++i) points.push_back({xy[2 * i], xy[2 * i + 1]});
      return points;
    };
    float matrix[3][3];
    imgbase::AffineImage::getRigidTransform(points(src_points), points(ref_points), matrix);
    const auto warp = WarpFor(format);
    // matrix[0] passes the nine values as one array, row after row.
    warp(src, dst, matrix[0], border_mode);
  });
}

int cv_common_crop_face_by_points(const cv_image_t* src, const float* points, int point_count, cv_image_t** out,
                                  int border_mode) {
  // The null test comes first because count and pixel_format are read before the warp makes its
  // own checks.
  if (!src || !points || !out || (point_count != 21 && point_count != 106)) return CV_E_INVALID_ARGUMENT;
  // Landmarks of the left eye, the right eye, and the two corners of the mouth.
  constexpr int k21[] = {16, 17, 19, 20}, k106[] = {104, 105, 84, 90};
  constexpr int kWidth = 178, kHeight = 218;
  // Where the left eye, the right eye and the middle of the mouth belong in the output, as x, y
  // pairs in the order of eyes_and_mouth.
  constexpr float kTemplate[] = {70.745f, 112.f, 108.237f, 112.f, 89.4324f, 153.514f};
  const int* at = point_count == 21 ? k21 : k106;
  // Landmark i has its x at 2 * i and its y at 2 * i + 1, so 16 is read from 32 and 33. The
  // corners of the mouth are averaged to one point, which leaves three pairs for the transform.
  const float eyes_and_mouth[] = {points[2 * at[0]],
                                  points[2 * at[0] + 1],
                                  points[2 * at[1]],
                                  points[2 * at[1] + 1],
                                  (points[2 * at[2]] + points[2 * at[3]]) * 0.5f,
                                  (points[2 * at[2] + 1] + points[2 * at[3] + 1]) * 0.5f};
  // The warp writes just GRAY8, BGR888 and RGBA8888, so sources in other formats come out as
  // BGR888.
  const bool keeps_format = src->pixel_format == CV_PIX_FMT_GRAY8 || src->pixel_format == CV_PIX_FMT_RGBA8888;
  const auto format = keeps_format ? static_cast<cv_pixel_format>(src->pixel_format) : CV_PIX_FMT_BGR888;
  *out = nullptr;
  if (const int code = cv_image_allocate_ex(src->count, kWidth, kHeight, 0, format, CV_DEVICE_CPU, out)) return code;
  return cv_common_warp_image_by_points(src, eyes_and_mouth, 3, kTemplate, *out, border_mode);
}

int cv_common_image_histogram_equalization(const cv_image_t* src, cv_image_t* dst) {
  if (!HavePixels(src, dst) || !SameSize(src, dst) || !OnCpu(src, dst)) return CV_E_INVALID_ARGUMENT;
  if (src->pixel_format != dst->pixel_format) return CV_E_INVALID_PIXEL_FORMAT;
  if (!BatchesFit(src, dst)) return CV_E_INVALID_ARGUMENT;
  if (src->pixel_format != CV_PIX_FMT_GRAY8) {
    base::LogFailedCheck("!\"CV_E_INVALID_PIXEL_FORMAT in histogram equalization\"", base::Place::Here());
    return CV_E_INVALID_PIXEL_FORMAT;
  }
  if (const int code = ExamineImage(src)) return code;
  if (const int code = ExamineImage(dst)) return code;
  // Images are equalized one by one, each with its own histogram. A failure returns at once, with
  // the earlier images of the batch already written.
  for (int i = 0; i < CountOf(src); ++i) {
    const auto header = [&](const cv_image_t* image) {
      // Describes the pixels in place. RowStride is needed because the stored stride can be 0.
      return QMT::fastcv::Mat(image->height, image->width, 1, 1, cv_image_get_data(image, i), RowStride(*image));
    };
    if (QMT::fastcv::EqualizeHist(header(src), header(dst)) != 0) return CV_E_OPERATION_FAILED;
  }
  return CV_OK;
}

int cv_common_split_u16_pairs(const uint16_t* pairs, int width, int height, cv_image_t* odd_out, cv_image_t* even_out) {
  if (!pairs || !odd_out || !even_out) return CV_E_INVALID_ARGUMENT;
  if (odd_out->pixel_format != even_out->pixel_format) return CV_E_INVALID_PIXEL_FORMAT;
  // An empty size counts as nothing to do, like another format, and the outputs are not examined.
  if (odd_out->pixel_format != CV_PIX_FMT_GRAY8 || height < 1 || width < 1) return CV_OK;
  const cv_image_t* outputs[] = {even_out, odd_out};  // first value, second value
  // Both outputs are checked before either is written. They can be larger than width x height; the
  // rest keeps its pixels.
  for (const cv_image_t* out : outputs) {
    if (const int code = ExamineImage(out)) return code;
    if (out->width < width || out->height < height || out->device != CV_DEVICE_CPU) return CV_E_INVALID_ARGUMENT;
  }
  for (int i = 0; i < 2; ++i) {
    for (ptrdiff_t y = 0; y < height; ++y) {
      // The input rows are packed, 2 * width values each, and i picks the first or second of a
      // pair. With width 3, row 1 of the second values starts at 6 + 1 = 7.
      const uint16_t* row = pairs + 2 * width * y + i;
      uint8_t* out = cv_image_get_data(outputs[i], 0) + y * RowStride(*outputs[i]);
      for (ptrdiff_t x = 0; x < width; ++x) out[x] = static_cast<uint8_t>(std::min<int>(row[2 * x], 255));
    }
  }
  return CV_OK;
}

// Treats the pixels as a single row, so the strides of 0 are not used. Null pointers or a count
// below 1 leave dst untouched.
void cv_common_image_gray16_to_gray8(const uint16_t* src, uint8_t* dst, int count) {
  if (src && dst && count > 0) StretchGray16(reinterpret_cast<const uint8_t*>(src), 0, dst, 0, count, 1);
}
