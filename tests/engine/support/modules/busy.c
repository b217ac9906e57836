/* An outside library whose thread uses the engine's memory and occurrences, whatever the engine is doing. */
#include <pthread.h>
#include <stdio.h>

void* DSNewHClr(unsigned size);
int DSSetHandleSize(void* handle, unsigned size);
int DSDisposeHandle(void* handle);
unsigned AllocOccur(void) __asm__("_Z10AllocOccurv");
int Occur(unsigned occurrence) __asm__("_Z5Occurj");
int DeallocOccur(unsigned occurrence) __asm__("_Z12DeallocOccurj");

static void* Work(void* argument)
{
    void* kept = 0;
    for (unsigned round = 0;; round++) {
        const unsigned occurrence = AllocOccur();
        kept = kept ? kept : DSNewHClr(1);
        if (!kept || DSSetHandleSize(kept, 1 + round % 1000) || DSDisposeHandle(DSNewHClr(round % 5000)))
            puts("the library lacks memory");
        Occur(occurrence);
        DeallocOccur(occurrence);
        if (round == 1000)
            puts("the library is busy");
    }
    return argument;
}

__attribute__((constructor)) static void Start(void)
{
    pthread_t thread;
    pthread_create(&thread, 0, Work, 0);
}
