// Shape, element type and quantisation of a tensor. The data travels beside it, in a pointer of its own.
#pragma once

#include <cstdint>

#include "network/oplib/status.h"

namespace oplib {

// The codes of the element types that operators ask for. Arithmetic is done on kFloat32 only.
enum ElemType : uint32_t {
  kInt8 = 11,
  kInt32 = 31,
  kUint8 = 51,
  kUint32 = 71,
  kFloat16 = 91,
  kFloat32 = 101,
  kFloat64 = 111,
};

// In bytes; 0 for an unknown code.
uint64_t ElementSize(uint32_t elem_type);

// The code q stands for q * step + range_min.
struct QuantParam {
  float step = 0;
  float range_min = 0;
  float range_max = 0;
  uint8_t zero_point = 0;  // the code of 0.0
};

constexpr int kMaxDims = 6;
// A value of `layout`. With any other, dims and strides tell where elements lie.
constexpr uint32_t kChannelsInFours = 1;

// Counts, strides and sizes stop at kSizeLimit.
struct TensorDesc {
  uint64_t dims[kMaxDims] = {};     // innermost first: W, H, C, N; 1 from ndims on
  uint64_t strides[kMaxDims] = {};  // in elements; the last one is repeated from ndims on
  uint64_t byte_size = 0;
  uint64_t count = 0;
  uint64_t ndims = 0;
  uint32_t elem_type = 0;
  uint32_t format = 0;  // 2 once a shape is set
  uint32_t layout = 0;
  QuantParam quant = {};
  uint64_t padded_byte_size = 0;  // both with the channels rounded up to a multiple of 4
  uint64_t padded_count = 0;

  int64_t width() const { return dims[0]; }
  int64_t height() const { return dims[1]; }
  int64_t channels() const { return dims[2]; }
  int64_t batch() const { return dims[3]; }
  int64_t plane_size() const { return dims[0] * dims[1]; }
  int64_t plane_count() const { return dims[2] * dims[3]; }
  int64_t image_size() const { return dims[0] * dims[1] * dims[2]; }
};

OpStatus tensor_desc_create(TensorDesc** out);
OpStatus tensor_desc_destroy(TensorDesc* desc);

// The setters of the shape leave `layout` and `quant` alone, and the whole descriptor when they fail.
OpStatus tensor_desc_set_nd_strided(uint32_t elem_type, uint64_t ndims, const uint64_t* dims, const uint64_t* strides,
                                    TensorDesc* desc);
OpStatus tensor_desc_set_nd(uint32_t elem_type, uint64_t ndims, const uint64_t* dims, TensorDesc* desc);
OpStatus tensor_desc_set_1d(uint32_t elem_type, uint64_t d0, TensorDesc* desc);
OpStatus tensor_desc_set_2d(uint32_t elem_type, uint64_t d0, uint64_t d1, TensorDesc* desc);
OpStatus tensor_desc_set_3d(uint32_t elem_type, uint64_t d0, uint64_t d1, uint64_t d2, TensorDesc* desc);
OpStatus tensor_desc_set_4d(uint32_t elem_type, uint64_t width, uint64_t height, uint64_t channels, uint64_t batch,
                            TensorDesc* desc);

inline OpStatus tensor_desc_init_1d(TensorDesc* desc, uint32_t elem_type, uint64_t d0) {
  return tensor_desc_set_1d(elem_type, d0, desc);
}
inline OpStatus tensor_desc_init_2d(TensorDesc* desc, uint32_t elem_type, uint64_t d0, uint64_t d1) {
  return tensor_desc_set_2d(elem_type, d0, d1, desc);
}
inline OpStatus tensor_desc_init_3d(TensorDesc* desc, uint32_t elem_type, uint64_t d0, uint64_t d1, uint64_t d2) {
  return tensor_desc_set_3d(elem_type, d0, d1, d2, desc);
}
inline OpStatus tensor_desc_init_4d(TensorDesc* desc, uint32_t elem_type, uint64_t width, uint64_t height,
                                    uint64_t channels, uint64_t batch) {
  return tensor_desc_set_4d(elem_type, width, height, channels, batch, desc);
}
inline OpStatus tensor_desc_init_1d_keep_type(TensorDesc* desc, uint64_t d0) {
  return desc ? tensor_desc_set_1d(desc->elem_type, d0, desc) : kNullPointer;
}

OpStatus tensor_desc_set_layout(TensorDesc* desc, uint32_t layout);

// Type, extents and strides agree. Layout and quantisation are not compared.
bool tensor_desc_equal(const TensorDesc* a, const TensorDesc* b);

TensorDesc* tensor_desc_set_quant_param(TensorDesc* desc, uint8_t zero_point, float step, float range_min,
                                        float range_max);
TensorDesc* tensor_desc_set_quant_step(TensorDesc* desc, uint8_t zero_point, float step);
TensorDesc* tensor_desc_set_quant_range(TensorDesc* desc, bool adjust_range, float range_min, float range_max);
QuantParam* tensor_desc_set_quant_block(TensorDesc* desc, const QuantParam* quant);

void quant_param_copy(QuantParam* dst, const QuantParam* src);
void quant_param_from_step_min(QuantParam* q, float step, float range_min);
void quant_param_from_range(QuantParam* q, float range_min, float range_max);
uint8_t quant_param_from_zero_step(uint8_t zero_point, QuantParam* q, float step);
// Widens the range of q until 0.0 lies inside it and has a code of its own; step and zero point follow.
void quant_param_adjust_range(QuantParam* q);

}  // namespace oplib
