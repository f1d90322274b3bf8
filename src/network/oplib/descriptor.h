// What the descriptors, shape rules and checks of all operators share.
//
// A descriptor is a plain struct with the settings of an operator. Settings come from model files, and a shape rule
// runs before any check, so it refuses by itself what it cannot compute. A forward trusts what has passed both, works
// in the workspace that was reported for it, and stores alpha * result + beta * output where it takes these two.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <new>
#include <span>
#include <utility>

#include "network/oplib/status.h"
#include "network/oplib/tensor_desc.h"

namespace oplib {

template <class... Pointers>
constexpr bool AnyNull(Pointers... pointers) {
  return (... || (pointers == nullptr));
}

// The answer of a check.
constexpr OpStatus Require(bool holds, OpStatus otherwise = kInvalidArguments) { return holds ? kSuccess : otherwise; }

template <class Desc>
OpStatus Create(Desc** out) {
  if (!out) return kInvalidArguments;
  *out = new (std::nothrow) Desc{};
  return Require(*out != nullptr, kAllocationFailed);
}

template <class Desc, OpStatus for_null = kInvalidArguments>
OpStatus Destroy(Desc* desc) {
  if (!desc) return for_null;
  delete desc;
  return kSuccess;
}

// The body of a setter that stores every field.
template <class Desc>
OpStatus Set(Desc* desc, const Desc& value) {
  if (!desc) return kInvalidArguments;
  *desc = value;
  return kSuccess;
}

template <class Desc>
OpStatus Copy(const Desc* source, Desc* target) {
  return source ? Set(target, *source) : kInvalidArguments;
}

// Results go only where the caller has asked for them.
template <class Target, class Value>
void Give(Target* target, const Value& value) {
  if (target) *target = static_cast<Target>(value);
}

constexpr uint32_t kWideFloatTypes[] = {kFloat32, kFloat64};
constexpr uint32_t kFloatTypes[] = {kFloat32, kFloat16, kFloat64};
constexpr uint32_t kFloatAndByteTypes[] = {kFloat32, kFloat16, kFloat64, kUint8};
constexpr uint32_t kNumberTypes[] = {kFloat32, kFloat16, kFloat64, kUint8, kInt32, kUint32};

inline bool InSet(uint32_t elem_type, std::span<const uint32_t> set) {
  return std::find(set.begin(), set.end(), elem_type) != set.end();
}

template <class... Tensors>
bool IsFloat32(const Tensors*... tensors) {
  return (... && (tensors->elem_type == kFloat32));
}

// The usual test before a forward: no argument is null, and the input holds floats.
template <class... Pointers>
OpStatus RequireFloat32(const TensorDesc* input, OpStatus for_other_types, Pointers... others) {
  return AnyNull(input, others...) ? kInvalidArguments : Require(IsFloat32(input), for_other_types);
}

template <class... Tensors>
bool SameType(const TensorDesc* first, const Tensors*... others) {
  return (... && (others->elem_type == first->elem_type));
}

template <class... Tensors>
bool Is4D(const Tensors*... tensors) {
  return (... && (tensors->ndims == 4));
}

// For operators that take a list of inputs.
inline bool AllNumbers4D(const TensorDesc* const* tensors, uint64_t count) {
  return tensors && std::all_of(tensors, tensors + count, [](const TensorDesc* tensor) {
           return tensor && Is4D(tensor) && InSet(tensor->elem_type, kNumberTypes);
         });
}

// W, H, C and N agree.
inline bool SameDims(const TensorDesc* a, const TensorDesc* b) { return std::equal(a->dims, a->dims + 4, b->dims); }

// All but W and H agrees.
inline bool SamePlanes(const TensorDesc* a, const TensorDesc* b) {
  return SameType(a, b) && a->ndims == b->ndims && a->channels() == b->channels() && a->batch() == b->batch();
}

inline bool SameShape(const TensorDesc* a, const TensorDesc* b) {
  return SameType(a, b) && a->ndims == b->ndims && a->count == b->count && SameDims(a, b);
}

// The checks of operators whose output looks like their input; the second also wants four dimensions of a float type.
inline OpStatus CheckSameShape(const TensorDesc* input, const TensorDesc* output) {
  return Require(!AnyNull(input, output) && SameShape(input, output));
}
inline OpStatus CheckSameFloats4D(const TensorDesc* input, const TensorDesc* output) {
  return Require(CheckSameShape(input, output) == kSuccess && Is4D(input) && InSet(input->elem_type, kFloatTypes));
}

// Settings and extents stay within 31 bits, so that the product of two of them fits a signed 64-bit number.
template <class... Values>
constexpr bool InRange(Values... values) {
  return (... && (std::cmp_greater_equal(values, 0) && std::cmp_less_equal(values, INT32_MAX)));
}

// W, H, C, N.
using Shape = std::array<int64_t, 4>;

inline Shape ShapeOf(const TensorDesc* tensor) {
  return {tensor->width(), tensor->height(), tensor->channels(), tensor->batch()};
}

inline Shape Resized(const TensorDesc* tensor, int64_t width, int64_t height) {
  return {width, height, tensor->channels(), tensor->batch()};
}

// The end of a shape rule: refuses extents that are out of range, and else gives them and their number.
inline OpStatus GiveShape(const Shape& shape, uint64_t* out_ndims, uint64_t* out_dims, uint64_t ndims = 4) {
  if (!InRange(shape[0], shape[1], shape[2], shape[3])) return kInvalidArguments;
  Give(out_ndims, ndims);
  if (out_dims) std::copy(shape.begin(), shape.end(), out_dims);
  return kSuccess;
}

// The shape rule of an operator whose output looks like its input.
inline OpStatus CopyShape(const TensorDesc* input, uint64_t* out_ndims, uint64_t* out_dims) {
  return input ? GiveShape(ShapeOf(input), out_ndims, out_dims, input->ndims) : kInvalidArguments;
}

}  // namespace oplib
