// The descriptor's setters and getters, the shape rules and the checks.
#include "network/oplib/conv/convolution.h"

namespace oplib {
namespace {

constexpr int kWidth = 0, kHeight = 1;  // in pairs and extents

// ConvolvedExtent and DeconvolvedExtent ask this before they convert the unsigned extents, pads
// and strides to int64_t and do arithmetic on them, so the test has to stay first in both.
bool Computable(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter, int axis) {
  return InRange(input->dims[axis], filter->dims[axis], desc->pad[axis], desc->stride[axis], desc->dilation[axis]);
}

// From the first tap to the last.
int64_t DilatedKernel(const ConvolutionDesc* desc, const TensorDesc* filter, int axis) {
  // A filter of 3 taps at dilation 2 spans (3 - 1) * 2 + 1 = 5 inputs. The conversion to signed
  // comes before the subtraction, so that an extent of 0 gives -1 there and not a huge unsigned
  // number.
  return (static_cast<int64_t>(filter->dims[axis]) - 1) * static_cast<int64_t>(desc->dilation[axis]) + 1;
}

// The outputs along an axis, or -1 where the filter does not fit into the padded input.
int64_t ConvolvedExtent(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter, int axis) {
  if (!Computable(desc, input, filter, axis)) return -1;
  const int64_t padded = input->dims[axis] + 2 * desc->pad[axis], stride = desc->stride[axis];
  // With 224 inputs, pad 1, stride 2 and 3 taps, the padded extent is 226 and the room 223. That
  // makes 223 / 2 = 111 steps after the first output, hence 112 outputs.
  const int64_t room = padded - DilatedKernel(desc, filter, axis);
  // This must come before the division, which rounds toward zero: a room of -1 at stride 2 would
  // give 0 steps and so pass for one output.
  if (room < 0) return -1;
  // Stride 0 counts as a single output and avoids a division by zero. The shape functions can get
  // here with it, while convolution_check refuses it beforehand. Bytes serves here as a plain
  // product of counts.
  return stride == 0 ? 1 : Bytes(room / stride, desc->multiplier[axis]) + 1;
}

// The same for the way back; -1 where there is no output.
int64_t DeconvolvedExtent(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter, int axis,
                          int64_t out_pad) {
  if (!Computable(desc, input, filter, axis) || !InRange(out_pad)) return -1;
  const int64_t extent = input->dims[axis], stride = desc->stride[axis], pad = desc->pad[axis];
  // With 112 inputs, stride 2, 3 taps and pad 1 this is 111 * 2 + 3 - 2 = 223, or 224 with an
  // out_pad of 1. Convolution takes both 223 and 224 to 112, so out_pad tells which of them is
  // meant.
  const int64_t outputs = (extent - 1) * stride + DilatedKernel(desc, filter, axis) - 2 * pad + out_pad;
  // Large pads can eat up the whole output: one input, one tap and pad 1 at stride 1 give 0 + 1 -
  // 2 = -1.
  return outputs >= 1 ? outputs : -1;
}

// Both convolution shape functions end here and differ in how they come by `channels`. A
// descriptor that no setter has filled still has nspatial 0 and is refused. An axis without
// outputs goes on to GiveShape as -1.
OpStatus GiveConvolvedShape(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                            int64_t channels, uint64_t* out_ndims, uint64_t* out_dims) {
  if (desc->nspatial != 2 || !Is4D(input, filter)) return kInvalidArguments;
  const int64_t width = ConvolvedExtent(desc, input, filter, kWidth);
  const int64_t height = ConvolvedExtent(desc, input, filter, kHeight);
  return GiveShape({width, height, channels, input->batch()}, out_ndims, out_dims);
}

// The groups, each of `inputs` channels, make up the input, and the outputs divide among them.
bool GroupsFit(const ConvolutionDesc* desc, const TensorDesc* input, uint64_t inputs, uint64_t outputs) {
  // The test for 0 groups must stay ahead of the remainder. With 4 groups of 2 inputs, the input
  // needs 8 channels; 16 outputs fit and 18 do not.
  return desc->groups != 0 && input->dims[2] == Bytes(desc->groups, inputs) && outputs % desc->groups == 0;
}

bool NoneZero(const uint64_t (&pair)[2]) { return pair[kWidth] != 0 && pair[kHeight] != 0; }

}  // namespace

// The arguments come height first and are stored width first. The flag is not named, so it takes
// its default of 0. The multiplier has to be written, since its default is 0, and ConvolvedExtent
// would then find one output at any stride.
OpStatus convolution_set_param_2d_dilated(ConvolutionDesc* desc, uint64_t pad_h, uint64_t pad_w, uint64_t stride_h,
                                          uint64_t stride_w, uint64_t dilation_h, uint64_t dilation_w, uint64_t groups,
                                          uint32_t mode) {
  return Set(desc, {.nspatial = 2,
                    .pad = {pad_w, pad_h},
                    .stride = {stride_w, stride_h},
                    .multiplier = {1, 1},
                    .dilation = {dilation_w, dilation_h},
                    .groups = groups,
                    .mode = mode});
}

OpStatus convolution_set_param_2d_flag(ConvolutionDesc* desc, uint64_t pad_h, uint64_t pad_w, uint64_t stride_h,
                                       uint64_t stride_w, uint64_t groups, uint32_t mode, uint8_t flag) {
  // Null must be caught here, because the dilations are read from the descriptor to be passed on.
  if (!desc) return kInvalidArguments;
  convolution_set_param_2d_dilated(desc, pad_h, pad_w, stride_h, stride_w, desc->dilation[kHeight],
                                   desc->dilation[kWidth], groups, mode);
  // This has to follow the call above, which resets the flag to 0.
  desc->flag = flag;
  return kSuccess;
}

// Dilations from an earlier call survive this one. If they were 2 and the mode is now kUndilated,
// convolution_check refuses the descriptor.
OpStatus convolution_set_param_2d(ConvolutionDesc* desc, uint64_t pad_h, uint64_t pad_w, uint64_t stride_h,
                                  uint64_t stride_w, uint64_t groups, uint32_t mode) {
  return convolution_set_param_2d_flag(desc, pad_h, pad_w, stride_h, stride_w, groups, mode, 0);
}

OpStatus convolution_get_param_2d_flag(const ConvolutionDesc* desc, uint64_t* pad_h, uint64_t* pad_w,
                                       uint64_t* stride_h, uint64_t* stride_w, uint64_t* dilation_h,
                                       uint64_t* dilation_w, uint64_t* groups, uint8_t* flag, uint32_t* mode) {
  if (!desc) return kInvalidArguments;
  // The mode is given even when the descriptor is not set and the call then fails; the other
  // values are given on success only.
  Give(mode, desc->mode);
  if (desc->nspatial != 2) return kInvalidArguments;
  Give(pad_h, desc->pad[kHeight]);
  Give(pad_w, desc->pad[kWidth]);
  Give(stride_h, desc->stride[kHeight]);
  Give(stride_w, desc->stride[kWidth]);
  Give(dilation_h, desc->dilation[kHeight]);
  Give(dilation_w, desc->dilation[kWidth]);
  Give(groups, desc->groups);
  Give(flag, desc->flag);
  return kSuccess;
}

OpStatus convolution_get_param_2d_dilated(const ConvolutionDesc* desc, uint64_t* pad_h, uint64_t* pad_w,
                                          uint64_t* stride_h, uint64_t* stride_w, uint64_t* dilation_h,
                                          uint64_t* dilation_w, uint64_t* groups, uint32_t* mode) {
  // The shorter getters pass null for what they do not return, so Give has to accept a null
  // target.
  return convolution_get_param_2d_flag(desc, pad_h, pad_w, stride_h, stride_w, dilation_h, dilation_w, groups, nullptr,
                                       mode);
}

OpStatus convolution_get_param_2d(const ConvolutionDesc* desc, uint64_t* pad_h, uint64_t* pad_w, uint64_t* stride_h,
                                  uint64_t* stride_w, uint64_t* groups, uint32_t* mode) {
  return convolution_get_param_2d_dilated(desc, pad_h, pad_w, stride_h, stride_w, nullptr, nullptr, groups, mode);
}

OpStatus convolution_copy_param(const ConvolutionDesc* source, ConvolutionDesc* target) {
  // A source that was never set is refused before the target is touched.
  if (!source || source->nspatial != 2) return kInvalidArguments;
  return convolution_set_param_2d_dilated(target, source->pad[kHeight], source->pad[kWidth], source->stride[kHeight],
                                          source->stride[kWidth], source->dilation[kHeight], source->dilation[kWidth],
                                          source->groups, source->mode);
}

OpStatus convolution_infer_shape(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                 uint64_t* out_ndims, uint64_t* out_dims) {
  // The filter's third extent holds the inputs of one group, so 4 groups of 2 need 8 input
  // channels. Whether the groups divide the outputs is not asked here, but in convolution_check.
  if (AnyNull(desc, input, filter) || input->dims[2] != Bytes(desc->groups, filter->dims[2])) return kInvalidArguments;
  return GiveConvolvedShape(desc, input, filter, filter->dims[3], out_ndims, out_dims);
}

OpStatus convolution_infer_shape_grouped(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                         uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, filter)) return kInvalidArguments;
  // The filter counts the outputs of one group here: 4 groups of 8 give 32 channels.
  return GiveConvolvedShape(desc, input, filter, Bytes(desc->groups, filter->dims[3]), out_ndims, out_dims);
}

OpStatus convolution_check(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                           const TensorDesc* output) {
  constexpr uint32_t kTypes[] = {kFloat32, kFloat16, kUint8, kInt8, kFloat64};
  if (AnyNull(desc, input, filter, output)) return kInvalidArguments;
  const bool dilated = desc->dilation[kWidth] != 1 || desc->dilation[kHeight] != 1;
  // kUndilated promises dilation 1 on both axes, while 0 and kDilated accept any dilation that is
  // not 0.
  if (desc->mode > kDilated || (desc->mode == kUndilated && dilated)) return kInvalidArguments;
  if (!InSet(input->elem_type, kTypes) || !SameType(input, filter, output)) return kInvalidArguments;
  // A descriptor that was never set has strides of 0 and fails here. Zero strides must be gone
  // before ConvolvedExtent, which would take them for one output.
  if (!Is4D(input, filter, output) || !NoneZero(desc->stride) || !NoneZero(desc->dilation)) return kInvalidArguments;
  for (int axis : {kWidth, kHeight})
    if (ConvolvedExtent(desc, input, filter, axis) < 0) return kInvalidArguments;
  return Require(GroupsFit(desc, input, filter->dims[2], filter->dims[3]) && filter->dims[3] == output->dims[2] &&
                 input->batch() == output->batch());
}

OpStatus deconvolution_infer_shape(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                   uint32_t out_pad_h, uint32_t out_pad_w, uint64_t* out_ndims, uint64_t* out_dims) {
  if (AnyNull(desc, input, filter) || !Is4D(input, filter)) return kInvalidArguments;
  const int64_t width = DeconvolvedExtent(desc, input, filter, kWidth, out_pad_w);
  const int64_t height = DeconvolvedExtent(desc, input, filter, kHeight, out_pad_h);
  // The filter's third extent gives the outputs of all groups together, so the number of groups
  // does not enter.
  return GiveShape({width, height, filter->channels(), input->batch()}, out_ndims, out_dims);
}

OpStatus deconvolution_infer_shape_nopad(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                                         uint64_t* out_ndims, uint64_t* out_dims) {
  return deconvolution_infer_shape(desc, input, filter, 0, 0, out_ndims, out_dims);
}

OpStatus deconvolution_check(const ConvolutionDesc* desc, const TensorDesc* input, const TensorDesc* filter,
                             const TensorDesc* output) {
  if (AnyNull(desc, input, filter, output) || desc->mode > kDilated) return kInvalidArguments;
  if (!SameType(input, filter) || !Is4D(input, filter, output) || !NoneZero(desc->stride)) return kInvalidArguments;
  // The roles of the filter's last two extents are swapped against convolution_check: the fourth
  // holds the inputs of a group, the third all outputs.
  return Require(GroupsFit(desc, input, filter->dims[3], filter->dims[2]) && filter->dims[2] == output->dims[2] &&
                 input->batch() == output->batch());
}

}  // namespace oplib
