// Every hand-written ARMv8 kernel, by family. They are leaves: no checks, no memory of their own, no state. All data
// are floats; the caller keeps the conditions on the counts. Where one form is named _first, it writes its output, and
// the others add to it.
#pragma once

#include <cstdint>

#include "base/visibility.h"

extern "C" {

// Matrix products over packed panels ----------------------------------------------------------------------------------

// Y = W * X, or Y += W * X, on tensors in blocks of four channels: a holds panels of 12, 8 or 4 output channels, b k
// channels by n columns, c m channels by n columns. The number after n is n modulo 7, 10 or 15 (or the whole block).
using SgemmDirectKernelFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t k);
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n7_first, sgemm_direct_kernel_armv8_m12n7;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n6_first, sgemm_direct_kernel_armv8_m12n6;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n5_first, sgemm_direct_kernel_armv8_m12n5;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n4_first, sgemm_direct_kernel_armv8_m12n4;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n3_first, sgemm_direct_kernel_armv8_m12n3;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n2_first, sgemm_direct_kernel_armv8_m12n2;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m12n1_first, sgemm_direct_kernel_armv8_m12n1;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n10_first, sgemm_direct_kernel_armv8_m8n10;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n9_first, sgemm_direct_kernel_armv8_m8n9;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n8_first, sgemm_direct_kernel_armv8_m8n8;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n7_first, sgemm_direct_kernel_armv8_m8n7;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n6_first, sgemm_direct_kernel_armv8_m8n6;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n5_first, sgemm_direct_kernel_armv8_m8n5;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n4_first, sgemm_direct_kernel_armv8_m8n4;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n3_first, sgemm_direct_kernel_armv8_m8n3;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n2_first, sgemm_direct_kernel_armv8_m8n2;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m8n1_first, sgemm_direct_kernel_armv8_m8n1;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n15_first, sgemm_direct_kernel_armv8_m4n15;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n14_first, sgemm_direct_kernel_armv8_m4n14;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n13_first, sgemm_direct_kernel_armv8_m4n13;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n12_first, sgemm_direct_kernel_armv8_m4n12;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n11_first, sgemm_direct_kernel_armv8_m4n11;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n10_first, sgemm_direct_kernel_armv8_m4n10;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n9_first, sgemm_direct_kernel_armv8_m4n9;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n8_first, sgemm_direct_kernel_armv8_m4n8;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n7_first, sgemm_direct_kernel_armv8_m4n7;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n6_first, sgemm_direct_kernel_armv8_m4n6;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n5_first, sgemm_direct_kernel_armv8_m4n5;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n4_first, sgemm_direct_kernel_armv8_m4n4;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n3_first, sgemm_direct_kernel_armv8_m4n3;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n2_first, sgemm_direct_kernel_armv8_m4n2;
CVFACE_EXPORT SgemmDirectKernelFn sgemm_direct_kernel_armv8_m4n1_first, sgemm_direct_kernel_armv8_m4n1;

// Y = max(W * X + bias, lowest) for any n, inside this library. Planes of X and Y have b_plane and c_plane columns.
// _bias3 leaves out every fourth input channel; _a53 and _a55 are for in-order cores.
using SgemmDirectBiasFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t k,
                               const float* bias, int64_t b_plane, int64_t c_plane, float lowest);
SgemmDirectBiasFn sgemm_direct_m12_bias, sgemm_direct_m8_bias, sgemm_direct_m4_bias, sgemm_direct_m8_bias3;
SgemmDirectBiasFn sgemm_direct_m8_bias_a53, sgemm_direct_m8_bias_a55;

// Y = rectified(W * X + bias + addend). The addend lies as Y does. With slopes, one for each row, values that are not
// above 0 are multiplied by them; with null they are raised to the lowest.
using SgemmDirectSumFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t k,
                              const float* bias, int64_t b_plane, int64_t c_plane, const float* addend,
                              const float* slopes, float lowest);
SgemmDirectSumFn sgemm_direct_m12_sum, sgemm_direct_m8_sum, sgemm_direct_m4_sum;
SgemmDirectSumFn sgemm_direct_m8_sum_a53, sgemm_direct_m8_sum_a55;

// As the _bias forms, for three channels under a filter at stride 2, leaving out taps at will. Column i of X starts
// 32 * i bytes after b. The list has a head, whose `inputs` is 4 * the number of taps, then the taps, then one more.
struct SgemmTap {
  int64_t inputs, weights;  // how far they lie behind b and a, in bytes
};
using SgemmColourFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t k, const float* bias,
                           const SgemmTap* taps, int64_t c_plane, float lowest);
SgemmColourFn sgemm_direct_m8_colour, sgemm_direct_m8_colour_a53, sgemm_direct_m8_colour_a55;

// C = A * B, or C += A * B, in tiles of 8 rows by 10 columns with a tail of 4 rows, 6 or 4 columns. The _a53 and
// _a55 forms give the same bits on schedules for in-order cores; the _tg forms compute tails only.
using SgemmSmallKernelFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t k);
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n10, sgemm_small_kernel_armv8_m8n10_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n10_a53, sgemm_small_kernel_armv8_m8n10_a53_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n6, sgemm_small_kernel_armv8_m8n6_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n6_a53, sgemm_small_kernel_armv8_m8n6_a53_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n4_, sgemm_small_kernel_armv8_m8n4_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n4_a53, sgemm_small_kernel_armv8_m8n4_a53_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m4n10, sgemm_small_kernel_armv8_m4n10_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m4n10_a53, sgemm_small_kernel_armv8_m4n10_a53_first;
CVFACE_EXPORT SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n6_tg, sgemm_small_kernel_armv8_m8n4_tg;
SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n10_a55, sgemm_small_kernel_armv8_m8n10_a55_first;
SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n6_a55, sgemm_small_kernel_armv8_m8n6_a55_first;
SgemmSmallKernelFn sgemm_small_kernel_armv8_m8n4_a55, sgemm_small_kernel_armv8_m8n4_a55_first;
SgemmSmallKernelFn sgemm_small_kernel_armv8_m4n10_a55, sgemm_small_kernel_armv8_m4n10_a55_first;

// C = A * B in tiles of 8 or 4 rows by 12 columns, for any depth from 2 on: `even` steps and a rest of 0 or 1.
using SgemmCto4cKernelFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t even,
                                int64_t rest);
CVFACE_EXPORT SgemmCto4cKernelFn sgemm_small_kernel_armv8_m8n12_cto4c, sgemm_small_kernel_armv8_m4n12_cto4c;

// C += A * B in row-major tiles of 8 rows by 12 columns. The numbers count the vectors of the last rows and columns.
using SgemmNchwKernelFn = void(const float* a, const float* b, float* c, int64_t m, int64_t n, int64_t k);
CVFACE_EXPORT SgemmNchwKernelFn vrk3_sgemm_nchw_kernel_armv8_m2n3, vrk3_sgemm_nchw_kernel_armv8_m2n2,
    vrk3_sgemm_nchw_kernel_armv8_m2n1;
CVFACE_EXPORT SgemmNchwKernelFn vrk3_sgemm_nchw_kernel_armv8_m1n3, vrk3_sgemm_nchw_kernel_armv8_m1n2,
    vrk3_sgemm_nchw_kernel_armv8_m1n1;
SgemmNchwKernelFn sgemm_nchw_a55;  // the same bits on a schedule for the Cortex-A55

// The same kernels under their second names, with 32-bit counts.
using SgemmTileKernelFn = void(const float* a, const float* b, float* c, int32_t m, int32_t n, int32_t k);
CVFACE_EXPORT SgemmTileKernelFn sgemm_small_kernel_armv8_m8n12, sgemm_small_kernel_armv8_m8n8,
    sgemm_small_kernel_armv8_m8n4;
CVFACE_EXPORT SgemmTileKernelFn sgemm_small_kernel_armv8_m4n12, sgemm_small_kernel_armv8_m4n8,
    sgemm_small_kernel_armv8_m4n4;

// y += W * x, with m outputs and k inputs, both multiples of 4; W packed by PackFullyConnected.
using FcKernelFn = void(uint64_t m, uint64_t k, const float* x, const float* w, float* y);
CVFACE_EXPORT FcKernelFn fc_kernel_armv8;
FcKernelFn fc_kernel_in_order;

// Depthwise and direct convolutions -----------------------------------------------------------------------------------

// Depthwise convolutions of one block of four channels. Strides count pixels of four floats; taps lie row by row. The
// plane holds its border, or the flags tell which edges lack one row or column; taps on those are left out. A 3 x 3
// filter at stride 1 that lacks a row needs 2 rows of output, the 5 x 5 filters need 2 rows, 4 columns and all edges.
enum DsconvFlags : int64_t {
  kDsconvTop = 1,
  kDsconvLeft = 2,
  kDsconvRight = 4,
  kDsconvBottom = 8,
  kDsconvInOrder = 16,  // the schedule for in-order cores, with the same results
};
using DsconvFn = void(const float* in, int64_t rows, int64_t cols, int64_t in_stride, int64_t out_stride,
                      const float* taps, const float* bias, float* out, int64_t flags);
DsconvFn dsconv_f3s1, dsconv_f3s1_with_relu, dsconv_f3s2, dsconv_f3s2_with_relu;
DsconvFn dsconv_f5s1, dsconv_f5s1_with_relu, dsconv_f5s2, dsconv_f5s2_with_relu;

// The same for 3 x 3, stride 1 and a plane that lacks its whole border. Of the counts only rows and cols are read.
using DsconvPairsKernelFn = void(const float* in, int64_t rows, int64_t lead_cols, int64_t in_stride, int64_t cols,
                                 const float* taps, int64_t pair_lead_cols, int64_t pair_rows, const float* bias,
                                 float* out);
using DsconvRowsKernelFn = void(const float* in, int64_t rows, int64_t lead_cols, int64_t in_stride, int64_t cols,
                                const float* taps, const float* bias, float* out, int32_t last_col);
CVFACE_EXPORT DsconvPairsKernelFn vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_a53,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu_a53;
CVFACE_EXPORT DsconvRowsKernelFn vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_a53,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu_a53;

// And for planes that hold their border. The 3 x 3 kernels at stride 1 compute cols columns, the others tile_cols.
using DsconvPaddedKernelFn = void(const float* in, int64_t rows, int64_t tile_cols, int64_t in_stride, int64_t cols,
                                  const float* taps, const float* bias, float* out);
CVFACE_EXPORT DsconvPaddedKernelFn vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase_with_relu, vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase_with_relu, vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1,
    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1_with_relu, vrk3_dsconv_kernel_armv8_f3s2_o4,
    vrk3_dsconv_kernel_armv8_f5s1_o4_h2w4, vrk3_dsconv_kernel_armv8_f5s2_o4_h2w4;

// The same for 3 x 3 and rows without gaps: an input row has cols + 2 pixels, at stride 2 it has 2 * cols + 1.
using DsconvDenseKernelFn = void(const float* in, int64_t rows, int64_t cols, const float* taps, const float* bias,
                                 float* out);
CVFACE_EXPORT DsconvDenseKernelFn dsconv_kernel_armv8_f3s1_o4, dsconv_kernel_armv8_f3s2_o4;

// Direct convolutions of a tile whose input holds its border: they add to `out`, and never read `bias`. Strides and
// steps are in bytes. The input has planes of 4 channels, with _cto4c of 1 channel; out8 writes groups of 4 columns
// (dst2x2: of 2), first their channels 0 to 3, then 4 to 7. plane_step leads from the last input row of a pass to the
// next plane, for blocked input and 4 columns less 64 bytes times the stride.
using DirectConvFn = void(const float* in, int64_t rows, int64_t cols, int64_t in_stride, int64_t out_stride,
                          int64_t plane_step, int64_t channels, const float* weights, const float* bias, float* out);
CVFACE_EXPORT DirectConvFn direct_conv_kernel_armv8_flt3x3_dst2x4_out8, direct_conv_kernel_armv8_flt3x3_dst2x4_out8_a53,
    direct_conv_kernel_armv8_flt3x3_dst2x4_out4, direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out8,
    direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out4, direct_conv_kernel_armv8_flt3x3_stride2_dst2x2_out8_a53,
    direct_conv_kernel_armv8_flt5x5_dst2x4_out8, direct_conv_kernel_armv8_flt5x5_dst2x4_out4,
    direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out8, direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out4,
    direct_conv_kernel_armv8_flt3x3_dst2x4_out8_cto4c, direct_conv_kernel_armv8_flt3x3_dst2x4_out4_cto4c,
    direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out8_cto4c,
    direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out4_cto4c, direct_conv_kernel_armv8_flt5x5_dst2x4_out8_cto4c,
    direct_conv_kernel_armv8_flt5x5_dst2x4_out4_cto4c, direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out8_cto4c,
    direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out4_cto4c;
// Any filter and stride. The rows of `out` follow each other; plane_step leads from behind the last filter row.
using DirectConvAnyFn = void(const float* in, int64_t stride_h, int64_t stride_w, int64_t kernel_h, int64_t kernel_w,
                             int64_t rows, int64_t cols, int64_t in_stride, int64_t plane_step, int64_t channels,
                             const float* weights, float* out);
CVFACE_EXPORT DirectConvAnyFn direct_conv_kernel_armv8_general_dst1x4_out8_any,
    direct_conv_kernel_armv8_general_dst1x4_out4_any;

// The same for planar input without gaps between rows and planes. The weights have 16, 12, 8 or 4 floats a tap, the
// sums as many a pixel. Rows and columns are multiples of a pass's, which conv_planar.S lists; it also tells whose sums
// lie in groups of 2 x 2 pixels. Unless the filter is 3 x 3 at stride 1, one float behind the last plane may be read.
using PlanarConvFn = void(const float* in, int64_t rows, int64_t cols, int64_t channels, const float* weights,
                          float* sums);
CVFACE_EXPORT PlanarConvFn conv_kernel_armv8_flt3x3_out16, conv_kernel_armv8_flt3x3_out12,
    conv_kernel_armv8_flt3x3_out8, conv_kernel_armv8_flt3x3_out4;
CVFACE_EXPORT PlanarConvFn conv_kernel_armv8_stride2_flt3x3_out16, conv_kernel_armv8_stride2_flt3x3_out12,
    conv_kernel_armv8_stride2_flt3x3_out8, conv_kernel_armv8_stride2_flt3x3_out4;
CVFACE_EXPORT PlanarConvFn conv_kernel_armv8_flt5x5_out16, conv_kernel_armv8_flt5x5_out12,
    conv_kernel_armv8_flt5x5_out8, conv_kernel_armv8_flt5x5_out4;
CVFACE_EXPORT PlanarConvFn conv_kernel_armv8_stride2_flt5x5_out16, conv_kernel_armv8_stride2_flt5x5_out8,
    conv_kernel_armv8_stride2_flt5x5_out4;

}  // extern "C"
