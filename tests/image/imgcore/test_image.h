// Images for tests: a buffer of exactly the stated size, so that the address sanitizer sees every step outside, and
// gaps between the rows that must stay as they are.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

template <class T>
struct TestImage {
  static constexpr T kGap = 77;

  int height, width, channels, stride;
  std::vector<T> values;

  TestImage(int height, int width, int channels = 1, int gap = 0)
      : height(height), width(width), channels(channels), stride(width * channels + gap) {
    values.assign(height > 0 && width > 0 ? size_t(height - 1) * stride + size_t(width) * channels : 0, kGap);
  }

  T& At(int x, int y, int c = 0) { return values.at(size_t(y) * stride + size_t(x) * channels + c); }
  const T& At(int x, int y, int c = 0) const { return const_cast<TestImage*>(this)->At(x, y, c); }

  T* data() { return values.data(); }
  const T* data() const { return values.data(); }

  // Fills every value from (x, y, c).
  template <class Function>
  TestImage& Fill(Function function) {
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        for (int c = 0; c < channels; ++c) At(x, y, c) = static_cast<T>(function(x, y, c));
    return *this;
  }

  TestImage& FillRandomly(unsigned seed = 1) {
    std::mt19937 random(seed);
    return Fill([&](int, int, int) { return random() % 256; });
  }

  // Whether everything between the rows is as it was.
  bool GapsAreWhole() const {
    for (int y = 0; y + 1 < height; ++y)
      for (int i = width * channels; i < stride; ++i)
        if (values[size_t(y) * stride + i] != kGap) return false;
    return true;
  }
};

// Compares every value with what the function says for (x, y, c).
template <class T, class Function>
void ExpectImage(const TestImage<T>& image, Function expected) {
  EXPECT_TRUE(image.GapsAreWhole());
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x)
      for (int c = 0; c < image.channels; ++c)
        ASSERT_EQ(image.At(x, y, c), static_cast<T>(expected(x, y, c))) << "x " << x << " y " << y << " channel " << c;
}

// By 90, 180 or 270 degrees, clockwise.
template <class T>
void ExpectTurned(const TestImage<T>& in, const TestImage<T>& out, int degree) {
  ExpectImage(out, [&](int x, int y, int c) {
    if (degree == 90) return in.At(y, in.height - 1 - x, c);
    if (degree == 180) return in.At(in.width - 1 - x, in.height - 1 - y, c);
    return in.At(in.width - 1 - y, x, c);
  });
}

// Like ExpectImage for values that are computed and may be off by `error`. Bytes are what is left of them when they are
// cut after `half` was added.
template <class T, class Function>
void ExpectStored(const TestImage<T>& image, double half, Function exact,
                  double error = sizeof(T) == 1 ? 0.001 : 0.01) {
  EXPECT_TRUE(image.GapsAreWhole());
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x)
      for (int c = 0; c < image.channels; ++c) {
        const double value = exact(x, y, c), found = image.At(x, y, c);
        const auto stored = [&](double value) {
          return sizeof(T) == 1 ? std::clamp(std::floor(value + half), 0., 255.) : value;
        };
        ASSERT_TRUE(found >= stored(value - error) && found <= stored(value + error))
            << found << " for " << value << " at x " << x << " y " << y << " channel " << c;
      }
}
