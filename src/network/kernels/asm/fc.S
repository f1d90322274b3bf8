// y += W * x for fully connected layers.
//
//   x0 outputs and x1 inputs, multiples of 4    x2 x    x3 W    x4 y
//
// W lies in blocks of 64 outputs, then one each of 32, 16, 8 and 4 as the outputs need; in a block, the weights of its
// outputs for one input after another. Each output is one chain of fused steps with ascending input.
//
// The weights stream through v16 to v23, AHEAD vectors before their use. The sums are v0 to v15, the inputs v24.
// fc_kernel_in_order, for the inside of this library, takes the weights of the larger blocks in halves: a load of 16 bytes
// would cost an in-order core a cycle more.
#include "asm_common.inc"

// The lower half of a vector, and the upper one of the vector before it, which is on its way in an x register.
.macro HALVES reg, offset, before, new, old
        ldr     x\new, [x3, #\offset + 8]
        ldr     d\reg, [x3, #\offset]
        mov     v\before\().d[1], x\old
.endm
.macro UPPER reg, from
        mov     v\reg\().d[1], x\from
.endm

// Four inputs; `more`: further ones follow, so every load has something to fetch.
.macro GROUP more
        NEXT    24, x6
        .set    N, 0
    .rept 4 * SUMS
        FMA_    %(N % SUMS), %(16 + N % AHEAD), 24, %(N / SUMS)
        .set    BEFORE, 16 + (N + AHEAD - 1) % AHEAD
      .if \more || ((N + AHEAD) < (4 * SUMS))
        .if IN_HALVES
        HALVES  %(16 + N % AHEAD), %(16 * (N + AHEAD)), %(BEFORE), %(9 + N % 2), %(10 - N % 2)
        .else
        LDQ     %(16 + N % AHEAD), x3, %(16 * (N + AHEAD))
        .endif
      .elseif IN_HALVES && ((N + AHEAD) == (4 * SUMS))
        UPPER   %(BEFORE), %(10 - N % 2)
      .endif
        .set    N, N + 1
    .endr
        add     x3, x3, #64 * SUMS
.endm

.macro EACH_SUM op
        .set    N, 0
    .rept SUMS
        \op     %(N), x4, %(16 * N)
        .set    N, N + 1
    .endr
.endm

.macro BLOCKS outputs, ahead, in_halves
        .set    SUMS, \outputs / 4
        .set    AHEAD, \ahead
        .set    IN_HALVES, \in_halves
3:      subs    x0, x0, #\outputs
        b.lt    4f
        mov     x6, x2
        mov     x7, x1
        EACH_SUM LDQ
        .set    N, 0
    .rept AHEAD
        LDQ     %(16 + N), x3, %(16 * N)
        .set    N, N + 1
    .endr
    .if IN_HALVES
        ldr     x10, [x3, #16 * AHEAD - 8]
    .endif
1:      subs    x7, x7, #4
        b.eq    2f
        GROUP   1
        b       1b
2:      GROUP   0
        EACH_SUM STQ
        add     x4, x4, #4 * \outputs
        b       3b
4:      add     x0, x0, #\outputs
.endm

.macro FULLY_CONNECTED name, in_halves, hidden
FUNC \name, \hidden
        SAVE_VECTORS
        BLOCKS  64, 8, \in_halves
        BLOCKS  32, 8, \in_halves
        BLOCKS  16, 4, 0
        BLOCKS  8, 2, 0
        BLOCKS  4, 1, 0
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm
FULLY_CONNECTED fc_kernel_armv8, 0
FULLY_CONNECTED fc_kernel_in_order, 1, .hidden
