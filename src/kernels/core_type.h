// Which forms of the kernels suit this processor. The choice changes speed, never a result.
#pragma once

namespace kernels {

// 1 on an in-order core of the Cortex-A53 class, 0 otherwise. The first call measures, unless a type was set.
int DetectCoreType();

// 0 or 1; -1 measures again at the next use.
void SetCoreType(int flag);

}  // namespace kernels
