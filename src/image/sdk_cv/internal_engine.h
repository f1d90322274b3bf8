// The parts of the internal engine.
#pragma once

#include "image/sdk_cv/engine.h"
#include "image/sdk_framework/image_view.h"

namespace sdk_cv {

// Image i as a packed view.
template <class Pixel>
imgbase::ImageRefOf<Pixel> ViewOf(const IMat& m, int i) {
  return {m.Data(i), m.Cols(), m.Rows()};
}

// Each source file fills in its own operations.
void AddTensorOperations(ImageEngine& engine);
void AddColourOperations(ImageEngine& engine);
void AddGeometryOperations(ImageEngine& engine);

}  // namespace sdk_cv
