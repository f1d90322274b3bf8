/*
 * Keeps an RGB image as one packed array, row after row, and loads and saves it through stb.
 * Circles, boxes and digits are all drawn with Dot, which clips every pixel it sets, so shapes may
 * run over the edges or lie wholly outside.
 */
#include "picture.h"

#include <cmath>
#include <fstream>
#include <memory>
#include <numbers>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>

Picture Picture::Read(const std::string& path) {
  Picture picture;
  const std::unique_ptr<stbi_uc, void (*)(void*)> data(
      stbi_load(path.c_str(), &picture.width, &picture.height, nullptr, 3), stbi_image_free);
  if (!data) return {};
  // Three channels are requested whatever the file holds, so the bytes line up with Color, which
  // is three single bytes.
  const auto* first = reinterpret_cast<const Color*>(data.get());
  picture.pixels.assign(first, first + size_t(picture.width) * picture.height);
  return picture;
}

bool Picture::WritePng(const std::string& path) const {
  std::ofstream file(path, std::ios::binary);
  // Captures nothing, so that it converts to the plain function pointer stb takes; the stream
  // arrives through the context pointer instead.
  const auto write = [](void* file, void* bytes, int size) {
    static_cast<std::ofstream*>(file)->write(static_cast<const char*>(bytes), size);
  };
  if (!stbi_write_png_to_func(write, &file, width, height, 3, pixels.data(), 3 * width)) return false;
  file.close();  // only now is all of it on the disk, or refused
  return file.good();
}

void Picture::Dot(float x, float y, int radius, Color color) {
  const long column = std::lround(x), row = std::lround(y);
  for (long r = row - radius; r <= row + radius; ++r)
    for (long c = column - radius; c <= column + radius; ++c)
      if (r >= 0 && c >= 0 && r < height && c < width) pixels[r * width + c] = color;
}

void Picture::Circle(float x, float y, float radius, Color color) {
  for (int degrees = 0; degrees < 360; ++degrees) {
    const float angle = static_cast<float>(degrees) * std::numbers::pi_v<float> / 180;
    // The stroke grows with the circle: a radius of 30 draws 5 x 5 squares, one below 12 single
    // pixels.
    Dot(x + radius * std::cos(angle), y + radius * std::sin(angle), static_cast<int>(radius / 12), color);
  }
}

void Picture::Box(int left, int top, int right, int bottom, Color color) {
  for (int x = left; x <= right; ++x)
    for (int y : {top, bottom}) Dot(static_cast<float>(x), static_cast<float>(y), 1, color);
  for (int y = top; y <= bottom; ++y)
    for (int x : {left, right}) Dot(static_cast<float>(x), static_cast<float>(y), 1, color);
}

void Picture::Number(int x, int y, int number, Color color) {
  // Digits of 3 x 5 dots, a row in three bits.
  constexpr uint16_t kDigits[] = {075557, 026227, 071747, 071717, 055711, 074717, 074757, 071111, 075757, 075717};
  constexpr int kDot = 3;
  for (char digit : std::to_string(number)) {
    // Each octal digit is one row, the top one first, so the minus sign is a full middle row.
    const int bits = digit == '-' ? 000700 : kDigits[digit - '0'];
    for (int i = 0; i < 15; ++i)
      if (bits >> (14 - i) & 1)
        Dot(static_cast<float>(x + kDot * (i % 3)), static_cast<float>(y + kDot * (i / 3)), 1, color);
    // Three columns and an empty one: the next digit starts 12 pixels further right.
    x += 4 * kDot;
  }
}
