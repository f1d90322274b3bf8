// The size rules of the colour entry points.
#include "fastcv/colour.h"

namespace QMT::fastcv {
namespace {

// The last chroma pair of an odd width needs a byte more than the luma row.
bool NvFits(const Mat& colour, const Mat& yuv) {
  return colour.cols == yuv.cols && yuv.rows % 3 != 1 && yuv.rows >= int64_t{colour.rows} + (colour.rows + 1) / 2 &&
         HoldsRow<uint8_t>(yuv, int64_t{yuv.cols} + yuv.cols % 2);
}

bool I420Fits(const Mat& colour, const Mat& yuv) {
  return colour.cols == yuv.cols && colour.cols % 2 == 0 && colour.rows % 2 == 0 && colour.rows == yuv.rows / 3 * 2;
}

}  // namespace

bool SameSize(const Mat& src, const Mat& dst) { return src.cols == dst.cols && src.rows == dst.rows; }
bool ColourToNv(const Mat& src, const Mat& dst) { return NvFits(src, dst); }
bool NvToColour(const Mat& src, const Mat& dst) { return NvFits(dst, src); }
bool ColourToI420(const Mat& src, const Mat& dst) { return I420Fits(src, dst); }
bool I420ToColour(const Mat& src, const Mat& dst) { return I420Fits(dst, src); }

}  // namespace QMT::fastcv
