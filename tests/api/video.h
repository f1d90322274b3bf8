// Frames of a video in which the face of the portrait moves.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "api/photo.h"

struct Placed {
  float x, y;         // tip of the nose in the frame
  float scale = 0.5;  // of the portrait, whose face is about 95 pixels wide and high
  float degrees = 0;  // counter-clockwise on the screen
  float hidden = 0;   // share of the right half that is lost because the head is turned; the left one grows by as much

  // Where a point of the portrait comes to lie, and back.
  std::array<float, 2> ToFrame(float px, float py) const {
    const float dx = px - kNose[0];
    return Turn(dx * (dx > 0 ? 1 - hidden : 1 + hidden), py - kNose[1], scale, 1, {x, y});
  }
  std::array<float, 2> ToPortrait(float fx, float fy) const {
    const auto [dx, dy] = Turn(fx - x, fy - y, 1 / scale, -1, {0, 0});
    return {kNose[0] + dx / (dx > 0 ? 1 - hidden : 1 + hidden), kNose[1] + dy};
  }

  static constexpr std::array<float, 2> kNose = {223.6f, 127.3f};

 private:
  std::array<float, 2> Turn(float dx, float dy, float by, float sign, std::array<float, 2> to) const {
    const float angle = sign * degrees * std::numbers::pi_v<float> / 180;
    const float c = by * std::cos(angle), s = by * std::sin(angle);
    return {to[0] + c * dx + s * dy, to[1] - s * dx + c * dy};
  }
};

// Heads and shoulders before a gray wall. `noise` is the largest error of a pixel; frames of another seed differ.
inline Photo Frame(Photo& portrait, int width, int height, const std::vector<Placed>& faces, int noise = 0,
                   unsigned seed = 0) {
  constexpr float kRadius = 125;  // of the portrait that is shown
  Photo frame(width, height, CV_PIX_FMT_RGB888);
  std::fill(frame.pixels.begin(), frame.pixels.end(), 120);
  for (const Placed& face : faces) {
    const float reach = kRadius * face.scale * (1 + face.hidden);
    for (int y = std::max(0, static_cast<int>(face.y - reach)); y < std::min<float>(height, face.y + reach); ++y)
      for (int x = std::max(0, static_cast<int>(face.x - reach)); x < std::min<float>(width, face.x + reach); ++x) {
        const auto [px, py] = face.ToPortrait(static_cast<float>(x), static_cast<float>(y));
        if (std::hypot(px - Placed::kNose[0], py - Placed::kNose[1]) > kRadius) continue;
        const int left = static_cast<int>(px), top = static_cast<int>(py);
        const float u = px - static_cast<float>(left), v = py - static_cast<float>(top);
        const uint8_t *above = portrait.At(left, top), *below = portrait.At(left, top + 1);
        for (int c = 0; c < 3; ++c)
          frame.At(x, y)[c] = static_cast<uint8_t>((1 - v) * ((1 - u) * above[c] + u * above[c + 3]) +
                                                   v * ((1 - u) * below[c] + u * below[c + 3]));
      }
  }
  std::minstd_rand random(seed + 1);
  for (uint8_t& value : frame.pixels)
    if (noise)
      value =
          static_cast<uint8_t>(std::clamp(value - noise + static_cast<int>(random() >> 8) % (2 * noise + 1), 0, 255));
  return frame;
}
