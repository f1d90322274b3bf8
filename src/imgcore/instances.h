// The element types and numbers of channels that the named kernels exist for: INSTANCE(type, channels).
#pragma once

#include <cstdint>

#define FOR_COLOUR_PIXELS(INSTANCE) INSTANCE(uint8_t, 3) INSTANCE(uint8_t, 4) INSTANCE(float, 3) INSTANCE(float, 4)
#define FOR_GRAY_AND_COLOUR_PIXELS(INSTANCE) INSTANCE(uint8_t, 1) INSTANCE(float, 1) FOR_COLOUR_PIXELS(INSTANCE)
#define FOR_ALL_PIXELS(INSTANCE) INSTANCE(uint8_t, 2) INSTANCE(float, 2) FOR_GRAY_AND_COLOUR_PIXELS(INSTANCE)
