// How the left operand of the matrix kernels lies in memory: bands of rows, in each band the values of its rows for one
// depth step after another.
#pragma once

#include <cstdint>

namespace kernels {

// One band; missing rows are 0. value(row, step) gives the matrix. Returns the end of the band.
template <class Value>
float* PackBand(int64_t first, int64_t rows, int band, int64_t depth, Value value, float* out) {
  for (int64_t step = 0; step < depth; ++step)
    for (int64_t row = first; row < first + band; ++row) *out++ = row < rows ? value(row, step) : 0.0f;
  return out;
}

// Bands of 8 rows from row `first` on; the last one has 4 when they are enough.
template <class Value>
float* PackBands(int64_t first, int64_t rows, int64_t depth, Value value, float* out) {
  for (int64_t row = first; row < rows; row += 8) out = PackBand(row, rows, rows - row > 4 ? 8 : 4, depth, value, out);
  return out;
}

// Bands of 64 outputs, then one each of 32, 16, 8 and 4 as they fit.
template <class Value>
void PackFullyConnected(int64_t outputs, int64_t inputs, Value value, float* out) {
  for (int64_t first = 0, band = 64; first < outputs; first += band) {
    while (band > 4 && outputs - first <= band - 4) band /= 2;
    out = PackBand(first, outputs, band, inputs, value, out);
  }
}

}  // namespace kernels
