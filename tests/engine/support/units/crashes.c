#include "unitfile/Files.h"
#include "crashes.h"

static int Nest(volatile int* outer)
{
    volatile int own[64];
    own[0] = *outer + 1;
    return own[0] ? Nest(own) + own[0] : 0;
}

static void CrashBy(char letter)
{
    volatile int first = 0;
    if (letter == 'w')  /* writes to an address without memory */
        *(volatile int*)nowhere = 1;
    else if (letter == 'n')  /* calls itself without end */
        Nest(&first);
    else if (letter == 'i')  /* illegal instruction */
        __asm__ volatile(".long 0");
    else if (letter == 't')
        __builtin_trap();
    else if (letter == 'd')  /* divides by zero */
        block /= first;
    else if (letter == 'r')  /* reads the length of an empty text */
        block = (*none)->cnt;
    else if (letter == 'u')  /* unaligned number that clumps share */
        __atomic_add_fetch((int*)(block + 1), 1, __ATOMIC_RELAXED);
    else if (letter == 's')  /* loses its stack, and calls the engine */
        __asm__ volatile("li 1, 64");
    else if (letter == 'o')  /* overwrites the pointer to its own unit */
        *(volatile int*)(gDataSpace->unit = (Gexon*)nowhere) = 1;
    DSDisposePtr((void*)block);
    DSDisposePtr((void*)block);  /* freed twice */
}

ResumePoint Crash(struct QElement* element)
{
    SetPath(&file, "/c/crash.txt");
    (void)ReadText(file, kind);
    block = (unsigned)DSNewPClr(8);
    CrashBy((*kind)->str[0]);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Start_Crash();
    return 0;
}
