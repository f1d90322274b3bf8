// Matrix products over packed panels: C += A * B, or C = A * B (_first).
//
//   x0 A: blocks of 8 rows, the last one of 4 in the m4 forms; in each, its rows for one depth step after another
//   x1 B: blocks of 10 columns; in each, for four depth steps a vector per column
//   x2 C: per block of rows and block of columns 10 vectors of rows 0-3, then 10 of rows 4-7
//   x3 rows    x4 columns    x5 depth, a multiple of 4
//
// The n6 and n4 forms end each block of rows with a tail of 6 or 4 columns in the place of 10; the _tg forms compute
// tails only. The _a53 and _a55 forms (_a55 for the inside of this library) give the same bits on in-order cores.
#include "sgemm_tile.inc"

.macro SMALL name, form, full, tail, short, core, hidden
FUNC sgemm_small_kernel_armv8_\name, \hidden
        SAVE_VECTORS
    .ifnb \core
        SAVE_GENERAL
    .endif
        mov     x15, #160
        mov     x12, x2
        mov     x9, #40
        mul     x6, x5, x9              // bytes of a block of B
4:      subs    x3, x3, #8
        b.lt    8f
        mov     x7, x1
        mov     x9, x4
    .if \full
5:      subs    x9, x9, #10
        b.lt    6f
        add     x13, x12, #160
      .ifnb \core
        TILE_IN_ORDER \core, 10, \form
      .else
        TILE_8  10, \form
      .endif
        add     x12, x12, #320
        add     x7, x7, x6
        b       5b
    .endif
6:
    .if \tail
        add     x13, x12, #160
      .ifc \core-\tail, a55-6
        TILE_IN_ORDER a55, 6, \form
      .else
        TILE_8  \tail, \form
      .endif
        add     x12, x12, #320
      .if \full == 0
        add     x7, x7, x6
        subs    x9, x9, #\tail
        b.ne    6b
      .endif
    .endif
        add     x0, x0, x5, lsl #5
        b       4b
8:
    .if \short
        mov     x7, x1
9:      TILE_4  10, \form
        add     x12, x12, #160
        add     x7, x7, x6
        subs    x4, x4, #10
        b.ne    9b
    .endif
    .ifnb \core
        RESTORE_GENERAL
    .endif
        RESTORE_VECTORS
        ret
ENDFUNC sgemm_small_kernel_armv8_\name
.endm

//      name                    form   full  tail  4 rows
SMALL   m8n10,                  ADD,   1,    0,    0
SMALL   m8n10_first,            FIRST, 1,    0,    0
SMALL   m8n6,                   ADD,   1,    6,    0
SMALL   m8n6_first,             FIRST, 1,    6,    0
SMALL   m8n4_,                  ADD,   1,    4,    0
SMALL   m8n4_first,             FIRST, 1,    4,    0
SMALL   m4n10,                  ADD,   1,    0,    1
SMALL   m4n10_first,            FIRST, 1,    0,    1
SMALL   m8n6_tg,                ADD,   0,    6,    0
SMALL   m8n4_tg,                ADD,   0,    4,    0
.macro IN_ORDER core, hidden
SMALL   m8n10_\core,            ADD,   1,    0,    0,      \core, \hidden
SMALL   m8n10_\core\()_first,   FIRST, 1,    0,    0,      \core, \hidden
SMALL   m8n6_\core,             ADD,   1,    6,    0,      \core, \hidden
SMALL   m8n6_\core\()_first,    FIRST, 1,    6,    0,      \core, \hidden
SMALL   m8n4_\core,             ADD,   1,    4,    0,      \core, \hidden
SMALL   m8n4_\core\()_first,    FIRST, 1,    4,    0,      \core, \hidden
SMALL   m4n10_\core,            ADD,   1,    0,    1,      \core, \hidden
SMALL   m4n10_\core\()_first,   FIRST, 1,    0,    1,      \core, \hidden
.endm
IN_ORDER a53
IN_ORDER a55, .hidden
