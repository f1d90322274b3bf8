// Grouped convolutions on blocked tensors. Each group is computed by itself, on whole blocks of four channels.
#pragma once

#include "network/runtime/kernels/convolution/convolution.h"

namespace vrk {

// Channels from one blocked image to another, wherever they stand in their blocks.
void CopyChannels(const float* from, int64_t from_channel, float* to, int64_t to_channel, int64_t channels,
                  int64_t pixels);

// Scratch that ForEachGroup takes for itself, in bytes. Plain inputs need no repacking.
uint64_t GroupScratchSize(const ConvShape& s, bool plain_input = false);

// Calls compute(group, data) for every image and group, with the input, bias, output and scratch of the group.
template <class Compute>
void ForEachGroup(const ConvShape& s, const ConvData& d, Compute compute, bool plain_input = false) {
  const int64_t inputs = s.GroupInputs(), outputs = s.GroupOutputs(), pixels = s.Pixels(), out_pixels = s.OutPixels();
  const bool repack = !plain_input && s.group > 1 && inputs % 4, stage = s.group > 1 && outputs % 4;
  float* const repacked = d.scratch;
  float* const staged = repacked + (repack ? base::RoundUp<int64_t>(inputs, 4) * pixels : 0);
  float* const scratch = staged + (stage ? base::RoundUp<int64_t>(outputs, 4) * out_pixels : 0);
  const int64_t image_in = (plain_input ? s.c : base::RoundUp<int64_t>(s.c, 4)) * pixels;
  const int64_t image_out = base::RoundUp<int64_t>(s.outputs, 4) * out_pixels;
  for (int64_t n = 0; n < s.n; ++n)
    for (int64_t g = 0; g < s.group; ++g) {
      const float* in = d.in + n * image_in;
      float* out = d.out + n * image_out;
      if (repack) {
        std::memset(repacked, 0, (staged - repacked) * sizeof(float));
        CopyChannels(in, g * inputs, repacked, 0, inputs, pixels);
      }
      compute(g, ConvData{repack ? repacked : in + g * inputs * pixels, d.weights, d.bias + g * outputs, scratch,
                          stage ? staged : out + g * outputs * out_pixels});
      if (stage) CopyChannels(staged, 0, out, g * outputs, outputs, out_pixels);
    }
}

}  // namespace vrk
