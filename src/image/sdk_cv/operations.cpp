/*
 * Checks the arguments of each public operation, finds an engine function for its formats, layouts
 * or element types, and has it run on the device of that engine; no pixel is computed here.
 * Operations come as a form that writes into an image of the caller and a form that returns an
 * image and can report a status. The checks come before the run, since engine functions rely on
 * them, for example for the bounds of a crop. Several requests that change nothing end early, with
 * a plain copy or with Unchanged, and need no engine. The engines themselves come from the shared
 * Context.
 */
#include "image/sdk_cv/operations.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/check.h"
#include "image/sdk_cv/engine_call.h"
#include "image/sdk_cv/formats.h"

namespace sdk_cv {
namespace {

// Sizes are not compared, because resizing changes them and a rotation may swap them; each caller
// deals with them itself.
void CheckSameKind(const IMat& in, const IMat& out) {
  base::Check(in.IsImage() && in.Format() == out.Format() && in.Number() == out.Number(),
              "in.Format() != PixelFormat::PIX_FMT_NONE && in.Format() == out.Format() && in.Number() == out.Number()");
}

}  // namespace

// Resizing shows what an operation is. Every engine has a table `resize` of functions, each with the formats that it
// serves. FindEngineFunction takes one for the format of the image. RunInto and RunNew call it, on the device of its
// engine.
constexpr Operation kResize{"resize", &ImageEngine::resize, &Context::engine_resize};

void Resize(const IMat& in, IMat& out, InterpType interp, IMatDevice device) {
  CheckSameKind(in, out);
  // Equal sizes need no engine, so interp and device have no effect on this path, and a format
  // without a resize function can still be copied.
  if (in.Rows() == out.Rows() && in.Cols() == out.Cols()) return in.CopyTo(out);
  const auto choice = FindEngineFunction(kResize, in.Format(), device);
  RunInto(choice, in, out, interp);
}

IMat Resize(const IMat& in, int dst_width, int dst_height, InterpType interp, IMatDevice device, int* status) {
  base::Check(in.IsImage() && dst_width > 0 && dst_height > 0,
              "in.Format() != PixelFormat::PIX_FMT_NONE && dst_width > 0 && dst_height > 0");
  // Ends before the lookup, as in the form above. The sizes were checked first, so a size of zero
  // never gets here.
  if (dst_height == in.Rows() && dst_width == in.Cols()) return Unchanged(in, status);
  const auto choice = FindEngineFunction(kResize, in.Format(), device);
  return RunNew(choice, in, Size{dst_width, dst_height}, in.Format(), status, interp);
}

// The other operations go the same way. They have tables of their own, and more conditions.
namespace {

// Each constant ties a name to the table in ImageEngine and to the member of Context for the same
// operation. This lets one lookup function serve every operation. A new operation needs all three.
constexpr Operation kCrop{"crop", &ImageEngine::crop, &Context::engine_crop};
constexpr Operation kRotate{"rotate", &ImageEngine::rotate, &Context::engine_rotate};
constexpr Operation kFlip{"flip", &ImageEngine::flip, &Context::engine_flip};
constexpr Operation kCvt{"cvt", &ImageEngine::cvt, &Context::engine_cvt};
constexpr Operation kWarpAffine{"warp_affine", &ImageEngine::warp_affine, &Context::engine_warp_affine};
constexpr Operation kWarpPerspective{"warp_perspective", &ImageEngine::warp_perspective,
                                     &Context::engine_warp_perspective};
constexpr Operation kCvtLayout{"cvt_layout", &ImageEngine::cvt_layout, &Context::engine_cvt_layout};
constexpr Operation kCvtType{"cvt_type", &ImageEngine::cvt_type, &Context::engine_cvt_type};
constexpr Operation kNormalize{"normalize", &ImageEngine::normalize, &Context::engine_normalize};
constexpr Operation kZscoreNormalize{"zscore_normalize", &ImageEngine::zscore_normalize,
                                     &Context::engine_zscore_normalize};
constexpr Operation kGaussianBlur{"gaussian_blur", &ImageEngine::gaussian_blur, &Context::engine_gaussian_blur};
constexpr Operation kRemap{"remap", &ImageEngine::remap, &Context::engine_remap};

// Width comes first, unlike in the dimensions of an image: 480 rows of 640 columns give {640,
// 480}.
Size SizeOf(const IMat& m) { return {m.Cols(), m.Rows()}; }

// The right and bottom edges are exclusive, so a window from 10 to 110 is 100 wide. An empty
// window is refused. Once this has passed, the edges lie between 0 and the image size, so their
// differences cannot overflow.
void CheckWindow(const IMat& in, int left, int top, int right, int bottom) {
  base::Check(in.IsImage() && left >= 0 && top >= 0 && right <= in.Cols() && bottom <= in.Rows() && left < right &&
                  top < bottom,
              "in.Format() != PixelFormat::PIX_FMT_NONE && left >= 0 && top >= 0 && right <= in.Cols() && bottom <= "
              "in.Rows() && left < right && top < bottom");
}

// Refuses 0 as well, so callers must deal with that case first. Negative angles and 360 are not
// reduced to an equal angle but refused.
void CheckDegree(int degree) {
  base::Check(degree == 90 || degree == 180 || degree == 270, "!\"unsupported rotate degree\"");
}

// Each output pixel takes one entry from both maps, so they must agree in shape. The first message
// comes from the caller, because the two forms of Remap word it differently.
void CheckMaps(const IMat& map1, const IMat& map2, const char* dims_condition) {
  base::Check(map1.Dims().size() == 2, dims_condition);
  base::Check(map1.ElemType() == ELEMENT_TYPE_FLOAT, "map1.ElemType() == ELEMENT_TYPE_FLOAT");
  base::Check(map2.Dims() == map1.Dims() && map2.ElemType() == ELEMENT_TYPE_FLOAT,
              "map2.Dims() == map1.Dims() && map2.ElemType() == ELEMENT_TYPE_FLOAT");
}

// Engine functions receive the mode as an argument, but thanks to this check they need to support
// no more than this one.
void CheckBlurBorder(BorderMode border_mode) {
  base::Check(border_mode == BORDER_REFLECT_101, "border_mode == BORDER_DEFAULT || border_mode == BORDER_REFLECT_101");
}

// The format of an image after its elements were converted; none when the conversion is not served.
std::optional<PixelFormat> ConvertedFormat(PixelFormat format, ElementType type) {
  const FormatInfo& info = InfoOf(format);
  // A tensor has no format before or after, so PIX_FMT_NONE is a valid answer here, while nullopt
  // means refusal. Callers must therefore test has_value() and not the format itself.
  if (format == PIX_FMT_NONE && (type == ELEMENT_TYPE_FLOAT || type == ELEMENT_TYPE_FLOAT16)) return PIX_FMT_NONE;
  // A zero entry in the format table means that there is no counterpart. A float image asked for
  // float is refused too, as its elements are not bytes.
  if (type == ELEMENT_TYPE_FLOAT && info.element == ELEMENT_TYPE_UINT8 && info.as_float) return info.as_float;
  if (type == ELEMENT_TYPE_UINT8 && info.as_bytes) return info.as_bytes;
  return std::nullopt;
}

// Looks only at the target and takes the input to be in the other layout. {1, 3, 480, 640} becomes
// {1, 480, 640, 3} for NHWC, and the second branch turns it back. The input must have four
// dimensions, which both forms of ConvertLayout check before they call this.
DimArray PermutedDims(const IMat& in, DataLayout to) {
  const DimArray& d = in.Dims();
  return to == NHWC ? DimArray{d[0], d[2], d[3], d[1]} : DimArray{d[0], d[3], d[1], d[2]};
}

// Doubles as the check of the input. An image needs a format with a float counterpart, and a
// tensor without a format must hold floats already.
PixelFormat NormalizedFormat(const IMat& in) {
  const PixelFormat format = InfoOf(in.Format()).as_float;
  base::Check(!in.IsImage() || format != PIX_FMT_NONE, "!\"in.Format() is not planar\"");
  base::Check(in.IsImage() || in.ElemType() == ELEMENT_TYPE_FLOAT,
              "!\"NONE in.Format() only supports FLOAT in.ElemType()\"");
  return format;
}

void CheckNormalized(const IMat& in, const IMat& out) {
  base::Check(in.Number() == out.Number() && in.Rows() == out.Rows() && in.Cols() == out.Cols(),
              "in.Number() == out.Number() && in.Rows() == out.Rows() && in.Cols() == out.Cols()");
  // Called for its checks on the input as much as for its result. The output has float elements
  // even when the input holds bytes.
  base::Check(NormalizedFormat(in) == out.Format(), "!\"out.Format() does not match in.Format()\"");
  base::Check(in.Dims() == out.Dims() && out.ElemType() == ELEMENT_TYPE_FLOAT,
              "in.Dims() == out.Dims() && out.ElemType() == ELEMENT_TYPE_FLOAT");
}

// Shared by both normalisations: args holds mean and deviation for one and is empty for the other.
// The operation is a template parameter because the two tables hold functions with different
// signatures.
template <class Operation, class... Args>
IMat NormalizeNew(const Operation& operation, const IMat& in, IMatDevice device, int* status, const Args&... args) {
  // Comes before the lookup, so that an unsuitable input fails with a message about its format or
  // element type.
  const PixelFormat format = NormalizedFormat(in);
  const auto choice = FindEngineFunction(operation, in.ElemType(), device);
  // An image result is described by size and format, a tensor by dimensions and element type. A
  // tensor holds floats at this point, so its own element type is also right for the result.
  return in.IsImage() ? RunNew(choice, in, SizeOf(in), format, status, args...)
                      : RunNew(choice, in, in.Dims(), in.ElemType(), status, args...);
}

using WarpOperation = decltype(kWarpAffine);

// The affine and the perspective constant have the same type, so the argument alone decides which
// table is searched. Sizes may differ between input and output, as may the formats, which form the
// key as a pair.
void Warp(const WarpOperation& operation, const IMat& in, const Matrix3x3& matrix, IMat& out, InterpType interp,
          BorderMode border_mode, const Scalar& border_value, IMatDevice device) {
  base::Check(in.IsImage() && out.IsImage() && in.Number() == out.Number(),
              "in.Format() != PixelFormat::PIX_FMT_NONE && out.Format() != PixelFormat::PIX_FMT_NONE && in.Number() == "
              "out.Number()");
  RunInto(FindEngineFunction(operation, {in.Format(), out.Format()}, device), in, out, matrix, interp, border_mode,
          border_value);
}

IMat Warp(const WarpOperation& operation, const IMat& in, const Matrix3x3& matrix, const Size& dst_size,
          PixelFormat dst_fmt, InterpType interp, BorderMode border_mode, const Scalar& border_value, IMatDevice device,
          int* status) {
  // There is no output image to take size and format from, so both come from the caller and must
  // be usable for an allocation.
  base::Check(in.IsImage() && dst_fmt != PIX_FMT_NONE && dst_size.height > 0 && dst_size.width > 0,
              "in.Format() != PixelFormat::PIX_FMT_NONE && dst_fmt != PixelFormat::PIX_FMT_NONE && dst_size.height > 0 "
              "&& dst_size.width > 0");
  return RunNew(FindEngineFunction(operation, {in.Format(), dst_fmt}, device), in, dst_size, dst_fmt, status, matrix,
                interp, border_mode, border_value);
}

}  // namespace

// Asks the engines of every device, so true does not promise that one particular device can do it.
// For equal formats the answer depends on the tables, although CvtColor copes with that case
// without them.
bool CanConvert(PixelFormat from, PixelFormat to) {
  const auto& engines = Context::Instance().engines;
  return std::any_of(engines.begin(), engines.end(), [&](const ImageEngine* engine) {
    return FindIn(engine->cvt, {from, to});
  });
}

void CvtColor(const IMat& in, IMat& out, IMatDevice device) {
  base::Check(in.IsImage() && out.IsImage() && in.Number() == out.Number() && in.Rows() == out.Rows() &&
                  in.Cols() == out.Cols(),
              "in.Format() != PixelFormat::PIX_FMT_NONE && out.Format() != PixelFormat::PIX_FMT_NONE && "
              "in.Number() == out.Number() && in.Rows() == out.Rows() && in.Cols() == out.Cols()");
  // Equal formats are copied before the lookup, so the tables need no entries that lead from a
  // format to itself.
  if (in.Format() == out.Format()) return in.CopyTo(out);
  RunInto(FindEngineFunction(kCvt, {in.Format(), out.Format()}, device), in, out);
}

IMat CvtColor(const IMat& in, PixelFormat format, IMatDevice device, int* status) {
  base::Check(in.IsImage() && format != PIX_FMT_NONE,
              "in.Format() != PixelFormat::PIX_FMT_NONE && dst_fmt != PixelFormat::PIX_FMT_NONE");
  // The requested device has no influence when the format already fits.
  if (format == in.Format()) return Unchanged(in, status);
  return RunNew(FindEngineFunction(kCvt, {in.Format(), format}, device), in, SizeOf(in), format, status);
}

void Crop(const IMat& in, int left, int top, IMat& out, IMatDevice device) {
  // The sums are formed in 64 bits. In int, a left close to 2147483647 plus the width would
  // overflow and could slip past the comparison.
  base::Check(in.IsImage() && in.Format() == out.Format() && in.Number() == out.Number() && left >= 0 && top >= 0 &&
                  int64_t{left} + out.Cols() <= in.Cols() && int64_t{top} + out.Rows() <= in.Rows(),
              "in.Format() != PixelFormat::PIX_FMT_NONE && in.Format() == out.Format() && in.Number() == out.Number() "
              "&& left >= 0 && top >= 0 && left + out.Cols() <= in.Cols() && top + out.Rows() <= in.Rows()");
  // With equal sizes the check above leaves 0 as the only value for left and top, so this is a
  // copy of the whole image.
  if (in.Rows() == out.Rows() && in.Cols() == out.Cols()) return in.CopyTo(out);
  RunInto(FindEngineFunction(kCrop, in.Format(), device), in, out, left, top);
}

IMat Crop(const IMat& in, int left, int top, int right, int bottom, IMatDevice device, int* status) {
  CheckWindow(in, left, top, right, bottom);
  const Size size{right - left, bottom - top};
  // A window as large as the image can only start at 0, 0, because CheckWindow keeps it inside.
  if (size.width == in.Cols() && size.height == in.Rows()) return Unchanged(in, status);
  // The engine gets no right or bottom edge; it takes the extent from the new image, which has the
  // size of the window.
  return RunNew(FindEngineFunction(kCrop, in.Format(), device), in, size, in.Format(), status, left, top);
}

// Returns a window onto the pixels of the input where the layout allows it, so a later write to
// one shows in the other. Rows keep the step of the input, so a view narrower than the image is
// not contiguous, and operations that demand dense rows will refuse it.
IMat CropView(const IMat& in, int left, int top, int right, int bottom, IMatDevice device) {
  CheckWindow(in, left, top, right, bottom);
  const int width = right - left, height = bottom - top;
  if (width == in.Cols() && height == in.Rows()) return in;
  IMat view;
  switch (InfoOf(in.Format()).layout) {
    // No single region covers a window in both the luma and the chroma planes, so this layout gets
    // a real crop. It is the one case that uses the device.
    case PixelLayout::kSubsampled:
      return Crop(in, left, top, right, bottom, device);
    case PixelLayout::kPlanar:
      // Planar images have the dimensions number, channel, row, column. Packed ones have the
      // channel last, so the same window starts at {0, top, left, 0} there.
      view = in.Region({0, 0, top, left}, {in.Number(), in.Channels(), height, width});
      break;
    default:
      view = in.Region({0, top, left, 0}, {in.Number(), height, width, in.Channels()});
  }
  // Rows and columns are kept apart from the dimensions, and Region is told only about the latter,
  // so both are set here to the size of the window.
  view.GetRep()->rows_ = height;
  view.GetRep()->cols_ = width;
  return view;
}

void Rotate(const IMat& in, int degree, IMat& out, IMatDevice device) {
  CheckSameKind(in, out);
  // Must come before CheckDegree, which refuses 0.
  if (degree == 0) return in.CopyTo(out);
  CheckDegree(degree);
  // A half turn keeps the sizes, a quarter turn swaps them: an input of 480 rows and 640 columns
  // needs an output of 640 rows and 480 columns. The engine function relies on this and does not
  // test it.
  if (degree == 180) {
    base::Check(in.Rows() == out.Rows() && in.Cols() == out.Cols(),
                "in.Rows() == out.Rows() && in.Cols() == out.Cols()");
  } else {
    base::Check(in.Rows() == out.Cols() && in.Cols() == out.Rows(),
                "in.Rows() == out.Cols() && in.Cols() == out.Rows()");
  }
  RunInto(FindEngineFunction(kRotate, in.Format(), device), in, out, degree);
}

IMat Rotate(const IMat& in, int degree, IMatDevice device, int* status) {
  base::Check(in.IsImage(), "in.Format() != PixelFormat::PIX_FMT_NONE");
  if (degree == 0) return Unchanged(in, status);
  CheckDegree(degree);
  // Size takes the width first, so the old row count becomes the new width: 480 rows of 640
  // columns give Size{480, 640}.
  const Size size = degree == 180 ? SizeOf(in) : Size{in.Rows(), in.Cols()};
  return RunNew(FindEngineFunction(kRotate, in.Format(), device), in, size, in.Format(), status, degree);
}

void Flip(IMat& image, bool horizontal, IMatDevice device) {
  base::Check(image.IsImage(), "in.Format() != PixelFormat::PIX_FMT_NONE");
  const auto choice = FindEngineFunction(kFlip, image.Format(), device);
  // The flip works in place, so the target is passed as input and output. If the image lives on
  // another device, the target is a separate copy there, and the result has to be brought back at
  // the end. On the same device that copy back is left out.
  IMat target = MoveTo(choice, image);
  Run(choice, target, target, nullptr, horizontal);
  if (image.Device() != choice.device) target.CopyTo(image);
}

void Flip(const IMat& in, bool horizontal, IMat& out, IMatDevice device) {
  // Copying first leaves the input as it was; the flip then works inside the output alone.
  in.CopyTo(out);
  Flip(out, horizontal, device);
}

IMat Flip(const IMat& in, bool horizontal, IMatDevice device, int* status) {
  base::Check(in.IsImage(), "in.Format() != PixelFormat::PIX_FMT_NONE");
  // The result of To is a temporary, so this call goes to the overload below, which may flip it in
  // place, and the image of the caller is not the one that is changed.
  return Flip(in.To(DEV_NONE, StepMode::kDefault), horizontal, device, status);
}

IMat Flip(IMat&& in, bool horizontal, IMatDevice device, int* status) {
  base::Check(in.IsImage(), "in.Format() != PixelFormat::PIX_FMT_NONE");
  const auto choice = FindEngineFunction(kFlip, in.Format(), device);
  // An image on the right device is taken over and flipped without a copy, so the caller must not
  // count on its old contents. On another device a copy is made and flipped instead. The std::move
  // is needed because a named parameter is an lvalue, even when declared with &&.
  IMat image = in.Device() == choice.device ? std::move(in) : in.To(choice.device, StepMode::kDefault);
  Run(choice, image, image, status, horizontal);
  return image;
}

void WarpAffine(const IMat& in, const Matrix3x3& matrix, IMat& out, InterpType interp, BorderMode border_mode,
                const Scalar& border_value, IMatDevice device) {
  Warp(kWarpAffine, in, matrix, out, interp, border_mode, border_value, device);
}

IMat WarpAffine(const IMat& in, const Matrix3x3& matrix, const Size& dst_size, PixelFormat dst_fmt, InterpType interp,
                BorderMode border_mode, const Scalar& border_value, IMatDevice device, int* status) {
  return Warp(kWarpAffine, in, matrix, dst_size, dst_fmt, interp, border_mode, border_value, device, status);
}

void WarpPerspective(const IMat& in, const Matrix3x3& matrix, IMat& out, InterpType interp, BorderMode border_mode,
                     const Scalar& border_value, IMatDevice device) {
  Warp(kWarpPerspective, in, matrix, out, interp, border_mode, border_value, device);
}

IMat WarpPerspective(const IMat& in, const Matrix3x3& matrix, const Size& dst_size, PixelFormat dst_fmt,
                     InterpType interp, BorderMode border_mode, const Scalar& border_value, IMatDevice device,
                     int* status) {
  return Warp(kWarpPerspective, in, matrix, dst_size, dst_fmt, interp, border_mode, border_value, device, status);
}

void Remap(const IMat& in, IMat& out, const IMat& map1, const IMat& map2, InterpType interp, BorderMode border_mode,
           const Scalar& border_value, IMatDevice device) {
  CheckMaps(map1, map2, "map1.Dims().size() == 2 && map1.Dim(0) > 0 && map1.Dim(1) > 0");
  base::Check(in.Number() == out.Number(), "in.Number() == out.Number()");
  base::Check(in.Format() == out.Format(), "in.Format() == out.Format()");
  // The maps decide the size of the output: dimensions 1 and 2 must be their rows and columns. The
  // number of dimensions is tested first, so that Dim(2) exists when it is read.
  base::Check(out.Dims().size() > 2 && out.Dim(1) == map1.Dim(0) && out.Dim(2) == map1.Dim(1),
              "out.Dim(1) == map1.Dim(0) && out.Dim(2) == map1.Dim(1)");
  const auto choice = FindEngineFunction(kRemap, in.Format(), device);
  // The maps travel as extra arguments, so they are moved to the device of the engine here.
  RunInto(choice, in, out, MoveTo(choice, map1), MoveTo(choice, map2), interp, border_mode, border_value);
}

IMat Remap(const IMat& in, const IMat& map1, const IMat& map2, InterpType interp, BorderMode border_mode,
           const Scalar& border_value, IMatDevice device, int* status) {
  CheckMaps(map1, map2, "map1.Dims().size() == 2 && map1.Dim(0) > 0 && map1.Dim(1)> 0");
  const auto choice = FindEngineFunction(kRemap, in.Format(), device);
  // The pack stands for either a size with a format or dimensions with an element type. Both cases
  // of RunNew can then share one list of arguments.
  const auto run = [&](auto... result) {
    return RunNew(choice, in, result..., status, MoveTo(choice, map1), MoveTo(choice, map2), interp, border_mode,
                  border_value);
  };
  // Dimension 0 of a map counts rows, and Size wants the width first, hence the swapped order.
  // Maps of 480 rows and 640 columns give Size{640, 480}.
  if (in.IsImage()) return run(Size{map1.Dim(1), map1.Dim(0)}, in.Format());
  DimArray dims = in.Dims();
  // Guards the two assignments below, which replace dimensions 1 and 2 and keep the others. A
  // tensor {1, 100, 100, 8} with maps of 50 by 60 gives {1, 50, 60, 8}.
  base::Check(dims.size() > 2, "in.Dims().size() > 2");
  dims[1] = map1.Dim(0);
  dims[2] = map1.Dim(1);
  return run(dims, in.ElemType());
}

void GaussianBlur(const IMat& in, IMat& out, int ksize, float sigma, BorderMode border_mode, IMatDevice device) {
  base::Check(in.Number() == out.Number() && in.Format() == out.Format(),
              "in.Number() == out.Number() && in.Format() == out.Format()");
  // Equal number and format do not imply equal sizes, and a blur keeps the size, so the dimensions
  // are compared as well.
  base::Check(in.Dims() == out.Dims(), "in.Dims() == out.Dims()");
  CheckBlurBorder(border_mode);
  RunInto(FindEngineFunction(kGaussianBlur, in.Format(), device), in, out, ksize, sigma, border_mode);
}

IMat GaussianBlur(const IMat& in, int ksize, float sigma, BorderMode border_mode, IMatDevice device, int* status) {
  CheckBlurBorder(border_mode);
  return RunNew(FindEngineFunction(kGaussianBlur, in.Format(), device), in, SizeOf(in), in.Format(), status, ksize,
                sigma, border_mode);
}

void ConvertType(const IMat& in, IMat& out, IMatDevice device) {
  base::Check(in.Dims() == out.Dims() && !out.Empty(), "in.Dims() == out.Dims() && !out.Empty()");
  // The wanted type is read from the output, which must therefore be allocated with it beforehand.
  // The question here is whether the format of the input has a counterpart in that type.
  base::Check(ConvertedFormat(in.Format(), out.ElemType()).has_value(),
              "!\"in.Format(), out.Format() does not match\"");
  RunInto(FindEngineFunction(kCvtType, {in.ElemType(), out.ElemType()}, device), in, out);
}

IMat ConvertType(const IMat& in, ElementType type, IMatDevice device, int* status) {
  base::Check(!in.Empty(), "!in.Empty()");
  // Must come before ConvertedFormat, which refuses a float image asked for float.
  if (type == in.ElemType()) return Unchanged(in, status);
  const auto format = ConvertedFormat(in.Format(), type);
  base::Check(format.has_value(), "!\"current conversion is not supported\"");
  const auto choice = FindEngineFunction(kCvtType, {in.ElemType(), type}, device);
  // PIX_FMT_NONE marks a tensor without a format, whose result is described by dimensions and
  // element type. For an image, size and format say the same.
  return *format == PIX_FMT_NONE ? RunNew(choice, in, in.Dims(), type, status)
                                 : RunNew(choice, in, SizeOf(in), *format, status);
}

IMat ConvertType(const IMat& in, DataLayout from, DataLayout to, ElementType type, IMatDevice out_device,
                 IMatDevice work_device, int* status) {
  // Each step gets a status of its own, set to 1 if the caller passed 1 and to 0 otherwise. The
  // second step thus cannot overwrite what the first reported, and the value of the caller stays
  // untouched until the end.
  int layout_status = status && *status == 1, type_status = layout_status;
  const IMat planes = ConvertLayout(in, from, to, work_device, &layout_status);
  const IMat out = ConvertType(planes, type, work_device, &type_status);
  if (out.Device() == out_device) {
    // The type step decides, unless it reports 2; then the status of the layout step counts. With
    // 0 from the layout step and 2 from the type step the caller gets 0.
    if (status) *status = type_status == 2 ? layout_status : type_status;
    return out;
  }
  // Still the value that the caller passed in, as both steps wrote to local variables. The move
  // takes it as a flag and updates it, so the caller gets 0 or 1 back from this path.
  bool pending = status && *status == 1;
  IMat moved = out.To(out_device, StepMode::kDefault, BufferMode::kSame, &pending);
  if (status) *status = pending;
  return moved;
}

void ConvertLayout(const IMat& in, DataLayout from, DataLayout to, IMat& out, IMatDevice device) {
  base::Check(in.Dims().size() == 4 && out.Dims().size() == 4 && !out.Empty(),
              "in.Dims().size() == 4 && out.Dims().size() == 4 && !out.Empty()");
  const auto choice = FindEngineFunction(kCvtLayout, {from, to}, device);
  // PermutedDims ignores the source layout, so the pair of layouts goes through the lookup before
  // the dimensions are compared.
  base::Check(out.Dims() == PermutedDims(in, to) && in.ElemType() == out.ElemType(),
              "out.Dims() == GetOutputDims(in, from, to) && in.ElemType() == out.ElemType()");
  RunInto(choice, in, out);
}

IMat ConvertLayout(const IMat& in, DataLayout from, DataLayout to, IMatDevice device, int* status) {
  base::Check(in.Dims().size() == 4, "in.Dims().size() == 4");
  // Equal layouts must end here, because PermutedDims would reorder the dimensions all the same:
  // {1, 480, 640, 3} asked for NHWC would become {1, 640, 3, 480}.
  if (from == to) return Unchanged(in, status);
  return RunNew(FindEngineFunction(kCvtLayout, {from, to}, device), in, PermutedDims(in, to), in.ElemType(), status);
}

void Normalize(const IMat& in, IMat& out, const Scalar& mean, const Scalar& std, IMatDevice device) {
  CheckNormalized(in, out);
  // The key is the element type for images too; their format has been judged by CheckNormalized.
  RunInto(FindEngineFunction(kNormalize, in.ElemType(), device), in, out, mean, std);
}

IMat Normalize(const IMat& in, const Scalar& mean, const Scalar& std, IMatDevice device, int* status) {
  return NormalizeNew(kNormalize, in, device, status, mean, std);
}

void ZscoreNormalize(const IMat& in, IMat& out, IMatDevice device) {
  // The same conditions as for Normalize, since this result also has float elements and the
  // dimensions of the input.
  CheckNormalized(in, out);
  RunInto(FindEngineFunction(kZscoreNormalize, in.ElemType(), device), in, out);
}

IMat ZscoreNormalize(const IMat& in, IMatDevice device, int* status) {
  return NormalizeNew(kZscoreNormalize, in, device, status);
}

}  // namespace sdk_cv
