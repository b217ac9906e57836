#include "callsadds.h"

/* The order is that of the values of way; Main takes any value it does not name as kSub. */
enum { kPlain, kOwn, kPooled, kSub };

static ResumePoint Finish(int total)
{
    Set_total(total);
    return RunIsDone();
}

/* Each routine is its own resume point. With 3 rounds, left is passed as 2, 1 and 0. */
#define CALL_AGAIN(Way) \
    static ResumePoint Again##Way(struct QElement* element) { return --left >= 0 && !IsStopped() ? Call_##Way(left, 1, Again##Way) : Finish(Way##_total); }
CALL_AGAIN(Plain)
CALL_AGAIN(Own)
CALL_AGAIN(Pooled)
CALL_AGAIN(Sub)

ResumePoint Main(struct QElement* element)
{
    left = Get_rounds();
    switch (Get_way()) {
    case kPlain: return AgainPlain(element);
    case kOwn: return AgainOwn(element);
    case kPooled: return AgainPooled(element);
    default: return AgainSub(element);
    }
}
