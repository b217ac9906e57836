/* Included by program code that is written in C. It agrees with EnterClumpCode on the registers: change both. */
#pragma once
#ifdef __cplusplus
#error "For the C sources of program code only"
#endif

struct DSHeader;
struct QElement;

register struct DSHeader* gDataSpace __asm__("r29");
register volatile int* gSliceCounter __asm__("r28");   /* 0: return to the scheduler at the next yield point */
register struct QElement* gElement __asm__("r27");     /* also a clump's first argument */
register unsigned gArgument __asm__("r26");
register char* gStack __asm__("r1");                   /* where the innermost frame begins, with the address of the next one */

/* The counter is part of the thread's context, EContext. Code that goes on with another clump by itself changes the first, and may do so
   only where nobody watches who runs; with one of another unit only when nothing lies between it and the frame of the loop. */
#define OF_THREAD(Type, place) (*(volatile Type*)((char*)gSliceCounter + (place)))
#define gRunning OF_THREAD(struct QElement*, -8)
#define gHasCalled OF_THREAD(unsigned char, 90)  /* the loop is to go on with that clump at once */
#define gIsObserved OF_THREAD(unsigned char, 91)
#define gLoopFrame OF_THREAD(char*, 92)

/* Where a clump goes on when it is scheduled again; 0: it is done. */
typedef void* ResumePoint;

/* The engine's routine of that category and number: int RT_ROUTINE(5, 1)(double); */
#define RT_ROUTINE(category, number) rt_##category##_##number
