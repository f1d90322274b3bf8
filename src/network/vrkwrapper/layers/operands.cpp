/*
 * Compares a layer's own descriptors with its live tensors, hands them the data pointers, and
 * regroups dims. Sizes are matched pairwise in order, so a different number of blobs also counts
 * as unequal.
 */
#include "network/vrkwrapper/layers/operands.h"

namespace qmt::vrkwrapper {
namespace {

bool SameSizes(const std::vector<Tensor*>& blobs, const OperandList& list) {
  return std::ranges::equal(blobs, list.items, {}, &Tensor::byte_size, &Operand::byte_size);
}

void TakeData(const std::vector<Tensor*>& blobs, OperandList& list) {
  // The list must already be as long as `blobs`, as TakeShapes leaves it. Both copies of a pointer
  // are set together so they agree.
  for (size_t i = 0; i < blobs.size(); ++i) {
    float* data = static_cast<float*>(blobs[i]->getDataPtr());
    list.items[i].data = data;
    list.data[i] = data;
  }
}

}  // namespace

// Dims {5, 4, 3, 2} with begin 1 and end 2 give inner 5, extent 4 and outer 6.
DimSpan SpanOf(const TensorDesc& tensor, int begin_dim, int end_dim) {
  DimSpan span;
  for (int dim = 0; dim < 4; ++dim) {
    if (dim < begin_dim)
      span.inner *= tensor.dims[dim];
    else if (dim < end_dim)
      span.extent *= tensor.dims[dim];
    else
      span.outer *= tensor.dims[dim];
  }
  return span;
}

TensorDesc AsRows(const TensorDesc& tensor) {
  TensorDesc rows = tensor;
  oplib::tensor_desc_set_2d(tensor.elem_type, tensor.image_size(), tensor.batch(), &rows);
  return rows;
}

bool BlobCopies::HaveTheSizesOf(const std::vector<Tensor*>& bottoms, const std::vector<Tensor*>& tops) const {
  return SameSizes(bottoms, ins) && SameSizes(tops, outs);
}

void BlobCopies::TakeDataFrom(const std::vector<Tensor*>& bottoms, const std::vector<Tensor*>& tops) {
  TakeData(bottoms, ins);
  TakeData(tops, outs);
}

}  // namespace qmt::vrkwrapper
