/*
 * Works out output shapes, validates descriptors and moves the data for operators that rearrange
 * tensors. The shape functions turn an input descriptor and parameters into output extents, the
 * check functions compare descriptors with those rules, and the forward functions count on the
 * extents agreeing, with few tests of their own. Several forward functions reduce a tensor to
 * equal runs of adjacent elements around one axis, found with Inner and Outer, and pass them to
 * CopyRuns or BlendRuns. The others walk rows, transpose one matrix or visit subpixel pairs. No
 * state is kept between calls, so whatever a forward function needs comes in through its
 * arguments.
 */
#include "network/oplib/layout.h"

#include <functional>
#include <numeric>

#include "network/fmath/fmath.h"
#include "network/oplib/parallel.h"
#include "network/oplib/segments.h"
#include "network/oplib/vec.h"

namespace oplib {
namespace {

// How many elements lie between two neighbours along an axis, and how often the axis is walked.
int64_t Inner(const TensorDesc* tensor, uint64_t axis) {
  // The start value sets the type of the sum, so uint64_t{1} keeps the product in 64 bits, where a
  // plain 1 would cut it to int. Axis 0 gives 1. With dims 5, 4, 3, 2, axis 2 gives 5 * 4 = 20.
  return std::accumulate(tensor->dims, tensor->dims + axis, uint64_t{1}, std::multiplies());
}
// With dims 5, 4, 3, 2, axis 1 gives 3 * 2 = 6. The product runs on to kMaxDims and not to ndims,
// so it relies on unused extents being 1.
int64_t Outer(const TensorDesc* tensor, uint64_t axis) {
  return std::accumulate(tensor->dims + axis + 1, tensor->dims + kMaxDims, uint64_t{1}, std::multiplies());
}

// `outer` runs of elements; the steps lead from the start of one to that of the next.
template <class T>
void CopyRuns(int64_t outer, int64_t run, const T* src, int64_t src_step, T* dst, int64_t dst_step) {
  // Covers an empty axis, where there is nothing to move however many runs are asked for.
  if (run < 1) return;
  // The steps may be zero or negative: tile_forward repeats one run with a source step of 0, and
  // reverse_forward walks the source backwards. A run must not overlap its own target, since
  // copy_n gives no promise for that.
  for (int64_t i = 0; i < outer; ++i) std::copy_n(src + i * src_step, run, dst + i * dst_step);
}

void BlendRuns(int64_t outer, int64_t run, const float* src, int64_t src_step, float* dst, int64_t dst_step,
               float alpha, float beta) {
  // This path never reads dst, so the old contents need not be initialised when alpha is 1 and
  // beta is 0.
  if (alpha == 1 && beta == 0) return CopyRuns(outer, run, src, src_step, dst, dst_step);
  for (int64_t i = 0; i < outer; ++i) vec_axpby(run, src + i * src_step, dst + i * dst_step, alpha, beta);
}

// Extents are unsigned, so crop_forward's margins would wrap around if the crop were larger than
// the input. Equal sizes fit and leave margins of 0.
bool CropFits(const CropDesc* desc, const TensorDesc* input) {
  return desc->crop_w <= input->dims[0] && desc->crop_h <= input->dims[1];
}

// Counts up like the digits of a number: an axis that comes to its end starts again, and the next one moves on.
void StepToNextRow(uint64_t axes, const uint64_t* dims, uint64_t* place) {
  // Axis 0 is left out because the caller handles a whole row at once. With dims[1] = 2 and
  // dims[2] = 3 the places run (0,0), (1,0), (0,1), (1,1), (0,2), (1,2) and then return to (0,0).
  for (uint64_t i = 1; i < axes; ++i) {
    ++place[i];
    if (place[i] < dims[i]) return;
    place[i] = 0;
  }
}

// Each remaining axis moves one place inwards and the width goes to the end: 5, 4, 3, 2 becomes 4,
// 3, 2, 5.
Shape Exchanged(const TensorDesc* input) {
  return {input->height(), input->channels(), input->batch(), input->width()};
}

// The axis indexes the shape directly, so callers have to make sure that it is at most 3 before
// they come here.
Shape Tiled(const TileDesc* desc, const TensorDesc* input) {
  Shape shape = ShapeOf(input);
  shape[desc->axis] = Bytes(shape[desc->axis], desc->tiles);
  return shape;
}

Shape Padded(const ReflectionPadDesc* desc, const TensorDesc* input) {
  // The padding goes on both sides, so a width of 5 with pad_w 2 gives 9. Widening to int64_t
  // comes before the doubling, which could overflow in 32 bits.
  return Resized(input, input->dims[0] + 2 * int64_t{desc->pad_w}, input->dims[1] + 2 * int64_t{desc->pad_h});
}

// Calls move(fine, coarse) with the two places of every value: in `planes` planes of height * factor rows of
// width * factor, and in factor * factor times as many planes of height rows of width.
template <class Move>
void ForSubpixels(int64_t planes, int64_t height, int64_t width, int64_t factor, Move move) {
  // The loops follow the storage order of the coarse planes, so this index only has to count up.
  // Changing the order of the loops would break the pairing.
  int64_t coarse = 0;
  for (int64_t plane = 0; plane < planes; ++plane)
    for (int64_t dy = 0; dy < factor; ++dy)
      for (int64_t dx = 0; dx < factor; ++dx)
        for (int64_t y = 0; y < height; ++y) {
          // The coarse plane number is plane * factor * factor + dy * factor + dx, and dy and dx
          // give the spot inside each square. With factor 2, height 2, width 3, plane 0, dy 1, dx
          // 0, y 1 and x 2, the coarse place is 2 * 6 + 3 + 2 = 17 and the fine one is row 3,
          // column 4 of rows of 6, which is 22.
          const int64_t fine = ((plane * height + y) * factor + dy) * width * factor + dx;
          for (int64_t x = 0; x < width; ++x, ++coarse) move(fine + x * factor, coarse);
        }
}

}  // namespace

OpStatus concat_infer_shape(uint64_t axis, uint64_t input_count, const TensorDesc* const* inputs, uint64_t* out_ndims,
                            uint64_t* out_dims) {
  if (AnyNull(out_ndims, out_dims) || axis > 3 || input_count == 0 || !AllNumbers4D(inputs, input_count))
    return kInvalidArguments;
  // The first input is the running total, and the others are added along the axis. Inputs with 3
  // and 7 channels but otherwise equal extents give 10 channels.
  Shape shape = ShapeOf(inputs[0]);
  for (const TensorDesc* input : std::span(inputs + 1, input_count - 1)) {
    Shape own = ShapeOf(input);
    // Has to come before the addition, so that an extent out of range never enters the sum.
    if (!InRange(own[axis], shape[axis])) return kInvalidArguments;
    shape[axis] += own[axis];
    own[axis] = shape[axis];  // only the other extents have to agree
    if (own != shape) return kMismatchedDimensions;
  }
  return GiveShape(shape, out_ndims, out_dims);
}

OpStatus concat_check(uint64_t axis, uint64_t input_count, const TensorDesc* const* inputs, const TensorDesc* output) {
  if (!output || axis > 3) return kInvalidArguments;
  if (!Is4D(output)) return kMismatchedDimensions;
  // Without inputs the array is not looked at, so it may then be null.
  return Require(input_count == 0 || AllNumbers4D(inputs, input_count));
}

OpStatus concat_check_args(const OpContext* context, uint64_t, const TensorDesc* const* inputs,
                           const TensorDesc* output) {
  return Require(!AnyNull(context, inputs, output));
}

OpStatus concat_forward(const OpContext* context, uint64_t axis, const float* alpha, uint64_t input_count,
                        const TensorDesc* const* inputs, const float* const* src, const float* beta,
                        const TensorDesc* output, float* dst) {
  if (input_count > 0 && !IsFloat32(inputs[0])) return kNotSupported;
  if (output->count == 0) return kSuccess;
  // An output is a row of slices of `step` elements, and each slice holds one run from every input
  // in turn. Joining heights 1 and 3 at width 2 gives inner 2, step 8 and runs of 2 and 6.
  const int64_t inner = Inner(output, axis), step = inner * output->dims[axis];
  // The ranges divide the outer slices, so no two of them write the same part of dst.
  ForRanges(*context, Outer(output, axis), [&](int64_t begin, int64_t end, int) {
    float* to = dst + begin * step;
    for (uint64_t i = 0; i < input_count; ++i) {
      const int64_t run = inner * inputs[i]->dims[axis];
      // Input i has its slices packed one after another, so its slice `begin` starts at begin *
      // run, while the output needs the full step between slices.
      BlendRuns(end - begin, run, src[i] + begin * run, run, to, step, *alpha, *beta);
      // The next input starts where this one ended within the slice. The extents along the axis
      // therefore have to add up to that of the output.
      to += run;
    }
  });
  return kSuccess;
}

OpStatus reshape_infer_shape(int32_t axis, int32_t num_axes, int32_t shape_count, const int32_t* shape,
                             const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  if (!input || input->ndims > 4 || shape_count < 0 || (shape_count > 0 && !shape)) return kInvalidArguments;
  // A negative axis counts from the back, so -1 of 4 axes is 3. The 64-bit types keep the sums of
  // the 32-bit arguments from overflowing.
  const int64_t axes = input->ndims, start = axis < 0 ? axis + axes : axis;
  // `entries` counts the axes kept on both sides plus the new ones. Replacing 2 of 4 axes by 1
  // leaves 3.
  const int64_t end = num_axes == -1 ? axes : start + num_axes, entries = start + shape_count + axes - end;
  // These bounds keep the copies below inside `before` and `after`. An end before the start
  // catches negative values of num_axes other than -1.
  if (start < 0 || end < start || end > axes || entries > kMaxDims) return kInvalidArguments;

  // From here on the outermost axis comes first.
  uint64_t before[kMaxDims], after[kMaxDims] = {1, 1, 1, 1, 1, 1};
  // For 2, 3, 4, 5 with axis 1, num_axes 2 and shape {12}, `after` becomes 2, 12, 5, and the ones
  // behind it fill up the fourth axis. Only the first `axes` entries of `before` are set, which is
  // why a 0 in the shape is refused beyond them.
  std::reverse_copy(input->dims, input->dims + axes, before);
  std::copy(before, before + start, after);
  std::copy(before + end, before + axes, after + start + shape_count);
  uint64_t* open = nullptr;
  for (int64_t i = start; i < start + shape_count; ++i) {
    const int32_t given = shape[i - start];
    if (given > 0)
      after[i] = given;
    else if (given == 0 && i < axes)
      after[i] = before[i];
    else if (given == -1 && !open)
      open = &after[i];
    else
      return kInvalidArguments;
  }
  // The open place still holds 1 here, so the product covers just the known extents. With shape
  // {-1} in the example above it is 2 * 5 = 10, and 120 / 10 gives 12.
  const uint64_t known = Bytes(after[0], after[1], after[2], after[3], after[4], after[5]);
  // An extent of 0 makes the product 0, and the open extent then becomes 0 instead of a division
  // by zero.
  Give(open, known ? input->count / known : 0);

  // Back to the innermost axis first. The ones stand for axes the input does not have, so the
  // product of all four is still the element count.
  Shape result = {1, 1, 1, 1};
  std::reverse_copy(after, after + axes, result.begin());
  if (Bytes(result[0], result[1], result[2], result[3]) > input->count) return kInvalidArguments;
  return GiveShape(result, out_ndims, out_dims, axes);
}

OpStatus slice_infer_shape(uint64_t axis, uint64_t output_count, uint64_t point_count, const uint64_t* points,
                           const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(input, out_dims) || input->ndims > 4 || axis >= input->ndims || output_count == 0)
    return kInvalidArguments;
  // Turns an axis counted from the outermost into an index of dims: with 4 dimensions, axis 1
  // becomes 2. The test above makes sure that this cannot wrap.
  const uint64_t cut = input->ndims - 1 - axis, extent = input->dims[cut];
  if (point_count == 0 && extent % output_count != 0) return kMismatchedDimensions;
  // The points are the inner borders, so there is one fewer than outputs. Being sorted with the
  // last one inside the extent bounds all of them, and no part can come out negative. Two equal
  // points make an empty part.
  if (point_count > 0 && (!points || point_count != output_count - 1 || points[point_count - 1] > extent ||
                          !std::is_sorted(points, points + point_count)))
    return kInvalidArguments;

  Shape shape = ShapeOf(input);
  uint64_t begin = 0;
  for (uint64_t i = 0; i < output_count; ++i) {
    uint64_t end = extent;
    // The last part always ends at the extent. An extent of 10 with points 3 and 7 gives 3, 4 and
    // 3; without points, two outputs get 5 each.
    if (i + 1 < output_count) end = point_count > 0 ? points[i] : begin + extent / output_count;
    shape[cut] = end - begin;
    // A failure here leaves the extents of the earlier outputs already written.
    if (const OpStatus status = GiveShape(shape, out_ndims, out_dims + 4 * i, input->ndims)) return status;
    begin = end;
  }
  return kSuccess;
}

OpStatus slice_forward(const OpContext*, uint64_t axis, uint64_t output_count, const TensorDesc* input, const void* src,
                       const TensorDesc* const* outputs, void* const* dst) {
  if (input->count == 0) return kSuccess;
  const uint64_t cut = input->ndims - 1 - axis;
  // Counted in bytes from here on, which is what makes the copy independent of the element type.
  const int64_t inner = Inner(input, cut) * ElementSize(input->elem_type);
  const char* from = static_cast<const char*>(src);
  for (uint64_t i = 0; i < output_count; ++i) {
    const int64_t run = inner * outputs[i]->dims[cut];
    // Each output collects its part from every outer slice of the input and stores the pieces
    // without gaps. For 4-byte elements, width 5 and heights 3, 4 and 3 out of 10, the runs are
    // 60, 80 and 60 bytes, the source step is 200, and the parts start at 0, 60 and 140.
    CopyRuns(Outer(input, cut), run, from, inner * input->dims[cut], static_cast<char*>(dst[i]), run);
    from += run;
  }
  return kSuccess;
}

OpStatus crop_set_param(CropDesc* desc, uint32_t type, uint64_t crop_w, uint64_t crop_h) {
  // An unsupported type leaves the descriptor as it was.
  if (desc && type == kCropUnsupported) return kNotSupported;
  // Designated initialisers have to follow the order of the members, so crop_h comes before crop_w
  // here, unlike in the parameters.
  return Set(desc, {.crop_h = crop_h, .crop_w = crop_w, .type = type});
}

OpStatus crop_get_param(const CropDesc* desc, uint32_t* type, uint64_t* crop_w, uint64_t* crop_h) {
  if (AnyNull(desc, type, crop_w, crop_h)) return kInvalidArguments;
  *type = desc->type;
  *crop_w = desc->crop_w;
  *crop_h = desc->crop_h;
  return kSuccess;
}

OpStatus crop_infer_shape(const CropDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, out_ndims, out_dims)) return kInvalidArguments;
  if (desc->type == kCropUnsupported) return kNotSupported;
  // Only width and height are cropped; the other extents pass through to the output.
  if (!CropFits(desc, input)) return kInvalidArguments;
  return GiveShape(Resized(input, desc->crop_w, desc->crop_h), out_ndims, out_dims, input->ndims);
}

OpStatus crop_check(const CropDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  if (AnyNull(desc, input, output)) return kSuccess;
  if (desc->type != kCropCentre) return kInvalidArguments;
  if (input->ndims < 2) return kMismatchedDimensions;
  return Require(InSet(input->elem_type, kFloatTypes) && CropFits(desc, input));
}

// There is no size to hand out, so the status is the whole answer.
OpStatus crop_get_workspace_size(const OpContext* context, const CropDesc* desc, const TensorDesc* input,
                                 const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, desc, output);
}

OpStatus crop_forward(const OpContext* context, const CropDesc* desc, const float* alpha, const TensorDesc* input,
                      const float* src, const float* beta, const TensorDesc* output, float* dst) {
  if (AnyNull(context, desc, input, src, output, dst)) return kInvalidArguments;
  if (desc->type != kCropCentre || !IsFloat32(input)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  // An odd margin is rounded down, so the spare row or column is lost at the bottom or right:
  // cropping 7 columns to 4 skips 1 on the left and 2 on the right. The subtraction is unsigned
  // and depends on the crop fitting, as crop_check makes sure.
  const int64_t top = (input->dims[1] - desc->crop_h) / 2, left = (input->dims[0] - desc->crop_w) / 2;
  for (int64_t plane = 0; plane < output->plane_count(); ++plane)
    BlendRuns(output->height(), output->width(), src + plane * input->plane_size() + top * input->width() + left,
              input->width(), dst + plane * output->plane_size(), output->width(), *alpha, *beta);
  return kSuccess;
}

OpStatus permute_infer_shape(uint64_t axes, const uint64_t* order, const TensorDesc* input, uint64_t* out_ndims,
                             uint64_t* out_dims) {
  if (AnyNull(order, input, out_ndims, out_dims) || input->ndims != axes) return kInvalidArguments;
  // Tested before the loop below, which uses the entries as indices.
  if (std::any_of(order, order + axes, [&](uint64_t axis) { return axis >= axes; })) return kInvalidArguments;
  *out_ndims = axes;
  // Order 2, 0, 1 turns 5, 4, 3 into 3, 5, 4.
  for (uint64_t i = 0; i < axes; ++i) out_dims[i] = input->dims[order[i]];
  return kSuccess;
}

OpStatus permute_check(uint64_t axes, const uint64_t* order, const TensorDesc* input, const TensorDesc* output) {
  if (AnyNull(order, input, output) || !InSet(input->elem_type, kFloatTypes) || !SameType(input, output) ||
      input->ndims != axes || output->ndims != axes)
    return kInvalidArguments;
  // The range test comes first because the next one indexes with the entry. Looking for it among
  // the earlier entries rules out repeats, so an order that passes uses each axis exactly once.
  for (uint64_t i = 0; i < axes; ++i)
    if (order[i] >= axes || output->dims[i] != input->dims[order[i]] || std::count(order, order + i, order[i]) > 0)
      return kInvalidArguments;
  return kSuccess;
}

OpStatus permute_get_workspace_size(const OpContext* context, uint64_t, const uint64_t* order, const TensorDesc* input,
                                    const TensorDesc* output, uint64_t* size) {
  if (const OpStatus status = RequireFloat32(input, kNotSupported, context, order, output)) return status;
  // Reached only when the checks pass; on a failure the size is not written.
  Give(size, input->ndims * 16);
  return kSuccess;
}

OpStatus permute_forward(const OpContext*, uint64_t axes, const uint64_t* order, const float* alpha,
                         const TensorDesc* input, const float* src, const float* beta, const TensorDesc* output,
                         float* dst, void*) {
  if (!IsFloat32(input)) return kNotSupported;
  const float result_share = *alpha, old_share = *beta;
  // Neighbours in an output row lie this far apart in the input, measured in elements. For dims 5,
  // 4, 3 packed with strides 1, 5, 20 and order 2, 0, 1, it is 20.
  const uint64_t width = output->dims[0], step = input->strides[order[0]];
  uint64_t place[kMaxDims] = {};  // of the row, in the output
  // `end` is fixed before dst starts to move. The count is a multiple of the width, so the pointer
  // meets it exactly, and an empty output skips the loop.
  for (float* const end = dst + output->count; dst != end; dst += width) {
    const float* from = src;
    // Finds the start of the row from its place in the output. In the example above this adds
    // place[1] * 1 + place[2] * 5.
    for (uint64_t i = 1; i < axes; ++i) from += place[i] * input->strides[order[i]];
    // With beta 0 the old value is not read at all. Multiplying it by 0 would still let a NaN or
    // an infinity through.
    for (uint64_t x = 0; x < width; ++x)
      dst[x] = result_share * from[x * step] + (old_share == 0 ? 0 : old_share * dst[x]);
    StepToNextRow(axes, output->dims, place);
  }
  return kSuccess;
}

OpStatus exchange_infer_shape(const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(input, out_ndims, out_dims)) return kInvalidArguments;
  return GiveShape(Exchanged(input), out_ndims, out_dims, input->ndims);
}

OpStatus exchange_check(const TensorDesc* input, const TensorDesc* output) {
  // The order matters: the null test has to stand before everything that reads the descriptors.
  return Require(!AnyNull(input, output) && InSet(input->elem_type, kFloatTypes) && SameType(input, output) &&
                 ShapeOf(output) == Exchanged(input));
}

OpStatus exchange_check_forward(const OpContext* context, const TensorDesc* input, const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, output);
}

OpStatus exchange_forward(const OpContext*, const TensorDesc* input, const float* src, const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  // Height, channels and batch keep their order among themselves, so they can be taken as one axis
  // and a single matrix transpose is enough. With 5, 4, 3, 2 there are 24 rows of 5, which become
  // 5 rows of 24.
  const int64_t rows = Outer(input, 0), width = input->width();
  if (input->count > 0) QMT::fmath::armMatrixTranspose(1, rows, width, width, src, rows, dst);
  return kSuccess;
}

OpStatus tile_set_param(TileDesc* desc, uint64_t axis, uint64_t tiles) { return Set(desc, {axis, tiles}); }

OpStatus tile_infer_shape(const TileDesc* desc, const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  // The axis limit protects the indexing in Tiled, which runs only after this test.
  if (AnyNull(desc, input) || desc->axis > 3 || !InRange(desc->tiles)) return kInvalidArguments;
  return GiveShape(Tiled(desc, input), out_ndims, out_dims, input->ndims);
}

OpStatus tile_check(const TileDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  // The axis is tested before the last comparison because Tiled uses it as an index.
  return Require(!AnyNull(desc, input, output) && InSet(input->elem_type, kFloatAndByteTypes) &&
                 SameType(input, output) && Is4D(input, output) && desc->axis <= 3 && desc->tiles > 0 &&
                 ShapeOf(output) == Tiled(desc, input));
}

OpStatus tile_check_forward(const OpContext* context, const TileDesc* desc, const TensorDesc* input,
                            const TensorDesc* output) {
  return Require(!AnyNull(context, desc, input, output));
}

OpStatus tile_forward(const OpContext*, const TileDesc* desc, const TensorDesc* input, const float* src,
                      const TensorDesc*, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  // A run takes in the tiled axis itself, hence the + 1.
  const int64_t run = Inner(input, desc->axis + 1), tiles = desc->tiles;
  // Each run is written `tiles` times in a row. With width 2, axis 0 and 3 tiles, the first row
  // goes to 0, 2 and 4, and the second starts at 6. An input with elements has a run of at least
  // 1, so the loop always moves on.
  for (uint64_t done = 0; done < input->count; done += run)
    CopyRuns(tiles, run, src + done, 0, dst + done * tiles, run);
  return kSuccess;
}

OpStatus subpixel_set_param(SubpixelDesc* desc, uint32_t direction, uint64_t factor) {
  // A factor of 0 is refused here because the shapes are later divided by it.
  return factor > 0 ? Set(desc, {.factor = factor, .direction = direction}) : kInvalidArguments;
}

OpStatus subpixel_get_param(const SubpixelDesc* desc, uint32_t* direction, uint64_t* factor) {
  if (AnyNull(desc, direction, factor)) return kInvalidArguments;
  *direction = desc->direction;
  *factor = desc->factor;
  return kSuccess;
}

OpStatus subpixel_infer_shape(const SubpixelDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                              uint64_t* out_dims) {
  if (AnyNull(desc, input, out_ndims, out_dims) || desc->direction > kSubpixelDown || desc->factor == 0 ||
      !InRange(desc->factor))
    return kInvalidArguments;
  const int64_t factor = desc->factor;
  const bool up = desc->direction == kSubpixelUp;
  Shape shape = ShapeOf(input);
  // Going up, width and height grow and the channels shrink by the square; going down, the
  // reverse. With factor 2, a shape of 3, 2, 12 becomes 6, 4, 3. The divisions drop a remainder,
  // and subpixel_check is what turns uneven extents away.
  for (int i : {0, 1}) shape[i] = up ? Bytes(shape[i], factor) : shape[i] / factor;
  shape[2] = up ? shape[2] / (factor * factor) : Bytes(shape[2], factor, factor);
  return GiveShape(shape, out_ndims, out_dims);
}

OpStatus subpixel_check(const SubpixelDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  if (AnyNull(desc, input, output) || desc->direction > kSubpixelDown || !Is4D(input, output) ||
      input->plane_size() == 0 || !InSet(input->elem_type, kFloatAndByteTypes) || !SameType(input, output))
    return kInvalidArguments;
  const bool up = desc->direction == kSubpixelUp;
  // Naming the two sides by resolution lets one set of equations serve both directions.
  const uint64_t *fine = (up ? output : input)->dims, *coarse = (up ? input : output)->dims, factor = desc->factor;
  // Multiplying up from the smaller extent demands an exact fit: 13 channels with factor 2 would
  // give 3, and 3 * 4 = 12 does not match.
  return Require(fine[0] == Bytes(coarse[0], factor) && fine[1] == Bytes(coarse[1], factor) &&
                 coarse[2] == Bytes(fine[2], factor, factor) && fine[3] == coarse[3]);
}

OpStatus subpixel_check_forward(const OpContext* context, const SubpixelDesc* desc, const TensorDesc* input,
                                const TensorDesc* output) {
  if (const OpStatus status = RequireFloat32(input, kNotSupported)) return status;
  return Require(!AnyNull(context, desc, output));
}

OpStatus subpixel_forward(const OpContext*, const SubpixelDesc* desc, const TensorDesc* input, const float* src,
                          const TensorDesc* output, float* dst) {
  if (!IsFloat32(input) || desc->direction > kSubpixelDown) return kNotSupported;
  if (output->count == 0) return kSuccess;
  const auto kernel = desc->direction == kSubpixelUp ? subpixel_up_kernel : subpixel_down_kernel;
  kernel(output->batch(), output->channels(), output->height(), output->width(), desc->factor, src, dst);
  return kSuccess;
}

void subpixel_up_kernel(int64_t batch, int64_t channels, int64_t height, int64_t width, int64_t factor,
                        const float* src, float* dst) {
  // The output is the fine side here, so its height and width are divided to get the coarse ones.
  // The batch can be folded into the planes because both sides store whole images one after
  // another.
  ForSubpixels(batch * channels, height / factor, width / factor, factor,
               [=](int64_t fine, int64_t coarse) { dst[fine] = src[coarse]; });
}

void subpixel_down_kernel(int64_t batch, int64_t channels, int64_t height, int64_t width, int64_t factor,
                          const float* src, float* dst) {
  // The output is the coarse side here, so height and width are used as they are and the channels
  // are divided by the square of the factor: 12 channels with factor 2 make 3 fine planes per
  // image.
  ForSubpixels(batch * (channels / factor / factor), height, width, factor,
               [=](int64_t fine, int64_t coarse) { dst[coarse] = src[fine]; });
}

OpStatus reverse_check(const TensorDesc* indicator, const TensorDesc* input, const TensorDesc* output) {
  if (AnyNull(indicator, input, output)) return kSuccess;
  if (!Is4D(indicator, input, output)) return kMismatchedDimensions;
  // The indicator needs one entry for each step and stream, so its batch and channels match the
  // input's. It may be empty only if the input is empty too.
  return Require(InSet(indicator->elem_type, kWideFloatTypes) && InSet(input->elem_type, kWideFloatTypes) &&
                 SameDims(input, output) && indicator->channels() == input->channels() &&
                 indicator->batch() == input->batch() && (indicator->count > 0 || input->count == 0));
}

OpStatus reverse_check_forward(const OpContext* context, const TensorDesc* indicator, const TensorDesc* input,
                               const TensorDesc* output) {
  return RequireFloat32(input, kNotSupported, context, indicator, output);
}

OpStatus reverse_forward(const OpContext* context, const float* alpha, const TensorDesc* indicator_desc,
                         const float* indicator, const TensorDesc* input, const float* src, const float* beta,
                         const TensorDesc* output, float* dst) {
  if (const OpStatus status =
          RequireFloat32(input, kNotSupported, context, indicator_desc, indicator, src, output, dst))
    return status;
  if (output->count == 0) return kSuccess;
  // A frame is one plane of one stream, and `step` leads from a frame to the same stream's frame
  // one step later.
  const int64_t streams = indicator_desc->channels(), frame = input->plane_size(), step = streams * frame;
  const auto reverse = [&](int64_t stream, int64_t first, int64_t length) {
    const int64_t at = first * step + stream * frame;
    // The source starts at the last frame of the segment and walks back while the target walks
    // forward: for first 2 and length 3, steps 2, 3, 4 receive 4, 3, 2. Source and target must be
    // different buffers, or the second half would read frames that are already overwritten.
    BlendRuns(length, frame, src + at + (length - 1) * step, -step, dst + at, step, *alpha, *beta);
  };
  return Require(ForEachSegment(indicator, indicator_desc->batch(), streams, reverse), kUnknownError);
}

OpStatus reflectionpad_set_param(ReflectionPadDesc* desc, uint32_t pad_w, uint32_t pad_h) {
  // The casts are needed because braces do not accept a narrowing from uint32_t to int32_t.
  return Set(desc, {static_cast<int32_t>(pad_w), static_cast<int32_t>(pad_h)});
}

OpStatus reflectionpad_get_param(const ReflectionPadDesc* desc, uint64_t* pad_w, uint64_t* pad_h) {
  if (!desc) return kInvalidArguments;
  Give(pad_w, desc->pad_w);
  Give(pad_h, desc->pad_h);
  return kSuccess;
}

OpStatus reflectionpad_infer_shape(const ReflectionPadDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                   uint64_t* out_dims) {
  if (AnyNull(desc, input, out_ndims, out_dims) || !InRange(desc->pad_w, desc->pad_h)) return kInvalidArguments;
  return GiveShape(Padded(desc, input), out_ndims, out_dims);
}

OpStatus reflectionpad_check(const ReflectionPadDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  // SamePlanes stands before the comparison of the shapes, and the null test before both, since
  // Padded reads desc and input.
  return Require(!AnyNull(desc, input, output) && SamePlanes(input, output) && InSet(input->elem_type, kFloatTypes) &&
                 ShapeOf(output) == Padded(desc, input));
}

}  // namespace oplib
