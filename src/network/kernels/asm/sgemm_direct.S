// Matrix products on tensors in blocks of four channels, a plane for each block: Y += W * X, or Y = W * X (_first).
//
//   x0 weights: panels of R = 12, 8 or 4 output channels; in each, R values for one input channel after another
//   x1 X    x2 Y    x3 output channels    x4 columns n, also of a plane    x5 input channels
//
// The _bias forms, for the inside of this library, compute Y = max(W * X + bias, lowest), and the planes may be longer:
//   x6 bias    x7 columns of a plane of X    [sp] columns of a plane of Y    s0 lowest
// _a53 and _a55 give the same bits on in-order cores. _bias3 leaves out every fourth input channel. _colour does so too and
// takes its X from under a filter at stride 2; x7 points at the list of the filter's taps, see POINTERS.
// The _sum forms also add a tensor that lies as Y does, and can end with slopes:    [sp + 8] addend    [sp + 16] slopes or 0
//
// A tile has R rows by B = 7, 10 or 15 columns; each panel ends with a tail of n modulo B columns, which the name gives.
#include "sgemm_tile.inc"

// The code of all kernels of one panel height and form: they differ in the tail alone, x6 columns. x9 counts columns.
//   block          columns of a whole tile         core    a53 or a55 for whole tiles in order
//   last, taps     see TILE_8
.macro PRODUCT name, rows, block, form, core, last=3, taps=0
FUNC \name, .hidden
        SAVE_VECTORS
        .set    STACK, 64               // from sp to the arguments on the stack
    .ifnb \core
        SAVE_GENERAL
        .set    STACK, 112
    .endif
        lsl     x15, x4, #4
    .if \taps
        mov     x15, x7
    .elseif \form >= BIAS
        lsl     x15, x7, #4
    .endif
    .if \form == ADDEND                 // from here on, distances from Y and from the bias; an odd one: no slopes
        ldp     x8, x9, [sp, #STACK + 8]
        cmp     x9, #0
        sub     x8, x8, x2
        sub     x9, x9, x6
        csinc   x9, x9, xzr, ne
        stp     x8, x9, [sp, #STACK + 8]
    .endif
    .if \form >= BIAS
        mov     x16, x6
        fmov    w17, s0
        mov     x9, #\block
        udiv    x6, x4, x9
        msub    x6, x6, x9, x4
    .endif
4:      mov     x7, x1                  // one panel
        mov     x9, x4
        mov     x12, x2
        PLANE_OF_Y \form, STACK
        add     x13, x12, x8
    .if \rows == 12
        add     x14, x13, x8
    .endif
5:      subs    x9, x9, #\block
        b.lt    6f
    .ifnb \core
        TILE_IN_ORDER \core, \block, \form, STACK, \taps
    .else
        TILE    \rows, \block, \form, STACK, \last, \taps
    .endif
        add     x7, x7, #16 * \block * (1 + \taps)
        add     x12, x12, #16 * \block
        add     x13, x13, #16 * \block
    .if \rows == 12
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
        TAIL_LABEL \name, %(TAIL)
        TILE    \rows, %(TAIL), \form, STACK, \last, \taps
        b       8f
        .set    TAIL, TAIL + 1
    .endr
8:      mov     x9, #4 * \rows
        madd    x0, x5, x9, x0
        PLANE_OF_Y \form, STACK
        mov     x9, #\rows / 4
        madd    x2, x8, x9, x2
    .if \form >= BIAS
        add     x16, x16, #4 * \rows
    .endif
        subs    x3, x3, #\rows
        b.ne    4b
    .ifnb \core
        RESTORE_GENERAL
    .endif
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm

.macro TILE rows, n, form, stack, last, taps
    .if \rows == 8
        TILE_8  \n, \form, \stack, \last, \taps
    .else
        TILE_\rows \n, \form, \stack
    .endif
.endm
.macro TAIL_BRANCH name, columns
        b       .L\name\()_tail\columns
.endm
.macro TAIL_LABEL name, columns
.L\name\()_tail\columns\():
.endm
// x8: bytes of a plane of Y
.macro PLANE_OF_Y form, stack
    .if \form >= BIAS
        ldr     x8, [sp, #\stack]
        lsl     x8, x8, #4
    .else
        mov     x8, x15
    .endif
.endm

.macro NAME rows, columns, tail, form
FUNC sgemm_direct_kernel_armv8_m\rows\()n\columns\form
        mov     x6, #\tail
        b       sgemm_direct_m\rows\form
ENDFUNC sgemm_direct_kernel_armv8_m\rows\()n\columns\form
.endm
.macro KERNELS rows, block
        PRODUCT sgemm_direct_m\rows\(), \rows, \block, ADD
        PRODUCT sgemm_direct_m\rows\()_first, \rows, \block, FIRST
        PRODUCT sgemm_direct_m\rows\()_bias, \rows, \block, BIAS
        PRODUCT sgemm_direct_m\rows\()_sum, \rows, \block, ADDEND
        .set    TAIL, 1
    .rept \block
        NAME    \rows, %(TAIL), %(TAIL % \block)
        NAME    \rows, %(TAIL), %(TAIL % \block), _first
        .set    TAIL, TAIL + 1
    .endr
.endm
KERNELS 12, 7
KERNELS 8, 10
KERNELS 4, 15

//      name                         rows  block  form     core  last  taps
PRODUCT sgemm_direct_m8_bias3,       8,    10,    BIAS,    ,     2
PRODUCT sgemm_direct_m8_bias_a53,    8,    10,    BIAS,    a53
PRODUCT sgemm_direct_m8_bias_a55,    8,    10,    BIAS,    a55
PRODUCT sgemm_direct_m8_sum_a53,     8,    10,    ADDEND,  a53
PRODUCT sgemm_direct_m8_sum_a55,     8,    10,    ADDEND,  a55
PRODUCT sgemm_direct_m8_colour,      8,    10,    BIAS,    ,     2,    1
PRODUCT sgemm_direct_m8_colour_a53,  8,    10,    BIAS,    a53,  2,    1
PRODUCT sgemm_direct_m8_colour_a55,  8,    10,    BIAS,    a55,  2,    1
