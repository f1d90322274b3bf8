/*
 * Describes the four networks as plain lists of layers, without weights. Builder appends layers in
 * the order they run and hands back blob numbers, which later steps take as inputs; from the plane
 * count it keeps for each blob it derives the input size of the next layer. Three networks share
 * the residual body and differ in algorithms, activation and heads, while the fourth is a plain
 * chain driven by a table. Finish moves the result out, so a Builder serves for one network.
 */
#include "network/compiled_nets/architectures.h"

#include <array>
#include <utility>

#include "network/oplib/conv/convolution.h"

namespace qmt::compiled {
namespace {

constexpr uint32_t kGemm = oplib::ConvAlgoGemm, kDirect = oplib::ConvAlgoDirect, kPacked = oplib::ConvAlgoPackedGemm,
                   kWinograd = oplib::ConvAlgoWinogradF2;

// Every step appends a layer and returns its output blob.
class Builder {
 public:
  static constexpr int kInput = 0;

  // Blob 0 exists before any layer: its name here and its 3 planes in channels_ keep both lists
  // indexed by blob number.
  explicit Builder(int side) : net_{.side = side, .blob_names = {"data"}} {}

  int Convolution(int in, int channels, int kernel, int stride, uint32_t algorithm) {
    return Add({.op = Op::kConvolution,
                .inputs = {in},
                .in_channels = channels_[in],
                .channels = channels,
                .kernel = kernel,
                .stride = stride,
                .algorithm = algorithm});
  }
  int Pointwise(int in, int channels, int stride = 1) { return Convolution(in, channels, 1, stride, kPacked); }
  // `pixels`: those of a plane of the input.
  int Full(int in, int outputs, int pixels = 1) {
    return Add({.op = Op::kFull, .inputs = {in}, .in_channels = channels_[in] * pixels, .channels = outputs});
  }
  int Pool(Op op, int in, int window, bool round_up = false) {
    return Add({.op = op,
                .inputs = {in},
                .channels = channels_[in],
                .kernel = window,
                .stride = window,
                .round_up = round_up});
  }
  int Concat(const std::vector<int>& parts) {
    int channels = 0;
    for (const int part : parts) channels += channels_[part];
    return Add({.op = Op::kConcat, .inputs = parts, .channels = channels});
  }
  int Sum(int a, int b) { return Add({.op = Op::kSum, .inputs = {a, b}, .channels = channels_[a]}); }
  // The operations that keep the channels and have no settings.
  int Then(Op op, int in) { return Add({.op = op, .inputs = {in}, .channels = channels_[in]}); }
  int Relu(int in) { return Then(Op::kRelu, in); }
  // Goes past Add, so no blob is created and later readers of `blob` see the changed values. The
  // layer still takes a number, so from here on blob numbers lag behind layer numbers.
  void InPlace(Op op, int blob) { Append({.op = op, .inputs = {blob}, .output = blob, .channels = channels_[blob]}); }

  // For the last layer and its output.
  int Name(int blob, const char* name) {
    // Renames whichever layer was appended last, so call it directly after the step that made
    // `blob`, before adding another.
    net_.layer_names.back() = name;
    net_.blob_names[blob] = name;
    return blob;
  }
  void ExchangeNames(int a, int b) { std::swap(net_.blob_names[a], net_.blob_names[b]); }

  Architecture Finish(std::vector<int> outputs) {
    net_.outputs = std::move(outputs);
    return std::move(net_);
  }

 private:
  void Append(Layer layer) {
    net_.layers.push_back(std::move(layer));
    net_.layer_names.push_back("layer" + std::to_string(net_.layers.size()));
  }
  int Add(Layer layer) {
    // The number is the count of blobs so far: 1 for the first layer. The plane count must be read
    // before the layer is moved into Append.
    const int blob = static_cast<int>(channels_.size());
    layer.output = blob;
    channels_.push_back(layer.channels);
    Append(std::move(layer));
    net_.blob_names.push_back(net_.layer_names.back());
    return blob;
  }

  Architecture net_;
  std::vector<int> channels_ = {3};  // of each blob
};

// The three residual networks differ in this, and in their heads.
struct Residual {
  bool relu_on_each_branch;  // in place, or else one behind the concatenation
  // For each stage, the algorithm of the 3 x 3 convolutions at stride 1. Those at stride 2 are direct.
  std::array<uint32_t, 4> first_block, other_blocks;
};

struct Block {
  int width;  // of a branch; the output has eight times as many channels
  int stride;
  bool projects;  // its input, before that is added
  uint32_t algorithm;
};

// Three branches side by side, of none, one and two 3 x 3 convolutions, are widened and added to the input.
int AddBlock(Builder& net, int x, const Block& block, bool relu_on_each_branch) {
  const auto [width, stride, projects, algorithm] = block;
  const uint32_t last_algorithm = stride == 2 ? kDirect : algorithm;
  // The branch without a 3 x 3 convolution has half the width. At width 4 the branches give 4 + 4
  // + 2 = 10 planes, which the last pointwise step widens to 32.
  const int a = net.Pointwise(x, width / 2, stride);
  const int b = net.Convolution(net.Relu(net.Pointwise(x, width)), width, 3, stride, last_algorithm);
  int c = net.Convolution(net.Relu(net.Pointwise(x, width)), width, 3, 1, algorithm);
  // Only the second convolution of this branch takes the stride, so all three branches end with
  // equal extents, as Concat needs.
  c = net.Convolution(net.Relu(c), width, 3, stride, last_algorithm);

  if (relu_on_each_branch)
    for (const int branch : {c, b, a}) net.InPlace(Op::kRelu, branch);
  int joined = net.Concat({c, b, a});
  if (!relu_on_each_branch) joined = net.Relu(joined);

  const int widened = net.Pointwise(joined, 8 * width);
  // Sum needs equal shapes. The first block of a stage changes the planes or the extents and so
  // must project; later ones receive the 8 * width planes of the block before.
  const int shortcut = projects ? net.Pointwise(x, 8 * width, stride) : x;
  return net.Relu(net.Sum(widened, shortcut));
}

// From the input to 256 planes with a sixteenth of its side.
int AddResidualBody(Builder& net, const Residual& form) {
  // For a side of 128 the first convolution leaves 64, and the stages leave 64, 32, 16 and 8, with
  // 32, 64, 128 and 256 planes.
  constexpr struct { int width, blocks, stride; } kStages[] = {{4, 3, 1}, {8, 4, 2}, {16, 6, 2}, {32, 3, 2}};
  int x = net.Relu(net.Convolution(Builder::kInput, 8, 3, 2, kDirect));
  for (int stage = 0; stage < 4; ++stage)
    for (int i = 0; i < kStages[stage].blocks; ++i) {
      const Block block{.width = kStages[stage].width,
                        .stride = i == 0 ? kStages[stage].stride : 1,
                        .projects = i == 0,
                        .algorithm = (i == 0 ? form.first_block : form.other_blocks)[stage]};
      x = AddBlock(net, x, block, form.relu_on_each_branch);
    }
  return x;
}

Architecture FaceAttributes(std::initializer_list<int> classes) {
  Builder net(128);
  int x = AddResidualBody(net, {.relu_on_each_branch = false,
                                .first_block = {kPacked, kPacked, kDirect, kDirect},
                                .other_blocks = {kPacked, kPacked, kDirect, kWinograd}});
  // A side of 128 arrives as 8 x 8; the poolings make it 4 x 4 and then 1 x 1, so each head reads
  // just 256 values.
  x = net.Pool(Op::kMaxPool, x, 2);
  x = net.Pool(Op::kAveragePool, x, 4);
  x = net.Then(Op::kFlatten, x);
  // The heads become the inputs of one Concat, so there can be at most kMaxInputs of them.
  std::vector<int> heads;
  for (const int count : classes) heads.push_back(net.Then(Op::kSoftmax, net.Full(x, count)));
  return net.Finish({net.Concat(heads)});
}

}  // namespace

Architecture FaceAttributes175() { return FaceAttributes({2, 100}); }
Architecture FaceAttributes195() { return FaceAttributes({2, 100, 4}); }

Architecture MatrixAttributes() {
  Builder net(64);
  const int body = AddResidualBody(net, {.relu_on_each_branch = true,
                                         .first_block = {kPacked, kPacked, kDirect, kWinograd},
                                         .other_blocks = {kPacked, kPacked, kWinograd, kWinograd}});
  const int features = net.Full(body, 64, 4 * 4);
  const int gender = net.Name(net.Then(Op::kSoftmax, net.Full(features, 2)), "gender_probability");
  const int age = net.Name(net.Relu(net.Full(features, 1)), "age_classifier");
  // The order here sets the output indices: age is 0 although its layers come last.
  return net.Finish({age, gender});
}

Architecture SmallAttributes() {
  constexpr struct {
    int channels, kernel = 3, stride = 1;
    uint32_t algorithm = kDirect;
    bool pooled = false;
  } kSteps[] = {
      {.channels = 16, .kernel = 5, .stride = 2, .pooled = true},
      {.channels = 32},
      {.channels = 32, .pooled = true},
      {.channels = 64},
      {.channels = 64, .pooled = true},
      {.channels = 128},
      {.channels = 128, .algorithm = kGemm, .pooled = true},
      {.channels = 256, .stride = 2, .algorithm = kGemm},
  };
  Builder net(128);
  int x = Builder::kInput;
  for (const auto& step : kSteps) {
    const int raw = net.Convolution(x, step.channels, step.kernel, step.stride, step.algorithm);
    x = net.Then(Op::kPrelu, raw);
    // After the first step blob 1 is called "layer2" and blob 2 "layer1"; the layer names stay as
    // they were.
    net.ExchangeNames(raw, x);  // as a blob, the name of a convolution means its activated result
    if (step.pooled) x = net.Pool(Op::kAveragePool, x, 2, true);
  }
  // A side of 128 shrinks to 64, 32, 16, 8 and 4 over the steps and ends at 2 x 2, which gives 256
  // * 4 = 1024 inputs.
  const int features = net.Full(x, 128, 2 * 2);
  net.InPlace(Op::kPrelu, features);
  const int value = net.Full(features, 1);
  const int scores = net.Full(features, 2);
  return net.Finish({net.Concat({value, scores})});
}

}  // namespace qmt::compiled
