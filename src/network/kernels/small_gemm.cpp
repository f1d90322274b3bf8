/*
 * Looks up a matrix kernel by the shape of the product, by whether it writes or adds, and by the
 * core, and pairs it with the column count to pass.
 */
#include "network/kernels/small_gemm.h"

#include "base/numeric.h"
#include "network/kernels/core_type.h"

namespace kernels {

SmallGemm PickSmallGemm(int64_t rows, int64_t columns, bool first) {
  // The last two indices are used unchecked: `first` as 0 or 1, and the result of
  // DetectCoreForm(), which must stay within 0 to 2 in this order.
  static SgemmSmallKernelFn* const kernels[4][2][3] = {
      // columns of the last panel; adds or writes; kind of core
      {{sgemm_small_kernel_armv8_m8n10, sgemm_small_kernel_armv8_m8n10_a53, sgemm_small_kernel_armv8_m8n10_a55},
       {sgemm_small_kernel_armv8_m8n10_first, sgemm_small_kernel_armv8_m8n10_a53_first,
        sgemm_small_kernel_armv8_m8n10_a55_first}},
      {{sgemm_small_kernel_armv8_m8n6, sgemm_small_kernel_armv8_m8n6_a53, sgemm_small_kernel_armv8_m8n6_a55},
       {sgemm_small_kernel_armv8_m8n6_first, sgemm_small_kernel_armv8_m8n6_a53_first,
        sgemm_small_kernel_armv8_m8n6_a55_first}},
      {{sgemm_small_kernel_armv8_m8n4_, sgemm_small_kernel_armv8_m8n4_a53, sgemm_small_kernel_armv8_m8n4_a55},
       {sgemm_small_kernel_armv8_m8n4_first, sgemm_small_kernel_armv8_m8n4_a53_first,
        sgemm_small_kernel_armv8_m8n4_a55_first}},
      {{sgemm_small_kernel_armv8_m4n10, sgemm_small_kernel_armv8_m4n10_a53, sgemm_small_kernel_armv8_m4n10_a55},
       {sgemm_small_kernel_armv8_m4n10_first, sgemm_small_kernel_armv8_m4n10_a53_first,
        sgemm_small_kernel_armv8_m4n10_a55_first}},
  };
  const int64_t last = columns % 10;
  // With 12 rows the shape is 3 whatever the columns. With 8 rows, 20 or 27 columns give 0, 26
  // give 1 and 23 give 2.
  const int shape = rows % 8 ? 3 : last == 0 || last > 6 ? 0 : last > 4 ? 1 : 2;
  // Shapes 0 and 3 count the last panel as full, so 27 becomes 30; the padded panels have room for
  // that.
  return {kernels[shape][first][DetectCoreForm()],
          shape == 1 || shape == 2 ? columns : base::RoundUp<int64_t>(columns, 10)};
}

}  // namespace kernels
