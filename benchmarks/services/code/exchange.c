/* Two clumps that send each other a number through two queues. */
#include "exec/CompiledCode.h"
#include "exec/dataspace/DSHeader.h"

struct Exchange {
    volatile int left, ended;
    unsigned there, back;
    int sent, received;
    unsigned waits[2][15];
};
#define EXCHANGE ((struct Exchange*)gDataSpace->variableStore)

enum { kGoesOn = 1170, kAtBack = 2 };
int RT_ROUTINE(97, 0)(struct QElement*, unsigned queue, int place, void* datum, int milliseconds, void* wait);
int RT_ROUTINE(97, 1)(struct QElement*, unsigned queue, void* datum, int milliseconds, void* wait, int preview);

static ResumePoint Take(struct QElement* element, unsigned queue, int* datum, void* wait, ResumePoint (*next)(struct QElement*))
{
    element->resumePoint = next;
    const int result = RT_ROUTINE(97, 1)(element, queue, datum, -1, wait, 0);
    if (result && result != kGoesOn)
        EXCHANGE->ended = 1;  /* the queue has gone */
    return result == kGoesOn ? next : 0;
}

ResumePoint Ask(struct QElement* element);

static ResumePoint Answered(struct QElement* element)
{
    EXCHANGE->left -= 2;
    return EXCHANGE->left > 0 ? Ask : 0;
}

ResumePoint Ask(struct QElement* element)
{
    RT_ROUTINE(97, 0)(element, EXCHANGE->there, kAtBack, &EXCHANGE->sent, -1, EXCHANGE->waits[0]);
    return Take(element, EXCHANGE->back, &EXCHANGE->sent, EXCHANGE->waits[0], Answered);
}

ResumePoint Answer(struct QElement* element);

static ResumePoint Asked(struct QElement* element)
{
    RT_ROUTINE(97, 0)(element, EXCHANGE->back, kAtBack, &EXCHANGE->received, -1, EXCHANGE->waits[1]);
    return Answer;
}

ResumePoint Answer(struct QElement* element) { return Take(element, EXCHANGE->there, &EXCHANGE->received, EXCHANGE->waits[1], Asked); }
