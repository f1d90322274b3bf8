/*
 * Scores how well two images match at a run of disparities and writes one plane of costs for each.
 * btcostvolume_forward takes the batch one entry at a time: both images turn into gray bytes, a
 * row of each becomes samples, AddCosts gathers their differences in 16-bit sums, and SumBlocks
 * adds up neighbouring sums into the float output. The other functions fill and read the
 * parameters, derive the output shape and size the workspace. Forward carves all its buffers from
 * that workspace.
 */
#include "network/oplib/stereo.h"

#include <cmath>

#include "base/numeric.h"

namespace oplib {
namespace {

constexpr int kSobelCap = 63;  // derivatives are cut to this size and raised by it

struct GrayImage {
  uint8_t* pixels;
  int64_t width, height;

  const uint8_t* Row(int64_t y) const { return pixels + std::clamp<int64_t>(y, 0, height - 1) * width; }
};

void ToGray(const float* pixel, int64_t channels, const GrayImage& gray) {
  for (int64_t i = 0; i < gray.height * gray.width; ++i, pixel += channels) {
    const float value = channels == 1 ? *pixel : float(0.114 * pixel[0] + 0.587 * pixel[1] + 0.299 * pixel[2]);
    gray.pixels[i] = base::Saturate<uint8_t>(value);
  }
}

// A pixel, and the range that its row passes through within half a pixel of it.
struct Sample {
  uint8_t value, low, high;

  // 0 while the other value lies in the range, otherwise the gap to the nearer end: a range of 10
  // to 14 is 3 away from 17.
  int DistanceTo(int other) const { return std::max({0, other - high, low - other}); }
};

// A row of derivatives, or of the image itself. Both begin and end with the code of a derivative of 0.
void SampleRow(const GrayImage& gray, int64_t y, bool sobel, Sample* samples) {
  const uint8_t *above = gray.Row(y - 1), *row = gray.Row(y), *below = gray.Row(y + 1);
  const int64_t last = gray.width - 1;
  // The ends lack a neighbour on one side, so the loop below leaves them out.
  samples[0].value = samples[last].value = kSobelCap;
  for (int64_t x = 1; x < last; ++x) {
    // The three rows weigh 1, 2, 1. If each rises by 10 from x - 1 to x + 1, the slope is 40 and
    // its code 103; a slope of 80 is cut to 63 and becomes 126.
    const int slope = 2 * (row[x + 1] - row[x - 1]) + above[x + 1] - above[x - 1] + below[x + 1] - below[x - 1];
    samples[x].value = sobel ? std::clamp(slope, -kSobelCap, kSobelCap) + kSobelCap : row[x];
  }
  // This needs a pass of its own, since a range depends on the value to the right as well. Values
  // 10, 20, 41 give the middle sample a range of 15 to 30.
  for (int64_t x = 0; x <= last; ++x) {
    const int value = samples[x].value;
    const int before = (value + samples[std::max<int64_t>(x - 1, 0)].value) / 2;
    const int after = (value + samples[std::min(x + 1, last)].value) / 2;
    samples[x].low = std::min({before, value, after});
    samples[x].high = std::max({before, value, after});
  }
}

// Adds the weighted costs of one disparity to a row of the output. Beyond its ends the right row is repeated.
void AddCosts(const BTCostVolumeDesc& desc, const Sample* left, const Sample* right, int64_t width, int64_t disparity,
              float weight, int16_t* costs) {
  // With a step_w of 4, an output column takes either the first of its four columns or the sum
  // over all four; at the right edge the sum covers what is left.
  const int64_t columns_a_step = desc.unit_step_w ? desc.step_w : 1;
  for (int64_t first = 0; first < width; first += desc.step_w, ++costs)
    for (int64_t x = first; x < std::min(first + columns_a_step, width); ++x) {
      const Sample &a = left[x], &b = right[std::clamp<int64_t>(x - disparity, 0, width - 1)];
      // The comparison goes both ways and the smaller distance counts, so swapping the samples
      // gives the same cost.
      const auto cost = static_cast<float>(std::min(a.DistanceTo(b.value), b.DistanceTo(a.value)));
      *costs = static_cast<int16_t>(base::Saturate<int32_t>(std::fma(cost, weight, static_cast<float>(*costs))));
    }
}

// Over 3 x 3 places of a plane whose border is repeated.
void SumBlocks(const int16_t* costs, int64_t width, int64_t height, float* dst) {
  for (int64_t y = 0; y < height; ++y) {
    const int16_t* above = costs + std::max<int64_t>(y - 1, 0) * width;
    const int16_t* below = costs + std::min(y + 1, height - 1) * width;
    const auto column = [&](int64_t x) { return above[x] + costs[y * width + x] + below[x]; };
    // Three column sums slide along the row, so each step adds up one new column. At x = 0 the
    // column to the left is column 0 itself, hence the equal start. With costs of 1 everywhere,
    // corners too come to 9.
    int before = column(0), here = before;
    for (int64_t x = 0; x < width; ++x) {
      const int after = column(std::min(x + 1, width - 1));
      *dst++ = static_cast<int16_t>(before + here + after);
      before = here;
      here = after;
    }
  }
}

// Rounds up, to match the loop in AddCosts: 10 columns at a step of 4 start at 0, 4 and 8, which
// makes 3.
int64_t Steps(int64_t extent, int64_t step) { return step == 0 ? 0 : (extent + step - 1) / step; }

}  // namespace

OpStatus btcostvolume_set_param(BTCostVolumeDesc* desc, int32_t min_disparity, int32_t disparity_num, int32_t step_w,
                                int32_t step_h, int32_t unit_step_w, uint32_t cost_domain_type) {
  constexpr struct { float sobel, image; } kWeights[] = {{1, 0}, {0, 1}, {1, 0.25}};  // by domain
  if (cost_domain_type >= std::size(kWeights)) return kInvalidArguments;
  return Set(desc, {.min_disparity = min_disparity,
                    .disparity_num = disparity_num,
                    .step_w = step_w,
                    .step_h = step_h,
                    .unit_step_w = unit_step_w,
                    .sobel_weight = kWeights[cost_domain_type].sobel,
                    .image_weight = kWeights[cost_domain_type].image,
                    .cost_domain_type = cost_domain_type});
}

OpStatus btcostvolume_get_param(const BTCostVolumeDesc* desc, int32_t* min_disparity, int32_t* disparity_num,
                                int32_t* step_w, int32_t* step_h, int32_t* unit_step_w, uint32_t* cost_domain_type) {
  if (!desc) return kInvalidArguments;
  Give(min_disparity, desc->min_disparity);
  Give(disparity_num, desc->disparity_num);
  Give(step_w, desc->step_w);
  Give(step_h, desc->step_h);
  Give(unit_step_w, desc->unit_step_w);
  Give(cost_domain_type, desc->cost_domain_type);
  return kSuccess;
}

OpStatus btcostvolume_infer_shape(const BTCostVolumeDesc* desc, const TensorDesc* input, uint64_t* out_ndims,
                                  uint64_t* out_dims) {
  if (AnyNull(desc, input) || !Is4D(input) || !InRange(desc->step_w, desc->step_h)) return kInvalidArguments;
  return GiveShape(
      {Steps(input->width(), desc->step_w), Steps(input->height(), desc->step_h), desc->disparity_num, input->batch()},
      out_ndims, out_dims);
}

OpStatus btcostvolume_check(const BTCostVolumeDesc* desc, const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(desc, input, output) && InSet(input->elem_type, kFloatTypes) && Is4D(input, output) &&
                 input->batch() == output->batch() && (input->channels() == 1 || input->channels() == 3));
}

OpStatus btcostvolume_get_workspace_size(const OpContext* context, const TensorDesc* input, const TensorDesc* output,
                                         const BTCostVolumeDesc* desc, uint64_t* bytes) {
  if (AnyNull(context, input, output, desc, bytes)) return kInvalidArguments;
  const int64_t disparities = desc->disparity_num;
  // The batch does not count, because forward reuses its buffers for each entry. Below, 2 * width
  // * height is what the gray images take, and 20 * width more than covers two rows of 3-byte
  // samples.
  const uint64_t costs =
      Bytes(output->height() + 6, disparities, output->width()) + Bytes(16, output->width() + 2, disparities + 17);
  *bytes = Bytes(2, input->width(), input->height()) + Bytes(20, input->width()) + 1024 + Bytes(sizeof(int16_t), costs);
  return kSuccess;
}

OpStatus btcostvolume_forward(const OpContext*, const float*, const TensorDesc* input, const float* left,
                              const float* right, const BTCostVolumeDesc* desc, uint64_t, void* workspace, const float*,
                              const TensorDesc* output, float* dst) {
  if (!IsFloat32(input)) return kNotSupported;
  if (output->count == 0) return kSuccess;
  // The workspace holds the costs of single pixels, laid out as the output, a row of samples for each side, and both
  // gray images.
  const int64_t width = input->width(), height = input->height(), plane = output->plane_size();
  // The costs come first because they alone need an even address; samples and gray pixels consist
  // of bytes and can start anywhere.
  auto* const costs = static_cast<int16_t*>(workspace);
  auto* const left_row = reinterpret_cast<Sample*>(costs + output->image_size());
  auto* const right_row = left_row + width;
  const GrayImage left_gray{reinterpret_cast<uint8_t*>(right_row + width), width, height};
  const GrayImage right_gray{left_gray.pixels + width * height, width, height};

  for (int64_t n = 0; n < input->batch(); ++n) {
    ToGray(left + n * input->image_size(), input->channels(), left_gray);
    ToGray(right + n * input->image_size(), input->channels(), right_gray);
    // AddCosts only adds, so each batch entry has to start from 0. Both domains then gather in the
    // same sums.
    std::fill_n(costs, output->image_size(), 0);
    for (const bool sobel : {true, false}) {
      const float weight = sobel ? desc->sobel_weight : desc->image_weight;
      for (int64_t y = 0; y < output->height() && weight != 0; ++y) {
        // The step picks rows of the full image; SampleRow still reads the rows directly above and
        // below.
        SampleRow(left_gray, y * desc->step_h, sobel, left_row);
        SampleRow(right_gray, y * desc->step_h, sobel, right_row);
        for (int64_t k = 0; k < output->channels(); ++k)
          AddCosts(*desc, left_row, right_row, width, desc->min_disparity + k, weight,
                   costs + k * plane + y * output->width());
      }
    }
    // Blocks can be summed only once both domains are in. dst runs on from one batch entry to the
    // next.
    for (int64_t k = 0; k < output->channels(); ++k, dst += plane)
      SumBlocks(costs + k * plane, output->width(), output->height(), dst);
  }
  return kSuccess;
}

}  // namespace oplib
