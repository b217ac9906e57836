# Entry into compiled program code. ClumpCode.h tells the contract.

# A frame: back chain, link-save word, what is named here, then the registers.
#define FRAME_CR    8
#define FRAME_ARGS  12                      /* eight argument words */
#define FRAME_GPRS  44                      /* r14 to r29 */
#define FRAME_FPRS  112                     /* f14 to f31 */
#define FRAME_SIZE  256

#define FRAME_LOOP    (FRAME_ARGS + 12)     /* where RunClumps saves its loop */
#define FRAME_COUNTER (FRAME_ARGS + 16)

#define LOOP_FRAME    116                   /* offset of loopFrame in EContext */
#define SLICE_COUNTER 24                    /* offset of slice in EContext */

    .machine ppc
    .text

    .macro SaveFloats base, offset
    .irp r, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31
    stfd \r, \offset + (\r - 14) * 8(\base)
    .endr
    .endm

    .macro RestoreFloats base, offset
    .irp r, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31
    lfd \r, \offset + (\r - 14) * 8(\base)
    .endr
    .endm

    .macro OpenFrame                        # r0 is free
    stwu 1, -FRAME_SIZE(1)
    mfcr 0
    stw 0, FRAME_CR(1)
    .irp r, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29
    stw \r, FRAME_GPRS + (\r - 14) * 4(1)
    .endr
    SaveFloats 1, FRAME_FPRS
    .endm

    .macro CloseFrameAndReturn              # r3 keeps the result
    RestoreFloats 1, FRAME_FPRS
    .irp r, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29
    lwz \r, FRAME_GPRS + (\r - 14) * 4(1)
    .endr
    lwz 0, FRAME_CR(1)
    mtcrf 0xff, 0
    addi 1, 1, FRAME_SIZE
    lwz 0, 4(1)
    mtlr 0
    blr
    .endm

    .macro Routine name
    .globl \name
    .type \name, @function
    .balign 16
\name:
    .endm

# Compiled code should preserve r30 and r31, but code whose own frame was overwritten does not.
    Routine EnterClumpCode
    mflr 0
    stw 0, 4(1)
    OpenFrame
    stw 30, FRAME_ARGS(1)
    stw 31, FRAME_ARGS + 4(1)
    bl JumpToClump                          # leaves the address of the next line as the way back
    lwz 30, FRAME_ARGS(1)
    lwz 31, FRAME_ARGS + 4(1)
    CloseFrameAndReturn
    .size EnterClumpCode, . - EnterClumpCode

# The clump may return plainly or through the frame's link-save word.
JumpToClump:
    mflr 0
    stw 0, 4(1)
    mtctr 3
    mr 29, 4
    mr 28, 5
    mr 27, 6
    mr 26, 7
    mr 3, 6
    bctr

# One frame for all clumps that a thread runs. It has the loop and its context, too: see EnterClumpCode.
    Routine RunClumps
    mflr 0
    stw 0, 4(1)
    OpenFrame
    stw 30, FRAME_ARGS(1)
    stw 31, FRAME_ARGS + 4(1)
    stw 3, FRAME_LOOP(1)
    lwz 5, 0(3)
    addi 0, 5, SLICE_COUNTER
    stw 0, FRAME_COUNTER(1)
    lwz 0, LOOP_FRAME(5)
    stw 0, FRAME_ARGS + 8(1)
    stw 1, LOOP_FRAME(5)
    mr 3, 4
1:  bl JumpToElement
    mr 4, 3
    lwz 3, FRAME_LOOP(1)
    bl NextElement
    cmpwi 3, 0
    bne 1b
    lwz 5, FRAME_LOOP(1)
    lwz 5, 0(5)
    lwz 0, FRAME_ARGS + 8(1)
    stw 0, LOOP_FRAME(5)
    lwz 30, FRAME_ARGS(1)
    lwz 31, FRAME_ARGS + 4(1)
    CloseFrameAndReturn
    .size RunClumps, . - RunClumps

JumpToElement:
    mflr 0
    stw 0, 4(1)
    lwz 12, 12(3)                           # the element's resume point
    lwz 29, 8(3)                            # its data space
    lwz 28, FRAME_COUNTER(1)
    mr 27, 3
    li 26, 0
    mtctr 12
    bctr

    Routine StdKQEntryHelper
    OpenFrame
    .irp r, 3,4,5,6,7,8,9,10
    stw \r, FRAME_ARGS + (\r - 3) * 4(1)
    .endr
    mr 29, 3
    mr 26, 11
    blr
    .size StdKQEntryHelper, . - StdKQEntryHelper

    Routine StdKQExitHelper
    .irp r, 4,5,6,7,8,9,10
    lwz \r, FRAME_ARGS + (\r - 3) * 4(1)
    .endr
    CloseFrameAndReturn
    .size StdKQExitHelper, . - StdKQExitHelper

    Routine Skidoodle
    stwu 1, -16(1)
    mr 4, 3
    mr 3, 29
    lwz 12, 0(29)                           # the procedure table
    lwz 12, 0(12)                           # its run procedure
    mtctr 12
    bctrl
    addi 1, 1, 16
    lwz 0, 4(1)
    mtlr 0
    blr
    .size Skidoodle, . - Skidoodle

    Routine SaveFR14ToFR31
    SaveFloats 3, 0
    blr
    .size SaveFR14ToFR31, . - SaveFR14ToFR31

    Routine RestoreFR14ToFR31
    RestoreFloats 3, 0
    blr
    .size RestoreFR14ToFR31, . - RestoreFR14ToFR31

    .section .note.GNU-stack, "", @progbits
