// The checks of the colour entry points.
#include "image/fastcv/colour.h"

namespace QMT::fastcv {
namespace {

// The last chroma pair of an odd width needs a byte more than the luma row.
bool NvFits(const Mat& colour, const Mat& yuv) {
  // An NV image has the colour rows and half as many again, rounded up: 4 rows give 4 + 2 = 6, and
  // 5 give 5 + 3 = 8. The sum leaves a remainder of 0 for even heights and 2 for odd ones when
  // divided by 3, never 1, so such a row count cannot be an NV image. Rows beyond the sum are
  // allowed.
  return colour.cols == yuv.cols && yuv.rows % 3 != 1 && yuv.rows >= int64_t{colour.rows} + (colour.rows + 1) / 2 &&
         HoldsRow<uint8_t>(yuv, int64_t{yuv.cols} + yuv.cols % 2);
}

bool I420Fits(const Mat& colour, const Mat& yuv) {
  // Two thirds of the YUV rows are luma: 1080 / 3 * 2 = 720.
  return colour.cols == yuv.cols && colour.cols % 2 == 0 && colour.rows % 2 == 0 && colour.rows == yuv.rows / 3 * 2;
}

// Whether a plane has data and room for so many rows of so many bytes.
bool Holds(const Mat& plane, int64_t rows, int64_t bytes) {
  return plane.data && plane.rows >= rows && HoldsRow<uint8_t>(plane, bytes);
}

bool HoldsLuma(const Mat& y, const Mat& colour) { return Holds(y, colour.rows, colour.cols); }
bool HoldsPairs(const Mat& uv, const Mat& colour) {
  // Chroma is rounded up both ways, so a colour image of 5 by 5 needs 3 rows of 6 bytes. The sums
  // are done in 64 bits so that adding one cannot overflow.
  return Holds(uv, (int64_t{colour.rows} + 1) / 2, int64_t{colour.cols} + colour.cols % 2);
}
bool HoldsPlanes(const Mat& u, const Mat& v, const Mat& colour) {
  // Rounded down, to match kernels that convert whole blocks only: 5 by 5 needs 2 by 2 in each
  // plane.
  return Holds(u, colour.rows / 2, colour.cols / 2) && Holds(v, colour.rows / 2, colour.cols / 2);
}
bool HoldsColour(const Mat& colour, int channels) {
  // The row count is compared with itself, so what this really tests is the data pointer and the
  // row length.
  return Holds(colour, colour.rows, int64_t{channels} * colour.cols);
}

}  // namespace

bool ColourToNv(const Mat& src, const Mat& dst) { return NvFits(src, dst); }
// The arguments are swapped because the shared check wants the colour image first.
bool NvToColour(const Mat& src, const Mat& dst) { return NvFits(dst, src); }
bool ColourToI420(const Mat& src, const Mat& dst) { return I420Fits(src, dst); }
bool I420ToColour(const Mat& src, const Mat& dst) { return I420Fits(dst, src); }

Status DecodePairs(const Mat& y, const Mat& uv, Mat* dst, int channels, PairsDecoder* kernel) {
  if (!dst) return kInvalidArgument;
  if (!y.dims || !uv.dims || !dst->dims) return kNotInitialised;
  // The kernel gets one input stride for both planes, so their steps must agree. Decoding also
  // insists on even luma sizes, which encoding does not.
  if (y.step != uv.step || y.cols != uv.cols || y.rows % 2 != 0 || y.cols % 2 != 0 || !SameSize(y, *dst)) {
    return kInvalidArgument;
  }
  if (!HoldsLuma(y, *dst) || !HoldsPairs(uv, *dst) || !HoldsColour(*dst, channels)) return kInvalidArgument;
  // The elements are bytes, so a step can serve as a stride without conversion.
  kernel(dst->rows, dst->cols, static_cast<int>(y.step), y.data, uv.data, static_cast<int>(dst->step), dst->data);
  return kOk;
}

Status EncodePairs(const Mat& src, Mat* y, Mat* uv, int channels, PairsEncoder* kernel) {
  if (!y || !uv) return kInvalidArgument;
  if (!src.dims || !y->dims || !uv->dims) return kNotInitialised;
  if (y->step != uv->step || y->cols != uv->cols) return kInvalidArgument;
  // Odd sources are welcome here, as HoldsPairs asks for the rounded-up chroma.
  if (!HoldsColour(src, channels) || !HoldsLuma(*y, src) || !HoldsPairs(*uv, src)) return kInvalidArgument;
  kernel(src.rows, src.cols, static_cast<int>(src.step), src.data, static_cast<int>(y->step), y->data, uv->data);
  return kOk;
}

Status DecodePlanes(const Mat& y, const Mat& u, const Mat& v, Mat* dst, int channels, PlanesDecoder* kernel) {
  if (!dst) return kInvalidArgument;
  if (!dst->dims || !y.dims || !u.dims || !v.dims) return kNotInitialised;
  // The destination sets the size; larger planes are accepted and used in part.
  if (!HoldsLuma(y, *dst) || !HoldsPlanes(u, v, *dst) || !HoldsColour(*dst, channels)) return kInvalidArgument;
  kernel(dst->rows, dst->cols, static_cast<int>(y.step), static_cast<int>(u.step), static_cast<int>(v.step), y.data,
         u.data, v.data, static_cast<int>(dst->step), dst->data);
  return kOk;
}

Status EncodePlanes(const Mat& src, Mat* y, Mat* u, Mat* v, int channels, PlanesEncoder* kernel) {
  if (!y || !u || !v) return kInvalidArgument;
  if (!src.dims || !y->dims || !u->dims || !v->dims) return kNotInitialised;
  if (!HoldsColour(src, channels) || !HoldsLuma(*y, src) || !HoldsPlanes(*u, *v, src)) return kInvalidArgument;
  // The source sets the size here, and each plane keeps its own stride.
  kernel(src.rows, src.cols, static_cast<int>(src.step), src.data, static_cast<int>(y->step), static_cast<int>(u->step),
         static_cast<int>(v->step), y->data, u->data, v->data);
  return kOk;
}

}  // namespace QMT::fastcv
