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
    bool hasBegunIt;  // the thread that waits; a subroutine's code then runs on it
    bool wasBeingStopped = false;  // when this wait began: that stop was for others
};
static constinit std::vector<InvariantRun> gRunning;

static bool IsRunning(const DSHeader* header) { return __atomic_load_n(&header->invariantRunning, __ATOMIC_ACQUIRE); }

// The thread may find out late that the code has ended: its message loop may have begun another wait.
DataSpace* GetInvariantDataSpace()
{
    const std::lock_guard guard(gLock);
    const auto latest = std::find_if(gRunning.rbegin(), gRunning.rend(), [](const InvariantRun& run) {
        return IsRunning(run.dataSpace->Header()) && run.waits == ThThreadGetCurrent();
    });
    return latest == gRunning.rend() ? nullptr : latest->dataSpace;
}

StartingRun* StartingRun::Find(const DataSpace* dataSpace)
{
    StartingRun* run = s_latest;
    while (run && run->m_dataSpace != dataSpace)
        run = run->m_outer;
    return run;
}

DataSpace* StartingRun::Stop()
{
    m_wasStopped = true;
    int32_t stopped = 0;
    for (const StartingRun* run = s_latest; run; run = run->m_outer)
        stopped += run->m_wasStopped && run->m_awaited == m_awaited;
    const std::lock_guard guard(gLock);
    return m_awaited && std::ranges::count(gRunning, m_awaited, &InvariantRun::dataSpace) == stopped ? m_awaited : nullptr;
}

static bool HasInvariantCodeToRun(const DSHeader* header)
{
    return gRunKQInvariantCodeEnabled && !header->callerWord && header->invariantCode && header->reservationCount && header->invariantMayEnter;
}

thread_local bool tWasInvariantCodeStopped;

// Returns false if the code has to run again, as a stop for others has ended it.
static bool EndWait(DataSpace* dataSpace)
{
    const std::lock_guard guard(gLock);
    const bool wasStopped = dataSpace->Header()->invariantElement.stage == kStageFailed;
    const auto own = std::find_if(gRunning.rbegin(), gRunning.rend(),
                                  [=](const InvariantRun& run) { return run.dataSpace == dataSpace && run.waits == ThThreadGetCurrent(); });
    const bool runsAgain = wasStopped && own != gRunning.rend() && own->wasBeingStopped;
    tWasInvariantCodeStopped |= wasStopped && !runsAgain;
    if (own != gRunning.rend())
        gRunning.erase(std::next(own).base());
    return !runsAgain;
}

// Whether this thread is inside the code, which can't end while it waits.
static bool IsInsideOf(const DataSpace* dataSpace)
{
    const DSHeader* const header = dataSpace->Header();
    const auto runsHere = [=](const InvariantRun& run) { return run.dataSpace == dataSpace && run.waits == ThThreadGetCurrent() && run.hasBegunIt; };
    return header->isSubroutine ? std::ranges::any_of(gRunning, runsHere) : GetCurrentQElement() == &header->invariantElement;
}

enum class Turn { kNothingToDo, kWaits, kBegins };

// Several threads may need the code at the same time, and each may find out late that it has ended. Only one of them runs it.
static Turn TakeTurn(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    const std::lock_guard guard(gLock);
    const bool isRunning = IsRunning(header);
    if (isRunning ? IsInsideOf(dataSpace) : header->invariantElement.stage == kStageFinish)
        return Turn::kNothingToDo;
    gRunning.push_back({dataSpace, ThThreadGetCurrent(), !isRunning, isRunning && IsStopped(header->invariantElement)});
    if (isRunning)
        return Turn::kWaits;
    header->invariantRunning = 1;
    header->invariantElement.stage = kStageStart;
    header->invariantElement.resumePoint = reinterpret_cast<void*>(Skidoodle);
    return Turn::kBegins;
}

void ForgetInvariantResults(DSHeader* header)
{
    if (!IsRunning(header))
        header->invariantElement.stage = kStageStart;
}

bool KQRunInvariantCode(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (!HasInvariantCodeToRun(header))
        return true;
    EContext* const runner = header->isSubroutine ? GetCurrentECTX() : nullptr;
    if (header->isSubroutine && !runner)
        return true;  // only a thread of an execution system can run the code
    const Turn turn = TakeTurn(dataSpace);
    if (turn != Turn::kBegins)
        return turn == Turn::kNothingToDo;
    if (runner) {
        SynchGo(runner, header, kSynchGoInvariant);
        (void)EndWait(dataSpace);
        return true;
    }
    StartThreadsForUsedPriorities(ExecUnits().KQPriority(header->unit));
    EnQRunQ(&header->invariantElement);
    return false;
}

bool KQInvariantCodeDone(DataSpace* dataSpace)
{
    if (IsRunning(dataSpace->Header()))
        return false;
    return EndWait(dataSpace) || KQRunInvariantCode(dataSpace);
}
