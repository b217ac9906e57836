/* Routines of program code that are called like C functions, and one that Skidoodle calls to end a clump. */
#include "exec/CompiledCode.h"

struct DSHeader { void* (**procedures)(struct DSHeader*, unsigned); };

ResumePoint RT_ROUTINE(99, 2)(unsigned);

ResumePoint EndsBySkidoodle(struct QElement* element)
{
    return RT_ROUTINE(99, 2)(gArgument + 1);
}

/* Sums its eight arguments, the data space and the extra value, and overwrites the registers that a callee has to save. */
__asm__(
    ".globl Called\n"
    "Called: mflr 0\n"
    "stw 0, 4(1)\n"
    "li 11, 1000\n"
    "bl rt_99_3\n"
    "add 3, 29, 26\n"
    "add 3, 3, 4\n"
    "add 3, 3, 10\n"
    "li 14, -1\n"
    "li 29, -1\n"
    "fsub 14, 14, 14\n"
    "fsub 31, 31, 31\n"
    "li 4, -1\n"
    "b rt_99_4\n");

/* Breaks the calling convention: doesn't restore the registers that a callee has to save. */
ResumePoint Spoil(struct QElement* element)
{
    __asm__ volatile("li 30, -1\n\tli 31, -1");
    return 0;
}
