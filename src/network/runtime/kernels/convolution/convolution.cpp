/*
 * Runs each convolution through a constant row of function pointers that says how one member
 * checks, sizes, packs and computes, while ConvKernel does what they share. Init reads and checks
 * the parameter words and reserves memory, Reshape works out the output extents, Prepare puts
 * weights and bias where the routines read them, and Execute picks a routine by border and
 * activation. They share shape_: Init fills in the words and channels, Reshape the extents. So
 * Init comes first, and Execute needs both Reshape and Prepare done.
 */
#include "network/runtime/kernels/convolution/convolution.h"

#include "network/runtime/kernels/convolution/deconv.h"
#include "network/runtime/kernels/convolution/depthwise.h"
#include "network/runtime/kernels/convolution/direct_conv.h"
#include "network/runtime/kernels/convolution/gemm_conv.h"
#include "network/runtime/kernels/convolution/gemm_direct.h"
#include "network/runtime/kernels/convolution/tile_gemm_cto4c.h"

namespace vrk {

// The third routine stays null, so Find answers null for kRelu6. The border word is unread, so
// Find takes the border as zeros whatever the word holds.
constexpr ConvMember kConvDepthwise = {
    .fits = DepthwiseFits,
    .weight_bytes = DepthwiseWeightSize,
    .pack = DepthwisePackWeights,
    .scratch_bytes = DepthwiseScratchSize,
    .run = {{DepthwiseForward, DepthwiseForwardRelu}},
};
constexpr ConvMember kConvDirect = {
    .tuning_words = 3,
    .fits = DirectConvFits,
    .weight_bytes = DirectConvWeightSize,
    .pack = DirectConvPackWeights,
    .scratch_bytes = DirectConvScratchSize,
    .border_word = BorderWord::kRead,
    .run = {{DirectConvForward, DirectConvForwardRelu}, {DirectConvForwardReflect, DirectConvForwardReflectRelu}},
    .mirrors = DirectConvMirrors,
};
constexpr ConvMember kConvDirectCto4c = {
    .tuning_words = 3,
    .fits = DirectConvCto4cFits,
    .weight_bytes = DirectConvCto4cWeightSize,
    .pack = DirectConvCto4cPackWeights,
    .scratch_bytes = DirectConvCto4cScratchSize,
    .border_word = BorderWord::kRead,
    .run = {{DirectConvCto4cForward, DirectConvCto4cForwardRelu},
            {DirectConvCto4cForwardReflect, DirectConvCto4cForwardReflectRelu}},
};
// With a converter set, stored weights are never computed with directly: Prepare either packs raw
// ones or repacks stored ones into the arena.
constexpr ConvMember kConvGemm = {
    .tuning_words = 3,
    .dilation = Dilation::kAny,
    .fits = GemmConvFits,
    .weight_bytes = GemmConvPackedWeightSize,
    .pack = GemmConvPackWeights,
    .scratch_bytes = GemmConvScratchSize,
    .run = {{GemmConvForward, GemmConvForwardRelu, GemmConvForwardRelu6}},
    .stored = {.bytes = GemmConvStoredWeightSize, .convert = GemmConvRepack},
};
constexpr ConvMember kConvGemmDirect = {
    .alignment = 64,
    .fits = GemmDirectFits,
    .weight_bytes = GemmDirectWeightSize,
    .pack = GemmDirectPackWeights,
    .run = {{GemmDirectForward, GemmDirectForwardRelu, GemmDirectForwardRelu6}},
    .run_and_add = GemmDirectForwardAndAdd,
};
// Takes the same stored form as kConvGemm, through the same converter, but the repacked copy lives
// on the heap and belongs to the kernel.
constexpr ConvMember kConvTileGemm = {
    .tuning_words = 3,
    .place = Place::kHeap,
    .dilation = Dilation::kAny,
    .fits = TiledGemmConvFits,
    .weight_bytes = TiledGemmConvWeightSize,
    .pack = TiledGemmConvPackWeights,
    .scratch_bytes = TiledGemmConvScratchSize,
    .border_word = BorderWord::kRead,
    .run = {{TiledGemmConvForward, TiledGemmConvForwardRelu}},
    .stored = {.bytes = GemmConvStoredWeightSize, .convert = GemmConvRepack},
};
// Without a converter and on the heap, weights that are not raw are used where they are stored,
// with no copy.
constexpr ConvMember kConvTileGemmCto4c = {
    .tuning_words = 3,
    .place = Place::kHeap,
    .dilation = Dilation::kAny,
    .fits = TiledGemmCto4cFits,
    .weight_bytes = TiledGemmCto4cWeightSize,
    .pack = TiledGemmCto4cPackWeights,
    .scratch_bytes = TiledGemmCto4cScratchSize,
    .border_word = BorderWord::kRead,
    .run = {{TiledGemmCto4cForward, TiledGemmCto4cForwardRelu}},
};
// For this direction raw_weights_ is false, so Prepare goes through DeconvRepack.
constexpr ConvMember kDeconv = {
    .fits = DeconvFits,
    .weight_bytes = DeconvWeightSize,
    .pack = DeconvPackWeights,
    .scratch_bytes = DeconvWorkspaceSize,
    .run = {{DeconvForward}},
    .stored = {.bytes = DeconvPackedWeightSize, .convert = DeconvRepack},
    .direction = ConvMember::kTransposedPacked,
};
constexpr ConvMember kDeconvOriginalFilter = {
    .fits = DeconvFits,
    .weight_bytes = DeconvWeightSize,
    .pack = DeconvPackWeights,
    .scratch_bytes = DeconvWorkspaceSize,
    .run = {{DeconvForward}},
    .direction = ConvMember::kTransposedRaw,
};
constexpr ConvMember kDeconvWithGroup = {
    .fits = DeconvGroupFits,
    .weight_bytes = DeconvWeightSize,
    .pack = DeconvPackWeights,
    .scratch_bytes = DeconvGroupWorkspaceSize,
    .run = {{DeconvGroupForward}},
    .direction = ConvMember::kTransposedRaw,
    .bias_optional = true,
};

// Dilation counts only along an axis with more than one tap: a 1 x 3 filter with dilation_h 2 and
// dilation_w 1 is not dilated, and a member with Dilation::kNone can still take it.
bool ConvMember::Takes(const ConvShape& s) const {
  const bool dilated = (s.kernel_h > 1 && s.dilation_h > 1) || (s.kernel_w > 1 && s.dilation_w > 1);
  return fits(s) && (dilation == Dilation::kAny || !dilated);
}

ConvRun ConvMember::Find(const ConvShape& s) const {
  // Unsigned on purpose: an activation of -1 turns into 4294967295, so the one comparison below
  // rejects negative and too large values before they index `run`.
  const uint32_t border = border_word == BorderWord::kRead ? s.border : kZeroBorder, activation = s.activation;
  if (border > kMirroredBorder || activation > kRelu6) return nullptr;
  return border == kMirroredBorder && mirrors && !mirrors(s) ? nullptr : run[border][activation];
}

int ConvKernel::Init(const uint32_t* words, uint32_t bytes) {
  // Behind the common words: tuning words, the indices of weights and bias, and perhaps whether the weights are raw.
  constexpr uint32_t kTuningAt = sizeof(ConvWords) / 4;
  // With three tuning words these indices are 13 + 3 = 16 for the weights, 17 for the bias and 18
  // for the raw flag. The flag may be missing, so 18 words are enough.
  const uint32_t weights_at = kTuningAt + member_.tuning_words, bias_at = weights_at + 1, raw_at = bias_at + 1;
  const uint32_t count = bytes / 4;
  if (count < raw_at) return kInvalidData;
  ConvShape& s = shape_;
  ReadParams<ConvWords>(words, bytes, &s);
  std::memcpy(s.tuning, words + kTuningAt, 4 * member_.tuning_words);
  // A forward convolution without the flag word has packed weights. Transposed members take the
  // answer from their row.
  raw_weights_ = member_.direction == ConvMember::kForward ? count > raw_at && words[raw_at]
                                                           : member_.direction == ConvMember::kTransposedRaw;

  // Must come before the remainders by s.group below, which would otherwise divide by zero.
  for (int32_t one_or_more :
       {s.kernel_h, s.kernel_w, s.stride_h, s.stride_w, s.dilation_h, s.dilation_w, s.group, s.outputs})
    if (one_or_more < 1) return kInvalidData;
  for (int i = 0; i < member_.tuning_words; ++i)
    if (s.tuning[i] < 1) return kInvalidData;
  // With these bounds and those of the tensors, every size and offset of a member fits into 64 bits.
  for (int32_t distance : {s.pad_h, s.pad_w, s.stride_h, s.stride_w, s.dilation_h, s.dilation_w})
    if (distance < 0 || distance >= 1 << 15) return kInvalidData;
  s.c = static_cast<int32_t>(Input().dims[1]);
  // From here on GroupInputs() and GroupOutputs() divide without a remainder.
  if (s.c % s.group || s.outputs % s.group) return kInvalidData;

  const bool arena = member_.place == Place::kArena;
  const uint32_t bias = words[bias_at];
  const bool no_bias = bias == ~0u && member_.bias_optional;
  // The second argument is false only for a heap member that computes with the stored weights
  // themselves. weights_ then points into that data, so the data must stay valid as long as the
  // kernel runs.
  stored_weights_ = runtime().GetConstantFloatEx(words[weights_at], arena || !UsesStoredWeights());
  if (!no_bias) stored_bias_ = runtime().GetConstantFloatEx(bias, arena);
  // Floats in a raw filter, tested after each factor so that an oversized product is given up
  // early. 64 outputs, 32 inputs per group and 3 x 3 taps give 18432.
  int64_t raw_count = s.outputs;
  for (int32_t factor : {s.GroupInputs(), s.kernel_h, s.kernel_w}) {
    raw_count *= factor;
    if (raw_count > kMaxElements) return kInvalidData;
  }
  if (!member_.Takes(s) || (!no_bias && stored_bias_.count < uint32_t(s.outputs))) return kInvalidData;
  // A row without a stored size of its own is stored just as it is packed, so the packed size is
  // what the container has to hold.
  const auto stored_bytes = member_.stored.bytes ? member_.stored.bytes : member_.weight_bytes;
  if (stored_weights_.count * 4ull < (raw_weights_ ? 4ull * raw_count : stored_bytes(s))) return kInvalidData;
  // Prepare asks the arena for these same sizes and alignments, so change both places together.
  // Heap members use the bias in place and reserve nothing for it.
  if (arena) {
    runtime().ReserveArena(member_.weight_bytes(s), member_.alignment);
    runtime().ReserveArena(s.outputs * 4ull, 64);
  } else if (!UsesStoredWeights()) {
    runtime().CountHeapWeights(member_.weight_bytes(s));
  }
  return kOk;
}

int ConvKernel::Reshape() {
  ConvShape& s = shape_;
  const auto [n, c, h, w] = Input().dims;
  // Forward: 224 pixels, kernel 3, pad 1 and stride 2 leave room 223, and 223 / 2 + 1 = 112.
  // Transposed: 112 pixels, kernel 4, pad 1 and stride 2 give 4 + 111 * 2 - 2 = 224.
  const auto extent = [&](int64_t in, int64_t kernel, int64_t pad, int64_t stride, int64_t dilation) {
    const int64_t window = (kernel - 1) * dilation + 1;
    if (member_.direction != ConvMember::kForward) return window + (in - 1) * stride - 2 * pad;
    const int64_t room = in + 2 * pad - window;
    // A mirrored border must be narrower than the plane. This matters only to members that have a
    // mirrored routine.
    const bool no_mirror = member_.run[kMirroredBorder][0] && s.border == kMirroredBorder && pad >= in;
    // Negative room needs its own case because division truncates toward zero: -1 / 2 + 1 would
    // give an extent of 1.
    return room < 0 || no_mirror ? 0 : room / stride + 1;  // no extent: kBadShape
  };
  const int64_t out_h = extent(h, s.kernel_h, s.pad_h, s.stride_h, s.dilation_h);
  const int64_t out_w = extent(w, s.kernel_w, s.pad_w, s.stride_w, s.dilation_w);
  // Done before the shape is touched, so a failure leaves the former extents in shape_.
  if (int status = Output().SetDims(n, s.outputs, out_h, out_w)) return status;
  s.n = n;
  s.h = h;
  s.w = w;
  s.out_h = out_h;
  s.out_w = out_w;
  return kOk;
}

int ConvKernel::Prepare() {
  const bool arena = member_.place == Place::kArena;
  const uint64_t size = member_.weight_bytes(shape_), bias_size = shape_.outputs * 4ull;
  if (UsesStoredWeights()) {
    weights_ = arena ? static_cast<float*>(runtime().CopyToArena(stored_weights_.data, size, member_.alignment))
                     : stored_weights_.data;
  } else {
    float* packed = static_cast<float*>(arena ? runtime().AllocateFromArena(size, member_.alignment)
                                              : base::AlignedMalloc(size, member_.alignment));
    if (!packed) return kNoMemory;
    // The kernel owns only heap memory. Packed weights in the arena are not freed here.
    if (!arena) own_weights_.reset(packed);
    (raw_weights_ ? member_.pack : member_.stored.convert)(shape_, stored_weights_.data, packed);
    weights_ = packed;
  }
  if (!stored_bias_.data)  // none: zeros
    bias_ = static_cast<float*>(runtime().AllocateFromArena(bias_size, 64));
  else
    bias_ = arena ? static_cast<float*>(runtime().CopyToArena(stored_bias_.data, bias_size, 64)) : stored_bias_.data;
  return weights_ && bias_ ? kOk : kNoMemory;
}

int ConvKernel::Execute() {
  // Init does not call Find, so a border or activation without a routine shows up only here, as
  // kRejectedValue.
  const ConvRun run = member_.Find(shape_);
  return run ? run(shape_, {Input().Data(), weights_, bias_, Scratch(), Output().Data()}) : kRejectedValue;
}

// Call it only when CanAdd() holds, since run_and_add is null for other members. The result goes
// to the caller's `out`, not to Output().
void ConvKernel::ExecuteAndAdd(const Addition& addition, float* out) {
  member_.run_and_add(shape_, {Input().Data(), weights_, bias_, Scratch(), out}, addition);
}

}  // namespace vrk
