// Direct convolutions of the operator library: a tile of planar input that holds its border, for 16, 12, 8 or 4 output
// channels, added to the sums that the tile has.
//
// Every sum takes its terms by input channel, filter row and filter column, each by one fused step. A pass keeps a few
// rows and columns of sums in registers through all channels, and the input rows that the current filter row meets.
//   x0 input of the band of rows    x1 output rows to come    x2 output columns    x3 channels    x4 weights
//   x5 sums of the band    x6 bytes of an input row    x7 from the last row that a pass reads to the next plane
//   x8 from one row of a pass's sums to the next    x9 input row    x10 sums of the pass    x11 channels to come
//   x12 row of sums    x13 bytes of a row of sums    x14 weights of the channel    x15 columns to come
//   x16 input of the pass
//   vectors: sums by row, column and four channels; two of weights, which take turns; input rows
#include "network/kernels/asm/asm_common.inc"

.macro SHAPE filter, stride, outputs, rows, cols
        .set    K, \filter
        .set    S, \stride
        .set    QUADS, \outputs / 4
        .set    ROWS, \rows
        .set    COLS, \cols
        .set    WIDTH, (COLS - 1) * S + K       // floats of an input row under a pass
        .set    VECTORS, (WIDTH + 3) / 4
        .set    KEPT, (ROWS - 1) * S + 1        // input rows in registers
        .set    WEIGHTS, ROWS * COLS * QUADS
        .set    INPUT, WEIGHTS + 2
.endm

// The rest of a row: of 7 floats it reads one more.
.macro LOAD_REST rd
        .if     WIDTH == 5
        ldr     s\rd, [x9, #16]
        .elseif WIDTH > 4
        LDQ     \rd, x9, 16
        .endif
.endm

.macro LOAD_ROW row
        LDQ     %(INPUT+(\row%KEPT)*VECTORS), x9
        LOAD_REST %(INPUT+(\row%KEPT)*VECTORS+1)
        add     x9, x9, x6
.endm

// Vector N of the weights, one tap of four output channels, times its input for every pixel. The next one is loaded.
.macro PRODUCTS
        .set    KY, N / QUADS / K
        .set    KX, N / QUADS % K
        .set    J, 0
        .rept   ROWS * COLS
        .set    V, INPUT + ((J / COLS * S + KY) % KEPT) * VECTORS
        .set    P, (J % COLS) * S + KX
        FMA_    %(J*QUADS+N%QUADS), %(WEIGHTS+N%2), %(V+P/4), %(P%4)
        .if     (J == 0) && ((N + 1) < (K * K * QUADS))
        LDQ     %(WEIGHTS+(N+1)%2), x14, %(16*(N+1))
        .endif
        .set    J, J + 1
        .endr
.endm

.macro CHANNEL
        LDQ     %(WEIGHTS), x14
        .set    N, 0
        .set    R, 0
        .rept   KEPT + K - 1
        LOAD_ROW %(R)
        .set    R, R + 1
        .if     R >= KEPT
        .rept   K * QUADS
        PRODUCTS
        .set    N, N + 1
        .endr
        .endif
        .endr
.endm

// Loads or stores the sums of a pass.
.macro SUMS op
        mov     x12, x10
        .set    J, 0
        .rept   WEIGHTS
        .if     (J > 0) && ((J % (COLS * QUADS)) == 0)
        add     x12, x12, x8
        .endif
        \op     %(J), x12, %(16*(J%(COLS*QUADS)))
        .set    J, J + 1
        .endr
.endm

.macro CONVOLUTION name, filter, stride, outputs, rows, cols, grouped=0
FUNC    \name
        SHAPE   \filter, \stride, \outputs, \rows, \cols
        SAVE_VECTORS
        lsl     x6, x2, #(1 + S)
        add     x6, x6, #4 * (K - S)
        sub     x7, x1, #ROWS
        lsl     x7, x7, #(S - 1)
        mul     x7, x7, x6
        mov     x13, #16 * QUADS
        mul     x13, x13, x2
        .if     \grouped
        mov     x8, #16 * QUADS * COLS
        .set    PASS, 16 * QUADS * COLS * ROWS
        .else
        mov     x8, x13
        .set    PASS, 16 * QUADS * COLS
        .endif
1:      mov     x10, x5
        mov     x15, x2
        mov     x16, x0
2:      SUMS    LDQ
        mov     x9, x16
        mov     x11, x3
        mov     x14, x4
3:      CHANNEL
        add     x9, x9, x7
        add     x14, x14, #16 * QUADS * K * K
        subs    x11, x11, #1
        b.ne    3b
        SUMS    STQ
        add     x10, x10, #PASS
        add     x16, x16, #4 * S * COLS
        subs    x15, x15, #COLS
        b.gt    2b
        .rept   ROWS
        add     x0, x0, x6, lsl #(S - 1)
        add     x5, x5, x13
        .endr
        subs    x1, x1, #ROWS
        b.ne    1b
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm

// name; filter, stride, output channels; rows and columns of a pass; whether its sums lie together
        CONVOLUTION conv_kernel_armv8_flt3x3_out16, 3, 1, 16, 3, 2
        CONVOLUTION conv_kernel_armv8_flt3x3_out12, 3, 1, 12, 3, 2
        CONVOLUTION conv_kernel_armv8_flt3x3_out8, 3, 1, 8, 3, 2
        CONVOLUTION conv_kernel_armv8_flt3x3_out4, 3, 1, 4, 3, 6
        CONVOLUTION conv_kernel_armv8_stride2_flt3x3_out16, 3, 2, 16, 2, 2, 1
        CONVOLUTION conv_kernel_armv8_stride2_flt3x3_out12, 3, 2, 12, 2, 3
        CONVOLUTION conv_kernel_armv8_stride2_flt3x3_out8, 3, 2, 8, 2, 2, 1
        CONVOLUTION conv_kernel_armv8_stride2_flt3x3_out4, 3, 2, 4, 4, 3
        CONVOLUTION conv_kernel_armv8_flt5x5_out16, 5, 1, 16, 2, 3
        CONVOLUTION conv_kernel_armv8_flt5x5_out12, 5, 1, 12, 2, 4
        CONVOLUTION conv_kernel_armv8_flt5x5_out8, 5, 1, 8, 3, 4
        CONVOLUTION conv_kernel_armv8_flt5x5_out4, 5, 1, 4, 4, 4
        CONVOLUTION conv_kernel_armv8_stride2_flt5x5_out16, 5, 2, 16, 2, 2, 1
        CONVOLUTION conv_kernel_armv8_stride2_flt5x5_out8, 5, 2, 8, 2, 2, 1
        CONVOLUTION conv_kernel_armv8_stride2_flt5x5_out4, 5, 2, 4, 2, 2, 1
