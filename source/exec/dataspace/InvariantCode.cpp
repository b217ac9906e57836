#include "exec/dataspace/InvariantCode.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "exec/ClumpCode.h"
#include "exec/calls/SynchGo.h"
#include "exec/calls/Turnstile.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/running/RunStage.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecQ.h"
#include <algorithm>
#include <vector>

int32_t gRunKQInvariantCodeEnabled = 1;

// Guards the runs of invariant code: several threads may reserve units at the same time.
static constinit Lock<"invariant code"> gLock;
struct InvariantRun {
    DataSpace* dataSpace;
    ThThread waits;
};
static constinit std::vector<InvariantRun> gRunning;

static void Note(DataSpace* dataSpace)
{
    const std::lock_guard guard(gLock);
    gRunning.push_back({dataSpace, ThThreadGetCurrent()});
}

void LeaveInvariantCode(DataSpace* dataSpace)
{
    const std::lock_guard guard(gLock);
    std::erase_if(gRunning, [=](const InvariantRun& run) { return run.dataSpace == dataSpace; });
}

DataSpace* GetInvariantDataSpace()
{
    const std::lock_guard guard(gLock);
    return gRunning.empty() ? nullptr : gRunning.back().dataSpace;
}

DataSpace* GetAwaitedInvariantDataSpace()
{
    const std::lock_guard guard(gLock);
    const auto latest = std::find_if(gRunning.rbegin(), gRunning.rend(), [](const InvariantRun& run) { return run.waits == ThThreadGetCurrent(); });
    return latest == gRunning.rend() ? nullptr : latest->dataSpace;
}

static bool HasInvariantCodeToRun(const DSHeader* header)
{
    return gRunKQInvariantCodeEnabled && !header->callerWord && header->invariantCode && header->reservationCount && header->invariantMayEnter;
}

bool IsUnprepared(const DSHeader* header)
{
    if (__atomic_load_n(&header->invariantElement.isBeingStopped, __ATOMIC_ACQUIRE) == 1)  // cleared after the lapse was recorded
        return true;
    return header->reservationLapsed == kLapsedUnprepared;
}

static void PrepareInvariantElement(DSHeader* header)
{
    header->invariantRunning = kInvariantRuns;
    header->reservationLapsed = kNoLapse;
    header->invariantElement.stage = kStageStart;
    header->invariantElement.resumePoint = reinterpret_cast<void*>(Skidoodle);
}

// The code has its turn from now on. If it took it only when it begins, calls could come first while all threads are busy.
void StartInvariantCode(DSHeader* header)
{
    PrepareInvariantElement(header);
    header->invariantElement.state = kQEStartedByGo;  // so that a stop finds it before it begins
    const Turnstile turnstile(header);
    if (turnstile.TryEnter(&header->invariantElement) || turnstile.IsInside(&header->invariantElement))
        turnstile.TakeOffMarks();
    EnQRunQ(&header->invariantElement);
}

static void StartNowOrAgain(DSHeader* header)
{
    const ThMutexHolder holder(header->entry.rights);
    if (header->invariantRunning)
        header->invariantRunning |= kInvariantRunsAgain;
    else
        StartInvariantCode(header);
}

bool KQRunInvariantCode(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (!HasInvariantCodeToRun(header))
        return true;
    EContext* const runner = header->isSubroutine ? GetCurrentECTX() : nullptr;
    if (header->isSubroutine && (!runner || header->invariantRunning))
        return true;  // only a thread of an execution system can run the code
    Note(dataSpace);
    if (runner) {
        PrepareInvariantElement(header);
        SynchGo(runner, header, kSynchGoInvariant);
        LeaveInvariantCode(dataSpace);
        return true;
    }
    StartThreadsForUsedPriorities(ExecUnits().KQPriority(header->unit));
    StartNowOrAgain(header);
    return false;
}

void StopInvariantCode(DataSpace* dataSpace)
{
    (void)CodeResetMsg(dataSpace, &dataSpace->Header()->invariantElement);
    RequestResetBreakOut();
}

bool KQInvariantCodeDone(DataSpace* dataSpace)
{
    if (dataSpace->Header()->invariantRunning)
        return false;
    LeaveInvariantCode(dataSpace);
    return true;
}
