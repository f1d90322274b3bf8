// bool CheckedCall(void* function, const int64_t arguments[16], float s0): do the registers that a function must keep
// survive its call? The first eight arguments go to registers, the others to the stack.
#include "network/kernels/asm/asm_common.inc"

.macro SET_ reg
        mov     x\reg, #\reg
.endm
.macro SET_V reg, from
        fmov    d\reg, x\from
.endm
.macro SAME reg
        ccmp    x\reg, #\reg, #0, eq
.endm
.macro SAME_V reg, from
        fmov    x9, d\reg
        ccmp    x9, #\from, #0, eq
.endm

FUNC CheckedCall
        stp     x29, x30, [sp, #-16]!
        .cfi_adjust_cfa_offset 16
        .cfi_rel_offset 30, 8
        SAVE_VECTORS
        SAVE_GENERAL
        stp     x25, x26, [sp, #-32]!
        stp     x27, x28, [sp, #16]
        mov     x16, x0
        mov     x17, x1
        sub     sp, sp, #64
        .set    N, 64
    .rept 4
        ldp     x9, x10, [x17, #N]
        stp     x9, x10, [sp, #N - 64]
        .set    N, N + 16
    .endr
        ldp     x0, x1, [x17]
        ldp     x2, x3, [x17, #16]
        ldp     x4, x5, [x17, #32]
        ldp     x6, x7, [x17, #48]
        EACH    SET_, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28
        .set    N, 8
    .rept 8
        SET_V   %(N), %(N + 12)
        .set    N, N + 1
    .endr
        blr     x16
        cmp     x0, x0
        EACH    SAME, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28
        .set    N, 8
    .rept 8
        SAME_V  %(N), %(N + 12)
        .set    N, N + 1
    .endr
        cset    w0, eq
        add     sp, sp, #64
        ldp     x27, x28, [sp, #16]
        ldp     x25, x26, [sp], #32
        RESTORE_GENERAL
        RESTORE_VECTORS
        ldp     x29, x30, [sp], #16
        ret
ENDFUNC CheckedCall
