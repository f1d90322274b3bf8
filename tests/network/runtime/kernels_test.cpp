// Every kernel type as a network of one kernel, against plain loops over N, C, H, W.
#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>
#include <set>
#include <span>
#include <sstream>

#include "base/allocations.h"
#include "network/kernels/interp.h"
#include "network/runtime/container.h"
#include "network/runtime/kernel.h"
#include "network/runtime/kernels/convolution/convolution.h"
#include "network/runtime/kernels/fc.h"
#include "network/runtime/registry.h"
#include "network/runtime/test_network.h"

namespace vrk {
namespace {

// A tensor without padding or blocks, x running fastest, then y, c and n. The references read and
// return this form, and the networks are fed from it.
struct Plain {
  std::array<int, 4> dims;
  std::vector<float> values;

  // For dims 2, 5, 3, 7 the value at (1, 2, 0, 3) is number ((1 * 5 + 2) * 3 + 0) * 7 + 3 = 150.
  int Offset(int n, int c, int y, int x) const { return ((n * dims[1] + c) * dims[2] + y) * dims[3] + x; }
  float operator()(int n, int c, int y, int x) const { return values[Offset(n, c, y, x)]; }
  // Looks at the row and column only. The image and channel have to be in range already.
  bool Inside(int y, int x) const { return y >= 0 && y < dims[2] && x >= 0 && x < dims[3]; }
};

template <class F>
Plain Make(std::array<int, 4> dims, F value) {
  // Calls value once for each position, in the order of the stored values. Callers rely on that
  // order: Lstm copies its states with a running counter, and Check draws its random numbers this
  // way.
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
  // f is captured by value, because the returned function outlives this call. The generic lambda
  // passes the four coordinates on as they are.
  return [f](In in) { return Make(in[0].dims, [&](auto... at) { return f(in[0](at...)); }); };
}
template <class F>
Reference MapPairs(F f) {
  return [f](In in) {
    std::array<int, 4> dims;
    // The output takes the larger extent on each axis. An input of extent 1 there is repeated, as
    // the std::min below holds its coordinate at 0.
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

struct Size {
  int h, w;
};
// The order is size, stride, padding, while the words of the pooling kernels have the padding
// before the stride.
struct Window {
  Size size, stride = {1, 1}, pad = {0, 0};
};

// kExclude divides the sum by the pixels inside the image, kInclude also counts those in the
// padding.
enum PoolKind { kMax, kExclude, kInclude };
// The output extents are handed in and not derived, so that the table states what each way of
// rounding has to give.
Reference Pool(PoolKind kind, Window s, Size out) {
  return [=](In in) {
    const auto [n, c, h, w] = in[0].dims;
    return Make({n, c, out.h, out.w}, [&, h = h, w = w](int n, int c, int y, int x) {
      const int top = y * s.stride.h - s.pad.h, left = x * s.stride.w - s.pad.w;
      float most = -INFINITY, sum = 0;
      int inside = 0, padded = 0;
      for (int i = top; i < top + s.size.h; ++i)
        for (int j = left; j < left + s.size.w; ++j) {
          // A window may reach past the padding when the output extent is rounded up, and such
          // places do not count. With height 6, padding 1 and a window over rows 5 to 7, only rows
          // 5 and 6 are counted. At the top no check is needed, since a window starts at -pad or
          // later.
          padded += i < h + s.pad.h && j < w + s.pad.w;
          if (!in[0].Inside(i, j)) continue;
          ++inside;
          sum += in[0](n, c, i, j);
          most = std::max(most, in[0](n, c, i, j));
        }
      return kind == kMax ? most : sum / (kind == kInclude ? padded : inside);
    });
  };
}

// Bilinear interpolation. The three fits differ only in where an output pixel lies in the input;
// weighting the four neighbours is the same for all.
Reference Interp(kernels::Fit fit, int out_h, int out_w) {
  return [=](In in) {
    const auto [n, c, h, w] = in[0].dims;
    return Make({n, c, out_h, out_w}, [&, h = h, w = w](int n, int c, int y, int x) {
      const auto locate = [&](int i, int from, int to) {
        // kDouble steps by half a pixel whatever the extents are. From 3 to 5 rows, row 4 lies at
        // 4.5 * 0.5 - 0.5 = 1.75, where kEdges would go to 4.5 * 0.6 - 0.5 = 2.2. kCorners puts
        // the first and last pixels of both images on each other: from 3 to 9, row 8 lies at 2.
        const double step = fit == kernels::Fit::kDouble ? 0.5 : double(from) / to;
        const double at = fit == kernels::Fit::kCorners ? i * (from - 1.0) / (to - 1.0) : (i + 0.5) * step - 0.5;
        // Keeps places outside the outer pixel centres on the edge, so that 2.2 in a height of 3
        // becomes 2.
        return std::clamp(at, 0.0, from - 1.0);
      };
      const double at_y = locate(y, h, out_h), at_x = locate(x, w, out_w);
      // The neighbour below or to the right may be missing at the edge. The edge pixel then stands
      // in for it, and its weight is 0 there anyway.
      const int top = at_y, left = at_x, bottom = std::min(top + 1, h - 1), right = std::min(left + 1, w - 1);
      const double v = at_y - top, u = at_x - left;
      return (1 - v) * ((1 - u) * in[0](n, c, top, left) + u * in[0](n, c, top, right)) +
             v * ((1 - u) * in[0](n, c, bottom, left) + u * in[0](n, c, bottom, right));
    });
  };
}

// in[0] holds the templates and in[1] the maps over which they slide without padding, so each axis
// loses the template extent less one.
Reference Correlate(int groups) {
  return [=](In in) {
    const Plain &t = in[0], &map = in[1];
    // There may be several maps per template and several templates per map channel. Templates of
    // 2, 12, 3, 3 over maps of 4, 4, 6, 7 in 2 groups give each = 2, m = 3 and depth = 2, so
    // output 4 compares template channels 8 and 9 with map channels 2 and 3.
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

// out(n, c, y, x) = in[input](source(n, c, y, x)).
template <class Source>
Reference Move(std::array<int, 4> dims, Source source) {
  // source returns a tuple of four coordinates, which std::apply spreads over the call operator of
  // Plain.
  return [=](In in) { return Make(dims, [&](auto... at) { return std::apply(in[0], source(at...)); }); };
}

// The inputs one behind the other along an axis.
Reference Join(int axis) {
  return [=](In in) {
    std::array<int, 4> dims = in[0].dims;
    for (size_t i = 1; i < in.size(); ++i) dims[axis] += in[i].dims[axis];
    return Make(dims, [&](auto... position) {
      std::array<int, 4> at{position...};
      size_t part = 0;
      // Walks through the inputs until the position falls into one of them. With 3, 5 and 1
      // channels, channel 8 becomes channel 0 of the third. The loop ends because a position is
      // smaller than the sum of the extents.
      for (; at[axis] >= in[part].dims[axis]; ++part) at[axis] -= in[part].dims[axis];
      return std::apply(in[part], at);
    });
  };
}
Reference Cut(int axis, int first, int extent) {
  return [=](In in) {
    std::array<int, 4> dims = in[0].dims;
    dims[axis] = extent;
    return Make(dims, [&](auto... position) {
      std::array<int, 4> at{position...};
      // Only the start on the cut axis shifts. A slice of 8 channels from channel 4 on reads
      // channel 4 + c for output c.
      at[axis] += first;
      return std::apply(in[0], at);
    });
  };
}

// The values of all positions whose coordinates agree with (n, c, y, x) on the axes that are not reduced.
std::vector<float> Group(const Plain& in, const char* reduced, int n, int c, int y, int x) {
  // `reduced` has one character per axis in the order N, C, H, W, and '1' means that the axis is
  // reduced. "0011" collects the whole plane of one channel. The coordinates given for reduced
  // axes are ignored.
  std::vector<float> values;
  // Make serves only as the loop over all positions; the tensor of zeros that it builds is thrown
  // away.
  Make(in.dims, [&](int i, int j, int k, int l) {
    const bool in_group = (reduced[0] == '1' || i == n) && (reduced[1] == '1' || j == c) &&
                          (reduced[2] == '1' || k == y) && (reduced[3] == '1' || l == x);
    if (in_group) values.push_back(in(i, j, k, l));
    return 0.f;
  });
  return values;
}
// `squares` is a plain sum. Whoever needs a variance divides it, by the count for the norms or by
// the count less one for the variance kernels.
struct Moments {
  double mean = 0, squares = 0;  // of the distances to the mean
  explicit Moments(const std::vector<float>& values) {
    for (float v : values) mean += v / static_cast<double>(values.size());
    for (float v : values) squares += (v - mean) * (v - mean);
  }
};
template <class F>  // f(values of a group): one output
Reference Reduce(const char* reduced, F f) {
  return [=](In in) {
    std::array<int, 4> dims = in[0].dims;
    // A reduced axis keeps its place with extent 1, so the output has four extents whatever is
    // reduced.
    for (int i = 0; i < 4; ++i)
      if (reduced[i] == '1') dims[i] = 1;
    return Make(dims, [&](auto... at) -> float { return f(Group(in[0], reduced, at...)); });
  };
}
template <class F>  // f(value, values of its group)
Reference Relate(const char* reduced, F f) {
  return [=](In in) {
    // Here the shape stays. Each value is set against its own group, to which it belongs itself.
    return Make(in[0].dims, [&](auto... at) -> float { return f(in[0](at...), Group(in[0], reduced, at...)); });
  };
}
// `start` has to be neutral for f. For maxima and minima the tables use -99 and 99, which lie
// beyond the inputs drawn in Check, from -4 up to 4.
Reference Fold(const char* reduced, float start, float (*f)(float, float)) {
  return Reduce(reduced, [=](const std::vector<float>& v) { return std::accumulate(v.begin(), v.end(), start, f); });
}

double Softmax(float x, const std::vector<float>& group) {
  double sum = 0;
  for (float v : group) sum += std::exp(v);
  return std::exp(x) / sum;
}
double Length(const std::vector<float>& group) {
  // The start 0.0 makes std::inner_product add in double; with 0 it would add in int and cut off
  // each fraction.
  return std::sqrt(std::inner_product(group.begin(), group.end(), group.begin(), 0.0));
}

// The value between four pixels; pixels outside are 0.
double Between(const Plain& in, int n, int c, double y, double x) {
  // std::floor and not a cast, which would round -0.5 up to 0 and lose the row outside the image.
  // The weights fall off linearly: y = 1.25 takes 0.75 of row 1 and 0.25 of row 2.
  const int top = std::floor(y), left = std::floor(x);
  double sum = 0;
  for (int i = top; i <= top + 1; ++i)
    for (int j = left; j <= left + 1; ++j)
      if (in.Inside(i, j)) sum += in(n, c, i, j) * (1 - std::abs(y - i)) * (1 - std::abs(x - j));
  return sum;
}

// A fixed series, the same in each run. The top 12 bits of x give 0 to 4095, which become values
// from -0.5 up to just below 0.5.
const std::vector<float> kNumbers = [] {  // for weights
  std::vector<float> values(2000);
  uint32_t x = 7;
  for (float& value : values) value = static_cast<float>((x = x * 1664525 + 1013904223) >> 20) / 4096 - 0.5f;
  return values;
}();
// Separate stretches of the one series, so that weights, biases and slopes differ. They point into
// kNumbers and must stay behind its definition.
const float *const kBiases = &kNumbers[1000], *const kSlopes = &kNumbers[1500];

// The defaults describe a layer with bias and without activation: a slope of 1 leaves negative
// sums as they are. With `slopes` each output has its own slope from kSlopes.
struct FullLayer {
  int outputs, axis;
  bool has_bias = true;
  float slope = 1;  // below zero
  bool slopes = false;
};
Reference FullyConnected(FullLayer layer) {
  return [=](In in) {
    std::array<int, 4> dims{in[0].dims[0], 1, 1, 1};
    // The outputs lie along one axis, chosen by the layer, and the other two have extent 1.
    dims[layer.axis] = layer.outputs;
    return Make(dims, [&](int n, int c, int y, int x) {
      // Of c, y and x only the one on that axis can differ from 0, so their sum is the number of
      // the output. The inputs are all values of one image, 5 * 2 * 3 = 30 for an input of 2, 5,
      // 2, 3.
      const int o = c + y + x, inputs = in[0].values.size() / in[0].dims[0];
      float sum = layer.has_bias ? kBiases[o] : 0;
      for (int i = 0; i < inputs; ++i) sum += kNumbers[o * inputs + i] * in[0].values[n * inputs + i];
      return sum > 0 ? sum : sum * (layer.slopes ? kSlopes[o] : layer.slope);
    });
  };
}

// `packed`: the weights stand in bands of 8 rows.
Reference Deconvolution(int outputs, Window window, int groups, bool packed, bool has_bias) {
  return [=](In in) {
    // The window has the same members as in pooling, but its stride spreads the input pixels over
    // a larger output.
    const auto [side, stride, pad] = window;
    const auto [n, c, h, w] = in[0].dims;
    // size and inputs count the channels of one group. `padded` rounds the input channels up to a
    // multiple of 4 and matters only for the packed form.
    const int size = outputs / groups, inputs = c / groups, padded = (c + 3) / 4 * 4, taps = side.h * side.w;
    // The output begins as the bias alone. 3 rows with stride 2, 4 taps and padding 1 give 2 * 2 +
    // 4 - 2 = 6 rows.
    Plain out = Make({n, outputs, (h - 1) * stride.h + side.h - 2 * pad.h, (w - 1) * stride.w + side.w - 2 * pad.w},
                     [&](int, int o, int, int) { return has_bias ? kBiases[o] : 0.f; });
    // Scatters instead of gathering: each input pixel adds its multiple of the filter to the
    // output, and what falls into the cut-off border is left out. `row` counts outputs of the
    // group times taps.
    for (int from = 0; from < n * c * h * w; ++from)
      for (int row = 0; row < size * taps; ++row) {
        // Takes the flat index apart again into column, row, channel and image.
        const int x = from % w, y = from / w % h, channel = from / w / h % c, image = from / w / h / c;
        const int to_y = stride.h * y + row % taps / side.w - pad.h, to_x = stride.w * x + row % side.w - pad.w;
        if (out.Inside(to_y, to_x))
          out.values[out.Offset(image, channel / inputs * size + row / taps, to_y, to_x)] +=
              in[0](image, channel, y, x) *
              kNumbers[packed ? (row / 8 * padded + channel) * 8 + row % 8 : channel * size * taps + row];
      }
    return out;
  };
}

Reference MatrixProduct(int mode) {
  return [=](In in) {
    const Plain &a = in[0], &b = in[1];
    // Matrices have their rows in C and their columns in W. Modes 3 and 4 transpose the first
    // factor, modes 2 and 4 the second, so the common depth is the height of `a` for modes above 2
    // and its width otherwise.
    const int depth = a.dims[mode > 2 ? 1 : 3];
    return Make({std::max(a.dims[0], b.dims[0]), a.dims[mode > 2 ? 3 : 1], 1, b.dims[mode % 2 ? 3 : 1]},
                [&](int n, int row, int, int column) {
                  // A batch of 1 is used again for each matrix of the other factor.
                  const int i = std::min(n, a.dims[0] - 1), j = std::min(n, b.dims[0] - 1);
                  float sum = 0;
                  for (int k = 0; k < depth; ++k)
                    sum += (mode > 2 ? a(i, k, 0, row) : a(i, row, 0, k)) *
                           (mode % 2 ? b(j, k, 0, column) : b(j, column, 0, k));
                  return sum;
                });
  };
}

// Where the arrays of a layer of 3 units with 5 inputs lie in kNumbers, and how far behind them those of the second
// direction.
enum { kInputWeights, kStateWeights = 60, kFirstBias = 96, kSecondBias = 108, kSecondDirection = 120 };

// The output `part` (all hidden states, the last h, the last c) of such a layer. A cell is a sequence of one step and
// has only the last two.
Reference Lstm(int part, int directions, bool state, bool cell) {
  return [=](In in) {
    constexpr int kUnits = 3;
    const std::array<int, 4> x = in[0].dims;
    // A sequence has its steps in N and its batch in C. A cell has the batch in N, and all else
    // follows from treating it as one step.
    const int steps = cell ? 1 : x[0], batch = cell ? x[0] : x[1], inputs = cell ? x[1] : x[2];
    const std::array<int, 4> last = cell ? std::array{batch, kUnits, 1, 1} : std::array{directions, batch, kUnits, 1};
    // The two directions stand side by side on the third axis, units 0 to 2 of the first and then
    // those of the second.
    Plain all = Make({steps, batch, directions * kUnits, 1}, [](auto...) { return 0.f; });
    // Fills the state in storage order by counting calls, with zeros where the network has no
    // inputs for it.
    Plain h = Make(last, [&, i = 0](auto...) mutable { return state ? in[1].values[i++] : 0; });
    Plain c = Make(last, [&, i = 0](auto...) mutable { return state ? in[2].values[i++] : 0; });
    for (int d = 0; d < directions; ++d)
      for (int step = 0; step < steps; ++step) {
        // The second direction reads the sequence from its end but stores its outputs at the step
        // it has read.
        const int t = d ? steps - 1 - step : step;
        // The gates of all units must see the hidden state of the step before. Without this copy,
        // unit 1 would already read the new value of unit 0.
        const std::vector<float> before = h.values;
        for (int row = 0; row < batch; ++row)
          for (int unit = 0; unit < kUnits; ++unit) {
            const int first = (d * batch + row) * kUnits;
            const auto gate = [&](int k) {
              // The rows of the weights are sorted by gate and then by unit: gate 2 of unit 1 is
              // row 7, whose 5 input weights are numbers 35 to 39. The 4 * 3 rows make 60 input
              // weights, 36 state weights and twice 12 biases, 120 numbers per direction.
              const int r = k * kUnits + unit;
              const float* const numbers = &kNumbers[d * kSecondDirection];
              double sum = numbers[kFirstBias + r] + numbers[kSecondBias + r];
              for (int i = 0; i < inputs; ++i)
                sum += numbers[kInputWeights + r * inputs + i] * in[0].values[(t * batch + row) * inputs + i];
              for (int i = 0; i < kUnits; ++i) sum += numbers[kStateWeights + r * kUnits + i] * before[first + i];
              return sum;
            };
            const auto sigmoid = [](double v) { return 1 / (1 + std::exp(-v)); };
            float& memory = c.values[first + unit];
            // Gate 1 scales what is kept, gate 0 what is added and gate 2 gives the new content.
            // Gate 3 below decides how much of the memory is shown. The memory needs no copy, as a
            // unit reads only its own.
            memory = memory * sigmoid(gate(1)) + sigmoid(gate(0)) * std::tanh(gate(2));
            h.values[first + unit] = all.values[((t * batch + row) * directions + d) * kUnits + unit] =
                std::tanh(memory) * sigmoid(gate(3));
          }
      }
    return part == 0 ? all : part == 1 ? h : c;
  };
}

// One network of one kernel and the function that computes its expected output. The type stands
// without its prefix, and the words are written as in the text of a network.
struct KernelCase {
  const char* type;
  std::vector<std::array<int, 4>> inputs;
  const char* words;
  Reference reference;
  std::vector<float> last = {};  // values of the last input, where they cannot be just any
  const char* outputs = "out";   // their names; the one named so is looked at
};

// The members follow the order of the nine words of correlation1d. direction is 1 for moves to the
// right only, -1 for the left only and 0 for both; shift displaces the window in both inputs
// alike.
struct Along {
  int pad, side = 1, stride = 1, step = 1, reach, direction = 0, shift = 0;
  bool normalise = false, distance = false;
};
Reference Correlate1d(Along s) {
  return [=](In in) {
    const auto [n, c, h, w] = in[0].dims;
    // The moves stay within the reach: a reach of 5 in steps of 2 allows 2 moves to a side, by 2
    // and 4.
    const int radius = s.side / 2, steps = s.reach / s.step;
    const int rows = (h + s.stride - 1) / s.stride;
    // The rows stay and only the stride thins them out, while the columns lose reach and radius on
    // both sides. A width of 9 with padding 4, reach 5, radius 1 and stride 2 gives (9 + 8 - 12 +
    // 1) / 2 = 3.
    const int columns = (w + 2 * s.pad - 2 * (s.reach + radius) + s.stride - 1) / s.stride;
    const auto pixel = [&, c = c](const Plain& map, int n, int k, int y, int x) -> double {
      // This has to come first, since the moments below exist only for pixels inside.
      if (!map.Inside(y, x)) return 0;
      const Moments m(Group(map, "0100", n, 0, y, x));
      // Normalising makes the channels of one pixel have mean 0 and variance 1, dividing by the
      // channel count and not by one less.
      return s.normalise ? (map(n, k, y, x) - m.mean) / std::sqrt(m.squares / c) : map(n, k, y, x);
    };
    return Make({n, steps * (s.direction ? 1 : 2) + 1, rows, columns}, [&, c = c](int n, int d, int y, int x) -> float {
      // The first channel is the move farthest to the left, unless only moves to the right are
      // asked for. Reach 4 in steps of 3 to the left gives the moves -3 and 0.
      const int moved = (s.direction == 1 ? d : d - steps) * s.step;
      const int middle = x * s.stride + s.reach + radius - s.pad + s.shift;
      double sum = 0;
      for (int i = y * s.stride - radius; i <= y * s.stride + radius; ++i)
        for (int j = middle - radius; j <= middle + radius; ++j)
          for (int k = 0; k < c; ++k) {
            const double a = pixel(in[0], n, k, i, j), b = pixel(in[1], n, k, i, j + moved);
            sum += s.distance ? std::abs(a - b) : a * b;
          }
      // A mean over the full window and all channels; pixels outside count as 0 in the sum and
      // still in the divisor.
      return sum / (s.side * s.side * c);
    });
  };
}

// Regions of whole pixels, cut into bins that take all pixels that they touch: their maxima, or the means of a channel
// for each bin.
struct Box {
  int image, left, top, w, h;
};
Reference BinsOf(std::vector<Box> boxes, int rows, int columns, bool maxima) {
  return [=](In in) {
    // For means, each bin has channels of its own, so 12 channels and 2 x 2 bins leave 3 channels.
    // Maxima keep the channels of the input.
    const int channels = maxima ? in[0].dims[1] : in[0].dims[1] / rows / columns;
    return Make({static_cast<int>(boxes.size()), channels, rows, columns}, [&](int region, int c, int y, int x) {
      const auto [image, left, top, w, h] = boxes[region];
      float most = -99, sum = 0;
      int pixels = 0;
      // A bin starts at the rounded down fraction and ends at the rounded up one. A height of 5 in
      // 2 bins gives rows 0 to 2 and 2 to 4, so row 2 counts in both.
      for (int i = top + y * h / rows; i < top + ((y + 1) * h + rows - 1) / rows; ++i)
        for (int j = left + x * w / columns; j < left + ((x + 1) * w + columns - 1) / columns; ++j, ++pixels) {
          const float v = in[0](image, maxima ? c : (c * rows + y) * columns + x, i, j);
          most = std::max(most, v);
          sum += v;
        }
      return maxima ? most : sum / pixels;
    });
  };
}

// Regions (perhaps the image, then the corners) cut into 2 x 3 bins, each looked at in some places along both axes.
// `last`: what belongs to a region behind its second corner. places(begin, end) are those of a bin. Up to one pixel
// around the image they have the value of its edge, and further out 0.
template <class Places>
Reference PlacesOf(float scale, int last, bool maxima, Places places) {
  return [=](In in) {
    const Plain& regions = in[1];
    // Regions of 5 numbers begin with the index of their image and have corner = 1. With 4 numbers
    // corner is 0, and region i belongs to image i.
    const int corner = regions.dims[1] - 4;
    return Make({regions.dims[0], in[0].dims[1], 2, 3}, [&](int i, int c, int y, int x) -> float {
      const auto along = [&](int axis, int bin, int bins) {
        // axis is 0 for x and 1 for y, as the corners are given x first. With scale 0.5 and last =
        // 1, a region from x = 2 to 9 begins at 1, and each of its 3 bins is (0.5 * 10 - 1) / 3 =
        // 4/3 wide.
        const double low = scale * regions(i, corner + axis, 0, 0);
        const double size = (scale * (regions(i, corner + axis + 2, 0, 0) + last) - low) / bins;
        return places(low + bin * size, low + (bin + 1) * size);
      };
      const std::vector<double> rows = along(1, y, 2), columns = along(0, x, 3);
      double most = -99, sum = 0;
      for (double row : rows)
        for (double column : columns) {
          const int image = corner ? regions(i, 0, 0, 0) : i, bottom = in[0].dims[2] - 1, right = in[0].dims[3] - 1;
          // Decided by the place before clamping. Both coordinates have to be near, so a place far
          // out on one axis gives 0 even if the other lies inside.
          const bool near = row >= -1 && row <= bottom + 1 && column >= -1 && column <= right + 1;
          const double v =
              near ? Between(in[0], image, c, std::clamp<double>(row, 0, bottom), std::clamp<double>(column, 0, right))
                   : 0;
          most = std::max(most, v);
          sum += v;
        }
      return maxima ? most : sum / (rows.size() * columns.size());
    });
  };
}
// So many places, or one for each pixel that a bin begins. Its ends are `border` distances from the first and last one.
auto Evenly(int wanted, double border) {
  return [=](double begin, double end) {
    // Without a wanted number a bin that is 2.25 pixels long gets 3 places.
    const int count = wanted ? wanted : static_cast<int>(std::ceil(end - begin));
    std::vector<double> places;
    // A border of 1 puts 2 places at 1/3 and 2/3 of the bin; a border of 0.5 puts 3 places at 1/6,
    // 3/6 and 5/6.
    for (int i = 0; i < count; ++i) places.push_back(begin + (end - begin) * (border + i) / (count - 1 + 2 * border));
    return places;
  };
}

// Of each channel the positive values that are the largest within a radius. Each pass before the last takes away what
// surrounds them.
Reference Peaks(int passes, int radius) {
  return [=](In in) {
    Plain left = in[0];
    // Leaves only through the return at the last pass, so passes has to be 1 or more.
    for (int pass = 1;; ++pass) {
      // Visits the square around a pixel, the pixel itself included, and leaves out what lies
      // outside the image.
      const auto near = [&](int y, int x, auto visit) {
        for (int i = y - radius; i <= y + radius; ++i)
          for (int j = x - radius; j <= x + radius; ++j)
            if (left.Inside(i, j)) visit(i, j);
      };
      const Plain peaks = Make(left.dims, [&](int n, int c, int y, int x) {
        // The start at 0 means that a negative value can never equal the maximum, which makes it 0
        // in the result.
        float most = 0;
        near(y, x, [&](int i, int j) { most = std::max(most, left(n, c, i, j)); });
        return left(n, c, y, x) == most ? most : 0;
      });
      // The last pass returns its peaks without clearing around them. Traced for 9, 8, 7 down to 1
      // with radius 1: the first pass finds 9, the second also 7, and the fifth 9, 7, 5, 3 and 1.
      if (pass == passes) return peaks;
      left = Make(left.dims, [&](int n, int c, int y, int x) {
        bool beside = false;
        near(y, x, [&](int i, int j) { beside = beside || peaks(n, c, i, j) > 0; });
        // Near a peak only the peaks themselves remain and the rest becomes 0, so that smaller
        // maxima further out can show in the next pass. Values away from peaks stay as they are.
        return beside ? peaks(n, c, y, x) : left(n, c, y, x);
      });
    }
  };
}

// With filters of 3 x 3 at every pixel, and perhaps a bias.
Reference LocalConvolution(int pad) {
  return [=](In in) {
    return Make(in[0].dims, [&](int n, int c, int y, int x) {
      // A single set of filters serves all images.
      const int from = in[1].dims[0] == 1 ? 0 : n;
      // Channels 0 to 8 are the taps, row by row, and a tenth channel is the bias of the pixel.
      float sum = in[1].dims[1] > 9 ? in[1](from, 9, y, x) : 0;
      for (int t = 0; t < 9; ++t)
        if (const int i = y + t / 3 - pad, j = x + t % 3 - pad; in[0].Inside(i, j))
          sum += in[1](from, t, y, x) * in[0](n, c, i, j);
      return sum;
    });
  };
}

Plain Warp(In in) {
  return Make(in[0].dims, [&](int n, int c, int y, int x) -> float {
    const int from = in[1].dims[0] == 1 ? 0 : n;
    // Channel 0 of the flow moves along x and channel 1 along y, both in pixels. What is fetched
    // from outside the image fades to 0.
    return Between(in[0], n, c, y + in[1](from, 1, y, x), x + in[1](from, 0, y, x));
  });
}

// 5 channels and a width of 7 leave remainders in blocks of four; kWide has two full blocks of
// channels but a width of 9.
const std::array<int, 4> kOdd{2, 5, 3, 7}, kWide{2, 8, 6, 9};
// Values on both sides of 0 and of 6, the two bends of relu6. The random inputs stay below 4 and
// would not reach the upper one.
const std::vector<float> kAroundSix{7, -3, 2, 6.5, 0, -8, 5, 100, 1, -1};

// The second extent is the one that the blocked layout cuts into fours, so broadcasting is tried
// on each axis by itself and on several together.
const KernelCase kElements[] = {
    {"add", {kOdd, kOdd}, "", MapPairs(std::plus<float>())},
    {"add", {kOdd, {1, 1, 3, 1}}, "", MapPairs(std::plus<float>())},
    {"scale",
     {kOdd},
     "c:five c:other5 1 1 1",
     [](In in) {
       // The constants five and other5 hold c + 1 and 9 - 2 * c, so the formula can do without
       // looking them up.
       return Make(kOdd, [&](int n, int c, int y, int x) { return in[0](n, c, y, x) * (c + 1) + 9 - 2 * c; });
     }},
    {"scale",
     {kOdd, {1, 1, 1, 7}},
     "0 c:other7 3 1 1",
     [](In in) {
       // The scale comes from the second input here and only the bias from a constant, both along
       // the width.
       return Make(kOdd, [&](int n, int c, int y, int x) { return in[0](n, c, y, x) * in[1](0, 0, 0, x) + 9 - 2 * x; });
     }},
    {"scale", {kOdd, {1, 5, 1, 1}}, "0 0 1 0 0", MapPairs(std::multiplies<float>())},
    {"scale", {kOdd, {2, 5, 1, 1}}, "0 0 0 2 0", MapPairs(std::multiplies<float>())},
    {"scale", {kOdd, {1, 1, 3, 7}}, "0 0 2 2 0", MapPairs(std::multiplies<float>())},
    {"scale", {kOdd, {1, 1, 1, 1}}, "0 0 0 0 0", MapPairs(std::multiplies<float>())},  // no axis: one value for all
    {"log", {kOdd}, "f:0 f:1 f:3", Map([](float x) { return std::log(x + 3); })},
    {"log", {kOdd}, "f:10 f:2 f:5", Map([](float x) { return std::log10(2 * x + 5); })},
    {"mul", {kOdd, kOdd}, "", MapPairs(std::multiplies<float>())},
    {"mul", {{1, 5, 1, 1}, kOdd}, "", MapPairs(std::multiplies<float>())},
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
    {"relu6", {{2, 5, 1, 1}}, "", Map([](float x) { return std::clamp(x, 0.f, 6.f); }), kAroundSix},
    {"relu6", {{2, 5, 1, 1}}, "f:0.5", Map([](float x) { return x < 0 ? x / 2 : std::min(x, 6.f); }), kAroundSix},
    {"scales", {kOdd}, "f:2 f:1", Map([](float x) { return 2 * x + 1; })},
    {"sigmoid", {kOdd}, "", Map([](float x) { return 1 / (1 + std::exp(-x)); })},
    {"sqrt", {kOdd}, "", Map([](float x) { return std::sqrt(x); })},
    {"sub", {{1, 5, 3, 7}, {2, 1, 1, 7}}, "", MapPairs(std::minus<float>())},
    {"tanh", {kOdd}, "", Map([](float x) { return std::tanh(x); })},
};

// The pooling words are size, padding and stride, then 1 for rounding the output extent up and 1
// for a window as large as the image. A height of 6 with padding 1, size 3 and stride 2 rounds 5 /
// 2 up to 3 and gives 4 rows.
const KernelCase kPooling[] = {
    {"interp", {kOdd}, "6 11 0", Interp(kernels::Fit::kEdges, 6, 11)},
    {"interp", {kOdd, {1, 1, 2, 3}}, "0 0 0", Interp(kernels::Fit::kEdges, 2, 3)},
    {"interp", {kOdd, {1, 1, 5, 14}}, "0 0 2", Interp(kernels::Fit::kDouble, 5, 14)},
    {"interp", {kOdd}, "3 7 2", Interp(kernels::Fit::kDouble, 3, 7)},
    {"interp", {kOdd}, "9 4 1", Interp(kernels::Fit::kCorners, 9, 4)},
    {"pooling.max_f2s2_pooling", {kWide}, "2 2 0 0 2 2 0 0", Pool(kMax, {{2, 2}, {2, 2}}, {3, 4})},
    {"pooling.max_f3s1_pooling", {kWide}, "3 3 2 1 1 1 0 0", Pool(kMax, {{3, 3}, {1, 1}, {2, 1}}, {8, 9})},
    {"pooling.max_f3s2_pooling", {kWide}, "3 3 1 2 2 2 1 0", Pool(kMax, {{3, 3}, {2, 2}, {1, 2}}, {4, 6})},
    {"pooling.max_global_pooling", {kWide}, "1 1 0 0 1 1 0 1", Pool(kMax, {{6, 9}}, {1, 1})},
    {"pooling.max_naive_pooling", {kWide}, "2 4 1 2 3 1 0 0", Pool(kMax, {{2, 4}, {3, 1}, {1, 2}}, {3, 10})},
    {"pooling.max_naive_pooling", {kWide}, "3 4 0 0 2 3 1 0", Pool(kMax, {{3, 4}, {2, 3}}, {3, 3})},
    {"pooling.mean_exclude_f2s2_pooling", {kWide}, "2 2 0 0 2 2 1 0", Pool(kExclude, {{2, 2}, {2, 2}}, {3, 5})},
    {"pooling.mean_exclude_f3s1_pooling",
     {kWide},
     "3 3 1 2 1 1 0 0",
     Pool(kExclude, {{3, 3}, {1, 1}, {1, 2}}, {6, 11})},
    {"pooling.mean_exclude_global_pooling", {kWide}, "1 1 0 0 1 1 0 1", Pool(kExclude, {{6, 9}}, {1, 1})},
    {"pooling.mean_exclude_naive_pooling",
     {kWide},
     "4 5 2 1 3 2 0 0",
     Pool(kExclude, {{4, 5}, {3, 2}, {2, 1}}, {3, 4})},
    {"pooling.mean_exclude_naive_pooling", {kWide}, "3 4 0 0 1 1 0 0", Pool(kExclude, {{3, 4}}, {4, 6})},
    {"pooling.mean_exclude_naive_pooling",
     {kWide},
     "5 6 2 1 1 1 0 0",
     Pool(kExclude, {{5, 6}, {1, 1}, {2, 1}}, {6, 6})},
    {"pooling.mean_include_pooling", {kWide}, "3 5 1 2 2 3 1 0", Pool(kInclude, {{3, 5}, {2, 3}, {1, 2}}, {4, 4})},
};

const KernelCase kStatistics[] = {
    {"groupnorm",
     {{2, 6, 3, 4}},
     "c:six c:other6 f:0.5 0 0 3",
     [](In in) {
       return Make(in[0].dims, [&](int n, int c, int y, int x) -> float {
         // 6 channels in 3 groups are pairs: channel 3 belongs with channel 2, as 3 / 2 * 2 = 2.
         // Two planes of 3 x 4 make the 24 values by which the squares are divided below.
         std::vector<float> group = Group(in[0], "0011", n, c / 2 * 2, 0, 0),
                            other = Group(in[0], "0011", n, c / 2 * 2 + 1, 0, 0);
         group.insert(group.end(), other.begin(), other.end());
         const Moments m(group);
         return (in[0](n, c, y, x) - m.mean) / std::sqrt(m.squares / 24 + 0.5) * (c + 1) + 9 - 2 * c;
       });
     }},
    {"instance_norm",
     {kOdd},
     "0 0 0 f:0.5 0",
     Relate("0011",
            [](float x, const std::vector<float>& v) {
              return (x - Moments(v).mean) / std::sqrt(Moments(v).squares / v.size() + 0.5);
            })},
    {"instance_norm",
     {kOdd},
     "c:five c:other5 0 f:0.5 1",
     [](In in) {
       return Make(kOdd, [&](int n, int c, int y, int x) -> float {
         const Moments m(Group(in[0], "0011", n, c, 0, 0));
         // The 0.5 from the words is added to the variance under the root, and 21 is the size of a
         // 3 x 7 plane. Scale and bias follow after normalising.
         return (in[0](n, c, y, x) - m.mean) / std::sqrt(m.squares / 21 + 0.5) * (c + 1) + 9 - 2 * c;
       });
     }},
    {"mean", {kOdd}, "0 0 0 1 1", Reduce("0011", [](const auto& v) { return Moments(v).mean; })},
    {"mean", {kOdd}, "0 0 1 1 0", Reduce("0110", [](const auto& v) { return Moments(v).mean; })},
    {"normalize",
     {kOdd},
     "1 f:2",
     Relate("0100",
            [](float x, const auto& v) {
              return x / std::accumulate(v.begin(), v.end(), 0.0, [](double a, float b) { return a + std::abs(b); });
            })},
    {"normalize", {kOdd}, "2 f:2", Relate("0111", [](float x, const auto& v) { return 2 * x / Length(v); })},
    {"normalize", {kOdd}, "2 f:2 1 0", Relate("1000", [](float x, const auto& v) { return 2 * x / Length(v); })},
    {"normalize",
     {{2, 1, 1, 1}},
     "2 f:1 1 0",
     Relate("1000", [](float, const auto&) { return 0.5; }),  // squares as large as what keeps them from 0
     {1e-6, 1e-6}},
    {"normalize", {kOdd}, "2 f:2 1 1", Relate("0100", [](float x, const auto& v) { return x / Length(v); })},
    {"normalize", {kOdd}, "2 f:2 1 3", Relate("0001", [](float x, const auto& v) { return x / Length(v); })},
    {"reduction", {kOdd}, "1 0 0 0", Fold("1111", 0, [](float a, float x) { return a + x; })},
    {"reduction", {kOdd}, "2 1 0 0", Fold("0111", 0, [](float a, float x) { return a + std::abs(x); })},
    {"reduction", {kOdd}, "3 2 0 0", Fold("0011", 0, [](float a, float x) { return a + x * x; })},
    {"reduction", {kOdd}, "4 1 0 0", Reduce("0111", [](const auto& v) { return Moments(v).mean; })},
    {"reduction", {{2, 3, 1, 2}}, "5 1 0 0", Fold("0111", 1, [](float a, float x) { return a * x; })},
    {"reduction", {kOdd}, "6 -1 0 0", Fold("0001", -99, [](float a, float x) { return std::max(a, x); })},
    {"reduction",
     {{2, 3, 1, 1}},
     "6 1 0 0",
     Fold("0111", -99, [](float a, float x) { return std::max(a, x); }),
     {-1, -2, -3, -6, -5, -4}},
    {"reduction",
     {{2, 3, 1, 1}},
     "7 1 0 0",
     Fold("0111", 99, [](float a, float x) { return std::min(a, x); }),
     {1, 2, 3, 6, 5, 4}},
    {"softmax", {kOdd}, "0", Relate("0111", Softmax)},
    {"softmax", {{6, 5, 1, 1}}, "1", Relate("0100", Softmax)},
    {"softmax", {kOdd}, "2", Relate("0010", Softmax)},
    {"softmax", {kOdd}, "3", Relate("0001", Softmax)},
    {"topksoftmax",
     {{6, 5, 3, 1}},
     "1 2",
     Relate("0111",
            [](float x, std::vector<float> v) -> double {
              // v is a copy and may be sorted. Only the two largest values share the softmax; all
              // that is smaller than the second gets 0.
              std::ranges::sort(v, std::greater());
              v.resize(2);
              return x < v[1] ? 0 : Softmax(x, v);
            })},
    {"topksoftmax",
     {{1, 7, 1, 1}},
     "1 3",
     [](In in) { return Make(in[0].dims, [](int, int c, int, int) { return c == 0 || c > 4 ? 1 / 3.f : 0; }); },
     {3, 3, 3 - 1e-6, 3, 3, 3 + 1e-6, 3 + 1e-6}},
    {"topksoftmax",  // the later one of two equal values
     {{1, 3, 1, 1}},
     "1 1",
     [](In in) { return Make(in[0].dims, [](int, int c, int, int) { return c == 1; }); },
     {2, 2, 1}},
    {"variance", {kOdd}, "0 0 1 0 0", Reduce("0100", [](const auto& v) { return Moments(v).squares / 4; })},
    {"variance", {kOdd}, "0 0 0 0 1", Reduce("0001", [](const auto& v) { return Moments(v).squares / 6; })},
};

// Most of these only move values, so a reference names the place in the input from which an output
// comes. Joins and cuts along the channels include sizes that do not end on a block of four.
const KernelCase kMovement[] = {
    {"concat", {{1, 5, 2, 3}, {2, 5, 2, 3}}, "0", Join(0)},
    {"concat", {{2, 3, 2, 3}, {2, 5, 2, 3}, {2, 1, 2, 3}}, "1", Join(1)},
    {"concat", {{2, 4, 2, 3}, {2, 8, 2, 3}, {2, 3, 2, 3}}, "1", Join(1)},
    {"concat", {{2, 5, 2, 3}, {2, 5, 1, 3}}, "2", Join(2)},
    {"concat", {{2, 5, 2, 3}, {2, 5, 2, 1}}, "3", Join(3)},
    {"copy", {kOdd}, "", Map([](float x) { return x; })},
    {"mirror", {kOdd}, "", Move(kOdd, [](int n, int c, int y, int x) { return std::tuple(n, c, y, 6 - x); })},
    {"nnupsample",
     {kOdd},
     "3",
     Move({2, 5, 9, 21}, [](int n, int c, int y, int x) { return std::tuple(n, c, y / 3, x / 3); })},
    {"reflection_pad",
     {kOdd},
     "2 3",
     Move({2, 5, 7, 13},
          [](int n, int c, int y, int x) {
            // Reflects twice, at the first and at the last row. For height 3 and padding 2, row 0
            // gives |0 - 2| = 2, so input row 2, and row 6 gives 4, which comes back as 2 - |2 -
            // 4| = 0.
            return std::tuple(n, c, 2 - std::abs(2 - std::abs(y - 2)), 6 - std::abs(6 - std::abs(x - 3)));
          })},
    {"reshape",
     {{1, 6, 1, 2}},
     "0 2 -1 3",
     Move({1, 2, 2, 3},
          [](int n, int c, int y, int x) {
            // Both shapes number their 12 values alike. The -1 stands for the extent that is left
            // over, 12 / (2 * 3) = 2.
            const int i = 6 * c + 3 * y + x;
            return std::tuple(n, i / 2, 0, i % 2);
          })},
    {"subpixeldown",
     {{2, 3, 4, 6}},
     "2",
     Move({2, 12, 2, 3},
          [](int n, int c, int y, int x) { return std::tuple(n, c / 4, 2 * y + c % 4 / 2, 2 * x + c % 2); })},
    {"subpixelup",
     {{2, 8, 2, 3}},
     "2",
     Move({2, 2, 4, 6},
          [](int n, int c, int y, int x) { return std::tuple(n, 4 * c + y % 2 * 2 + x % 2, y / 2, x / 2); })},
    {"tile", {kOdd}, "0 2", Move({4, 5, 3, 7}, [](int n, int c, int y, int x) { return std::tuple(n % 2, c, y, x); })},
    {"tile", {kOdd}, "1 2", Move({2, 10, 3, 7}, [](int n, int c, int y, int x) { return std::tuple(n, c % 5, y, x); })},
    {"tile", {kOdd}, "2 2", Move({2, 5, 6, 7}, [](int n, int c, int y, int x) { return std::tuple(n, c, y % 3, x); })},
    {"transpose",
     {kOdd},
     "0 3 1 2",
     Move({2, 7, 5, 3}, [](int n, int c, int y, int x) { return std::tuple(n, y, x, c); })},
    {"transpose",
     {kOdd},
     "1 0 3 2",
     Move({5, 2, 7, 3}, [](int n, int c, int y, int x) { return std::tuple(c, n, x, y); })},
    {"slice", {{5, 3, 2, 3}}, "0 1 3 1", Cut(0, 1, 3), {}, "x,out,y"},
    {"slice", {{2, 9, 2, 3}}, "1 2 3 4", Cut(1, 2, 3), {}, "x,out,y"},
    {"slice", {{2, 12, 2, 3}}, "1 4 8", Cut(1, 4, 8), {}, "x,out"},
    {"slice", {{2, 6, 2, 3}}, "1", Cut(1, 4, 2), {}, "x,y,out"},
    {"slice", {{2, 5, 6, 3}}, "2 1 2 3", Cut(2, 3, 3), {}, "x,y,out"},
    {"slice", {{2, 5, 2, 7}}, "3 2 4 1", Cut(3, 2, 4), {}, "x,out,y"},
};

// For correlation2d a word of 0 means one group, like the reference with 1. The widths are chosen
// so that the output has whole groups of eight columns, a few more, or fewer than eight.
const KernelCase kPlaces[] = {
    {"correlation2d", {{1, 2, 3, 2}, {2, 2, 6, 5}}, "0", Correlate(1)},
    {"correlation2d", {{1, 2, 2, 11}, {1, 2, 6, 27}}, "0", Correlate(1)},  // two groups of eight columns, and one more
    {"correlation2d", {{1, 2, 3, 3}, {2, 2, 7, 6}}, "2", Correlate(2)},
    {"correlation2d", {{1, 1, 2, 8}, {1, 1, 2, 15}}, "0", Correlate(1)},
    {"correlation2d", {{1, 3, 2, 17}, {1, 3, 3, 25}}, "3", Correlate(3)},
    {"correlation2d", {{2, 6, 2, 3}, {4, 6, 4, 5}}, "3", Correlate(3)},
    {"correlation2d", {{1, 5, 3, 3}, {1, 5, 6, 7}}, "5", Correlate(5)},
    {"correlation2d", {{2, 12, 3, 3}, {4, 4, 6, 7}}, "2", Correlate(2)},
    {"correlation2d", {{1, 3, 2, 3}, {1, 1, 4, 5}}, "0", Correlate(1)},
    {"correlation1d", {kOdd, kOdd}, "2 1 1 1 2 0 0 0 0", Correlate1d({.pad = 2, .reach = 2})},
    {"correlation1d",
     {{2, 5, 5, 9}, {2, 5, 5, 9}},
     "4 3 2 2 5 1 1 0 1",
     Correlate1d({.pad = 4, .side = 3, .stride = 2, .step = 2, .reach = 5, .direction = 1, .shift = 1, .distance = 1})},
    {"correlation1d",
     {kOdd, kOdd},
     "3 1 1 3 4 -1 -2 1 0",
     Correlate1d({.pad = 3, .step = 3, .reach = 4, .direction = -1, .shift = -2, .normalise = true})},
    {"draw_heatmap",
     {{2, 4, 1, 1}},
     "8 9",
     [](In in) {
       return Make({2, 1, 8, 9}, [&](int n, int, int y, int x) {
         const auto hit = [&](int i) {
           // Coordinates come as x, y and are rounded, halves away from 0: 2.5 marks column 3. The
           // last point of the second image has row 8 in a height of 8 and leaves no mark.
           return std::round(in[0](n, i, 0, 0)) == x && std::round(in[0](n, i + 1, 0, 0)) == y;
         };
         return hit(0) || hit(2) ? 1.f : 0.f;
       });
     },
     {8, 2.4, 0, 7.4, 2.5, 5, 4, 8}},
    {"localconvolution", {{2, 5, 3, 4}, {2, 9, 3, 4}}, "3 2 0 0", LocalConvolution(2)},
    {"localconvolution", {{2, 5, 3, 4}, {1, 10, 3, 4}}, "3 1 0 1", LocalConvolution(1)},
    {"main_transform",
     {{2, 6, 1, 1}, {2, 4, 1, 1}},
     "100 50",
     [](In in) {
       return Make(in[0].dims, [&](int n, int c, int, int) {
         // Even channels are x, odd ones y, and the box holds its low corner before the high one.
         // The words give the height first, so x is scaled by 50: in the box from 10 to 30, x = 20
         // becomes 50 * 10 / 20 = 25.
         const float low = in[1](n, c % 2, 0, 0), high = in[1](n, c % 2 + 2, 0, 0);
         return (c % 2 ? 100 : 50) * (in[0](n, c, 0, 0) - low) / (high - low);
       });
     },
     {10, 20, 30, 60, 5, 1, 8, 3}},
    {"roi_transform",
     {{2, 6, 1, 1}, {2, 4, 1, 1}},
     "100 50",
     [](In in) {
       return Make(in[0].dims, [&](int n, int c, int, int) {
         const float low = in[1](n, c % 2, 0, 0), high = in[1](n, c % 2 + 2, 0, 0);
         // The way back for the same box: 25 / 50 * 20 + 10 = 20.
         return in[0](n, c, 0, 0) / (c % 2 ? 100 : 50) * (high - low) + low;
       });
     },
     {10, 20, 30, 60, 5, 1, 8, 3}},
    {"warp", {{2, 5, 6, 7}, {2, 2, 6, 7}}, "", Warp},
    {"warp", {{2, 5, 6, 7}, {1, 2, 6, 7}}, "", Warp},
    {"windowgather",  // of the centres only channel 0 counts
     {{2, 5, 6, 7}, {2, 4, 2, 2}},
     "3 1",
     [](In in) {
       return Make({4, 5, 3, 3}, [&](int k, int c, int y, int x) {
         // Two windows per image, each centre given as row and column and cut to whole numbers, so
         // 0.9 counts as row 0. Its window of 3 starts at row -1, and pixels outside the image are
         // 0.
         const int row = static_cast<int>(in[1](k / 2, 0, k % 2, 0)) - 1 + y;
         const int column = static_cast<int>(in[1](k / 2, 0, k % 2, 1)) - 1 + x;
         return in[0].Inside(row, column) ? in[0](k / 2, c, row, column) : 0;
       });
     },
     {0.9, 2, 4, 6.5, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 5, 0, 2, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
    {"windowscatter",
     {{2, 5, 6, 7}, {4, 5, 2, 2}, {2, 1, 2, 2}},
     "2",
     [](In in) {
       return Make(in[0].dims, [&](int n, int c, int y, int x) {
         for (int k : {1, 0}) {  // the later one on top
           // A centre of 2 puts the window of two rows on rows 1 and 2. Pixels under neither
           // window keep the value of the image.
           const int row = y + 1 - in[2](n, 0, k, 0), column = x + 1 - in[2](n, 0, k, 1);
           if (row >= 0 && row < 2 && column >= 0 && column < 2) return in[1](2 * n + k, c, row, column);
         }
         return in[0](n, c, y, x);
       });
     },
     {2, 2, 2, 3, 5, 1, 1, 6}},
};

// The boxes beside the region numbers are worked out by hand. For roipooling both corners are
// scaled, rounded and included: x from 1 to 11 at 0.5 gives columns 1 to 6, so left = 1 and w = 6.
const KernelCase kRegions[] = {
    {"prob_nms", {{2, 2, 6, 7}}, "1 2", Peaks(1, 2)},
    {"prob_nms", {{2, 2, 6, 7}}, "3 1", Peaks(3, 1)},
    {"prob_nms", {{1, 1, 1, 9}}, "5 1", Peaks(5, 1), {9, 8, 7, 6, 5, 4, 3, 2, 1}},  // each pass finds one more
    {"prob_nms",                                                                    // as many passes as there can be
     {{1, 1, 1, 4}},
     "-1 1",
     [](In in) { return Make(in[0].dims, [](int, int, int, int x) { return x == 0 ? 2 : 0; }); },
     {2, 1, -1, NAN}},
    {"psroipooling",
     {{2, 12, 7, 7}, {2, 5, 1, 1}},
     "3 2 f:0.5 f:1.5",
     BinsOf({{1, 2, 1, 2, 5}, {0, 2, 0, 5, 2}}, 2, 2, false),
     {1, 4.5, 3.5, 6.5, 9.5, 0, 5.5, 0.5, 11.5, 2.5}},
    {"psroipooling",  // regions of much less than a pixel
     {{2, 12, 7, 7}, {2, 5, 1, 1}},
     "3 2 f:0.05 f:1",
     BinsOf({{1, 2, 4, 1, 1}, {0, 1, 3, 1, 1}}, 2, 2, false),
     {1, 49, 89, 49, 89, 0, 29, 69, 29, 69}},
    {"roialign",
     {{2, 5, 6, 7}, {2, 5, 1, 1}},
     "2 3 f:0.5",
     PlacesOf(0.5, 0, true,
              [](double begin, double end) {
                std::vector<double> places{begin, end};  // and all whole numbers between them
                for (double place = std::ceil(begin); place < end; ++place) places.push_back(place);
                return places;
              }),
     {1, 2, 1, 9, 8, 0, 1, 4, 11, 9}},
    {"roialignpooling",
     {{2, 5, 6, 7}, {2, 5, 1, 1}},
     "2 3 f:0.5 2",
     PlacesOf(0.5, 1, true, Evenly(2, 1)),
     {1, 2, 1, 9, 8, 0, 1, 4, 11, 9}},
    {"roialignpoolingpod",
     {{2, 5, 6, 7}, {2, 5, 1, 1}},
     "2 3 f:0.5 3",
     PlacesOf(0.5, 0, false, Evenly(3, 0.5)),
     {1, 2, 1, 9, 8, 0, -5, 4, 11, 14}},
    {"roialignpoolingpod",
     {{2, 5, 6, 7}, {2, 4, 1, 1}},
     "2 3 f:0.5 0",
     PlacesOf(0.5, 0, false, Evenly(0, 0.5)),
     {1, 2, 9, 8, 0, 1, 11, 10}},
    {"roipooling",
     {{2, 5, 6, 7}, {2, 5, 1, 1}},
     "2 3 f:0.5",
     BinsOf({{1, 1, 0, 6, 4}, {0, 0, 2, 4, 3}}, 2, 3, true),
     {1, 1, 0, 11, 5, 0, -0.9, 3, 5, 7}},
};

// The words of the deconvolutions follow the order of the convolution words, ending with the
// constants of weights and biases. 4294967295 in place of a constant means no bias.
const KernelCase kProducts[] = {
    {"deconv",
     {{2, 5, 3, 4}},
     "4 3 1 0 2 3 1 0 1 1 0 6 0 c:many c:biases",
     Deconvolution(6, {{4, 3}, {2, 3}, {1, 0}}, 1, true, true)},
    {"deconv.original_filter",
     {{2, 5, 3, 4}},
     "3 4 1 2 3 2 1 0 1 1 0 6 0 c:many c:biases",
     Deconvolution(6, {{3, 4}, {3, 2}, {1, 2}}, 1, false, true)},
    {"deconv_with_group",
     {{2, 6, 3, 4}},
     "4 3 2 1 2 3 2 0 1 1 0 10 0 c:many c:biases",
     Deconvolution(10, {{4, 3}, {2, 3}, {2, 1}}, 2, false, true)},
    {"deconv_with_group",
     {{1, 3, 3, 4}},
     "4 4 1 1 2 2 1 0 1 1 0 5 0 c:many 4294967295",
     Deconvolution(5, {{4, 4}, {2, 2}, {1, 1}}, 1, false, false)},
    {"fc", {{2, 3, 1, 2}}, "70 1 1 c:many c:biases 1", FullyConnected({.outputs = 70, .axis = 1})},
    {"fc_v2", {{2, 5, 2, 3}}, "13 1 1 c:packed c:biases 0", FullyConnected({.outputs = 13, .axis = 1})},
    {"fc_v2",
     {{2, 5, 2, 3}},
     "13 3 0 c:many c:biases 1 1 f:0.5",
     FullyConnected({.outputs = 13, .axis = 3, .has_bias = false, .slope = 0.5})},
    {"fc_v2",
     {{2, 5, 2, 3}},
     "13 2 1 c:many c:biases 1 2 0 c:slopes",
     FullyConnected({.outputs = 13, .axis = 2, .slopes = true})},
    {"fc_v3", {{2, 3, 1, 3}}, "7 1 1 c:many c:biases 0", FullyConnected({.outputs = 7, .axis = 1})},
    {"lstm", {{4, 2, 5, 1}}, "3 1 c:x0 c:h0 c:a0 c:b0 c:x1 c:h1 c:a1 c:b1", Lstm(0, 2, false, false), {}, "out,y,z"},
    {"lstm",
     {{4, 2, 5, 1}, {2, 2, 3, 1}, {2, 2, 3, 1}},
     "3 1 c:x0 c:h0 c:a0 c:b0 c:x1 c:h1 c:a1 c:b1",
     Lstm(1, 2, true, false),
     {},
     "y,out,z"},
    {"lstmcell", {{2, 5, 1, 1}}, "3 c:x0 c:h0 c:a0 c:b0", Lstm(1, 1, false, true), {}, "out,z"},
    {"lstmcell",
     {{2, 5, 1, 1}, {2, 3, 1, 1}, {2, 3, 1, 1}},
     "3 c:x0 c:h0 c:a0 c:b0",
     Lstm(2, 1, true, true),
     {},
     "y,out"},
    {"matmul", {{3, 5, 1, 6}, {3, 6, 1, 11}}, "1", MatrixProduct(1)},
    {"matmul", {{1, 5, 1, 6}, {2, 11, 1, 6}}, "2", MatrixProduct(2)},
    {"matmul", {{2, 6, 1, 12}, {1, 6, 1, 3}}, "3", MatrixProduct(3)},
    {"matmul", {{2, 7, 1, 5}, {2, 3, 1, 7}}, "4", MatrixProduct(4)},
};

// The tests below go through these tables, so cases in a new table run only once it is listed
// here.
const std::span<const KernelCase> kTables[] = {kElements, kPooling, kStatistics, kMovement,
                                               kPlaces,   kRegions, kProducts};

std::vector<float> Numbers(int first, int count) { return {&kNumbers[first], &kNumbers[first + count]}; }
std::vector<float> PackedFor13Outputs() {
  // The size is asked for in bytes. 30 inputs are the 5 * 2 * 3 values of one image, and the raw
  // weights are the same that the reference reads.
  std::vector<float> packed(FcWeightSize(13, 30) / 4);
  FcPackWeightsFlat(13, 5, 2, 3, kNumbers.data(), packed.data());
  return packed;
}
// The constants by the names used in the words. It copies from kNumbers and has to stay behind it,
// since objects of one file are initialised from top to bottom.
const WeightMap kWeights = {{"five", {1, 2, 3, 4, 5}},
                            {"six", {1, 2, 3, 4, 5, 6}},
                            {"other5", {9, 7, 5, 3, 1}},  // 9 - 2 i
                            {"other6", {9, 7, 5, 3, 1, -1}},
                            {"other7", {9, 7, 5, 3, 1, -1, -3}},
                            {"many", kNumbers},
                            {"packed", PackedFor13Outputs()},
                            {"biases", {kBiases, kBiases + 100}},
                            {"slopes", {kSlopes, kSlopes + 100}},
                            {"x0", Numbers(kInputWeights, 60)},
                            {"h0", Numbers(kStateWeights, 36)},
                            {"a0", Numbers(kFirstBias, 12)},
                            {"b0", Numbers(kSecondBias, 12)},
                            {"x1", Numbers(kSecondDirection + kInputWeights, 60)},
                            {"h1", Numbers(kSecondDirection + kStateWeights, 36)},
                            {"a1", Numbers(kSecondDirection + kFirstBias, 12)},
                            {"b1", Numbers(kSecondDirection + kSecondBias, 12)}};

// A network of the kernel alone, with inputs a, b and so on.
std::string TextOf(const KernelCase& test, bool plain) {
  // For transpose this gives "input a 2 5 3 7", then "kernel VRK3.fp32.transpose out a, words: 0 3
  // 1 2" and "output out". The names of the inputs go on in the alphabet, and Check feeds them by
  // the same letters.
  std::ostringstream text, names;
  char name = 'a';
  for (const auto& dims : test.inputs) {
    text << "input " << name;
    for (int extent : dims) text << " " << extent;
    text << (plain ? " plain\n" : "\n");
    names << name++ << ",";
  }
  text << "kernel VRK3.fp32." << test.type << " " << test.outputs << " " << names.str() << " words: " << test.words
       << "\noutput out\n";
  return text.str();
}

bool RunsPlain(const KernelCase& test) {
  const Layouts layouts = KernelRegistry::Find(std::string("VRK3.fp32.") + test.type)->layouts;
  // softmax works on plain tensors only along the channels; another axis is refused when it is
  // loaded. The comparisons go through std::string because == on two char pointers would compare
  // addresses.
  const bool other_axis = test.type == std::string("softmax") && test.words != std::string("1");
  return layouts == Layouts::kPlain || (layouts == Layouts::kAlike && !other_axis);
}
bool RunsBlocked(const KernelCase& test) {
  return KernelRegistry::Find(std::string("VRK3.fp32.") + test.type)->layouts != Layouts::kPlain;
}

// Runs one case in one layout and compares it with its reference. The failing ASSERT or FAIL
// leaves only this function, so the remaining cases still run.
void Check(const KernelCase& test, bool plain) {
  const std::string name = std::string(test.type) + " " + test.words + (plain ? " plain" : "");
  std::vector<Plain> in;
  for (const auto& dims : test.inputs) {
    // Each input starts from its own number, so two inputs of the same shape differ, yet each run
    // sees the same ones. The top 16 bits give values from -4 up to just below 4.
    uint32_t x = in.size() + 1;
    in.push_back(
        Make(dims, [&](auto...) { return static_cast<float>((x = x * 1664525 + 1013904223) >> 16) / 8192 - 4; }));
  }
  if (!test.last.empty()) in.back().values = test.last;
  Network network(TextOf(test, plain), kWeights);
  for (size_t i = 0; i < in.size(); ++i) ASSERT_EQ(network.In({static_cast<char>('a' + i)}, in[i].values), kOk) << name;
  // Set to 0 after the network is built and filled, so that only memory taken during the run
  // itself is seen.
  allocations.largest = 0;
  ASSERT_EQ(network.Run(), kOk) << name;
  EXPECT_EQ(allocations.largest, 0u) << name << " takes memory in a run";
  const Plain expected = test.reference(in);
  TensorInfo info;
  ASSERT_EQ(network.Output(0, &info), kOk);
  // Must hold before the loop below, which reads the expected values at the indices of the output.
  ASSERT_EQ(info.dims, expected.dims) << name;
  const std::vector<float> out = network.Out("out");
  // The tolerance grows with the value: 4e-5 for an expected 3. The comparison is negated so that
  // a NaN on one side fails, while one on both sides is accepted, as for roots and logarithms of
  // negative inputs.
  for (size_t i = 0; i < out.size(); ++i)
    if (!(std::abs(out[i] - expected.values[i]) <= 1e-5f * (1 + std::abs(expected.values[i]))) &&
        !(std::isnan(out[i]) && std::isnan(expected.values[i])))
      FAIL() << name << ": " << out[i] << " instead of " << expected.values[i] << " at " << i;
}

TEST(Kernels, AgreeWithPlainLoops) {
  for (const auto& table : kTables)
    for (const KernelCase& test : table) {
      // Types that take either layout are run twice, once in each.
      if (RunsBlocked(test)) Check(test, false);
      if (RunsPlain(test)) Check(test, true);
    }
}

TEST(Kernels, RefusePlacesThatAreNotThere) {
  // The shapes are in order and load; only the values of the last input are wrong, so the refusal
  // has to come from the run. Among them are image 2 of 2, a NaN, and a 3 x 3 window around column
  // 6 of 7. The references stay empty because they are not called.
  const KernelCase cases[] = {
      {"roialign", {{2, 5, 6, 7}, {2, 5, 1, 1}}, "1 1 f:1", {}, {0, 1, 1, 2, 2, 0, 1, 1, NAN, 2}},
      {"roialignpoolingpod", {{2, 5, 6, 7}, {1, 5, 1, 1}}, "1 1 f:1000 0", {}, {0, 1, 1, 6, 6}},
      {"roipooling", {{2, 5, 6, 7}, {2, 5, 1, 1}}, "1 1 f:1", {}, {0, 1, 1, 2, 2, 2, 1, 1, 2, 2}},
      {"windowgather", {{1, 5, 6, 7}, {1, 1, 2, 2}}, "3 0", {}, {1, 1, 1, 6}},
      {"windowscatter", {{1, 5, 6, 7}, {2, 5, 2, 2}, {1, 1, 2, 2}}, "2", {}, {1, 1, 6, 1}},
  };
  for (const KernelCase& test : cases) {
    Network network(TextOf(test, false));
    LogLines log;
    // The last input is the second or the third one, named b or c. The others are left unset, as
    // they do not matter for the refusal.
    EXPECT_EQ(network.In(test.inputs.size() == 2 ? "b" : "c", test.last), kOk);
    EXPECT_EQ(network.Run(), kInvalidData) << test.type;
  }
}

// Words of the containers are replaced by others and get a new checksum, and the inputs hold any floats. A load or run
// may refuse them, nothing else.
TEST(Kernels, SurviveDamagedContainersAndWildInputs) {
  std::vector<std::string> texts;
  for (const auto& table : kTables)
    for (const KernelCase& test : table) texts.push_back(TextOf(test, !RunsBlocked(test)));
  // The tables above have no convolutions, so one text for each of these members is added here.
  for (const char* convolution :
       {"k=3 p=1 g=8 algo=depthwise", "k=1 algo=gemmdirect", "k=3 p=1 g=2 algo=gemm", "k=3 p=1 g=2 algo=tilegemm",
        "k=3 p=1 algo=tilegemm.cto4c", "k=3 p=1 pad=reflect algo=directconv", "k=5 p=2 s=2 algo=directconv.cto4c",
        "k=3 p=1 algo=winograd.b2f3", "k=5 p=2 algo=winograd.b2f5", "k=5 s=2 p=2 algo=winograd.b2f5s2",
        "k=2 algo=winograd.b3f2", "k=3 p=1 pad=reflect algo=winograd.b4f3", "k=5 p=2 algo=winograd.b4f5",
        "k=3 algo=winograd.b6f3", "k=3 algo=winograd.b7f3"})
    texts.push_back(std::string("input a 1 8 11 9\nconv out a out=8 w=rand:1:1 b=const:1 ") + convolution +
                    "\noutput out\n");

  uint32_t x = 1;
  // The state lives outside the lambda and starts at 1, so the same damage is done in each run of
  // the test. The lowest 8 bits are dropped before the remainder is taken.
  const auto random = [&](uint32_t below) { return ((x = x * 1664525 + 1013904223) >> 8) % below; };
  int runs = 0;
  for (const std::string& text : texts) {
    const std::vector<uint8_t> good = Compile(text, kWeights);
    uint32_t header[16];
    std::memcpy(header, good.data(), sizeof header);
    // 16 words of header, 16 per tensor, 8 per kernel, 6 per constant and the pool. Two tensors,
    // one kernel and 4 pool words give 60 words, or 240 bytes.
    const uint32_t words = 16 + 16 * header[6] + 8 * header[7] + 6 * header[10] + header[11];  // up to the names
    for (int round = 0; round < 25; ++round) {
      std::vector<uint8_t> bytes = good;
      // 0 to 2 words are changed, so some rounds run the intact network with wild inputs.
      for (int changes = random(3); changes > 0; --changes) {
        // Small numbers that may pass for a valid field, larger ones, a single bit and all bits
        // set.
        const uint32_t values[] = {0, 1, 2, 3, random(16), random(1 << 12), 1u << random(32), ~0u};
        // Starts at word 6, since a change in the words before it, such as magic, version or size,
        // would end each load at the first checks. The names behind the last counted word stay
        // whole too.
        std::memcpy(&bytes[4 * (6 + random(words - 6))], &values[random(std::size(values))], 4);
      }
      Seal(&bytes);
      LogLines log;
      VRK3Runtime runtime;
      // A status other than 0 means refused, which is one of the allowed ends.
      if (runtime.LoadMemory(bytes.data(), bytes.size())) continue;
      size_t elements = 0;
      TensorInfo info;
      for (size_t i = 0; runtime.Output(i, &info) == 0; ++i) elements += info.elements;
      for (size_t i = 0; runtime.Input(i, &info) == 0; ++i) elements += info.elements;
      // A changed extent can still be valid and very large. Such networks are left out to keep the
      // test short.
      if (elements > 100000) continue;
      for (size_t i = 0; runtime.Input(i, &info) == 0; ++i) {
        std::vector<float> values(info.elements);
        // About half of the values are random bits, which include infinities and NaN, and the
        // others are 2.0. Plain numbers among them let the kernels that check coordinates get
        // further.
        for (float& value : values) value = std::bit_cast<float>(random(2) ? random(1 << 24) << 8 : 0x40000000);
        runtime.CopyIn(info.name, 10, values.data(), values.size());
      }
      runs += runtime.Run() == 0;
    }
  }
  // Guards against a test that passes because nearly everything is refused before it runs.
  EXPECT_GT(runs, 1000);
}

// What a type cannot do is refused when it is loaded. Constant 0 has 96 values, constant 1 has 5, constant 2 has 4.
TEST(Kernels, RefuseWhatTheyCannotDo) {
  using Words = std::vector<uint32_t>;
  // One kernel that is wrong in a single point, with the status that AddKernel has to give. Two
  // entries expect kOk and show that their neighbours are refused for the named reason alone.
  struct Refusal {
    const char* type;
    const char* wrong;  // the only thing
    std::vector<Dims> inputs;
    Words words;
    int status;
    bool plain = false;
    int outputs = 1;
  };
  const Dims image{2, 8, 4, 6}, item{1, 8, 1, 1};
  const uint32_t one = std::bit_cast<uint32_t>(1.f);
  const auto conv = [](const ConvWords& first, Words last) {  // tuning, constants of weights and bias, raw weights
    const auto* words = reinterpret_cast<const uint32_t*>(&first);
    // Puts the common words of a convolution in front, read straight from the memory of the
    // struct, so ConvWords has to consist of 32-bit fields in the order of the container.
    last.insert(last.begin(), words, words + sizeof first / 4);
    return last;
  };
  // Each shape differs from the defaults only in what is named. mirrored pads 4 rows, and the
  // reflection of row -4 is row 4, which a height of 4 does not have.
  const ConvWords point{}, eight_points{.outputs = 8}, whole{.kernel_h = 3, .kernel_w = 3, .pad_h = 1, .pad_w = 1},
      wide{.kernel_h = 5, .kernel_w = 5, .pad_h = 1},
      mirrored{.kernel_h = 3, .kernel_w = 3, .pad_h = 4, .pad_w = 1, .border = kMirroredBorder},
      dilated{.kernel_h = 3, .kernel_w = 3, .pad_h = 1, .pad_w = 1, .dilation_h = 2}, thirds{.group = 3, .outputs = 3},
      halves{.group = 2, .outputs = 2};
  // The expected numbers follow from the image with 8 channels: a 3 x 3 filter has a depth of 8 *
  // 9 = 72, and 5 x 5 needs 8 * 25 = 200 weights where constant 0 has 96. In the words, one is the
  // bit pattern of 1.0, and ~0u means no constant.
  const Refusal refusals[] = {
      {"convolution.gemm", "no constant for the bias", {image}, conv(whole, {4, 10, 72, 0}), kInvalidData},
      {"convolution.gemm", "a depth of 71, not 72", {image}, conv(whole, {4, 10, 71, 0, 1, 1}), kInvalidData},
      {"convolution.gemm", "5 weights of 72", {image}, conv(whole, {4, 10, 72, 1, 1, 1}), kInvalidData},
      {"convolution.gemm", "96 weights of 200", {image}, conv(wide, {4, 10, 200, 0, 1, 1}), kInvalidData},
      {"convolution.gemm", "3 groups of 8 channels", {image}, conv(thirds, {4, 10, 8, 0, 1, 1}), kInvalidData},
      {"convolution.gemmdirect", "5 biases for 8 outputs", {image}, conv(eight_points, {0, 1, 1}), kInvalidData},
      {"convolution.gemmdirect", "a kernel of 3 x 3", {image}, conv(whole, {0, 1, 1}), kInvalidData},
      {"convolution.depthwise", "one group for 8 channels", {image}, conv(whole, {0, 1, 1}), kInvalidData},
      {"convolution.directconv", "a dilation", {image}, conv(dilated, {4, 2, 4, 0, 1, 1}), kInvalidData},
      {"convolution.directconv", "tiles of 3 rows", {image}, conv(whole, {4, 3, 4, 0, 1, 1}), kInvalidData},
      {"convolution.directconv", "4 mirrored rows of 4", {image}, conv(mirrored, {4, 2, 4, 0, 1, 1}), kBadShape},
      {"convolution.directconv", "5 columns for 2", {{1, 1, 3, 2}}, conv(wide, {4, 2, 4, 0, 1, 1}), kBadShape},
      {"convolution.winograd.b2f3", "blocks of 3 rows", {image}, conv(whole, {3, 4, 4, 4, 0, 1, 1}), kInvalidData},
      {"convolution.winograd.b3f2", "3 x 3, not 2 x 2", {image}, conv(whole, {9, 9, 4, 4, 0, 1, 1}), kInvalidData},
      {"add", "widths of 6 and 5", {image, {2, 8, 4, 5}}, {}, kBadShape},
      {"concat", "widths of 6 and 5 beside the joined channels", {image, {2, 8, 4, 5}}, {1}, kBadShape},
      {"concat", "axis 4", {image, image}, {4}, kInvalidData},
      {"correlation2d", "8 channels, which are no multiple of 3", {item, {1, 3, 4, 4}}, {0}, kBadShape},
      {"deconv", "groups", {image}, conv(halves, {0, 1}), kInvalidData},
      {"deconv.original_filter", "no bias", {image}, conv(point, {0, ~0u}), kInvalidData},
      {"deconv.original_filter", "nothing", {item}, conv(whole, {0, 1}), kOk},
      {"fc", "outputs along axis 0", {item}, {5, 0, 1, 0, 1, 1}, kInvalidData},
      {"fc", "5 biases for 6 outputs", {item}, {6, 1, 1, 0, 1, 1}, kInvalidData},
      {"fc", "no slope behind activation 1", {item}, {5, 1, 1, 0, 1, 1, 1}, kInvalidData},
      {"fc", "no constant of slopes behind activation 2", {item}, {5, 1, 1, 0, 1, 1, 2, 0}, kInvalidData},
      {"fc", "an activation in a plain layer", {item}, {5, 1, 1, 0, 1, 1, 1, 0}, kInvalidData, true},
      {"groupnorm", "3 groups of 8 channels", {image}, {0, 0, one, 0, 0, 3}, kInvalidData},
      {"instance_norm", "5 biases for 8 channels", {image}, {0, 1, 0, one, 1}, kInvalidData},
      {"interp", "fit 3", {image}, {4, 6, 3}, kInvalidData},
      {"lstm", "96 weights for 4 gates and 23 inputs", {{2, 1, 23, 1}}, {1, 0, 0, 2, 2, 2}, kBadShape, true, 3},
      {"main_transform", "an odd number of coordinates", {{1, 3, 1, 1}, {1, 4, 1, 1}}, {1, 1}, kBadShape},
      {"matmul", "batches of 2 and 3", {{2, 3, 1, 4}, {3, 4, 1, 5}}, {1}, kBadShape},
      {"matmul", "4 columns for 5 rows", {{2, 3, 1, 4}, {2, 5, 1, 5}}, {1}, kBadShape},
      {"matmul", "mode 5", {{2, 3, 1, 4}, {2, 4, 1, 5}}, {5}, kInvalidData},
      {"mean", "axes 0 and 2, which do not adjoin", {image}, {0, 1, 0, 1, 0}, kInvalidData},
      {"mean", "no axis", {image}, {0, 0, 0, 0, 0}, kInvalidData},
      {"normalize", "no scale", {image}, {1}, kInvalidData},
      {"normalize", "axis 4", {image}, {2, one, 1, 4}, kInvalidData},
      {"pooling.max_f3s1_pooling", "a stride of 2", {image}, {3, 3, 1, 1, 2, 2, 0, 0}, kInvalidData},
      {"pooling.max_naive_pooling", "padding as high as the window", {image}, {3, 3, 3, 1, 2, 2, 0, 0}, kInvalidData},
      {"pooling.max_naive_pooling", "a window of 5 rows for 4", {image}, {5, 5, 0, 0, 1, 1, 0, 0}, kBadShape},
      {"prelu_std", "5 slopes for 8 channels", {image}, {1}, kInvalidData},
      {"reduction", "operation 8", {image}, {8, 0, 0, 0}, kInvalidData},
      {"reduction", "axis -5", {image}, {1, ~4u, 0, 0}, kBadShape},
      {"reflection_pad", "4 rows mirrored in a height of 4", {image}, {4, 0}, kBadShape},
      {"reshape", "a width of 7 for 6", {image}, {0, 0, 0, 7}, kBadShape},
      {"roialign", "regions without the index of their image", {image, {1, 4, 1, 1}}, {1, 1, one}, kBadShape},
      {"roialignpoolingpod", "nothing: it needs no index", {image, {1, 4, 1, 1}}, {1, 1, one, 0}, kOk},
      {"scale", "96 scales for 8 channels", {image}, {0, 0, 1, 1, 0}, kBadShape},
      {"scale", "3 axes from axis 2 on", {image}, {2, 0, 2, 3, 0}, kInvalidData},
      {"slice", "parts of 3 and 4 of 8 channels", {image}, {1, 3, 4}, kBadShape, false, 2},
      {"softmax", "axis 2 of a plain tensor", {image}, {2}, kInvalidData, true},
      {"subpixeldown", "squares of 4 in a width of 6", {image}, {4}, kBadShape},
      {"tile", "axis 3", {image}, {3, 1}, kInvalidData},
      {"transpose", "axis 1 twice", {image}, {0, 1, 1, 3}, kInvalidData},
      {"warp", "a flow of 4 channels", {image, {2, 4, 4, 6}}, {}, kBadShape},
      {"windowgather", "windows of 5 rows for 4", {image, {2, 1, 1, 2}}, {5, 1}, kBadShape},
  };
  // One array of 96 zeros lies behind all three constants; their values do not matter, only their
  // counts.
  const std::vector<float> values(96);
  for (const auto& [type, wrong, inputs, words, status, plain, outputs] : refusals) {
    RuntimeImp runtime;
    // The order decides the indices that the words above use: 0 for 96 values, 1 for 5 and 2 for
    // 4.
    for (uint32_t count : {96u, 5u, 4u}) runtime.AddConstant({values.data(), 4 * count, count, Encoding::kFloats});
    const char* family = std::string_view(type).starts_with("convolution.") ? "VRK3.arm64.fp32." : "VRK3.fp32.";
    KernelEntry entry{family + std::string(type), {}, {}, words};
    const Layout layout = plain ? Layout::kPlain : Layout::kBlocked;
    // Tensors are numbered in the order in which they are added, inputs first. Output tensors get
    // a layout but no extents here.
    for (uint32_t i = 0; i < inputs.size() + outputs; ++i) {
      RuntimeTensor& tensor = runtime.AddTensor({});
      tensor.layout = layout;
      if (i < inputs.size()) tensor.dims = inputs[i];
      (i < inputs.size() ? entry.inputs : entry.outputs).push_back(i);
    }
    // Nothing is run: the kernel is added directly, without a container or a compiler that could
    // refuse it earlier.
    EXPECT_EQ(runtime.AddKernel(entry), status) << type << ": " << wrong;
  }
}

TEST(Kernels, EveryTypeIsTested) {
  std::set<std::string_view> tested;
  for (const auto& table : kTables)
    for (const KernelCase& test : table) tested.insert(test.type);
  // Goes by the registry and not by the tables, so a newly registered type fails here until it has
  // a case.
  for (const KernelRow& row : KernelRegistry::Rows()) {
    const std::string_view type = row.type;
    // Only types with this prefix of 10 characters belong to the tables, which list them without
    // it. The convolutions carry another prefix and have their own test.
    EXPECT_TRUE(!type.starts_with("VRK3.fp32.") || tested.contains(type.substr(10))) << type;
  }
}

}  // namespace
}  // namespace vrk
