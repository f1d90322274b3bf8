// A colour picture that can be read, drawn on and written.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Color {
  uint8_t r, g, b;
};

struct Picture {
  int width = 0, height = 0;
  std::vector<Color> pixels;

  // PNG, JPEG and others. Empty when the file cannot be read.
  static Picture Read(const std::string& path);
  bool WritePng(const std::string& path) const;

  void Dot(float x, float y, int radius, Color color);
  void Circle(float x, float y, float radius, Color color);
  void Box(int left, int top, int right, int bottom, Color color);
  void Number(int x, int y, int number, Color color);
};
