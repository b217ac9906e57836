#include "patched.h"

/* A place, and how far away from here it is; the engine writes the place. */
__asm__(".section .rodata\n.balign 4\n.globl nearTwice\nnearTwice: .long 0\n.long Twice - .\n"
        ".globl nearWord\nnearWord: .long 0\n.long secret - .\n.previous");
extern int (*const volatile nearTwice)(int);
extern const int* const volatile nearWord;

/* Never gets there: the engine can only say where the branch would lead if the code lay near 0. */
__asm__(".text\n.balign 4\n.globl branch\nbranch: bca 12, 2, Twice\nblr\n.previous");
extern const volatile unsigned branch;

int Twice(int number) { return 2 * number; }
int secret = 4711;

enum { kWrongFunction = 1, kWrongWord = 2, kWrongBranch = 4 };

ResumePoint Main(struct QElement* element)
{
    const unsigned place = (unsigned)Twice;
    Set_wrong((nearTwice != Twice) * kWrongFunction | (nearWord != &secret || *nearWord != 4711) * kWrongWord |
              ((branch & 0xFFFC) != (place & 0xFFFC)) * kWrongBranch);
    Set_twice(nearTwice(Get_number()));
    return RunIsDone();
}
