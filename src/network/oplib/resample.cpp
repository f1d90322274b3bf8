#include "network/oplib/resample.h"

#include <cmath>

#include "base/numeric.h"
#include "network/kernels/interp.h"
#include "network/kernels/regions.h"
#include "network/oplib/parallel.h"
#include "network/oplib/vec.h"

namespace oplib {
namespace {

// The setting that the mode reads is not 0.
bool HasSize(const InterpDesc& desc) {
  if (desc.mode == kInterpFixedSize) return desc.width > 0 && desc.height > 0;
  return desc.mode == kInterpZoom ? desc.zoom_factor > 0 : desc.mode == kInterpShrink && desc.shrink_factor > 0;
}

void RepeatPixels(const float* row, int64_t width, int64_t factor, float* out) {
  int64_t x = 0;
  if (factor == 2)
    for (; x + 4 <= width; x += 4) {
      const float32x4_t pixels = vld1q_f32(row + x);
      vst1q_f32(out + 2 * x, vzip1q_f32(pixels, pixels));
      vst1q_f32(out + 2 * x + 4, vzip2q_f32(pixels, pixels));
    }
  for (; x < width; ++x) std::fill_n(out + x * factor, factor, row[x]);
}

// Calls body(pixel, y, x, inside) with the place to which the flow of one image takes each of its pixels.
template <class Body>
void FollowFlow(const float* flow, int64_t height, int64_t width, Body body) {
  for (int64_t row = 0, pixel = 0; row < height; ++row)
    for (int64_t column = 0; column < width; ++column, ++pixel) {
      const float x = static_cast<float>(column) + flow[pixel];
      const float y = static_cast<float>(row) + flow[height * width + pixel];
      body(pixel, y, x, x >= 0 && y >= 0 && x < static_cast<float>(width) && y < static_cast<float>(height));
    }
}

// A pixel of a plane, and its share of a value between pixels.
struct Corner {
  int64_t at;
  float weight;
};

// Shares the pixels of one image among the four pixels around their targets.
void Splat(const float* image, const float* flow, int64_t channels, int64_t height, int64_t width, float* values,
           float* weights) {
  const int64_t plane = height * width;
  FollowFlow(flow, height, width, [&](int64_t pixel, float y, float x, bool inside) {
    if (!inside) return;
    const auto top = static_cast<int64_t>(y), left = static_cast<int64_t>(x);
    const int64_t low = std::min(top + 1, height - 1), right = std::min(left + 1, width - 1);
    const float v = y - static_cast<float>(top), u = x - static_cast<float>(left);
    const Corner corners[] = {{top * width + left, (1 - u) * (1 - v)},
                              {top * width + right, u * (1 - v)},
                              {low * width + left, (1 - u) * v},
                              {low * width + right, u * v}};
    for (int64_t start = 0; start < channels * plane; start += plane)
      for (const auto& [at, weight] : corners) {
        values[start + at] = std::fma(weight, image[start + pixel], values[start + at]);
        weights[start + at] += weight;
      }
  });
}

// The two cells of an axis that lie around a place. Either may be outside.
struct Cells {
  Cells(float place, int64_t size) : first(base::Saturate<int32_t>(std::floor(place))), size(size) {
    weights[1] = place - static_cast<float>(first);
    weights[0] = 1 - weights[1];
    if (std::isnan(place)) first = size;
  }
  bool Inside(int i) const { return first + i >= 0 && first + i < size; }

  int64_t first, size;
  float weights[2];
};

float SampleVolume(const float* volume, const Cells& x, const Cells& y, const Cells& z) {
  float sum = 0;
  for (int k : {0, 1})
    for (int j : {0, 1})
      for (int i : {0, 1})
        if (x.Inside(i) && y.Inside(j) && z.Inside(k))
          sum = std::fma(x.weights[i] * y.weights[j] * z.weights[k],
                         volume[((z.first + k) * y.size + y.first + j) * x.size + x.first + i], sum);
  return sum;
}

// From -1 .. 1 to pixels: the ends are the centres of the outer pixels, or else their edges.
float ToPixels(float place, int64_t size, bool align_corners) {
  if (align_corners) return (place + 1) * 0.5f * static_cast<float>(size - 1);
  return ((place + 1) * static_cast<float>(size) - 1) * 0.5f;
}

}  // namespace

OpStatus interp_set_param(InterpDesc* desc, uint32_t mode, uint64_t zoom_factor, uint64_t shrink_factor, uint64_t width,
                          uint64_t height, uint64_t pad_beg, uint64_t pad_end, bool align_corners) {
  const InterpDesc given = {.zoom_factor = zoom_factor,
                            .shrink_factor = shrink_factor,
                            .width = width,
                            .height = height,
                            .align_corners = align_corners,
                            .mode = mode};
  return pad_beg == 0 && pad_end == 0 && HasSize(given) ? Set(desc, given) : kInvalidArguments;
}

OpStatus interp_get_param(const InterpDesc* desc, uint32_t* mode, uint64_t* zoom_factor, uint64_t* shrink_factor,
                          uint64_t* width, uint64_t* height, uint64_t* pad_beg, uint64_t* pad_end,
                          bool* align_corners) {
  if (AnyNull(desc, width, height)) return kInvalidArguments;
  Give(mode, desc->mode);
  Give(zoom_factor, desc->zoom_factor);
  Give(shrink_factor, desc->shrink_factor);
  Give(width, desc->width);
  Give(height, desc->height);
  Give(pad_beg, 0);
  Give(pad_end, 0);
  Give(align_corners, desc->align_corners);
  return kSuccess;
}

OpStatus interp_infer_shape(const InterpDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, out_ndims, out_dims) || !HasSize(*desc) || !InRange(input->width(), input->height()))
    return kInvalidArguments;
  if (desc->mode == kInterpFixedSize) return GiveShape(Resized(input, desc->width, desc->height), out_ndims, out_dims);
  const bool zoom = desc->mode == kInterpZoom;
  const int64_t factor = zoom ? desc->zoom_factor : desc->shrink_factor;
  if (!InRange(factor)) return kInvalidArguments;
  const auto resize = [&](int64_t extent) { return (zoom ? (extent - 1) * factor : (extent - 1) / factor) + 1; };
  return GiveShape(Resized(input, resize(input->width()), resize(input->height())), out_ndims, out_dims);
}

OpStatus interp_check(const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(input, output) && Is4D(input) && SamePlanes(input, output) && input->plane_size() != 0 &&
                 InSet(input->elem_type, kFloatAndByteTypes));
}

OpStatus interp_get_workspace_size(const OpContext* context, const InterpDesc* desc, const TensorDesc* input,
                                   const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, desc, input, output)) return kInvalidArguments;
  Give(size, IsFloat32(input) ? Bytes(output->width(), kernels::InterpScratchSize<1>(1)) : 0);
  return kSuccess;
}

OpStatus interp_forward(const OpContext*, const InterpDesc* desc, const TensorDesc* input, const float* src, uint64_t,
                        void* workspace, const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  kernels::InterpBilinear<1>(src, input->plane_count(), input->height(), input->width(), output->height(),
                             output->width(), desc->align_corners ? kernels::Fit::kCorners : kernels::Fit::kEdges,
                             static_cast<float*>(workspace), dst);
  return kSuccess;
}

OpStatus nnupsample_infer_shape(const TensorDesc* input, uint64_t factor, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(input, out_dims) || !Is4D(input) || !InRange(factor)) return kInvalidArguments;
  return GiveShape(Resized(input, Bytes(input->width(), factor), Bytes(input->height(), factor)), out_ndims, out_dims);
}

OpStatus nnupsample_check(const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(input, output) && SamePlanes(input, output));
}

OpStatus nnupsample_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kInvalidArguments, context, output);
}

OpStatus nnupsample_forward(const OpContext* context, const float*, const TensorDesc* input, const float* src,
                            int64_t factor, const float*, const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  if (output->count == 0 || factor < 1) return kSuccess;
  const int64_t width = input->width(), out_width = width * factor;
  ForRanges(*context, input->plane_count() * input->height(), [&](int64_t begin, int64_t end, int) {
    for (int64_t row = begin; row < end; ++row) {
      float* const out = dst + row * factor * out_width;
      RepeatPixels(src + row * width, width, factor, out);
      for (int64_t i = 1; i < factor; ++i) std::copy_n(out, out_width, out + i * out_width);
    }
  });
  return kSuccess;
}

OpStatus backwardwarp_forward(const OpContext*, const TensorDesc* image_desc, const float* image, const float* flow,
                              float* dst) {
  if (!IsFloat32(image_desc)) return kNotSupported;
  const auto [width, height, channels, batch] = ShapeOf(image_desc);
  if (image_desc->count > 0) backwardwarp_kernel(width, height, channels, batch, image, flow, dst, 0);
  return kSuccess;
}

void backwardwarp_kernel(int64_t width, int64_t height, int64_t channels, int64_t batch, const float* image,
                         const float* flow, float* dst, float fill) {
  const int64_t plane = height * width, size = channels * plane;
  for (int64_t n = 0; n < batch; ++n)
    FollowFlow(flow + 2 * n * plane, height, width, [&](int64_t pixel, float y, float x, bool inside) {
      for (int64_t start = n * size; start < (n + 1) * size; start += plane) {
        const auto at = [&](int64_t row, int64_t column) { return image[start + row * width + column]; };
        dst[start + pixel] = inside ? kernels::AddBetween(0.0f, y, x, height, width, at) : fill;
      }
    });
}

OpStatus forwardwarp_forward(const OpContext*, const TensorDesc* image_desc, const float* image0, const float* flow0,
                             const float* image1, const float* flow1, float* dst, float* weight, void* workspace) {
  if (!IsFloat32(image_desc)) return kNotSupported;
  const auto [width, height, channels, batch] = ShapeOf(image_desc);
  if (image_desc->count > 0)
    forwardwarp_kernel(width, height, channels, batch, image0, flow0, image1, flow1, dst, weight,
                       static_cast<float*>(workspace), 0);
  return kSuccess;
}

void forwardwarp_kernel(int64_t width, int64_t height, int64_t channels, int64_t batch, const float* image0,
                        const float* flow0, const float* image1, const float* flow1, float* dst, float* weight,
                        float* workspace, float initial) {
  const int64_t plane = height * width, size = channels * plane, count = batch * size;
  float *const values1 = workspace, *const weight1 = workspace + count;
  for (float* sums : {dst, weight, values1, weight1}) vec_set(count, sums, initial);
  for (int64_t n = 0, at = 0; n < batch; ++n, at += size) {
    Splat(image0 + at, flow0 + 2 * n * plane, channels, height, width, dst + at, weight + at);
    Splat(image1 + at, flow1 + 2 * n * plane, channels, height, width, values1 + at, weight1 + at);
  }
  // Where the pixels of only one image pile up, something is hidden in it, and the other image counts alone.
  constexpr float kPiledUp = 1.8f;
  for (int64_t i = 0; i < count; ++i) {
    if (weight[i] > kPiledUp && weight1[i] < kPiledUp) dst[i] = weight[i] = 0;
    if (weight1[i] > kPiledUp && weight[i] < kPiledUp) values1[i] = weight1[i] = 0;
    dst[i] += values1[i];
    weight[i] += weight1[i];
    if (weight[i] > 0.0001) dst[i] /= weight[i];
  }
}

OpStatus bilinearsample_infer_shape(const TensorDesc* grid, const TensorDesc* image, uint64_t* out_ndims,
                                    uint64_t* out_dims) {
  return grid ? CopyShape(image, out_ndims, out_dims) : kInvalidArguments;
}

OpStatus bilinearsample_check(const TensorDesc* grid, const TensorDesc* image, const TensorDesc* output) {
  if (const OpStatus status = CheckSameFloats4D(image, output)) return status;
  return Require(grid && SameType(grid, image) && grid->width() == image->width() && grid->height() == image->height());
}

OpStatus bilinearsample_check_forward(const OpContext* context, const TensorDesc* grid, const TensorDesc* image,
                                      const TensorDesc* output) {
  return Require(!AnyNull(context, grid, image, output));
}

OpStatus bilinearsample_forward(const OpContext*, const TensorDesc*, const float* grid, const TensorDesc* image_desc,
                                const float* image, const TensorDesc*, float* dst) {
  if (!IsFloat32(image_desc)) return kNotSupported;
  const auto [width, height, channels, batch] = ShapeOf(image_desc);
  if (image_desc->count > 0) bilinearsample_kernel(image, grid, batch, channels, height, width, dst);
  return kSuccess;
}

void bilinearsample_kernel(const float* image, const float* grid, int64_t batch, int64_t channels, int64_t height,
                           int64_t width, float* dst) {
  // Row and column, in the order of the sum.
  constexpr std::pair<int, int> kCorners[] = {{0, 1}, {0, 0}, {1, 0}, {1, 1}};
  const int64_t plane = height * width, size = channels * plane;
  for (int64_t n = 0; n < batch; ++n, grid += 2 * plane, image += size, dst += size)
    for (int64_t pixel = 0; pixel < plane; ++pixel) {
      const Cells y(ToPixels(grid[pixel], height, true), height), x(ToPixels(grid[plane + pixel], width, true), width);
      Corner corners[4];
      int count = 0;
      for (const auto& [j, i] : kCorners)
        if (y.Inside(j) && x.Inside(i))
          corners[count++] = {(y.first + j) * width + x.first + i, x.weights[i] * y.weights[j]};
      for (int64_t start = 0; start < size; start += plane) {
        float sum = 0;
        for (const auto& [at, weight] : std::span(corners, count)) sum += weight * image[start + at];
        dst[start + pixel] = sum;
      }
    }
}

OpStatus gridsample3d_forward(const OpContext*, const float* volume, const float* grid, uint32_t padding_mode,
                              bool align_corners, int64_t output_channels, const TensorDesc* volume_desc,
                              const TensorDesc* grid_desc, float* dst) {
  if (!IsFloat32(volume_desc)) return kNotSupported;
  const auto [width, height, depth, batch] = ShapeOf(volume_desc);
  gridsample3d_kernel(volume, grid, padding_mode, align_corners, width, height, depth, batch, output_channels,
                      grid_desc->dims[1], grid_desc->dims[2], dst);
  return kSuccess;
}

void gridsample3d_kernel(const float* volume, const float* grid, uint32_t padding_mode, bool align_corners,
                         int64_t width, int64_t height, int64_t depth, int64_t batch, int64_t output_channels,
                         int64_t grid_width, int64_t grid_height, float* dst) {
  const int64_t points = grid_width * grid_height;
  if (output_channels < 1 || points < 1) return;
  const auto locate = [&](float place, int64_t size) {
    place = ToPixels(place, size, align_corners);
    if (padding_mode == kPaddingBorder) place = std::min(std::fmax(place, 0.0f), static_cast<float>(size - 1));
    return Cells(place, size);
  };
  for (int64_t n = 0; n < batch; ++n, volume += width * height * depth, dst += output_channels * points) {
    for (int64_t i = 0; i < points; ++i, grid += 3)
      dst[i] = SampleVolume(volume, locate(grid[0], width), locate(grid[1], height), locate(grid[2], depth));
    for (int64_t c = 1; c < output_channels; ++c) vec_copy(points, dst, dst + c * points);
  }
}

}  // namespace oplib
