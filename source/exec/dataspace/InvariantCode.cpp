#include "exec/dataspace/InvariantCode.h"
#include "core/threads/Lock.h"
#include "core/threads/ThThread.h"
#include "exec/ClumpCode.h"
#include "exec/calls/SynchGo.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/running/RunStage.h"
#include "exec/systems/EContext.h"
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

static void Forget(DataSpace* dataSpace)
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

static bool IsRunning(const DSHeader* header) { return __atomic_load_n(&header->invariantRunning, __ATOMIC_ACQUIRE); }

thread_local bool tWasInvariantCodeStopped;

static void EndWait(DataSpace* dataSpace)
{
    tWasInvariantCodeStopped |= dataSpace->Header()->invariantElement.stage == kStageFailed;
    Forget(dataSpace);
}

bool KQRunInvariantCode(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (!HasInvariantCodeToRun(header))
        return true;
    EContext* const runner = header->isSubroutine ? GetCurrentECTX() : nullptr;
    if (header->isSubroutine && !runner)
        return true;  // only a thread of an execution system can run the code
    if (IsRunning(header))  // for another unit that needs its results
        return header->isSubroutine || GetCurrentQElement() == &header->invariantElement;  // true: this thread runs it itself
    Note(dataSpace);
    header->invariantRunning = 1;
    header->invariantElement.stage = kStageStart;
    header->invariantElement.resumePoint = reinterpret_cast<void*>(Skidoodle);
    if (runner) {
        SynchGo(runner, header, kSynchGoInvariant);
        EndWait(dataSpace);
        return true;
    }
    StartThreadsForUsedPriorities(ExecUnits().KQPriority(header->unit));
    EnQRunQ(&header->invariantElement);
    return false;
}

bool KQInvariantCodeDone(DataSpace* dataSpace)
{
    const DSHeader* const header = dataSpace->Header();
    if (IsRunning(header))
        return false;
    EndWait(dataSpace);
    return true;
}
