// Moves the elements of a tensor of 8 or 16 bits from one order into another.
//   Nchw      plain
//   Nc4hw4    channels interleaved in groups of four, each group a plane of its own; Nc2hw2: in pairs
//   Reversed  the batch innermost, the width outermost
// Lanes beyond the last channel get `fill`.
#pragma once

#include <cstdint>

namespace qmt::vrkwrapper {

void NchwToNc4hw4U8(const uint8_t* src, int n, int c, int h, int w, uint8_t fill, uint8_t* dst);
void Nc4hw4ToNchwU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst);
void NchwToNc2hw2U16(const uint16_t* src, int n, int c, int h, int w, uint16_t fill, uint16_t* dst);
void Nc2hw2ToNchwU16(const uint16_t* src, int n, int c, int h, int w, uint16_t* dst);
void ReversedToNchwU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst);
void NchwToReversedU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst);
void ReversedToNc4hw4U8(const uint8_t* src, int n, int c, int h, int w, uint8_t fill, uint8_t* dst);
void Nc4hw4ToReversedU8(const uint8_t* src, int n, int c, int h, int w, uint8_t* dst);

}  // namespace qmt::vrkwrapper
