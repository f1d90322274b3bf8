// Matrix products on tensors in blocks of four channels, a plane for each block: Y += W * X, or Y = W * X (_first).
//
//   x0 weights: panels of R = 12, 8 or 4 output channels; in each, R values for one input channel after another
//   x1 X    x2 Y    x3 output channels    x4 columns n, also of a plane    x5 input channels
//
// The _bias forms, for the inside of this library, compute Y = max(W * X + bias, lowest), and the planes may be longer:
//   x6 bias    x7 columns of a plane of X    [sp] columns of a plane of Y    s0 lowest
// _a53 and _a55 give the same bits on in-order cores. _bias3 leaves out every fourth input channel. _colour does so too and
// takes its X from under a filter at stride 2; x7 points at the list of the filter's taps, see TAPS.
// The _sum forms also add a tensor that lies as Y does, and can end with slopes:    [sp + 8] addend    [sp + 16] slopes or 0
//
// A tile has R rows by B = 7, 10 or 15 columns; each panel ends with a tail of n modulo B columns, which the name gives.
#include "sgemm_tile.inc"

// The code of all kernels of one panel height and form: they differ in the tail alone, x6 columns. x9 counts columns.
.macro TAIL_BRANCH name, columns
        b       .L\name\()_tail\columns
.endm
.macro TAIL_TILE name, columns
.L\name\()_tail\columns\():
        TILE    \columns
        b       8f
.endm
.macro PLANE_OF_Y reg
    .if BIAS
        ldr     \reg, [sp, #SAVED_BYTES]
        lsl     \reg, \reg, #4
    .else
        mov     \reg, x15
    .endif
.endm
.macro PRODUCT name, height, block, adds, bias, lanes=4, taps=0, core=0, addend=0
        .set    PARTS, \height / 4
        .set    ADDS, \adds
        .set    BIAS, \bias
        .set    LANES, \lanes
        .set    TAPS, \taps
        .set    ADDEND, \addend
FUNC \name, .hidden
        SAVE_VECTORS
        .set    SAVED_BYTES, 64
    .if \core
        SAVE_GENERAL
        .set    SAVED_BYTES, 112
    .endif
        lsl     x15, x4, #4
    .if TAPS
        mov     x15, x7
    .elseif BIAS
        lsl     x15, x7, #4
    .endif
    .if ADDEND                          // from here on, distances from Y and from the bias; an odd one: no slopes
        ldp     x8, x9, [sp, #SAVED_BYTES + 8]
        cmp     x9, #0
        sub     x8, x8, x2
        sub     x9, x9, x6
        csinc   x9, x9, xzr, ne
        stp     x8, x9, [sp, #SAVED_BYTES + 8]
    .endif
    .if BIAS
        mov     x16, x6
        fmov    w17, s0
        mov     x9, #\block
        udiv    x6, x4, x9
        msub    x6, x6, x9, x4
    .endif
4:      mov     x7, x1                  // one panel
        mov     x9, x4
        mov     x12, x2
        PLANE_OF_Y x8
        add     x13, x12, x8
    .if PARTS == 3
        add     x14, x13, x8
    .endif
5:      subs    x9, x9, #\block
        b.lt    6f
        WHOLE_TILE \block, \core
        add     x7, x7, #16 * \block * (1 + TAPS)
        add     x12, x12, #16 * \block
        add     x13, x13, #16 * \block
    .if PARTS == 3
        add     x14, x14, #16 * \block
    .endif
        b       5b
6:      adr     x9, 7f
        add     x9, x9, x6, lsl #2
        br      x9
7:      b       8f
        .set    TAIL, 1
    .rept \block - 1
        TAIL_BRANCH \name, %(TAIL)
        .set    TAIL, TAIL + 1
    .endr
        .set    TAIL, 1
    .rept \block - 1
        TAIL_TILE \name, %(TAIL)
        .set    TAIL, TAIL + 1
    .endr
8:      mov     x9, #4 * \height
        madd    x0, x5, x9, x0
        PLANE_OF_Y x8
        mov     x9, #PARTS
        madd    x2, x8, x9, x2
    .if BIAS
        add     x16, x16, #4 * \height
    .endif
        subs    x3, x3, #\height
        b.ne    4b
    .if \core
        RESTORE_GENERAL
    .endif
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm

.macro NAME height, columns, tail, form
FUNC sgemm_direct_kernel_armv8_m\height\()n\columns\form
        mov     x6, #\tail
        b       sgemm_direct_m\height\form
ENDFUNC sgemm_direct_kernel_armv8_m\height\()n\columns\form
.endm
.macro KERNELS height, block
        PRODUCT sgemm_direct_m\height\(), \height, \block, 1, 0
        PRODUCT sgemm_direct_m\height\()_first, \height, \block, 0, 0
        PRODUCT sgemm_direct_m\height\()_bias, \height, \block, 0, 1
        PRODUCT sgemm_direct_m\height\()_sum, \height, \block, 0, 1, 4, 0, 0, 1
        .set    TAIL, 1
    .rept \block
        NAME    \height, %(TAIL), %(TAIL % \block)
        NAME    \height, %(TAIL), %(TAIL % \block), _first
        .set    TAIL, TAIL + 1
    .endr
.endm
KERNELS 12, 7
KERNELS 8, 10
KERNELS 4, 15

// name; rows and columns of a tile, adds, bias, lanes, taps, core, addend
PRODUCT sgemm_direct_m8_bias3, 8, 10, 0, 1, 3
PRODUCT sgemm_direct_m8_bias_a53, 8, 10, 0, 1, 4, 0, 53
PRODUCT sgemm_direct_m8_bias_a55, 8, 10, 0, 1, 4, 0, 55
PRODUCT sgemm_direct_m8_sum_a53, 8, 10, 0, 1, 4, 0, 53, 1
PRODUCT sgemm_direct_m8_sum_a55, 8, 10, 0, 1, 4, 0, 55, 1
PRODUCT sgemm_direct_m8_colour, 8, 10, 0, 1, 3, 1
PRODUCT sgemm_direct_m8_colour_a53, 8, 10, 0, 1, 3, 1, 53
PRODUCT sgemm_direct_m8_colour_a55, 8, 10, 0, 1, 3, 1, 55
