/* Code that uses all registers that a function has to restore. */
#pragma once

#define USE_ALL_REGISTERS()                                                                                                                  \
    __asm__ volatile(".irp r, 14,15,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31\n\tli \\r, 1\n\t.endr" ::                               \
                         : "r14", "r15", "r16", "r17", "r18", "r19", "r20", "r21", "r22", "r23", "r24", "r25", "r26", "r27", "r28", "r29", \
                           "r30", "r31")
