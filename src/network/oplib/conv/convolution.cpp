// The entry points: from descriptors to an algorithm, and the loop over images and groups.
#include "network/oplib/conv/convolution.h"

#include <optional>

#include "base/numeric.h"
#include "network/oplib/conv/algorithm.h"

namespace oplib {
namespace {

using conv::Algorithm;
using conv::Conv;

enum class Border { kZero, kMirror };

// An algorithm, and the `parts` of an image that it is called for, each of the shape `conv`.
struct Job {
  const Algorithm* algorithm;  // null for an unknown id
  Conv conv;
  int64_t parts;

  bool IsDepthwise() const { return algorithm == &conv::kDepthwise; }
  bool Applies() const { return algorithm && algorithm->supported(conv); }
  bool CanMirror() const { return algorithm && algorithm->reflected; }
  // At a width of 4 a padding of 3 passes and one of 4 does not, because the mirrored pixels must
  // come from inside the image.
  bool HasMirroredPixels() const { return conv.pad_h < conv.h && conv.pad_w < conv.w; }
  // packed_size is in bytes, but the data is stepped through in floats. The algorithm must not be
  // null.
  int64_t PackedFloats() const { return algorithm->packed_size(conv) / sizeof(float); }
};

const Algorithm* AlgorithmOf(VRKARMConvolutionForwardAlgo_t id, const Conv& group, int64_t groups) {
  switch (id) {
    case ConvAlgoGemm:
      return &conv::kPlainGemm;
    case ConvAlgoDirect:
      // Depthwise needs at least two groups with one channel in and one out; a single such group
      // stays with kDirect.
      return groups >= 2 && group.c == 1 && group.outputs == 1 ? &conv::kDepthwise : &conv::kDirect;
    case ConvAlgoPackedGemm:
      return &conv::kPackedGemm;
    case ConvAlgoWinogradF2:
      return &conv::kWinogradF2x3;
    case ConvAlgoWinogradF4:
      // Any other kernel size goes to the 3 x 3 form, whose `supported` then decides.
      return group.HasKernel(5) ? &conv::kWinogradF4x5 : &conv::kWinogradF4x3;
    case ConvAlgoWinogradF6:
      return &conv::kWinogradF6x3;
    default:
      return nullptr;
  }
}

// Nothing for settings that no size can be computed from. The weights do not depend on the image; this job has the
// least one that has an output.
std::optional<Job> JobOf(VRKARMConvolutionForwardAlgo_t id, const ConvolutionDesc* desc, const TensorDesc* filter) {
  // Zero is refused because groups divides below, and a kernel, stride or dilation of 0 gives no
  // usable sizes. Padding may be 0 and is checked apart.
  for (uint64_t value : {filter->dims[0], filter->dims[1], desc->stride[0], desc->stride[1], desc->dilation[0],
                         desc->dilation[1], desc->groups})
    if (value == 0 || !InRange(value)) return std::nullopt;
  if (!InRange(desc->pad[0], desc->pad[1], filter->dims[2], filter->dims[3])) return std::nullopt;

  const int64_t groups = desc->groups;
  Conv group{};
  group.c = filter->channels();
  // The filter's channels are already those of one group, but its last dimension counts the
  // outputs of all: 8 outputs in 2 groups make 4 each.
  group.outputs = filter->dims[3] / groups;
  group.kernel_h = filter->height();
  group.kernel_w = filter->width();
  // In the descriptor index 0 is horizontal and 1 vertical.
  group.stride_h = desc->stride[1];
  group.stride_w = desc->stride[0];
  group.pad_h = desc->pad[1];
  group.pad_w = desc->pad[0];
  group.dilation_h = desc->dilation[1];
  group.dilation_w = desc->dilation[0];
  // A kernel of 3 with dilation 2 needs (3 - 1) * 2 + 1 = 5 rows for one output row.
  group.h = group.RowsUnder(1);
  group.w = group.ColumnsUnder(1);
  group.out_h = group.out_w = 1;

  Job job{.algorithm = AlgorithmOf(id, group, groups), .conv = group, .parts = groups};
  if (job.IsDepthwise()) {
    // All groups become channels of a single call: 32 groups give c = outputs = 32 and one part,
    // instead of 32 parts with one channel each.
    job.conv.c = job.conv.outputs = groups;
    job.parts = 1;
  }
  return job;
}

std::optional<Job> JobOf(VRKARMConvolutionForwardAlgo_t id, const ConvolutionDesc* desc, const TensorDesc* filter,
                         const TensorDesc* input, const TensorDesc* output) {
  // Only the image sizes are replaced. The algorithm and the parts follow from the id, the filter
  // and the settings alone, and so agree with those used for packing.
  std::optional<Job> job = JobOf(id, desc, filter);
  if (!job || !InRange(input->height(), input->width(), output->height(), output->width())) return std::nullopt;
  job->conv.h = input->height();
  job->conv.w = input->width();
  job->conv.out_h = output->height();
  job->conv.out_w = output->width();
  return job;
}

// What the two functions for the weights accept.
bool CanPack(const std::optional<Job>& job, const ConvolutionDesc* desc) {
  // True also guarantees that the algorithm is not null, which PackedFloats needs. In a mode other
  // than kUndilated just the two Gemm forms and the depthwise one are accepted.
  if (!job || !job->algorithm) return false;
  return desc->mode == kUndilated || job->algorithm == &conv::kPlainGemm || job->algorithm == &conv::kPackedGemm ||
         job->IsDepthwise();
}

OpStatus WorkspaceSize(Border border, const OpContext* context, const TensorDesc* input, const TensorDesc* filter,
                       const TensorDesc* output, const ConvolutionDesc* desc, const VRKARMConvolutionForwardAlgo_t* id,
                       uint64_t* bytes) {
  if (AnyNull(context, input, filter, output, desc, id, bytes)) return kInvalidArguments;
  if (!IsFloat32(input)) return kNotSupported;
  const std::optional<Job> job = JobOf(*id, desc, filter, input, output);
  if (!job) return kInvalidArguments;
  // An unknown id ends here too, as its algorithm is null.
  if (!job->Applies()) return kNotSupported;
  if (border == Border::kMirror && !(job->CanMirror() && job->conv.Is(3, 1) && job->HasMirroredPixels()))
    return kNotSupported;
  // The size depends on the thread count, so the forward call needs a context with the same count.
  // It is rounded up, say from 100 bytes to 128, except for depthwise.
  const uint64_t size = job->algorithm->workspace_size(job->conv, context->thread_count);
  *bytes = job->IsDepthwise() ? size : base::RoundUp<uint64_t>(size, 64);
  return kSuccess;
}

OpStatus Forward(Border border, const OpContext* context, const TensorDesc* input, const TensorDesc* filter,
                 const TensorDesc* output, const ConvolutionDesc* desc, VRKARMConvolutionForwardAlgo_t id,
                 const conv::ConvData& data) {
  if (!IsFloat32(input)) return kNotImplemented;
  if (output->count == 0) return kSuccess;
  const std::optional<Job> job = JobOf(id, desc, filter, input, output);
  if (!job) return kInvalidArguments;
  const Conv& shape = job->conv;
  if (border == Border::kMirror) {
    if (id == ConvAlgoWinogradF4 && !shape.HasKernel(3)) return kSuccess;  // the id can mirror, this form not
    if (!job->CanMirror()) return kNotImplemented;
    if (!shape.Is(3, 1)) return kSuccess;
    if (!job->HasMirroredPixels()) return kInvalidArguments;
  }
  // Success does not mean that the output was written: a shape that the algorithm does not take
  // leaves it untouched. WorkspaceSize answers kNotSupported for such a shape, so ask it first.
  if (!job->Applies()) return kSuccess;

  const Algorithm& algorithm = *job->algorithm;
  const bool parallel = context->thread_count > 1;
  conv::ForwardFn* const forward = border == Border::kMirror
                                       ? (parallel ? algorithm.reflected_parallel : algorithm.reflected)
                                       : (parallel ? algorithm.forward_parallel : algorithm.forward);
  // Floats from the weights of one part to the next. For packed weights this must equal the step
  // in convolution_prepack_weights, whose job has another image size, so packed_size must not
  // depend on h or w.
  const int64_t weights = algorithm.prepack ? job->PackedFloats() : shape.outputs * shape.c * shape.Taps();
  // Groups lie one after another within an image, and the weights start over with each image: with
  // 4 parts, i = 5 is part 1 of image 1. The calls run in turn and share one workspace.
  for (int64_t i = 0; i < input->batch() * job->parts; ++i) {
    const int64_t part = i % job->parts;
    forward(*context, shape,
            {.in = data.in + i * shape.c * shape.h * shape.w,
             .weights = data.weights + part * weights,
             .bias = data.bias ? data.bias + part * shape.outputs : nullptr,
             .workspace = data.workspace,
             .out = data.out + i * shape.outputs * shape.Pixels()});
  }
  return kSuccess;
}

}  // namespace

OpStatus convolution_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* filter,
                                        const TensorDesc* output, const ConvolutionDesc* desc,
                                        const VRKARMConvolutionForwardAlgo_t* algorithm, uint64_t* bytes) {
  return WorkspaceSize(Border::kZero, context, input, filter, output, desc, algorithm, bytes);
}

OpStatus reflec_convolution_get_workspace_size(const OpContext* context, const TensorDesc* input,
                                               const TensorDesc* filter, const TensorDesc* output,
                                               const ConvolutionDesc* desc,
                                               const VRKARMConvolutionForwardAlgo_t* algorithm, uint64_t* bytes) {
  return WorkspaceSize(Border::kMirror, context, input, filter, output, desc, algorithm, bytes);
}

OpStatus convolution_get_packed_weight_size(const OpContext*, const ConvolutionDesc* desc, const TensorDesc* filter,
                                            VRKARMConvolutionForwardAlgo_t algorithm, uint64_t* bytes) {
  *bytes = 0;
  // On failure *bytes stays 0. `supported` is not asked, so a size does not promise that packing
  // will write anything.
  const std::optional<Job> job = JobOf(algorithm, desc, filter);
  if (!IsFloat32(filter) || !CanPack(job, desc)) return kInvalidArguments;
  *bytes = Bytes(job->parts, job->algorithm->packed_size(job->conv));
  return kSuccess;
}

OpStatus convolution_prepack_weights(const OpContext* context, const ConvolutionDesc* desc, const TensorDesc* filter,
                                     VRKARMConvolutionForwardAlgo_t algorithm, const float* weights, void*,
                                     void* packed) {
  // Zero groups must be caught before JobOf, whose refusal would turn this success into
  // kInvalidArguments.
  if (!IsFloat32(filter) || desc->groups == 0) return kSuccess;
  const std::optional<Job> job = JobOf(algorithm, desc, filter);
  if (!CanPack(job, desc)) return kInvalidArguments;
  // For a shape that the algorithm refuses, or an algorithm that reads raw weights, `packed` is
  // left as it was.
  if (!job->Applies() || !job->algorithm->prepack) return kSuccess;
  for (int64_t part = 0; part < job->parts; ++part)
    job->algorithm->prepack(job->conv, context->thread_count, weights + part * (filter->count / job->parts),
                            static_cast<float*>(packed) + part * job->PackedFloats());
  return kSuccess;
}

OpStatus convolution_forward(const OpContext* context, const TensorDesc* input, const float* input_data,
                             const TensorDesc* filter, const float* weights, const TensorDesc*, const float* bias,
                             const ConvolutionDesc* desc, VRKARMConvolutionForwardAlgo_t algorithm, void* workspace,
                             const void* packed, const TensorDesc* output, float* output_data) {
  // Only ConvAlgoGemm gets the raw weights. For other ids `packed` must have been filled before,
  // with the same id and settings.
  return Forward(Border::kZero, context, input, filter, output, desc, algorithm,
                 {.in = input_data,
                  .weights = algorithm == ConvAlgoGemm ? weights : static_cast<const float*>(packed),
                  .bias = bias,
                  .workspace = static_cast<float*>(workspace),
                  .out = output_data});
}

OpStatus reflec_convolution_forward(const OpContext* context, const TensorDesc* input, const float* input_data,
                                    const TensorDesc* filter, const float*, const TensorDesc*, const float* bias,
                                    const ConvolutionDesc* desc, VRKARMConvolutionForwardAlgo_t algorithm,
                                    void* workspace, const void* packed, const TensorDesc* output, float* output_data) {
  // The raw weights are ignored whatever the id, so `packed` has to be filled first.
  return Forward(Border::kMirror, context, input, filter, output, desc, algorithm,
                 {.in = input_data,
                  .weights = static_cast<const float*>(packed),
                  .bias = bias,
                  .workspace = static_cast<float*>(workspace),
                  .out = output_data});
}

}  // namespace oplib
