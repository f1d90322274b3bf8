// C += A * B over packed panels, in row-major tiles.
//
//   x0 A: blocks of 8 rows, then perhaps one of 4; in each, its rows for one depth step after another
//   x1 B: blocks of 12 columns, then perhaps one of 8 or 4; in each, its columns for one depth step after another
//   x2 C: for each block of rows the tiles of all blocks of columns, each row by row
//   x3 rows    x4 columns    x5 depth, even
//
// The names tell how the last blocks look: m2, m1 for 8 or 4 rows, n3, n2, n1 for 12, 8 or 4 columns. The code finds it out
// from the counts, so all names stand for one function. Each element is one chain of fused steps with ascending depth.
//
// Inside: x7 B    x9 columns left    x10 A    x11 depth left. Sums from v0 up; v24 rows 0-3 and v25 rows 4-7 of a depth
// step (4 rows: an even and an odd step in turn); v26 to v28 columns of an even step, v29 to v31 of an odd one.
#include "asm_common.inc"

// The schedule: for each tile, after how many of a step's ROWS * VECTORS multiply-adds each load comes.
//   high                    rows 4-7 of this step, in a tile of 8 rows
//   low                     rows 0-3 of the next step
//   first, second, third    the vectors of columns of the next step
// The places change the speed, and never a result, as long as these rules hold:
// - The loads behind one pointer keep their order: high before low, and first, second, third.
// - With 8 rows, the first half of the multiply-adds reads rows 0-3, and the second half rows 4-7. So high has to be
//   complete at the middle, and low may not begin before it. Every load is complete at the end of the step.
// - Only high can have the place 0. A load in halves takes its place and the next two, and no other begins meanwhile.
.macro SCHEDULE
        .noaltmacro                     // which knows no arguments by name
    .if HALVES
        PLACES  tile_rows=8, tile_columns=12, high=1, first=4, second=7, third=10, low=13
        PLACES  tile_rows=8, tile_columns=8, high=1, first=4, second=7, low=10
        PLACES  tile_rows=4, tile_columns=12, first=1, low=4, second=7, third=10
    .else
        PLACES  tile_rows=8, tile_columns=12, high=4, first=8, second=12, low=16, third=20
        PLACES  tile_rows=8, tile_columns=8, high=2, first=6, low=10, second=14
        PLACES  tile_rows=8, tile_columns=4, high=0, first=2, low=4
        PLACES  tile_rows=4, tile_columns=12, first=2, low=5, second=8, third=11
        PLACES  tile_rows=4, tile_columns=8, first=1, low=3, second=6
        PLACES  tile_rows=4, tile_columns=4, first=1, low=2
    .endif
        .altmacro
.endm

// One row of the schedule. It counts if it is that of the tile in work.
.macro PLACES tile_rows, tile_columns, high=0, low, first, second=0, third=0
    .if (ROWS == \tile_rows) && ((4 * VECTORS) == \tile_columns)
        .set    AT_HIGH, \high
        .set    AT_LOW, \low
        .set    AT_FIRST, \first
        .set    AT_SECOND, \second
        .set    AT_THIRD, \third
    .endif
.endm

// The next vector behind `pointer`, after `place` multiply-adds of a step. The Cortex-A55 stops for a load of 16 bytes,
// but takes two halves and an insert beside three multiply-adds; x12 holds the upper half on its way.
.macro LOAD_AT place, reg, pointer
    .if HALVES == 0
      .if N == \place
        NEXT    \reg, \pointer
      .endif
    .elseif N == \place
        ldr     x12, [\pointer, #8]
    .elseif N == (\place + 1)
        ldr     d\reg, [\pointer], #16
    .elseif N == (\place + 2)
        mov     v\reg\().d[1], x12
    .endif
.endm

// The multiply-adds of a depth step, `odd` or not, with the loads that come between them at the places of the schedule:
// the rows 4-7 of this step, then (`more`) columns and rows of the next. An even step of 8 rows by 12 columns is
//      fmla    v0.4s, v26.4s, v24.s[0]
//      fmla    v1.4s, v27.4s, v24.s[0]
//      fmla    v2.4s, v28.4s, v24.s[0]
//      fmla    v3.4s, v26.4s, v24.s[1]
//      ldr     q25, [x10], #16                 and so on to
//      fmla    v23.4s, v28.4s, v25.s[3]
.macro STEP odd, more
        .set    N, 0
    .rept ROWS * VECTORS
        .set    ROW, N / VECTORS
      .if ROWS == 8
        .set    ROW_VECTOR, 24 + ROW / 4
        .set    NEXT_ROWS, 24
        LOAD_AT AT_HIGH, 25, x10
      .else
        .set    ROW_VECTOR, 24 + \odd
        .set    NEXT_ROWS, 25 - \odd
      .endif
        FMA_    %(N), %(26 + 3 * \odd + N % VECTORS), %(ROW_VECTOR), %(ROW % 4)
        .set    N, N + 1
      .if \more
        .set    OTHER, 29 - 3 * \odd
        LOAD_AT AT_FIRST, %(OTHER), x7
        LOAD_AT AT_LOW, %(NEXT_ROWS), x10
        .if VECTORS > 1
        LOAD_AT AT_SECOND, %(OTHER + 1), x7
        .endif
        .if VECTORS > 2
        LOAD_AT AT_THIRD, %(OTHER + 2), x7
        .endif
      .endif
    .endr
.endm

.macro RESULTS op
        .set    N, 0
    .rept ROWS * VECTORS
        \op     %(N), x2, %(16 * N)
        .set    N, N + 1
    .endr
.endm

// ROWS, VECTORS and HALVES tell the macros above which tile is in work.
.macro TILE rows_, vectors, a55
        .set    ROWS, \rows_
        .set    VECTORS, \vectors
        .set    HALVES, 0
    .if (ROWS * VECTORS) >= 12          // a smaller tile has no room for them
        .set    HALVES, \a55
    .endif
        SCHEDULE
        mov     x10, x0
        mov     x11, x5
        NEXT    24, x10
        .set    N, 0
    .rept VECTORS
        NEXT    %(26 + N), x7
        .set    N, N + 1
    .endr
        RESULTS LDQ
        STEP    0, 1
        subs    x11, x11, #2
        b.eq    2f
1:      STEP    1, 1
        subs    x11, x11, #2
        STEP    0, 1
        b.ne    1b
2:      STEP    1, 0
        RESULTS STQ
        add     x2, x2, #16 * ROWS * VECTORS
.endm

// A block of rows: tiles of 12 columns, then perhaps one of 8 or 4.
.macro BLOCK height, a55
        mov     x7, x1
        mov     x9, x4
3:      subs    x9, x9, #12
        b.lt    4f
        TILE    \height, 3, \a55
        b       3b
4:      cmn     x9, #4
        b.lt    5f
        TILE    \height, 2, \a55
        b       6f
5:      cmn     x9, #8
        b.lt    6f
        TILE    \height, 1, \a55
6:
.endm

// Blocks of 8 rows, then perhaps one of 4.
.macro PRODUCT a55
        SAVE_VECTORS
7:      subs    x3, x3, #8
        b.lt    8f
        BLOCK   8, \a55
        add     x0, x0, x5, lsl #5
        b       7b
8:      cmn     x3, #4
        b.lt    9f
        BLOCK   4, \a55
9:      RESTORE_VECTORS
        ret
.endm

FUNC vrk3_sgemm_nchw_kernel_armv8_m2n3
        PRODUCT 0
ENDFUNC vrk3_sgemm_nchw_kernel_armv8_m2n3

FUNC sgemm_nchw_a55, .hidden
        PRODUCT 1
ENDFUNC sgemm_nchw_a55

// The same with 32-bit counts.
FUNC sgemm_small_kernel_armv8_m8n12
        mov     w3, w3
        mov     w4, w4
        mov     w5, w5
        b       vrk3_sgemm_nchw_kernel_armv8_m2n3
ENDFUNC sgemm_small_kernel_armv8_m8n12

ALSO    vrk3_sgemm_nchw_kernel_armv8_m2n2, vrk3_sgemm_nchw_kernel_armv8_m2n3
ALSO    vrk3_sgemm_nchw_kernel_armv8_m2n1, vrk3_sgemm_nchw_kernel_armv8_m2n3
ALSO    vrk3_sgemm_nchw_kernel_armv8_m1n3, vrk3_sgemm_nchw_kernel_armv8_m2n3
ALSO    vrk3_sgemm_nchw_kernel_armv8_m1n2, vrk3_sgemm_nchw_kernel_armv8_m2n3
ALSO    vrk3_sgemm_nchw_kernel_armv8_m1n1, vrk3_sgemm_nchw_kernel_armv8_m2n3
ALSO    sgemm_small_kernel_armv8_m8n8, sgemm_small_kernel_armv8_m8n12
ALSO    sgemm_small_kernel_armv8_m8n4, sgemm_small_kernel_armv8_m8n12
ALSO    sgemm_small_kernel_armv8_m4n12, sgemm_small_kernel_armv8_m8n12
ALSO    sgemm_small_kernel_armv8_m4n8, sgemm_small_kernel_armv8_m8n12
ALSO    sgemm_small_kernel_armv8_m4n4, sgemm_small_kernel_armv8_m8n12
