// Services for compiled code: it asks about its thread and its data space, and waits for occurrences.
#include "core/DebugStream.h"
#include "core/signals/StoppableWait.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <utility>

static QElement* FindElement(DSHeader* dataSpace, uint32_t index)
{
    switch (index) {
    case 0: return nullptr;
    case kQEGo: return &dataSpace->goElement;
    case kQEInvariant: return &dataSpace->invariantElement;
    case kQECallee: return &dataSpace->entry.callee;
    }
    // The subtraction is unsigned, so an index below kQEFirstClump that no case handles wraps to a
    // huge value and fails the range check, giving null.
    index -= kQEFirstClump;
    return index < dataSpace->clumpCount ? &dataSpace->clumps[index] : nullptr;
}

QElement* QEFromIdx(DSHeader* dataSpace, uint32_t clumpIndex)
{
    QElement* clump = FindElement(dataSpace, clumpIndex);
    // A mismatch is only reported, and the clump is still returned. Callers that need certainty
    // compare the result, as QEIsValid does.
    if (clump && clump->index != clumpIndex)
        DBG_REPORT(kDWarn, "wacky qeIndex in QEFromIdx");
    return clump;
}

void* GetSetJQInfo(int32_t selector, OrNull<void*> value) noexcept
{
    EContext* runner = GetCurrentECTX();
    if (!runner)
        return nullptr;
    // Selectors 0, 1 and 3 work through this pointer and give null while it is unset. Selector 2
    // replaces the pointer itself, whereas 1 swaps the value it points to and returns the old one.
    void** slot = runner->information;
    switch (selector) {
    case 0: return slot ? *slot : nullptr;
    case 1: return slot ? std::exchange(*slot, value) : nullptr;
    case 2: return runner->information = static_cast<void**>(value);
    case 3: return slot ? slot + 1 : nullptr;
    case 4: return Component<IJQMain>::Get().GetJQInternalStructRect();
    }
    return nullptr;
}

static constexpr uint32_t kBetweenSteps = 1000, kLongestStep = 11'000;
static Shared<ClockTime> gLastStepsEnd;

static uint32_t LastStepsLeft(ClockTime end)
{
    // Once `end` has passed, the unsigned difference wraps to a huge number, which the limit turns
    // into 0. With `end` at 5000, the time 4000 gives 1000, and 5001 gives 0.
    const uint32_t left = end - MilliSecs();
    return left <= kLongestStep ? left : 0;
}
bool HaveStoppedLastSteps() { return LastStepsLeft(gLastStepsEnd) > 0; }

static void NoteLastStep(uint32_t milliseconds)
{
    // The cap keeps the result within what LastStepsLeft accepts: 500 gives 1500, and 20000 gives
    // 11000.
    const uint32_t left = std::min(milliseconds + kBetweenSteps, kLongestStep);
    // The end is only ever moved later. If another thread changes it first, the loop reads it
    // again and stops if that end is late enough.
    for (ClockTime end = gLastStepsEnd; LastStepsLeft(end) < left && !gLastStepsEnd.Replace(end, MilliSecs() + left);)
        end = gLastStepsEnd;
}

MgErr OnOccurrenceWithTimeoutForExec(uint32_t handler, Bool32 reset, int32_t timeoutMs, OrNull<QElement*> clump)
{
    // Timeouts of 0, 1 or less aren't noted, nor are waits on behalf of a clump.
    if (!clump && timeoutMs > 1)
        NoteLastStep(uint32_t(timeoutMs));
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, clump ? clump : GetCurrentQElement());
    return OnOccurrenceOrStop(handler, reset, StopMarkOf(clump), timeoutMs);
}

MgErr OnOccurrenceAndOccurAtTimeForExec(uint32_t handler, Bool32 reset, uint32_t occurrenceOrNone, ClockTime time, QElement* clump)
{
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, clump);
    const MgErr err = OnOccurrenceOrStop(handler, reset, StopMarkOf(clump));
    // The next occurrence is scheduled only after the wait has succeeded, so a stopped or failed
    // wait leaves none pending from this call.
    return err || !occurrenceOrNone ? err : OccurAtTime(occurrenceOrNone, time);
}

void MarkExecSystem(Gexon* unit)
{
    IExecKQ& units = ExecUnits();
    const int32_t priority = units.KQPriority(unit);
    if (IsRunnableKQType(units.KQType(unit)) && priority != kSubroutinePriority)  // subroutines run on their caller's thread
        MarkESystemUsed(priority, units.KQPrefEClass(unit));
}
