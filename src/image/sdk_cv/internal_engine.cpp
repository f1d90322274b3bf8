/*
 * Builds the CPU engine once, on first use, from three filling functions, and never destroys it,
 * so references stay valid until exit.
 */
#include "image/sdk_cv/internal_engine.h"

namespace sdk_cv {

const ImageEngine& InternalCpuEngine() {
  static const auto& engine = *new ImageEngine([] {
    ImageEngine engine{"internal_cpu", {DEV_CPU, DEV_CVFLOW, DEV_NNIE}};
    AddTensorOperations(engine);
    AddColourOperations(engine);
    AddGeometryOperations(engine);
    return engine;
  }());
  return engine;
}

}  // namespace sdk_cv
