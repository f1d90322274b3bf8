// What the programs share that tools/cost counts.
#pragma once

#include <initializer_list>

#include "network/kernels/core_type.h"

namespace tools {

// Runs the body once with each form of the kernels, as CORES in tools/cost lists them. What counts is what runs between
// two instructions that do nothing on any processor.
template <class Body>
void Measure(Body body) {
  for (kernels::CoreForm form : {kernels::kCortexA53, kernels::kCortexA55, kernels::kOutOfOrder}) {
    kernels::SetCoreForm(form);
    asm volatile("hint #112" ::: "memory");
    body();
    asm volatile("hint #113" ::: "memory");
  }
}

}  // namespace tools
