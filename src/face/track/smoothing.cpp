/*
 * Steadies landmarks by mixing a new frame with a weighted mean of the last kWindow frames, the
 * new one included. Both entry points lead to Smooth, which holds the filter's mutex throughout,
 * puts the points at the end of the history and has BilateralMean average it. Then it decides for
 * each part in kParts, by how far that part moved since the frame before, how much of the mean to
 * use. EyeMouthDistance scales the limits, so they suit small and large faces alike.
 */
#include "face/track/smoothing.h"

#include <algorithm>
#include <cmath>

namespace adpFilter {
namespace {

constexpr std::array<float, kWindow> kWeights = {0.0474198014f, 0.163179919f, 0.344490916f, 0.444909334f};

// By default a run is empty, so the unused places of a row in kParts add no points.
struct Run {
  int first = 0, last = -1;  // both belong to it
};
// The parts of a face. Points from 106 on belong to the dense layout alone.
constexpr Run kParts[][4] = {
    {{33, 37}, {64, 67}, {256, 268}},              // left eyebrow
    {{52, 57}, {72, 74}, {104, 104}, {170, 193}},  // left eye
    {{38, 42}, {68, 71}, {269, 281}},              // right eyebrow
    {{58, 63}, {75, 77}, {105, 105}, {194, 217}},  // right eye
    {{43, 51}, {78, 83}},                          // nose
    {{84, 103}, {106, 169}},                       // mouth
    {{0, 32}},                                     // contour
    {{218, 236}},                                  // left iris
    {{237, 255}},                                  // right iris
};

float Distance(const float* a, const float* b) {
  const float dx = a[0] - b[0], dy = a[1] - b[1];
  return std::sqrt(dx * dx + dy * dy);
}

template <class Do>
void ForEachPoint(const Run (&part)[4], int points, Do&& apply) {
  // A run that ends beyond `points` is left out whole; with 106 points the irises get none, and
  // their count stays 0.
  for (const auto& [first, last] : part)
    for (int i = first; i <= last && last < points; ++i) apply(i);
}

template <int kPoints>
LandmarkFrame<kPoints> Smooth(LandmarkFilter<kPoints>& filter, const LandmarkFrame<kPoints>& points) {
  const std::lock_guard lock(filter.mutex);
  auto& history = filter.history;
  if (!filter.started) history.fill(points);
  filter.started = true;
  std::rotate(history.begin(), history.begin() + 1, history.end());
  history.back() = points;

  const float sigma = 0.0625f * EyeMouthDistance(points);
  // Written so that a distance that is not a number ends here too. The history has taken the
  // points by then.
  if (!(sigma > 0)) return points;
  LandmarkFrame<kPoints> mean, result = points;
  BilateralMean({history[0], history[1], history[2], history[3]}, sigma, mean);

  const LandmarkFrame<kPoints>& previous = history[kWindow - 2];
  const float size = EyeMouthDistance(previous), still = 0.01f * size, fast = 0.03f * size;
  for (const auto& part : kParts) {
    float moved = 0, count = 0;
    ForEachPoint(part, kPoints, [&](int i) {
      moved += Distance(&points[2 * i], &previous[2 * i]);
      ++count;
    });
    if (count == 0) continue;
    moved /= count;
    if (!(moved < fast)) continue;
    // At a size of 100, `still` is 1 and `fast` is 3: a part that moved 0.5 becomes the mean, one
    // that moved 2 takes 2/3 of the new points, and one that moved 3 was left as it came.
    const float fresh = moved < still ? 0 : moved / fast;
    ForEachPoint(part, kPoints, [&](int i) {
      for (int k : {2 * i, 2 * i + 1}) result[k] = fresh * points[k] + (1 - fresh) * mean[k];
    });
  }
  return result;
}

}  // namespace

float EyeMouthDistance(std::span<const float> points) {
  std::array<float, 2> middles[2]{};
  constexpr Run kGroups[2] = {{52, 63}, {84, 103}};
  for (int group : {0, 1}) {
    const auto [first, last] = kGroups[group];
    for (int axis : {0, 1}) {
      for (int i = first; i <= last; ++i) middles[group][axis] += points[2 * i + axis];
      middles[group][axis] /= static_cast<float>(last - first + 1);
    }
  }
  return Distance(middles[0].data(), middles[1].data());
}

void BilateralMean(const std::array<std::span<const float>, kWindow>& frames, float sigma, std::span<float> mean) {
  const float variance = sigma * sigma;
  for (size_t k = 0; k < mean.size(); ++k) {
    std::array<float, kWindow> weights;
    float sum = 0, value = 0;
    for (int i = 0; i < kWindow; ++i) {
      // For the newest frame this is 0, so its weight stays whole and the sum cannot be 0 with
      // finite values. A value that is `sigma` away keeps 37% of its weight.
      const float apart = frames[i][k] - frames.back()[k];
      weights[i] = kWeights[i] * std::exp(-(apart * apart) / variance);
      sum += weights[i];
    }
    for (int i = 0; i < kWindow; ++i) value += weights[i] * (1 / sum) * frames[i][k];
    mean[k] = value;
  }
}

LandmarkFrame<106> SmoothLandmarks(LandmarkFilter<106>& filter, const LandmarkFrame<106>& points) {
  return Smooth(filter, points);
}

LandmarkFrame<282> SmoothLandmarksWithIris(LandmarkFilter<282>& filter, const LandmarkFrame<282>& points) {
  return Smooth(filter, points);
}

}  // namespace adpFilter
