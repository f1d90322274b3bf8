// What the named kernels exist for: element types and numbers of channels, as INSTANCE(type, channels).
#pragma once

#include <cstdint>

#define INSTANTIATE(...) template decltype(__VA_ARGS__) __VA_ARGS__;

#define FOR_COLOUR_PIXELS(INSTANCE) INSTANCE(uint8_t, 3) INSTANCE(uint8_t, 4) INSTANCE(float, 3) INSTANCE(float, 4)
#define FOR_GRAY_AND_COLOUR_PIXELS(INSTANCE) INSTANCE(uint8_t, 1) INSTANCE(float, 1) FOR_COLOUR_PIXELS(INSTANCE)
#define FOR_ALL_PIXELS(INSTANCE) INSTANCE(uint8_t, 2) INSTANCE(float, 2) FOR_GRAY_AND_COLOUR_PIXELS(INSTANCE)
