// What a "quantize_param" entry of a description means for a tensor. With step and zero point, the range follows from
// them; with both ends of the range, step and zero point do. The four forms differ in what else they accept.
#pragma once

#include "network/oplib/tensor_desc.h"
#include "network/vrkwrapper/text/prototxt.h"

namespace caffe {
class QuantizeParameter;
}

namespace qmt::vrkwrapper {

// An entry of a layer, for one of its bottoms or tops.
void SetBlobQuantisation(const caffe::QuantizeParameter& entry, oplib::TensorDesc* blob);
void SetBlobQuantisation(const PrototxtNode& entry, oplib::TensorDesc* blob);

// The entry in the settings of a convolution or an inner product. An absent one gives step 1 from 0 to 255.
void SetWeightQuantisation(const caffe::QuantizeParameter& entry, oplib::TensorDesc* weights);
void SetWeightQuantisation(const PrototxtNode& entry, oplib::TensorDesc* weights);

}  // namespace qmt::vrkwrapper
