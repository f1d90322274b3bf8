// Depthwise convolutions of one block of four channels: a pixel is one vector, strides count pixels.
//
// Every output starts as the bias and takes its taps in raster order, each by one fused step; taps on a border that the
// plane does not hold are left out. The code walks down the plane in strips of a few columns. An input row is loaded
// once and serves every output row that it meets, so several rows of accumulators ("sets") are open at a time and take
// turns.
//   x0 first pixel that the strip reads    x1 output rows    x2 output columns left    x3, x4 row strides, in bytes
//   x5 taps    x6 bias    x7 output of the strip    x9 input row    x10 output row    x11 output rows to come
//   x17 flags    vectors: taps, bias, accumulators, pixels, zero
#include "network/kernels/asm/asm_common.inc"

// The bits of DsconvFlags: border rows and columns that the plane does not hold, and the kind of core.
        .set    TOP, 0
        .set    LEFT, 1
        .set    RIGHT, 2
        .set    BOTTOM, 3
        .set    IN_ORDER, 4
        .set    ALL_EDGES, 1 << TOP | 1 << LEFT | 1 << RIGHT | 1 << BOTTOM

// How a strip loads pixels
        .set    WHOLE, 0
        .set    SIDES, 1        // the first and the last pixel of a row may be border
        .set    HALVES, 2       // through general registers: one cycle of an in-order core, where a vector load takes two

.macro SHAPE filter, stride, relu, cols, loads
        .set    K, \filter
        .set    S, \stride
        .set    RELU, \relu
        .set    COLS, \cols
        .set    LOADS, \loads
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
        .set    AHEAD, 3                        // a pixel's load begins so many pixels before its work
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

// A load is cheap where it runs beside the arithmetic.
.macro START rd
        .if     LOADS == HALVES
        COPY    \rd, %(BIAS)
        .else
        LDQ     \rd, x6
        .endif
.endm

.macro START_SETS
        .set    J, ACC
        .rept   SETS * COLS
        START   %(J)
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
        START   %(ACC+COLS*(\set)+J)
        .set    J, J + 1
        .endr
        add     x10, x10, x4
.endm

// Pixel Q of the row that begins with pixel BASE of the strip. From WIDTH on it belongs to the next row. At the border
// x13 and x15 point to the bias, which is readable.
.macro LOAD rd, pixel
        .if     (LOADS == SIDES) && (\pixel == 0)
        LDQ     \rd, x13
        .elseif (LOADS == SIDES) && (\pixel == (WIDTH - 1))
        LDQ     \rd, x15
        .else
        LDQ     \rd, x9, %(16*\pixel)
        .endif
.endm

.macro LOAD_LOW pixel
        ldr     x14, [x9, #16 * \pixel]
.endm

.macro LOAD_HIGH number, pixel
        ldr     x\number, [x9, #16 * \pixel + 8]
.endm

.macro SET_LOW rd
        fmov    d\rd, x14
.endm

.macro SET_HIGH rd, number
        ins     v\rd\().d[1], x\number
.endm

.macro NEXT_HALF
        .if     PART == 0
        LOAD_LOW %(Q%WIDTH)
        .elseif PART == 1
        LOAD_HIGH %(15+(BASE+Q)%2), %(Q%WIDTH)
        .endif
        .set    PART, PART + 1
.endm

// The pixels that are on their way when row `row` begins.
.macro LOAD_FIRST row
        .set    BASE, WIDTH * (\row)
        .set    Q, 0
        .rept   AHEAD
        .if     (LOADS == HALVES) && (Q == 2)
        LOAD_LOW 2
        .else
        LOAD    %(PX+(BASE+Q)%RING), %(Q)
        .endif
        .if     (LOADS == HALVES) && (Q > 0)
        LOAD_HIGH %(15+(BASE+Q)%2), %(Q)
        .endif
        .set    Q, Q + 1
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
        FMA_V   %(ACC+COLS*(((\row-KY)/S)%SETS)+J), %(K*(KY%TAP_ROWS)+KX), %(PX+(BASE+P)%RING)
        NEXT_HALF
        .endif
        .set    J, J + 1
        .endr
        .endif
        .set    KY, KY - 1
        .endr
.endm

// Stores a finished row of outputs to `place` in steps beside other work, and starts its accumulators again.
.macro STORE_STEP set, place
        .if     RELU && (P < COLS)
        CLAMP   %(ACC+COLS*\set+P), %(ZERO)
        .endif
        .if     (P > 0) && (P <= COLS)
        STQ     %(ACC+COLS*\set+P-1), \place, %(16*(P-1))
        START   %(ACC+COLS*\set+P-1)
        .endif
.endm

// One input row. With `by`, the way to the next row, that row's first pixels are loaded on the way; with `tap_row` the
// row of taps that comes next replaces one that has done its work; a finished `set` goes to its `place`.
.macro ROW row, first, last, by, tap_row, set, place
        .set    BASE, WIDTH * (\row)
        .set    END, WIDTH
        .ifnb   \by
        .set    END, WIDTH + AHEAD
        .endif
        .set    P, 0
        .rept   WIDTH
        .set    Q, P + AHEAD
        .if     (Q == WIDTH) && (Q < END)
        add     x9, x9, \by
        .if     LOADS == SIDES
        add     x13, x13, x14
        add     x15, x15, x16
        .endif
        .endif
        .set    PART, 2
        .if     LOADS == HALVES
        .if     (Q - 1) < END
        SET_LOW %(PX+(BASE+Q-1)%RING)
        .endif
        .if     (Q - 2) < END
        SET_HIGH %(PX+(BASE+Q-2)%RING), %(15+(BASE+Q-2)%2)
        .endif
        .if     Q < END
        .set    PART, 0
        .endif
        .elseif Q < END
        LOAD    %(PX+(BASE+Q)%RING), %(Q%WIDTH)
        .endif
        .if     (LOADS == SIDES) && (P == 0)
        cbz     x14, 1f
        .elseif (LOADS == SIDES) && (P == (WIDTH - 1))
        cbz     x16, 1f
        .endif
        TAPS    \row, \first, \last
        NEXT_HALF
        NEXT_HALF
1:
        .ifnb   \tap_row
        .set    KX, P - S * (COLS - 1)
        .if     KX >= 0
        LDQ     %(K*(\tap_row%TAP_ROWS)+KX), x5, %(16*(K*\tap_row+KX))
        .endif
        .endif
        .ifnb   \set
        STORE_STEP \set, \place
        .endif
        .set    P, P + 1
        .endr
.endm

.macro BEGIN
        SAVE_VECTORS
        lsl     x3, x3, #4
        lsl     x4, x4, #4
        LDQ     %(BIAS), x6
        CLEAR   %(ZERO)
.endm

.macro NEXT_STRIP
        add     x0, x0, #16 * S * COLS
        add     x7, x7, #16 * COLS
        sub     x2, x2, #COLS
.endm

// 3 x 3: the sets take turns down the strip. ---------------------------------------------------------------------------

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
        tbnz    x17, #BOTTOM, 2f
        .if     S == 1
        ROW     (\t+2), 2, 2
        b       3f
2:      ROW     (\t+2), 1, 2
        STORE   \t
        STORE   ((\t+1)%3)
        b       9f
        .else
        ROW     (2*\t+1), 1, 1, x3
        ROW     (2*\t+2), 2, 2
        b       3f
2:      ROW     (2*\t+1), 1, 1
        .endif
3:      STORE   \t
        b       9f
.endm

.macro STRIP3 cols, loads
        SHAPE   3, S, RELU, \cols, \loads
        mov     x9, x0
        mov     x10, x7
        .if     LOADS == SIDES
        tst     x17, #1 << LEFT
        csel    x13, x0, x6, eq
        csel    x14, x3, xzr, eq
        and     x17, x17, #~(1 << LEFT)
        ubfx    x8, x17, #RIGHT, #1
        cmp     x2, #COLS
        csel    x8, xzr, x8, gt
        cmp     x8, #0
        add     x15, x0, #16 * (WIDTH - 1)
        csel    x15, x15, x6, eq
        csel    x16, x3, xzr, eq
        .endif
        sub     x11, x1, #1
        START_SETS
        tbnz    x17, #TOP, 2f
        LOAD_FIRST 0
        ROW     0, 0, 0, x3
        b       3f
2:      LOAD_FIRST 1
3:
        .if     S == 1
        ubfx    x8, x17, #BOTTOM, #1
        sub     x11, x11, x8
        ROW     1, 0, 1, x3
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
9:      NEXT_STRIP
.endm

.macro PLANE3 stride, relu
        SHAPE   3, \stride, \relu, 4, WHOLE
        BEGIN
        ldp     q0, q1, [x5]
        ldp     q2, q3, [x5, #32]
        ldp     q4, q5, [x5, #64]
        ldp     q6, q7, [x5, #96]
        ldr     q8, [x5, #128]
        ubfx    x8, x17, #LEFT, #1
        sub     x0, x0, x8, lsl #4
.Lstrip\@:
        subs    x8, x2, #4
        b.lt    .Lrest\@
        tbnz    x17, #LEFT, .Lside\@
        cbnz    x8, .Linner\@
        tbnz    x17, #RIGHT, .Lside\@
.Linner\@:
        .if     S == 1
        tbz     x17, #IN_ORDER, .Lwhole\@
        STRIP3  4, HALVES
        b       .Lstrip\@
        .endif
.Lwhole\@:
        STRIP3  4, WHOLE
        b       .Lstrip\@
.Lside\@:
        STRIP3  4, SIDES
        b       .Lstrip\@
.Lrest\@:
        cbz     x2, .Ldone\@
        tbz     x2, #1, .Lone\@
        tbz     x2, #0, .Ltwo\@
        STRIP3  3, SIDES
        b       .Ldone\@
.Ltwo\@:
        STRIP3  2, SIDES
        b       .Ldone\@
.Lone\@:
        STRIP3  1, SIDES
.Ldone\@:
        RESTORE_VECTORS
        ret
.endm

// 5 x 5: tiles of two rows, one in each set. ---------------------------------------------------------------------------
// Set 1 is stored while the next tile begins; x8 tells where. The last tile of a strip and the last strip go back over
// finished outputs when one row or a few columns are left over; they compute the same values again.

.macro STRIP5 cols, loads
        SHAPE   5, S, RELU, \cols, \loads
        mov     x9, x0
        mov     x10, x7
        mov     x11, x1
        mov     x8, x7                  // what the first tile stores there is soon replaced
        LOAD_FIRST 0
        .set    J, 0
        .rept   5
        LDQ     %(J), x5, %(16*J)
        .set    J, J + 1
        .endr
        START_SETS
        // x11 output rows behind this tile, x12 way from its last input row to the next tile, x13 output rows to go back
8:      subs    x11, x11, #2
        neg     x12, x3, lsl #2
        add     x13, x12, x3, lsl #(S - 1)
        csel    x13, xzr, x13, eq
        cmp     x11, #1
        csel    x12, x12, x13, eq
        csel    x13, x4, xzr, eq
        cinc    x11, x11, eq
        ROW     0, 0, 0, x3, 1, 1, x8
        .if     S == 1
        ROW     1, 0, 1, x3, 2
        ROW     2, 1, 2, x3, 3
        ROW     3, 2, 3, x3, 4
        ROW     4, 3, 4, x3
        ROW     5, 4, 4, x12, 0, 0, x10
        .else
        ROW     1, 1, 1, x3, 2
        ROW     2, 0, 2, x3, 3
        ROW     3, 1, 3, x3, 4
        ROW     4, 2, 4, x3
        ROW     5, 3, 3, x3, , 0, x10
        ROW     6, 4, 4, x12, 0
        .endif
        add     x8, x10, x4
        add     x10, x8, x4
        sub     x10, x10, x13
        cbnz    x11, 8b
        mov     x10, x8
        STORE   1
        NEXT_STRIP
.endm

.macro PLANE5 stride, relu
        SHAPE   5, \stride, \relu, 4, WHOLE
        BEGIN
.Lstrip\@:
        .if     S == 1
        cmp     x2, #8
        b.lt    .Lrest\@
        tbnz    x17, #IN_ORDER, .Lhalves\@
        STRIP5  8, WHOLE
        b       .Lstrip\@
.Lhalves\@:
        STRIP5  8, HALVES
        b       .Lstrip\@
.Lrest\@:
        .endif
        cbz     x2, .Ldone\@
        subs    x8, x2, #4
        b.ge    .Lfour\@
        add     x0, x0, x8, lsl #(3 + S)
        add     x7, x7, x8, lsl #4
        mov     x2, #4
.Lfour\@:
        STRIP5  4, WHOLE
        b       .Lstrip\@
.Ldone\@:
        RESTORE_VECTORS
        ret
.endm

// Functions ----------------------------------------------------------------------------------------------------------

.macro KERNEL name, filter, stride, relu
FUNC    \name
        ldr     x17, [sp]
.L\name\():
        PLANE\filter \stride, \relu
ENDFUNC \name
.endm
        KERNEL  dsconv_f3s1, 3, 1, 0
        KERNEL  dsconv_f3s1_with_relu, 3, 1, 1
        KERNEL  dsconv_f3s2, 3, 2, 0
        KERNEL  dsconv_f3s2_with_relu, 3, 2, 1
        KERNEL  dsconv_f5s1, 5, 1, 0
        KERNEL  dsconv_f5s1_with_relu, 5, 1, 1
        KERNEL  dsconv_f5s2, 5, 2, 0
        KERNEL  dsconv_f5s2_with_relu, 5, 2, 1

// The exported names: the same kernels for one use each.
.macro WHOLE_PLANE pairs, rows, kernel, a53
FUNC    \pairs                          // differs from `rows` in where bias and output come from
        ldp     x6, x7, [sp]
        b       1f
ENDFUNC \pairs
FUNC    \rows
1:      mov     x2, x4
        mov     x17, #ALL_EDGES + (\a53 << IN_ORDER)
        b       .L\kernel
ENDFUNC \rows
.endm
        WHOLE_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase, \
                    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase, dsconv_f3s1, 0
        WHOLE_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_a53, \
                    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_a53, dsconv_f3s1, 1
        WHOLE_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu, \
                    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu, dsconv_f3s1_with_relu, 0
        WHOLE_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_calculate_all_cornercase_with_relu_a53, \
                    vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_calculate_all_cornercase_with_relu_a53, dsconv_f3s1_with_relu, 1

.macro PADDED_PLANE name, kernel, width
FUNC    \name
        .ifnb   \width
        mov     x2, \width
        .endif
        mov     x17, #0
        b       .L\kernel
ENDFUNC \name
.endm
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase, dsconv_f3s1, x4
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h2w2_cornercase_with_relu, dsconv_f3s1_with_relu, x4
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase, dsconv_f3s1, x4
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h1w4_cornercase_with_relu, dsconv_f3s1_with_relu, x4
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1, dsconv_f3s1, x4
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s1_o4_h1w1_with_relu, dsconv_f3s1_with_relu, x4
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f3s2_o4, dsconv_f3s2
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f5s1_o4_h2w4, dsconv_f5s1
        PADDED_PLANE vrk3_dsconv_kernel_armv8_f5s2_o4_h2w4, dsconv_f5s2

// The operator library's: input, rows, columns, taps, bias, output, without gaps between the rows.
.macro DENSE_PLANE name, kernel, stride
FUNC    \name
        mov     x7, x5
        mov     x6, x4
        mov     x5, x3
        mov     x4, x2
        lsl     x3, x2, #(\stride - 1)
        add     x3, x3, #(3 - \stride)
        mov     x17, #0
        b       .L\kernel
ENDFUNC \name
.endm
        DENSE_PLANE dsconv_kernel_armv8_f3s1_o4, dsconv_f3s1, 1
        DENSE_PLANE dsconv_kernel_armv8_f3s2_o4, dsconv_f3s2, 2
