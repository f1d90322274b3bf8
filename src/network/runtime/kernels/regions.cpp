/*
 * Pools regions of images into grids of bins, and thins out planes to their local maxima. The
 * region routines go through ForEachRegion, which checks the coordinates of all regions and then
 * calls back with one after the other. The callback places the bins along both axes, and in all
 * but PsRoiPooling it leaves the walk over bins and channels to FillBins, which asks for one
 * vector of four lanes per bin. Planes reads blocked and plain images alike into such vectors.
 * ProbNmsForward stands apart and works on plain copies in its scratch.
 */
#include "network/runtime/kernels/regions.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "network/kernels/regions.h"
#include "network/runtime/kernels/layout.h"

namespace vrk {
namespace {

constexpr float kLowest = std::numeric_limits<float>::lowest();

using kernels::IntSpan, kernels::Region;

// kInvalidData when a coordinate or an image index makes no sense; otherwise visits all.
template <class Visit>
int ForEachRegion(const RuntimeTensor& image, const RuntimeTensor& regions, Visit visit) {
  const auto read = [&](int64_t i) {
    const int64_t first = regions.dims[1] >= 5 ? 0 : 1;  // without an index, region i belongs to image i
    // Place 0 starts as the region's own number. Rows of five values overwrite it with their image
    // index; rows of four fill places 1 to 4 and leave it.
    std::array<float, 5> values{static_cast<float>(i)};
    for (int64_t j = first; j < 5; ++j) values[j] = regions.Data()[regions.Offset(i, j - first, 0, 0)];
    return kernels::ReadRegion(values, image.dims[0]);
  };
  // A pass of its own, so that a bad region late in the list is found before output is written for
  // the earlier ones. It also means that the second pass can use the result of read without a
  // test.
  for (int64_t i = 0; i < regions.dims[0]; ++i)
    if (!read(i)) return kInvalidData;
  for (int64_t i = 0; i < regions.dims[0]; ++i)
    if (int status = visit(i, *read(i))) return status;
  return kOk;
}

// The planes of one image: blocks of four channels, or single channels of a plain tensor in all lanes.
struct Planes {
  const RuntimeTensor& tensor;
  int64_t image, channel;

  int64_t H() const { return tensor.dims[2]; }
  int64_t W() const { return tensor.dims[3]; }
  float32x4_t At(int64_t y, int64_t x) const {
    const float* pixel = tensor.Data() + tensor.Offset(image, channel, y, x);
    return tensor.IsPlain() ? vdupq_n_f32(*pixel) : vld1q_f32(pixel);
  }
  float32x4_t Add(float32x4_t sum, float y, float x) const {
    return kernels::AddBetween(sum, y, x, H(), W(), [this](int64_t row, int64_t column) { return At(row, column); });
  }
};

// out(region, block, i, j) = value(planes, i, j) for all bins and blocks.
template <class Value>
void FillBins(const RuntimeTensor& image, int64_t index, const RuntimeTensor& out, int64_t region, Value value) {
  const auto [n, c, h, w] = out.dims;
  // The step follows the layout of out, while Planes reads by that of the image, so the two have
  // to share one layout.
  for (int64_t channel = 0; channel < c; channel += out.IsPlain() ? 1 : 4)
    for (int64_t i = 0; i < h; ++i)
      for (int64_t j = 0; j < w; ++j) {
        const float32x4_t bin = value(Planes{image, index, channel}, i, j);
        float* to = out.Data() + out.Offset(region, channel, i, j);
        // All lanes are equal for a plain image; one of them is stored.
        out.IsPlain() ? vst1q_lane_f32(to, bin, 0) : vst1q_f32(to, bin);
      }
}

// A bin along one axis, within 0 .. extent - 1.
struct Span {
  float begin, end;
  Span(int64_t bin, float start, float size, int64_t extent) {
    const auto most = static_cast<float>(extent - 1);
    // Not-a-number fails the comparison and becomes 0.
    const auto clamp = [=](float v) { return v > 0 ? std::min(v, most) : 0; };
    // Bins 0 and 1 of size 4 from -3 run from -3 to 1 and from 1 to 5; the first is cut to 0 .. 1.
    // The begin is rounded once and the end is written as a product and a sum, so the end of a bin
    // can differ in the last bit from the begin of the next.
    begin = clamp(std::fma(static_cast<float>(bin), size, start));
    end = clamp(static_cast<float>(bin + 1) * size + start);
  }
};

// The places at which a bin is looked at along one axis: its edges, and all whole numbers between them.
template <class Visit>
void ForEachPlace(const Span& span, int64_t extent, Visit visit) {
  // A span of 1.5 to 3.5 is visited at 1.5, 2, 3 and 3.5. One of 2 to 3 is visited at 2 and 3,
  // since edges that are whole numbers belong to the loop. One of 1.2 to 1.7 has no whole number
  // inside, and just its edges are visited.
  const float first = std::ceil(span.begin), last = std::floor(span.end);
  if (span.begin < first) visit(span.begin);
  for (float place = first; place <= last; ++place) visit(place);
  if (last < span.end && last < static_cast<float>(extent - 1)) visit(span.end);
}

}  // namespace

int RoiAlignForward(const RoiGrid& words, const RuntimeTensor& image, const RuntimeTensor& regions,
                    const RuntimeTensor& out) {
  return ForEachRegion(image, regions, [&](int64_t i, const Region& r) {
    const float s = words.spatial_scale, x1 = s * r.x1, y1 = s * r.y1;
    // A scale of 0.5, x from 4 to 20 and 4 bins give x1 = 2 and bins (10 - 2) / 4 = 2 wide; bin 1
    // looks at 4, 5 and 6. Neighbours share the place on their common edge. A region whose end
    // lies before its start gets bins of size 0, which look at one point.
    const float bin_w = std::max(std::fma(r.x2, s, -x1), 0.f) / static_cast<float>(words.width);
    const float bin_h = std::max(s * r.y2 - y1, 0.f) / static_cast<float>(words.height);
    FillBins(image, r.image, out, i, [&](const Planes& planes, int64_t row, int64_t column) {
      const Span rows(row, y1, bin_h, planes.H()), columns(column, x1, bin_w, planes.W());
      float32x4_t most = vdupq_n_f32(kLowest);
      ForEachPlace(rows, planes.H(), [&](float y) {
        ForEachPlace(columns, planes.W(), [&](float x) { most = vmaxq_f32(planes.Add(vdupq_n_f32(0), y, x), most); });
      });
      return vgetq_lane_f32(most, 0) <= kLowest ? vdupq_n_f32(0) : most;
    });
    return int{kOk};
  });
}

int RoiAlignPoolingForward(const RoiAlignPoolingWords& words, const RuntimeTensor& image, const RuntimeTensor& regions,
                           const RuntimeTensor& out) {
  return ForEachRegion(image, regions, [&](int64_t i, const Region& r) {
    // Dividing a bin into samples + 1 steps keeps the samples off its edges: two samples in a bin
    // of 3 that begins at 6 lie at 7 and 8.
    const float s = words.spatial_scale, x1 = s * r.x1, y1 = s * r.y1, steps = static_cast<float>(words.samples) + 1;
    // The end coordinate is itself part of the region, hence the 1 added before scaling. The
    // scaled region is taken to be at least one pixel wide, however small it is.
    const float bin_w = std::max(std::fma(r.x2 + 1, s, -x1), 1.f) / static_cast<float>(words.width);
    const float bin_h = std::max((r.y2 + 1) * s - y1, 1.f) / static_cast<float>(words.height);
    FillBins(image, r.image, out, i, [&](const Planes& planes, int64_t row, int64_t column) {
      const Span rows(row, y1, bin_h, planes.H()), columns(column, x1, bin_w, planes.W());
      float32x4_t most = vdupq_n_f32(kLowest);
      bool any = false;
      for (uint32_t a = 1; a <= words.samples; ++a)
        for (uint32_t b = 1; b <= words.samples; ++b) {
          const float y = std::fma(bin_h / steps, static_cast<float>(a), rows.begin);
          const float x = std::fma(static_cast<float>(b), bin_w / steps, columns.begin);
          // Samples are counted from the clamped begin but spaced by the full bin, so in a bin cut
          // by the image they can pass its end. A bin wholly outside has begin equal to end, loses
          // all samples and becomes 0.
          if (!(y < rows.end && x < columns.end)) continue;
          most = vmaxq_f32(planes.Add(vdupq_n_f32(0), y, x), most);
          any = true;
        }
      return any ? most : vdupq_n_f32(0);
    });
    return int{kOk};
  });
}

int RoiAlignPodForwardNc4hw4(const RoiAlignPodWords& words, const RuntimeTensor& image, const RuntimeTensor& regions,
                             const RuntimeTensor& out) {
  return ForEachRegion(image, regions, [&](int64_t i, const Region& r) {
    const kernels::SampledAxis rows(r.y1, r.y2, words.spatial_scale, words.height, words.samples);
    const kernels::SampledAxis columns(r.x1, r.x2, words.spatial_scale, words.width, words.samples);
    // The work for a bin grows with the product of both counts. This test runs when the region's
    // turn comes, so the output of earlier regions is already written when it fails.
    if (std::max(rows.samples, columns.samples) > kernels::SampledAxis::kMaxSamples) return int{kInvalidData};
    FillBins(image, r.image, out, i, [&](const Planes& planes, int64_t row, int64_t column) {
      float32x4_t sum = vdupq_n_f32(0);
      for (int64_t a = 0; a < rows.samples; ++a) {
        // A sample without a place adds nothing to the sum.
        const auto y = rows.Place(row, a, planes.H());
        for (int64_t b = 0; b < columns.samples && y; ++b)
          if (const auto x = columns.Place(column, b, planes.W())) sum = planes.Add(sum, *y, *x);
      }
      // Divides by all samples, also those without a place: if one of two rows is left out in a 2
      // by 2 bin, the sum of two samples is still divided by 4, which draws the bin towards 0.
      return vmulq_n_f32(sum, 1 / static_cast<float>(rows.samples * columns.samples));
    });
    return int{kOk};
  });
}

int RoiPoolingForward(const RoiGrid& words, const RuntimeTensor& image, const RuntimeTensor& regions,
                      const RuntimeTensor& out) {
  return ForEachRegion(image, regions, [&](int64_t i, const Region& r) {
    const auto vertical = kernels::RoiAxis::Rounded(r.y1, r.y2, words.spatial_scale, words.height);
    const auto horizontal = kernels::RoiAxis::Rounded(r.x1, r.x2, words.spatial_scale, words.width);
    FillBins(image, r.image, out, i, [&](const Planes& planes, int64_t row, int64_t column) {
      const IntSpan rows = vertical.Bin(row, planes.H()), columns = horizontal.Bin(column, planes.W());
      // Without this an empty bin would return the start value of the maximum.
      if (rows.Length() < 1 || columns.Length() < 1) return vdupq_n_f32(0);
      float32x4_t most = vdupq_n_f32(kLowest);
      // The spans are half open: end is the first pixel after the bin.
      for (int64_t y = rows.begin; y < rows.end; ++y)
        for (int64_t x = columns.begin; x < columns.end; ++x) most = vmaxq_f32(planes.At(y, x), most);
      return most;
    });
    return int{kOk};
  });
}

int PsRoiPoolingForward(const PsRoiPoolingWords& words, const RuntimeTensor& image, const RuntimeTensor& regions,
                        const RuntimeTensor& out) {
  return ForEachRegion(image, regions, [&](int64_t i, const Region& r) {
    const kernels::PsRoiAxis vertical(r.y1, r.y2, words.region_scale, words.spatial_scale, words.side);
    const kernels::PsRoiAxis horizontal(r.x1, r.x2, words.region_scale, words.spatial_scale, words.side);
    for (int64_t c = 0; c < words.channels; ++c)
      for (int64_t row = 0; row < words.side; ++row)
        for (int64_t column = 0; column < words.side; ++column) {
          // Each bin reads a channel of its own, so the image needs channels * side * side of
          // them. With a side of 3, output channel 1, row 2, column 0 reads channel (1 * 3 + 2) *
          // 3 + 0 = 15. Neighbouring output values come from different channels, which is why this
          // goes by single elements and not through FillBins.
          const int64_t channel = (c * words.side + row) * words.side + column;
          const auto cell = [&](int64_t y, int64_t x) { return image.Data()[image.Offset(r.image, channel, y, x)]; };
          out.Data()[out.Offset(i, c, row, column)] =
              kernels::BinMean(vertical.Bin(row, image.dims[2]), horizontal.Bin(column, image.dims[3]), cell);
        }
    return int{kOk};
  });
}

// Keeps positive values that are the largest within a square around them and sets the rest to 0.
// The passes before the last clear the surroundings of each maximum, which lets weaker values
// further off come out: with radius 1, the row 5 4 3 gives 5 0 0 in one pass, but 5 0 3 in two, as
// the first removes the 4 that hid the 3. No passes at all give zeros.
void ProbNmsForward(const ProbNmsWords& words, const RuntimeTensor& in, float* scratch, const RuntimeTensor& out) {
  const auto [passes, radius] = words;
  const auto [n, c, h, w] = in.dims;
  // A radius beyond the larger extent reaches nothing more, and the limit keeps the index sums
  // small.
  const int64_t plane = h * w, r = std::min<int64_t>(radius, std::max(h, w));
  // Scratch holds the image, two planes for the passes, one for the row maxima, and the result: (2
  // * c + 3) * plane floats.
  float *const image = scratch, *const planes = image + c * plane, *const row_maxima = planes + 2 * plane;
  float* const result = row_maxima + plane;
  // The largest value within the radius of a position, along an axis.
  const auto largest = [r](const float* from, int64_t position, int64_t extent, int64_t step) {
    float most = kLowest;
    for (int64_t i = std::max<int64_t>(position - r, 0); i <= std::min(position + r, extent - 1); ++i)
      if (from[i * step] > most) most = from[i * step];
    return most;
  };
  for (int64_t i = 0; i < n; ++i) {
    Nc4hw4ToNchw(in.Data() + in.Offset(i, 0, 0, 0), 1, c, h, w, image);
    std::fill_n(result, c * plane, 0.f);
    for (int64_t channel = 0; channel < c; ++channel) {
      const float* from = image + channel * plane;
      for (uint32_t pass = 0; pass < passes; ++pass) {
        const bool last = pass + 1 == passes;
        // The earlier passes take turns between two planes, so that a pass does not write the
        // plane it reads.
        float* const to = last ? result + channel * plane : planes + pass % 2 * plane;
        // An earlier pass starts from a copy and clears parts of it; the last writes its maxima
        // onto zeros.
        if (!last) std::copy_n(from, plane, to);
        // The maximum over a square is taken in two steps, along the rows and then down the
        // columns of those maxima. With radius 2 that is at most 10 reads for a position in place
        // of 25.
        for (int64_t y = 0; y < h; ++y)
          for (int64_t x = 0; x < w; ++x) row_maxima[y * w + x] = largest(from + y * w, x, w, 1);
        for (int64_t y = 0; y < h; ++y)
          for (int64_t x = 0; x < w; ++x) {
            const float most = largest(row_maxima + x, y, h, w);
            if (!(most > 0 && from[y * w + x] == most)) continue;
            // The square is cleared first and its centre written afterwards. Of two equal maxima
            // within reach, the later one thus wipes out the earlier, while the last pass, which
            // clears nothing, keeps both.
            for (int64_t row = std::max<int64_t>(y - r, 0); !last && row <= std::min(y + r, h - 1); ++row)
              std::fill(to + row * w + std::max<int64_t>(x - r, 0), to + row * w + std::min(x + r, w - 1) + 1, 0.f);
            to[y * w + x] = most;
          }
        // On to the last pass: those before it would change nothing. The bits are compared, since not-a-number equals
        // nothing.
        if (!last && std::memcmp(from, to, plane * sizeof(float)) == 0) pass = passes - 2;
        from = to;
      }
    }
    NchwToNc4hw4(result, 1, c, h, w, out.Data() + out.Offset(i, 0, 0, 0));
  }
}

}  // namespace vrk
