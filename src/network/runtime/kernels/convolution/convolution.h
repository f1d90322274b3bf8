// The convolution kernels: one class, and one row of differences for each member of the family.
#pragma once

#include <cstdint>
#include <memory>

#include "base/memory.h"
#include "network/runtime/kernel.h"

namespace vrk {

enum Activation : int32_t { kNoActivation, kRelu, kRelu6 };
enum Border : int32_t { kZeroBorder, kMirroredBorder };

struct ConvWords {  // the first 13 parameter words, in stored order
  int32_t kernel_h = 1, kernel_w = 1;
  int32_t pad_h = 0, pad_w = 0;
  int32_t stride_h = 1, stride_w = 1;
  int32_t group = 1;
  int32_t activation = kNoActivation;
  int32_t dilation_h = 1, dilation_w = 1;
  int32_t border = kZeroBorder;
  int32_t outputs = 1;  // output channels
  int32_t flag = 0;     // stored, never read
};

// What the tuning words mean to each kind of member.
struct ProductTuning {  // a block of a matrix product
  int32_t rows, columns, depth;
};
struct DirectTuning {
  int32_t channels;    // of the input, for one call of a kernel
  int32_t rows, cols;  // of an output tile
};
struct WinogradTuning {
  int32_t rows, cols;       // limits of a block of the input
  int32_t inputs, outputs;  // channels of one product
};

// One convolution: all that the members' routines are told.
struct ConvShape : ConvWords {
  int32_t tuning[4] = {};  // the member's own words
  int32_t n = 1, c = 1, h = 1, w = 1;
  int32_t out_h = 1, out_w = 1;

  ProductTuning Block() const { return {tuning[0], tuning[1], tuning[2]}; }
  DirectTuning Tile() const { return {tuning[0], tuning[1], tuning[2]}; }
  WinogradTuning Limits() const { return {tuning[0], tuning[1], tuning[2], tuning[3]}; }

  int64_t Pixels() const { return int64_t{h} * w; }
  int64_t OutPixels() const { return int64_t{out_h} * out_w; }
  int32_t Taps() const { return kernel_h * kernel_w; }
  int32_t GroupInputs() const { return c / group; }
  int32_t GroupOutputs() const { return outputs / group; }
};

struct ConvData {
  const float* in;
  const float* weights;  // packed
  const float* bias;     // four more values can be read
  float* scratch;
  float* out;
};

enum class Place : uint8_t { kArena, kHeap };  // where packed weights live
enum class BorderWord : uint8_t { kRead, kUnread };
enum class Dilation : uint8_t { kNone, kAny };

// A Status. Every member computes into `out` only.
using ConvRun = int (*)(const ConvShape&, const ConvData&);

// Packed weights in a container may have another form than the one that is computed with.
struct StoredWeights {
  uint64_t (*bytes)(const ConvShape&) = nullptr;
  void (*convert)(const ConvShape&, const float* stored, float* packed) = nullptr;
};

struct ConvMember {
  int tuning_words = 0;
  Place place = Place::kArena;
  int alignment = 128;  // of the weights
  Dilation dilation = Dilation::kNone;
  bool (*fits)(const ConvShape&);                                   // the convolution and its tuning words
  uint64_t (*weight_bytes)(const ConvShape&);                       // packed
  void (*pack)(const ConvShape&, const float* raw, float* packed);  // raw: output, input of the group, row, column
  uint64_t (*scratch_bytes)(const ConvShape&) = nullptr;            // null: none
  BorderWord border_word = BorderWord::kUnread;                     // unread: always zeros
  ConvRun run[2][3];                            // by border and activation; null: the member cannot compute it
  bool (*mirrors)(const ConvShape&) = nullptr;  // whether the border can be mirrored; null: as `run` says
  StoredWeights stored = {};
  // Transposed convolutions: the output is what a convolution would read. Raw weights: input, output of the group, row,
  // column. Nothing behind the indices says whether they are raw.
  enum : uint8_t { kForward, kTransposedRaw, kTransposedPacked } direction = kForward;
  bool bias_optional = false;                                                         // index ~0: none
  void (*run_and_add)(const ConvShape&, const ConvData&, const Addition&) = nullptr;  // in place of an activation

  bool Takes(const ConvShape&) const;    // whether it fits, also with its dilation
  ConvRun Find(const ConvShape&) const;  // null: the member cannot compute this border or activation
};

class ConvKernel final : public RuntimeKernel {
 public:
  explicit ConvKernel(const ConvMember& member) : member_(member) {}

  int Init(const uint32_t* words, uint32_t bytes) override;
  int Reshape() override;
  uint64_t ScratchSize() override { return member_.scratch_bytes ? member_.scratch_bytes(shape_) : 0; }
  int Prepare() override;
  int Execute() override;
  bool CanAdd() const override { return member_.run_and_add && shape_.activation == kNoActivation; }
  void ExecuteAndAdd(const Addition& addition, float* out) override;

 private:
  bool UsesStoredWeights() const { return !raw_weights_ && !member_.stored.convert; }

  const ConvMember& member_;
  ConvShape shape_;
  bool raw_weights_ = false;  // stored ones, still to be packed
  ConstantView stored_weights_, stored_bias_;
  base::FreePtr<float> own_weights_;
  const float* weights_ = nullptr;
  const float* bias_ = nullptr;
};

template <const ConvMember& kMember>
std::unique_ptr<RuntimeKernel> MakeConvolution() {
  return std::make_unique<ConvKernel>(kMember);
}

// The members, by the last part of their type name.
extern const ConvMember kConvDepthwise, kConvDirect, kConvDirectCto4c, kConvGemm, kConvGemmDirect, kConvTileGemm,
    kConvTileGemmCto4c;
extern const ConvMember kDeconv, kDeconvOriginalFilter, kDeconvWithGroup;
extern const ConvMember kConvWinogradB2F3, kConvWinogradB2F5, kConvWinogradB2F5S2, kConvWinogradB3F2, kConvWinogradB4F3,
    kConvWinogradB4F5, kConvWinogradB6F3, kConvWinogradB7F3;

}  // namespace vrk
