/*
 * Builds a network from a container, plans its memory and runs its layers in their stored order.
 * Loading takes over constants and tensors, makes and checks one kernel after another, lets them
 * prepare their weights in a common arena and then plans the tensors. Planning first decides which
 * layers work together, derives from that how long each tensor is needed, and places them all in
 * one block. New shapes or newly kept tensors plan again and are undone on failure. Errors travel
 * as a status, with the reason left in cause_.
 */
#include "network/runtime/runtime_imp.h"

#include <algorithm>
#include <cstring>

#include "base/vrk_log.h"
#include "network/kernels/lanes.h"
#include "network/runtime/container.h"
#include "network/runtime/kernel.h"
#include "network/runtime/planner.h"
#include "network/runtime/registry.h"

namespace vrk {
namespace {

bool Fits(Layouts layouts, const std::vector<RuntimeTensor*>& inputs, const std::vector<RuntimeTensor*>& outputs) {
  const auto all = [](const std::vector<RuntimeTensor*>& tensors, Layout layout) {
    // Every tensor must be of floats and of the same layout, so a mixed list is neither blocked
    // nor plain.
    return std::ranges::all_of(
        tensors, [=](const auto* tensor) { return tensor->element == Element::kFloat && tensor->layout == layout; });
  };
  const bool blocked = all(inputs, Layout::kBlocked), plain = all(inputs, Layout::kPlain);
  const bool to_blocked = all(outputs, Layout::kBlocked), to_plain = all(outputs, Layout::kPlain);
  switch (layouts) {
    case Layouts::kBlocked:
      return blocked && to_blocked;
    case Layouts::kPlain:
      return plain && to_plain;
    case Layouts::kAlike:
      return (blocked && to_blocked) || (plain && to_plain);
    case Layouts::kPlainToBlocked:
      return plain && to_blocked;
    case Layouts::kBlockedToAny:
      return blocked && (to_blocked || to_plain);
    // Here even tensors of other elements than floats pass.
    case Layouts::kAny:
      return true;
  }
  return false;
}

// With kMany only the lower bound counts. For a fixed number of outputs AddKernel passes the same
// value twice, which demands exactly that number.
bool CountFits(size_t count, uint8_t least, uint8_t most) { return count >= least && (most == kMany || count <= most); }

// Kernels leave various values in the lanes behind the last channel. Correlations, convolutions, deconvolutions and
// fully connected layers read them: even where the weights are 0, not-a-number there would spoil the whole sum.
void ClearPadding(const RuntimeTensor& tensor) {
  const auto [n, c, h, w] = tensor.dims;
  if (tensor.layout != Layout::kBlocked || c % 4 == 0) return;
  // c / 4 * 4 is the first channel of the last block: 6 channels give 4, and in each of its h * w
  // vectors the first 2 lanes hold channels.
  for (int64_t i = 0; i < n; ++i) kernels::ClearLanes(tensor.Data() + tensor.Offset(i, c / 4 * 4, 0, 0), h * w, c % 4);
}

const char* Explain(int status) {
  switch (status) {
    case kNoMemory:
      return "no memory";
    case kRejectedValue:
      return "a parameter value that it cannot compute";
    case kBadShape:
      return "shapes that do not fit together";
    default:
      return "bad parameters or constants";
  }
}

}  // namespace

RuntimeImp::RuntimeImp() = default;
RuntimeImp::~RuntimeImp() = default;

ConstantView RuntimeImp::GetConstantFloatEx(uint32_t index, int no_reference) {
  return constants_.Get(index, no_reference == 0, &cause_);
}

void RuntimeImp::ReserveArena(uint64_t size, uint64_t alignment) {
  // Rounds exactly as AllocateFromArena does, so the pieces fit if they are taken in the order
  // they were reserved. 100 bytes and then 10 at an alignment of 128 reserve 128 + 10 = 138, with
  // the second piece at 128.
  arena_planned_ = base::RoundUp(arena_planned_, alignment) + size;
}

void* RuntimeImp::AllocateFromArena(uint64_t size, uint64_t alignment) {
  const uint64_t offset = base::RoundUp(arena_used_, alignment);
  // Measured against what was reserved, not against the block, which is larger. A refused request
  // leaves arena_used_ as it was.
  if (offset + size > arena_planned_) {
    VRK_LOG(kLogError, "[VRK3Runtime]", "Alloc failed!!!x: %llu", static_cast<unsigned long long>(arena_planned_));
    return nullptr;
  }
  arena_used_ = offset + size;
  return arena_.data() + offset;
}

void* RuntimeImp::CopyToArena(const void* source, uint64_t size, uint64_t alignment) {
  auto* copy = static_cast<char*>(AllocateFromArena(size, alignment));
  if (!copy) return nullptr;
  std::memcpy(copy, source, size);
  // 100 bytes at an alignment of 64 get 28 zeros behind them. These are not counted as used, so a
  // later piece may begin among them and overwrite them.
  std::memset(copy + size, 0, base::RoundUp(size, alignment) - size);
  return copy;
}

int RuntimeImp::Fail(int status, std::string cause) {
  cause_ = std::move(cause);
  return status;
}

int RuntimeImp::Fail(int status, const Layer& layer) {
  // The kernel's own reason must be copied first, since the other Fail replaces cause_. Layers are
  // named after their first output.
  const std::string refusal = cause_.empty() ? "" : " (" + cause_ + ")";
  return Fail(status, std::string(layer.row->type) + " '" + tensors_[layer.outputs[0]].name + "': " + Explain(status) +
                          refusal);
}

int RuntimeImp::AddKernel(const KernelEntry& entry) {
  // Otherwise a reason from an earlier call could be attached to this kernel's failure.
  cause_.clear();
  const KernelRow* row = KernelRegistry::Find(entry.type);
  if (!row) return Fail(kInvalidData, "unknown kernel type " + entry.type);
  if (!CountFits(entry.inputs.size(), row->min_inputs, row->max_inputs) ||
      !CountFits(entry.outputs.size(), row->outputs == kMany ? 1 : row->outputs, row->outputs))
    return Fail(kInvalidData, entry.type + ": wrong number of tensors");
  // The layer joins the list at the very end, so a refused kernel leaves layers_ as it was.
  Layer layer{row, row->make(), entry.inputs, entry.outputs};
  // The kernel keeps addresses of tensors. They hold because tensors_ is a deque, which does not
  // move its elements when more are appended.
  for (uint32_t index : entry.inputs) layer.kernel->inputs_.push_back(&tensors_[index]);
  for (uint32_t index : entry.outputs) layer.kernel->outputs_.push_back(&tensors_[index]);
  // Must come before Init, which reads constants through the runtime. The layouts are checked
  // before it too, so Init can build on them.
  layer.kernel->runtime_ = this;
  if (!Fits(row->layouts, layer.kernel->inputs_, layer.kernel->outputs_))
    return Fail(kInvalidData, entry.type + ": tensors of a form that it does not take");
  int status = layer.kernel->Init(entry.words.data(), 4 * entry.words.size());
  if (status == kOk) status = layer.kernel->Reshape();
  if (status != kOk) return Fail(status, layer);
  layers_.push_back(std::move(layer));
  return kOk;
}

int RuntimeImp::Load(const void* container, uint64_t size) {
  NetworkDescription network;
  if (int status = ReadContainer(container, size, &network, &cause_)) return status;
  for (const StoredConstant& constant : network.constants) AddConstant(constant);
  for (RuntimeTensor& tensor : network.tensors) AddTensor(std::move(tensor));
  for (const KernelEntry& entry : network.kernels) {
    std::vector<Dims> declared;
    // AddKernel lets the kernel compute its output extents and so overwrites the declared ones,
    // which are set aside here to be compared afterwards.
    for (uint32_t output : entry.outputs) declared.push_back(tensors_[output].dims);
    if (int status = AddKernel(entry)) return status;
    for (size_t i = 0; i < declared.size(); ++i)
      if (tensors_[entry.outputs[i]].dims != declared[i])
        return Fail(kInvalidData, "other extents than declared: " + tensors_[entry.outputs[i]].name);
  }
  inputs_ = network.inputs;
  outputs_ = network.outputs;
  for (const auto* list : {&inputs_, &outputs_})
    for (uint32_t index : *list) tensors_[index].keep = true;
  if (int status = Prepare()) return status;
  return PlanAgain();
}

int RuntimeImp::Prepare() {
  if (arena_planned_ + heap_weights_ > kMaxBlockBytes) return Fail(kInvalidData, "too many weights");
  // Weights are also read in whole vectors and cleared up to the next multiple of their alignment.
  arena_ = Block(base::RoundUp<uint64_t>(arena_planned_, 128) + 128);
  for (Layer& layer : layers_)
    if (int status = layer.kernel->Prepare()) return Fail(status, layer);
  // Comes after the last kernel has prepared, since until then constants may still be read.
  constants_.Close();
  return kOk;
}

// Finds the layers that can work together.
struct RuntimeImp::WorkSharing {
  explicit WorkSharing(const RuntimeImp& net)
      : layers(net.layers_),
        tensors(net.tensors_),
        readers(tensors.size()),
        maker(tensors.size(), kNoLayer),
        work(layers.size()) {
    for (uint32_t i = 0; i < layers.size(); ++i) {
      work[i].step = i;
      // A layer that reads a tensor twice, as in x + x, counts twice, so that tensor does not pass
      // through.
      for (uint32_t input : layers[i].inputs) ++readers[input];
      for (uint32_t output : layers[i].outputs) maker[output] = i;
    }
  }

  // A layer made it for one other alone.
  bool PassesThrough(uint32_t tensor) const {
    // Network inputs have no maker and fail here, which also makes maker[tensor] a valid index for
    // those who ask first.
    return maker[tensor] != kNoLayer && readers[tensor] == 1 && !tensors[tensor].keep;
  }

  // Only the channels of one image, in whole blocks, lie one behind the other.
  bool CanLieIn(const RuntimeTensor& whole, uint32_t part) const {
    const int64_t channels = tensors[part].dims[1];
    // A part whose channels are no multiple of 4 would leave the next one starting inside a
    // vector. Parts with as many channels as the whole are joined along another axis or stand
    // alone. A part that is itself such a concatenation is refused, so places never nest.
    return PassesThrough(part) && !work[maker[part]].in_place && channels % 4 == 0 && channels < whole.dims[1] &&
           whole.dims[0] == 1 && !whole.keep;
  }

  void ShareConcatenation(uint32_t i) {
    const RuntimeTensor& whole = tensors[layers[i].outputs[0]];
    // One unsuitable part is enough to make the concatenation copy as usual.
    work[i].in_place = std::ranges::all_of(layers[i].inputs, [&](uint32_t part) { return CanLieIn(whole, part); });
  }

  bool ActivationFollows(uint32_t addition) const {
    const uint32_t sum = layers[addition].outputs[0], next = addition + 1;
    // The activation must be the very next layer, so nothing can run between the sum and its use.
    return next < layers.size() && layers[next].row->role == Role::kActivation && layers[next].inputs[0] == sum &&
           PassesThrough(sum);
  }

  // The last product that can add the other addend to its own result.
  uint32_t FindProduct(const std::vector<uint32_t>& addends) const {
    uint32_t product = kNoLayer;
    for (uint32_t addend : addends)
      if (PassesThrough(addend) && layers[maker[addend]].kernel->CanAdd()) product = maker[addend];
    return product;
  }

  // With the activation behind it and the product before it, as far as these can take part.
  void ShareAddition(uint32_t i) {
    const std::vector<uint32_t>& addends = layers[i].inputs;
    // Addends of different extents are left to the addition's own kernel.
    if (tensors[addends[0]].dims != tensors[addends[1]].dims) return;
    const bool activated = ActivationFollows(i);
    const uint32_t last = activated ? i + 1 : i;
    // A product can finish the chain only if the activation can be expressed as a rectifier.
    // Otherwise the activation's kernel takes the two addends itself.
    const bool product_can_finish = !activated || layers[last].kernel->AsRectifier();
    const uint32_t product = product_can_finish ? FindProduct(addends) : kNoLayer;
    if (!activated && product == kNoLayer) return;
    // The last layer does the work for the chain. With a convolution at 3, its addition at 5 and a
    // rectifier at 6, layers 3 and 5 get step 6 and are skipped, while layer 6 remembers 5 as
    // addition and 3 as product.
    work[i].step = last;
    if (product != kNoLayer) work[product].step = last;
    work[last] = {.step = last, .addition = i, .product = product};
  }

  const std::vector<Layer>& layers;
  const std::deque<RuntimeTensor>& tensors;
  std::vector<uint32_t> readers, maker;  // of each tensor: how many layers read it, and which one makes it
  std::vector<Work> work;                // of each layer
};

std::vector<RuntimeImp::Work> RuntimeImp::ShareOutWork() const {
  WorkSharing sharing(*this);
  for (uint32_t i = 0; i < layers_.size(); ++i) {
    if (layers_[i].row->role == Role::kConcatenation) sharing.ShareConcatenation(i);
    if (layers_[i].row->role == Role::kAddition) sharing.ShareAddition(i);
  }
  return std::move(sharing.work);
}

// A tensor needs its memory from the step that computes it to the last one that reads it, a kept one always, and one
// inside a chain never. One inside a concatenation lives in that one's memory, which is needed from the first of them.
std::vector<Lifetime> RuntimeImp::Lifetimes(const std::vector<Work>& work) const {
  constexpr uint32_t kAlways = ~0u;
  std::vector<Lifetime> lives;
  for (const RuntimeTensor& tensor : tensors_) {
    // 400 bytes of values become 464 with the spare 64 and are rounded up to 512.
    const auto bytes = base::RoundUp<uint64_t>(tensor.PaddedBytes() + 64, 128);
    lives.push_back({.size = bytes, .first = 0, .last = tensor.keep ? kAlways : 0});
  }
  for (uint32_t i = 0; i < layers_.size(); ++i) {
    const Layer& layer = layers_[i];
    const uint32_t step = work[i].step;
    for (uint32_t output : layer.outputs) {
      Lifetime& life = lives[output];
      if (!tensors_[output].keep) life = {.size = life.size, .first = step, .last = step};
      // A layer that was moved to a later step writes no output of its own, so its tensor takes no
      // room.
      if (step != i) life.size = 0;
    }
    // The step and not the layer's index: what a product reads must last until the chain runs,
    // which can be several layers later.
    for (uint32_t input : layer.inputs) lives[input].last = std::max(lives[input].last, step);
    if (!work[i].in_place) continue;
    Lifetime& whole = lives[layer.outputs[0]];
    for (uint32_t part : layer.inputs) {
      // The memory of the whole must be there when the first part is written, long before the
      // concatenation's own turn.
      whole.first = std::min(whole.first, lives[part].first);
      lives[part].size = 0;
    }
  }
  return lives;
}

int RuntimeImp::PlanAgain() {
  const std::vector<Work> work = ShareOutWork();
  std::vector<Lifetime> lives = Lifetimes(work);
  const uint64_t total = PlanMemory(lives);
  uint64_t scratch = 0;
  // The layers run one at a time and share the scratch, so the largest demand counts, not the sum.
  for (const Layer& layer : layers_) scratch = std::max(scratch, layer.kernel->ScratchSize());
  if (total > kMaxBlockBytes || scratch > kMaxBlockBytes - 128)
    return Fail(kInvalidData, "tensors or scratch of 2 GB and more");

  // Nothing has changed so far, and nothing does until all memory is there: a failure leaves the old plan in force.
  Block activations, new_scratch;
  // Blocks grow but do not shrink here; a smaller plan reuses what is there.
  if (total > activations_.size()) activations = Block(total);
  if (scratch + 128 > scratch_.size()) new_scratch = Block(scratch + 128);
  const bool fresh = static_cast<bool>(activations);
  if (fresh) activations_ = std::move(activations);
  if (new_scratch) scratch_ = std::move(new_scratch);
  for (size_t i = 0; i < lives.size(); ++i) {
    tensors_[i].data = activations_.data() + lives[i].offset;
    // In reused memory a kept tensor may now lie where others were, so it is cleared. What callers
    // wrote into the inputs does not survive a new plan.
    if (tensors_[i].keep && !fresh) std::memset(tensors_[i].data, 0, lives[i].size);
  }
  for (size_t i = 0; i < layers_.size(); ++i) {
    layers_[i].work = work[i];
    if (!work[i].in_place) continue;
    float* place = tensors_[layers_[i].outputs[0]].Data();
    for (uint32_t part : layers_[i].inputs) {
      // Replaces the address given above, so it has to follow that loop. Parts of 8 and 4 channels
      // with 2x2 pixels start at floats 0 and 32 of the whole.
      tensors_[part].data = place;
      place += tensors_[part].PaddedElements();
    }
  }
  planned_ = true;
  return kOk;
}

void RuntimeImp::ReleaseMemory() {
  activations_ = {};
  scratch_ = {};
  // Tensors still hold their old addresses until the next plan sets them. The weights in the arena
  // stay.
  planned_ = false;
}

int RuntimeImp::SetInputShapes(std::span<const Dims> shapes) {
  if (shapes.empty()) return Fail(kBadShape, "no shapes");
  for (const Dims& dims : shapes)
    if (std::ranges::min(dims) < 1) return Fail(kBadShape, "an extent below 1");
  if (shapes.size() != inputs_.size()) return Fail(kInvalidData, "another number of shapes than of inputs");
  // The same shapes again cost nothing, and the contents of the tensors stay.
  if (std::ranges::equal(shapes, inputs_, {}, {}, [&](uint32_t index) { return tensors_[index].dims; })) return kOk;

  std::vector<Dims> old;
  // Extents of all tensors, not just the inputs, because reshaping the layers changes those behind
  // them as well.
  for (const RuntimeTensor& tensor : tensors_) old.push_back(tensor.dims);
  int status = kOk;
  try {
    for (size_t i = 0; i < shapes.size() && status == kOk; ++i) {
      status = tensors_[inputs_[i]].SetDims(shapes[i]);
      if (status != kOk) Fail(status, "an extent beyond the limits");
    }
    if (status == kOk) status = Reshape(old);
    if (status == kOk) status = PlanAgain();
  } catch (const std::bad_alloc&) {
    status = Fail(kNoMemory, Explain(kNoMemory));
  }
  if (status == kOk) return kOk;
  // The extents go back first, since the kernels compute from them. The memory needs no repair:
  // PlanAgain changes it only once nothing can fail any more.
  for (size_t i = 0; i < old.size(); ++i) tensors_[i].dims = old[i];
  for (Layer& layer : layers_) layer.kernel->Reshape();  // what they keep of the shapes comes back as well
  return status;
}

int RuntimeImp::Reshape(const std::vector<Dims>& old) {
  cause_.clear();
  for (Layer& layer : layers_) {
    const int fixed = layer.row->fixed == Fixed::kImage ? 3 : layer.row->fixed == Fixed::kChannels ? 1 : 0;
    const uint32_t input = layer.inputs[0];
    // Compares from the channels on, so the number of images may change. A fully connected layer
    // made for 8x4x4 takes 2 images instead of 1, but not 8x5x5. Layers before this one have
    // already set the new extents of its input.
    if (!std::equal(&old[input][1], &old[input][1] + fixed, &tensors_[input].dims[1])) return Fail(kBadShape, layer);
    if (int status = layer.kernel->Reshape()) return Fail(status, layer);
  }
  return kOk;
}

int RuntimeImp::Keep(RuntimeTensor& tensor) {
  if (tensor.keep) return kOk;
  // Set before planning, because a kept tensor may no longer vanish inside a chain or a
  // concatenation. If the plan fails, the flag is taken back and the old plan goes on.
  tensor.keep = true;
  int status = kNoMemory;
  try {
    status = PlanAgain();
  } catch (const std::bad_alloc&) {
    Fail(status, Explain(status));
  }
  if (status != kOk) tensor.keep = false;
  return status;
}

void RuntimeImp::ExecuteChain(size_t last) {
  const Layer& layer = layers_[last];
  const std::vector<uint32_t>& addends = layers_[layer.work.addition].inputs;
  if (layer.work.product == kNoLayer) {
    layer.kernel->ExecuteOnSum(tensors_[addends[0]].Data(), tensors_[addends[1]].Data());
    return;
  }
  const Layer& product = layers_[layer.work.product];
  // The product's own output was not computed; the kernel adds the other tensor to its result
  // instead.
  const uint32_t other = addends[0] == product.outputs[0] ? addends[1] : addends[0];
  // Without an activation the last layer is the addition itself, and a default Rectifier goes
  // along if its kernel names none.
  const Addition addition{.addend = tensors_[other].Data(), .then = layer.kernel->AsRectifier().value_or(Rectifier{})};
  // The result goes straight to the output of the last layer, so neither the product nor the bare
  // sum is stored.
  product.kernel->ExecuteAndAdd(addition, tensors_[layer.outputs[0]].Data());
}

int RuntimeImp::Execute(size_t i) {
  Layer& layer = layers_[i];
  // Either a later layer does this one's work, or it is a concatenation whose parts were already
  // written in place.
  if (layer.work.step != i || layer.work.in_place) return kOk;
  if (layer.work.addition != kNoLayer) {
    ExecuteChain(i);
  } else if (int status = layer.kernel->Execute()) {
    return Fail(status, layer);
  }
  // Done after each layer that computes, so that the next one finds zeros in the padding.
  for (uint32_t output : layer.outputs) ClearPadding(tensors_[output]);
  return kOk;
}

int RuntimeImp::Run() {
  if (int status = Plan()) return status;
  cause_.clear();
  for (size_t i = 0; i < layers_.size(); ++i)
    if (int status = Execute(i)) return status;
  return kOk;
}

RuntimeImp::Layer* RuntimeImp::FindLayer(const std::string& output) {
  const auto makes = [&](const Layer& layer) {
    // Any output identifies its layer, not just the first.
    return std::ranges::any_of(layer.outputs, [&](uint32_t index) { return tensors_[index].name == output; });
  };
  const auto found = std::ranges::find_if(layers_, makes);
  return found == layers_.end() ? nullptr : &*found;
}

int RuntimeImp::RunRange(std::span<const std::string> starts, std::span<const std::string> ends) {
  if (starts.empty() || ends.empty()) return kOk;
  if (int status = Plan()) return status;
  for (Layer& layer : layers_) layer.selected = false;
  const auto any = [&](const std::vector<uint32_t>& tensors) {
    return std::ranges::any_of(tensors, [&](uint32_t index) { return marks_[index]; });
  };
  const auto mark = [&](const std::vector<uint32_t>& tensors) {
    for (uint32_t index : tensors) marks_[index] = true;
  };

  // What the starts reach, then of that what reaches the ends.
  for (const std::string& name : starts) {
    Layer* layer = FindLayer(name);
    if (!layer) return Fail(kInvalidData, "no layer is named " + name);
    layer->selected = true;
  }
  marks_.assign(tensors_.size(), false);
  // One pass is enough if a tensor's maker stands before its readers. In a chain A, B, C, D
  // started at B this selects B, C and D.
  for (Layer& layer : layers_) {
    layer.selected = layer.selected || any(layer.inputs);
    if (layer.selected) mark(layer.outputs);
  }
  marks_.assign(tensors_.size(), false);
  for (const std::string& name : ends) {
    const Layer* layer = FindLayer(name);
    if (!layer) return Fail(kInvalidData, "no layer is named " + name);
    mark(layer->outputs);
  }
  // Backwards from the ends. With C as the end, C, B and A are needed; D drops out here, and A was
  // not selected before, so B and C remain.
  for (size_t i = layers_.size(); i-- > 0;) {
    if (any(layers_[i].outputs))
      mark(layers_[i].inputs);
    else
      layers_[i].selected = false;
  }

  marks_.assign(tensors_.size(), false);
  bool some = false;
  for (const Layer& layer : layers_) {
    if (!layer.selected) continue;
    // Each input must be made earlier within the range or be kept. Other tensors may have lost
    // their memory to later ones in the last run. This is checked for the whole range before any
    // layer runs.
    for (uint32_t index : layer.inputs)
      if (!marks_[index] && !tensors_[index].keep)
        return Fail(kInvalidData, "the range reads a tensor whose memory was used again: " + tensors_[index].name);
    mark(layer.outputs);
    some = true;
  }
  if (!some) return Fail(kInvalidData, "no layer lies between the starts and the ends");
  cause_.clear();
  for (size_t i = 0; i < layers_.size(); ++i)
    if (layers_[i].selected)
      if (int status = Execute(i)) return status;
  return kOk;
}

}  // namespace vrk
