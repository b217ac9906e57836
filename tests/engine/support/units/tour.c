#include "tour.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint TakeLast(struct QElement* element)
{
    if (!IsStopped())
        Set_result(Last_threefold);
    return After_Last(End);
}

static ResumePoint CallLast(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Last(Middle_result, TakeLast); }
static ResumePoint BehindMiddle(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Last(CallLast); }
static ResumePoint TakeMiddle(struct QElement* element) { return After_Middle(BehindMiddle); }
static ResumePoint CallMiddle(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Middle(First_threefold, TakeMiddle); }
static ResumePoint BehindFirst(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Middle(CallMiddle); }
static ResumePoint TakeFirst(struct QElement* element) { return After_First(BehindFirst); }
static ResumePoint CallFirst(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_First(Get_number(), TakeFirst); }
static ResumePoint BehindBegin(struct QElement* element) { return IsStopped() ? RunIsDone() : At_First(CallFirst); }
static ResumePoint Begin(struct QElement* element) { return IsStopped() ? RunIsDone() : After_Begin(BehindBegin); }

ResumePoint Main(struct QElement* element) { return At_Begin(Begin); }
