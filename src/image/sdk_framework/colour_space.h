// Single pixels between RGB and HSV, YCrCb and CIE L*a*b*.
#pragma once

#include <cstdint>

namespace imgbase {

// Hue from 0 to 255, in six sectors of 43.
void hsvToRgbPixel(uint8_t h, uint8_t s, uint8_t v, uint8_t* r, uint8_t* g, uint8_t* b);
void rgbToHsvPixel(uint8_t r, uint8_t g, uint8_t b, uint8_t* h, uint8_t* s, uint8_t* v);

// All values from 0 to 1.
void rgbToYCrCbPixel(float r, float g, float b, float* y, float* cr, float* cb);
void yCrCbToRgbPixel(float y, float cr, float cb, float* r, float* g, float* b);
void rgbToLabPixelFloat(float r, float g, float b, float* l, float* a, float* lab_b);
void labToRgbPixelFloat(float l, float a, float lab_b, float* r, float* g, float* b);

void rgbToLabPixel(uint8_t r, uint8_t g, uint8_t b, uint8_t* l, uint8_t* a, uint8_t* lab_b);
void labToRgbPixel(uint8_t l, uint8_t a, uint8_t lab_b, uint8_t* r, uint8_t* g, uint8_t* b);
// Without the sRGB curve, and with a scale of their own for a and b.
void rgbToLabPixelFast(uint8_t r, uint8_t g, uint8_t b, uint8_t* l, uint8_t* a, uint8_t* lab_b);
void labToRgbPixelFast(uint8_t l, uint8_t a, uint8_t lab_b, uint8_t* r, uint8_t* g, uint8_t* b);

}  // namespace imgbase
