/*
 * Sends each pixel through a small affine map of its own, blended from eight values of a coarse
 * grid: two cells along each of width, height and depth. Locate turns a place on one axis into two
 * cells with weights, and Stencil combines three such pairs into places and weights that serve for
 * all coefficients of a pixel. bilateralsliceapply_slice_apply first writes one plane per
 * coefficient into the workspace and then applies them plane by plane, whereas absa_forward
 * finishes pixel by pixel. The forward functions test little themselves, so shapes must be settled
 * before they run.
 */
#include "network/oplib/bilateral.h"

#include <cmath>
#include <cstdio>

#include "base/numeric.h"
#include "network/oplib/vec.h"

namespace oplib {
namespace {

// The two cells of an axis whose centres lie around a place. Beyond the ends both are the outer cell.
struct Taps {
  int32_t cells[2];
  float weights[2];
};

float Tent(float distance) { return std::max(1 - std::abs(distance), 0.0f); }

template <float (*weight)(float distance) = Tent>
Taps Locate(float place, int64_t size) {
  const double first = std::floor(place - 0.5);
  Taps taps;
  for (int i : {0, 1}) {
    // The cell is clamped but its weight is not: at place 0.25 the cells -1 and 0 both become 0,
    // with 0.25 and 0.75, so the outer cell gets the full weight. Saturating first keeps a far-off
    // place from overflowing the integer.
    taps.cells[i] = std::clamp<int64_t>(base::Saturate<int32_t>(first + i), 0, size - 1);
    taps.weights[i] = weight(static_cast<float>(first + i + 0.5 - place));
  }
  return taps;
}

// For the centre of a pixel, when the grid is laid over the image.
Taps LocatePixel(int64_t pixel, int64_t pixels, int64_t cells) {
  // Pixel 3 of 8 over 4 cells lies at 3.5 * 0.5 = 1.75, which takes 0.75 of cell 1 and 0.25 of
  // cell 2.
  return Locate((static_cast<float>(pixel) + 0.5f) * (static_cast<float>(cells) / static_cast<float>(pixels)), cells);
}

// The eight values that a pixel takes from the planes of a coefficient.
struct Stencil {
  // depth_of(cell) gives the taps along the depth in a cell of a plane.
  template <class DepthOf>
  Stencil(const TensorDesc& grid, const Taps& rows, const Taps& columns, DepthOf depth_of) {
    int tap = 0;
    for (int i : {0, 1})
      for (int j : {0, 1}) {
        const int64_t cell = rows.cells[j] * grid.width() + columns.cells[i];
        // Asked anew at each of the four corners, because the depth may depend on the cell, as it
        // does in absa_forward.
        const Taps depth = depth_of(cell);
        for (int k : {0, 1}) {
          places[tap] = depth.cells[k] * grid.plane_size() + cell;
          weights[tap++] = columns.weights[i] * rows.weights[j] * depth.weights[k];
        }
      }
  }

  // `planes` points at depth 0 of one coefficient. The places count from there, so one stencil
  // serves for all coefficients.
  float Sample(const float* planes) const {
    float sum = 0;
    for (int tap = 0; tap < 8; ++tap) sum += weights[tap] * planes[places[tap]];
    return sum;
  }

  int64_t places[8];
  float weights[8];
};

uint64_t CoefficientCount(uint64_t channels, bool has_offset) { return Bytes(channels, channels + has_offset); }

// What the outputs of pixels and of coefficients both need.
bool GridServes(const BilateralSliceApplyDesc* desc, const TensorDesc* guide, const TensorDesc* grid,
                const TensorDesc* output) {
  // The null test has to come first, as the rest reads the descriptors, and coef_channels > 0 has
  // to precede the remainder, which would otherwise divide by zero. The callers must check the
  // output's channels.
  return !AnyNull(desc, guide, grid, output) && InSet(output->elem_type, kFloatTypes) &&
         SameType(output, guide, grid) && Is4D(guide, grid, output) &&
         ShapeOf(output) == Shape{guide->width(), guide->height(), output->channels(), guide->batch()} &&
         desc->coef_channels > 0 && grid->dims[2] % desc->coef_channels == 0;
}

}  // namespace

OpStatus bilateralsliceapply_set_param(BilateralSliceApplyDesc* desc, const TensorDesc* image,
                                       uint64_t coefficient_count, bool has_offset) {
  // Without offsets, a count of 12 for a 3-channel image becomes 9. The image is read only in that
  // case.
  desc->coef_channels = has_offset ? coefficient_count : coefficient_count - image->dims[2];
  desc->has_offset = has_offset;
  return kSuccess;
}

OpStatus bilateralsliceapply_set_param_full(BilateralSliceApplyDesc* desc, uint64_t coef_channels, uint32_t code,
                                            uint64_t count0, uint64_t count1, uint64_t count2, float value0,
                                            float value1) {
  // Leaves has_offset as it was.
  desc->coef_channels = coef_channels;
  desc->further = {code, {value0, value1}, {count0, count1, count2}};
  return kSuccess;
}

OpStatus bilateralsliceapply_infer_shape(const BilateralSliceApplyDesc* desc, const TensorDesc* guide,
                                         const TensorDesc* image, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, guide, image)) return kInvalidArguments;
  return GiveShape({guide->width(), guide->height(), image->channels(), guide->batch()}, out_ndims, out_dims,
                   guide->ndims);
}

OpStatus bilateralsliceapply_check(const BilateralSliceApplyDesc* desc, const TensorDesc* guide, const TensorDesc* grid,
                                   const TensorDesc* image, const TensorDesc* output) {
  if (!image || !GridServes(desc, guide, grid, output)) return kInvalidArguments;
  // The batches of grid and image may be larger than that of the guide, because the forward loop
  // runs over the guide's batch. Of a guide with several channels only the first plane is read.
  return Require(SameType(image, output) && Is4D(image) && std::equal(image->dims, image->dims + 3, output->dims) &&
                 desc->coef_channels == CoefficientCount(image->dims[2], desc->has_offset) && guide->channels() > 0 &&
                 grid->count > 0 && grid->batch() >= guide->batch() && image->batch() >= guide->batch());
}

OpStatus bilateralsliceapply_infer_shape_coef(const BilateralSliceApplyDesc* desc, const TensorDesc* guide,
                                              uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, guide)) return kInvalidArguments;
  Shape shape = ShapeOf(guide);
  shape[2] = desc->coef_channels;
  return GiveShape(shape, out_ndims, out_dims, guide->ndims);
}

OpStatus bilateralsliceapply_check_coef(const BilateralSliceApplyDesc* desc, const TensorDesc* guide,
                                        const TensorDesc* grid, const TensorDesc* output) {
  return Require(GridServes(desc, guide, grid, output) && output->dims[2] == desc->coef_channels);
}

OpStatus bilateralsliceapply_get_workspace_size(const OpContext* context, const BilateralSliceApplyDesc* desc,
                                                const TensorDesc* guide, const TensorDesc* grid,
                                                const TensorDesc* image, uint64_t* size) {
  if (const OpStatus status = RequireFloat32(grid, kNotSupported, context, desc, guide, image, size)) return status;
  // The second term holds a Taps of 16 bytes per column, row and pixel. A 4 x 2 guide with 12
  // coefficients needs 12 * 8 * 4 + 14 * 16 = 608 bytes. The Taps of the columns lie first, the
  // coefficient planes behind them.
  const uint64_t width = guide->dims[0], height = guide->dims[1];
  *size = Bytes(desc->coef_channels, width, height, sizeof(float)) +
          Bytes(width + height + Bytes(width, height), sizeof(Taps));
  return kSuccess;
}

OpStatus bilateralsliceapply_forward(const OpContext*, const TensorDesc* guide_desc, const float* guide,
                                     const TensorDesc* grid_desc, const float* grid, const TensorDesc* image_desc,
                                     const float* image, const BilateralSliceApplyDesc* desc, void* workspace,
                                     const TensorDesc*, float* dst) {
  const int64_t channels = image_desc->channels(), size = image_desc->image_size();
  // The affine step derives its plane numbers from the channels, so with a smaller count it would
  // read planes that were not written.
  if ((channels != 1 && channels != 3) || desc->coef_channels != CoefficientCount(channels, desc->has_offset)) {
    std::printf("error: Not support has_offset = %d coe = %d img channels = %zd now\n", desc->has_offset,
                static_cast<int>(desc->coef_channels), channels);
    return kInvalidArguments;
  }
  if (!IsFloat32(grid_desc)) return kNotSupported;
  for (int64_t n = 0; n < guide_desc->batch() && size > 0; ++n)
    bilateralsliceapply_slice_apply(*desc, *guide_desc, guide + n * guide_desc->image_size(), *grid_desc,
                                    grid + n * grid_desc->image_size(), channels, image + n * size, workspace,
                                    dst + n * size);
  return kSuccess;
}

void bilateralsliceapply_slice_apply(const BilateralSliceApplyDesc& desc, const TensorDesc& guide_desc,
                                     const float* guide, const TensorDesc& grid_desc, const float* grid,
                                     int64_t channels, const float* image, void* workspace, float* dst) {
  const int64_t width = guide_desc.width(), height = guide_desc.height(), plane = width * height;
  const int64_t count = desc.coef_channels, depth = grid_desc.channels() / count;
  Taps* const columns = static_cast<Taps*>(workspace);
  float* const coefficients = reinterpret_cast<float*>(columns + width);
  // The taps of a column are the same in each row, so they are computed once per image.
  for (int64_t x = 0; x < width; ++x) columns[x] = LocatePixel(x, width, grid_desc.width());
  for (int64_t y = 0, pixel = 0; y < height; ++y) {
    const Taps rows = LocatePixel(y, height, grid_desc.height());
    for (int64_t x = 0; x < width; ++x, ++pixel) {
      // A guide value of 0.5 in a depth of 8 gives place 4, between the centres of layers 3 and 4.
      // The layers are the same at all four corners, so the lambda ignores its cell.
      const Taps layers = Locate<scalar_soft_tent>(static_cast<float>(depth) * guide[pixel], depth);
      const Stencil stencil(grid_desc, rows, columns[x], [&](int64_t) { return layers; });
      for (int64_t k = 0; k < count; ++k)
        coefficients[k * plane + pixel] = stencil.Sample(grid + k * depth * grid_desc.plane_size());
    }
  }
  bilateralsliceapply_apply_affine(dst, coefficients, image, height, width, channels, desc.has_offset);
}

// Starts from the offset, or from zero, and adds one product per input channel. With 3 channels,
// output 1 takes planes 1, 4 and 7 for inputs 0, 1 and 2, and plane 10 as its offset. dst must not
// overlap the image, which is still read after dst is first written.
void bilateralsliceapply_apply_affine(float* dst, const float* coefficients, const float* image, int64_t height,
                                      int64_t width, int64_t channels, bool has_offset) {
  const int64_t plane = height * width;
  for (int64_t c = 0; c < channels; ++c, dst += plane) {
    if (has_offset)
      vec_copy(plane, coefficients + (channels * channels + c) * plane, dst);
    else
      vec_set(plane, dst, 0);
    for (int64_t j = 0; j < channels; ++j)
      vec_mul_add(plane, coefficients + (j * channels + c) * plane, image + j * plane, dst);
  }
}

OpStatus absa_set_param(ABSADesc* desc, uint32_t depth_d) { return Set(desc, {depth_d}); }

OpStatus absa_get_param(const ABSADesc* desc, uint32_t* depth_d) {
  if (!desc) return kInvalidArguments;
  Give(depth_d, desc->depth_d);
  return kSuccess;
}

OpStatus absa_infer_shape(const ABSADesc* desc, const TensorDesc* image, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, image, out_ndims, out_dims)) return kInvalidArguments;
  return GiveShape(ShapeOf(image), out_ndims, out_dims);
}

OpStatus absa_check(const ABSADesc* desc, const TensorDesc* image, const TensorDesc* output) {
  // Neither grid nor guide is seen here. Half floats pass, though absa_forward answers
  // kNotSupported to them.
  return Require(!AnyNull(desc, image, output) && Is4D(image, output) && SameDims(image, output) &&
                 (IsFloat32(image) || image->elem_type == kFloat16));
}

OpStatus absa_get_workspace_size(const OpContext* context, const ABSADesc* desc, const TensorDesc* grid,
                                 const TensorDesc* image, const TensorDesc* output) {
  // Only validates; absa_forward takes no workspace.
  return RequireFloat32(grid, kNotSupported, context, desc, image, output);
}

OpStatus absa_forward(const OpContext*, const ABSADesc* desc, const TensorDesc* grid_desc, const TensorDesc* image_desc,
                      const float* grid, const float* guide, const float* centres, const float* scales,
                      const float* image, const TensorDesc*, float* dst) {
  constexpr float kLeastScale = 0.001f;
  if (!IsFloat32(image_desc)) return kNotSupported;
  if (image_desc->count == 0) return kSuccess;
  const auto [width, height, channels, batch] = ShapeOf(image_desc);
  const int64_t plane = width * height, cells = grid_desc->plane_size(), coefficient = desc->depth_d * cells;
  for (int64_t n = 0; n < batch; ++n) {
    for (int64_t y = 0, pixel = 0; y < height; ++y) {
      const Taps rows = LocatePixel(y, height, grid_desc->height());
      for (int64_t x = 0; x < width; ++x, ++pixel) {
        const Stencil stencil(*grid_desc, rows, LocatePixel(x, width, grid_desc->width()), [&](int64_t cell) {
          // A scale below 0.001, also zero or a negative one, counts as 0.001, which rules out a
          // division by zero. With guide 0.6, centre 0.5 and scale 0 the place is about 100, so in
          // a depth of 8 both taps fall on the last layer.
          return Locate((guide[pixel] - centres[cell]) / std::max(scales[cell], kLeastScale), desc->depth_d);
        });
        // Each output channel reads all input channels at this pixel, so writing over the image
        // would spoil the input of the next channel.
        for (int64_t c = 0; c < channels; ++c) {
          float sum = 0;
          for (int64_t j = 0; j < channels; ++j)
            sum += stencil.Sample(grid + (j * channels + c) * coefficient) * image[j * plane + pixel];
          dst[c * plane + pixel] = sum + stencil.Sample(grid + (channels * channels + c) * coefficient);
        }
      }
    }
    // Steps to the next image: for 3 channels its grid spans 12 * depth_d planes, while the guide
    // has a single plane.
    grid += CoefficientCount(channels, true) * coefficient;
    guide += plane;
    centres += cells;
    scales += cells;
    image += channels * plane;
    dst += channels * plane;
  }
  return kSuccess;
}

}  // namespace oplib
