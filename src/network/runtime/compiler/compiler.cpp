/*
 * Turns a network text into the bytes of a container, and reads the weight arrays that the text
 * refers to. Each line goes to the method of its directive, which looks up tensors made by earlier
 * lines, stores the constants and appends a kernel. Tensors, constants and kernels also enter a
 * runtime network held beside the description; it works out the extents of each result, which
 * later lines need to size their weights. At the end the tensors are copied from there, and the
 * finished bytes are loaded once as a test. Errors travel as exceptions up to the entry point,
 * which puts the line number before them.
 */
#include "network/runtime/compiler/compiler.h"

#include <bit>
#include <cstring>
#include <tuple>
#include <unordered_map>

#include "base/half.h"
#include "network/runtime/compiler/algorithms.h"
#include "network/runtime/compiler/line.h"
#include "network/runtime/container.h"
#include "network/runtime/registry.h"
#include "network/runtime/runtime_imp.h"

namespace vrk {
namespace {

constexpr char kCopy[] = "VRK3.fp32.copy";

// Constants and kernels are appended to `network_` and `shapes_` in step, so that one index means
// the same in both. Tensors live in `shapes_` alone until Finish copies them.
class Compiler {
 public:
  Compiler(const WeightMap& weights, bool half) : weights_(weights), half_(half) {}

  void Read(Line line) {
    using Directive = void (Compiler::*)(Line&);
    static constexpr std::pair<std::string_view, Directive> kDirectives[] = {
        {"input", &Compiler::Input},   {"conv", &Compiler::Conv}, {"deconv", &Compiler::Deconv},
        {"fc", &Compiler::Fc},         {"pool", &Compiler::Pool}, {"kernel", &Compiler::Kernel},
        {"output", &Compiler::Output}, {"keep", &Compiler::Keep},
    };
    if (line.Empty()) return;
    const std::string name = line.Next("a directive");
    const auto* found = std::ranges::find(kDirectives, name, &std::pair<std::string_view, Directive>::first);
    if (found == std::end(kDirectives)) throw CompileError{"unknown directive " + name};
    (this->*found->second)(line);
    // The handlers take their words and options off this same line object, so the check has to
    // follow the call.
    line.CheckAllTaken();
  }

  // The container, after it has been loaded once.
  std::vector<uint8_t> Finish() {
    if (network_.outputs.empty()) throw CompileError{"missing: an output"};
    if (network_.kernels.empty()) throw CompileError{"missing: a layer"};
    // Copied this late because extents are filled in as kernels are added, and `keep` may mark a
    // tensor on any later line.
    network_.tensors.clear();
    for (const RuntimeTensor& tensor : shapes_.tensors()) network_.tensors.push_back(tensor);
    std::vector<uint8_t> bytes = WriteContainer(network_);
    RuntimeImp loaded;
    // Load returns nonzero on failure, and its cause becomes the compile error, so no bytes are
    // returned that the runtime itself refuses.
    if (loaded.Load(bytes.data(), bytes.size())) throw CompileError{loaded.cause()};
    return bytes;
  }

 private:
  // Tensors.
  uint32_t Find(const std::string& name) const {
    const auto found = tensors_.find(name);
    if (found == tensors_.end()) throw CompileError{"no tensor is named " + name};
    return found->second;
  }
  // Callers finish with the reference before they add a tensor, so nothing depends on whether the
  // list moves when it grows.
  RuntimeTensor& At(uint32_t tensor) { return shapes_.tensors()[tensor]; }
  uint32_t AddTensor(RuntimeTensor tensor) {
    // The number of names is also the next position in `shapes_`, which holds as long as tensors
    // are added through this method only.
    const uint32_t index = tensors_.size();
    if (tensor.name.empty() || tensor.name.size() > 255) throw CompileError{"a name has 1 to 255 bytes"};
    if (!tensors_.emplace(tensor.name, index).second) throw CompileError{"two tensors are named " + tensor.name};
    shapes_.AddTensor(std::move(tensor));
    return index;
  }
  // Commas separate names in a `kernel` line, and @ marks the copies that As makes. Barring both
  // keeps a name in the text from colliding with a copy such as "a@plain".
  static std::string NewName(std::string name) {
    if (name.find_first_of(",@") != name.npos) throw CompileError{"a name without , and @: " + name};
    return name;
  }

  // The tensor as floats of a layout; a copy of it where it is something else.
  uint32_t As(Layout layout, uint32_t tensor) {
    // Quantised codes are copied even if their layout matches, since the result must be floats.
    if (At(tensor).element == Element::kFloat && At(tensor).layout == layout) return tensor;
    const std::string name = At(tensor).name + (layout == Layout::kPlain ? "@plain" : "@blocked");
    // A second reader of the same tensor finds the copy by its name, so each conversion is
    // computed once.
    if (const auto found = tensors_.find(name); found != tensors_.end()) return found->second;
    RuntimeTensor copy;
    copy.name = name;
    copy.layout = layout;
    const uint32_t index = AddTensor(copy);
    // The copy has no extents yet; adding its kernel supplies them, and places it ahead of the
    // kernel that asked for it.
    AddKernel({kCopy, {tensor}, {index}, {}});
    return index;
  }

  // Constants.
  uint32_t AddConstant(const std::vector<float>& floats) {
    if (floats.empty() || floats.size() > kMaxElements) throw CompileError{"an array that is empty or too long"};
    std::string bytes(floats.size() * (half_ ? 2 : 4), '\0');
    if (half_) {
      // Values that are already infinite or NaN pass, as half floats can hold them.
      for (float value : floats)
        if (std::isfinite(value) && std::abs(value) >= 65520)  // would be rounded to infinity
          throw CompileError{"too large for a half float: " + std::to_string(value)};
      FloatArrayToHalf(floats.data(), reinterpret_cast<uint16_t*>(bytes.data()), floats.size());
    } else {
      std::memcpy(bytes.data(), floats.data(), bytes.size());
    }
    // The stored bytes are the key, so equal arrays share one index: two biases of const:0 with 16
    // outputs take one entry. The size is read before the insertion and is therefore the index of
    // the new entry.
    const auto [entry, fresh] = constants_.try_emplace(std::move(bytes), constants_.size());
    if (fresh) {
      // The pointer goes to the key inside the map, not to the local string. Map nodes stay where
      // they are when others are added, so it remains valid.
      const StoredConstant stored{entry->first.data(), static_cast<uint32_t>(entry->first.size()),
                                  static_cast<uint32_t>(floats.size()), half_ ? Encoding::kHalves : Encoding::kFloats};
      network_.constants.push_back(stored);
      shapes_.AddConstant(stored);
    }
    return entry->second;
  }
  const std::vector<float>& Weights(const std::string& key) const {
    const auto found = weights_.find(key);
    if (found == weights_.end()) throw CompileError{"no weights are named " + key};
    return found->second;
  }
  // An array of as many values as the product of the factors.
  uint32_t Constant(const std::string& reference, std::initializer_list<int64_t> factors) {
    int64_t count = 1;
    for (int64_t factor : factors) {
      count *= factor;
      // Tested after each factor, so that an excessive product is stopped before the next one can
      // make it overflow.
      if (count > kMaxElements) throw CompileError{"more weights than a network can have"};
    }
    // Only the exact forms const:V and rand:SEED:SCALE are special. Another reference is looked up
    // whole, so a key may contain colons.
    const std::vector<std::string> parts = Split(reference, ":");
    std::vector<float> floats(count);
    if (parts.size() == 2 && parts[0] == "const") {
      std::ranges::fill(floats, ParseNumber<float>(parts[1]));
    } else if (parts.size() == 3 && parts[0] == "rand") {
      const float scale = ParseNumber<float>(parts[2]);
      // Xorshift never leaves 0, so seed 0 is replaced by 1 and gives the same numbers as seed 1.
      uint32_t x = std::max(ParseNumber<uint32_t>(parts[1]), 1u);
      for (float& value : floats) {
        x ^= x << 13;
        x ^= x >> 17;
        x ^= x << 5;
        // The upper 24 bits fit a float exactly and are mapped to [-1, 1) before scaling. Seed 1
        // first gives x = 270369, which shifts to 1056 and yields about -0.99987 * scale.
        value = (static_cast<float>(x >> 8) * 0x1p-23f - 1) * scale;
      }
    } else {
      const std::vector<float>& weights = Weights(reference);
      // The count must match exactly, but the order of the extents cannot be checked: 16 x 8 and 8
      // x 16 look alike here.
      if (weights.size() != static_cast<size_t>(count))
        throw CompileError{reference + " has " + std::to_string(weights.size()) + " values, not " +
                           std::to_string(count)};
      return AddConstant(weights);
    }
    return AddConstant(floats);
  }

  // Kernels.
  void AddKernel(KernelEntry entry) {
    // This call checks the kernel and sets the extents of its outputs. It comes before the move,
    // which empties the entry.
    if (shapes_.AddKernel(entry)) throw CompileError{shapes_.cause()};
    network_.kernels.push_back(std::move(entry));
  }

  // Brings the inputs into the form that the type takes, and makes the outputs.
  void AddKernel(const std::string& type, const std::vector<std::string>& outputs, const std::vector<uint32_t>& inputs,
                 std::vector<uint32_t> words) {
    const KernelRow* row = KernelRegistry::Find(type);
    if (!row) throw CompileError{"unknown kernel type " + type};
    if (inputs.empty() || outputs.empty()) throw CompileError{"a kernel without tensors"};
    const RuntimeTensor& first = At(inputs[0]);
    // The first input decides for kernels that work in either layout; the other inputs are then
    // converted to match it.
    const Layout follows = first.IsPlain() ? Layout::kPlain : Layout::kBlocked;
    // Blocked on both sides unless the row says otherwise. A kPlainToBlocked row changes only the
    // input side.
    Layout in = Layout::kBlocked, out = in;
    if (row->layouts == Layouts::kPlain || row->layouts == Layouts::kPlainToBlocked) in = Layout::kPlain;
    if (row->layouts == Layouts::kPlain) out = Layout::kPlain;
    if (row->layouts == Layouts::kAlike) in = out = follows;

    KernelEntry entry{type, inputs, {}, std::move(words)};
    RuntimeTensor output;
    output.layout = out;
    // Such a kernel takes its inputs untouched, whatever they hold, and its outputs inherit
    // layout, element and codes from the first one.
    if (row->layouts == Layouts::kAny) {
      output.layout = first.layout;
      output.element = first.element;
      output.codes = first.codes;
    } else {
      // As may append copy kernels, which thus come before this kernel in the list.
      for (uint32_t& input : entry.inputs) input = As(in, input);
    }
    for (const std::string& name : outputs) {
      output.name = NewName(name);
      // The outputs are registered without extents, because the entry needs their indices before
      // `shapes_` can work the extents out.
      entry.outputs.push_back(AddTensor(output));
    }
    AddKernel(std::move(entry));
  }

  // Directives.
  void Input(Line& line) {
    RuntimeTensor tensor;
    tensor.name = NewName(line.Next("a name"));
    const bool plain = line.Flag("plain"), codes = line.Has("u8");
    // `plain` wins over the layout that u8 implies, so codes can be plain as well.
    tensor.layout = plain ? Layout::kPlain : codes ? Layout::kBlocked8 : Layout::kBlocked;
    if (codes) {
      const std::vector<std::string> parts = Split(line.Option("u8"), ",");
      if (parts.size() != 3) throw CompileError{"u8=SCALE,MINIMUM,ZERO"};
      tensor.element = Element::kCode;
      tensor.codes = {ParseNumber<float>(parts[0]), ParseNumber<float>(parts[1]), ParseNumber<uint8_t>(parts[2]), 8};
      if (tensor.codes.scale <= 0) throw CompileError{"a scale above 0"};
    }
    Dims dims;
    for (int64_t& extent : dims) extent = ParseNumber<uint32_t>(line.Next("N C H W"));
    if (tensor.SetDims(dims)) throw CompileError{"extents outside the limits"};
    network_.inputs.push_back(AddTensor(tensor));
  }

  // The options that convolution and deconvolution share.
  ConvShape Window(Line& line, const RuntimeTensor& input) {
    ConvShape s;
    std::tie(s.kernel_h, s.kernel_w) = line.Pair("k");
    std::tie(s.stride_h, s.stride_w) = line.Pair("s", "1");
    std::tie(s.pad_h, s.pad_w) = line.Pair("p", "0");
    s.group = ParseNumber<int32_t>(line.Option("g", "1"));
    s.outputs = ParseNumber<int32_t>(line.Option("out"));
    const auto [n, c, h, w] = input.dims;
    s.n = n;
    s.c = c;
    s.h = h;
    s.w = w;
    // Has to precede the remainders below and the divisions by the stride in Conv, where a zero
    // would divide by zero.
    for (int32_t value : {s.kernel_h, s.kernel_w, s.stride_h, s.stride_w, s.group, s.outputs})
      if (value < 1) throw CompileError{"k, s, g and out are at least 1"};
    if (s.c % s.group || s.outputs % s.group) throw CompileError{"the groups do not divide the channels"};
    return s;
  }
  // The parameter words, up to the weights and the bias.
  static std::vector<uint32_t> WindowWords(const ConvShape& s, const std::vector<uint32_t>& tuning, uint32_t weights,
                                           uint32_t bias) {
    // ConvWords is copied as raw memory, so the order of its fields is the order of the words that
    // the kernel reads. Only this base part of the shape is copied; the tuning follows, then the
    // indices of weights and bias.
    std::vector<uint32_t> words(sizeof(ConvWords) / 4);
    std::memcpy(words.data(), static_cast<const ConvWords*>(&s), sizeof(ConvWords));
    words.insert(words.end(), tuning.begin(), tuning.end());
    words.insert(words.end(), {weights, bias});
    return words;
  }

  void Conv(Line& line) {
    const std::string name = line.Next("a name");
    const uint32_t input = Find(line.Next("an input"));
    ConvShape s = Window(line, At(input));
    std::tie(s.dilation_h, s.dilation_w) = line.Pair("d", "1");
    // The position in the list is the number stored, here 1 for relu and 2 for relu6. Reordering a
    // list would change what the kernels read.
    s.activation = OneOf("act", line.Option("act", "none"), {"none", "relu", "relu6"});
    s.border = OneOf("pad", line.Option("pad", "zero"), {"zero", "reflect"});
    s.out_h = (s.h + 2 * int64_t{s.pad_h} - s.kernel_h) / s.stride_h + 1;
    s.out_w = (s.w + 2 * int64_t{s.pad_w} - s.kernel_w) / s.stride_w + 1;
    // For 32 channels, 16 outputs, 2 groups and a 3 x 3 window this asks for 16 * 16 * 3 * 3 =
    // 2304 values.
    const uint32_t weights = Constant(line.Option("w"), {s.outputs, s.GroupInputs(), s.kernel_h, s.kernel_w});
    const uint32_t bias = Constant(line.Option("b"), {s.outputs});
    // Needs the output extents from above, since the choice of a Winograd member depends on them.
    const ConvChoice choice = ChooseConvolution(s, line.Option("algo", ""));
    std::vector<uint32_t> words = WindowWords(s, choice.tuning, weights, bias);
    words.push_back(1);  // raw weights
    AddKernel(choice.type, {name}, {input}, words);
  }

  void Deconv(Line& line) {
    const std::string name = line.Next("a name");
    const uint32_t input = Find(line.Next("an input"));
    const ConvShape s = Window(line, At(input));
    // The input channels come first here, the reverse of a convolution: 32 inputs, 16 outputs and
    // a 4 x 4 window take 32 * 16 * 4 * 4 = 8192 values.
    const uint32_t weights = Constant(line.Option("w"), {s.c, s.GroupOutputs(), s.kernel_h, s.kernel_w});
    const uint32_t bias = Constant(line.Option("b"), {s.outputs});
    AddKernel(s.group == 1 ? "VRK3.fp32.deconv.original_filter" : "VRK3.fp32.deconv_with_group", {name}, {input},
              WindowWords(s, {}, weights, bias));
  }

  void Fc(Line& line) {
    const std::string name = line.Next("a name");
    const uint32_t input = Find(line.Next("an input"));
    const auto [n, c, h, w] = At(input).dims;
    const uint32_t outputs = ParseNumber<uint32_t>(line.Option("out"));
    if (outputs < 1 || outputs > kMaxExtent) throw CompileError{"out is at least 1"};
    // Each output weighs the whole input of one batch item: 256 x 7 x 7 with 128 outputs takes
    // 1605632 values.
    const uint32_t weights = Constant(line.Option("w"), {outputs, c, h, w});
    const uint32_t bias = Constant(line.Option("b"), {outputs});
    std::vector<uint32_t> words{outputs, 1, 1, weights, bias, 1};  // axis 1, with a bias, raw weights
    const std::string activation = line.Option("act", "none");
    // Only the first colon splits, so prelu:const:0.25 leaves const:0.25, itself a reference.
    // Without a colon the position becomes the last character and the argument is empty; for an
    // empty text the sum below wraps to 0, which is still a valid start.
    const size_t colon = std::min(activation.find(':'), activation.size() - 1);
    const std::string argument = activation.substr(colon + 1);
    // The first added word tells the kinds apart: 1 is followed by the bits of the slope, 2 by a 0
    // and the index of one slope per output.
    if (activation.starts_with("leaky:"))
      words.insert(words.end(), {1, std::bit_cast<uint32_t>(ParseNumber<float>(argument))});
    else if (activation.starts_with("prelu:"))
      words.insert(words.end(), {2, 0, Constant(argument, {outputs})});
    else
      OneOf("act", activation, {"none"});
    AddKernel("VRK3.fp32.fc", {name}, {input}, words);
  }

  void Pool(Line& line) {
    const std::string name = line.Next("a name");
    const uint32_t input = Find(line.Next("an input"));
    const int kind = OneOf("pool", line.Next("max, mean or mean_pad"), {"max", "mean", "mean_pad"});
    const bool ceil = line.Flag("ceil"), global = line.Flag("global");
    const auto [kh, kw] = line.Pair("k", global ? "1" : nullptr);
    const auto [sh, sw] = line.Pair("s", "1");
    const auto [ph, pw] = line.Pair("p", "0");
    const auto is = [&, kh = kh, kw = kw, sh = sh, sw = sw](int side, int stride) {
      return kh == side && kw == side && sh == stride && sw == stride;
    };
    std::string type = "naive";
    // The order matters: `global` overrides the window sizes. The 2 x 2 form is chosen only
    // without padding and the 3 x 3 form with stride 2 only for max, so mean with k=3 s=2 stays
    // naive.
    if (global)
      type = "global";
    else if (is(2, 2) && ph == 0 && pw == 0)
      type = "f2s2";
    else if (is(3, 1))
      type = "f3s1";
    else if (is(3, 2) && kind == 0)
      type = "f3s2";
    // mean_pad has a single kernel, so the form found above is dropped for it. Max with k=2 s=2
    // gives "max_f2s2".
    type = kind == 2 ? "mean_include" : (kind == 0 ? "max_" : "mean_exclude_") + type;
    std::vector<uint32_t> words;
    // Padding comes before stride in the words.
    for (int32_t value : {kh, kw, ph, pw, sh, sw, int32_t{ceil}, int32_t{global}}) words.push_back(value);
    AddKernel("VRK3.fp32.pooling." + type + "_pooling", {name}, {input}, words);
  }

  void Kernel(Line& line) {
    const std::string type = line.Next("a kernel type");
    const std::vector<std::string> outputs = Split(line.Next("outputs"), ",");
    std::vector<uint32_t> inputs, words;
    // Inputs are looked up before the outputs exist, so a kernel cannot read its own result.
    for (const std::string& name : Split(line.Next("inputs"), ",")) inputs.push_back(Find(name));
    std::vector<std::string> rest = line.Rest();
    if (!rest.empty() && rest[0] != "words:") throw CompileError{"unknown: " + rest[0]};
    for (size_t i = 1; i < rest.size(); ++i) words.push_back(Word(rest[i]));
    AddKernel(type, outputs, inputs, words);
  }
  uint32_t Word(const std::string& text) {
    // Every word ends up as 32 bits: f:1.5 becomes 0x3FC00000, and -1 is parsed as signed and
    // becomes 0xFFFFFFFF. After c: only a key of the weight map is accepted, and its length is not
    // compared with anything.
    if (text.starts_with("f:")) return std::bit_cast<uint32_t>(ParseNumber<float>(text.substr(2)));
    if (text.starts_with("c:")) return AddConstant(Weights(text.substr(2)));
    return text.starts_with('-') ? ParseNumber<int32_t>(text) : ParseNumber<uint32_t>(text);
  }

  void Output(Line& line) {
    for (const std::string& name : line.Rest()) {
      const uint32_t tensor = Find(name);
      // Repeats are caught across lines too, since the list gathers the outputs of the whole text
      // in the order named.
      if (std::ranges::count(network_.outputs, tensor)) throw CompileError{"output named twice: " + name};
      network_.outputs.push_back(tensor);
    }
  }
  void Keep(Line& line) {
    for (const std::string& name : line.Rest()) At(Find(name)).keep = true;
  }

  static int OneOf(const char* option, const std::string& value, std::initializer_list<std::string_view> values) {
    const auto* found = std::ranges::find(values, value);
    if (found == values.end()) throw CompileError{std::string("unknown ") + option + ": " + value};
    return found - values.begin();
  }

  const WeightMap& weights_;
  const bool half_;
  // The keys own the bytes that the stored constants point to. Declared before the two networks,
  // the map is destroyed after them.
  std::map<std::string, uint32_t> constants_;          // bytes and indices
  std::unordered_map<std::string, uint32_t> tensors_;  // names and indices
  NetworkDescription network_;
  RuntimeImp shapes_;  // the same network, whose kernels say what shapes they give
};

}  // namespace

std::vector<uint8_t> CompileNetwork(const std::string& text, const WeightMap& weights, bool half, std::string* error) {
  Compiler compiler(weights, half);
  std::string place;  // of an error that lies in one line
  try {
    size_t number = 0;
    for (size_t at = 0; at < text.size();) {
      // A last line without a newline ends at the end of the text; `at` then passes the size and
      // the loop stops.
      const size_t end = std::min(text.find('\n', at), text.size());
      place = "line " + std::to_string(++number) + ": ";
      compiler.Read(Line(std::string_view(text).substr(at, end - at)));
      at = end + 1;
    }
    // What Finish reports concerns the whole network, so it must not carry the number of the last
    // line.
    place.clear();
    return compiler.Finish();
  } catch (const CompileError& wrong) {
    *error = place + wrong.text;
  } catch (const std::bad_alloc&) {
    *error = place + "no memory";
  }
  // Reached only after an error; on success `error` is left as it was.
  return {};
}

bool ReadWeights(const std::vector<uint8_t>& bytes, WeightMap* weights) {
  size_t at = 0;
  const auto read = [&](void* to, size_t size) {
    // `at` never exceeds the size, so the subtraction cannot wrap, whereas adding `size` to `at`
    // could.
    if (size > bytes.size() - at) return false;
    std::memcpy(to, bytes.data() + at, size);
    at += size;
    return true;
  };
  char magic[4];
  uint32_t count;
  if (!read(magic, 4) || std::memcmp(magic, "vnwt", 4) || !read(&count, 4)) return false;
  for (uint32_t i = 0; i < count; ++i) {
    uint16_t length;
    uint32_t floats;
    if (!read(&length, 2) || length > bytes.size() - at) return false;
    std::string name(length, '\0');
    // The count is compared with the bytes left before memory is taken for it, so a damaged count
    // cannot ask for gigabytes. With 10 bytes left, 2 floats pass and 3 do not. This also means
    // that the read of the values below cannot fail.
    if (!read(name.data(), length) || !read(&floats, 4) || floats > (bytes.size() - at) / 4) return false;
    std::vector<float> values(floats);
    read(values.data(), uint64_t{4} * floats);
    // A name that the map already holds counts as damage. On any failure the arrays read so far
    // stay in the map.
    if (!weights->emplace(std::move(name), std::move(values)).second) return false;
  }
  // Bytes left over after the last array are an error too.
  return at == bytes.size();
}

}  // namespace vrk
