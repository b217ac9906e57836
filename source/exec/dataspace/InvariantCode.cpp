#include "exec/dataspace/InvariantCode.h"
#include "context/ContextApi.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "exec/ClumpCode.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SynchGo.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/running/RunStage.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecQ.h"

int32_t gRunKQInvariantCodeEnabled = 1;

// Guards all objects of GettingReady, and the beginnings of invariant code: several threads may reserve units at the same time.
static constinit Lock<"invariant code"> gLock;

static bool IsRunning(const DSHeader* header) { return __atomic_load_n(&header->invariantRunning, __ATOMIC_ACQUIRE); }

// -- Runs and reservations that get ready

constinit GettingReady* GettingReady::s_latest = nullptr;

GettingReady::GettingReady(Purpose purpose) : m_purpose(std::move(purpose))
{
    const std::lock_guard guard(gLock);
    m_next = std::exchange(s_latest, this);
}

GettingReady::~GettingReady()
{
    const std::lock_guard guard(gLock);
    GettingReady** place = &s_latest;
    while (*place != this)
        place = &(*place)->m_next;
    *place = m_next;
}

template <class Test> GettingReady* GettingReady::Find(Test test)
{
    GettingReady* each = s_latest;
    while (each && !test(*each))
        each = each->m_next;
    return each;
}

bool GettingReady::WasStopped() const
{
    const std::lock_guard guard(gLock);
    return m_wasStopped;
}

MgErr GettingReady::Error() const
{
    const std::lock_guard guard(gLock);
    return m_needsStuckCode ? kWrongStateErr : m_wasStopped ? kStoppedErr : kNoErr;
}

GettingReady* GettingReady::Current()
{
    const std::lock_guard guard(gLock);
    GettingReady* const latest = Find([](const GettingReady& each) { return each.m_thread == ThThreadGetCurrent(); });
    return latest && !latest->m_awaited ? latest : nullptr;
}

bool GettingReady::IsRun(const DataSpace* dataSpace)
{
    const std::lock_guard guard(gLock);
    return Find([=](const GettingReady& each) { return each.m_purpose.run == dataSpace; });
}

bool GettingReady::IsRef(uint32_t ref)
{
    const std::lock_guard guard(gLock);
    return Find([=](const GettingReady& each) { return each.m_purpose.ref == ref; });
}

bool GettingReady::IsNeeded(OrNull<const DataSpace*> code)
{
    return Find([=](const GettingReady& each) { return each.m_awaited == code && !each.m_wasStopped; });
}

template <class Test> void GettingReady::Stop(Test test)
{
    DataSpace* code = nullptr;
    {
        const std::lock_guard guard(gLock);
        GettingReady* const stopped = Find(test);
        if (!stopped)
            return;
        stopped->m_wasStopped = true;
        if (stopped->m_awaited != stopped->m_purpose.run && !IsNeeded(stopped->m_awaited))
            code = stopped->m_awaited;
    }
    if (code)
        ContextResetDataSpace(code, 0);
}

void GettingReady::StopRun(const DataSpace* dataSpace)
{
    Stop([=](const GettingReady& each) { return each.m_purpose.run == dataSpace; });
}

void GettingReady::StopRef(uint32_t ref)
{
    Stop([=](const GettingReady& each) { return each.m_purpose.ref == ref; });
}

void GettingReady::StopAllThatNeed(const DataSpace* code)
{
    const std::lock_guard guard(gLock);
    for (GettingReady* each = s_latest; each; each = each->m_next)
        each->m_wasStopped |= each->m_awaited == code;
}

// -- Their code

// The thread may find out late that the code has ended: its message loop may have begun another wait.
DataSpace* GetInvariantDataSpace()
{
    const std::lock_guard guard(gLock);
    const GettingReady* const latest = GettingReady::Find([](const GettingReady& each) {
        return each.m_awaited && IsRunning(each.m_awaited->Header()) && each.m_thread == ThThreadGetCurrent();
    });
    return latest ? latest->m_awaited : nullptr;
}

static bool HasInvariantCodeToRun(const DSHeader* header)
{
    return gRunKQInvariantCodeEnabled && !header->callerWord && header->invariantCode && header->reservationCount && header->invariantMayEnter;
}

// Whether this thread is inside the code, which can't end while it waits.
bool GettingReady::IsInsideOf(const DataSpace* code)
{
    const DSHeader* const header = code->Header();
    const auto runsHere = [=](const GettingReady& each) { return each.m_awaited == code && each.m_thread == ThThreadGetCurrent() && each.m_hasBegunCode; };
    return header->isSubroutine ? Find(runsHere) != nullptr : GetCurrentQElement() == &header->invariantElement;
}

// Clients try again and again to reach a unit that never gets ready. Each wait would be inside the one before, until the stack is full. If
// several clients take turns, one of them always waits, so the code isn't even stopped.
bool GettingReady::IsRefused(const DataSpace* code)
{
    constexpr int32_t kMostGivenUp = 50;
    const bool isStuck = code->Header()->invariantElement.isBeingStopped && IsStuck(code);
    if (!isStuck && (!IsRunning(code->Header()) || CountGivenUp(code) < kMostGivenUp))
        return false;
    const std::lock_guard guard(gLock);
    return m_needsStuckCode = m_wasStopped = true;
}

// Counts this thread's waits for the code that only remain on its stack. No other thread can end them meanwhile.
int32_t GettingReady::CountGivenUp(const DataSpace* code)
{
    const auto waitAfter = [=](const GettingReady* former) {
        const std::lock_guard guard(gLock);
        GettingReady* each = former ? former->m_next : s_latest;
        while (each && !(each->m_awaited == code && each->m_thread == ThThreadGetCurrent()))
            each = each->m_next;
        return each;
    };
    int32_t count = 0;
    for (const GettingReady* wait = waitAfter(nullptr); wait; wait = waitAfter(wait))
        count += wait->IsGivenUp();
    return count;
}

// Several threads may need the code at the same time, and each may find out late that it has ended. Only one of them runs it.
GettingReady::Turn GettingReady::TakeTurn(DataSpace* code)
{
    DSHeader* const header = code->Header();
    const ThMutexHolder holder(header->entry.rights);  // a reset looks at the element's state
    const std::lock_guard guard(gLock);
    const bool isRunning = IsRunning(header);
    if (isRunning ? IsInsideOf(code) : header->invariantElement.stage == kStageFinish)
        return Turn::kNothingToDo;
    m_awaited = code;
    m_hasBegunCode = !isRunning;
    if (isRunning)
        return Turn::kWaits;
    header->invariantRunning = 1;
    header->invariantElement.state = kQEStartedByGo;  // from now on it can be stopped, also before a thread begins it
    header->invariantElement.stage = kStageStart;
    header->invariantElement.resumePoint = reinterpret_cast<void*>(Skidoodle);
    return Turn::kBegins;
}

static bool HasPrepared(const DSHeader* header) { return !IsRunning(header) && header->invariantElement.stage == kStageFinish; }
bool NeedsInvariantCode(const DSHeader* header) { return header->invariantCode && !HasPrepared(header); }

void ForgetInvariantResults(DSHeader* header)
{
    if (!IsRunning(header))
        header->invariantElement.stage = kStageStart;
}

bool KQRunInvariantCode(DataSpace* dataSpace, GettingReady& ready)
{
    DSHeader* const header = dataSpace->Header();
    EContext* const runner = header->isSubroutine ? GetCurrentECTX() : nullptr;
    const bool canRun = HasInvariantCodeToRun(header) && (runner || !header->isSubroutine);  // a subroutine's code needs a thread of an execution system
    const GettingReady::Turn turn = canRun && !ready.IsRefused(dataSpace) ? ready.TakeTurn(dataSpace) : GettingReady::Turn::kNothingToDo;
    if (!canRun && !IsRunning(header))
        header->invariantElement.stage = kStageFinish;
    if (turn != GettingReady::Turn::kBegins)
        return turn == GettingReady::Turn::kNothingToDo;
    if (runner) {
        SynchGo(runner, header, kSynchGoInvariant);
        ready.EndWait();
        return true;
    }
    StartThreadsForUsedPriorities(ExecUnits().KQPriority(header->unit));
    EnQRunQ(&header->invariantElement);
    return false;
}

void GettingReady::EndWait()
{
    const std::lock_guard guard(gLock);
    m_awaited = nullptr;
}

bool GettingReady::IsGivenUp() const { return WasStopped() || (m_purpose.isAwaited && !m_purpose.isAwaited()); }

// Returns whether it doesn't wait for the code any more, which goes on for others.
bool GettingReady::LeavesCode()
{
    if (!WasStopped() && IsGivenUp())
        Stop([this](const GettingReady& each) { return &each == this; });
    const std::lock_guard guard(gLock);
    return m_wasStopped && IsNeeded(m_awaited);
}

bool KQInvariantCodeDone(DataSpace* dataSpace, GettingReady& ready)
{
    const DSHeader* const header = dataSpace->Header();
    if (IsRunning(header) && !ready.LeavesCode())
        return false;
    ready.EndWait();
    const bool wasStoppedForOthers = header->invariantElement.stage == kStageFailed && !ready.WasStopped();
    return !wasStoppedForOthers || KQRunInvariantCode(dataSpace, ready);
}
