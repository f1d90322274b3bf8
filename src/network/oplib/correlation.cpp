/*
 * Scores how alike the patches of two feature maps are over a grid of displacements, and convolves
 * images with filters that come as a tensor. For the patch operators, shape inference, workspace
 * size and forward each work out the same Geometry from descriptor and input, so all three need
 * the same arguments. Forward copies both maps of an image into the workspace with channels
 * innermost, compares them, and deals the results out as output planes. Some one-row cases write
 * the output straight from matrix products instead. Correlation2d uses GroupProduct in place of
 * Geometry. Images take turns in one workspace, so its size does not depend on the batch.
 */
#include "network/oplib/correlation.h"

#include <cmath>

#include "network/fmath/fmath.h"
#include "network/kernels/lanes.h"
#include "network/oplib/conv/convolution.h"
#include "network/oplib/parallel.h"

namespace oplib {
namespace {

using namespace QMT::fmath;

// Where the patches of Correlation and Correlation1D lie in an image. Both maps are padded and get their channels
// innermost, so that a row of a patch is one run of floats.
struct Geometry {
  // Sizes in pixels with the padding included. A pixel takes `channels` floats, so a step of one
  // row is padded_width * channels floats.
  int64_t padded_width, padded_height, channels;
  int64_t patch_side;

  // The patches of the first map: one for each output pixel, stride_1 apart.
  int64_t out_width, out_height, stride_1;
  // The upper left corner, not the centre, of the first patch in the padded map. It leaves room
  // for the grid to reach left and up without leaving the map.
  int64_t left, top;

  // Their partners in the second map: a grid for each patch, whose points are counted from the patch and lie stride_2
  // apart.
  int64_t grid_width, grid_height, stride_2;
  // The first point of the grid, in steps of stride_2 rather than in pixels. It is zero or
  // negative, as the grid begins at or before the patch itself.
  int64_t grid_left, grid_top;

  // The number of output channels. Bytes serves as a plain product here and in the next two
  // methods, which count floats and not bytes.
  int64_t Displacements() const { return Bytes(grid_width, grid_height); }
  uint64_t PaddedFloats() const { return Bytes(padded_width, padded_height, channels); }
  // Results of a single image. Forward overwrites them for the next one.
  uint64_t ResultFloats() const { return Bytes(out_width, out_height, Displacements()); }
};

// How many patches fit into a padded extent when `margin` pixels stay free at both ends.
int64_t Patches(int64_t padded, int64_t margin, int64_t stride) {
  // Rounds up, since a last patch fits even if no full stride follows it. With 16 padded pixels, a
  // margin of 4 and a stride of 3, 8 pixels are left and (8 + 2) / 3 = 3 patches start at 0, 3 and
  // 6. Where the margins take up everything, the clamp to 0 gives no patches instead of a negative
  // count.
  return (std::max<int64_t>(padded - 2 * margin, 0) + stride - 1) / stride;
}

// Pixels on each side of the centre of an odd patch: 0 for size 1, 1 for size 3. Size 0 also gives
// 0, because the division truncates towards zero.
int64_t KernelRadius(int64_t kernel_size) { return (kernel_size - 1) / 2; }

// Takes either descriptor, since RowGrid starts from it too. An input 10 wide with pad 3,
// max_displacement 3, kernel_size 3 and stride_1 1 is 16 wide when padded, has a margin of 4, and
// gets 16 - 8 = 8 output columns.
Geometry SquareGrid(const auto& desc, const TensorDesc& input) {
  const int64_t padded_width = input.width() + 2 * desc.pad, padded_height = input.height() + 2 * desc.pad;
  // Signed copies of the unsigned settings, so that -radius and the clamp in Patches work on
  // signed numbers.
  const int64_t max_displacement = desc.max_displacement, stride_1 = desc.stride_1, stride_2 = desc.stride_2;
  // Patches are placed by their corner, which needs max_displacement free before it, and after it
  // the same plus the other 2 * KernelRadius pixels of the patch. Together that is twice the
  // margin. The radius rounds down, so that the grid never reaches further than max_displacement:
  // 3 with stride_2 = 2 gives radius 1 and the displacements -2, 0 and 2.
  const int64_t margin = max_displacement + KernelRadius(desc.kernel_size), radius = max_displacement / stride_2;
  return {.padded_width = padded_width,
          .padded_height = padded_height,
          .channels = input.channels(),
          .patch_side = static_cast<int64_t>(desc.kernel_size),
          .out_width = Patches(padded_width, margin, stride_1),
          .out_height = Patches(padded_height, margin, stride_1),
          .stride_1 = stride_1,
          .left = max_displacement,
          .top = max_displacement,
          .grid_width = 2 * radius + 1,
          .grid_height = 2 * radius + 1,
          .stride_2 = stride_2,
          .grid_left = -radius,
          .grid_top = -radius};
}

Geometry RowGrid(const Correlation1DDesc& desc, const TensorDesc& input) {
  // The columns stay as in the square grid. What follows replaces the vertical half.
  Geometry g = SquareGrid(desc, input);
  // The border above and below is just the kernel radius, so a patch whose corner lies on padded
  // row y is centred on input row y. Every stride_1-th input row thus gets an output row, with no
  // margin taken off.
  g.padded_height = input.height() + 2 * KernelRadius(desc.kernel_size);
  g.out_height = Patches(input.height(), 0, desc.stride_1);
  g.top = 0;
  g.grid_height = 1;
  g.grid_top = 0;
  // Read before grid_left is changed below.
  const int64_t radius = -g.grid_left;
  // One side and the point in the middle. With radius 3, -1 keeps grid_left at -3 and covers -3 to
  // 0, while 1 moves it to 0 and covers 0 to 3.
  if (desc.single_direction != 0) g.grid_width = radius + 1;
  if (desc.single_direction == 1) g.grid_left = 0;
  return g;
}

// Whether the geometry can be worked out.
bool HasGeometry(const auto* desc, const TensorDesc* input) {
  // The null test has to come first, as the rest reads through both pointers. The strides are
  // divisors in Patches and SquareGrid, so zero is turned away before either runs.
  return !AnyNull(desc, input) && Is4D(input) && desc->stride_1 != 0 && desc->stride_2 != 0 &&
         InRange(desc->pad, desc->kernel_size, desc->stride_1, desc->stride_2, desc->max_displacement);
}

OpStatus GiveOutputShape(const Geometry& g, int64_t images, uint64_t* out_ndims, uint64_t* out_dims) {
  // An input too small for a single patch is an error and not an empty output.
  if (g.out_width == 0 || g.out_height == 0) return kInvalidArguments;
  // Dimensions go from the innermost outwards: width, height, channels, images. StorePlanes lays
  // the output out in this order.
  return GiveShape({g.out_width, g.out_height, g.Displacements(), images}, out_ndims, out_dims);
}

// HasGeometry stands first because it covers the null tests for desc and input. An odd kernel_size
// also rules out 0, which would make the divisor in CompareRows zero.
bool PassesCheck(const auto* desc, const TensorDesc* input, const TensorDesc* output, std::span<const uint32_t> types) {
  return HasGeometry(desc, input) && output && desc->correlation_type <= kCorrelationAbsDiff &&
         desc->kernel_size % 2 == 1 && desc->max_displacement != 0 && InSet(input->elem_type, types) &&
         SameType(input, output) && Is4D(output) && input->batch() == output->batch() && output->plane_size() != 0;
}

OpStatus GiveSettings(const auto* desc, uint64_t* pad, uint64_t* kernel_size, uint64_t* stride_1, uint64_t* stride_2,
                      uint64_t* max_displacement, uint32_t* correlation_type) {
  if (!desc) return kInvalidArguments;
  Give(pad, desc->pad);
  Give(kernel_size, desc->kernel_size);
  Give(stride_1, desc->stride_1);
  Give(stride_2, desc->stride_2);
  Give(max_displacement, desc->max_displacement);
  Give(correlation_type, desc->correlation_type);
  return kSuccess;
}

// The two terms that PatchSum can add up. Each needs Add for single floats and for four lanes,
// since a row is summed with both.
struct Product {
  template <class V>
  static V Add(V sum, V a, V b) {
    return kernels::Fma(a, b, sum);
  }
};
struct Distance {
  static float Add(float sum, float a, float b) { return sum + std::abs(a - b); }
  static float32x4_t Add(float32x4_t sum, float32x4_t a, float32x4_t b) { return sum + vabdq_f32(a, b); }
};

// All rows of a patch add to the same four lanes, and what is left of each to one further sum.
template <class Term>
float PatchSum(const float* a, const float* b, int64_t rows, int64_t row_floats, int64_t row_step) {
  // Rows of 3 pixels with 2 channels have 6 floats: four go to the lanes and two to the rest.
  // Float addition depends on its order, so another way of splitting or joining the sums can
  // change the last digits of a result.
  float32x4_t lanes = vdupq_n_f32(0);
  float rest = 0;
  // `row` is an offset in floats. One row_step serves both maps, which therefore must be padded to
  // the same width.
  for (int64_t row = 0; row < rows * row_step; row += row_step) {
    int64_t i = row;
    for (; i + 4 <= row + row_floats; i += 4) lanes = Term::Add(lanes, vld1q_f32(a + i), vld1q_f32(b + i));
    for (; i < row + row_floats; ++i) rest = Term::Add(rest, a[i], b[i]);
  }
  return ((lanes[0] + lanes[1]) + lanes[2]) + lanes[3] + rest;
}

// Some output rows, with the displacements of each pixel side by side.
template <class Term>
void CompareRows(const Geometry& g, const float* first, const float* second, int64_t begin, int64_t end,
                 float* result) {
  // row_step leads to the same column one row down, while patch_row is the part of a row that
  // belongs to the patch.
  const int64_t row_step = g.padded_width * g.channels, patch_row = g.patch_side * g.channels;
  const int64_t grid_bottom = g.grid_top + g.grid_height, grid_right = g.grid_left + g.grid_width;
  // The floats in a patch, channels included, so a result is the mean over them: 3 * 3 * 2 = 18
  // for a 3 by 3 patch with 2 channels.
  const auto divisor = static_cast<float>(g.patch_side * patch_row);
  // Every pixel before `begin` takes Displacements() floats. Ranges of rows therefore write to
  // separate parts of the result, and workers need no lock.
  float* out = result + begin * g.out_width * g.Displacements();
  for (int64_t y = begin; y < end; ++y)
    for (int64_t x = 0; x < g.out_width; ++x) {
      const int64_t corner = (g.top + y * g.stride_1) * row_step + (g.left + x * g.stride_1) * g.channels;
      // This order fixes the output channels: dx runs fastest, so channel (dy - grid_top) *
      // grid_width + (dx - grid_left) belongs to the displacement (dx, dy).
      for (int64_t dy = g.grid_top; dy < grid_bottom; ++dy)
        for (int64_t dx = g.grid_left; dx < grid_right; ++dx) {
          // Grid steps become floats here. With 2 channels and stride_2 = 2, dx = -1 moves the
          // partner 4 floats to the left. The free pixels before and after the patches keep it
          // inside the padded map.
          const int64_t moved = corner + (dy * row_step + dx * g.channels) * g.stride_2;
          *out++ = PatchSum<Term>(first + corner, second + moved, g.patch_side, patch_row, row_step) / divisor;
        }
    }
}

void ComparePatches(const OpContext& context, uint32_t type, const Geometry& g, const float* first, const float* second,
                    float* result) {
  // Any type but multiply would end up as Distance. Both forward functions return before this
  // point for types they don't know.
  const auto compare = type == kCorrelationMultiply ? CompareRows<Product> : CompareRows<Distance>;
  ForRanges(context, g.out_height,
            [&](int64_t begin, int64_t end, int) { compare(g, first, second, begin, end, result); });
}

// Each displacement becomes a plane of the output: dst = alpha * result + beta * dst.
void StorePlanes(const Geometry& g, const float* result, float alpha, float beta, float* dst) {
  // The results lie pixel by pixel and the output plane by plane, so one side is always read or
  // written with large steps. Working in bands keeps those steps within a small block.
  constexpr int64_t kBand = 64;  // pixels whose results stay in the cache while they are dealt out
  const int64_t pixels = g.out_height * g.out_width, displacements = g.Displacements();
  // With 100 pixels there is a band of 64 and one of 36. Inside a band each plane gets its
  // consecutive pixels in turn.
  for (int64_t first = 0; first < pixels; first += kBand)
    for (int64_t d = 0; d < displacements; ++d)
      for (int64_t pixel = first; pixel < std::min(first + kBand, pixels); ++pixel) {
        float& target = dst[d * pixels + pixel];
        // With beta 0 the old value is left out rather than multiplied, so a NaN or infinity in a
        // fresh buffer can't get into the result.
        target = std::fma(result[pixel * displacements + d], alpha, beta == 0 ? 0 : beta * target);
      }
}

// Zeros around a map. As many rows of them lie below as above.
struct Border {
  int64_t left = 0, right = 0, above = 0;
};

// Turns planes of channels into pixels with adjacent channels. dst moves on with each fill, so the
// parts must be written in exactly this order.
void PadToHwc(const TensorDesc& input, const float* src, const Border& border, float* dst) {
  const int64_t channels = input.channels(), width = input.width(), height = input.height();
  const int64_t border_rows = border.above * (border.left + width + border.right) * channels;
  dst = std::fill_n(dst, border_rows, 0.f);
  for (int64_t y = 0; y < height; ++y) {
    dst = std::fill_n(dst, border.left * channels, 0.f);
    // Row y of all planes is seen as a matrix of channels by width whose rows lie a whole plane
    // apart. Transposed, it is a run of width * channels floats: channel 2 of pixel 1 of 3-channel
    // data lands at 1 * 3 + 2 = 5.
    armMatrixTranspose(1, channels, width, height * width, src + y * width, channels, dst);
    dst = std::fill_n(dst + width * channels, border.right * channels, 0.f);
  }
  std::fill_n(dst, border_rows, 0.f);
}

// Whether Correlation1D goes by matrices. If not, it goes by patches.
bool GoesByMatrices(const Correlation1DDesc& desc) {
  // With `pad` equal to `max_displacement` and patches of one pixel, the output is exactly as wide
  // as the input: width + 2 * pad - 2 * max_displacement. CorrelateByMatrices depends on this when
  // it takes out_width for the width of the maps.
  return desc.correlation_type == kCorrelationMultiply && desc.kernel_size == 1 && desc.stride_1 == 1 &&
         desc.stride_2 == 1 && desc.max_displacement == desc.pad;
}

// One map as both ways read it: with its channels innermost, and normalised if that is asked for. Only patches need
// the padding.
void PrepareMap(const Correlation1DDesc& desc, const TensorDesc& input, const float* src, float* map) {
  const bool padded = !GoesByMatrices(desc);
  // The shift moves padding from one side to the other and leaves the padded width as it is, so
  // Geometry need not know of it.
  const int64_t pad = padded ? desc.pad : 0, pad_shift = padded ? desc.pad_shift : 0;
  const int64_t radius = KernelRadius(desc.kernel_size), channels = input.channels();
  PadToHwc(input, src, {.left = pad - pad_shift, .right = pad + pad_shift, .above = radius}, map);
  if (!desc.mvn) return;
  // Has to match what PadToHwc has just written, border included. Left and right add up to 2 * pad
  // whatever the shift.
  const int64_t pixels = (input.height() + 2 * radius) * (input.width() + 2 * pad);
  armMatrixSubAverageSumByRow(0, pixels, channels, channels, map, map);
  armMatrixDivRmsByRow(pixels, channels, channels, map, map, 1e-9f);
}

// What a worker needs to multiply every pixel of a row with every pixel of the other map's row.
uint64_t RowProductBytes(int64_t width, int64_t channels) {
  return Bytes(sizeof(float), width, width) +
         armGemmNTGetSize<float>(1, width, width, channels, channels, channels, width);
}

// Channel d of the row is a diagonal of these products: pixel x meets pixel x + first_shift + d, or nothing.
void CorrelateRow(const float* first, const float* second, const Geometry& g, int64_t first_shift, float* workspace,
                  float* dst) {
  const int64_t width = g.out_width;
  float* const products = workspace;
  // Gives products[x * width + p], the dot product of pixel x of the first row and pixel p of the
  // second. Dividing by the channels makes it the same mean that CompareRows yields for a patch of
  // one pixel.
  armGemmNT(1, width, width, g.channels, g.channels, first, g.channels, second, products + width * width, width,
            products, 1 / static_cast<float>(g.channels), 0.f);
  for (int64_t d = 0; d < g.grid_width; ++d)
    for (int64_t x = 0; x < width; ++x) {
      // With max_displacement 2 and no pad_shift, first_shift is -2. Pixel 1 then meets -1 for d =
      // 0, which lies outside and gives 0, and pixel 2 for d = 3.
      const int64_t partner = x + first_shift + d;
      // dst already points to the row in the first plane, so d only has to step over whole planes.
      dst[d * g.out_height * width + x] = partner >= 0 && partner < width ? products[x * width + partner] : 0;
    }
}

// Row by row, straight into the output. Each worker has RowProductBytes of the scratch.
void CorrelateByMatrices(const OpContext& context, const Correlation1DDesc& desc, const Geometry& g, const float* first,
                         const float* second, float* scratch, float* dst) {
  const int64_t width = g.out_width, row_floats = width * g.channels;
  const int64_t first_shift = desc.pad_shift - static_cast<int64_t>(desc.max_displacement);
  ForRanges(context, g.out_height, [&](int64_t begin, int64_t end, int worker) {
    // Ranges run at the same time, so each worker index needs products of its own. The output
    // needs no such split, as every y writes other floats.
    float* const own = scratch + worker * RowProductBytes(width, g.channels) / sizeof(float);
    for (int64_t y = begin; y < end; ++y)
      CorrelateRow(first + y * row_floats, second + y * row_floats, g, first_shift, own, dst + y * width);
  });
}

// One group of one image of Correlation2d as a matrix product.
struct GroupProduct {
  // For 8 searched channels, 32 filter channels and 2 groups, a group reads 4 channels and makes
  // 32 / 8 = 4 output channels, 8 in all. The tests for zero keep the divisions defined, because
  // the workspace query builds this before anything has checked the sizes.
  GroupProduct(const TensorDesc& search, const TensorDesc& filters, const TensorDesc& output, int32_t groups)
      : channels(groups > 0 ? search.channels() / groups : 0),
        rows(search.channels() > 0 ? filters.channels() / search.channels() : 0),
        depth(Bytes(channels, filters.height(), filters.width())),
        pixels(Bytes(output.height(), output.width())),
        scratch_bytes(armGemmNNGetSize<float>(1, rows, pixels, depth, depth, pixels, pixels)) {}

  // Members are initialised in the order of their declaration. depth reads channels, and
  // scratch_bytes reads rows, depth and pixels, so they must stay in this order.
  int64_t channels, rows, depth, pixels;
  uint64_t scratch_bytes;
};

}  // namespace

OpStatus correlation_set_param(CorrelationDesc* desc, uint64_t pad, uint64_t kernel_size, uint64_t stride_1,
                               uint64_t stride_2, uint64_t max_displacement, uint32_t correlation_type) {
  return Set(desc, {.pad = pad,
                    .kernel_size = kernel_size,
                    .stride_1 = stride_1,
                    .stride_2 = stride_2,
                    .max_displacement = max_displacement,
                    .correlation_type = correlation_type});
}

OpStatus correlation_get_param(const CorrelationDesc* desc, uint64_t* pad, uint64_t* kernel_size, uint64_t* stride_1,
                               uint64_t* stride_2, uint64_t* max_displacement, uint32_t* correlation_type) {
  return GiveSettings(desc, pad, kernel_size, stride_1, stride_2, max_displacement, correlation_type);
}

OpStatus correlation_infer_shape(const CorrelationDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                 uint64_t* out_dims) {
  // An even patch would reach beyond the padded map. One of size 0 reads nothing.
  if (!HasGeometry(desc, input) || (desc->kernel_size != 0 && desc->kernel_size % 2 == 0)) return kInvalidArguments;
  return GiveOutputShape(SquareGrid(*desc, *input), input->batch(), out_ndims, out_dims);
}

OpStatus correlation_check(const CorrelationDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return Require(PassesCheck(desc, input, output, kFloatTypes));
}

OpStatus correlation_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                        const CorrelationDesc* desc, uint64_t* bytes) {
  if (AnyNull(context, output, bytes) || !HasGeometry(desc, input)) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotSupported;
  // Room for both padded maps and the results of one image, laid out by forward in that order.
  const Geometry g = SquareGrid(*desc, *input);
  *bytes = Bytes(sizeof(float), g.ResultFloats() + 2 * g.PaddedFloats());
  return kSuccess;
}

OpStatus correlation_forward(const OpContext*, const float* alpha, const TensorDesc* input, const float* first,
                             const float* second, const CorrelationDesc* desc, uint64_t, void* workspace,
                             const float* beta, const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  // Neither case touches dst, not even to scale it by beta.
  if (output->count == 0 || desc->correlation_type > kCorrelationAbsDiff) return kSuccess;
  const Geometry g = SquareGrid(*desc, *input);
  const int64_t pad = desc->pad;
  const Border border = {.left = pad, .right = pad, .above = pad};
  float* const padded_first = static_cast<float*>(workspace);
  float* const padded_second = padded_first + g.PaddedFloats();
  float* const result = padded_second + g.PaddedFloats();
  for (int64_t n = 0; n < input->batch(); ++n) {
    PadToHwc(*input, first + n * input->image_size(), border, padded_first);
    PadToHwc(*input, second + n * input->image_size(), border, padded_second);
    // A default OpContext is passed on, so the caller's thread count plays no part here.
    ComparePatches(OpContext{}, desc->correlation_type, g, padded_first, padded_second, result);
    StorePlanes(g, result, *alpha, *beta, dst + n * output->image_size());
  }
  return kSuccess;
}

OpStatus correlation1d_set_param(Correlation1DDesc* desc, uint64_t pad, uint64_t kernel_size, uint64_t stride_1,
                                 uint64_t stride_2, uint64_t max_displacement, int32_t single_direction,
                                 int32_t pad_shift, bool mvn, uint32_t correlation_type) {
  return Set(desc, {.pad = pad,
                    .kernel_size = kernel_size,
                    .stride_1 = stride_1,
                    .stride_2 = stride_2,
                    .max_displacement = max_displacement,
                    .pad_shift = pad_shift,
                    .single_direction = single_direction,
                    .mvn = mvn,
                    .correlation_type = correlation_type});
}

OpStatus correlation1d_get_param(const Correlation1DDesc* desc, uint64_t* pad, uint64_t* kernel_size,
                                 uint64_t* stride_1, uint64_t* stride_2, uint64_t* max_displacement,
                                 int32_t* single_direction, int32_t* pad_shift, bool* mvn, uint32_t* correlation_type) {
  // GiveSettings tests desc too, but only after the three reads below.
  if (!desc) return kInvalidArguments;
  Give(single_direction, desc->single_direction);
  Give(pad_shift, desc->pad_shift);
  Give(mvn, desc->mvn);
  return GiveSettings(desc, pad, kernel_size, stride_1, stride_2, max_displacement, correlation_type);
}

OpStatus correlation1d_infer_shape(const Correlation1DDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                   uint64_t* out_dims) {
  if (!HasGeometry(desc, input)) return kInvalidArguments;
  return GiveOutputShape(RowGrid(*desc, *input), input->batch(), out_ndims, out_dims);
}

OpStatus correlation1d_check(const Correlation1DDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  // The shift may not exceed the padding, or one of the borders in PrepareMap would be negative.
  // It is widened before std::abs because the lowest int32_t has no positive counterpart, and
  // std::cmp_less_equal compares it with the unsigned pad by value.
  return Require(PassesCheck(desc, input, output, kFloatAndByteTypes) && desc->single_direction >= -1 &&
                 desc->single_direction <= 1 && std::cmp_less_equal(std::abs(int64_t{desc->pad_shift}), desc->pad));
}

OpStatus correlation1d_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                          const Correlation1DDesc* desc, uint64_t* bytes) {
  if (AnyNull(context, output, bytes) || !HasGeometry(desc, input)) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotImplemented;
  constexpr uint64_t kTaskBytes = 88;  // counted for each of several workers, and not used
  // The sum covers both ways of computing, so this query needn't ask which one forward will take:
  // the results serve patches, and the share per thread serves matrices.
  const Geometry g = RowGrid(*desc, *input);
  const int64_t threads = context->thread_count;
  *bytes = Bytes(sizeof(float), g.ResultFloats() + 4 * g.PaddedFloats()) +
           Bytes(threads, RowProductBytes(input->width(), input->channels()) + (threads > 1 ? kTaskBytes : 0));
  return kSuccess;
}

OpStatus correlation1d_forward(const OpContext* context, const float* alpha, const TensorDesc* input,
                               const float* first, const float* second, const Correlation1DDesc* desc, uint64_t,
                               void* workspace, const float* beta, const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  if (output->count == 0 || desc->correlation_type > kCorrelationAbsDiff) return kSuccess;
  const Geometry g = RowGrid(*desc, *input);
  float* const maps[] = {static_cast<float*>(workspace), static_cast<float*>(workspace) + g.PaddedFloats()};
  // Holds the results of the whole image when going by patches, or a separate area for each worker
  // when going by matrices.
  float* const scratch = maps[1] + g.PaddedFloats();
  for (int64_t n = 0; n < input->batch(); ++n) {
    const float* const sources[] = {first + n * input->image_size(), second + n * input->image_size()};
    float* const out = dst + n * output->image_size();
    // The two maps are independent and can be prepared side by side, as item i touches only
    // sources[i] and maps[i]. Both must be finished before the comparison starts.
    ForItems(*context, Pool::kStatic, 2, [&](int64_t i, int) { PrepareMap(*desc, *input, sources[i], maps[i]); });
    if (GoesByMatrices(*desc)) {
      CorrelateByMatrices(*context, *desc, g, maps[0], maps[1], scratch, out);
    } else {
      ComparePatches(*context, desc->correlation_type, g, maps[0], maps[1], scratch);
      StorePlanes(g, scratch, *alpha, *beta, out);
    }
  }
  return kSuccess;
}

OpStatus correlation2d_infer_shape(const TensorDesc* search, const TensorDesc* filters, uint64_t* out_ndims,
                                   uint64_t* out_dims, int32_t groups) {
  if (AnyNull(search, filters, out_dims) || !Is4D(search, filters) || groups < 0) return kInvalidArguments;
  // The zero test guards the remainder. Forward relies on the even division to assign filters to
  // images.
  if (filters->batch() == 0 || search->batch() % filters->batch() != 0) return kInvalidArguments;
  if (search->channels() == 0 || filters->channels() % search->channels() != 0) return kInvalidArguments;
  // Only positions where the filter lies fully inside count: a search 22 wide and a filter 6 wide
  // give 17.
  return GiveShape({search->width() + 1 - filters->width(), search->height() + 1 - filters->height(),
                    int64_t(Bytes(filters->channels() / search->channels(), groups)), search->batch()},
                   out_ndims, out_dims);
}

OpStatus correlation2d_check(const TensorDesc* search, const TensorDesc* filters, const TensorDesc* output,
                             int32_t groups) {
  if (AnyNull(search, filters, output)) return kInvalidArguments;
  // The rule of correlation2d_infer_shape turned round: 8 output channels, 8 searched channels and
  // 2 groups call for 8 * 8 / 2 = 32 filter channels.
  const uint64_t filter_channels = groups > 0 ? Bytes(output->channels(), search->channels()) / groups : 0;
  return Require(SameType(search, output) && search->ndims == output->ndims && search->batch() == output->batch() &&
                 filters->dims[2] == filter_channels && output->height() == search->height() + 1 - filters->height() &&
                 output->width() == search->width() + 1 - filters->width());
}

OpStatus correlation2d_get_count(const void*, uint64_t* count) {
  Give(count, 3);
  return kSuccess;
}

OpStatus correlation2d_get_workspace_size(const OpContext* context, const TensorDesc* search, const TensorDesc* filters,
                                          const TensorDesc* output, uint64_t* bytes, int32_t groups) {
  if (AnyNull(context, search, filters, output, bytes)) return kInvalidArguments;
  const GroupProduct product(*search, *filters, *output, groups);
  // One patch of `depth` elements for each output pixel. For types other than float32 this count
  // is stored as the size, and the call still returns kNotSupported, so *bytes is written in that
  // case too.
  const uint64_t column_elements = Bytes(product.depth, product.pixels);
  *bytes = IsFloat32(search) ? product.scratch_bytes + Bytes(sizeof(float), column_elements) : column_elements;
  return Require(IsFloat32(search), kNotSupported);
}

OpStatus correlation2d_forward(const OpContext*, const TensorDesc* search, const float* src, const TensorDesc* filters,
                               const float* weights, void* workspace, const TensorDesc* output, float* dst,
                               int32_t groups) {
  if (!IsFloat32(search)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  const GroupProduct product(*search, *filters, *output, groups);
  const int64_t rows = product.rows, depth = product.depth, pixels = product.pixels;
  float* const scratch = static_cast<float*>(workspace);
  // Must follow the order and size that correlation2d_get_workspace_size counts, with the same
  // groups.
  float* const columns = scratch + product.scratch_bytes / sizeof(float);
  for (int64_t n = 0; n < search->batch(); ++n) {
    const float* const image = src + n * search->image_size();
    // The division comes first and picks the filter image: with 6 searched images and 2 filter
    // images each serves 3, so n = 4 takes 4 / 3 = 1, the second.
    const float* const own_filters = weights + n / (search->batch() / filters->batch()) * filters->image_size();
    // dst moves on by one group's planes and is not reset for a new image, so groups and images
    // follow each other without gaps.
    for (int64_t group = 0; group < groups; ++group, dst += rows * pixels) {
      // Writes a matrix of depth rows and `pixels` columns, in which a column is the patch under
      // one output pixel. It is refilled for every group.
      convolution_im2col(image + group * product.channels * search->plane_size(), product.channels, search->height(),
                         search->width(), filters->height(), filters->width(), 0, 0, 1, 1, 1, 1, output->height(),
                         output->width(), columns);
      // Each of the `rows` filters of the group is a row of depth weights. Multiplied by the
      // columns it gives one complete output plane, so nothing has to be rearranged afterwards.
      armGemmNN(1, rows, pixels, depth, depth, own_filters + group * rows * depth, pixels, columns, scratch, pixels,
                dst, 1.f, 0.f);
    }
  }
  return kSuccess;
}

}  // namespace oplib
