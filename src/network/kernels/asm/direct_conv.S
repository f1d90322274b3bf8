// Direct convolutions: one tile of the output for 8 or 4 output channels, added to what the tile holds.
//
// Every output takes its terms by input plane (4 channels of a blocked input, 1 channel of a planar one), filter row,
// filter column and channel, each by one fused step. A pass keeps 2 rows of a few columns in registers through all
// planes. It walks by filter rows, where each weight serves both output rows, or by input rows, where the input that
// both output rows need does not fit into registers.
//   x0 input of the row pair    x1 output rows    x2 output columns    x3, x4 row strides in bytes
//   x5 from the last input row of a plane to the next plane    x6 planes    x7 weights
//   x8, x10 output of the row pair, of the pass    x9 input row    x11 planes to come    x12, x13 the pass's second row
//   x14 weights of the plane    x15 columns to come    x16 input of the pass
//   vectors: accumulators by output row, half of the channels and column; weights of two steps; input rows
#include "network/kernels/asm/asm_common.inc"

.macro SHAPE filter, stride, outputs, cols, planar, by_input_rows
        .set    K, \filter
        .set    S, \stride
        .set    HALVES, \outputs / 4
        .set    COLS, \cols
        .set    PLANAR, \planar
        .set    BY_INPUT_ROWS, \by_input_rows
        .set    WIDTH, (COLS - 1) * S + K       // pixels of an input row
        .if     PLANAR
        .set    DEPTH, 1                        // channels of a plane
        .set    VECTORS, (WIDTH + 3) / 4        // of an input row
        .else
        .set    DEPTH, 4
        .set    VECTORS, WIDTH
        .endif
        .if     BY_INPUT_ROWS
        .set    KEPT, 1                         // input rows in registers
        .else
        .set    KEPT, S + 1
        .endif
        .set    STEPS, K * DEPTH                // of a filter row
        .set    WEIGHTS, 2 * HALVES * COLS
        .set    INPUT, 32 - KEPT * VECTORS
.endm

// Nothing behind a row is read: the rest of a planar row is 1 or 2 floats, or its last 4.
.macro LOAD_INPUT rd, vector
        .if     PLANAR && ((4 * \vector + 4) > WIDTH)
        .if     (WIDTH % 4) == 1
        ldr     s\rd, [x9, #16 * \vector]
        .elseif (WIDTH % 4) == 2
        ldr     d\rd, [x9, #16 * \vector]
        .else
        LDQ     \rd, x9, %(4*WIDTH-16)
        .endif
        .else
        LDQ     \rd, x9, %(16*\vector)
        .endif
.endm

.macro LOAD_ROW row
        .if     \row
        add     x9, x9, x3
        .endif
        .set    P, 0
        .rept   VECTORS
        LOAD_INPUT %(INPUT+(\row%KEPT)*VECTORS+P), %(P)
        .set    P, P + 1
        .endr
.endm

// Step n of a plane uses one of two sets of weights.
.macro LOAD_WEIGHTS n
        .set    H, 0
        .rept   HALVES
        LDQ     %(WEIGHTS+\n%2*HALVES+H), x14, %(16*(\n*HALVES+H))
        .set    H, H + 1
        .endr
.endm

// One step for one output row.
.macro PRODUCTS output_row, input_row, column, channel
        .set    V, INPUT + ((\input_row) % KEPT) * VECTORS
        .set    H, 0
        .rept   HALVES
        .set    J, 0
        .rept   COLS
        .set    P, S * J + \column
        .set    LANE, \channel
        .if     PLANAR
        .set    LANE, P % 4
        .if     (WIDTH == 11) && (P >= 8)
        .set    LANE, P - 7
        .endif
        .set    P, P / 4
        .endif
        FMA_    %((\output_row*HALVES+H)*COLS+J), %(WEIGHTS+N%2*HALVES+H), %(V+P), %(LANE)
        .set    J, J + 1
        .endr
        .set    H, H + 1
        .endr
.endm

// Filter row ky for the output rows from first to last. Weights are loaded two steps ahead, up to step `end`.
.macro FILTER_ROW ky, first, last, end
        .set    N, STEPS * \ky
        .rept   STEPS
        .set    T, \first
        .rept   \last - \first + 1
        PRODUCTS %(T), %(\ky+S*T), %((N%STEPS)/DEPTH), %(N%DEPTH)
        .set    T, T + 1
        .endr
        .if     (N + 2) < \end
        LOAD_WEIGHTS %(N+2)
        .endif
        .set    N, N + 1
        .endr
.endm

.macro PLANE_BY_FILTER_ROWS
        LOAD_WEIGHTS 0
        LOAD_WEIGHTS 1
        .set    R, 0
        .rept   K + S
        LOAD_ROW %(R)
        .if     R >= S
        FILTER_ROW %(R-S), 0, 1, %(K*STEPS)
        .endif
        .set    R, R + 1
        .endr
.endm

.macro PLANE_BY_INPUT_ROWS prefetch
        .set    R, 0
        .rept   K + S
        LOAD_ROW %(R)
        .if     \prefetch
        add     x17, x9, x3
        prfm    pldl1keep, [x17]
        prfm    pldl1keep, [x17, #64]
        .endif
        .set    KY, R
        .rept   2
        .if     (KY >= 0) && (KY < K)
        LOAD_WEIGHTS %(STEPS*KY)
        LOAD_WEIGHTS %(STEPS*KY+1)
        FILTER_ROW %(KY), %((R-KY)/S), %((R-KY)/S), %(STEPS*(KY+1))
        .endif
        .set    KY, KY - S
        .endr
        .set    R, R + 1
        .endr
.endm

// Loads or stores the outputs of a pass.
.macro OUTPUTS op
        .set    J, 0
        .rept   HALVES * COLS
        \op     %(J), x10, %(16*J)
        \op     %(HALVES*COLS+J), x12, %(16*J)
        .set    J, J + 1
        .endr
.endm

.macro CONVOLUTION name, filter, stride, outputs, cols, planar, by_input_rows=0, prefetch=0
FUNC    \name
        SHAPE   \filter, \stride, \outputs, \cols, \planar, \by_input_rows
        SAVE_VECTORS
        ldr     x8, [sp, #72]
        .if     !PLANAR
        lsr     x6, x6, #2
        .if     COLS == 4
        add     x5, x5, #64 * S
        .endif
        .endif
1:      mov     x10, x8
        mov     x15, x2
        mov     x16, x0
2:      add     x12, x10, x4
        OUTPUTS LDQ
        mov     x9, x16
        mov     x11, x6
        mov     x14, x7
3:
        .if     BY_INPUT_ROWS
        PLANE_BY_INPUT_ROWS \prefetch
        .else
        PLANE_BY_FILTER_ROWS
        .endif
        add     x9, x9, x5
        add     x14, x14, #16 * HALVES * K * STEPS
        subs    x11, x11, #1
        b.ne    3b
        OUTPUTS STQ
        add     x10, x10, #16 * HALVES * COLS
        add     x16, x16, #4 * DEPTH * S * COLS
        subs    x15, x15, #COLS
        b.gt    2b
        add     x8, x8, x4, lsl #1
        add     x0, x0, x3, lsl #S
        subs    x1, x1, #2
        b.ne    1b
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm

// name; filter, stride, output channels, columns of a pass, planar input, by input rows, prefetch
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_dst2x4_out8, 3, 1, 8, 4, 0
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_dst2x4_out4, 3, 1, 4, 4, 0
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out8, 3, 2, 8, 4, 0, 1, 1
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out4, 3, 2, 4, 4, 0, 1
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_stride2_dst2x2_out8_a53, 3, 2, 8, 2, 0
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_dst2x4_out8, 5, 1, 8, 4, 0, 1
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_dst2x4_out4, 5, 1, 4, 4, 0
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out8, 5, 2, 8, 4, 0, 1
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out4, 5, 2, 4, 4, 0, 1
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_dst2x4_out8_cto4c, 3, 1, 8, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_dst2x4_out4_cto4c, 3, 1, 4, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out8_cto4c, 3, 2, 8, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt3x3_stride2_dst2x4_out4_cto4c, 3, 2, 4, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_dst2x4_out8_cto4c, 5, 1, 8, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_dst2x4_out4_cto4c, 5, 1, 4, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out8_cto4c, 5, 2, 8, 4, 1
        CONVOLUTION direct_conv_kernel_armv8_flt5x5_stride2_dst2x4_out4_cto4c, 5, 2, 4, 4, 1

// The same schedule suits both kinds of core.
        ALSO    direct_conv_kernel_armv8_flt3x3_dst2x4_out8_a53, direct_conv_kernel_armv8_flt3x3_dst2x4_out8

// Any filter and stride, one output row and 8 or 4 columns at a time. -------------------------------------------------
//   x0 input of the row    x1, x2 strides in bytes    x3, x4 filter    x5 output rows    x6 columns    x7 row stride
//   x8 to the next plane    x9 planes    x10 weights    x11 output    x12 input of the block    x13 columns to come
//   x14, x16, x17 planes, filter rows and columns to come    x15 input row    x19 first pixel under the filter column
//   x20 weights    x21 pixel
//   vectors: accumulators, weights of the 4 channels, pixels

.macro PIXEL rd
        ldr     q\rd, [x21]
        add     x21, x21, x2
.endm

.macro BLOCK halves, cols
        .set    INPUT, 32 - \cols
        .set    WEIGHTS, INPUT - 4 * \halves
        .set    J, 0
        .rept   \halves * \cols
        LDQ     %(J), x11, %(16*J)
        .set    J, J + 1
        .endr
        mov     x15, x12
        mov     x20, x10
        mov     x14, x9
4:      mov     x16, x3
5:      mov     x19, x15
        mov     x17, x4
6:      mov     x21, x19
        .set    J, 0
        .rept   4 * \halves
        LDQ     %(WEIGHTS+J), x20, %(16*J)
        .set    J, J + 1
        .endr
        .set    J, 0
        .rept   \cols
        PIXEL   %(INPUT+J)
        .set    J, J + 1
        .endr
        .set    N, 0
        .rept   4 * \halves * \cols             // channel, half, column; outputs lie in groups of 4 columns
        .set    J, N % \cols
        .set    H, N / \cols % \halves
        FMA_    %(J/4*4*\halves+4*H+J%4), %(WEIGHTS+N/\cols), %(INPUT+J), %(N/\cols/\halves)
        .set    N, N + 1
        .endr
        add     x20, x20, #64 * \halves
        add     x19, x19, #16
        subs    x17, x17, #1
        b.ne    6b
        add     x15, x15, x7
        subs    x16, x16, #1
        b.ne    5b
        add     x15, x15, x8
        subs    x14, x14, #1
        b.ne    4b
        .set    J, 0
        .rept   \halves * \cols
        STQ     %(J), x11, %(16*J)
        .set    J, J + 1
        .endr
        add     x11, x11, #16 * \halves * \cols
.endm

.macro GENERAL name, halves
FUNC    \name
        ldp     x8, x9, [sp]
        ldp     x10, x11, [sp, #16]
        SAVE_VECTORS
        SAVE_GENERAL
        mul     x1, x1, x7
        lsl     x2, x2, #4
        lsr     x9, x9, #2
1:      mov     x12, x0
        mov     x13, x6
2:      cmp     x13, #8
        b.lt    3f
        BLOCK   \halves, 8
        add     x12, x12, x2, lsl #3
        subs    x13, x13, #8
        b.ne    2b
        b       7f
3:      BLOCK   \halves, 4
7:      add     x0, x0, x1
        subs    x5, x5, #1
        b.ne    1b
        RESTORE_GENERAL
        RESTORE_VECTORS
        ret
ENDFUNC \name
.endm
        GENERAL direct_conv_kernel_armv8_general_dst1x4_out8_any, 2
        GENERAL direct_conv_kernel_armv8_general_dst1x4_out4_any, 1
