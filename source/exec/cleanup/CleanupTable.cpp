#include "exec/cleanup/CleanupTable.h"
#include "components/IEditor.h"
#include "context/IKQExecutionState.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryWatch.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/CallChain.h"
#include "exec/dataspace/DataSpace.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/running/RunStage.h"
#include "exec/systems/ESystem.h"
#include "platform/Modules.h"
#include <algorithm>
#include <boost/intrusive/set.hpp>
#include <memory>
#include <optional>
#include <vector>

namespace {

constexpr size_t kStep = 256, kAhead = 64;

struct Entry {
    Gexon* key;             // null: belongs to no unit, and is called when the engine stops
    DataSpace* dataSpace;   // null: matches any data space
    CleanupProc proc;
    void* argument;
    CleanupMode mode;
    Gexon* heldUnit;
    uint32_t go;            // number of the run that registered it
    uint32_t leakToken;

    void Call() const
    {
        if (mode == kCleanOnIdleWithKQ)
            reinterpret_cast<CleanupProcWithKQ>(reinterpret_cast<void (*)()>(proc))(argument, key);
        else
            proc(argument);
    }
};

bool RunsAtIdle(const Entry& entry) { return entry.mode == kCleanupOnIdle || entry.mode == kCleanupOnIdleOfCaller || entry.mode == kCleanOnIdleWithKQ; }
bool RunsAtReset(const Entry& entry) { return entry.mode == kCleanupOnReset || entry.mode == kCleanupOnResetOfCaller; }

// The two keys by which an entry is found: its call, or the unit whose end it waits for, in the order of
// registration.
struct Call {
    Call(CleanupProc called, OrNull<void*> with) : proc(reinterpret_cast<uintptr_t>(called)), argument(reinterpret_cast<uintptr_t>(with)) {}
    auto operator<=>(const Call&) const = default;
    uintptr_t proc, argument;
};
struct Turn {
    const Gexon* key;
    uint64_t number;
    bool operator<(const Turn& other) const { return key != other.key ? std::less<>()(key, other.key) : number < other.number; }
};

namespace bi = boost::intrusive;
using CallHook = bi::set_base_hook<bi::tag<Call>>;
using TurnHook = bi::set_base_hook<bi::tag<Turn>>;

// An entry in both indexes. Finding and removing it costs the same, however many entries programs have left behind.
struct Place : CallHook, TurnHook {
    Entry entry;
    uint64_t number;
    Place* nextFree;
};
struct CallOf {
    using type = Call;
    type operator()(const Place& place) const { return {place.entry.proc, place.entry.argument}; }
};
struct TurnOf {
    using type = Turn;
    type operator()(const Place& place) const { return {place.entry.key, place.number}; }
};

class CleanupTable {
public:
    explicit CleanupTable(ICleanupLeakReporter* reporter) : m_reporter(reporter) { AddRoom(); }
    ~CleanupTable()
    {
        for (const Place& place : m_byTurn)
            Forget(place.entry);
        m_byCall.clear();
        m_byTurn.clear();
        if (m_mutex)
            ThMutexDestroy(m_mutex);
    }
    MgErr Init() { return ThMutexCreate(&m_mutex, "CleanupTable::mutex_"); }

    bool Add(Entry entry, OrNull<DataSpace*> registering);         // returns false if there is no memory
    bool Remove(CleanupProc proc, OrNull<void*> argument, Gexon** heldUnit);
    bool HandOver(const Entry& entry, Gexon** heldUnit);           // returns false if there was no such entry
    // Removes each entry that `chosen` accepts, of one unit or of all units, and calls it unless `calls` is false.
    // Entries added meanwhile are included.
    template <class Chosen> bool Run(std::optional<const Gexon*> unit, Chosen chosen, bool calls = true);
    void Report(OrNull<DataSpace*> dataSpace, const char* label);

private:
    using Turns = bi::set<Place, bi::base_hook<TurnHook>, bi::key_of_value<TurnOf>>;

    void AddRoom();
    void MakeRoom();
    void Grow();
    Turns::iterator First(const std::optional<const Gexon*>& unit) { return unit ? m_byTurn.lower_bound({*unit, 0}) : m_byTurn.begin(); }
    Place* Find(const Entry& entry);
    void Put(const Entry& entry);
    Entry Take(Place& place);
    void Forget(const Entry& entry) const
    {
        if (m_reporter && entry.leakToken)
            m_reporter->Unregister(entry.leakToken);
    }

    ThMutex m_mutex = nullptr;
    bi::multiset<Place, bi::base_hook<CallHook>, bi::key_of_value<CallOf>> m_byCall;
    Turns m_byTurn;
    uint64_t m_lastNumber = 0;
    std::vector<std::unique_ptr<Place[]>> m_steps;
    Place* m_free = nullptr;
    size_t m_room = 0;  // number of free places
    ICleanupLeakReporter* const m_reporter;
};

std::unique_ptr<CleanupTable> gCleanupTbl;

void CleanupTable::AddRoom()
{
    m_steps.push_back(std::make_unique<Place[]>(kStep));
    for (size_t i = kStep; i-- > 0; m_room++)
        m_steps.back()[i].nextFree = std::exchange(m_free, &m_steps.back()[i]);
}

void CleanupTable::Grow()
{
    AddRoom();
    DBG_REPORT(kDPrintf, "CleanupTable::AddEntry: tbl_ now size " << int32_t(m_steps.size() * kStep));
}

// Makes room ahead of time: a resource whose clean-up can't be registered would never be released, and later there
// may be no memory.
void CleanupTable::MakeRoom()
{
    if (!m_room) {
        const LettingGo reserve;
        Grow();
    } else if (m_room <= kAhead) {
        const DispensableMemory scope;
        (void)CodeOf([this] { Grow(); });  // if this fails, the next call tries again
    }
}

Place* CleanupTable::Find(const Entry& entry)
{
    const auto [first, end] = m_byCall.equal_range({entry.proc, entry.argument});
    const auto found = std::find_if(first, end, [&](const Place& place) { return place.entry.key == entry.key && place.entry.dataSpace == entry.dataSpace; });
    return found == end ? nullptr : &*found;
}

void CleanupTable::Put(const Entry& entry)
{
    Place& place = *m_free;
    m_free = place.nextFree;
    m_room--;
    place.entry = entry;
    place.number = ++m_lastNumber;
    m_byCall.insert(place);
    m_byTurn.insert(place);
}

Entry CleanupTable::Take(Place& place)
{
    m_byCall.erase(m_byCall.iterator_to(place));
    m_byTurn.erase(m_byTurn.iterator_to(place));
    place.nextFree = std::exchange(m_free, &place);
    m_room++;
    Forget(place.entry);
    return place.entry;
}

bool CleanupTable::Add(Entry entry, OrNull<DataSpace*> registering)
{
    const ThMutexHolder holder(m_mutex);
    Place* const known = Find(entry);
    if (!known && CodeOf([this] { MakeRoom(); }) != kNoErr) {
        DBG_REPORT(kDWarn, "can't realloc cleanup tbl");
        return false;
    }
    if (entry.heldUnit && (!known || !known->entry.heldUnit))
        ExecUnits().SetPurgeability(entry.heldUnit, false);
    if (known) {
        if (!known->entry.heldUnit)
            known->entry.heldUnit = entry.heldUnit;
        return true;
    }
    entry.go = registering ? registering->Header()->go : 0;
    if (m_reporter && registering)
        entry.leakToken = m_reporter->Register(registering->Header()->unit, entry.dataSpace ? DSCallCounter(entry.dataSpace->Header()) : 0);
    Put(entry);
    return true;
}

bool CleanupTable::Remove(CleanupProc proc, OrNull<void*> argument, Gexon** heldUnit)
{
    const ThMutexHolder holder(m_mutex);
    const auto found = m_byCall.find({proc, argument});
    if (found == m_byCall.end())
        return false;
    *heldUnit = Take(*found).heldUnit;
    return true;
}

bool CleanupTable::HandOver(const Entry& entry, Gexon** heldUnit)
{
    const ThMutexHolder holder(m_mutex);
    const auto found = m_byCall.find({entry.proc, entry.argument});
    if (found == m_byCall.end())
        return false;
    *heldUnit = Take(*found).heldUnit;
    Put(entry);
    return true;
}

// Releases a unit that was held for a clean-up entry. This may delete the unit.
void ReleaseHeldUnit(OrNull<Gexon*> unit)
{
    if (!unit)
        return;
    LinkObjWatcher* const watcher = ExecUnits().GetLinkObjWatcherForKQ(unit);  // the next line may delete the unit
    if (ExecUnits().SetPurgeability(unit, true) != 0)
        ExecUnits().DeleteLinkObjWatcher(watcher);
    else
        Component<IJQManager>::Get().PostCloseOrPurge(watcher);
}

template <class Chosen> bool CleanupTable::Run(std::optional<const Gexon*> unit, Chosen chosen, bool calls)
{
    const LettingGo reserve;
    bool ran = false;
    ThMutexAcquire(m_mutex);
    uint64_t newest = m_lastNumber;
    for (auto place = First(unit); place != m_byTurn.end() && (!unit || place->entry.key == *unit);) {
        if (!chosen(place->entry)) {
            ++place;
            continue;
        }
        const Turn turn = TurnOf()(*place);
        const Entry entry = Take(*place);
        ThMutexRelease(m_mutex);
        if (calls)
            // An exception from an outside library must not keep the other entries from being called.
            (void)CodeOf([&] { entry.Call(); });
        ReleaseHeldUnit(entry.heldUnit);
        ran = true;
        ThMutexAcquire(m_mutex);
        place = std::exchange(newest, m_lastNumber) == m_lastNumber ? m_byTurn.upper_bound(turn) : First(unit);
    }
    ThMutexRelease(m_mutex);
    return ran;
}

void CleanupTable::Report(OrNull<DataSpace*> dataSpace, const char* label)
{
    if (!m_reporter || !dataSpace)
        return;
    int32_t reported = 0, matching = 0;
    const ThMutexHolder holder(m_mutex);
    const Gexon* const unit = dataSpace->Header()->unit;
    for (auto place = First(unit); place != m_byTurn.end() && place->entry.key == unit; ++place) {
        const Entry& entry = place->entry;
        if (!RunsAtIdle(entry) || (entry.dataSpace && entry.dataSpace != dataSpace))
            continue;
        matching++;
        reported += m_reporter->Report(dataSpace, entry.proc, entry.leakToken, entry.argument, entry.go, entry.heldUnit, label, reported == 0);
    }
    m_reporter->Summary(reported, matching, int32_t(m_byTurn.size()));
    m_reporter->Finish();
}

bool IsOwnUnit(OrNull<const Gexon*> key)
{
    const QElement* const running = GetCurrentQElement();
    return running && running->dataSpace->unit == key;
}

}  // namespace

// Removes the entries that a library has registered, without calling them: its code is being unloaded.
static void ForgetProcsOf(const MODULE_INFO& module)
{
    const auto isIn = [&](const Entry& entry) {
        return reinterpret_cast<uintptr_t>(entry.proc) - reinterpret_cast<uintptr_t>(module.textAddress) < module.textSize;
    };
    if (gCleanupTbl)
        gCleanupTbl->Run({}, isIn, false);
}

MgErr InitCleanupTable(OrNull<ICleanupLeakReporter*> reporterToKeep)
{
    return CodeOf([&] {
        auto table = std::make_unique<CleanupTable>(reporterToKeep);
        OrThrow(table->Init());
        gCleanupTbl = std::move(table);
        SetModuleLeaving(ForgetProcsOf);
    });
}

void DisposeCleanupTable() { gCleanupTbl.reset(); }

int32_t CleanupTableUpdate(OrNull<Gexon*> key, OrNull<DataSpace*> dataSpace, OrNull<CleanupProc> proc, OrNull<void*> argument, CleanupMode mode,
                           OrNull<Gexon*> heldUnit, OrNull<DataSpace*> registering)
{
    if (!gCleanupTbl)
        return 0;
    Gexon* released = nullptr;
    switch (mode) {
    case kCleanupRemove:
        if (!gCleanupTbl->Remove(proc, argument, &released))
            return 0;
        ReleaseHeldUnit(released);
        return 1;
    case kCleanupForHeldUnit: return gCleanupTbl->Run({}, [=](const Entry& entry) { return entry.heldUnit && entry.heldUnit == heldUnit; });
    case kCleanupOnIdleOfCaller:
    case kCleanupOnResetOfCaller:
        if (IsOwnUnit(key))
            return 0;
        break;
    default: break;
    }
    return gCleanupTbl->Add({key, dataSpace, proc, argument, mode, heldUnit, 0, 0}, registering);
}

// -- Registration by a clump

int32_t RTSetCleanupProcForElement(const QElement* current, CleanupProc proc, OrNull<void*> argument, ClumpCleanupMode mode)
{
    DataSpace* const own = current->dataSpace->owner;
    Gexon* heldUnit = current->stage == kStageInLibrary ? ExecUnits().RealKQ(current->dataSpace->unit) : nullptr;
    if (mode == kCleanupAtExit)
        return CleanupTableUpdate(nullptr, own, proc, argument, mode, heldUnit, own);
    bool keepsHeldUnits = false;
    DataSpace* const top = FindTopLevelDataSpace(own, false, &keepsHeldUnits);
    if (!top)
        return 0;
    return CleanupTableUpdate(top->Header()->unit, top, proc, argument, mode, keepsHeldUnits ? heldUnit : nullptr, own);
}

static int32_t RTSetCleanupProcForCurrent(CleanupProc proc, OrNull<void*> argument, CleanupMode mode)
{
    const QElement* const current = GetCurrentQElement();
    if (current)
        return RTSetCleanupProcForElement(current, proc, argument, mode);
    DBG_REPORT(kDWarn, "NULL curElem in RTSetCleanupProc");
    return 0;
}

int32_t RTSetCleanupProc(OrNull<CleanupProc> proc, OrNull<void*> argument, PlainCleanupMode mode)
{
    switch (mode) {
    case kCleanOnIdleWithKQ:
        DBG_REPORT(kDWarn, "RTSetCleanupProc shouldn't be called with mode == kCleanOnIdleWithKQ");
        return 0;
    case kCleanupRemove: return CleanupTableUpdate(nullptr, nullptr, proc, argument, mode, nullptr, nullptr);
    case kCleanupOfElement: return SetElementCleanup(GetCurrentQElement(), proc, argument);
    default: return RTSetCleanupProcForCurrent(proc, argument, mode);
    }
}

int32_t RTSetCleanupProcWithKQ(CleanupProcWithKQ proc, OrNull<void*> argument, CleanupModeWithKQ mode)
{
    const auto plain = reinterpret_cast<CleanupProc>(reinterpret_cast<void (*)()>(proc));
    if (mode == kCleanupRemove)
        return RTSetCleanupProc(plain, argument, mode);
    if (mode == kCleanOnIdleWithKQ)
        return RTSetCleanupProcForCurrent(plain, argument, mode);
    DBG_REPORT(kDWarn, "RTSetCleanupProcWithKQ shouldn't be called with mode != kCleanOnIdleWithKQ");
    return 0;
}

int32_t RTSetCleanupProcForKey(OrNull<Gexon*> key, CleanupProc proc, OrNull<void*> argument, KeyCleanupMode mode)
{
    return mode == kCleanupOfElement ? 0 : CleanupTableUpdate(key, nullptr, proc, argument, mode, nullptr, nullptr);
}

int32_t HandOverCleanupProc(Gexon* key, CleanupProc proc, void* argument)
{
    const Entry entry{key, nullptr, proc, argument, kCleanupOnIdle, nullptr, 0, 0};
    Gexon* released = nullptr;
    if (!gCleanupTbl)
        return 0;
    if (!gCleanupTbl->HandOver(entry, &released))
        return gCleanupTbl->Add(entry, nullptr);
    ReleaseHeldUnit(released);
    return 1;
}

MgErr SetElementCleanup(QElement* waiting, OrNull<CleanupProc> proc, OrNull<void*> argument)
{
    if (!waiting)
        return kArgErr;
    const QElement* const clump = &StoppedFor(*waiting);
    DSHeader* const header = clump->dataSpace;
    const ThMutexHolder holder(header->entry.rights);
    ElementCleanup*& cleanups = header->elementCleanups;
    if (!cleanups && !proc)
        return kNoErr;
    if (!cleanups) {
        const LettingGo reserve;  // compiled code takes any error for a stop: its clump would go on without waiting, and without a result
        cleanups = new (std::nothrow) ElementCleanup[header->clumpCount + kQECallee]{};
    }
    if (!cleanups)
        return kMemErr;
    const bool isReset = clump->isBeingStopped;
    cleanups[clump->index - 1] = isReset ? ElementCleanup() : ElementCleanup{proc, argument};
    return isReset ? kElementResetErr : kNoErr;
}

// -- Calls

template <class When> static void RunEntriesOf(OrNull<DataSpace*> dataSpace, When when)
{
    if (!gCleanupTbl)
        return;
    const std::optional<const Gexon*> unit = dataSpace ? std::optional(dataSpace->Header()->unit) : std::nullopt;
    IEditor& editor = Component<IEditor>::Get();
    editor.StillBusy(1, 0);
    gCleanupTbl->Run(unit, [=](const Entry& entry) {
        return entry.proc && (!dataSpace || ((!entry.dataSpace || entry.dataSpace == dataSpace) && when(entry)));
    });
    editor.StillBusy(0, 0);
}

void CallCleanupProcsNow(OrNull<DataSpace*> dataSpace)
{
    if (gCleanupTbl)
        gCleanupTbl->Report(dataSpace, "Normal CallCleanupProcs");
    RunEntriesOf(dataSpace, RunsAtIdle);
}

void CallResetCleanupProcsNow(DataSpace* dataSpace) { RunEntriesOf(dataSpace, RunsAtReset); }

void CallCleanupProcsOfLeaving(const Gexon* unit)
{
    if (!gCleanupTbl)
        return;
    for (const auto when : {RunsAtReset, RunsAtIdle})
        gCleanupTbl->Run(unit, when);
}

// Returns null for proxy units: they have no state that mirrors follow.
static IKQExecutionState* MirroredState(OrNull<DataSpace*> dataSpace)
{
    if (!dataSpace || DSUnitKind(dataSpace->Header()) == kPxCallerKQ)
        return nullptr;
    DSCheckDataBlock(dataSpace->Header());
    return DSExecutionState(dataSpace->Header());
}

void CallCleanupProcs(OrNull<DataSpace*> dataSpace)
{
    if (IKQExecutionState* const state = MirroredState(dataSpace))
        state->CallCleanupProcs();
    else
        CallCleanupProcsNow(dataSpace);
}

void CallResetCleanupProcs(DataSpace* dataSpace)
{
    if (IKQExecutionState* const state = MirroredState(dataSpace))
        state->CallResetCleanupProcs();
    else
        CallResetCleanupProcsNow(dataSpace);
}
