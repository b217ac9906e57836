/* A ring of clumps, of which one is always ready. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Ring { volatile int left; double value; };
#define RING ((struct Ring*)gDataSpace->variableStore)

int RT_ROUTINE(97, 0)(struct QElement*, int, int, int, struct QElement*);
#define CondSchedClmp RT_ROUTINE(97, 0)

static struct QElement* Next(struct QElement* element)
{
    struct QElement* clumps = gDataSpace->clumps;
    return element + 1 == clumps + gDataSpace->clumpCount ? clumps : element + 1;
}

/* Queues the next one and ends. */
ResumePoint Queued(struct QElement* element)
{
    RING->value += 1.5;
    if (--RING->left > 0)
        CondSchedClmp(Next(element), -1, 1, 1, element);
    return 0;
}

/* Goes on with the next one's code itself, as compiled code does where it can. */
ResumePoint Inline(struct QElement* element)
{
    for (;;) {
        struct QElement* next = Next(element);
        RING->value += 1.5;
        if (--RING->left <= 0)
            return 0;
        int how = CondSchedClmp(next, -1, 0, 1, element);
        if (how == 0)
            return 0;
        if (how == 2)
            return Inline;
        element = next;
    }
}
