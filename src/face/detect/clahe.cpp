/*
 * Equalises the contrast of a gray image in place, tile by tile. Apply first builds a mapping for
 * every tile from its histogram, which ClipRegion flattens, and only then rewrites pixels,
 * blending the mappings of the tiles that BlockSpan names. The histograms must be complete before
 * the first pixel changes, because they are counted from the same buffer.
 */
#include "face/detect/clahe.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/numeric.h"

namespace kvsdk::detection {
namespace {

// Cuts the bins at `limit` and hands what they lose to the others.
void ClipRegion(std::vector<uint32_t>& counts, uint32_t limit) {
  const auto bins = static_cast<int64_t>(counts.size());
  int64_t excess = 0;
  for (uint32_t count : counts) excess += count > limit ? count - limit : 0;
  // Each bin takes at most `step`, so `excess` cannot fall below zero here. With limit 10, the
  // counts 18, 9, 2, 3 have excess 8 and step 2; they become 10, 10, 4, 5, and 3 remain for the
  // loop below.
  const auto step = static_cast<uint32_t>(excess / bins);
  const uint32_t upper = limit - step;
  for (uint32_t& count : counts) {
    if (count > limit) {
      count = limit;
    } else if (count > upper) {
      excess -= count - upper;
      count = limit;
    } else {
      excess -= step;
      count += step;
    }
  }
  // Spreads the remainder one by one, at even distances. A round visits every bin, so one that
  // places nothing means that all are full, and the rest is dropped.
  for (bool placed = true; placed && excess > 0;) {
    placed = false;
    for (int64_t start = 0; start < bins && excess > 0; ++start) {
      const int64_t stride = std::max<int64_t>(bins / excess, 1);
      for (int64_t i = start; i < bins && excess > 0; i += stride) {
        if (counts[i] >= limit) continue;
        ++counts[i];
        --excess;
        placed = true;
      }
    }
  }
}

// A block lies between the centres of up to four tiles.
struct Span {
  uint32_t begin, size;
  uint32_t low, high;  // tiles before and behind it
};
// There is one block more than tiles, and the outer ones are half as large. With 8 tiles of 5
// pixels, block 0 covers 0 to 1, block 1 covers 2 to 6 between tiles 0 and 1, and block 8 covers
// 37 to 39.
Span BlockSpan(uint32_t block, uint32_t regions, uint32_t tile) {
  if (block == 0) return {0, tile / 2, 0, 0};
  const uint32_t begin = tile / 2 + (block - 1) * tile;
  return block == regions ? Span{begin, (tile + 1) / 2, regions - 1, regions - 1} : Span{begin, tile, block - 1, block};
}

}  // namespace

int Clahe::Apply(uint8_t* image, uint32_t width, uint32_t height) {
  if (clip_limit == 1 || regions_x == 0 || regions_y == 0) return 0;
  if (bins == 0) bins = 128;
  const uint32_t tile_width = width / regions_x, tile_height = height / regions_y;
  // Also keeps empty images from minmax_element, whose results are dereferenced below.
  if (tile_width < 2 || tile_height < 2) return 0;
  const uint32_t pixels = tile_width * tile_height;
  const uint32_t limit =
      clip_limit > 0 ? std::max(base::Saturate<uint32_t>(clip_limit * static_cast<float>(pixels) / bins), 1u) : 16384;

  const auto [darkest, brightest] = std::minmax_element(image, image + size_t{width} * height);
  const uint32_t low = *darkest, high = *brightest;
  // Wide enough that the brightest value still falls into the last bin or before it: values 20 to
  // 219 in 128 bins give width 2, and 219 lands in bin 99.
  const uint32_t bin_width = 1 + (high - low) / bins;
  uint32_t bin_of[256];
  for (uint32_t value = low; value <= high; ++value) bin_of[value] = (value - low) / bin_width;

  std::vector<uint8_t> maps(size_t{regions_x} * regions_y * bins);
  const auto map = [&](uint32_t i, uint32_t j) { return &maps[(size_t{j} * regions_x + i) * bins]; };
  std::vector<uint32_t> counts(bins);
  const float scale = static_cast<float>(high - low) / static_cast<float>(pixels);
  for (uint32_t j = 0; j < regions_y; ++j)
    for (uint32_t i = 0; i < regions_x; ++i) {
      std::fill(counts.begin(), counts.end(), 0);
      for (uint32_t y = 0; y < tile_height; ++y) {
        const uint8_t* row = image + size_t{j * tile_height + y} * width + i * tile_width;
        for (uint32_t x = 0; x < tile_width; ++x) ++counts[bin_of[row[x]]];
      }
      ClipRegion(counts, limit);
      uint32_t sum = 0;
      // The running sum stretches from `low` to `high`; std::min catches rounding above `high`.
      std::transform(counts.begin(), counts.end(), map(i, j), [&](uint32_t count) {
        sum += count;
        return static_cast<uint8_t>(
            std::min(std::fma(static_cast<float>(sum), scale, static_cast<float>(low)), static_cast<float>(high)));
      });
    }

  for (uint32_t j = 0; j <= regions_y; ++j)
    for (uint32_t i = 0; i <= regions_x; ++i) {
      const Span rows = BlockSpan(j, regions_y, tile_height), columns = BlockSpan(i, regions_x, tile_width);
      const uint8_t *left_upper = map(columns.low, rows.low), *right_upper = map(columns.high, rows.low);
      const uint8_t *left_lower = map(columns.low, rows.high), *right_lower = map(columns.high, rows.high);
      const uint64_t area = uint64_t{rows.size} * columns.size;
      for (uint64_t y = 0; y < rows.size; ++y) {
        uint8_t* row = image + (rows.begin + y) * width + columns.begin;
        for (uint64_t x = 0; x < columns.size; ++x) {
          const uint32_t bin = bin_of[row[x]];
          const uint64_t upper = (columns.size - x) * left_upper[bin] + x * right_upper[bin];
          const uint64_t lower = (columns.size - x) * left_lower[bin] + x * right_lower[bin];
          // Dividing once, at the end, avoids rounding twice. In a 4 x 4 block at x = 1, y = 0,
          // upper mappings of 100 and 140 give 4 * 440 / 16 = 110.
          row[x] = static_cast<uint8_t>(((rows.size - y) * upper + y * lower) / area);
        }
      }
    }
  return 0;
}

}  // namespace kvsdk::detection
