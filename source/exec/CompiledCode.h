/* For program code that is written in C. The registers must be the same as in EnterClumpCode, so change both
   together. */
#pragma once
#ifdef __cplusplus
#error "For the C sources of program code only"
#endif

struct DSHeader;
struct QElement;

register struct DSHeader* gDataSpace __asm__("r29");
register volatile int* gSliceCounter __asm__("r28");   /* 0: return to the scheduler at the next yield point */
register struct QElement* gElement __asm__("r27");     /* also passed as a clump's first argument */
register unsigned gArgument __asm__("r26");
register char* gStack __asm__("r1");                   /* start of the innermost stack frame, which contains the address of the next one */

/* These macros access fields of the thread's context (EContext), which also contains the slice counter. Code
   that continues with another clump without returning to the scheduler sets gRunning. It may do so only while
   no observer follows the clumps. If that clump belongs to another unit, there must also be no other stack
   frame between the code's own and that of the scheduler loop. */
#define OF_THREAD(Type, place) (*(volatile Type*)((char*)gSliceCounter + (place)))
#define gContext ((struct EContext*)((char*)gSliceCounter - 24))
#define gSystem (*(struct PrEQ**)((char*)gSliceCounter - 20))
#define gRunning OF_THREAD(struct QElement*, -8)
#define gSubroutineCaller OF_THREAD(struct QElement*, -4)
#define gReady OF_THREAD(struct QElement*, 72)           /* the clump that it runs next; null if the queue decides */
#define gKeepsReady OF_THREAD(int, 76)                   /* 0: the loop needs to see each clump */
#define gWaiting (*(volatile int*)((char*)gSystem + 76)) /* not 0: clumps or occurrences wait for a thread of the system */
#define RUNNING_OF(runner) (*(struct QElement* volatile*)((char*)(runner) + 16))  /* what another thread runs */
#define gHasCalled OF_THREAD(unsigned char, 90)  /* the scheduler loop continues with gRunning at once */
#define gIsObserved OF_THREAD(unsigned char, 91)
#define gLoopFrame OF_THREAD(char*, 92)

/* Where a clump continues when it is scheduled again; 0 if it has finished. */
typedef void* ResumePoint;

/* The engine's routine with this category and number. Example of a declaration: int RT_ROUTINE(5, 1)(double); */
#define RT_ROUTINE(category, number) rt_##category##_##number
