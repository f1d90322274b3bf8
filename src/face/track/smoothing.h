// Keeps the landmarks of a still face still. Parts that move follow at once: each part of the face is judged by itself.
#pragma once

#include <array>
#include <mutex>
#include <span>

namespace adpFilter {

inline constexpr int kWindow = 4;  // frames that count

template <int kPoints>
using LandmarkFrame = std::array<float, 2 * kPoints>;  // x, y of each point

// The frames before. One filter can serve several threads; calls for different faces disturb each other.
template <int kPoints>
struct LandmarkFilter {
  std::mutex mutex;
  bool started = false;
  std::array<LandmarkFrame<kPoints>, kWindow> history;  // oldest first
};

LandmarkFrame<106> SmoothLandmarks(LandmarkFilter<106>& filter, const LandmarkFrame<106>& points);
LandmarkFrame<282> SmoothLandmarksWithIris(LandmarkFilter<282>& filter, const LandmarkFrame<282>& points);

// From the middle of the eyes to that of the mouth: the measure of a face. Points as x, y, at least 106.
float EyeMouthDistance(std::span<const float> points);

// Each value averaged over the frames, oldest first: later frames count more, and so do values near the newest one, as
// measured by `sigma`, which is above 0. All lists have the same length; `mean` may be the newest frame.
void BilateralMean(const std::array<std::span<const float>, kWindow>& frames, float sigma, std::span<float> mean);

}  // namespace adpFilter
