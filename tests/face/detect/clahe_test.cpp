#include "face/detect/clahe.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

using kvsdk::detection::Clahe;

namespace {

std::vector<uint8_t> Picture(int width, int height) {
  std::vector<uint8_t> pixels;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) pixels.push_back(static_cast<uint8_t>((x * x / 16 + 3 * y) % 50 + 20));
  return pixels;
}

}  // namespace

TEST(Clahe, KnownPicture) {
  std::vector<uint8_t> pixels = Picture(64, 64);
  ASSERT_EQ(std::accumulate(pixels.begin(), pixels.end(), 0), 182072);
  EXPECT_EQ(Clahe().Apply(pixels.data(), 64, 64), 0);
  EXPECT_EQ(std::accumulate(pixels.begin(), pixels.end(), 0), 140851);
  EXPECT_EQ(pixels[10 * 64 + 50], 41);
  EXPECT_EQ(pixels[32 * 64 + 32], 26);
  EXPECT_EQ(pixels[63 * 64 + 63], 46);

  // Columns and rows behind the last whole tile stay.
  std::vector<uint8_t> larger = Picture(70, 66);
  const std::vector<uint8_t> before = larger;
  Clahe().Apply(larger.data(), 70, 66);
  for (int y = 0; y < 66; ++y)
    for (int x = 0; x < 70; ++x)
      ASSERT_EQ(larger[y * 70 + x], x < 64 && y < 64 ? pixels[y * 64 + x] : before[y * 70 + x]) << x << ' ' << y;
}

// Tiles of 18 x 7 pixels.
TEST(Clahe, RowsAndColumnsAreAlike) {
  constexpr int kWidth = 72, kHeight = 56;
  std::vector<uint8_t> pixels = Picture(kWidth, kHeight);
  const auto turn = [&](const std::vector<uint8_t>& from) {
    std::vector<uint8_t> to(from.size());
    for (int y = 0; y < kHeight; ++y)
      for (int x = 0; x < kWidth; ++x) to[x * kHeight + y] = from[y * kWidth + x];
    return to;
  };
  const uint8_t before = pixels[52 * kWidth + 63];
  pixels.back() = before;  // both in the last half tile
  std::vector<uint8_t> turned = turn(pixels);
  Clahe wide{.regions_x = 4, .regions_y = 8}, high{.regions_x = 8, .regions_y = 4};
  wide.Apply(pixels.data(), kWidth, kHeight);
  high.Apply(turned.data(), kHeight, kWidth);
  EXPECT_EQ(turned, turn(pixels));
  EXPECT_EQ(pixels.back(), pixels[52 * kWidth + 63]);
  EXPECT_NE(pixels.back(), before);
}

TEST(Clahe, NothingToDo) {
  const std::vector<uint8_t> picture = Picture(64, 64), flat(64 * 64, 77);
  const struct {
    Clahe clahe;
    const std::vector<uint8_t>& pixels;
    uint32_t height;
  } cases[] = {{{.clip_limit = 1}, picture, 64}, {{.regions_x = 0}, picture, 64}, {{}, picture, 15}, {{}, flat, 64}};
  for (auto row : cases) {
    std::vector<uint8_t> pixels = row.pixels;
    row.clahe.Apply(pixels.data(), 64, row.height);
    EXPECT_EQ(pixels, row.pixels);
  }
  // A limit that leaves no room for what was cut: 128 bins take one each of a tile's 256 pixels.
  std::vector<uint8_t> pixels = picture;
  Clahe tight{.regions_x = 4, .regions_y = 4, .bins = 0, .clip_limit = 0.25f};
  tight.Apply(pixels.data(), 64, 64);
  EXPECT_EQ(tight.bins, 128u);
}
