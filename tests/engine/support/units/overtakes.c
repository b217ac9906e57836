#include "overtakes.h"

enum { kBegun = 1, kTakesWord };

static int Length(struct LStr** text) { return text ? (*text)->cnt : 0; }

int ToPanel_word(struct DSHeader* dataSpace, struct LStr*** value) { return 0; }
int FromPanel_word(struct DSHeader* dataSpace, struct LStr*** value)
{
    const int isFirst = !Length(Get_word()) && !__atomic_exchange_n(&isTaking, 1, __ATOMIC_SEQ_CST);
    while (isFirst && !__atomic_load_n(&isNextSeen, __ATOMIC_SEQ_CST) && !IsStopped())
        RealWait(0, MilliSecs() + 1, MilliSecs(), 0);
    return 0;
}

static ResumePoint Tell(struct QElement* element)
{
    Set_last(Length(Get_word()));
    return ClumpIsDone(&running);
}
static ResumePoint Take(struct QElement* element) { return Length(Get_word()) || IsStopped() ? Tell : WaitFor(0, 1, Take); }

static ResumePoint SeeNext(struct QElement* element)
{
    if (!Length(Get_next()) && !IsStopped())
        return WaitFor(0, 1, SeeNext);
    Set_seen(Length(Get_word()));
    __atomic_store_n(&isNextSeen, 1, __ATOMIC_SEQ_CST);
    return ClumpIsDone(&running);
}
static ResumePoint SeeFirst(struct QElement* element)
{
    if (!__atomic_load_n(&isTaking, __ATOMIC_SEQ_CST) && !IsStopped())
        return WaitFor(0, 1, SeeFirst);
    Set_state(kTakesWord);
    return SeeNext;
}
ResumePoint Other(struct QElement* element)
{
    Set_state(kBegun);
    return SeeFirst(element);
}

ResumePoint Main(struct QElement* element)
{
    running = 2;
    isTaking = isNextSeen = 0;
    Start_Other();
    return Take(element);
}
