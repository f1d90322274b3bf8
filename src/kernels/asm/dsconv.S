// Depthwise convolutions of one block of four channels: a pixel is one vector, strides count pixels.
//
// Every output starts as the bias and takes its taps in raster order, each by one fused step. The code walks down the
// plane in strips of a few columns. An input row is loaded once and serves every output row that it meets, so several
// rows of accumulators ("sets") are open at a time and take turns.
//   x0 first pixel that the strip reads    x1 output rows    x2 output columns left    x3, x4 row strides, in bytes
//   x5 taps    x7 output of the strip    x9 input row    x10 output row    x11 output rows to come
//   vectors: taps, bias, accumulators, pixels, zero
#include "kernels/asm/asm_common.inc"

// Border: 0 every pixel exists; 1 taps beyond the edge are left out; 2 they meet zeros.
.macro SHAPE filter, stride, border, relu, cols
        .set    K, \filter
        .set    S, \stride
        .set    BORDER, \border
        .set    RELU, \relu
        .set    COLS, \cols
        .set    WIDTH, (COLS - 1) * S + K       // pixels of an input row
        .if     K == 3
        .set    TAP_ROWS, 3                     // tap rows in registers
        .set    SETS, 4 - S
        .set    RING, WIDTH                     // registers for pixels
        .set    PX, 10 + 4 * SETS
        .set    ZERO, PX + 3 * S + 3
        .else
        .set    TAP_ROWS, S + 1
        .set    SETS, 2
        .set    RING, 3 * S + 1
        .set    PX, 31 - RING
        .set    ZERO, 31
        .endif
        .set    BIAS, K * TAP_ROWS
        .set    ACC, BIAS + 1
        .set    AHEAD, 3                        // pixels that are loaded before they are needed
        .if     WIDTH == 3
        .set    AHEAD, 2
        .endif
.endm

.macro CLEAR rd
        movi    v\rd\().4s, #0
.endm

.macro COPY rd, rn
        mov     v\rd\().16b, v\rn\().16b
.endm

.macro CLAMP rd, zero
        fmax    v\rd\().4s, v\rd\().4s, v\zero\().4s
.endm

// At the border the first and the last pixel of a row have pointers of their own.
.macro LOAD row, pixel
        .if     BORDER && (\pixel == 0)
        LDQ     %(PX), x13
        .elseif BORDER && (\pixel == (WIDTH - 1))
        LDQ     %(PX+\pixel), x15
        .else
        LDQ     %(PX+(WIDTH*(\row)+\pixel)%RING), x9, %(16*(\pixel))
        .endif
.endm

.macro LOAD_FIRST
        .set    P, 0
        .rept   AHEAD
        LOAD    0, %(P)
        .set    P, P + 1
        .endr
.endm

// Adds pixel P of an input row to every output that it meets with the filter rows from first to last. Row 0 is the one
// that meets filter row 0 of set 0.
.macro TAPS row, first, last
        .set    KY, \last
        .rept   \last - \first + 1
        .if     ((\row - KY) % S) == 0
        .set    J, 0
        .rept   COLS
        .set    KX, P - S * J
        .if     (KX >= 0) && (KX < K)
        FMA_V   %(ACC+COLS*(((\row-KY)/S)%SETS)+J), %(K*(KY%TAP_ROWS)+KX), %(PX+(WIDTH*(\row)+P)%RING)
        .endif
        .set    J, J + 1
        .endr
        .endif
        .set    KY, KY - 1
        .endr
.endm

// One input row. With `by`, the way to the next row, that row's first pixels are loaded on the way, and with `tap_row`
// the row of taps that comes next replaces one that has done its work.
.macro ROW row, first, last, by, tap_row
        .set    P, 0
        .rept   WIDTH
        .if     (P + AHEAD) < WIDTH
        LOAD    \row, %(P+AHEAD)
        .else
        .ifnb   \by
        .if     (P + AHEAD) == WIDTH
        add     x9, x9, \by
        .if     BORDER
        add     x13, x13, x14
        add     x15, x15, x16
        .endif
        .endif
        LOAD    (\row+1), %(P+AHEAD-WIDTH)
        .endif
        .endif
        .if     (BORDER == 1) && (P == 0)
        cbz     x14, 1f
        .elseif (BORDER == 1) && (P == (WIDTH - 1))
        cbz     x16, 1f
        .endif
        TAPS    \row, \first, \last
1:
        .ifnb   \tap_row
        .set    KX, P - S * (COLS - 1)
        .if     KX >= 0
        LDQ     %(K*(\tap_row%TAP_ROWS)+KX), x5, %(16*(K*\tap_row+KX))
        .endif
        .endif
        .set    P, P + 1
        .endr
.endm

// Filter row ky on a border row of zeros.
.macro ZERO_ROW set, ky
        .set    J, 0
        .rept   K * COLS
        FMA_V   %(ACC+COLS*(\set)+J%COLS), %(K*(\ky)+J/COLS), %(ZERO)
        .set    J, J + 1
        .endr
.endm

.macro START_SETS
        .set    J, ACC
        .rept   SETS * COLS
        COPY    %(J), %(BIAS)
        .set    J, J + 1
        .endr
.endm

// Stores a row of outputs and starts its accumulators again.
.macro STORE set
        .set    J, ACC + COLS * (\set)
        .rept   COLS * RELU
        CLAMP   %(J), %(ZERO)
        .set    J, J + 1
        .endr
        .set    J, 0
        .rept   COLS
        STQ     %(ACC+COLS*(\set)+J), x10, %(16*J)
        COPY    %(ACC+COLS*(\set)+J), %(BIAS)
        .set    J, J + 1
        .endr
        add     x10, x10, x4
.endm

.macro NEXT_STRIP
        add     x0, x0, #16 * S * COLS
        add     x7, x7, #16 * COLS
        sub     x2, x2, #COLS
.endm

// 3 x 3: the sets take turns down the strip. x8 is 1 when the border begins at the left, x12 counts the columns up to the
// border at the right. x13, x15 point to the first and last pixel of an input row, x14, x16 are their row strides; at
// the border they are x17, a zero pixel, and 0. Of x5 bit 0 means a border row above, bit 3 one below.

// An output row in set t, unless it is the last one: then `end` follows.
.macro STEP3 t, end
        cbz     x11, \end
        sub     x11, x11, #1
        .if     S == 1
        ROW     (\t+2), 0, 2, x3
        .else
        ROW     (2*\t+1), 1, 1, x3
        ROW     (2*\t+2), 0, 2, x3
        .endif
        STORE   \t
.endm

.macro LAST3 t
        .if     (S == 1) && BORDER
        ROW     (\t+2), 1, 2
        STORE   \t
        STORE   ((\t+1)%3)
        .elseif S == 1
        ROW     (\t+2), 2, 2
        STORE   \t
        .else
        tbnz    x5, #3, 2f
        ROW     (2*\t+1), 1, 1, x3
        ROW     (2*\t+2), 2, 2
        b       3f
2:      ROW     (2*\t+1), 1, 1
        ZERO_ROW \t, 2
3:      STORE   \t
        .endif
        b       9f
.endm

.macro STRIP3 cols
        SHAPE   3, S, BORDER, RELU, \cols
        mov     x9, x0
        mov     x10, x7
        sub     x11, x1, #1
        .if     BORDER
        cmp     x8, #0
        csel    x13, x0, x17, eq
        csel    x14, x3, xzr, eq
        add     x15, x0, #16 * (WIDTH - 1)
        cmp     x12, #COLS
        csel    x15, x15, x17, gt
        csel    x16, x3, xzr, gt
        .endif
        START_SETS
        LOAD_FIRST
        .if     S == 1
        .if     BORDER
        sub     x11, x11, #1
        .else
        ROW     0, 0, 0, x3
        .endif
        ROW     1, 0, 1, x3
        .else
        tbnz    x5, #0, 2f
        ROW     0, 0, 0, x3
        b       4f
2:      ZERO_ROW 0, 0
        .endif
4:      STEP3   0, 5f
        STEP3   1, 6f
        .if     SETS == 3
        STEP3   2, 7f
        .endif
        b       4b
5:      LAST3   0
6:      LAST3   1
        .if     SETS == 3
7:      LAST3   2
        .endif
9:      mov     x8, #0
        sub     x12, x12, #COLS
        NEXT_STRIP
.endm

.macro PLANE3 stride, border, relu
        SAVE_VECTORS
        stp     xzr, xzr, [sp, #-16]!
        .cfi_adjust_cfa_offset 16
        mov     x17, sp
        ldp     q0, q1, [x5]
        ldp     q2, q3, [x5, #32]
        ldp     q4, q5, [x5, #64]
        ldp     q6, q7, [x5, #96]
        ldr     q8, [x5, #128]
        ldr     q9, [x6]
        lsl     x3, x3, #4
        lsl     x4, x4, #4
        .if     \border == 1
        sub     x0, x0, #16
        mov     x12, x2
        mov     x8, #1
        .elseif \border == 2
        mov     x5, x8
        mov     x12, #1 << 32
        tst     x5, #4
        csel    x12, x2, x12, ne
        ubfx    x8, x5, #1, #1
        sub     x0, x0, x8, lsl #4
        .endif
        SHAPE   3, \stride, \border, \relu, 4
        CLEAR   %(ZERO)
.Lwide\@:
        cmp     x2, #4
        b.lt    .Lrest\@
        STRIP3  4
        b       .Lwide\@
.Lrest\@:
        cbz     x2, .Ldone\@
        tbz     x2, #1, .Lone\@
        tbz     x2, #0, .Ltwo\@
        STRIP3  3
        b       .Ldone\@
.Ltwo\@:
        STRIP3  2
        b       .Ldone\@
.Lone\@:
        STRIP3  1
.Ldone\@:
        add     sp, sp, #16
        .cfi_adjust_cfa_offset -16
        RESTORE_VECTORS
        ret
.endm

// 5 x 5: tiles of two rows. The last tile of a strip and the last strip go back over finished outputs when rows or
// columns are left over; they compute the same values again.

.macro STRIP5 cols
        SHAPE   5, S, 0, RELU, \cols
        mov     x9, x0
        mov     x10, x7
        mov     x11, x1
        LOAD_FIRST
        .set    J, 0
        .rept   5
        LDQ     %(J), x5, %(16*J)
        .set    J, J + 1
        .endr
        START_SETS
        // x11 outputs rows behind this tile, x12 way from its last input row to the next tile, x13 output rows to go back
8:      subs    x11, x11, #2
        neg     x12, x3, lsl #2
        add     x14, x12, x3, lsl #(S - 1)
        csel    x14, xzr, x14, eq
        cmp     x11, #1
        csel    x12, x12, x14, eq
        csel    x13, x4, xzr, eq
        cinc    x11, x11, eq
        ROW     0, 0, 0, x3, 1
        .if     S == 1
        ROW     1, 0, 1, x3, 2
        ROW     2, 1, 2, x3, 3
        ROW     3, 2, 3, x3, 4
        ROW     4, 3, 4, x3
        ROW     5, 4, 4, x12, 0
        .else
        ROW     1, 1, 1, x3, 2
        ROW     2, 0, 2, x3, 3
        ROW     3, 1, 3, x3, 4
        ROW     4, 2, 4, x3
        ROW     5, 3, 3, x3
        ROW     6, 4, 4, x12, 0
        .endif
        STORE   0
        STORE   1
        sub     x10, x10, x13
        cbnz    x11, 8b
        NEXT_STRIP
.endm

.macro PLANE5 stride, relu
        SAVE_VECTORS
        lsl     x3, x3, #4
        lsl     x4, x4, #4
        SHAPE   5, \stride, 0, \relu, 4
        LDQ     %(BIAS), x6
        CLEAR   %(ZERO)
        .if     S == 1
.Lwide\@:
        cmp     x2, #8
        b.lt    .Lrest\@
        STRIP5  8
        b       .Lwide\@
        .endif
.Lrest\@:
        cbz     x2, .Ldone\@
        subs    x6, x2, #4
        b.ge    .Lfour\@
        add     x0, x0, x6, lsl #(3 + S)
        add     x7, x7, x6, lsl #4
        mov     x2, #4
.Lfour\@:
        STRIP5  4
        b       .Lrest\@
.Ldone\@:
        RESTORE_VECTORS
        ret
.endm

// Functions ----------------------------------------------------------------------------------------------------------

.macro ALIAS name, of
        .globl  \name
        .type   \name, %function
        .set    \name, \of
.endm

// The unpadded plane with a border of one pixel around it. One code serves every tile size and core; the two forms of a
// call differ in their arguments.
.macro WHOLE_PLANE relu, h2w2, h2w2_a53, h1w4, h1w4_a53
FUNC    \h2w2
        ldp     x6, x7, [sp]
        b       1f
ENDFUNC \h2w2
FUNC    \h1w4
1:      mov     x2, x4
        PLANE3  1, 1, \relu
ENDFUNC \h1w4
        ALIAS   \h2w2_a53, \h2w2
        ALIAS   \h1w4_a53, \h1w4
.endm
        WHOLE_PLANE 0, vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase, \
                       vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_a53, \
                       vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase, \
                       vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_a53
        WHOLE_PLANE 1, vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu, \
                       vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu_a53, \
                       vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu, \
                       vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu_a53

// A plane that holds its border.
.macro PADDED_PLANE relu, h2w2, h1w4, h1w1
FUNC    \h1w4
        mov     x2, x4
        PLANE3  1, 0, \relu
ENDFUNC \h1w4
        ALIAS   \h2w2, \h1w4
        ALIAS   \h1w1, \h1w4
.endm
        PADDED_PLANE 0, vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase, \
                        vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase, vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1
        PADDED_PLANE 1, vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase_with_relu, \
                        vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase_with_relu, \
                        vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1_with_relu

// Stride 2: the plane holds its border, or x8 tells which edges it lacks.
.macro STRIDE2 relu, padded, edges
FUNC    \padded
        mov     x8, #0
        b       1f
ENDFUNC \padded
FUNC    \edges
        ldr     x8, [sp]
1:      PLANE3  2, 2, \relu
ENDFUNC \edges
.endm
        STRIDE2 0, vrk3_dsconv_kernel_armv8_f3s2_o4, dsconv_f3s2_edges
        STRIDE2 1, dsconv_f3s2_with_relu, dsconv_f3s2_edges_with_relu

.macro FUNC5 name, stride, relu
FUNC    \name
        PLANE5  \stride, \relu
ENDFUNC \name
.endm
        FUNC5   vrk3_dsconv_kernel_armv8_f5s1_o4_h2w4, 1, 0
        FUNC5   dsconv_f5s1_with_relu, 1, 1
        FUNC5   vrk3_dsconv_kernel_armv8_f5s2_o4_h2w4, 2, 0
        FUNC5   dsconv_f5s2_with_relu, 2, 1
