// Which forms of the kernels suit this processor. The choice changes speed, never a result.
#pragma once

namespace kernels {

enum CoreForm {
  kUnknownCore = -1,
  kOutOfOrder,
  kCortexA53,  // issues in order
  kCortexA55,  // the same, but loads 8 bytes beside a multiply-add
};

// The first call measures, unless a form was set.
CoreForm DetectCoreForm();

// For kernels that have one form for all in-order cores: 1 on those, else 0.
inline int DetectCoreType() { return DetectCoreForm() != kOutOfOrder; }

// With kUnknownCore the next use measures again.
void SetCoreForm(CoreForm form);

}  // namespace kernels
