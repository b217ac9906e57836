/* A clump of a unit that was compiled for measuring: it counts two nodes. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

/* Round decrements left before it tests it, so left has to start at 1 or more: with 2, the first
   run yields to itself and the second sets ended. */
struct Data { volatile int left, ended; int mode; };
#define DATA ((struct Data*)gDataSpace->variableStore)

void* RT_ROUTINE(95, 0)(void*, int);
void RT_ROUTINE(95, 1)(void*, int, int);
void RT_ROUTINE(95, 2)(void*, int, int);
#define Init RT_ROUTINE(95, 0)
#define Begin RT_ROUTINE(95, 1)
#define End RT_ROUTINE(95, 2)

ResumePoint Round(struct QElement* element)
{
    void* const results = gDataSpace->profilerResults;
    /* Index 0 spans the round and index 1 each pass of the loop. Both are closed before the clump
       yields, so no measurement is open between rounds. */
    Begin(results, 0, DATA->mode);
    for (int i = 0; i < 2; i++) {
        Begin(results, 1, 0);
        End(results, 1, 0);
    }
    End(results, 0, DATA->mode);
    if (--DATA->left)
        return Round;
    DATA->ended = 1;
    return 0;
}

ResumePoint Profiled(struct QElement* element)
{
    Init(gDataSpace->profilerResults, 0);
    Init(gDataSpace->profilerResults, 1);
    return Round;
}
