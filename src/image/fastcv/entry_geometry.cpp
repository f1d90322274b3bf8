// The entry points of the geometry kernels: they test the headers, and all tests come before the first kernel call.
#include <initializer_list>
#include <type_traits>

#include "image/fastcv/geometry.h"
#include "image/imgcore/instances.h"

namespace QMT::fastcv {
namespace {

// Stops at the first header whose dims is zero, so one such image is enough to fail the list. An
// empty list gives kOk.
Status TestHeaders(std::initializer_list<const Mat*> images) {
  for (const Mat* image : images)
    if (!image->dims) return kNotInitialised;
  return kOk;
}

Status TestData(std::initializer_list<const Mat*> images) {
  for (const Mat* image : images)
    if (!image->data) return kNullPointer;
  return kOk;
}

// The two orders of testing differ in the code they report. An image with neither dims nor data
// gives kNotInitialised here, but kNullPointer from TestDataThenHeaders. Callers can see which one
// an entry point uses, so keep the order when editing. The shorthand relies on kOk converting to
// false.
Status TestHeadersThenData(std::initializer_list<const Mat*> images) {
  const Status status = TestHeaders(images);
  return status ? status : TestData(images);
}

Status TestDataThenHeaders(const Mat& src, const Mat& dst) {
  const Status status = TestData({&src, &dst});
  return status ? status : TestHeaders({&src, &dst});
}

// C is widened to 64 bits before the multiplication, so a large cols cannot overflow int on its
// way to the row test.
template <class T, int C>
bool HoldsPixels(const Mat& image) {
  return HoldsRow<T>(image, int64_t{C} * image.cols);
}

// A source without pixels fills only an output without pixels.
bool CanFill(const Mat& src, const Mat& dst) { return (src.rows > 0 && src.cols > 0) || dst.rows < 1 || dst.cols < 1; }

// The kernels take their strides as int and count them in elements of T, not in bytes. Each caller
// runs HoldsPixels on the image before the value is narrowed here.
template <class T>
int Stride(const Mat& image) {
  return static_cast<int>(ElementStride<T>(image));
}

// Gives a writable pointer even from a const header: the const covers the Mat and not its pixels.
// That is how outputs can be passed as const Mat&.
template <class T>
T* Data(const Mat& image) {
  return reinterpret_cast<T*>(image.data);
}

// Tin, Tout and More are deduced from the kernel pointer alone. type_identity_t keeps the trailing
// arguments out of deduction, so they convert to the kernel's parameter types instead of
// conflicting with them. Kernels return nothing, so the result is kOk whatever happens inside, and
// every test has to come before this call.
template <class Tin, class Tout, class... More>
Status Run(void (*kernel)(int, int, int, const Tin*, int, int, int, Tout*, More...), const Mat& src, const Mat& dst,
           std::type_identity_t<More>... more) {
  kernel(src.rows, src.cols, Stride<Tin>(src), Data<Tin>(src), dst.rows, dst.cols, Stride<Tout>(dst), Data<Tout>(dst),
         more...);
  return kOk;
}

// 0 when the angle is no quarter turn, or when the sizes do not fit it.
int QuarterTurn(float angle, int srcRows, int srcCols, int dstRows, int dstCols) {
  // The angle is compared exactly, so 90.5, -90, 0 and 360 all end as 0. A source of 480 rows and
  // 640 columns turned by 90 needs an output of 640 rows and 480 columns, and by 180 one of 480
  // rows and 640 columns. A square image meets both conditions.
  const bool same = srcRows == dstRows && srcCols == dstCols, swapped = srcRows == dstCols && srcCols == dstRows;
  if ((angle == 90 || angle == 270) && swapped) return static_cast<int>(angle);
  return angle == 180 && same ? 180 : 0;
}

}  // namespace

// The size of dst is the size of the crop, and point holds its top left corner as x, then y. The
// kernel takes the row first, hence the swapped indices in the call.
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ImageCrop(const Mat& src, const int* point, Tin scale, const Mat& dst) {
  if (const Status status = TestHeadersThenData({&src, &dst})) return status;
  // In 64 bits the sums below cannot overflow. With 640 source columns, x = 600 and 40 output
  // columns reach exactly 640 and pass, while 41 columns fail.
  const int64_t x = point[0], y = point[1];
  if (x < 0 || y < 0 || x + dst.cols > src.cols || y + dst.rows > src.rows) return kInvalidArgument;
  if (!HoldsPixels<Tin, C>(src) || !HoldsPixels<Tout, C>(dst)) return kInvalidArgument;
  armImageCrop<Tin, Cin, Tout, Cout, C>(point[1], point[0], Stride<Tin>(src), Data<Tin>(src), dst.rows, dst.cols,
                                        Stride<Tout>(dst), Data<Tout>(dst), scale);
  return kOk;
}

namespace {

template <class T>
using ResizeKernel = void(int, int, int, const T*, int, int, int, T*);

// Common tests of the resizes and warps: data before headers, then row sizes, then CanFill, which
// refuses to produce pixels from an empty source. An empty output is accepted.
template <class Tin, class Tout, int C>
Status TestResampling(const Mat& src, const Mat& dst) {
  if (const Status status = TestDataThenHeaders(src, dst)) return status;
  return HoldsPixels<Tin, C>(src) && HoldsPixels<Tout, C>(dst) && CanFill(src, dst) ? kOk : kInvalidArgument;
}

// The images are tested before the method, so a null image with interpolation 2 reports
// kNullPointer and not kNotImplemented. The callers take 0 as nearest point and 1 as linear.
template <class Tin, class Tout, int C>
Status TestWarp(const Mat& src, int interpolation, const Mat& dst) {
  const Status status = TestResampling<Tin, Tout, C>(src, dst);
  return status ? status : interpolation == 0 || interpolation == 1 ? kOk : kNotImplemented;
}

// C stands first because callers must name it: the kernel's type does not carry the channel count,
// while T is deduced from it. C must match the count the kernel was instantiated with, or the row
// test measures the wrong width.
template <int C, class T>
Status Resize(ResizeKernel<T>* kernel, const Mat& src, const Mat& dst) {
  const Status status = TestResampling<T, T, C>(src, dst);
  return status ? status : Run(kernel, src, dst);
}

// The kernels of a method for the planes of YUV images: of one channel, and of two.
struct PlaneKernels {
  ResizeKernel<uint8_t>*one, *two;
};
constexpr PlaneKernels kLinear = {armResizeLinear<uint8_t, 1, uint8_t, 1, 1>,
                                  armResizeLinear<uint8_t, 2, uint8_t, 2, 2>};
constexpr PlaneKernels kNearestPoint = {armResizeNearestPoint<uint8_t, 1, uint8_t, 1, 1>,
                                        armResizeNearestPoint<uint8_t, 2, uint8_t, 2, 2>};
constexpr PlaneKernels kArea = {armResizeArea<uint8_t, 1, uint8_t, 1, 1>, armResizeArea<uint8_t, 2, uint8_t, 2, 2>};

// Zero counts as even, so empty images pass this test and are left to CanFill.
bool Even(const Mat& image) { return image.rows % 2 == 0 && image.cols % 2 == 0; }

// Both planes are tested in full before the luma kernel runs, so a failure leaves both outputs
// untouched. The columns of a UV plane count pairs: 640 luma columns go with 320. The source luma
// may be odd here, and 641 columns also go with 320 pairs.
Status ResizeNv(PlaneKernels kernels, const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV) {
  if (!dstY || !dstUV) return kNullPointer;
  if (const Status status = TestHeadersThenData({&srcY, &srcUV, dstY, dstUV})) return status;
  if (!Even(*dstY) || srcUV.cols != srcY.cols / 2 || dstUV->cols != dstY->cols / 2) return kInvalidArgument;
  for (const Mat* y : {&srcY, dstY})
    if (!HoldsPixels<uint8_t, 1>(*y)) return kInvalidArgument;
  for (const Mat* uv : {&srcUV, dstUV})
    if (!HoldsPixels<uint8_t, 2>(*uv)) return kInvalidArgument;
  if (!CanFill(srcY, *dstY) || !CanFill(srcUV, *dstUV)) return kInvalidArgument;
  // The status is dropped because Run can give nothing but kOk. The same holds for the first two
  // planes of I420.
  Run(kernels.one, srcY, *dstY);
  return Run(kernels.two, srcUV, *dstUV);
}

// Like ResizeNv, but U and V are separate planes of one channel, so the kernel for one channel
// serves all three. U and V must agree in width with each other and with half the luma width.
Status ResizeI420(PlaneKernels kernels, const Mat& srcY, const Mat& srcU, const Mat& srcV, const Mat* dstY,
                  const Mat* dstU, const Mat* dstV) {
  if (!dstY || !dstU || !dstV) return kNullPointer;
  if (const Status status = TestHeadersThenData({&srcY, &srcU, &srcV, dstY, dstU, dstV})) return status;
  if (!Even(*dstY) || srcU.cols != srcV.cols || dstU->cols != dstV->cols || srcU.cols != srcY.cols / 2 ||
      dstU->cols != dstY->cols / 2) {
    return kInvalidArgument;
  }
  for (const Mat* plane : {&srcY, &srcU, &srcV, dstY, dstU, dstV})
    if (!HoldsPixels<uint8_t, 1>(*plane)) return kInvalidArgument;
  if (!CanFill(srcY, *dstY) || !CanFill(srcU, *dstU) || !CanFill(srcV, *dstV)) return kInvalidArgument;
  Run(kernels.one, srcY, *dstY);
  Run(kernels.one, srcU, *dstU);
  return Run(kernels.one, srcV, *dstV);
}

// The planes of a YUV image under one header. Those of I420 lie packed after the luma rows.
uint8_t* Chroma(const Mat& image) { return image.data + image.step * LumaRows(image.rows); }
// The header points into the image's own pixels, as output is written through it. The same goes
// for ChromaPairs and ChromaPlane.
Mat Luma(const Mat& image) { return {LumaRows(image.rows), image.cols, 1, 1, image.data, image.step}; }
// Half the columns with two channels each take as many bytes as a luma row, so the image's step
// serves for both. If LumaRows gives 480, there are 240 rows of pairs.
Mat ChromaPairs(const Mat& image) {
  return {LumaRows(image.rows) / 2, image.cols / 2, 2, 1, Chroma(image), image.step};
}
// Planes follow each other by rows * cols bytes, without regard to the step. With 480 luma rows
// and 640 columns, U starts at the chroma and V 240 * 320 = 76800 bytes later. The size_t factor
// comes first so that the product is not formed in int.
Mat ChromaPlane(const Mat& image, int plane) {
  const int rows = LumaRows(image.rows) / 2, cols = image.cols / 2;
  return {rows, cols, 1, 1, Chroma(image) + size_t(plane) * rows * cols};
}

// Even luma sizes make the halvings in ChromaPairs and ChromaPlane exact. This must succeed before
// those helpers run, since they compute addresses from data and step.
Status TestYuv(const Mat& src, const Mat* dst) {
  if (!dst) return kNullPointer;
  if (const Status status = TestHeadersThenData({&src, dst})) return status;
  for (const Mat* image : {&src, dst})
    if (!Even(Luma(*image)) || !HoldsPixels<uint8_t, 1>(*image)) return kInvalidArgument;
  return kOk;
}

// Cuts both images into planes and passes them to the overload for separate planes, which tests
// the plane headers again and adds CanFill. The output headers need names because that overload
// takes their addresses.
Status ResizeNv(PlaneKernels kernels, const Mat& src, const Mat* dst) {
  if (const Status status = TestYuv(src, dst)) return status;
  const Mat dstY = Luma(*dst), dstUV = ChromaPairs(*dst);
  return ResizeNv(kernels, Luma(src), ChromaPairs(src), &dstY, &dstUV);
}

Status ResizeI420(PlaneKernels kernels, const Mat& src, const Mat* dst) {
  if (const Status status = TestYuv(src, dst)) return status;
  const Mat dstY = Luma(*dst), dstU = ChromaPlane(*dst, 0), dstV = ChromaPlane(*dst, 1);
  return ResizeI420(kernels, Luma(src), ChromaPlane(src, 0), ChromaPlane(src, 1), &dstY, &dstU, &dstV);
}

// The angle is matched against the luma sizes, but the kernel receives the full row counts and
// derives the luma part itself. Layout 0 means interleaved chroma pairs, and 1 means separate U
// and V planes.
Status RotateYuv(const Mat& src, const Mat* dst, float angle, int layout) {
  if (!dst) return kNullPointer;
  if (const Status status = TestHeadersThenData({&src, dst})) return status;
  const int degree = QuarterTurn(angle, LumaRows(src.rows), src.cols, LumaRows(dst->rows), dst->cols);
  if (!degree || !HoldsPixels<uint8_t, 1>(src) || !HoldsPixels<uint8_t, 1>(*dst)) return kInvalidArgument;
  return Run(armRotateNx90degree_YUV420<uint8_t>, src, *dst, degree, layout);
}

}  // namespace

// Resize takes kernels with one pixel type for both sides, so this compiles only where Tin and
// Tout are the same. That holds for the other two methods too.
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ResizeLinear(const Mat& src, const Mat& dst) {
  return Resize<C>(armResizeLinear<Tin, Cin, Tout, Cout, C>, src, dst);
}
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ResizeNearestPoint(const Mat& src, const Mat& dst) {
  return Resize<C>(armResizeNearestPoint<Tin, Cin, Tout, Cout, C>, src, dst);
}
template <class Tin, int Cin, class Tout, int Cout, int C>
Status ResizeArea(const Mat& src, const Mat& dst) {
  return Resize<C>(armResizeArea<Tin, Cin, Tout, Cout, C>, src, dst);
}

// Defines six functions per method: each format once for whole images and once for separate
// planes, told apart by their argument count. NV21 forwards to NV12 because both channels of a
// pair are resampled alike, so the order of U and V does not matter.
#define RESIZE_YUV(nv12, nv21, i420, kernels)                                                                         \
  Status nv12(const Mat& src, const Mat* dst) { return ResizeNv(kernels, src, dst); }                                 \
  Status nv21(const Mat& src, const Mat* dst) { return nv12(src, dst); }                                              \
  Status i420(const Mat& src, const Mat* dst) { return ResizeI420(kernels, src, dst); }                               \
  Status nv12(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV) {                                 \
    return ResizeNv(kernels, srcY, srcUV, dstY, dstUV);                                                               \
  }                                                                                                                   \
  Status nv21(const Mat& srcY, const Mat& srcUV, const Mat* dstY, const Mat* dstUV) {                                 \
    return nv12(srcY, srcUV, dstY, dstUV);                                                                            \
  }                                                                                                                   \
  Status i420(const Mat& srcY, const Mat& srcU, const Mat& srcV, const Mat* dstY, const Mat* dstU, const Mat* dstV) { \
    return ResizeI420(kernels, srcY, srcU, srcV, dstY, dstU, dstV);                                                   \
  }
RESIZE_YUV(ResizeLinear_NV12, ResizeLinear_NV21, ResizeLinear_I420, kLinear)
RESIZE_YUV(ResizeNearestPoint_NV12, ResizeNearestPoint_NV21, ResizeNearestPoint_I420, kNearestPoint)
RESIZE_YUV(ResizeArea_NV12, ResizeArea_NV21, ResizeArea_I420, kArea)

template <class T, int Cin, int Cout, int C>
Status GaussianBlur(const Mat& src, const Mat& dst, int kernelSize, float sigma) {
  if (const Status status = TestDataThenHeaders(src, dst)) return status;
  // Without a kernel size, sigma must be positive. The negated comparison also turns away NaN,
  // which sigma <= 0 would let through. A size of 0 with sigma 1.5 becomes 7 for one-byte pixels
  // and 9 for wider ones.
  if (kernelSize < 1) {
    if (!(sigma > 0)) return kInvalidArgument;
    kernelSize = sizeof(T) == 1 ? 7 : 9;
  }
  if (!SameSize(src, dst) || !HoldsPixels<T, C>(src) || !HoldsPixels<T, C>(dst)) return kInvalidArgument;
  armGaussianBlur<T, Cin, Cout, C>(src.rows, src.cols, Stride<T>(src), Data<T>(src), kernelSize, sigma, Stride<T>(dst),
                                   Data<T>(dst));
  return kOk;
}

template <class T, int Cin, int Cout, int C>
Status WarpAffine(const Mat& src, const float* matrix, int interpolation, const Mat& dst, int borderMode) {
  if (const Status status = TestWarp<T, T, C>(src, interpolation, dst)) return status;
  // The nearest point kernel has no border parameter, so borderMode has no effect with
  // interpolation 0.
  if (interpolation == 0) return Run(armWarpAffineNearestPoint<T, Cin, Cout, C>, src, dst, matrix);
  return Run(armWarpAffineLinear<T, Cin, Cout, C>, src, dst, matrix, borderMode);
}

template <class Tin, class Tout, int Cin, int Cout, int C>
Status WarpPespective(const Mat& src, const float* matrix, int interpolation, const Mat& dst, const float* border) {
  if (const Status status = TestWarp<Tin, Tout, C>(src, interpolation, dst)) return status;
  if (interpolation == 0) return Run(armWarpPespectiveNearestPoint<Tin, Tout, Cin, Cout, C>, src, dst, matrix);
  // Uses WarpPerspectiveOnto rather than armWarpPespectiveLinear because the latter has no border
  // argument. A null border is valid and repeats the edge pixels. The nearest point branch ignores
  // border.
  return Run(WarpPerspectiveOnto<Tin, Tout, C>, src, dst, matrix, border);
}

Status WarpPespective_NV12(const Mat& src, const float* matrix, const Mat& dst) {
  if (const Status status = TestDataThenHeaders(src, dst)) return status;
  // Three rows of the whole image hold two of luma and one of chroma, so the row count must divide
  // by 3, and a pair of chroma spans two columns.
  for (const Mat* image : {&src, &dst})
    if (image->cols % 2 != 0 || image->rows % 3 != 0 || !HoldsPixels<uint8_t, 1>(*image)) return kInvalidArgument;
  if (!CanFill(src, dst)) return kInvalidArgument;
  return Run(armWarpPespectiveLinear_NV12<uint8_t>, src, dst, matrix);
}
Status WarpPespective_NV21(const Mat& src, const float* matrix, const Mat& dst) {
  return WarpPespective_NV12(src, matrix, dst);
}

// A degree of 0 stands for a wrong angle as well as for sizes that do not fit, and both give
// kInvalidArgument.
template <class T, int Cin, int Cout, int C>
Status RotateNx90degree(const Mat& src, const Mat& dst, float angle) {
  if (const Status status = TestDataThenHeaders(src, dst)) return status;
  const int degree = QuarterTurn(angle, src.rows, src.cols, dst.rows, dst.cols);
  if (!degree || !HoldsPixels<T, C>(src) || !HoldsPixels<T, C>(dst)) return kInvalidArgument;
  return Run(armRotateNx90degree<T, Cin, Cout, C>, src, dst, degree);
}
Status RotateNx90degree_NV12(const Mat& src, const Mat* dst, float angle) { return RotateYuv(src, dst, angle, 0); }
// Layout 0 again, as for NV12: a pair moves as one unit, so the order of U and V inside it is
// kept.
Status RotateNx90degree_NV21(const Mat& src, const Mat* dst, float angle) { return RotateYuv(src, dst, angle, 0); }
Status RotateNx90degree_I420(const Mat& src, const Mat* dst, float angle) { return RotateYuv(src, dst, angle, 1); }

// Expects planes to point to C headers. The kernel takes a single input stride, so each plane must
// share the step of the first. With equal size and step, the row test on planes[0] covers the
// others.
template <class T, int C>
Status MergeChannels(const Mat* planes, const Mat& dst) {
  if (const Status status = TestDataThenHeaders(planes[0], dst)) return status;
  const T* data[C];
  for (int c = 0; c < C; ++c) {
    if (!planes[c].data) return kNullPointer;
    if (!SameSize(planes[c], dst) || planes[c].step != planes[0].step) return kInvalidArgument;
    data[c] = Data<T>(planes[c]);
  }
  if (!HoldsPixels<T, 1>(planes[0]) || !HoldsPixels<T, C>(dst)) return kInvalidArgument;
  armMergeChannels<T, C>(dst.rows, dst.cols, Stride<T>(planes[0]), data, Stride<T>(dst), Data<T>(dst));
  return kOk;
}

// Takes either C separate planes or one tall image in planes[0] that holds them one below the
// other. In the stacked case, no header after the first is read.
template <class T, int C>
Status SplitChannels(const Mat& src, const Mat* planes) {
  if (!planes || !src.data || !planes[0].data) return kNullPointer;
  // The row count decides between the two forms. With three channels and 100 source rows, 300 rows
  // mean stacked planes, 100 mean separate ones, and other counts are refused.
  const bool stacked = planes[0].rows != src.rows;
  if (stacked && planes[0].rows != int64_t{C} * src.rows) return kInvalidArgument;
  if (planes[0].cols != src.cols || !HoldsPixels<T, 1>(planes[0]) || !HoldsPixels<T, C>(src)) return kInvalidArgument;
  T* data[C];
  for (int c = 0; c < C; ++c) {
    if (stacked) {
      // Channel c starts c * src.rows rows down: at rows 0, 100 and 200 for three channels of 100
      // rows.
      data[c] = Data<T>(planes[0]) + ElementStride<T>(planes[0]) * src.rows * c;
      continue;
    }
    if (!planes[c].data) return kNullPointer;
    if (!SameSize(planes[c], src) || planes[c].step != planes[0].step) return kInvalidArgument;
    data[c] = Data<T>(planes[c]);
  }
  armSplitChannels<T, C>(src.rows, src.cols, Stride<T>(src), Data<T>(src), Stride<T>(planes[0]), data);
  return kOk;
}

Status EqualizeHist(const Mat& src, const Mat& dst) {
  if (const Status status = TestHeadersThenData({&src, &dst})) return status;
  if (!SameSize(src, dst) || !HoldsPixels<uint8_t, 1>(src) || !HoldsPixels<uint8_t, 1>(dst)) return kInvalidArgument;
  armEqualizeHist(src.rows, src.cols, Stride<uint8_t>(src), src.data, Stride<uint8_t>(dst), dst.data);
  return kOk;
}

// The templates are defined in a .cpp file, so other files can link only to the combinations
// instantiated here. A new pixel type or channel count has to be added to these lists.
#define INTERLEAVED(T, C)                        \
  INSTANTIATE(ImageCrop<T, C, T, C, C>)          \
  INSTANTIATE(ResizeLinear<T, C, T, C, C>)       \
  INSTANTIATE(ResizeNearestPoint<T, C, T, C, C>) \
  INSTANTIATE(ResizeArea<T, C, T, C, C>)         \
  INSTANTIATE(RotateNx90degree<T, C, C, C>)
FOR_ALL_PIXELS(INTERLEAVED)

#define FILTERS_AND_WARPS(T, C)         \
  INSTANTIATE(GaussianBlur<T, C, C, C>) \
  INSTANTIATE(WarpAffine<T, C, C, C>)   \
  INSTANTIATE(WarpPespective<T, T, C, C, C>)
FOR_GRAY_AND_COLOUR_PIXELS(FILTERS_AND_WARPS)
INSTANTIATE(WarpPespective<uint8_t, float, 1, 1, 1>)

#define PLANES(T, C)               \
  INSTANTIATE(MergeChannels<T, C>) \
  INSTANTIATE(SplitChannels<T, C>)
FOR_COLOUR_PIXELS(PLANES)

}  // namespace QMT::fastcv
