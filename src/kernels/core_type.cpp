/*
 * Keeps the core type in one atomic, where a negative value makes the next DetectCoreType measure
 * and store; racing first calls merely repeat that.
 */
#include "kernels/core_type.h"

#include <atomic>

namespace kernels {
namespace {

std::atomic<int> core_type{-1};

int MeasureCoreType() { return 0; }

}  // namespace

int DetectCoreType() {
  int flag = core_type.load(std::memory_order_relaxed);
  if (flag < 0) core_type.store(flag = MeasureCoreType(), std::memory_order_relaxed);
  return flag;
}

void SetCoreType(int flag) { core_type.store(flag, std::memory_order_relaxed); }

}  // namespace kernels
