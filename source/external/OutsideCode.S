# How program code enters the code of a node, and how exceptions come out of code that was loaded. OutsideCode.cpp does the rest.

    .machine ppc
    .text

# Calls r3 with r4. Exceptions may come through code that has no tables which say where it keeps its caller's registers: so they are here.
#define FRAME_CR    8
#define FRAME_GPRS  12                      /* r14 to r31 */
#define FRAME_FPRS  88                      /* f14 to f31 */
#define FRAME_SIZE  240
    .globl CallKeepingRegisters
    .type CallKeepingRegisters, @function
    .balign 16
CallKeepingRegisters:
    .cfi_startproc
    mflr 0
    stw 0, 4(1)
    stwu 1, -FRAME_SIZE(1)
    mfcr 0
    stw 0, FRAME_CR(1)
    .cfi_def_cfa_offset FRAME_SIZE
    .cfi_offset 65, 4                       # the link register
    .cfi_offset 70, FRAME_CR - FRAME_SIZE
    .irp r, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31
    stw \r, FRAME_GPRS + (\r - 14) * 4(1)
    .cfi_offset \r, FRAME_GPRS + (\r - 14) * 4 - FRAME_SIZE
    stfd \r, FRAME_FPRS + (\r - 14) * 8(1)
    .cfi_offset 32 + \r, FRAME_FPRS + (\r - 14) * 8 - FRAME_SIZE
    .endr
    mtctr 3
    mr 3, 4
    bctrl
    addi 1, 1, FRAME_SIZE                   # the code has kept the registers
    .cfi_def_cfa_offset 0
    lwz 0, 4(1)
    mtlr 0
    blr
    .cfi_endproc
    .size CallKeepingRegisters, . - CallKeepingRegisters

# Like the routine in r11 for whoever calls it.
    .globl EnterNode
    .type EnterNode, @function
    .balign 16
EnterNode:
    .cfi_startproc
    mflr 0
    stw 0, 4(1)
    stwu 1, -48(1)
    .cfi_def_cfa_offset 48
    .cfi_offset 65, 4                       # the link register
    .irp r, 3,4,5,6,7,8,9,10
    stw \r, 8 + (\r - 3) * 4(1)
    .endr
    mr 3, 11
    addi 4, 1, 8
    lwz 5, 0(1)
    bl CallNode
    addi 1, 1, 48
    .cfi_def_cfa_offset 0
    lwz 0, 4(1)
    mtlr 0
    blr
    .cfi_endproc
    .size EnterNode, . - EnterNode

# Calls r3 with the eight words at r4 in registers, and the r6 words at r5 behind them.
    .globl CallByWords
    .type CallByWords, @function
    .balign 16
CallByWords:
    .cfi_startproc
    mflr 0
    stw 0, 4(1)
    stwu 1, -16(1)
    .cfi_def_cfa_offset 16
    .cfi_offset 65, 4
    stw 31, 8(1)
    .cfi_offset 31, -8
    mr 31, 1
    slwi 7, 6, 2
    addi 7, 7, 8 + 15
    rlwinm 7, 7, 0, 0, 27                   # a multiple of 16
    neg 7, 7
    stwux 1, 1, 7
    .cfi_escape 0x0F, 4, 0x71, 0, 0x06, 0x06  # two frames up: nobody knows r31 behind such code
    mtctr 3
    mr 11, 4
    cmpwi 6, 0
    addi 5, 5, -4
    addi 8, 1, 4
    beq 2f
1:  lwzu 0, 4(5)
    stwu 0, 4(8)
    addic. 6, 6, -1
    bne 1b
2:  .irp r, 3,4,5,6,7,8,9,10
    lwz \r, (\r - 3) * 4(11)
    .endr
    bctrl
    mr 1, 31
    .cfi_def_cfa 1, 16
    lwz 31, 8(1)
    addi 1, 1, 16
    .cfi_def_cfa_offset 0
    lwz 0, 4(1)
    mtlr 0
    blr
    .cfi_endproc
    .size CallByWords, . - CallByWords

    .section .note.GNU-stack, "", @progbits
