#include "network/runtime/kernels/spatial.h"

#include <arm_neon.h>

#include <algorithm>
#include <cmath>

#include "network/kernels/points.h"
#include "network/kernels/window.h"

namespace vrk {
namespace {

// The top left corner of window `k` of an image. Far away at most: the sums that follow are 64-bit.
struct Corner {
  int64_t y, x;
  Corner(const RuntimeTensor& centres, int64_t image, int64_t k, int64_t side)
      : y(base::Saturate<int32_t>(centres.Data()[centres.Offset(image, 0, k, 0)]) - side / 2),
        x(base::Saturate<int32_t>(centres.Data()[centres.Offset(image, 0, k, 1)]) - side / 2) {}
  bool Inside(const RuntimeTensor& image, int64_t side) const {
    return y >= 0 && x >= 0 && y + side <= image.dims[2] && x + side <= image.dims[3];
  }
};

// Calls visit(image, window, corner) for all windows, and answers kInvalidData before the first if one is outside.
template <class Visit>
int ForEachWindow(const RuntimeTensor& image, const RuntimeTensor& centres, int64_t side, bool inside, Visit visit) {
  const auto [n, channels, count, two] = centres.dims;
  for (int64_t i = 0; i < n * count; ++i)
    if (inside && !Corner(centres, i / count, i % count, side).Inside(image, side)) return kInvalidData;
  for (int64_t i = 0; i < n * count; ++i) visit(i / count, i, Corner(centres, i / count, i % count, side));
  return kOk;
}

bool AreCentres(const Dims& centres, const Dims& image) {
  return centres[0] == image[0] && centres[1] <= 4 && centres[3] == 2;
}

template <class F>  // move(x, low end of the box, its length, extent of the frame)
void MovePoints(const PointFrame& frame, const RuntimeTensor& points, const RuntimeTensor& boxes,
                const RuntimeTensor& out, F move) {
  for (int64_t n = 0; n < points.dims[0]; ++n) {
    const float* box = boxes.Data() + 4 * n;
    for (int64_t c = 0; c < points.dims[1]; ++c) {
      const int64_t i = points.Offset(n, c, 0, 0), axis = c % 2;
      const auto extent = static_cast<float>(axis == 0 ? frame.width : frame.height);
      out.Data()[i] = move(points.Data()[i], box[axis], box[axis + 2] - box[axis], extent);
    }
  }
}

}  // namespace

void WarpForward(const WarpWords&, const RuntimeTensor& image, const RuntimeTensor& flow, const RuntimeTensor& out) {
  const auto [n, c, h, w] = image.dims;
  // Through coordinates from -1 to 1 and back: the rounding belongs to the results.
  const auto position = [](int64_t i, float offset, int64_t extent) {
    const float at = static_cast<float>(i) + offset;
    const float normal = (at + at) / static_cast<float>(std::max<int64_t>(extent - 1, 1)) - 1;
    return static_cast<float>(static_cast<double>(normal + 1) * 0.5 * static_cast<double>(extent - 1));
  };
  for (int64_t i = 0; i < n; ++i)
    for (int64_t y = 0; y < h; ++y)
      for (int64_t x = 0; x < w; ++x) {
        const float* offset = flow.Data() + flow.Offset(flow.dims[0] == 1 ? 0 : i, 0, y, x);
        const float at_x = position(x, offset[0], w), at_y = position(y, offset[1], h);
        const int64_t left = base::Saturate<int32_t>(std::floor(at_x)), top = base::Saturate<int32_t>(std::floor(at_y));
        const float right_weight = at_x - static_cast<float>(left), left_weight = static_cast<float>(left + 1) - at_x;
        const float low_weight = at_y - static_cast<float>(top), top_weight = static_cast<float>(top + 1) - at_y;
        const bool has_left = left >= 0 && left < w, has_right = left + 1 >= 0 && left + 1 < w;
        const bool has_top = top >= 0 && top < h, has_low = top + 1 >= 0 && top + 1 < h;
        for (int64_t block = 0; block < c; block += 4) {
          const auto pixel = [&](int64_t row, int64_t column, float weight) {
            return vmulq_n_f32(vld1q_f32(image.Data() + image.Offset(i, block, row, column)), weight);
          };
          float32x4_t sum = vdupq_n_f32(0);
          if (has_top && has_left) sum = vmulq_n_f32(pixel(top, left, top_weight), left_weight);
          if (has_top && has_right) sum = vfmaq_n_f32(sum, pixel(top, left + 1, top_weight), right_weight);
          if (has_low && has_left) sum = vaddq_f32(sum, vmulq_n_f32(pixel(top + 1, left, low_weight), left_weight));
          if (has_low && has_right)
            sum = vaddq_f32(sum, vmulq_n_f32(pixel(top + 1, left + 1, low_weight), right_weight));
          vst1q_f32(out.Data() + out.Offset(i, block, y, x), sum);
        }
      }
}

Dims WindowGatherWords::Shape(const Dims& image, const Dims& centres) const {
  const bool fits = AreCentres(centres, image) && side <= image[2] && side <= image[3];
  return fits ? Dims{centres[0] * centres[2], image[1], side, side} : Dims{};
}

int WindowGatherNc4hw4(const WindowGatherWords& words, const RuntimeTensor& image, const RuntimeTensor& centres,
                       const RuntimeTensor& out) {
  const int64_t side = words.side;
  return ForEachWindow(image, centres, side, !words.clip, [&](int64_t n, int64_t window, Corner at) {
    for (int64_t block = 0; block < image.dims[1]; block += 4)
      kernels::CopyWindow<4, kernels::Beyond::kZero>(image.Data() + image.Offset(n, block, 0, 0), image.dims[2],
                                                     image.dims[3], at.y, at.x, side, side,
                                                     out.Data() + out.Offset(window, block, 0, 0));
  });
}

Dims WindowScatterWords::Shape(const Dims& base, const Dims& windows, const Dims& centres) const {
  const bool fits = AreCentres(centres, base) && windows == Dims{centres[0] * centres[2], base[1], side, side};
  return fits ? base : Dims{};
}

int WindowScatterNc4hw4(const WindowScatterWords& words, const RuntimeTensor& base, const RuntimeTensor& windows,
                        const RuntimeTensor& centres, const RuntimeTensor& out) {
  const int64_t side = words.side;
  std::copy_n(base.Data(), base.PaddedElements(), out.Data());
  return ForEachWindow(base, centres, side, true, [&](int64_t n, int64_t window, Corner at) {
    for (int64_t block = 0; block < base.dims[1]; block += 4)
      for (int64_t row = 0; row < side; ++row)
        std::copy_n(windows.Data() + windows.Offset(window, block, row, 0), 4 * side,
                    out.Data() + out.Offset(n, block, at.y + row, at.x));
  });
}

Dims LocalConvWords::Shape(const Dims& image, const Dims& weights) const {
  const bool fits = (weights[0] == image[0] || weights[0] == 1) && weights[1] == side * side + (has_bias != 0) &&
                    weights[2] == image[2] && weights[3] == image[3];
  return fits ? image : Dims{};
}

void LocalConvForward(const LocalConvWords& words, const RuntimeTensor& image, const RuntimeTensor& weights,
                      const RuntimeTensor& out) {
  const auto [n, c, h, w] = image.dims;
  const int64_t k = words.side, pad = words.pad;
  for (int64_t i = 0; i < n; ++i)
    for (int64_t block = 0; block < c; block += 4)
      for (int64_t y = 0; y < h; ++y)
        for (int64_t x = 0; x < w; ++x) {
          const auto weight = [&](int64_t tap) {
            return weights.Data()[weights.Offset(weights.dims[0] == 1 ? 0 : i, tap, y, x)];
          };
          float32x4_t sum = vdupq_n_f32(words.has_bias ? weight(k * k) : 0);
          for (int64_t tap = 0; tap < k * k; ++tap) {
            const int64_t row = y + tap / k - pad, column = x + tap % k - pad;
            if (row >= 0 && row < h && column >= 0 && column < w)
              sum = vfmaq_n_f32(sum, vld1q_f32(image.Data() + image.Offset(i, block, row, column)), weight(tap));
          }
          vst1q_f32(out.Data() + out.Offset(i, block, y, x), sum);
        }
}

void DrawHeatmapNc4hw4(const DrawHeatmapWords&, const RuntimeTensor& points, const RuntimeTensor& out) {
  std::fill_n(out.Data(), out.PaddedElements(), 0.f);
  for (int64_t n = 0; n < points.dims[0]; ++n)
    for (int64_t c = 0; c + 1 < points.dims[1]; c += 2) {
      const float* point = points.Data() + points.Offset(n, c, 0, 0);
      const int32_t x = base::RoundSaturate<int32_t>(point[0]), y = base::RoundSaturate<int32_t>(point[1]);
      if (x >= 0 && x < out.dims[3] && y >= 0 && y < out.dims[2]) out.Data()[out.Offset(n, 0, y, x)] = 1;
    }
}

void MainTransformForward(const PointFrame& frame, const RuntimeTensor& points, const RuntimeTensor& boxes,
                          const RuntimeTensor& out) {
  MovePoints(frame, points, boxes, out, kernels::BoxToFrame);
}

void RoiTransformForward(const PointFrame& frame, const RuntimeTensor& points, const RuntimeTensor& boxes,
                         const RuntimeTensor& out) {
  MovePoints(frame, points, boxes, out, kernels::FrameToBox);
}

}  // namespace vrk
