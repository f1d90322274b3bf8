// What the programs share that tools/cost counts.
#pragma once

#include <cstdlib>

#include "network/kernels/core_type.h"

namespace tools {

// The variable CORE_FORM chooses the kernels' form: 0 out of order, 1 Cortex-A53, 2 Cortex-A55. Without it they measure
// the processor, which tells nothing under an emulator.
inline void ReadCoreForm() {
  const char* form = std::getenv("CORE_FORM");
  kernels::SetCoreForm(form ? static_cast<kernels::CoreForm>(std::atoi(form)) : kernels::kUnknownCore);
}

// What counts is what runs between two instructions that do nothing on any processor.
template <class Body>
void Measure(Body body) {
  asm volatile("hint #112" ::: "memory");
  body();
  asm volatile("hint #113" ::: "memory");
}

}  // namespace tools
