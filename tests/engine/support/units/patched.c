#include "patched.h"

/* An address, and its distance from here; the engine writes the address. */
__asm__(".section .rodata\n.balign 4\n.globl nearTwice\nnearTwice: .long 0\n.long Twice - .\n"
        ".globl nearWord\nnearWord: .long 0\n.long secret - .\n.previous");
extern int (*const volatile nearTwice)(int);
extern const int* const volatile nearWord;

/* This branch is never run: the engine can only write a branch that would be right if the code lay near 0. */
__asm__(".text\n.balign 4\n.globl branch\nbranch: bca 12, 2, Twice\nblr\n.previous");
extern const volatile unsigned branch;

int Twice(int number) { return 2 * number; }
int secret = 4711;

/* Its two halves are in neighbouring instructions, which the line "paired" makes a pair. */
static const int* PairedAddress(void)
{
    const int* address;
    __asm__("lis %0, secret@ha\n\taddi %0, %0, secret@l" : "=b"(address));
    return address;
}

enum { kWrongFunction = 1, kWrongWord = 2, kWrongBranch = 4, kWrongPair = 8 };

ResumePoint Main(struct QElement* element)
{
    const unsigned place = (unsigned)Twice;
    Set_wrong((nearTwice != Twice) * kWrongFunction | (nearWord != &secret || *nearWord != 4711) * kWrongWord |
              ((branch & 0xFFFC) != (place & 0xFFFC)) * kWrongBranch | (PairedAddress() != nearWord) * kWrongPair);
    Set_twice(nearTwice(Get_number()));
    return RunIsDone();
}
