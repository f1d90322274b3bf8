// The image operations. Each has a form that writes into a given output and one that returns a new record; both work
// on whole batches. `device` is where the work is to be done.
//
// *status of the second form: 0 the work is done, 2 nothing was to do and the result is the input itself. A value other
// than 0 on entry allows the work to go on after the call, which then leaves it as it is.
//
// A request that cannot be served throws base::ImageError and may leave the output partly written.
#pragma once

#include "image/sdk_cv/imat.h"

namespace sdk_cv {

struct Size {
  int width, height;
};
using Matrix3x3 = Matx<float, 3, 3>;
using Scalar = Vec<double, 4>;  // a value per channel

// Colour formats. Both sides have the same size. CanConvert: whether an engine serves the pair.
bool CanConvert(PixelFormat from, PixelFormat to);
void CvtColor(const IMat& in, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat CvtColor(const IMat& in, PixelFormat format, IMatDevice device = DEV_DEFAULT, int* status = nullptr);

// The output size is the target size.
void Resize(const IMat& in, IMat& out, InterpType interp, IMatDevice device = DEV_DEFAULT);
IMat Resize(const IMat& in, int dst_width, int dst_height, InterpType interp, IMatDevice device = DEV_DEFAULT,
            int* status = nullptr);

// The window at (left, top); right and bottom are exclusive. CropView shares the pixels where the format allows it.
void Crop(const IMat& in, int left, int top, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat Crop(const IMat& in, int left, int top, int right, int bottom, IMatDevice device = DEV_DEFAULT,
          int* status = nullptr);
IMat CropView(const IMat& in, int left, int top, int right, int bottom, IMatDevice device = DEV_DEFAULT);

// Clockwise by 0, 90, 180 or 270 degrees.
void Rotate(const IMat& in, int degree, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat Rotate(const IMat& in, int degree, IMatDevice device = DEV_DEFAULT, int* status = nullptr);

// `horizontal` exchanges left and right, otherwise top and bottom. The first form works in place, and so does the last
// one where it can: it takes the input over.
void Flip(IMat& image, bool horizontal, IMatDevice device = DEV_DEFAULT);
void Flip(const IMat& in, bool horizontal, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat Flip(const IMat& in, bool horizontal, IMatDevice device = DEV_DEFAULT, int* status = nullptr);
IMat Flip(IMat&& in, bool horizontal, IMatDevice device = DEV_DEFAULT, int* status = nullptr);

// The matrix maps output pixels to source positions.
void WarpAffine(const IMat& in, const Matrix3x3& matrix, IMat& out, InterpType interp, BorderMode border_mode,
                const Scalar& border_value, IMatDevice device = DEV_DEFAULT);
IMat WarpAffine(const IMat& in, const Matrix3x3& matrix, const Size& dst_size, PixelFormat dst_fmt, InterpType interp,
                BorderMode border_mode, const Scalar& border_value, IMatDevice device = DEV_DEFAULT,
                int* status = nullptr);
void WarpPerspective(const IMat& in, const Matrix3x3& matrix, IMat& out, InterpType interp, BorderMode border_mode,
                     const Scalar& border_value, IMatDevice device = DEV_DEFAULT);
IMat WarpPerspective(const IMat& in, const Matrix3x3& matrix, const Size& dst_size, PixelFormat dst_fmt,
                     InterpType interp, BorderMode border_mode, const Scalar& border_value,
                     IMatDevice device = DEV_DEFAULT, int* status = nullptr);

// Source columns (map1) and rows (map2) for every output pixel. Only the portable engine serves it.
void Remap(const IMat& in, IMat& out, const IMat& map1, const IMat& map2, InterpType interp, BorderMode border_mode,
           const Scalar& border_value, IMatDevice device = DEV_DEFAULT);
IMat Remap(const IMat& in, const IMat& map1, const IMat& map2, InterpType interp, BorderMode border_mode,
           const Scalar& border_value, IMatDevice device = DEV_DEFAULT, int* status = nullptr);

// The border is always reflected.
void GaussianBlur(const IMat& in, IMat& out, int ksize, float sigma, BorderMode border_mode = BORDER_DEFAULT,
                  IMatDevice device = DEV_DEFAULT);
IMat GaussianBlur(const IMat& in, int ksize, float sigma, BorderMode border_mode = BORDER_DEFAULT,
                  IMatDevice device = DEV_DEFAULT, int* status = nullptr);

// Element types. The last form changes the layout as well and brings the result to out_device.
void ConvertType(const IMat& in, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat ConvertType(const IMat& in, ElementType type, IMatDevice device = DEV_DEFAULT, int* status = nullptr);
IMat ConvertType(const IMat& in, DataLayout from, DataLayout to, ElementType type, IMatDevice out_device = DEV_CPU,
                 IMatDevice work_device = DEV_DEFAULT, int* status = nullptr);

// Channel planes to interleaved channels and back, as a tensor.
void ConvertLayout(const IMat& in, DataLayout from, DataLayout to, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat ConvertLayout(const IMat& in, DataLayout from, DataLayout to, IMatDevice device = DEV_DEFAULT,
                   int* status = nullptr);

// To floats: (value - mean) / std for each channel; ZscoreNormalize takes both from each plane.
void Normalize(const IMat& in, IMat& out, const Scalar& mean, const Scalar& std, IMatDevice device = DEV_DEFAULT);
IMat Normalize(const IMat& in, const Scalar& mean, const Scalar& std, IMatDevice device = DEV_DEFAULT,
               int* status = nullptr);
void ZscoreNormalize(const IMat& in, IMat& out, IMatDevice device = DEV_DEFAULT);
IMat ZscoreNormalize(const IMat& in, IMatDevice device = DEV_DEFAULT, int* status = nullptr);

}  // namespace sdk_cv
