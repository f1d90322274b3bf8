// Every function of every engine.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "base/check.h"
#include "image/sdk_cv/formats.h"
#include "image/sdk_cv/operations.h"
#include "test_images.h"

namespace sdk_cv {
namespace {

// Runs the functions in the tables of three image engines on small made-up batches and compares
// the results with values computed here from the definition of each operation. ChannelsOf lays
// strided views over a batch; Fill and Scatter write through them and Compare reads through them,
// so one expectation serves interleaved, planar and chroma formats. ForKeys takes a test through
// the keys of a table and wants status 0, while WithGaps and RefuseOddWidth add calls that must
// throw. The last test uses buffers of exact size instead, to show steps outside an image.
bool IsSubsampled(PixelFormat format) { return InfoOf(format).layout == PixelLayout::kSubsampled; }
// True also for packed pairs, where two neighbours in a row share U and V but rows do not.
// ChannelsOf reads such formats as single bytes, whatever their element type.
bool HasChroma(PixelFormat format) {
  return IsSubsampled(format) || InfoOf(format).layout == PixelLayout::kPackedPairs;
}

// The values of one kind in an image: all of its blue, its luma, its U.
struct Channel {
  char name;
  int image, index;  // its place in the batch and in the image
  int across, down;  // columns and rows of the image that share a value
  int cols, rows;
  uint8_t* data;
  // Both count bytes, not values, so interleaved, planar and half-width data differ in nothing but
  // these numbers and the start.
  ptrdiff_t row_step, column_step;
  int size;  // bytes of a value

  double At(int x, int y) const {
    return Visit(x, y, [](auto& value) { return static_cast<double>(value); });
  }
  // The cast cuts fractions off and does not clamp, so `to` has to fit the type: 131.9 becomes 131
  // in a byte.
  void Set(int x, int y, double to) const {
    Visit(x, y, [to](auto& value) { return value = static_cast<std::decay_t<decltype(value)>>(to); });
  }

 private:
  // Takes the type from the size alone: 1 is a byte, 2 a 16-bit integer, anything else a float.
  // `use` has to return a number, which is why Set returns its assignment.
  template <class Use>
  double Visit(int x, int y, Use use) const {
    uint8_t* place = data + y * row_step + x * column_step;
    if (size == 1) return use(*place);
    return size == 2 ? use(*reinterpret_cast<uint16_t*>(place)) : use(*reinterpret_cast<float*>(place));
  }
};

// The channels of all images.
std::vector<Channel> ChannelsOf(const IMat& m) {
  // The letters stand in the order of the values in memory. RGB565 counts as one value, which can
  // be moved and compared but not calculated with. A format without chroma that is missing here
  // makes at() throw.
  static const std::map<PixelFormat, std::string> kNames = {
      {PIX_FMT_GRAY8, "Y"},    {PIX_FMT_GRAY16, "Y"},   {PIX_FMT_GRAYF32, "Y"}, {PIX_FMT_BGR24, "BGR"},
      {PIX_FMT_RGB24, "RGB"},  {PIX_FMT_ARGB, "ARGB"},  {PIX_FMT_RGBA, "RGBA"}, {PIX_FMT_ABGR, "ABGR"},
      {PIX_FMT_BGRA, "BGRA"},  {PIX_FMT_RGB565, "*"},   {PIX_FMT_BGRF, "BGR"},  {PIX_FMT_RGBF, "RGB"},
      {PIX_FMT_BGRP24, "BGR"}, {PIX_FMT_RGBP24, "RGB"}, {PIX_FMT_BGRPF, "BGR"}, {PIX_FMT_RGBPF, "RGB"}};
  const PixelFormat format = m.Format();
  const int rows = m.Rows(), cols = m.Cols(), size = HasChroma(format) ? 1 : ElementSize(m.ElemType());
  // Steps()[1] leads to the next row, except in planar formats, where it leads to the next plane
  // and Steps()[2] to the next row. luma_end serves the 4:2:0 layouts alone.
  const ptrdiff_t step = m.Steps()[1], luma_end = rows * step;
  std::vector<Channel> channels;
  for (int i = 0; i < m.Number(); ++i) {
    int index = 0;
    // Numbers the channels of an image in the order of the calls. The divisions round down: 13
    // columns give 6 of chroma, and the last column has none.
    const auto add = [&](char name, int across, int down, ptrdiff_t first, ptrdiff_t row_step, ptrdiff_t column_step) {
      channels.push_back(
          {name, i, index++, across, down, cols / across, rows / down, m.Data(i) + first, row_step, column_step, size});
    };
    // For 6 packed rows of 22 bytes, U begins at 132 and has 3 rows of 11 bytes, so V begins at
    // 165.
    if (format == PIX_FMT_YUV420P) {  // each row of U or V has half a step
      add('Y', 1, 1, 0, step, 1);
      add('U', 2, 2, luma_end, step / 2, 1);
      add('V', 2, 2, luma_end + rows / 2 * (step / 2), step / 2, 1);
    } else if (IsSubsampled(format)) {
      // U and V alternate in rows as long as those of luma. The comparison adds one byte for
      // whichever comes second: U in NV21, V in NV12.
      add('Y', 1, 1, 0, step, 1);
      add('U', 2, 2, luma_end + (format == PIX_FMT_NV21), step, 2);
      add('V', 2, 2, luma_end + (format == PIX_FMT_NV12), step, 2);
    } else if (HasChroma(format)) {
      // Four bytes hold two pixels. UYVY has luma at 1 and 3, U at 0 and V at 2; the other order
      // has luma at 0 and 2, U at 1 and V at 3.
      const int luma = format == PIX_FMT_UYVY;
      add('Y', 1, 1, luma, step, 2);
      add('U', 2, 1, 1 - luma, step, 4);
      add('V', 2, 1, 3 - luma, step, 4);
    } else {
      const std::string& names = kNames.at(format);
      const bool planes = InfoOf(format).layout == PixelLayout::kPlanar;
      const ptrdiff_t from_next = planes ? step : size, pixel = planes ? size : size * static_cast<int>(names.size());
      // The start is worked out before add raises index, so the first name begins at 0 and the
      // second one plane or one value later.
      for (const char name : names) add(name, 1, 1, index * from_next, planes ? m.Steps()[2] : step, pixel);
    }
  }
  return channels;
}

// value(channel, x, y) for every value of a batch.
template <class Value>
void Fill(const IMat& m, Value value) {
  for (const Channel& channel : ChannelsOf(m)) {
    for (int y = 0; y < channel.rows; ++y) {
      for (int x = 0; x < channel.cols; ++x) channel.Set(x, y, value(channel, x, y));
    }
  }
}

// Values without any order, always the same ones for images of one format and size.
void Scatter(const IMat& m) {
  // The fixed seed and the order of Fill, which does not depend on steps, give two images equal
  // values even if their gaps differ. The in-place flip and the blur rely on this.
  std::mt19937 random(1);
  Fill(m, [&](const Channel&, int, int) { return random() % 256; });
}

// The expectation for a reference image that already holds the right values in the output format.
double ValueAt(const Channel& channel, int x, int y) { return channel.At(x, y); }

// Compares every value of `out` with expected(the same channel of `in`, x, y). Where that is NAN, anything will do.
template <class Expected>
void Compare(const IMat& in, const IMat& out, double tolerance, Expected expected) {
  // Channels are paired by their place in the list, not by name, so a change from BGR to RGB has
  // to be compared with a reference in the output format.
  const std::vector<Channel> from = ChannelsOf(in), to = ChannelsOf(out);
  ASSERT_EQ(from.size(), to.size());
  for (size_t k = 0; k < to.size(); ++k) {
    for (int y = 0; y < to[k].rows; ++y) {
      for (int x = 0; x < to[k].cols; ++x) {
        const double value = to[k].At(x, y), right = expected(from[k], x, y);
        // A failed assertion leaves Compare but not its caller, so one wrong value is reported per
        // call and the test goes on. A NAN found in `out` fails unless NAN was expected.
        ASSERT_TRUE(std::isnan(right) || std::abs(value - right) <= tolerance)
            << value << " in place of " << right << ": " << to[k].name << " of image " << to[k].image << " at " << x
            << ", " << y;
      }
    }
  }
}

// Two images, with `gap` bytes behind each row.
IMat Batch(PixelFormat format, int rows, int cols, int gap) {
  const IMat packed(DEV_CPU, 2, rows, cols, format);
  DimArray steps = packed.Steps();
  // Goes outward from the rows, since each step builds on the one inside it. The gap also follows
  // each plane and image: 10 rows of 42 bytes with a gap of 8 have a row step of 50 and an image
  // step of 508.
  for (int dim = InfoOf(format).layout == PixelLayout::kPlanar ? 2 : 1; dim >= 0; --dim) {
    steps[dim] = steps[dim + 1] * packed.Dim(dim + 1) + gap;
  }
  return IMat(DEV_CPU, 2, rows, cols, format, steps);
}

// Runs test(bytes behind each row) with rows apart, or with packed ones where only those are served.
template <class Test>
int WithGaps(bool packed_only, Test test) {
  if (packed_only) {
    // Pins the refusal down: once an engine serves rows with gaps, this fails and the caller's
    // condition has to change.
    EXPECT_THROW(test(8), base::ImageError);
  }
  return test(packed_only ? 0 : 8);
}

// Calls run(a 4:2:0 image that has no chroma for its last column), which has to refuse it.
template <class Run>
void RefuseOddWidth(PixelFormat format, Run run) {
  // Other formats have no shared chroma that an odd width could cut, so nothing is run for them.
  if (!IsSubsampled(format)) return;
  IMat narrow = Batch(format, 10, 13, 0);
  EXPECT_THROW(run(narrow), base::ImageError);
}

class AllEngines : public testing::TestWithParam<const ImageEngine*> {
 protected:
  // Calls run(function, key, 1 when images of the format can have odd sides) for all keys of a table. It answers 0.
  template <class Key, class... Params, class Run>
  void ForKeys(const Table<Key, Params...>& table, Run run) {
    for (const auto& function : table) {
      for (const Key& key : function.keys) {
        SCOPED_TRACE("formats " + testing::PrintToString(key));
        // An exception counts as a failure of this key alone, and the loop goes on to the next
        // one. Tests join several results with | so that a single nonzero status is still seen
        // here.
        EXPECT_NO_THROW(EXPECT_EQ(run(function.run, key, Odd(key)), 0) << function.failure) << function.failure;
      }
    }
  }

  const ImageEngine& engine_ = *GetParam();
  // Engines are told apart by address, so these functions have to return the same object at each
  // call.
  const bool fast_ = &engine_ == &FastcvCpuEngine();
  const bool internal_ = &engine_ == &InternalCpuEngine();
  const bool portable_ = &engine_ == &VrkcvCpuEngine();

 private:
  // The answer is added to sizes as well as tested: 6 + odd rows are 7 where odd sides are
  // possible and 6 otherwise. A pair needs both formats to allow it.
  static int Odd(PixelFormat format) { return !IsSubsampled(format); }
  static int Odd(FormatPair formats) { return Odd(formats.first) & Odd(formats.second); }
};

INSTANTIATE_TEST_SUITE_P(Engines, AllEngines,
                         testing::Values(&FastcvCpuEngine(), &InternalCpuEngine(), &VrkcvCpuEngine()),
                         [](const auto& info) { return info.param->name; });

// A picture with a colour of its own at every place of every image; four pixels share their chroma. Luma stays near the
// middle, where the levels of video and of photos are alike.
struct Picture {
  bool colourful, transparent;

  double operator()(const Channel& channel, int x, int y) const {
    // Goes from chroma places to pixels, so that a shared value gets the colour of its block. U at
    // (3, 1) of a 4:2:0 image is pixel (6, 2), block 10 of the first image: blue is 290 % 81 - 40
    // = 7 and U is 132.
    x *= channel.across;
    y *= channel.down;
    const int block = x / 2 + 7 * (y / 2) + 11 * channel.image;
    // Luma lies between 96 and 159 and the colour differences within 40 of 0, so blue, green and
    // red fit a byte without clipping.
    const double luma = 96 + (37 * x + 59 * y + 83 * channel.image) % 64;
    const double blue = colourful ? 29 * block % 81 - 40 : 0, red = colourful ? 53 * block % 79 - 39 : 0;
    switch (channel.name) {
      case 'B':
        return std::round(luma + blue);
      case 'G':
        // Green makes up for the other two, so that 0.299 R + 0.587 G + 0.114 B is luma again
        // before rounding.
        return std::round(luma - (0.114 * blue + 0.299 * red) / 0.587);
      case 'R':
        return std::round(luma + red);
      case 'A':
        return transparent ? 5 * block % 256 : 255;
      case 'U':
        return std::round(128 + 0.564 * blue);
      case 'V':
        return std::round(128 + 0.713 * red);
      default:
        return luma;
    }
  }
};

TEST_P(AllEngines, ShowOneColourAlikeInEveryFormat) {
  ForKeys(engine_.cvt, [&](auto run, FormatPair key, int) {
    const auto [from, to] = key;
    if (from == PIX_FMT_RGB565 || to == PIX_FMT_RGB565) return 0;  // the engines have different ones
    if (internal_ && from != PIX_FMT_GRAY8 && to != PIX_FMT_GRAY8) {
      // The other image has the same odd width, so differing sizes cannot be the reason for the
      // refusal.
      RefuseOddWidth(from, [&](IMat& narrow) {
        IMat out = Batch(to, 10, 13, 0);
        return run(narrow, out);
      });
      RefuseOddWidth(to, [&](IMat& narrow) { return run(Batch(from, 10, 13, 0), narrow); });
    }
    const bool three_planes = from == PIX_FMT_YUV420P || to == PIX_FMT_YUV420P;
    const bool packed_only = internal_ ? key != FormatPair(PIX_FMT_BGR24, PIX_FMT_RGBA) : fast_ && three_planes;
    return WithGaps(packed_only, [&](int gap) {
      const IMat in = Batch(from, 6, 22, gap), right = Batch(to, 6, 22, 0);
      // The output has a wider gap than the input, so using the step of one for the other shows
      // up.
      IMat out = Batch(to, 6, 22, 2 * gap);
      // Gray input has no colour to hand on, so the reference must be gray too. Alpha varies where
      // both formats have four bytes per pixel; elsewhere it is 255.
      const Picture picture{.colourful = from != PIX_FMT_GRAY8,
                            .transparent = PixelSize(from) == 4 && PixelSize(to) == 4};
      Fill(in, picture);
      Fill(right, picture);
      const int status = run(in, out);
      // Stretching 16..235 to 0..255 turns a luma of 159 into 166.5, and a blue difference of 40
      // into 45.5. Together that is 13 off, hence the wider tolerance.
      const bool other_levels = HasChroma(from) != HasChroma(to) && from != PIX_FMT_GRAY8 && to != PIX_FMT_GRAY8;
      Compare(right, out, other_levels ? 14 : 1, ValueAt);
      return status;
    });
  });
}

TEST_P(AllEngines, MovePixels) {
  using Place = std::pair<int, int>;
  // `source` leads from a place in an output channel back to its place in the input channel.
  // Pixels are moved, not calculated, so the tolerance is 0.
  const auto move = [&](int rows, int cols, bool packed_only, PixelFormat format, auto run, auto source) {
    return WithGaps(packed_only, [&](int gap) {
      const IMat in = Batch(format, 10, 14, gap);
      IMat out = Batch(format, rows, cols, 2 * gap);
      Scatter(in);
      const int status = run(in, out);
      Compare(in, out, 0, [&](const Channel& from, int x, int y) {
        const auto [column, row] = source(from, x, y);
        return from.At(column, row);
      });
      return status;
    });
  };
  ForKeys(engine_.crop, [&](auto run, PixelFormat format, int) {
    const bool packed_only = internal_ ? IsSubsampled(format) : fast_ && format == PIX_FMT_YUV420P;
    if (internal_) RefuseOddWidth(format, [&](IMat& narrow) { return run(narrow, narrow, 0, 0); });
    // Column 6 and row 2 are both even, so 4:2:0 chroma moves by whole values, 3 and 1.
    const auto crop = [&](const IMat& in, IMat& out) { return run(in, out, 6, 2); };
    return move(4, 6, packed_only, format, crop,
                [](const Channel& c, int x, int y) { return Place(x + 6 / c.across, y + 2 / c.down); });
  });
  ForKeys(engine_.rotate, [&](auto run, PixelFormat format, int) {
    if (!portable_) RefuseOddWidth(format, [&](IMat& narrow) { return run(narrow, narrow, 180); });
    const auto rotate = [&](int rows, int cols, int degree, auto source) {
      const auto turn = [&](const IMat& in, IMat& out) { return run(in, out, degree); };
      return move(rows, cols, !portable_ && IsSubsampled(format), format, turn, source);
    };
    // The channel is that of the input. At 90 degrees the output's top left comes from (0, 9), the
    // input's bottom left, which is a clockwise turn. With | all three turns run even if one
    // fails.
    return rotate(14, 10, 90, [](const Channel& c, int x, int y) { return Place(y, c.rows - 1 - x); }) |
           rotate(10, 14, 180, [](const Channel& c, int x, int y) { return Place(c.cols - 1 - x, c.rows - 1 - y); }) |
           rotate(14, 10, 270, [](const Channel& c, int x, int y) { return Place(c.cols - 1 - y, x); });
  });
  ForKeys(engine_.flip, [&](auto run, PixelFormat format, int) {
    if (internal_) RefuseOddWidth(format, [&](IMat& narrow) { return run(narrow, narrow, true); });
    const auto flip = [&](bool horizontal, auto source) {
      // Flips the output onto itself. Scatter gives it the values of `in` first, so `in` still
      // shows what was there before.
      const auto in_place = [&](const IMat&, IMat& out) {
        Scatter(out);
        return run(out, out, horizontal);
      };
      return move(10, 14, internal_, format, in_place, source);
    };
    return flip(true, [](const Channel& c, int x, int y) { return Place(c.cols - 1 - x, y); }) |
           flip(false, [](const Channel& c, int x, int y) { return Place(x, c.rows - 1 - y); });
  });
}

TEST_P(AllEngines, ResizeByPointsOrAreas) {
  ForKeys(engine_.resize, [&](auto run, PixelFormat format, int) {
    const bool gray16 = format == PIX_FMT_GRAY16;
    const bool packed_only = internal_ ? gray16 || IsSubsampled(format) : fast_ && format == PIX_FMT_YUV420P;
    return WithGaps(packed_only, [&](int gap) {
      const IMat in = Batch(format, 10, 12, gap);
      IMat out = Batch(format, 2, 4, 2 * gap);
      Scatter(in);
      // A pixel stands for three columns and five rows, and its middle is the middle of one of them.
      int status = run(in, out, INTERP_BILINEAR);
      // The middle of output column x is (x + 0.5) * 3 - 0.5 = 3x + 1, and of row y it is 5y + 2,
      // so nothing is blended. GRAY16 is expected to start from the corner, 3x and 5y.
      Compare(in, out, 0.01, [&](const Channel& from, int x, int y) {
        return gray16 ? from.At(3 * x, 5 * y) : from.At(3 * x + 1, 5 * y + 2);
      });
      EXPECT_THROW(run(in, out, INTERP_NEAREST_POINT), base::ImageError);
      RefuseOddWidth(format, [&](IMat& narrow) { return run(narrow, out, INTERP_BILINEAR); });
      RefuseOddWidth(format, [&](IMat& narrow) { return run(in, narrow, INTERP_BILINEAR); });
      // A mean of whole RGB565 values is not the mean of their colours. GRAY16 is left out of the
      // area comparison too.
      if (gray16 || format == PIX_FMT_RGB565) return status;
      status |= run(in, out, INTERP_AREA);
      Compare(in, out, 1, [](const Channel& from, int x, int y) {
        double sum = 0;
        for (int i = 0; i < 15; ++i) sum += from.At(3 * x + i % 3, 5 * y + i / 3);
        return sum / 15;
      });
      return status;
    });
  });
}

// Values that rise across and down, and begin elsewhere in every channel.
double Rising(const Channel& c, double x, double y) { return 35 * c.image + 10 * c.index + 4 * x + 5 * y; }

// What a warp makes of rising values.
struct Warped {
  Matrix3x3 matrix;
  Scalar outside;             // the border value of every channel
  bool chroma_as_is = false;  // the third row of the matrix serves chroma without a change
  BorderMode mode = BORDER_CONSTANT;
  InterpType interp = INTERP_BILINEAR;

  // The matrix leads from output pixels to source pixels. In halved chroma the shift is halved,
  // -3.3 to -1.65, and the x and y factors of w are doubled. This holds where across equals down,
  // as in 4:2:0.
  std::pair<double, double> SourceOf(const Channel& c, int x, int y) const {
    const auto& [to_x, to_y, to_w] = matrix;
    const double w = (chroma_as_is ? 1 : c.across) * (to_w[0] * x + to_w[1] * y) + to_w[2];
    return {(to_x[0] * x + to_x[1] * y + to_x[2] / c.across) / w, (to_y[0] * x + to_y[1] * y + to_y[2] / c.down) / w};
  }

  double operator()(const Channel& from, int column, int row) const {
    auto [x, y] = SourceOf(from, column, row);
    const double right = from.cols - 1, bottom = from.rows - 1;
    // Negative inside and positive outside. With 22 columns, x = 20.5 gives -0.5 and is compared,
    // 22.5 gives 1.5 and is skipped, and 24 gives 3 and is surely border.
    const double beyond_x = std::max(-x, x - right), beyond_y = std::max(-y, y - bottom);
    const auto at_the_edge = [](double beyond) { return beyond > -0.01 && beyond < 2.01; };
    if (at_the_edge(beyond_x) || at_the_edge(beyond_y)) return NAN;  // where the engines differ
    if (mode == BORDER_CONSTANT && (beyond_x > 0 || beyond_y > 0)) return outside[from.index];
    x = std::clamp(x, 0., right);
    y = std::clamp(y, 0., bottom);
    if (interp == INTERP_BILINEAR) return Rising(from, x, y);
    // Close to a half, small differences in rounding choose another pixel: 7.47 is skipped, while
    // 7.3 has to give pixel 7.
    const auto halfway = [](double place) { return std::abs(place - std::floor(place) - 0.5) < 0.05; };
    return halfway(x) || halfway(y) ? NAN : Rising(from, std::round(x), std::round(y));
  }
};

TEST_P(AllEngines, WarpRisingPlanes) {
  // With run(in, out, warped) for all borders and interpolations that the engine serves.
  const auto check = [&](FormatPair formats, Warped warped, auto run) {
    int status = 0;
    const bool affine = warped.matrix[2][0] == 0;
    for (const BorderMode mode : {BORDER_CONSTANT, BORDER_REPLICATE}) {
      if (mode == BORDER_CONSTANT && IsSubsampled(formats.first)) continue;
      if (mode == BORDER_REPLICATE && fast_ && affine) continue;
      for (const InterpType interp : {INTERP_BILINEAR, INTERP_NEAREST_POINT}) {
        if (interp == INTERP_NEAREST_POINT && !portable_) continue;
        SCOPED_TRACE(testing::Message() << "border " << mode << ", interpolation " << interp);
        warped.mode = mode;
        warped.interp = interp;
        status |= WithGaps(internal_ || (fast_ && IsSubsampled(formats.first)), [&](int gap) {
          const IMat in = Batch(formats.first, 16, 22, gap);
          IMat out = Batch(formats.second, 18, 26, 2 * gap);
          Fill(in, Rising);
          const int result = run(in, out, warped);
          Compare(in, out, 1.1, warped);
          return result;
        });
      }
    }
    return status;
  };

  // The border differs in each channel, so mixed-up channels show. It is passed to each engine,
  // while `outside` says what comes of it: the values themselves, the first one everywhere, or 0.
  const Scalar border{31, 247, 19, 230}, first{31, 31, 31, 31}, black{};
  // The function returned refers to `warped`, which has to outlive it.
  const auto warp = [&](const Warped& warped) {
    return [&](auto run, FormatPair formats, int) {
      RefuseOddWidth(formats.first, [&](IMat& narrow) {
        return run(narrow, narrow, warped.matrix, INTERP_BILINEAR, BORDER_REPLICATE, border);
      });
      return check(formats, warped, [&](const IMat& in, IMat& out, const Warped& now) {
        return run(in, out, now.matrix, now.interp, now.mode, border);
      });
    };
  };
  const Warped affine{.matrix = {{{1.1f, 0.3f, -3.3f}, {-0.2f, 0.9f, 2.6f}, {0, 0, 1}}},
                      .outside = fast_       ? black
                                 : portable_ ? first
                                             : border};
  const Warped perspective{.matrix = {{{1.1f, 0.3f, -3.3f}, {-0.2f, 0.9f, 2.6f}, {0.01f, -0.006f, 1}}},
                           .outside = portable_ ? first : border,
                           .chroma_as_is = portable_};
  ForKeys(engine_.warp_affine, warp(affine));
  ForKeys(engine_.warp_perspective, warp(perspective));
  ForKeys(engine_.remap, [&](auto run, PixelFormat format, int) {
    if (format == PIX_FMT_NONE) return 0;
    return check(Same(format), perspective, [&](const IMat& in, IMat& out, const Warped& now) {
      const DimArray size{out.Rows(), out.Cols()};
      const IMat columns(DEV_CPU, size, ELEMENT_TYPE_FLOAT), rows(DEV_CPU, size, ELEMENT_TYPE_FLOAT);
      for (int i = 0; i < size[0] * size[1]; ++i) {
        // The maps hold one position per output pixel, so they follow the first channel, which has
        // full size. They are packed row by row: with 26 columns, entry 27 is column 1 of row 1.
        const auto [x, y] = now.SourceOf(ChannelsOf(out)[0], i % size[1], i / size[1]);
        columns.Data<float>()[i] = static_cast<float>(x);
        rows.Data<float>()[i] = static_cast<float>(y);
      }
      return run(in, out, columns, rows, now.interp, now.mode, border);
    });
  });
}

TEST_P(AllEngines, BlurEveryChannel) {
  double taps[5], sum = 0;
  for (int i = 0; i < 5; ++i) {
    // The taps are about 0.017, 0.36, 1, 0.36 and 0.017. They are not normalized, so a blurred
    // value is divided by the square of their sum.
    taps[i] = std::exp(-(i - 2) * (i - 2) / (2 * 0.7 * 0.7));
    sum += taps[i];
  }
  // Outside, the image goes on with its outermost pixels, or as in a mirror.
  const auto inside = [&](int place, int size) {
    if (internal_) return std::clamp(place, 0, size - 1);
    return place < 0 ? -place : place < size ? place : 2 * size - 2 - place;
  };
  const auto blurred = [&](const Channel& from, int x, int y) {
    double value = 0;
    for (int i = 0; i < 25; ++i) {
      const int column = inside(x + i % 5 - 2, from.cols), row = inside(y + i / 5 - 2, from.rows);
      value += taps[i % 5] * taps[i / 5] * from.At(column, row);
    }
    return value / (sum * sum);
  };
  ForKeys(engine_.gaussian_blur, [&](auto run, PixelFormat format, int) {
    return WithGaps(!portable_, [&](int gap) {
      const IMat in = Batch(format, 7, 11, gap), right = Batch(format, 7, 11, 0);
      IMat out = Batch(format, 7, 11, 2 * gap);
      Scatter(in);
      Scatter(right);
      // The internal engine blurs colours in place: a row sees those above it as they are then.
      const bool in_place = internal_ && InfoOf(format).channels > 1;
      // In the in-place case `right` is both source and target, which is why it was scattered like
      // `in`: rows above y are blurred already, and those from y on are not.
      const std::vector<Channel> from = ChannelsOf(in_place ? right : in), to = ChannelsOf(right);
      for (size_t k = 0; k < to.size(); ++k) {
        for (int y = 0; y < to[k].rows; ++y) {
          // The row is collected before it is stored, so its own values are still unblurred while
          // they serve their neighbours.
          std::vector<double> row;
          for (int x = 0; x < to[k].cols; ++x) row.push_back(blurred(from[k], x, y));
          for (int x = 0; x < to[k].cols; ++x) to[k].Set(x, y, row[x]);
        }
      }
      const int status = run(in, out, 5, 0.7f, BORDER_DEFAULT);
      Compare(right, out, 2, ValueAt);
      return status;
    });
  });
}

constexpr uint8_t kFill = 0x3F;  // four of them are the float 0.747

TEST_P(AllEngines, StayInTheirImages) {
  // Growing a deque at its end leaves its elements in place, and the buffers last until the test
  // ends, so no image loses its memory.
  std::deque<std::vector<uint8_t>> buffers;  // of exactly the size of their images
  const auto make = [&](PixelFormat format, int rows, int cols, uint8_t fill = kFill) {
    const size_t size = IMat(DEV_CPU, 1, rows, cols, format).ByteSize();
    return IMat(DEV_CPU, 1, rows, cols, format, buffers.emplace_back(size, fill).data());
  };
  // Reaches past all four sides: the first pixel comes from (-1, -1), and the last of 22 columns
  // from beyond column 34.
  const Matrix3x3 shrink{{{1.7f, 0.1f, -1}, {0.2f, 1.4f, -1}, {0, 0, 1}}};
  ForKeys(engine_.cvt, [&](auto run, FormatPair key, int odd) {
    IMat out = make(key.second, 6 + odd, 22 + odd);
    return run(make(key.first, 6 + odd, 22 + odd), out);
  });
  ForKeys(engine_.resize, [&](auto run, PixelFormat format, int odd) {
    IMat small = make(format, 4 + odd, 6 + odd), large = make(format, 10 + odd, 34 + odd);
    // GRAY16 is enlarged bilinearly, since the area method is not expected of it.
    const InterpType other = format == PIX_FMT_GRAY16 ? INTERP_BILINEAR : INTERP_AREA;
    return run(make(format, 6 + odd, 22 + odd), small, INTERP_BILINEAR) |
           run(make(format, 6 + odd, 22 + odd), large, other);
  });
  ForKeys(engine_.crop, [&](auto run, PixelFormat format, int odd) {
    // Starts with zeros while the source is full of kFill, so a byte left unwritten or read from
    // elsewhere shows. Columns 4 to 21 and rows 2 to 5 reach the source's last pixel.
    IMat out = make(format, 4 + odd, 18 + odd, 0);
    const int status = run(make(format, 6 + odd, 22 + odd), out, 4, 2);
    EXPECT_THAT(Values<uint8_t>(out), testing::Each(kFill));
    return status;
  });
  ForKeys(engine_.rotate, [&](auto run, PixelFormat format, int odd) {
    IMat out = make(format, 22 + odd, 6 + odd, 0);
    const int status = run(make(format, 6 + odd, 22 + odd), out, 90);
    EXPECT_THAT(Values<uint8_t>(out), testing::Each(kFill));
    return status | run(make(format, 6 + odd, 22 + odd), out, 270);
  });
  ForKeys(engine_.flip, [&](auto run, PixelFormat format, int odd) {
    IMat image = make(format, 6 + odd, 22 + odd);
    return run(image, image, true) | run(image, image, false);
  });
  const auto warp = [&](BorderMode border) {
    // `border` is copied because the parameter is gone by the time ForKeys calls the function.
    return [&, border](auto run, FormatPair key, int odd) {
      IMat out = make(key.second, 6 + odd, 22 + odd);
      return run(make(key.first, 6 + odd, 22 + odd), out, shrink, INTERP_BILINEAR, border, Scalar{});
    };
  };
  ForKeys(engine_.warp_affine, warp(BORDER_CONSTANT));
  ForKeys(engine_.warp_perspective, warp(BORDER_REPLICATE));
  ForKeys(engine_.gaussian_blur, [&](auto run, PixelFormat format, int odd) {
    IMat out = make(format, 6 + odd, 22 + odd);
    return run(make(format, 6 + odd, 22 + odd), out, 5, 0.f, BORDER_DEFAULT);
  });
}

}  // namespace
}  // namespace sdk_cv
