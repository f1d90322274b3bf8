/*
 * Fills, compares and frees tensor descriptors and works out their quantisation. Every shape
 * setter ends in tensor_desc_set_nd_strided: those of fixed rank hand their extents as an array to
 * tensor_desc_set_nd, which derives dense strides and passes both on. The quantisation functions
 * derive step, range and zero point from one another. Shape setters answer a null with a status,
 * whereas the layout, comparison and quantisation functions need valid pointers.
 */
#include "network/oplib/tensor_desc.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "base/numeric.h"

namespace oplib {
namespace {

constexpr uint32_t kFormat = 2;

constexpr struct {
  uint32_t elem_type, bytes;
} kElementSizes[] = {
    {0, 1},       {1, 1},        {kInt8, 1}, {kUint8, 1}, {21, 2}, {61, 2},       {kFloat16, 2}, {kInt32, 4},
    {kUint32, 4}, {kFloat32, 4}, {121, 4},   {4, 8},      {8, 8},  {kFloat64, 8}, {141, 8},      {151, 16},
};

// A range that does not hold 0.0 has its zero point outside the codes: below them it is 0, above them its low byte.
uint8_t ZeroPoint(float position) { return static_cast<uint8_t>(base::RoundSaturate<uint32_t>(position)); }

}  // namespace

uint64_t ElementSize(uint32_t elem_type) {
  for (const auto& row : kElementSizes)
    if (row.elem_type == elem_type) return row.bytes;
  return 0;
}

OpStatus tensor_desc_create(TensorDesc** out) {
  if (!out) return kNullPointer;
  *out = new (std::nothrow) TensorDesc;
  return *out ? kSuccess : kAllocationFailed;
}

OpStatus tensor_desc_destroy(TensorDesc* desc) {
  if (!desc) return kNullPointer;
  delete desc;
  return kSuccess;
}

OpStatus tensor_desc_set_nd_strided(uint32_t elem_type, uint64_t ndims, const uint64_t* dims, const uint64_t* strides,
                                    TensorDesc* desc) {
  if (!dims || !strides || !desc) return kNullPointer;
  if (ndims < 1 || ndims > kMaxDims) return kMismatchedDimensions;
  // Extents {5, 3} accept strides {1, 8}, with 3 unused elements after each row, and refuse {1,
  // 4}, where rows would overlap. All tests come before the first write, which keeps a refused
  // descriptor intact.
  for (uint64_t i = 1; i < ndims; ++i)
    if (strides[i] < Bytes(strides[i - 1], dims[i - 1])) return kInvalidArguments;

  desc->elem_type = elem_type;
  desc->format = kFormat;
  desc->ndims = ndims;
  desc->count = desc->padded_count = 1;
  // Runs through all kMaxDims, so that nothing of an earlier, longer shape remains and batch() of
  // a 2-D tensor is 1.
  for (uint64_t i = 0; i < kMaxDims; ++i) {
    const uint64_t extent = i < ndims ? dims[i] : 1;
    // Only the third dimension is padded: 8 x 6 x 3 x 2 has a count of 288 and a padded count of
    // 384.
    const bool padded = i == 2 && i < ndims;
    desc->dims[i] = extent;
    desc->strides[i] = strides[std::min(i, ndims - 1)];
    desc->count = Bytes(desc->count, extent);
    desc->padded_count = Bytes(desc->padded_count, padded ? base::RoundUp<uint64_t>(Bytes(extent), 4) : extent);
  }
  // Gaps count here: extents {5, 3} with strides {1, 8} in kFloat32 take 8 * 3 * 4 = 96 bytes,
  // though count is 15.
  desc->byte_size = Bytes(strides[ndims - 1], dims[ndims - 1], ElementSize(elem_type));
  desc->padded_byte_size = Bytes(desc->padded_count, ElementSize(elem_type));
  return kSuccess;
}

OpStatus tensor_desc_set_nd(uint32_t elem_type, uint64_t ndims, const uint64_t* dims, TensorDesc* desc) {
  if (!dims) return kNullPointer;
  uint64_t strides[kMaxDims] = {1};
  // More dimensions than the array holds are left for the call below to refuse. Extents {8, 6, 3}
  // give strides 1, 8, 48.
  if (ndims <= kMaxDims)
    for (uint64_t i = 1; i < ndims; ++i) strides[i] = Bytes(strides[i - 1], dims[i - 1]);
  return tensor_desc_set_nd_strided(elem_type, ndims, dims, strides, desc);
}

OpStatus tensor_desc_set_1d(uint32_t elem_type, uint64_t d0, TensorDesc* desc) {
  return tensor_desc_set_nd(elem_type, 1, &d0, desc);
}

OpStatus tensor_desc_set_2d(uint32_t elem_type, uint64_t d0, uint64_t d1, TensorDesc* desc) {
  const uint64_t dims[] = {d0, d1};
  return tensor_desc_set_nd(elem_type, 2, dims, desc);
}

OpStatus tensor_desc_set_3d(uint32_t elem_type, uint64_t d0, uint64_t d1, uint64_t d2, TensorDesc* desc) {
  const uint64_t dims[] = {d0, d1, d2};
  return tensor_desc_set_nd(elem_type, 3, dims, desc);
}

OpStatus tensor_desc_set_4d(uint32_t elem_type, uint64_t width, uint64_t height, uint64_t channels, uint64_t batch,
                            TensorDesc* desc) {
  const uint64_t dims[] = {width, height, channels, batch};
  return tensor_desc_set_nd(elem_type, 4, dims, desc);
}

OpStatus tensor_desc_set_layout(TensorDesc* desc, uint32_t layout) {
  desc->layout = layout;
  return kSuccess;
}

bool tensor_desc_equal(const TensorDesc* a, const TensorDesc* b) {
  return a->elem_type == b->elem_type && a->format == b->format && a->ndims == b->ndims && a->count == b->count &&
         a->padded_count == b->padded_count && std::equal(a->dims, a->dims + a->ndims, b->dims) &&
         std::equal(a->strides, a->strides + a->ndims, b->strides);
}

TensorDesc* tensor_desc_set_quant_param(TensorDesc* desc, uint8_t zero_point, float step, float range_min,
                                        float range_max) {
  desc->quant = {.step = step, .range_min = range_min, .range_max = range_max, .zero_point = zero_point};
  return desc;
}

// The range is placed so that zero_point stands for 0.0: 128 with a step of 0.5 gives -64 to 63.5.
TensorDesc* tensor_desc_set_quant_step(TensorDesc* desc, uint8_t zero_point, float step) {
  return tensor_desc_set_quant_param(desc, zero_point, step, -(zero_point * step), step * 255 - zero_point * step);
}

TensorDesc* tensor_desc_set_quant_range(TensorDesc* desc, bool adjust_range, float range_min, float range_max) {
  quant_param_from_range(&desc->quant, range_min, range_max);
  if (adjust_range) quant_param_adjust_range(&desc->quant);
  return desc;
}

QuantParam* tensor_desc_set_quant_block(TensorDesc* desc, const QuantParam* quant) {
  desc->quant = *quant;
  return &desc->quant;
}

void quant_param_copy(QuantParam* dst, const QuantParam* src) { *dst = *src; }

// The zero point is cut, not rounded: a step of 0.5 and a minimum of -1.3 put 0.0 at 2.6, which
// becomes 2.
void quant_param_from_step_min(QuantParam* q, float step, float range_min) {
  *q = {.step = step,
        .range_min = range_min,
        .range_max = std::fma(step, 255.0f, range_min),
        .zero_point = ZeroPoint(std::trunc(-range_min / step))};
}

void quant_param_from_range(QuantParam* q, float range_min, float range_max) {
  const float step = (range_max - range_min) / 255;
  *q = {.step = step, .range_min = range_min, .range_max = range_max, .zero_point = ZeroPoint(-range_min / step)};
}

uint8_t quant_param_from_zero_step(uint8_t zero_point, QuantParam* q, float step) {
  *q = {.step = step,
        .range_min = -(zero_point * step),
        .range_max = (255 - zero_point) * step,
        .zero_point = zero_point};
  return zero_point;
}

void quant_param_adjust_range(QuantParam* q) {
  constexpr float kNarrowest = 0.0001f, kCloseEnough = 0x1p-14f;
  float low = std::min(q->range_min, 0.0f), high = std::max(q->range_max, 0.0f);
  // The lower limit keeps the divisions by width finite when both ends are 0.
  float width = std::max(high - low, kNarrowest);
  float zero = 255 / width * -low;

  const float below = std::floor(zero), fraction = zero - below;
  if (low < 0 && fraction > kCloseEnough && fraction < 1 - kCloseEnough) {
    // 0.0 falls between two codes. One end moves outward until it meets one: the end that has to move less.
    if (below > 0 && (below > 253 || (fraction - 1) * low >= fraction * high)) {
      // low stays and 0.0 settles on the code below. For -1 to 1 it lies at 127.5, so the width
      // becomes 255 / 127 and high about 1.0079.
      width = -255 * low / below;
      high = low + width;
    } else {
      // high stays and 0.0 settles on the code above. For -1 to 3 it lies at 63.75, so low becomes
      // 3 * 64 / -191, about -1.0052, and 0.0 gets 64. below is at most 253 here, so the divisor
      // is not 0.
      low = high * (below + 1) / (below - 254);
      width = high - low;
    }
    // The moved end has changed the scale, so the position has to be worked out anew.
    zero = 255 / width * -low;
  }
  *q = {.step = width / 255, .range_min = low, .range_max = high, .zero_point = ZeroPoint(zero)};
}

}  // namespace oplib
