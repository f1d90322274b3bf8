// Every kernel type as a network of one kernel, against plain loops over N, C, H, W.
#include <cmath>
#include <functional>
#include <set>
#include <sstream>

#include "runtime/registry.h"
#include "runtime/test_network.h"

namespace vrk {
namespace {

// One flat vector with x running fastest, then y, c and n. Make fills it in that order and Offset
// reads it back, so the two must change together: in 2, 5, 3, 7 the element (1, 2, 0, 3) is at ((1
// * 5 + 2) * 3 + 0) * 7 + 3 = 150.
struct Plain {
  std::array<int, 4> dims;
  std::vector<float> values;

  int Offset(int n, int c, int y, int x) const { return ((n * dims[1] + c) * dims[2] + y) * dims[3] + x; }
  float operator()(int n, int c, int y, int x) const { return values[Offset(n, c, y, x)]; }
  bool Inside(int y, int x) const { return y >= 0 && y < dims[2] && x >= 0 && x < dims[3]; }
};

// Calls value once for each element, in storage order. Check relies on that with a generator that
// carries its state from call to call, and Deconvolution uses Make as a mere loop.
template <class F>
Plain Make(std::array<int, 4> dims, F value) {
  Plain made{dims, {}};
  for (int n = 0; n < dims[0]; ++n)
    for (int c = 0; c < dims[1]; ++c)
      for (int y = 0; y < dims[2]; ++y)
        for (int x = 0; x < dims[3]; ++x) made.values.push_back(value(n, c, y, x));
  return made;
}

using In = const std::vector<Plain>&;
using Reference = std::function<Plain(In)>;

// Element by element.
template <class F>
Reference Map(F f) {
  return [f](In in) { return Make(in[0].dims, [&](auto... at) { return f(in[0](at...)); }); };
}
template <class F>
Reference MapPairs(F f) {
  return [f](In in) {
    std::array<int, 4> dims;
    // Broadcasting: the larger extent wins, and the clamps below send every index on an axis of
    // extent 1 to 0. With 2, 5, 3, 7 and 1, 1, 3, 1, element (1, 4, 2, 6) is paired with (0, 0, 2,
    // 0).
    for (int i = 0; i < 4; ++i) dims[i] = std::max(in[0].dims[i], in[1].dims[i]);
    return Make(dims, [&](int n, int c, int y, int x) {
      const auto at = [&](const Plain& p) {
        const auto& d = p.dims;
        return p(std::min(n, d[0] - 1), std::min(c, d[1] - 1), std::min(y, d[2] - 1), std::min(x, d[3] - 1));
      };
      return f(at(in[0]), at(in[1]));
    });
  };
}

enum PoolKind { kMax, kExclude, kInclude };
// The output size is given, as it depends on the rounding: a window of 2 at stride 2 over 9
// columns has 4 outputs in one case below and 5 in another.
Reference Pool(PoolKind kind, int window, int stride, int pad, int out_h, int out_w) {
  return [=](In in) {
    const auto [n, c, h, w] = in[0].dims;
    return Make({n, c, out_h, out_w}, [&](int n, int c, int y, int x) {
      float most = -INFINITY, sum = 0;
      int inside = 0, padded = 0;
      for (int i = y * stride - pad; i < y * stride - pad + window; ++i)
        for (int j = x * stride - pad; j < x * stride - pad + window; ++j) {
          // Counts places in the plane and its border, but not what a rounded-up window covers
          // beyond them. With window 4, stride 3 and pad 2 the first output has padded = 16 and
          // inside = 4, the divisors of kInclude and kExclude.
          padded += i < h + pad && j < w + pad;
          if (!in[0].Inside(i, j)) continue;
          ++inside;
          sum += in[0](n, c, i, j);
          most = std::max(most, in[0](n, c, i, j));
        }
      return kind == kMax ? most : sum / (kind == kInclude ? padded : inside);
    });
  };
}

Reference Interp(bool corners, int out_h, int out_w) {
  return [=](In in) {
    const auto [n, c, h, w] = in[0].dims;
    return Make({n, c, out_h, out_w}, [&](int n, int c, int y, int x) {
      const auto locate = [&](int i, int from, int to) {
        // With corners, the outermost samples fall on the outermost inputs: from 3 to 9, i = 4
        // lands on 4 * 2 / 8 = 1. There `to` must be above 1, or the division is by zero.
        // Otherwise pixel centres are matched: from 3 to 6, i = 0 gives -0.25, which the clamp
        // moves to 0.
        const double at = corners ? i * (from - 1.0) / (to - 1.0) : (i + 0.5) * from / to - 0.5;
        return std::clamp(at, 0.0, from - 1.0);
      };
      const double at_y = locate(y, h, out_h), at_x = locate(x, w, out_w);
      // The clamp has made the positions non-negative, so the conversion to int rounds down. On
      // the last row bottom equals top, and v is 0.
      const int top = at_y, left = at_x, bottom = std::min(top + 1, h - 1), right = std::min(left + 1, w - 1);
      const double v = at_y - top, u = at_x - left;
      return (1 - v) * ((1 - u) * in[0](n, c, top, left) + u * in[0](n, c, top, right)) +
             v * ((1 - u) * in[0](n, c, bottom, left) + u * in[0](n, c, bottom, right));
    });
  };
}

Reference Correlate(int groups) {
  return [=](In in) {
    const Plain &t = in[0], &map = in[1];
    // The template comes first, then the map; template n / each serves map n. With 2, 12, 3, 3 and
    // 4, 4, 6, 7 in 2 groups, each = 2, m = 3 and depth = 2, so output channel 4 sums template
    // channels 8 and 9 against map channels 2 and 3.
    const int each = map.dims[0] / t.dims[0], m = t.dims[1] / map.dims[1], depth = map.dims[1] / groups;
    return Make({map.dims[0], m * groups, map.dims[2] - t.dims[2] + 1, map.dims[3] - t.dims[3] + 1},
                [&](int n, int j, int y, int x) {
                  float sum = 0;
                  for (int c = 0; c < depth; ++c)
                    for (int i = 0; i < t.dims[2]; ++i)
                      for (int k = 0; k < t.dims[3]; ++k)
                        sum += t(n / each, j * depth + c, i, k) * map(n, j / m * depth + c, y + i, x + k);
                  return sum;
                });
  };
}

// The references read these numbers directly and the networks get them through kWeights, which
// must stay below this definition to be initialised after it. The top 12 bits of x give -0.5 up to
// just below 0.5. The highest index a reference reads is 743, in the packed deconvolution.
const std::vector<float> kMany = [] {  // for weights
  std::vector<float> values(2000);
  uint32_t x = 7;
  for (float& value : values) value = static_cast<float>((x = x * 1664525 + 1013904223) >> 20) / 4096 - 0.5f;
  return values;
}();

// `outputs` along an axis; the slope below zero: 1, 0.5, or (prelu) that of the output.
Reference FullyConnected(int outputs, int axis, float slope = 1, bool prelu = false) {
  return [=](In in) {
    std::array<int, 4> dims{in[0].dims[0], 1, 1, 1};
    dims[axis] = outputs;
    return Make(dims, [&](int n, int c, int y, int x) {
      // Only the extent at `axis` can exceed 1, so the sum of the three indexes is the number of
      // the output. Everything but the batch is flattened: 2, 5, 2, 3 gives 30 inputs. Bias,
      // weights and slopes each start at the head of kMany.
      const int o = c + y + x, inputs = in[0].values.size() / in[0].dims[0];
      float sum = kMany[o];
      for (int i = 0; i < inputs; ++i) sum += kMany[o * inputs + i] * in[0].values[n * inputs + i];
      return sum > 0 ? sum : sum * (prelu ? kMany[o] : slope);
    });
  };
}

// A filter of `side` at stride 2 with a border of 1. `packed`: the weights stand in bands of 8 rows.
Reference Deconvolution(int outputs, int side, int groups, bool packed, bool has_bias) {
  return [=](In in) {
    const auto [n, c, h, w] = in[0].dims;
    const int size = outputs / groups, inputs = c / groups, padded = (c + 3) / 4 * 4;
    // The output starts as the bias, and the input is then scattered over it. The border is cut on
    // both sides: height 3 with side 4 gives 2 * 2 + 4 - 2 = 6.
    Plain out = Make({n, outputs, (h - 1) * 2 + side - 2, (w - 1) * 2 + side - 2},
                     [&](int, int o, int, int) { return has_bias ? kMany[o] : 0.f; });
    // A loop over input elements and filter places; the tensor it returns is dropped. `from` is a
    // flat index: in 2, 5, 3, 4, from = 63 is image 1, channel 0, y 0, x 3.
    Make({n * c * h * w, size, side, side}, [&](int from, int o, int i, int j) {
      const int x = from % w, y = from / w % h, channel = from / w / h % c, image = from / w / h / c;
      // `row` numbers the filter values of one input channel. Packed, a band holds 8 rows for each
      // of `padded` channels: row 10 of channel 2 with padded = 8 is at (1 * 8 + 2) * 8 + 2 = 82.
      // Otherwise the rows of a channel stand together.
      const int to_y = 2 * y + i - 1, to_x = 2 * x + j - 1, row = (o * side + i) * side + j;
      if (out.Inside(to_y, to_x))
        out.values[out.Offset(image, channel / inputs * size + o, to_y, to_x)] +=
            in[0](image, channel, y, x) *
            kMany[packed ? (row / 8 * padded + channel) * 8 + row % 8 : channel * size * side * side + row];
      return 0.f;
    });
    return out;
  };
}

Reference MatrixProduct(int mode) {
  return [=](In in) {
    const Plain &a = in[0], &b = in[1];
    // A matrix has its rows on C and its columns on W. Modes 3 and 4 transpose the first factor,
    // modes 2 and 4 the second: in mode 4, 1, 1, 1, 4 times 1, 2, 1, 1 gives 4 rows and 2 columns.
    const int depth = a.dims[mode > 2 ? 1 : 3];
    return Make({std::max(a.dims[0], b.dims[0]), a.dims[mode > 2 ? 3 : 1], 1, b.dims[mode % 2 ? 3 : 1]},
                [&](int n, int row, int, int column) {
                  const int i = std::min(n, a.dims[0] - 1), j = std::min(n, b.dims[0] - 1);
                  float sum = 0;
                  for (int k = 0; k < depth; ++k)
                    sum += (mode > 2 ? a(i, k, 0, row) : a(i, row, 0, k)) *
                           (mode % 2 ? b(j, k, 0, column) : b(j, column, 0, k));
                  return sum;
                });
  };
}

struct KernelCase {
  const char* type;
  std::vector<std::array<int, 4>> inputs;
  const char* words;
  Reference reference;
};

const std::array<int, 4> kOdd{2, 5, 3, 7}, kWide{1, 8, 6, 9};

const KernelCase kCases[] = {
    {"add", {kOdd, kOdd}, "", MapPairs(std::plus<float>())},
    {"add", {kOdd, {1, 1, 3, 1}}, "", MapPairs(std::plus<float>())},
    {"concat",
     {{1, 2, 2, 3}, {1, 2, 2, 3}},
     "1",
     [](In in) {
       return Make({1, 4, 2, 3}, [&](int n, int c, int y, int x) { return in[c / 2](n, c % 2, y, x); });
     }},
    {"concat",
     {{2, 3, 2, 3}, {2, 5, 2, 3}},
     "1",
     [](In in) {
       return Make({2, 8, 2, 3}, [&](int n, int c, int y, int x) { return in[c >= 3](n, c < 3 ? c : c - 3, y, x); });
     }},
    {"concat",
     {{1, 5, 2, 3}, {1, 5, 1, 3}},
     "2",
     [](In in) {
       return Make({1, 5, 3, 3}, [&](int n, int c, int y, int x) { return in[y / 2](n, c, y % 2, x); });
     }},
    {"copy", {kOdd}, "", Map([](float x) { return x; })},
    {"correlation2d", {{1, 2, 3, 2}, {2, 2, 6, 5}}, "0", Correlate(1)},
    {"correlation2d", {{2, 6, 2, 3}, {4, 6, 4, 5}}, "3", Correlate(3)},
    {"correlation2d", {{1, 5, 3, 3}, {1, 5, 6, 7}}, "5", Correlate(5)},
    {"correlation2d", {{2, 12, 3, 3}, {4, 4, 6, 7}}, "2", Correlate(2)},
    {"deconv", {{2, 5, 3, 4}}, "4 4 1 1 2 2 1 0 1 1 0 6 0 c:many c:many", Deconvolution(6, 4, 1, true, true)},
    {"deconv.original_filter",
     {{2, 5, 3, 4}},
     "3 3 1 1 2 2 1 0 1 1 0 6 0 c:many c:many",
     Deconvolution(6, 3, 1, false, true)},
    {"deconv_with_group",
     {{2, 6, 3, 4}},
     "4 4 1 1 2 2 2 0 1 1 0 10 0 c:many 4294967295",
     Deconvolution(10, 4, 2, false, false)},
    {"fc", {{2, 3, 1, 2}}, "70 1 1 c:many c:many 1", FullyConnected(70, 1)},
    {"fc_v2", {{2, 5, 2, 3}}, "13 3 1 c:many c:many 1 1 f:0.5", FullyConnected(13, 3, 0.5)},
    {"fc_v2", {{2, 5, 2, 3}}, "13 2 1 c:many c:many 1 2 0 c:many", FullyConnected(13, 2, 1, true)},
    {"fc_v3", {{2, 3, 1, 3}}, "7 1 1 c:many c:many 0", FullyConnected(7, 1)},
    {"interp", {kOdd}, "6 11 0", Interp(false, 6, 11)},
    {"interp", {kOdd, {1, 1, 2, 3}}, "0 0 0", Interp(false, 2, 3)},
    {"interp", {kOdd}, "9 4 1", Interp(true, 9, 4)},
    {"log", {kOdd}, "f:0 f:1 f:3", Map([](float x) { return std::log(x + 3); })},
    {"log", {kOdd}, "f:10 f:2 f:5", Map([](float x) { return std::log10(2 * x + 5); })},
    {"matmul", {{3, 5, 1, 6}, {3, 6, 1, 11}}, "1", MatrixProduct(1)},
    {"matmul", {{1, 5, 1, 6}, {2, 11, 1, 6}}, "2", MatrixProduct(2)},
    {"matmul", {{2, 6, 1, 12}, {1, 6, 1, 3}}, "3", MatrixProduct(3)},
    {"matmul", {{1, 1, 1, 4}, {1, 2, 1, 1}}, "4", MatrixProduct(4)},
    {"mul", {kOdd, kOdd}, "", MapPairs(std::multiplies<float>())},
    {"mul", {{1, 5, 1, 1}, kOdd}, "", MapPairs(std::multiplies<float>())},
    {"pooling.max_f2s2_pooling", {kWide}, "2 2 0 0 2 2 0 0", Pool(kMax, 2, 2, 0, 3, 4)},
    {"pooling.max_f3s1_pooling", {kWide}, "3 3 1 1 1 1 0 0", Pool(kMax, 3, 1, 1, 6, 9)},
    {"pooling.max_f3s2_pooling", {kWide}, "3 3 1 1 2 2 1 0", Pool(kMax, 3, 2, 1, 4, 5)},
    {"pooling.max_global_pooling", {kWide}, "1 1 0 0 1 1 0 1", Pool(kMax, 9, 1, 0, 1, 1)},
    {"pooling.max_naive_pooling", {kWide}, "3 3 0 0 2 2 1 0", Pool(kMax, 3, 2, 0, 3, 4)},
    {"pooling.mean_exclude_f2s2_pooling", {kWide}, "2 2 0 0 2 2 1 0", Pool(kExclude, 2, 2, 0, 3, 5)},
    {"pooling.mean_exclude_f3s1_pooling", {kWide}, "3 3 1 1 1 1 0 0", Pool(kExclude, 3, 1, 1, 6, 9)},
    {"pooling.mean_exclude_global_pooling", {kWide}, "1 1 0 0 1 1 0 1", Pool(kExclude, 9, 1, 0, 1, 1)},
    {"pooling.mean_exclude_naive_pooling", {kWide}, "4 4 2 2 3 3 0 0", Pool(kExclude, 4, 3, 2, 3, 4)},
    {"pooling.mean_include_pooling", {kWide}, "4 4 2 2 3 3 1 0", Pool(kInclude, 4, 3, 2, 3, 4)},
    {"power", {kOdd}, "f:2 f:0.5 f:3", Map([](float x) { return (x / 2 + 3) * (x / 2 + 3); })},
    {"prelu_shared", {kOdd}, "f:0.25", Map([](float x) { return x > 0 ? x : x / 4; })},
    {"prelu_std",
     {kOdd},
     "c:five",
     [](In in) {
       return Make(in[0].dims, [&](int n, int c, int y, int x) {
         const float v = in[0](n, c, y, x);
         return v > 0 ? v : v * (c + 1);
       });
     }},
    {"relu", {kOdd}, "", Map([](float x) { return std::max(x, 0.f); })},
    {"relu6", {kOdd}, "", Map([](float x) { return std::clamp(x, 0.f, 6.f); })},
    {"relu6", {kOdd}, "f:0.5", Map([](float x) { return x < 0 ? x / 2 : std::min(x, 6.f); })},
    {"scales", {kOdd}, "f:2 f:1", Map([](float x) { return 2 * x + 1; })},
    {"sigmoid", {kOdd}, "", Map([](float x) { return 1 / (1 + std::exp(-x)); })},
    {"slice", {kWide}, "1 8", Map([](float x) { return x; })},
    {"sqrt", {kOdd}, "", Map([](float x) { return std::sqrt(x); })},
    {"sub", {{1, 5, 3, 7}, {2, 1, 1, 7}}, "", MapPairs(std::minus<float>())},
    {"tanh", {kOdd}, "", Map([](float x) { return std::tanh(x); })},
};

const WeightMap kWeights = {{"five", {1, 2, 3, 4, 5}}, {"many", kMany}};

// A failed ASSERT or FAIL leaves only this function, so the caller goes on with the next case;
// `name` tells which one it was.
void Check(const KernelCase& test, bool plain) {
  const std::string name = std::string(test.type) + " " + test.words + (plain ? " plain" : "");
  std::ostringstream text, inputs;
  std::vector<Plain> in;
  for (const auto& dims : test.inputs) {
    const char input = static_cast<char>('a' + in.size());
    text << "input " << input;
    for (int extent : dims) text << " " << extent;
    text << (plain ? " plain\n" : "\n");
    inputs << input << ",";
    // The seeds differ, so two inputs of one shape do not hold the same values. These run from -4
    // up to just below 4, so every case sees negative numbers too.
    uint32_t x = in.size() + 1;
    in.push_back(
        Make(dims, [&](auto...) { return static_cast<float>((x = x * 1664525 + 1013904223) >> 16) / 8192 - 4; }));
  }
  text << "kernel VRK3.fp32." << test.type << " out " << inputs.str() << " words: " << test.words << "\noutput out\n";
  Network network(text.str(), kWeights);
  for (size_t i = 0; i < in.size(); ++i) ASSERT_EQ(network.In({static_cast<char>('a' + i)}, in[i].values), 0) << name;
  ASSERT_EQ(network.Run(), 0) << name;
  const Plain expected = test.reference(in);
  TensorInfo info;
  ASSERT_EQ(network.Output(0, &info), 0);
  ASSERT_EQ(info.dims, expected.dims) << name;
  const std::vector<float> out = network.Out("out");
  // The tolerance grows with the value: 1e-5 at 0, 1e-3 at 99. A NaN makes <= false and so reaches
  // the second line, where it passes only if both sides have it, as with log(x + 3) for x below
  // -3.
  for (size_t i = 0; i < out.size(); ++i)
    if (!(std::abs(out[i] - expected.values[i]) <= 1e-5f * (1 + std::abs(expected.values[i]))) &&
        !(std::isnan(out[i]) && std::isnan(expected.values[i])))
      FAIL() << name << ": " << out[i] << " instead of " << expected.values[i] << " at " << i;
}

TEST(Kernels, AgreeWithPlainLoops) {
  for (const KernelCase& test : kCases) {
    Check(test, false);
    // Kernels whose registry row says kAlike run again with inputs declared plain. Find's result
    // is used at once, so every type in kCases must be registered.
    if (KernelRegistry::Find(std::string("VRK3.fp32.") + test.type)->layouts == Layouts::kAlike) Check(test, true);
  }
}

TEST(Kernels, EveryTypeIsTested) {
  std::set<std::string_view> tested;
  for (const KernelCase& test : kCases) tested.insert(test.type);
  for (const KernelRow& row : KernelRegistry::Rows()) {
    const std::string_view type = row.type;
    // The prefix has 10 characters and is tested first, so substr never starts past the end of a
    // shorter name. A newly registered fp32 kernel fails here until it has a case.
    EXPECT_TRUE(!type.starts_with("VRK3.fp32.") || tested.contains(type.substr(10))) << type;
  }
}

}  // namespace
}  // namespace vrk
