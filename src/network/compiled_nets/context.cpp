/*
 * Runs a ready network layer by layer through the operator library, behind a table of plain
 * functions that take the context as a void pointer. InitInstance builds the context, plans it for
 * one image of the network's own side, packs the convolution weights and fills the table. A caller
 * with another size sets the input shape, plans, fills the input buffer and runs forward, in that
 * order. The outcome of the last plan is kept in status_, and forward returns it instead of
 * running when it is not success. Planning may move buffers, so pointers handed out earlier must
 * be fetched again after it.
 */
#include "network/compiled_nets/context.h"

#include <algorithm>
#include <cstring>

#include "network/kernels/limits.h"
#include "network/oplib/elementwise.h"
#include "network/oplib/layout.h"
#include "network/oplib/matrix.h"
#include "network/oplib/statistics.h"

namespace qmt::compiled {
namespace {

using namespace oplib;

// Dimensions are ordered width, height, channels, batch.
constexpr uint64_t kChannelAxis = 2;
constexpr float kAlpha = 1, kBeta = 0;

struct VRKNetBuffer {
  base::FreePtr<float> data;
  uint64_t capacity = 0;

  // Never shrinks. Growing loses the contents, and after a failure the next call tries again.
  OpStatus Grow(uint64_t bytes) {
    // A request for 0 bytes succeeds without allocating, so `data` may be null after success.
    if (capacity >= bytes) return kSuccess;
    // The old block goes first, so the two are not held at the same time.
    data.reset();
    data = AlignedAlloc64(bytes);
    capacity = data ? bytes : 0;
    return data ? kSuccess : kAllocationFailed;
  }
};

// Every blob has a buffer of its own, so that all can be read after a run; a flattened one shares that of its source.
struct Blob {
  TensorDesc desc;
  VRKNetBuffer own;
  // Points into the object itself, so a Blob must not be copied or moved. The context sizes its
  // vector once and leaves it so.
  const VRKNetBuffer* buffer = &own;

  OpStatus MakeRoom() { return buffer == &own ? own.Grow(desc.byte_size) : kSuccess; }
  // Null when the shape has outgrown the buffer, as after setting a larger input without planning.
  float* Data() const { return buffer->capacity >= desc.byte_size ? buffer->data.get() : nullptr; }
  // As a fully connected layer sees it.
  TensorDesc Rows() const {
    // One row for each image: planes of 4 x 4 x 256 in a batch of 3 become 3 rows of 4096 values.
    TensorDesc rows;
    tensor_desc_set_2d(kFloat32, desc.image_size(), desc.batch(), &rows);
    return rows;
  }
};

// The algorithm starts as the layer's own choice and may be replaced while planning. Packed
// weights suit only the algorithm they were packed for, so the two change together.
struct VRKNetConvState {
  VRKNetBuffer packed_weights;
  uint32_t algorithm = 0;
};

class VRKNetContext {
 public:
  explicit VRKNetContext(const ReadyNetwork& network);
  OpStatus constructContext();

  void SetInputShape(uint64_t w, uint64_t h, uint64_t c, uint64_t n);
  void Plan() { status_ = PlanLayers(); }
  OpStatus Forward();

  const ReadyNetwork& network() const { return network_; }
  const Blob& blob(size_t i) const { return blobs_[i]; }

 private:
  // Points into blobs_ and copies nothing; entries beyond the layer's inputs are null.
  struct Operands {
    const TensorDesc* descs[kMaxInputs];
    const float* data[kMaxInputs];
  };
  Operands InputsOf(const Layer& layer) const;

  OpStatus PlanLayers();
  OpStatus Shape(const ReadyLayer& layer, TensorDesc* out) const;
  OpStatus AskWorkspace(const ReadyLayer& layer, VRKNetConvState& conv, uint64_t* bytes) const;
  OpStatus Run(const ReadyLayer& layer, const VRKNetConvState& conv);

  // Held by reference, so the network must outlive the context.
  const ReadyNetwork& network_;
  const OpContext op_context_;  // one thread
  std::vector<Blob> blobs_;
  std::vector<VRKNetConvState> convs_;  // for each layer
  // Shared by all layers, which is possible because they run one after another and keep nothing in
  // it.
  VRKNetBuffer workspace_;
  OpStatus status_ = kNotInitialized;  // of the last plan
};

bool IsPossible(const TensorDesc& desc) { return desc.count >= 1 && desc.count <= kernels::kMaxElements; }

VRKNetContext::VRKNetContext(const ReadyNetwork& network)
    : network_(network), blobs_(network_.blob_names.size()), convs_(network_.layers.size()) {
  for (size_t i = 0; i < convs_.size(); ++i) {
    const Layer& layer = network_.layers[i];
    convs_[i].algorithm = layer.algorithm;
    // Takes the source's pointer rather than the address of its own buffer, so a flattened blob of
    // a flattened blob would still reach the real memory.
    if (layer.op == Op::kFlatten) blobs_[layer.output].buffer = blobs_[layer.inputs[0]].buffer;
  }
}

OpStatus VRKNetContext::constructContext() {
  // Planning must come before packing, since it may replace the algorithm of a convolution. The
  // weights are packed only here; later plans reuse them.
  SetInputShape(network_.side, network_.side, 3, 1);
  Plan();
  if (status_) return status_;
  for (size_t i = 0; i < convs_.size(); ++i) {
    const ReadyLayer& layer = network_.layers[i];
    if (layer.op != Op::kConvolution) continue;
    auto& [packed, algorithm] = convs_[i];
    uint64_t bytes = 0;
    convolution_get_packed_weight_size(&op_context_, &layer.convolution, &layer.weight_desc, algorithm, &bytes);
    // The layer then keeps an empty buffer, and Run passes null for its packed weights.
    if (bytes == 0) continue;
    if (const OpStatus status = packed.Grow(bytes)) return status;
    if (const OpStatus status =
            convolution_prepack_weights(&op_context_, &layer.convolution, &layer.weight_desc, algorithm,
                                        layer.weights.get(), workspace_.data.get(), packed.data.get()))
      return status;
  }
  return kSuccess;
}

void VRKNetContext::SetInputShape(uint64_t w, uint64_t h, uint64_t c, uint64_t n) {
  const TensorDesc before = blobs_[0].desc;
  tensor_desc_set_4d(kFloat32, w, h, c, n, &blobs_[0].desc);
  // Setting the same shape again keeps the plan. Going to another shape and back does not: a new
  // plan is needed even though the buffers are large enough.
  if (!tensor_desc_equal(&before, &blobs_[0].desc)) status_ = kNotInitialized;
}

// While planning, the data pointers may be null or belong to an earlier shape, so Shape uses only
// the descriptions.
VRKNetContext::Operands VRKNetContext::InputsOf(const Layer& layer) const {
  Operands inputs{};
  for (size_t i = 0; i < layer.inputs.size(); ++i) {
    inputs.descs[i] = &blobs_[layer.inputs[i]].desc;
    inputs.data[i] = blobs_[layer.inputs[i]].Data();
  }
  return inputs;
}

// The layers get their memory only when all have their shapes: an input that is far too large shows at the last ones.
OpStatus VRKNetContext::PlanLayers() {
  if (!IsPossible(blobs_[0].desc)) return kInvalidArguments;
  // The input gets its memory ahead of the others, so getInput can hand out a buffer even when a
  // later layer refuses the shape.
  if (const OpStatus status = blobs_[0].MakeRoom()) return status;
  uint64_t workspace = 0;
  for (size_t i = 0; i < convs_.size(); ++i) {
    const ReadyLayer& layer = network_.layers[i];
    TensorDesc shape;
    if (const OpStatus status = Shape(layer, &shape)) return status;
    // Stored at once, because AskWorkspace and the layers behind read it from the blob. After a
    // refusal, blobs further on still have their earlier shapes.
    blobs_[layer.output].desc = shape;
    uint64_t bytes = 0;
    if (const OpStatus status = AskWorkspace(layer, convs_[i], &bytes)) return status;
    // The largest need, not the sum: needs of 100, 300 and 200 bytes give a workspace of 300.
    workspace = std::max(workspace, bytes);
  }
  for (Blob& blob : blobs_)
    if (const OpStatus status = blob.MakeRoom()) return status;
  return workspace_.Grow(workspace);
}

OpStatus VRKNetContext::Shape(const ReadyLayer& layer, TensorDesc* out) const {
  const Operands inputs = InputsOf(layer);
  const TensorDesc* const in = inputs.descs[0];
  uint64_t ndims = 4, dims[kMaxDims];
  // Starts from the shape of the first input, so each case changes only what differs and the
  // activations, the sum and the softmax need no case.
  std::ranges::copy(in->dims, dims);
  bool refused = false;
  switch (layer.op) {
    case Op::kConvolution:
      // The channels are checked first; any status but success from the library counts as a
      // refusal.
      refused = in->channels() != layer.in_channels ||
                convolution_infer_shape(&layer.convolution, in, &layer.weight_desc, &ndims, dims);
      break;
    case Op::kMaxPool:
    case Op::kAveragePool:
      refused = pooling_infer_shape(&layer.pooling, in, &ndims, dims);
      break;
    case Op::kConcat:
      refused = concat_infer_shape(kChannelAxis, layer.inputs.size(), inputs.descs, &ndims, dims);
      break;
    case Op::kFlatten: {
      // With two images the row doubles, and the fully connected layer behind refuses it, so a
      // network that flattens takes one image.
      constexpr int32_t kOneRow[] = {1, -1};  // of all images together
      refused = reshape_infer_shape(0, 4, 2, kOneRow, in, &ndims, dims);
      break;
    }
    case Op::kFull:
      // This bounds the sides a network accepts. MatrixAttributes wants 4 * 4 * 256 = 4096 values;
      // a side of 65 ends in 5 x 5 planes, 6400 values, and is refused. The batch in dims[3] is
      // kept.
      if (in->image_size() != layer.in_channels) return kMismatchedDimensions;
      dims[0] = dims[1] = 1;
      dims[2] = layer.channels;
      break;
    default:  // the shape of the input
      break;
  }
  // Four dimensions are used whatever the call wrote to ndims. The element limit applies to each
  // blob, not just to the input.
  return refused || tensor_desc_set_nd(kFloat32, 4, dims, out) || !IsPossible(*out) ? kInvalidArguments : kSuccess;
}

OpStatus VRKNetContext::AskWorkspace(const ReadyLayer& layer, VRKNetConvState& conv, uint64_t* bytes) const {
  const Blob &in = blobs_[layer.inputs[0]], &out = blobs_[layer.output];
  switch (layer.op) {
    case Op::kConvolution: {
      // Reads `conv` anew on each call, so the second one asks with the replaced algorithm.
      const auto ask = [&] {
        return convolution_get_workspace_size(&op_context_, &in.desc, &layer.weight_desc, &out.desc, &layer.convolution,
                                              &conv.algorithm, bytes);
      };
      if (const OpStatus status = ask(); status != kNotSupported) return status;
      // Also drops the packed weights, which were made for the former algorithm. Later plans begin
      // with this one, even for shapes that the former would take.
      conv = {.packed_weights = {}, .algorithm = ConvAlgoGemm};  // takes any shape, and stays
      return ask();
    }
    case Op::kMaxPool:
      return pooling_get_workspace_size(&op_context_, &layer.pooling, &in.desc, &out.desc, bytes);
    case Op::kSum:
      return eltwise_get_workspace_size(&op_context_, kEltwiseSum, 2, &in.desc, &out.desc, bytes);
    case Op::kFull: {
      const TensorDesc in_rows = in.Rows(), out_rows = out.Rows();
      return fc_get_workspace_size(&op_context_, &in_rows, &layer.weight_desc, &out_rows, bytes);
    }
    case Op::kSoftmax:
      return softmax_get_workspace_size(&op_context_, kSoftmaxShifted, kSoftmaxPerPixel, &in.desc, &out.desc, bytes);
    // These layers run without a workspace, and `bytes` keeps the 0 the caller gave it.
    default:
      return kSuccess;
  }
}

// Relies on a successful plan for shapes, buffers and workspace and checks none of them. For a
// layer in place `src` and `dst` are the same memory.
OpStatus VRKNetContext::Run(const ReadyLayer& layer, const VRKNetConvState& conv) {
  const OpContext* const context = &op_context_;
  const Operands inputs = InputsOf(layer);
  const TensorDesc *const in = inputs.descs[0], *const out = &blobs_[layer.output].desc;
  const float *const src = inputs.data[0], *const weights = layer.weights.get(), *const bias = layer.bias.get();
  float *const dst = blobs_[layer.output].Data(), *const workspace = workspace_.data.get();
  switch (layer.op) {
    case Op::kConvolution:
      return convolution_forward(context, in, src, &layer.weight_desc, weights, &layer.bias_desc, bias,
                                 &layer.convolution, conv.algorithm, workspace, conv.packed_weights.data.get(), out,
                                 dst);
    case Op::kRelu:
      return relu_forward(context, kReluPlain, in, src, nullptr, nullptr, out, dst);
    case Op::kPrelu:
      return relu_forward(context, kReluPerChannel, in, src, &layer.weight_desc, weights, out, dst);
    case Op::kMaxPool:
      return pooling_forward_max(context, &layer.pooling, in, src, out, dst, workspace);
    case Op::kAveragePool:
      return pooling_forward_average(context, &layer.pooling, in, src, out, dst);
    case Op::kConcat:
      return concat_forward(context, kChannelAxis, &kAlpha, layer.inputs.size(), inputs.descs, inputs.data, &kBeta, out,
                            dst);
    case Op::kSum: {
      // Only the first input's description is passed, so both inputs must have the same shape.
      constexpr float kCoefficients[] = {1, 1};
      return eltwise_forward(context, kEltwiseSum, 2, kCoefficients, &kAlpha, in, inputs.data, &kBeta, out, dst,
                             workspace);
    }
    case Op::kFlatten:
      // The output shares the buffer of its source, so the values are already in place.
      return kSuccess;
    case Op::kFull: {
      const TensorDesc in_rows = blobs_[layer.inputs[0]].Rows(), out_rows = blobs_[layer.output].Rows();
      return fc_forward(context, &kAlpha, &in_rows, src, &layer.weight_desc, nullptr, weights, bias, &kBeta, &out_rows,
                        dst, workspace);
    }
    case Op::kSoftmax:
      return softmax_forward(context, kSoftmaxShifted, kSoftmaxPerPixel, &kAlpha, in, src, &kBeta, out, dst, workspace);
  }
  return kNotImplemented;
}

OpStatus VRKNetContext::Forward() {
  // Begins with the plan's status, so without a valid plan no layer runs. The first failing layer
  // ends the run, and blobs behind it keep what they held.
  OpStatus status = status_;
  for (size_t i = 0; i < convs_.size() && status == kSuccess; ++i) status = Run(network_.layers[i], convs_[i]);
  return status;
}

// ---- The entries of the handle ----

VRKNetContext& Context(void* context) { return *static_cast<VRKNetContext*>(context); }

uint32_t HandOut(const Blob& blob, void** data, TensorDesc* desc) {
  // The count is tested because an empty shape would fit any buffer and yield a pointer to stale
  // values. Null data is still reported as success, so callers must look at the pointer.
  if (data) *data = blob.desc.count ? blob.Data() : nullptr;
  if (desc) *desc = blob.desc;
  return kSuccess;
}

// The size of the list when the name is not in it.
size_t Find(const std::vector<DigestText>& names, const char* name) {
  // The lists hold digests, so the given name is digested too and compared with them; the first
  // match wins.
  return std::ranges::find(names, DigestOf(name)) - names.begin();
}

// Only records the shape; memory and layers follow at the next plan.
uint32_t setInputShape(void* context, uint64_t index, uint64_t w, uint64_t h, uint64_t c, uint64_t n) {
  if (index != 0) return kIndexOutOfBound;
  Context(context).SetInputShape(w, h, c, n);
  return kSuccess;
}

uint32_t getInput(void* context, uint64_t index, void** data, TensorDesc* desc) {
  if (index != 0) return kIndexOutOfBound;
  return HandOut(Context(context).blob(0), data, desc);
}

uint32_t getOutput(void* context, uint64_t index, void** data, TensorDesc* desc) {
  const std::vector<int>& outputs = Context(context).network().outputs;
  if (index >= outputs.size()) return kIndexOutOfBound;
  // `index` counts outputs, and the list turns it into a blob number.
  return HandOut(Context(context).blob(outputs[index]), data, desc);
}

uint32_t getBlobByName(void* context, const char* name, void** data, TensorDesc* desc) {
  const std::vector<DigestText>& names = Context(context).network().blob_names;
  const size_t blob = Find(names, name);
  if (blob == names.size()) return kKeyNotFound;
  return HandOut(Context(context).blob(blob), data, desc);
}

// Looks up the layer, not the blob. For a convolution with a PReLU behind it this gives the raw
// result, where getBlobByName gives the activated one under the same name.
uint32_t getTensorByName(void* context, const char* name, uint64_t index, void** data, TensorDesc* desc) {
  const ReadyNetwork& network = Context(context).network();
  const size_t layer = Find(network.layer_names, name);
  if (layer == network.layers.size()) return kKeyNotFound;
  const Blob& blob = Context(context).blob(network.layers[layer].output);
  // Unlike the other getters, a blob without enough memory is an error here.
  if (index != 0 || !blob.Data()) return kIndexOutOfBound;
  return HandOut(blob, data, desc);
}

// Returns nothing; a failure shows as the result of the next forward.
void plan(void* context) { Context(context).Plan(); }
uint32_t forward(void* context) { return Context(context).Forward(); }
void destroyContext(void* context) { delete static_cast<VRKNetContext*>(context); }

void copyIn(void*, void* network_buffer, const void* source, const TensorDesc* desc) {
  // Copies byte for byte with no change of layout, so both sides must hold byte_size bytes and
  // must not overlap.
  std::memcpy(network_buffer, source, desc->byte_size);
}
void copyOut(void*, const void* network_buffer, void* destination, const TensorDesc* desc) {
  std::memcpy(destination, network_buffer, desc->byte_size);
}

}  // namespace

// On failure *net is left as it was, so a caller can tell only if it cleared the struct
// beforehand. On success the context belongs to *net until deinitNet.
void InitInstance(CompiledNetwork& network, VRKNet* net) {
  const ReadyNetwork* ready = network.Ready();
  if (!ready) return;
  auto context = std::make_unique<VRKNetContext>(*ready);
  if (context->constructContext() != kSuccess) return;
  *net = {.inputCount = 1,
          .outputCount = ready->outputs.size(),
          .context = context.release(),
          .setInputShape = setInputShape,
          .getInput = getInput,
          .getOutput = getOutput,
          .getBlobByName = getBlobByName,
          .getTensorByName = getTensorByName,
          .plan = plan,
          .forward = forward,
          .destroyContext = destroyContext,
          .copyIn = copyIn,
          .copyOut = copyOut,
          .reserved = 1,
          .convertIn = nullptr,
          .convertOut = nullptr};
}

// Deletes the context but leaves the pointer in place, so call it once for each successful
// InitInstance. A null context is ignored.
void deinitNet(VRKNet* net) { destroyContext(net->context); }

}  // namespace qmt::compiled
