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

/* Where a clump goes on when it is scheduled again; 0: it is done. */
typedef void* ResumePoint;

/* The engine's routine of that category and number: int RT_ROUTINE(5, 1)(double); */
#define RT_ROUTINE(category, number) rt_##category##_##number
