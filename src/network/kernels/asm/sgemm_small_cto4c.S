// C = A * B over packed panels, for any depth from 2 on.
//
//   x0 A: blocks of 8 (m4: 4) rows; in each, its rows for one depth step after another
//   x1 B: blocks of 12 columns; in each, its columns for one depth step after another
//   x2 C: per block of rows and block of columns 12 vectors of rows 0-3, then 12 of rows 4-7
//   x3 rows    x4 columns    x5 depth rounded down to even    x6 the rest of the depth, 0 or 1
//
// Each element is one chain with ascending depth: a plain product, then fused steps.
//
// Inside: x7 B    x9 columns left    x10 A    x11 depth left. Sums from v0 up; v24 rows 0-3 and v25 rows 4-7 of a depth
// step (4 rows: an even and an odd step in turn); v26 to v28 columns of an even step, v29 to v31 of an odd one.
#include "asm_common.inc"

// A depth step of 4 * quads rows, `odd` or not; with `more` the operands of the next one are loaded.
.macro STEP quads, op, odd, more
        .set    N, 0
    .rept 12 * \quads
      .if \quads == 2
        .set    ROW_VECTOR, 24 + N / 12
        .if N == 0
        NEXT    25, x10
        .elseif \more && (N == 12)
        NEXT    24, x10
        .endif
      .else
        .set    ROW_VECTOR, 24 + \odd
        .if \more && (N == 1)
        NEXT    %(25 - \odd), x10
        .endif
      .endif
        \op     %(N), %(ROW_VECTOR), %(26 + 3 * \odd + N % 12 / 4), %(N % 4)
        .set    N, N + 1
      .if \more && (N < 13) && (N % 4 == 0)
        NEXT    %(28 - 3 * \odd + N / 4), x7
      .endif
    .endr
.endm

.macro PRODUCT name, quads
FUNC \name
        SAVE_VECTORS
        add     x8, x5, x6
        lsl     x8, x8, #3 + \quads     // bytes of a block of A
5:      mov     x7, x1
        mov     x9, x4
6:      mov     x10, x0
        mov     x11, x5
        NEXT    24, x10
        NEXT    26, x7
        NEXT    27, x7
        NEXT    28, x7
        STEP    \quads, FMUL_, 0, 1
        subs    x11, x11, #2
        b.eq    2f
1:      STEP    \quads, FMA_, 1, 1
        subs    x11, x11, #2
        STEP    \quads, FMA_, 0, 1
        b.ne    1b
2:      cbz     x6, 3f
        STEP    \quads, FMA_, 1, 1
        STEP    \quads, FMA_, 0, 0
        b       4f
3:      STEP    \quads, FMA_, 1, 0
4:
        .set    N, 0
    .rept 12 * \quads
        STQ     %(N), x2, %(16 * N)
        .set    N, N + 1
    .endr
        add     x2, x2, #192 * \quads
        subs    x9, x9, #12
        b.ne    6b
        add     x0, x0, x8
        subs    x3, x3, #4 * \quads
        b.ne    5b
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm
PRODUCT sgemm_small_kernel_armv8_m8n12_cto4c, 2
PRODUCT sgemm_small_kernel_armv8_m4n12_cto4c, 1
