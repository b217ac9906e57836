#include "exec/calls/ResetList.h"
#include "components/CodeEvents.h"
#include "components/IDebugger.h"
#include "components/IProbeRuntime.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "context/ContextApi.h"
#include "context/KQTypes.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Atomic.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "exec/calls/SynchGo.h"
#include "exec/calls/Turns.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/Shared.h"
#include <algorithm>
#include <atomic>
#include <vector>

namespace {

class ResetList {
public:
    bool Add(DataSpace* dataSpace)  // returns false if it was in the list already; throws std::bad_alloc
    {
        const std::lock_guard guard(m_lock);
        Entry* const known = Find(dataSpace);
        if (known)
            known->number = ++m_lastNumber;
        else
            m_entries.push_back({dataSpace, ++m_lastNumber, MilliSecs(), MilliSecs(), 0});
        m_count = m_entries.size();
        return !known;
    }
    bool Remove(DataSpace* dataSpace)
    {
        const std::lock_guard guard(m_lock);
        const bool removed = std::erase_if(m_entries, [=](const Entry& entry) { return entry.dataSpace == dataSpace; });
        m_count = m_entries.size();
        m_ended = m_ended + removed;
        return removed;
    }
    bool Contains(const DataSpace* dataSpace)
    {
        const std::lock_guard guard(m_lock);
        return Find(dataSpace);
    }
    std::vector<DataSpace*> Copy()
    {
        const std::lock_guard guard(m_lock);
        std::vector<DataSpace*> dataSpaces;
        for (const Entry& entry : m_entries)
            dataSpaces.push_back(entry.dataSpace);
        return dataSpaces;
    }
    int32_t Count() const { return m_count; }
    uint32_t Ended() const { return m_ended; }

    bool HasLong(const DataSpace* dataSpace, uint32_t milliseconds)
    {
        const std::lock_guard guard(m_lock);
        const Entry* const entry = Find(dataSpace);
        return entry && MilliSecs() - entry->begin >= milliseconds;
    }
    // Returns whether a data space has been in the list for a second, or for another second since the last call.
    bool TakeLong()
    {
        constexpr uint32_t kLong = 1000;
        const std::lock_guard guard(m_lock);
        const uint32_t now = MilliSecs();
        bool any = false;
        for (Entry& entry : m_entries)
            if (now - entry.since >= kLong) {
                entry.since = now;
                any = true;
            }
        return any;
    }

    // -- Waits. Each has a bit of its own, so that an entry can record which waits depend on it.
    uint32_t LastNumber()
    {
        const std::lock_guard guard(m_lock);
        return m_lastNumber;
    }
    template <class IsWanted> void BeginWait(uint32_t wait, IsWanted isWanted)
    {
        const std::lock_guard guard(m_lock);
        for (Entry& entry : m_entries)
            if (isWanted(entry.dataSpace, entry.number))
                entry.waits |= wait;
    }
    void EndWait(uint32_t wait)
    {
        const std::lock_guard guard(m_lock);
        for (Entry& entry : m_entries)
            entry.waits &= ~wait;
    }
    bool IsAwaited(uint32_t wait)
    {
        const std::lock_guard guard(m_lock);
        return std::ranges::any_of(m_entries, [=](const Entry& entry) { return entry.waits & wait; });
    }

private:
    struct Entry {
        DataSpace* dataSpace;
        uint32_t number;  // number of the latest reset that marked this entry
        uint32_t begin;
        uint32_t since;  // TakeLong has counted the time before
        uint32_t waits;
    };
    Entry* Find(const DataSpace* dataSpace)
    {
        const auto found = std::ranges::find(m_entries, dataSpace, &Entry::dataSpace);
        return found == m_entries.end() ? nullptr : &*found;
    }

    Lock<"reset list"> m_lock;
    std::vector<Entry> m_entries;
    uint32_t m_lastNumber = 0;
    Shared<int32_t> m_count = 0;
    Shared<uint32_t> m_ended = 0;
};
constinit ResetList gHResetDataSpaces;

template <class Visit> void ForEachClump(DSHeader* header, Visit visit)
{
    std::for_each_n(header->clumps, header->clumpCount, visit);
}

// Resets one data space once. Other parts of the engine are notified only after its lock has been released.
class EntryReset {
public:
    EntryReset(QElement* clump, KQEntryRec* entry) : m_clump(clump), m_entry(entry), m_header(HeaderOf(entry)), m_turnstile(m_header) {}

    DSHeader* Run();

private:
    enum Outcome { kNothing, kThenInvariant, kReset };

    bool IsTopLevelElement() const { return m_clump && (m_clump->index == kQEGo || m_clump->index == kQEInvariant); }
    Outcome RunLocked();
    Outcome AfterNothing() const
    {
        const QElement* const caller = m_entry->caller;
        return caller == &m_header->invariantElement && caller != m_clump ? kThenInvariant : kNothing;
    }
    Outcome TakeOffWaitQueue();
    bool Mark();
    void CallElementCleanups() const;
    void TellOthers() const;

    QElement* m_clump;
    KQEntryRec* m_entry;
    DSHeader* m_header;
    const Turnstile m_turnstile;
    bool m_isMarked = false;
    bool m_isRemote = false;  // the unit runs elsewhere, for a proxy caller
    QElement* m_probed = nullptr;
};

DSHeader* EntryReset::Run()
{
    const LettingGo reserve;
    const Outcome outcome = [this] {
        const ThMutexHolder holder(m_entry->rights);
        return RunLocked();
    }();
    if (outcome == kThenInvariant)
        return EntryReset(&m_header->invariantElement, m_entry).Run();
    if (outcome == kNothing)
        return nullptr;
    TellOthers();
    return m_header;
}

EntryReset::Outcome EntryReset::RunLocked()
{
    // A reset visits both clumps of a proxy caller, but only the clump that makes the call is inside.
    m_isRemote = DSUnitKind(m_header) == kPxCallerKQ && m_header->goElement.state == kQEBusy && m_clump != &m_header->invariantElement;
    if (m_clump && !m_isRemote && !m_turnstile.IsInside(m_clump)) {
        if (!IsOwnElement(m_header, m_clump) || !m_clump->state)
            return TakeOffWaitQueue();
        m_clump->isBeingStopped = 1;
        gHResetDataSpaces.Add(m_header->owner);
    } else if (m_turnstile.IsStopping(m_clump)) {
        if (!gHResetDataSpaces.Contains(m_header->owner))
            DBG_REPORT(kDWarn, "dataspace not on gHResetDataSpaces when expected");
        return AfterNothing();
    } else if (!Mark()) {
        return kNothing;
    }
    m_probed = std::exchange(m_header->probedElement, nullptr);
    CallElementCleanups();
    return kReset;
}

// Call under the lock: a clump unregisters its procedure there before the procedure's argument is deleted.
void EntryReset::CallElementCleanups() const
{
    const Temporarily isCalling(&tCallsElementCleanups, true);
    const uint32_t count = m_header->elementCleanups ? m_header->clumpCount + kQECallee : 0;
    for (uint32_t i = 0; i < count; i++)
        if (const ElementCleanup cleanup = m_header->elementCleanups[i]; cleanup.proc)
            cleanup.proc(cleanup.argument);
}

EntryReset::Outcome EntryReset::TakeOffWaitQueue()
{
    if (Turnstile::WorksForNext(m_clump))
        return kNothing;
    if (!m_header->isSubroutine && m_entry->waitQueue && RemQUnprotected(m_entry->waitQueue, m_clump)) {
        if (IsTopLevelElement())
            m_clump->isBeingStopped = 1;  // a clump that starts a run needs its state: without one the run would count as over
        else
            m_clump->state = kQEIdle;
        ForgetRequest(m_clump);
        EnqESystemRunQ(m_clump->waitingRunner->system, m_clump);
    }
    return AfterNothing();
}

// Returns false if the caller has left meanwhile.
bool EntryReset::Mark()
{
    if (!m_turnstile.Stop(m_isRemote ? nullptr : m_clump))
        return false;
    m_isMarked = true;
    if (m_clump)
        AtomicIncrement(&m_header->callCounter);
    m_header->resetWithoutElement = !m_clump;
    if (IsTopLevelElement())
        m_clump->isBeingStopped = 1;
    if (m_clump && std::exchange(m_header->resume, 0))
        m_entry->callee.state = kQESuspended;
    if (!gHResetDataSpaces.Add(m_header->owner))
        DBG_REPORT(kDPrintf, "Insert of existing dsh " << static_cast<const void*>(m_header));
    return true;
}

void EntryReset::TellOthers() const
{
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    if (m_isMarked) {
        if (IDebugger* const debugger = m_isRemote ? nullptr : ExecUnits().GetDebugger(m_header->unit))
            debugger->StopStep();
        probes.ResetSmartProbes(m_header);
    }
    if (m_probed) {
        probes.SetSmartProbeParams(m_header, false);
        probes.ScheduleProbedQE(m_probed);
    }
}

}  // namespace

// Returns whether the clone's lock is needed to stop what the clump does there. Call after a full fence behind the clump's mark. No
// clump is missed, in whatever order it comes:
// - It has taken the clone before this look. Then the look finds it, or it has left again.
// - It takes the clone after this look. Then it finds its mark, and leaves (HasToAsk).
// - It waits, which happens only while one of the clone's own elements is inside. If that has come after this look, the clump finds
//   its mark before it joins the queue. Otherwise the look finds that element, which may also be preparing the clone for the clump.
static bool MayBeIn(const DSHeader* clone, const QElement* clump)
{
    const QElement* const caller = __atomic_load_n(&clone->entry.caller, __ATOMIC_RELAXED);
    return caller == clump || IsOwnElement(clone, caller) || clone->entry.waitQueue->count;
}

DSHeader* RemQEKQEntry(OrNull<QElement*> clump, KQEntryRec* entry)
{
    DSHeader* const header = HeaderOf(entry);
    // An endless recursion has thousands of clones, and the caller of each level is looked for in all of them.
    const bool looksFirst = clump && !header->isSubroutine;
    std::atomic_thread_fence(std::memory_order_seq_cst);
    for (DataSpace* each = CloneListInstances(header) ? header->nextClone : nullptr; each; each = each->Header()->nextClone) {
        DSHeader* const clone = each->Header();
        DSHeader* const reset = looksFirst && !MayBeIn(clone, clump) ? nullptr : EntryReset(clump, &clone->entry).Run();
        if (reset)
            return reset;
    }
    return EntryReset(clump, entry).Run();
}

int32_t IsResetInProgress() { return gHResetDataSpaces.Count() != 0; }
bool IsBeingReset(const DataSpace* dataSpace) { return gHResetDataSpaces.Contains(dataSpace); }

bool IsWorthWaitingFor(const DataSpace* stopped, uint32_t start)
{
    constexpr uint32_t kPatience = 1000;
    return (IsBeingReset(stopped) || GettingReady::IsRun(stopped)) && MilliSecs() - start < kPatience;
}

bool IsStuck(const DataSpace* dataSpace, uint32_t milliseconds) { return gHResetDataSpaces.HasLong(dataSpace, milliseconds); }

void ResetDSRemove(DataSpace* dataSpace)
{
    if (!gHResetDataSpaces.Remove(dataSpace))
        return;
    uint8_t name[256];
    ExecUnits().GetKQDebugString(dataSpace->Header()->unit, name);
    DBG_REPORT(kDPrintf, "ResetDSRemove: removing dsh " << static_cast<const void*>(dataSpace->Header()) << " from " << DbgFmtPStr(name));
}

static uint8_t StateOf(const QElement& clump) { return __atomic_load_n(&clump.state, __ATOMIC_ACQUIRE); }

// Returns whether the clump, which was found in a suspended state, has left its thread. Compiled code sets the state
// shortly before the wait begins, and some waits reset it, since they wake the clump themselves.
static bool HasLeftItsThread(const QElement& clump, uint8_t state)
{
    const EContext* const runner = clump.runner;
    const bool isInCode = runner && runner->running == &clump;
    std::atomic_thread_fence(std::memory_order_acquire);
    return !isInCode && StateOf(clump) == state;
}

// Puts suspended clumps back on their queues, where they see that they have to end. Returns false while a clump still
// has to end.
static bool LetElementsEnd(DSHeader* header)
{
    const ThMutexHolder holder(header->entry.rights);
    bool done = true;
    const auto letEnd = [&](QElement& clump) {
        done = done && !clump.isBeingStopped;
        const uint8_t state = StateOf(clump);
        if (state < kQESuspended || state > kQESuspendedForNotice)
            return;
        if (state != kQESuspended && !clump.isBeingStopped)
            return;  // the next call has begun and waits for its panel: queued from here, its clump would run twice
        if (!HasLeftItsThread(clump, state)) {
            done = false;  // queued from here, it would run twice, too
            return;
        }
        SetDue(&clump);
        clump.state = kQEIdle;
        if (clump.runner)
            EnqESystemRunQ(clump.runner->system, &clump);
        else
            EnQRunQ(&clump);
    };
    for (QElement* const clump : {&header->goElement, &header->invariantElement, &header->entry.callee})
        letEnd(*clump);
    ForEachClump(header, letEnd);
    return done;
}

static constinit LongResetHook gLongResetHook = nullptr;
void SetLongResetHook(OrNull<LongResetHook> hook) { gLongResetHook = hook; }

int32_t ProcessResetDataSpaces()
{
    if (!IsResetInProgress())
        return 1;
    const LettingGo reserve;
    Component<IJQManager>::Get().WPurgeEvents(ResetExecOpenCloseFPEvents, nullptr);
    Component<IRemotePanel>::Get().FPPCheckFPAsyncRefs();
    Component<IRTProtocol>::Get().ResumeStoppedClumps();
    StopCallsOfStoppedClumps();
    for (DataSpace* const dataSpace : gHResetDataSpaces.Copy())
        if (LetElementsEnd(dataSpace->Header()))
            ResetDSRemove(dataSpace);
    if (gLongResetHook && gHResetDataSpaces.TakeLong())
        gLongResetHook();
    return !IsResetInProgress();
}

// -- Waits

namespace {

// One wait of the main thread. Its message loop may begin further waits before this one ends.
class ResetWait {
public:
    // Waits for the wanted data spaces, except for those that this thread is running: they can't end before the wait
    // does.
    template <class IsWanted> explicit ResetWait(IsWanted isWanted)
    {
        gHResetDataSpaces.BeginWait(m_bit, [=](const DataSpace* marked, uint32_t number) { return isWanted(marked, number) && !SetAside::IsAnyOf(marked); });
    }
    ~ResetWait()
    {
        gHResetDataSpaces.EndWait(m_bit);
        s_depth--;
    }
    ResetWait(const ResetWait&) = delete;
    ResetWait& operator=(const ResetWait&) = delete;

    // Returns false if the runs haven't ended within that time.
    bool UntilAllHaveEnded(uint32_t mostMilliseconds = UINT32_MAX)
    {
        for (const uint32_t start = MilliSecs(); ProcessResetDataSpaces(), gHResetDataSpaces.IsAwaited(m_bit);) {
            if (MilliSecs() - start >= mostMilliseconds)
                return false;
            m_loopsGoOn.Pump(0);
            RunOwnInsideOfWait();
            ThSleep(1);
        }
        return true;
    }

private:
    static constexpr int32_t kMostBits = 32;  // deeper waits share the last bit
    const UnitWait m_loopsGoOn;
    static inline int32_t s_depth = 0;
    const uint32_t m_bit = 1u << std::min(s_depth++, kMostBits - 1);
};

}  // namespace

uint32_t EndedResets() { return gHResetDataSpaces.Ended(); }
uint32_t LastReset() { return gHResetDataSpaces.LastNumber(); }

void WaitForResets(DataSpace* dataSpace, uint32_t since)
{
    ResetWait([=](const DataSpace* marked, uint32_t number) { return marked == dataSpace || int32_t(number - since) > 0; }).UntilAllHaveEnded();
}

bool WaitForAllResets(uint32_t timeoutMs)
{
    return ResetWait([](const DataSpace*, uint32_t) { return true; }).UntilAllHaveEnded(timeoutMs);
}

bool HaveResetsEnded(const JQContext* context, uint32_t timeoutMs)
{
    const auto isOfContext = [=](const DataSpace* marked, uint32_t) { return ExecUnits().GetKQContext(marked->Header()->unit) == context; };
    return ResetWait(isOfContext).UntilAllHaveEnded(timeoutMs);
}

bool HaveResetsEnded(const std::vector<DataSpace*>& dataSpaces, uint32_t since, uint32_t timeoutMs)
{
    const auto isOwn = [&](const DataSpace* marked, uint32_t number) { return std::ranges::count(dataSpaces, marked) || int32_t(number - since) > 0; };
    return ResetWait(isOwn).UntilAllHaveEnded(timeoutMs);
}

bool StopAndWait(const std::vector<DataSpace*>& dataSpaces, uint32_t timeoutMs)
{
    const uint32_t since = LastReset();
    for (DataSpace* const each : dataSpaces)
        ContextResetDataSpace(each, 0);
    return HaveResetsEnded(dataSpaces, since, timeoutMs);
}

// Returns false if no caller is inside the unit: none would clear the marks when it leaves.
static bool MarkCallIn(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    const Turnstile turnstile(header);
    if (turnstile.IsInside(nullptr))
        return false;
    AtomicIncrement(&header->callCounter);  // makes late answers to the ended run's requests invalid
    (void)CodeResetMsg(dataSpace, nullptr);
    const ThMutexHolder holder(header->entry.rights);
    header->resetWithoutElement = 0;  // also ends a run that waits for its panel
    if (!turnstile.IsInside(nullptr))
        return true;
    turnstile.TakeOffMarks();
    return false;
}

void EndCallIn(DataSpace* dataSpace)
{
    const UnitWait loopsGoOn;  // needed up to the last look at the call: a caller on the main thread's own system reports its end there
    const uint32_t since = LastReset();
    const bool isMarked = MarkCallIn(dataSpace);
    RequestResetBreakOut();
    if (isMarked)
        WaitForResets(dataSpace, since);
    else
        ResetDSRemove(dataSpace);
    ThMsgPump(0);
    ThSleep(1);  // the caller's thread has to report that the call is over
}

int32_t ResetExecOpenCloseFPEvents(const int32_t* event, void* unused)
{
    QElement* const clump = static_cast<QElement*>(QueuedCodeEvent(event).Named(kNamesClump));
    if (!clump || !clump->isBeingStopped)
        return 0;
    clump->state = kQEBusy;
    EnQRunQ(clump);
    return 1;
}

int32_t ClearFPEventWaits(DSHeader* header)
{
    const ThMutexHolder holder(header->entry.rights);
    ForEachClump(header, [](QElement& clump) { clump.isBeingStopped = 0; });
    if (header->entry.callee.isBeingStopped) {
        if (!header->resetWithoutElement) {
            header->entry.callee.state = kQESuspended;
            return 0;
        }
        header->entry.callee.state = kQEIdle;
    }
    header->resume = 1;
    return 1;
}
