// The parts of the internal engine.
#pragma once

#include "sdk_cv/engine.h"

namespace sdk_cv {

// Each source file fills in its own operations.
void AddTensorOperations(ImageEngine& engine);
void AddColourOperations(ImageEngine& engine);
void AddGeometryOperations(ImageEngine& engine);

}  // namespace sdk_cv
