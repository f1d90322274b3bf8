#include "network/runtime/kernels/slice.h"

#include <algorithm>

#include "network/runtime/kernels/convolution/group.h"

namespace vrk {
namespace {

enum class Direction { kToPart, kToWhole };

// Copies between a part and the positions of the whole that begin at `first` along the axis.
void MovePart(Direction direction, const RuntimeTensor& whole, int64_t first, uint32_t axis,
              const RuntimeTensor& part) {
  const auto copy = [&](int64_t whole_offset, int64_t part_offset, int64_t floats) {
    float *from = whole.Data() + whole_offset, *to = part.Data() + part_offset;
    if (direction == Direction::kToWhole) std::swap(from, to);
    std::copy_n(from, floats, to);
  };
  const auto [n, c, h, w] = whole.dims;
  const int64_t extent = part.dims[axis], blocks = whole.PaddedChannels() / 4;
  if (axis != 1) {
    const int64_t unit = 4 * (axis == 3 ? 1 : axis == 2 ? w : blocks * h * w);  // floats a position
    const int64_t outer = axis == 3 ? n * blocks * h : axis == 2 ? n * blocks : 1;
    for (int64_t i = 0; i < outer; ++i) copy((i * whole.dims[axis] + first) * unit, i * extent * unit, extent * unit);
    return;
  }
  for (int64_t image = 0; image < n; ++image) {
    const int64_t whole_image = image * 4 * blocks * h * w, part_image = image * part.PaddedChannels() * h * w;
    if (first % 4 == 0 && extent % 4 == 0)
      copy(whole_image + first * h * w, part_image, extent * h * w);
    else if (direction == Direction::kToPart)
      CopyChannels(whole.Data() + whole_image, first, part.Data() + part_image, 0, extent, h * w);
    else
      CopyChannels(part.Data() + part_image, 0, whole.Data() + whole_image, first, extent, h * w);
  }
}

template <Direction kDirection>
void MoveParts(const RuntimeTensor& whole, uint32_t axis, const TensorList& parts) {
  int64_t first = 0;
  for (const RuntimeTensor* part : parts) {
    MovePart(kDirection, whole, first, axis, *part);
    first += part->dims[axis];
  }
}

}  // namespace

void ConcatForward(uint32_t axis, const TensorList& parts, const RuntimeTensor& out) {
  MoveParts<Direction::kToWhole>(out, axis, parts);
}
void SliceForward(uint32_t axis, const RuntimeTensor& in, const TensorList& parts) {
  MoveParts<Direction::kToPart>(in, axis, parts);
}

int ConcatKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (bytes < 4 || words[0] > 3) return kInvalidData;
  axis_ = words[0];
  return kOk;
}

int ConcatKernel::Reshape() {
  Dims all = Input().dims;
  for (size_t i = 1; i < InputCount(); ++i)
    for (uint32_t axis = 0; axis < 4; ++axis) {
      if (axis == axis_)
        all[axis] += Input(i).dims[axis];
      else if (all[axis] != Input(i).dims[axis])
        return kBadShape;
    }
  return Output().SetDims(all);
}

int ConcatKernel::Execute() {
  ConcatForward(axis_, Inputs(), Output());
  return kOk;
}

int SliceKernel::Init(const uint32_t* words, uint32_t bytes) {
  if (bytes < 4 || words[0] > 3) return kInvalidData;
  axis_ = words[0];
  extents_.assign(words + 1, words + bytes / 4);
  return extents_.empty() || extents_.size() >= OutputCount() ? kOk : kInvalidData;
}

int SliceKernel::Reshape() {
  const int64_t whole = Input().dims[axis_], count = OutputCount();
  if (extents_.empty() && whole % count) return kBadShape;
  int64_t sum = 0;
  for (int64_t i = 0; i < count; ++i) {
    Dims part = Input().dims;
    part[axis_] = extents_.empty() ? whole / count : extents_[i];
    sum += part[axis_];
    if (int status = Output(i).SetDims(part)) return status;
  }
  return sum == whole ? kOk : kBadShape;
}

int SliceKernel::Execute() {
  SliceForward(axis_, Input(), Outputs());
  return kOk;
}

}  // namespace vrk
