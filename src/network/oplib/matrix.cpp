/*
 * Multiplies float matrices for fully connected layers, MatMul, BGemm and deconvolution, and runs
 * a convolution whose filter differs from pixel to pixel. Callers ask for a workspace size first,
 * and the forward call then lays out its scratch memory by the same arithmetic, so the two have to
 * change together. Fully connected weights also have to be packed before the forward call. BGemm
 * hands its two inputs to MatMul, while deconvolution multiplies first and then adds up the
 * resulting patches.
 */
#include "network/oplib/matrix.h"

#include "base/numeric.h"
#include "network/fmath/fmath.h"
#include "network/kernels/asm/armv8_kernels.h"
#include "network/kernels/core_type.h"
#include "network/kernels/panels.h"
#include "network/kernels/window.h"
#include "network/oplib/parallel.h"
#include "network/oplib/planes.h"
#include "network/oplib/vec.h"

namespace oplib {
namespace {

namespace fmath = QMT::fmath;

// Rounds up to a multiple of four: 5 gives 8, 8 stays 8 and 0 stays 0. Packing, the size functions
// and MultiplyRow share it, so that their layouts agree.
int64_t InFours(uint64_t count) { return base::RoundUp<uint64_t>(Bytes(count), 4); }

// One row. The workspace holds the inputs, if they have to be filled up to fours, and then the sums.
void MultiplyRow(const OpContext& context, int64_t outputs, int64_t inputs, const float* packed, const float* x,
                 float* y, float* workspace) {
  constexpr int64_t kBand = 64;  // the outputs of a whole band of the packed weights
  const auto kernel = kernels::DetectCoreType() ? fc_kernel_in_order : fc_kernel_armv8;
  const int64_t depth = InFours(inputs);
  float* sums = workspace;
  // The kernel takes the inputs in fours. Six inputs are therefore copied and filled with zeros up
  // to 8, which keeps it from reading behind x, and the sums start at workspace + 8.
  if (depth != inputs) {
    std::copy_n(x, inputs, workspace);
    std::fill(workspace + inputs, workspace + depth, 0.0f);
    x = workspace;
    sums = workspace + depth;
  }
  // Threads get whole bands. An output takes depth floats of the packed weights, so the band that
  // starts at output `first` is found at first * depth. With 100 outputs there are 2 bands, and
  // the second has first = 64 and count = 36.
  ForRanges(context, (outputs + kBand - 1) / kBand, [&](int64_t begin, int64_t end, int) {
    const int64_t first = begin * kBand, count = std::min(end * kBand, outputs) - first;
    // Clearing also covers a row without inputs: the kernel is skipped then, and y receives zeros.
    vec_set(InFours(count), sums + first, 0);
    if (depth > 0) kernel(InFours(count), depth, x, packed + first * depth, sums + first);
    // The sums are made in fours too. For 10 outputs there are 12 of them, and copying just 10
    // keeps the surplus from landing behind the row in y.
    vec_copy(count, sums + first, y + first);
  });
}

// By mode, from kMatMulNN on.
constexpr struct ProductForm {
  bool a_transposed, b_transposed;
  decltype(&fmath::armGemmNN<float>) multiply;
  decltype(&fmath::armGemmNNGetSize<float>) workspace_size;
} kProductForms[] = {
    {.a_transposed = false,
     .b_transposed = false,
     .multiply = fmath::armGemmNN<float>,
     .workspace_size = fmath::armGemmNNGetSize<float>},
    {.a_transposed = false,
     .b_transposed = true,
     .multiply = fmath::armGemmNT<float>,
     .workspace_size = fmath::armGemmNTGetSize<float>},
    {.a_transposed = true,
     .b_transposed = false,
     .multiply = fmath::armGemmTN<float>,
     .workspace_size = fmath::armGemmTNGetSize<float>},
    {.a_transposed = true,
     .b_transposed = true,
     .multiply = fmath::armGemmTT<float>,
     .workspace_size = fmath::armGemmTTGetSize<float>},
};

// Has to hold before a Product is built, because its constructor uses the mode as a table index
// without looking at it.
bool IsMatMulMode(uint32_t mode) { return mode >= kMatMulNN && mode <= kMatMulTT; }

// rows x depth times b_depth x columns.
struct Product {
  // The descriptors tell how the matrices are stored, and the swaps turn that into the sizes after
  // transposing. For kMatMulTN, an `a` of 3 rows and 5 columns gives rows = 5 and depth = 3. The
  // stored column counts, dims[1], remain the strides that the multiply functions get.
  Product(uint32_t mode, const TensorDesc* a, const TensorDesc* b)
      : form(kProductForms[mode - kMatMulNN]),
        rows(a->dims[2]),
        depth(a->dims[1]),
        b_depth(b->dims[2]),
        columns(b->dims[1]) {
    if (form.a_transposed) std::swap(rows, depth);
    if (form.b_transposed) std::swap(b_depth, columns);
  }

  // Refers to an entry of the constant table, so it outlives the Product.
  const ProductForm& form;
  int64_t rows, depth, b_depth, columns;
};

// The deconvolution below reads neither groups nor dilations, so both of its entry points turn
// down other values with this test.
bool IsPlain(const ConvolutionDesc* desc) {
  return desc->groups == 1 && desc->dilation[0] == 1 && desc->dilation[1] == 1;
}

// The patches of an image are a product: the transposed weights, rows x depth, times the input, depth x pixels.
struct Patches {
  // The scratch is sized for the longest range that ForRanges can give one worker. 10 rows on 4
  // threads are split into 3, 3, 2 and 2, and 10 / 4 + 1 = 3 covers that. The size and the forward
  // function both build this struct, which keeps their layouts equal.
  Patches(const OpContext& context, const TensorDesc& input, const TensorDesc& filter, const TensorDesc& output)
      : rows(Bytes(output.channels(), filter.height(), filter.width())),
        depth(input.channels()),
        pixels(Bytes(input.height(), input.width())),
        scratch_bytes(fmath::armGemmTNGetSize<float>(1,
                                                     context.thread_count > 1 ? rows / context.thread_count + 1 : rows,
                                                     pixels, depth, rows, pixels, pixels)) {}

  // These have to stay declared before scratch_bytes: members are initialized in the order of
  // declaration, and its value is computed from them.
  int64_t rows, depth, pixels;
  uint64_t scratch_bytes;  // of each worker
};

// row[i * stride] += values[i]
void AddSpread(int64_t count, const float* values, int64_t stride, float* row) {
  if (stride == 1) return vec_add(count, row, values, row);
  int64_t i = 0;
  // A step loads eight floats, adds to the four at even places and writes all eight back. With 9
  // values, two steps touch row[0] to row[15] and the loop below adds the last one at row[16].
  // With 8 values there is one step, and four values are left for that loop.
  if (stride == 2)
    for (; i + 4 < count; i += 4) {  // not up to the last value: the float behind its place may be another thread's
      float32x4x2_t pairs = vld2q_f32(row + 2 * i);
      pairs.val[0] += vld1q_f32(values + i);
      vst2q_f32(row + 2 * i, pairs);
    }
  for (; i < count; ++i) row[i * stride] += values[i];
}

// The padded plane has to hold what the filter reads.
bool FilterFits(const LocalConvolutionDesc* desc) {
  // The last tap reads kernel_size - 1 rows and columns further on than the first, and the padding
  // adds 2 * pad of them. A 3x3 filter thus needs a pad of at least 1, and a 5x5 filter 2.
  return InRange(desc->kernel_size, desc->pad) && desc->kernel_size <= 2 * desc->pad + 1;
}

}  // namespace

// The null test comes first, as the comparisons after it read the descriptors. dims[0] is the
// length of a row and dims[1] the number of rows, except in the weights, where dims[1] is the
// number of outputs.
OpStatus fc_check_forward(const TensorDesc* input, const TensorDesc* weight, const TensorDesc* output) {
  return Require(!AnyNull(input, weight, output) && SameType(input, weight, output) && input->ndims == 2 &&
                 weight->ndims == 2 && output->ndims == 2 && input->dims[1] == output->dims[1] &&
                 input->dims[0] == weight->dims[0] && weight->dims[1] == output->dims[0]);
}

OpStatus fc_get_packed_weight_size(const OpContext*, const TensorDesc* weight, uint64_t* size) {
  if (const OpStatus status = RequireFloat32(weight, kInvalidArguments, size)) return status;
  *size = fc_packed_weight_bytes(weight->dims[1], weight->dims[0]);
  return kSuccess;
}

OpStatus fc_prepack_weights(const OpContext*, const TensorDesc* weight, const float* weights, float* packed) {
  if (const OpStatus status = RequireFloat32(weight, kInvalidArguments, weights, packed)) return status;
  fc_pack_weights(weight->dims[1], weight->dims[0], weights, packed);
  return kSuccess;
}

// The size is written before an input of another type is refused, so such a caller finds 0 in it.
OpStatus fc_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* weight,
                               const TensorDesc* output, uint64_t* size) {
  if (AnyNull(context, input, weight, output, size)) return kInvalidArguments;
  *size = IsFloat32(input) ? fc_workspace_bytes(*context, weight->dims[1], input->dims[0]) : 0;
  return Require(IsFloat32(input));
}

OpStatus fc_forward(const OpContext* context, const float* alpha, const TensorDesc* input, const float* src,
                    const TensorDesc* weight, const float*, const float* packed, const float* bias, const float*,
                    const TensorDesc* output, float* dst, void* workspace) {
  if (!IsFloat32(input)) return kNotImplemented;
  if (output->count == 0) return kSuccess;
  const uint64_t rows = input->dims[1], outputs = weight->dims[1];
  // The rows go one after another, and the threads share the work inside a row. That is why a
  // workspace for a single row is enough for any number of them.
  for (uint64_t row = 0; row < rows; ++row)
    MultiplyRow(*context, outputs, input->dims[0], packed, src + row * input->strides[1],
                dst + row * output->strides[1], static_cast<float*>(workspace));
  // Adds alpha times the bias to every row. alpha is read here and nowhere else, so it matters
  // only when there is a bias.
  if (bias) fmath::armMatrixAddRowVector(1, rows, outputs, output->strides[1], bias, dst, *alpha, 1);
  return kSuccess;
}

// Both sides are rounded up to fours: 10 outputs of 6 inputs take 12 * 8 floats, or 384 bytes.
uint64_t fc_packed_weight_bytes(uint64_t outputs, uint64_t inputs) {
  return Bytes(InFours(outputs), InFours(inputs), sizeof(float));
}

// Mirrors the layout in MultiplyRow, where the filled inputs need room only if their number is no
// multiple of four. 10 outputs of 6 inputs take 12 + 8 floats, or 80 bytes, before the reserve for
// threads.
uint64_t fc_workspace_bytes(const OpContext& context, uint64_t outputs, uint64_t inputs) {
  return Bytes(InFours(outputs) + (inputs % 4 ? InFours(inputs) : 0), sizeof(float)) + ThreadReserve(context, 56);
}

void fc_pack_weights(int64_t outputs, int64_t inputs, const float* weights, float* packed) {
  // The packed rows are longer than the given ones when the inputs are no multiple of four. Places
  // from `inputs` on have to read as zero, since the same index in `weights` would already belong
  // to the next output.
  const auto weight = [=](int64_t output, int64_t input) {
    return input < inputs ? weights[output * inputs + input] : 0;
  };
  kernels::PackFullyConnected(outputs, InFours(inputs), weight, packed);
}

OpStatus matmul_infer_shape(uint32_t mode, const TensorDesc* a, const TensorDesc* b, uint64_t* out_ndims,
                            uint64_t* out_dims) {
  if (AnyNull(a, b, out_ndims, out_dims) || !IsMatMulMode(mode)) return kInvalidArguments;
  const Product product(mode, a, b);
  // A single matrix in `a` takes the count of `b`; otherwise the count of `a` stands. Whether the
  // counts and the inner sizes agree is tested in matmul_check.
  const int64_t batch = a->batch() == 1 && b->batch() > 1 ? b->batch() : a->batch();
  return GiveShape({1, product.columns, product.rows, batch}, out_ndims, out_dims);
}

OpStatus matmul_check(uint32_t mode, const TensorDesc* a, const TensorDesc* b, const TensorDesc* output) {
  if (AnyNull(a, b, output) || !IsMatMulMode(mode)) return kInvalidArguments;
  const Product product(mode, a, b);
  const auto serves = [&](const TensorDesc* operand) {
    return operand->batch() == output->batch() || operand->batch() == 1;
  };
  // The comparison with the larger batch is needed besides serves(): two single matrices would
  // serve an output of any batch, say 5, though their product is one matrix.
  return Require(a->ndims == output->ndims && b->ndims == output->ndims && a->width() == 1 && b->width() == 1 &&
                 serves(a) && serves(b) && output->batch() == std::max(a->batch(), b->batch()) &&
                 product.depth == product.b_depth);
}

OpStatus matmul_get_workspace_size(const OpContext* context, uint32_t mode, const TensorDesc* a, const TensorDesc* b,
                                   const TensorDesc* output, uint64_t* size) {
  if (const OpStatus status = RequireFloat32(a, kInvalidArguments, context, b, output, size)) return status;
  if (!IsMatMulMode(mode)) return kSuccess;
  // One matrix is multiplied at a time, so the size does not depend on the batch.
  const Product product(mode, a, b);
  *size = product.form.workspace_size(1, product.rows, product.columns, product.depth, a->dims[1], b->dims[1],
                                      product.columns);
  return kSuccess;
}

OpStatus matmul_forward(const OpContext*, uint32_t mode, const TensorDesc* a_desc, const float* a,
                        const TensorDesc* b_desc, const float* b, void* workspace, const TensorDesc* output,
                        float* dst) {
  if (!IsFloat32(a_desc)) return kInvalidArguments;
  if (!IsMatMulMode(mode) || output->count == 0) return kSuccess;
  const Product product(mode, a_desc, b_desc);
  // A step of 0 makes the loop use a lone matrix again for each matrix of the other side.
  const auto step = [](const TensorDesc* operand) { return operand->batch() > 1 ? operand->image_size() : 0; };
  for (int64_t i = 0; i < output->batch(); ++i)
    product.form.multiply(1, product.rows, product.columns, product.depth, a_desc->dims[1], a + i * step(a_desc),
                          b_desc->dims[1], b + i * step(b_desc), static_cast<float*>(workspace), product.columns,
                          dst + i * step(output), 1, 0);
  return kSuccess;
}

OpStatus bgemm_infer_shape(uint64_t input_count, const TensorDesc* const* inputs, uint64_t* out_ndims,
                           uint64_t* out_dims) {
  if (AnyNull(out_ndims, out_dims) || input_count != 2 || !AllNumbers4D(inputs, 2)) return kInvalidArguments;
  const TensorDesc &a = *inputs[0], &b = *inputs[1];
  // `a` has as many columns as `b` has rows. With C = 3 and H = 4 in `a`, and C = 4 and H = 5 in
  // `b`, the result has C = 3 and H = 5.
  if (a.width() != b.width() || a.batch() != b.batch() || a.height() != b.channels()) return kMismatchedDimensions;
  return GiveShape(Resized(&a, a.width(), b.height()), out_ndims, out_dims);
}

// Looks at the number and the layout of the tensors. Whether the sizes fit each other is tested in
// bgemm_infer_shape.
OpStatus bgemm_check(uint64_t input_count, const TensorDesc* const* inputs, const TensorDesc* output) {
  if (input_count != 2 || !output) return kInvalidArguments;
  if (!Is4D(output)) return kMismatchedDimensions;
  return Require(AllNumbers4D(inputs, 2) && inputs[0]->width() == 1 && inputs[1]->width() == 1);
}

OpStatus bgemm_get_workspace_size(const OpContext* context, uint64_t input_count, const TensorDesc* const* inputs,
                                  const TensorDesc* output, uint64_t* size) {
  // The list has to be known to hold two entries before they are picked out for the MatMul
  // function.
  if (!inputs || input_count != 2) return kInvalidArguments;
  return matmul_get_workspace_size(context, kMatMulNN, inputs[0], inputs[1], output, size);
}

OpStatus bgemm_forward(const OpContext* context, uint64_t, const TensorDesc* const* inputs, const float* const* src,
                       void* workspace, const TensorDesc* output, float* dst) {
  return matmul_forward(context, kMatMulNN, inputs[0], src[0], inputs[1], src[1], workspace, output, dst);
}

OpStatus deconvolution_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* filter,
                                          const TensorDesc* output, const ConvolutionDesc* desc, int,
                                          uint32_t* algorithm, uint64_t* size) {
  if (AnyNull(context, input, filter, output, desc, algorithm, size)) return kInvalidArguments;
  if (!IsFloat32(input) || !IsPlain(desc)) return kNotSupported;
  // The forward call puts the scratch of all workers first and the product, rows x pixels floats,
  // right behind it. An output of 2 channels with a 3x3 filter has 18 rows; for an input of 4x4
  // pixels the product then takes 18 * 16 = 288 floats.
  const Patches patches(*context, *input, *filter, *output);
  *algorithm = ConvAlgoPackedGemm;
  *size = context->thread_count * patches.scratch_bytes + Bytes(patches.rows, patches.pixels, sizeof(float)) +
          Bytes(patches.rows, patches.depth, sizeof(float)) + ThreadReserve(*context, 96);
  return kSuccess;
}

OpStatus deconvolution_forward(const OpContext* context, const float*, const TensorDesc* input, const float* src,
                               const TensorDesc* filter, const float* weights, const TensorDesc*, const float* bias,
                               const ConvolutionDesc* desc, uint32_t, uint32_t, void* workspace, const float*,
                               const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotImplemented;
  if (!IsPlain(desc)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  const Patches patches(*context, *input, *filter, *output);
  // The size comes in bytes, but the offsets below count floats.
  const int64_t scratch_size = patches.scratch_bytes / sizeof(float), plane = output->plane_size();
  float* const scratch = static_cast<float*>(workspace);
  float* const columns = scratch + context->thread_count * scratch_size;
  for (int64_t n = 0; n < input->batch(); ++n, src += input->image_size(), dst += output->image_size()) {
    // Each worker computes some rows of the product. The weights are stored as depth x rows and
    // used transposed, so a range begins at column `begin` of them, with the full row count as the
    // stride. The worker number picks a scratch area that no other worker uses.
    ForRanges(*context, patches.rows, [&](int64_t begin, int64_t end, int worker) {
      fmath::armGemmTN<float>(1, end - begin, patches.pixels, patches.depth, patches.rows, weights + begin,
                              patches.pixels, src, scratch + worker * scratch_size, patches.pixels,
                              columns + begin * patches.pixels, 1, 0);
    });
    // Starts after the whole product is there, because ForRanges returns when its ranges have run.
    // The split is now by output channel, so no two workers add to the same plane. A channel owns
    // one row of the product per filter tap: with a 3x3 filter, channel 2 starts at row 18.
    ForRanges(*context, output->channels(), [&](int64_t begin, int64_t end, int) {
      // In the descriptor, index 0 is the horizontal direction and index 1 the vertical one, while
      // this function takes the vertical value first.
      deconv_col2im(columns + begin * filter->plane_size() * patches.pixels, end - begin, output->height(),
                    output->width(), filter->height(), filter->width(), desc->pad[1], desc->pad[0], desc->stride[1],
                    desc->stride[0], input->height(), input->width(), dst + begin * plane);
      // Has to follow the adding up, which begins by clearing the planes. Every pixel of a channel
      // gets the one bias of that channel.
      if (bias) fmath::armMatrixAddColVector(1, end - begin, plane, plane, bias + begin, dst + begin * plane, 1, 1);
    });
  }
  return kSuccess;
}

void deconv_col2im(const float* columns, int64_t channels, int64_t height, int64_t width, int64_t filter_h,
                   int64_t filter_w, int64_t pad_h, int64_t pad_w, int64_t stride_h, int64_t stride_w, int64_t in_h,
                   int64_t in_w, float* dst) {
  // Patches overlap when the stride is smaller than the filter, so everything below adds to dst
  // and needs zeros to start from.
  vec_set(channels * height * width, dst, 0);
  for (int64_t c = 0; c < channels; ++c, dst += height * width)
    for (int64_t tap = 0; tap < filter_h * filter_w; ++tap, columns += in_h * in_w) {
      // With a filter 3 wide and pads of 1, tap 5 is row 1, column 2 of the filter, which gives
      // top = 0 and left = 1.
      const int64_t top = tap / filter_w - pad_h, left = tap % filter_w - pad_w;  // where the first input pixel lands
      // Finds the input rows and columns that land inside the output; what falls into the padding
      // is dropped. With left = -1, stride 2, 4 input columns and a width of 7, they land on -1,
      // 1, 3 and 5, so across.begin is 1 and across.count is 3.
      const kernels::Inside down(top, stride_h, in_h, height), across(left, stride_w, in_w, width);
      for (int64_t y = down.begin; y < down.begin + down.count && across.count > 0; ++y)
        AddSpread(across.count, columns + y * in_w + across.begin, stride_w,
                  dst + (top + y * stride_h) * width + left + across.begin * stride_w);
    }
}

OpStatus localconvolution_set_param(LocalConvolutionDesc* desc, bool bias, uint64_t kernel_size, uint64_t stride_1,
                                    uint64_t stride_2, uint64_t pad) {
  return Set(desc, {.bias = bias, .kernel_size = kernel_size, .stride_1 = stride_1, .stride_2 = stride_2, .pad = pad});
}

OpStatus localconvolution_get_param(const LocalConvolutionDesc* desc, bool* bias, uint64_t* kernel_size,
                                    uint64_t* stride_1, uint64_t* stride_2, uint64_t* pad) {
  if (!desc) return kInvalidArguments;
  Give(bias, desc->bias);
  Give(kernel_size, desc->kernel_size);
  Give(stride_1, desc->stride_1);
  Give(stride_2, desc->stride_2);
  Give(pad, desc->pad);
  return kSuccess;
}

OpStatus localconvolution_infer_shape(const LocalConvolutionDesc* desc, const TensorDesc* input,
                                      const TensorDesc* weight, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, weight, out_ndims, out_dims) ||
      !InRange(desc->kernel_size, desc->stride_1, desc->stride_2, desc->pad))
    return kInvalidArguments;
  // The output is as large as the input, whatever the kernel size and the pad are.
  return GiveShape(ShapeOf(input), out_ndims, out_dims);
}

OpStatus localconvolution_check(const LocalConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return desc ? CheckSameShape(input, output) : kInvalidArguments;
}

OpStatus localconvolution_get_workspace_size(const OpContext* context, const LocalConvolutionDesc* desc,
                                             const TensorDesc* input, const TensorDesc* weight,
                                             const TensorDesc* output, uint64_t* size) {
  if (const OpStatus status = RequireFloat32(input, kNotImplemented, context, desc, weight, output, size))
    return status;
  // Refuses the same filters as the forward call, which would read past the padded plane with
  // them.
  if (!FilterFits(desc)) return kInvalidArguments;
  *size = Bytes(input->dims[0] + 2 * desc->pad, input->dims[1] + 2 * desc->pad, input->dims[2], sizeof(float));
  return kSuccess;
}

OpStatus localconvolution_forward(const OpContext*, const LocalConvolutionDesc* desc, const TensorDesc* input,
                                  const float* src, const TensorDesc* weight, const float* weights, void* workspace,
                                  const TensorDesc* output, float* dst) {
  if (desc->stride_1 != 1 || desc->stride_2 != 1) return kNotImplemented;
  // The weights need a plane for each tap and one more if there is a bias: a 3x3 filter with a
  // bias has dims[2] = 10. Their planes are as large as the output's, because every pixel has its
  // own weights.
  const bool weights_fit = weight->plane_size() == output->plane_size() && weight->batch() > 0 &&
                           weight->dims[2] == desc->kernel_size * desc->kernel_size + desc->bias;
  if (!FilterFits(desc) || !weights_fit || input->channels() != output->channels()) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotImplemented;
  if (output->count > 0) localconvolution_kernel(*desc, *input, src, weights, static_cast<float*>(workspace), dst);
  return kSuccess;
}

void localconvolution_kernel(const LocalConvolutionDesc& desc, const TensorDesc& input, const float* src,
                             const float* weights, float* workspace, float* dst) {
  const int64_t height = input.height(), width = input.width(), plane = input.plane_size();
  const int64_t side = desc.kernel_size, pad = desc.pad, padded_width = width + 2 * pad;
  // The weights do not advance with the planes: all channels and images use the same ones. The
  // workspace is filled anew for each plane.
  for (int64_t i = 0; i < input.plane_count(); ++i, src += plane, dst += plane) {
    zero_pad_planes(src, height, width, 1, pad, pad, pad, pad, workspace);
    // The taps below add to dst, so it has to start from the biases, which lie behind the side *
    // side planes of weights, or from zeros.
    if (desc.bias)
      vec_copy(plane, weights + side * side * plane, dst);
    else
      vec_set(plane, dst, 0);
    for (int64_t tap = 0; tap < side * side; ++tap) {
      // Works tap by tap: the padded plane, shifted by the place of the tap, is multiplied with
      // the weights of that tap for all pixels at once. With a width of 4, a pad of 1 and a 3x3
      // filter, tap 4 starts at 1 * 6 + 1 = 7, which is the first pixel of the source itself.
      const float* const shifted = workspace + tap / side * padded_width + tap % side;
      for (int64_t y = 0; y < height; ++y)
        vec_mul_add(width, weights + tap * plane + y * width, shifted + y * padded_width, dst + y * width);
    }
  }
}

}  // namespace oplib
