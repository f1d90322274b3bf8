/*
 * Times three forms of one 8 x 10 kernel against each other on zeros to learn how the processor
 * schedules, and keeps the answer in one atomic. DetectCoreForm measures only while that holds
 * kUnknownCore, so a form stored earlier by SetCoreForm skips the timing.
 */
#include "network/kernels/core_type.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <limits>

#include "base/timer.h"
#include "network/kernels/asm/armv8_kernels.h"

namespace kernels {
namespace {

std::atomic<CoreForm> core_form{kUnknownCore};

CoreForm Measure() {
  struct Form {
    SgemmSmallKernelFn* kernel;
    int64_t best = std::numeric_limits<int64_t>::max();  // microseconds
  };
  Form plain{sgemm_small_kernel_armv8_m8n10_first}, a53{sgemm_small_kernel_armv8_m8n10_a53_first},
      a55{sgemm_small_kernel_armv8_m8n10_a55_first};
  constexpr int kDepth = 256;
  const std::array<float, 10 * kDepth> zeros{};
  std::array<float, 80> out;
  // The forms take turns and keep their shortest time, so one interruption cannot decide the
  // result.
  for (int reading = 0; reading < 3; ++reading)
    for (Form* form : {&plain, &a53, &a55}) {
      const int64_t start = TimerNowMicros();
      for (int i = 0; i < 50; ++i) form->kernel(zeros.data(), zeros.data(), out.data(), 8, 10, kDepth);
      form->best = std::min(form->best, TimerNowMicros() - start);
    }
  if (a53.best <= 0) return kOutOfOrder;  // a clock that stands still tells nothing
  // The A53 form has to win by more than 3 percent: against 100 microseconds, 98 means out of
  // order and 96 does not.
  if (a53.best >= 0.97 * static_cast<double>(plain.best)) return kOutOfOrder;
  return a55.best < a53.best ? kCortexA55 : kCortexA53;
}

}  // namespace

CoreForm DetectCoreForm() {
  // Relaxed order suffices because no other data hangs on this value; threads that arrive together
  // may both measure, and the last store stays.
  CoreForm form = core_form.load(std::memory_order_relaxed);
  if (form == kUnknownCore) {
    form = Measure();
    core_form.store(form, std::memory_order_relaxed);
  }
  return form;
}

void SetCoreForm(CoreForm form) { core_form.store(form, std::memory_order_relaxed); }

}  // namespace kernels
