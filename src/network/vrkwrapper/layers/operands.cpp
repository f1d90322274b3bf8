#include "network/vrkwrapper/layers/operands.h"

namespace qmt::vrkwrapper {

DimSpan SpanOf(const TensorDesc& tensor, int begin_dim, int end_dim) {
  DimSpan span;
  for (int dim = 0; dim < 4; ++dim)
    (dim < begin_dim ? span.inner : dim < end_dim ? span.extent : span.outer) *= tensor.dims[dim];
  return span;
}

TensorDesc AsRows(const TensorDesc& tensor) {
  TensorDesc rows = tensor;
  oplib::tensor_desc_set_2d(tensor.elem_type, tensor.image_size(), tensor.batch(), &rows);
  return rows;
}

}  // namespace qmt::vrkwrapper
