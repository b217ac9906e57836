#include "watched.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint TakeTriple(struct QElement* element)
{
    if (!IsStopped())
        Set_result(Triple_threefold);
    return After_Triple(End);
}

static ResumePoint CallTriple(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Triple(Double_twofold, TakeTriple); }
static ResumePoint BehindDouble(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Triple(CallTriple); }
static ResumePoint TakeDouble(struct QElement* element) { return After_Double(BehindDouble); }
static ResumePoint CallDouble(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Double(given, TakeDouble); }
static ResumePoint BehindBegin(struct QElement* element) { return IsStopped() ? RunIsDone() : At_Double(CallDouble); }

static ResumePoint Begin(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    given = Get_number();
    return After_Begin(BehindBegin);
}

ResumePoint Main(struct QElement* element) { return At_Begin(Begin); }
