// Matrix products on tensors in blocks of four channels, planes of n vectors. Three forms:
//   Y += W * X, Y = W * X (_first), and Y = max(W * X + bias, lowest) (_bias, inside this library only).
//
//   x0 weights: panels of R = 12, 8 or 4 output channels; in each, R values for one input channel after another
//   x1 X    x2 Y    x3 output channels    x4 columns n    x5 input channels    x6 bias    s0 lowest
//
// A tile has R rows by B = 7, 10 or 15 columns; each panel ends with a tail of n modulo B columns, which the name gives.
// Each output is one chain of fused steps with ascending input channel. It starts with a plain product, or from Y.
//
// Inside:
//   x6 columns of the tail    x7 the tile's X    x8 X of the next four channels    x9 columns left
//   x10 weights    x11 input channels left    x12 to x14 the tile's Y, four rows each    x15 bytes of a plane
//   x16 bias    w17 lowest    v0 and up: weights, inputs, sums
#include "asm_common.inc"

// Four weights of input channel `lane` of the current four: rows 4 * quad and up.
.macro WEIGHTS reg, lane, quad
        LDQ     \reg, x10, %(16 * (PARTS * (\lane) + (\quad)))
.endm

.macro INPUT col
        LDQ     %(INPUTS + (\col)), x8, %(16 * (\col))
.endm

// ldr or str between the sum at hand and its place in Y.
.macro MOVE_ op, reg, plane, offset
        \op     q\reg, [x\plane, #\offset]
.endm
.macro SUM_ op
        MOVE_   \op, %(SUM), %(12 + part), %(16 * column)
.endm

// `then` for every four rows and column; it finds its place in part, column, and SUM, the register.
.macro TILE_ then:vararg
        .set    part, 0
    .rept PARTS
        .set    column, 0
      .rept WIDTH
        .set    SUM, SUMS + WIDTH * part + column
        \then
        .set    column, column + 1
      .endr
        .set    part, part + 1
    .endr
.endm

// One input channel: a multiply-add for each sum, and `between` after each.
.macro TERM op, lane, between
        .set    WEIGHT, part
    .if PARTS == 1
        .set    WEIGHT, (\lane) & 1
    .endif
        \op     %(SUM), %(WEIGHT), %(INPUTS + column), \lane
        \between \lane
.endm
.macro CHANNEL lane, between
        TILE_   TERM FMA_, \lane, \between
.endm
.macro NOTHING lane
.endm

// The first input channel starts the sums: from Y, or as products column by column.
.macro START_ADD
    .if part == 0
        INPUT   %(column)
    .endif
        SUM_    ldr
        TERM    FMA_, 0, NOTHING
.endm
.macro START
    .if ADDS
        TILE_   START_ADD
    .else
        .set    column, 0
      .rept WIDTH
        INPUT   %(column)
        .set    part, 0
        .rept PARTS
        .set    SUM, SUMS + WIDTH * part + column
        TERM    FMUL_, 0, NOTHING
        .set    part, part + 1
        .endr
        .set    column, column + 1
      .endr
    .endif
.endm

// On to the next plane of X, and four channels less to go.
.macro STEP_X rows_, move, count
    .if (part == \rows_) && (column == \move)
        add     x8, x8, x15
    .endif
    .if (part == \rows_) && (column == \count)
        subs    x11, x11, #4
    .endif
.endm

// 12 and 8 rows: one register for the weights of four rows, loaded again one multiply-add after its last use.
.macro REFILL lane
    .if (column == 0) && (part == 0)
        WEIGHTS %(PARTS - 1), \lane, %(PARTS - 1)
    .elseif column == 0
        WEIGHTS %(part - 1), %((\lane + 1) & 3), %(part - 1)
    .endif
.endm
.macro REFILL_FIRST lane
    .if (column == 0) && (part == (PARTS - 1))
        WEIGHTS 0, 2, 0
    .elseif column == 0
        WEIGHTS %(part + 1), 1, %(part + 1)
    .endif
    .if (PARTS == 3) && (part == 2) && (column == SECOND)
        WEIGHTS 1, 2, 1
    .endif
        STEP_X  1, SECOND, THIRD
.endm
.macro REFILL_STEP lane
        REFILL  \lane
        STEP_X  %(PARTS - 1), SECOND, THIRD
.endm
.macro REFILL_INPUTS lane
        REFILL  \lane
    .if (part == 0) && (column == SECOND)
        add     x10, x10, #64 * PARTS
    .endif
    .if (part == (PARTS - 1)) && (column > 0)
        INPUT   %(column - 1)
    .endif
    .if (part == (PARTS - 1)) && (column == (WIDTH - 1))
        INPUT   %(column)
    .endif
.endm

// 4 rows: two registers take turns.
.macro TURN_FIRST lane
    .if column == 0
        WEIGHTS 0, 2, 0
    .endif
        STEP_X  0, SECOND, THIRD
.endm
.macro TURN_WEIGHTS lane
    .if column == 0
        add     x10, x10, #64
    .endif
.endm
.macro TURN_INPUTS lane
        INPUT   %(column)
.endm
.macro TURN_STEP lane
        STEP_X  0, 0, SECOND
.endm

// The last input channel: store the sums, or add the bias, raise to the lowest value and store.
.macro STORE lane
        SUM_    str
.endm
.macro TAKE_BIAS lane                   // into the register of weights that are done with
    .if column == (WIDTH - 1)
        LDQ     %(part), x16, %(16 * part)
    .endif
.endm
.macro ADD_BIAS reg, bias
        fadd    v\reg\().4s, v\reg\().4s, v\bias\().4s
.endm
.macro RAISE reg, lowest
        fmax    v\reg\().4s, v\reg\().4s, v\lowest\().4s
.endm
.macro SPREAD reg, from
        dup     v\reg\().4s, \from
.endm
.macro FINISH
    .if BIAS
        CHANNEL 3, TAKE_BIAS
        SPREAD  %(INPUTS), w17
        TILE_   ADD_BIAS %(SUM), %(part)
        TILE_   RAISE %(SUM), %(INPUTS)
        TILE_   SUM_ str
    .else
        CHANNEL 3, STORE
    .endif
.endm

// A tile: channels 0 and 1; for every further four channels 2, 3, 0 and 1; then the last 2 and 3.
.macro TILE columns
        .set    WIDTH, \columns
        .set    SUMS, INPUTS + WIDTH
        .set    SECOND, 1               // of the columns, where there are so many
        .set    THIRD, 2
    .if WIDTH == 1
        .set    SECOND, 0
    .endif
    .if WIDTH < 3
        .set    THIRD, SECOND
    .endif
        mov     x10, x0
        mov     x11, x5
        mov     x8, x7
        WEIGHTS 0, 0, 0
    .if PARTS == 1
        START
        WEIGHTS 1, 1, 0
        CHANNEL 1, TURN_FIRST
        WEIGHTS 1, 3, 0
        b.eq    2f
1:      CHANNEL 2, TURN_WEIGHTS
        WEIGHTS 0, 0, 0
        CHANNEL 3, TURN_INPUTS
        WEIGHTS 1, 1, 0
        CHANNEL 0, TURN_STEP
        WEIGHTS 0, 2, 0
        CHANNEL 1, NOTHING
        WEIGHTS 1, 3, 0
        b.ne    1b
2:      CHANNEL 2, NOTHING
    .else
        WEIGHTS 1, 0, 1
      .if PARTS == 3
        WEIGHTS 2, 0, 2
      .endif
        START
        WEIGHTS 0, 1, 0
        CHANNEL 1, REFILL_FIRST
        b.eq    2f
1:      CHANNEL 2, REFILL
        CHANNEL 3, REFILL_INPUTS
        CHANNEL 0, REFILL
        CHANNEL 1, REFILL_STEP
        b.ne    1b
2:      CHANNEL 2, REFILL
        WEIGHTS %(PARTS - 1), 3, %(PARTS - 1)
    .endif
        FINISH
.endm

// The code of all kernels of one panel height and form: they differ in the tail alone, x6.
.macro TAIL_BRANCH name, columns
        b       .L\name\()_tail\columns
.endm
.macro TAIL_TILE name, columns
.L\name\()_tail\columns\():
        TILE    \columns
        b       8f
.endm
.macro PRODUCT name, height, block, adds, bias
        .set    PARTS, \height / 4
        .set    INPUTS, 2
    .if PARTS == 3
        .set    INPUTS, 3
    .endif
        .set    ADDS, \adds
        .set    BIAS, \bias
FUNC \name, .hidden
        SAVE_VECTORS
        lsl     x15, x4, #4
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
        add     x13, x12, x15
        add     x14, x13, x15
5:      subs    x9, x9, #\block
        b.lt    6f
        TILE    \block
        add     x7, x7, #16 * \block
        add     x12, x12, #16 * \block
        add     x13, x13, #16 * \block
        add     x14, x14, #16 * \block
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
        mov     x9, #PARTS
        madd    x2, x15, x9, x2
    .if BIAS
        add     x16, x16, #4 * \height
    .endif
        subs    x3, x3, #\height
        b.ne    4b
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
