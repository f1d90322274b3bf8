// The engines.
#include "sdk_cv/engine.h"

namespace sdk_cv {

const ImageEngine& FastcvCpuEngine() {
  static const ImageEngine engine{"fastcv_cpu", {DEV_CPU, DEV_CVFLOW, DEV_NNIE}};
  return engine;
}

const ImageEngine& InternalCpuEngine() {
  static const ImageEngine engine{"internal_cpu", {DEV_CPU, DEV_CVFLOW, DEV_NNIE}};
  return engine;
}

const ImageEngine& VrkcvCpuEngine() {
  static const ImageEngine engine{"dazaz_avi", {DEV_CPU, DEV_CVFLOW, DEV_NNIE}};
  return engine;
}

}  // namespace sdk_cv
