/*
 * Moves channels between blocked images and sizes the copies that ForEachGroup makes when groups
 * do not fill whole blocks.
 */
#include "network/runtime/kernels/convolution/group.h"

namespace vrk {

void CopyChannels(const float* from, int64_t from_channel, float* to, int64_t to_channel, int64_t channels,
                  int64_t pixels) {
  // Channel 6 starts at 4 * pixels + 2: second block, third lane.
  const auto lane = [&](auto* image, int64_t channel) { return image + channel / 4 * 4 * pixels + channel % 4; };
  for (int64_t c = 0; c < channels; ++c) {
    const float* source = lane(from, from_channel + c);
    float* target = lane(to, to_channel + c);
    for (int64_t p = 0; p < pixels; ++p) target[4 * p] = source[4 * p];
  }
}

uint64_t GroupScratchSize(const ConvShape& s, bool plain_input) {
  if (s.group == 1) return 0;
  const int64_t inputs = s.GroupInputs(), outputs = s.GroupOutputs();
  // The conditions must match `repack` and `stage` in ForEachGroup, or its buffers would overrun
  // the scratch.
  return 4 * ((!plain_input && inputs % 4 ? base::RoundUp<int64_t>(inputs, 4) * s.Pixels() : 0) +
              (outputs % 4 ? base::RoundUp<int64_t>(outputs, 4) * s.OutPixels() : 0));
}

}  // namespace vrk
