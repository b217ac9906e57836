#include "units/KQReservation.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/Temporarily.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "context/ContextNotify.h"
#include "exec/dataspace/CalledDataSpaces.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/systems/BackgroundExec.h"
#include "exec/systems/EContext.h"
#include "linker/graph/LinkRef.h"
#include "units/CallerCalleeIter.h"
#include "units/clones/ClonePool.h"
#include "units/clones/KQClones.h"
#include "units/graph/TypedefLinks.h"
#include "units/KQImports.h"
#include "units/testset/TestSet.h"
#include <atomic>
#include <memory>
#include <optional>
#include <set>

// -- What is remembered beside the units

// Requests that a data space's code made while it was being reserved. The data space's header owns them.
struct CloneReservations {
    std::vector<KQReservation::Root> requests;
    bool madeAlone = false;  // by a clone that its pool got when the others were reserved already
};

static constinit std::atomic<int32_t> gUnits = 0;

// Memory for what passes have to remember. It is allocated before a run begins (HasMemory) and kept, so that neither
// reserving nor releasing units needs other memory for that, however large the program is. A pass takes only a few
// blocks at a time, because another pass may begin inside it.
class KeptMemory {
public:
    KeptMemory() = default;
    ~KeptMemory()
    {
        if (m_free)
            GiveBack(m_free);
    }
    KeptMemory(const KeptMemory&) = delete;

    static constexpr size_t kBlockSize = 5 * sizeof(void*);  // a node of a std::set of addresses
    void* Take()
    {
        if (!m_free)
            TakeSome();
        return m_free ? std::exchange(m_free, m_free->next) : new Block;
    }
    void Give(void* memory) { m_free = new (memory) Block{m_free, {}}; }

    static void Keep(int32_t count)  // if this throws, the blocks allocated so far are kept
    {
        const std::lock_guard guard(s_lock);
        for (; s_count < count; s_count++)
            s_kept = new Block{s_kept, {}};
    }

private:
    struct Block {
        Block* next;
        uint8_t rest[kBlockSize - sizeof(next)];
    };

    void TakeSome()
    {
        constexpr int32_t kSome = 32;
        const std::lock_guard guard(s_lock);
        for (int32_t i = 0; i < kSome && s_kept; i++, s_count--) {
            Block* const next = s_kept->next;
            s_kept->next = std::exchange(m_free, s_kept);
            s_kept = next;
        }
    }
    static void GiveBack(Block* first)
    {
        int32_t count = 1;
        Block* last = first;
        for (; last->next; last = last->next)
            count++;
        const std::lock_guard guard(s_lock);
        last->next = std::exchange(s_kept, first);
        s_count += count;
    }

    static inline Lock<"gKeptNodes"> s_lock;
    static inline Block* s_kept = nullptr;
    static inline int32_t s_count = 0;
    Block* m_free = nullptr;
};

template <class T> struct KeptAllocator {
    using value_type = T;
    explicit KeptAllocator(KeptMemory* from) : memory(from) {}
    template <class Other> KeptAllocator(const KeptAllocator<Other>& other) : memory(other.memory) {}
    T* allocate(size_t)  // a set asks for one node at a time
    {
        static_assert(sizeof(T) <= KeptMemory::kBlockSize);
        return static_cast<T*>(memory->Take());
    }
    void deallocate(T* node, size_t) { memory->Give(node); }
    bool operator==(const KeptAllocator&) const = default;

    KeptMemory* memory;
};

// Remembers what a pass has visited: units, headers of data spaces, and classes.
class Visited {
public:
    bool Contains(const void* place) const { return m_places.contains(place); }
    bool Add(const void* place) { return m_places.insert(place).second; }  // returns false if it was there already
    void Clear() { m_places.clear(); }

private:
    KeptMemory m_memory;
    std::set<const void*, std::less<>, KeptAllocator<const void*>> m_places{KeptAllocator<const void*>(&m_memory)};
};

struct KQReservation::Pass {
    KQReservation* outermost;
    DataSpace* current = nullptr;        // the data space whose reserve procedure runs
    Visited visited;
    CloneReservations unprepared;        // data spaces, callees before their callers
    std::vector<Gexon*> probes;
    std::vector<void*> classesToFinish;
};
thread_local KQReservation::Pass* KQReservation::s_pass;

static Lock<"gReservationRights"> gReservationRights;  // guards the reservation counts of data spaces, and the next list
static constinit std::vector<CloneReservations*> gNested;  // what is deleted is taken out of these

// Lists requests that no data space owns.
class ListedRequests {
public:
    explicit ListedRequests(CloneReservations* requests) : m_requests(requests)
    {
        const std::lock_guard guard(gReservationRights);
        gNested.push_back(m_requests);
    }
    ~ListedRequests()
    {
        const std::lock_guard guard(gReservationRights);
        std::erase(gNested, m_requests);
    }
    ListedRequests(const ListedRequests&) = delete;
    ListedRequests& operator=(const ListedRequests&) = delete;

private:
    CloneReservations* const m_requests;
};

// -- Requests

KQReservation::KQReservation(bool reserve, Kind kind)
    : m_reserve(reserve), m_kind(kind), m_pass(s_pass ? s_pass : s_pass = new Pass{this, nullptr, {}, {}, {}, {}})
{
}

// Its errors have nothing to do with the reservation, which must go on. What failed for want of memory is tried again in the next round.
static void DoOtherWork(const std::optional<UnitWait>& othersWait)
{
    const LettingGo::Paused notForThis;
    (void)CodeOf([&] {
        const EContext* const runner = GetCurrentECTX();
        if (othersWait)
            othersWait->Pump(runner ? GetPauseWord(runner) : 0);
        RunOwnInsideOfWait();
    });
}

// Runs the code whose results stay the same for all runs of the data space, or waits for it if another reservation has begun it. Meanwhile this
// thread does its other work, and may start or end other units.
static void RunInvariantCode(DataSpace* dataSpace, GettingReady& ready, std::optional<UnitWait>* othersWait)
{
    bool done = KQRunInvariantCode(dataSpace, ready);
    std::optional<SetAside> own;
    if (!done && ThIsStartUpThread()) {
        own.emplace(&dataSpace->Header()->invariantElement);
        if (!*othersWait)
            othersWait->emplace();
    }
    while (!done) {
        DoOtherWork(*othersWait);
        ThSleep(1);  // less urgent threads may have to run the code
        done = KQInvariantCodeDone(dataSpace, ready);
    }
}

// Prepares the data spaces one after the other. Others may prepare or delete some of them meanwhile.
static void Prepare(CloneReservations* unprepared)
{
    if (unprepared->requests.empty())
        return;
    const ListedRequests listed(unprepared);
    GettingReady* const current = GettingReady::Current();
    std::optional<UnitWait> othersWait;  // one for the code of all units, so that others wait for a second at most
    while (!unprepared->requests.empty() && !(current && current->WasStopped())) {
        DataSpace* const next = unprepared->requests.front().dataSpace;
        unprepared->requests.erase(unprepared->requests.begin());
        if (!NeedsInvariantCode(next->Header()))
            continue;
        std::optional<GettingReady> alone;  // for what isn't reserved for a run or reference, such as a class: a stop concerns this one only
        RunInvariantCode(next, current ? *current : alone.emplace(GettingReady::Purpose()), &othersWait);
    }
}

// Deletes the pass if an error has kept GetReady from doing so.
KQReservation::~KQReservation()
{
    if (s_pass && s_pass->outermost == this)
        delete std::exchange(s_pass, nullptr);
}

void KQReservation::GetReady()
{
    if (m_pass->outermost != this)
        return;
    const std::unique_ptr<Pass> pass(std::exchange(s_pass, nullptr));
    for (void* udClass : pass->classesToFinish)
        Component<IUDClass>::Get().AfterUnreserveClearDynKQTable(udClass);
    std::optional<SetAside> returnsTo;  // this thread does, so it isn't deleted meanwhile
    if (m_reserve && m_root.dataSpace && ThIsStartUpThread())
        returnsTo.emplace(&m_root.dataSpace->Header()->goElement);
    Prepare(&pass->unprepared);
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    for (Gexon* probe : pass->probes)
        if (IsValidKQ(probe))  // others may have removed it meanwhile
            m_reserve ? probes.ReserveProbe(probe) : probes.UnreserveProbe(probe);
}

static CloneReservations& ReservationsOf(DSHeader* header)
{
    if (!header->nestedReservations) {
        header->nestedReservations = new CloneReservations;
        const std::lock_guard guard(gReservationRights);
        gNested.push_back(header->nestedReservations);
    }
    return *header->nestedReservations;
}

KQReservation::Aside::Aside()
{
    const DataSpace* const root = m_pass ? m_pass->outermost->m_root.dataSpace : nullptr;
    if (root && ThIsStartUpThread())
        m_returnsTo.emplace(&root->Header()->goElement);
}

void KQReservation::Begin(const Root& root)
{
    m_root = root;
    m_onlyClones = root.onlyClones;
    if (m_reserve && m_pass->current)
        ReservationsOf(m_pass->current->Header()).requests.push_back(root);
}

void KQReservation::DoUnit(Gexon* unit)
{
    Begin({.unit = unit});
    VisitUnit(unit);
}

void KQReservation::DoSubUnits(Gexon* unit)
{
    Begin({.caller = unit});
    for (CalleeListIter it(unit); Gexon* const callee = it.GetKQ(); it.NextKQ())
        VisitUnit(callee);
    if (unit->IsClone())
        VisitUnit(unit->GetOriginal());
    VisitClasses(unit);
    VisitTypedefs(unit);
}

void KQReservation::DoDataSpace(OrNull<DataSpace*> dataSpace)
{
    if (!dataSpace)
        return;
    Begin({.dataSpace = dataSpace});
    if (m_reserve)
        KeepDataForClones(dataSpace);
    VisitDataSpace(dataSpace);
}

void KQReservation::DoNewPooledClone(DataSpace* dataSpace)
{
    Begin({.dataSpace = dataSpace, .onlyClones = true});
    if (m_reserve && m_pass->outermost == this)
        ReservationsOf(dataSpace->Header()).madeAlone = true;
    VisitDataSpace(dataSpace);
}

void KQReservation::Do(const Root& root)
{
    if (root.unit)
        DoUnit(root.unit);
    else if (root.caller)
        DoSubUnits(root.caller);
    else
        root.onlyClones ? DoNewPooledClone(root.dataSpace) : DoDataSpace(root.dataSpace);
}

void KQReservation::DoNext(const Root& root)
{
    if (m_pass->outermost == this)
        m_pass->visited.Clear();
    Do(root);
}

bool KQReservation::WasVisited(const void* omUDClass) const { return m_pass->visited.Contains(omUDClass); }
bool KQReservation::EnterOnce(const void* omUDClass) { return m_pass->visited.Add(omUDClass); }
void KQReservation::AddToUnreserveAfterList(void* omUDClass) { m_pass->classesToFinish.push_back(omUDClass); }

// -- Units

static int32_t ReservedCount(const Gexon* unit) { return unit->m_execution.reservedCount + unit->m_execution.reservedCount2; }

bool KQReservation::CountUnit(Gexon* unit)
{
    KQExecutionInterface& execution = unit->m_execution;
    if (m_reserve) {
        const bool isFull = m_kind == kOrdinary || std::exchange(unit->m_reservationLapsed, false) || !ReservedCount(unit);
        isFull ? execution.KQIsReserved(false) : execution.IncDecReservedCount(1);
        return true;
    }
    if (m_kind == kOrdinary) {
        execution.KQIsReservedClear();
        return true;
    }
    if (!ReservedCount(unit))
        return false;
    execution.IncDecReservedCount(-1);
    unit->m_reservationLapsed |= !ReservedCount(unit);
    return true;
}

void KQReservation::VisitUnit(OrNull<Gexon*> unit)
{
    if (!unit) {
        DBG_REPORT(kDWarn, "NULL KQ is *not* valid here");
        return;
    }
    if (!m_pass->visited.Add(unit) || !CountUnit(unit))
        return;
    const bool becameFree = !m_reserve && m_kind == kOrdinary && !ReservedCount(unit);
    for (CalleeListIter it(unit); Gexon* const callee = it.GetKQ(); it.NextKQ())
        if (!m_onlyClones || callee->IsClone())
            VisitUnit(callee);
    VisitClasses(unit);
    VisitTypedefs(unit);
    if (!becameFree)
        return;
    if (JQContext* const context = unit->GetContext())
        CntxtNotifyObservers(context, kContextKQFree, unit);
    else
        DBG_REPORT(kDWarn, "NULL Context!");
}

// -- Data spaces

// Returns false if the data space wasn't reserved.
bool KQReservation::CountDataSpace(DSHeader* header, bool* runsProcs)
{
    const std::lock_guard guard(gReservationRights);
    if (m_reserve) {
        *runsProcs = !header->reservationCount && !header->reservationLapsed;
        if (*runsProcs)
            ForgetInvariantResults(header);
        header->reservationCount++;
        header->reservationLapsed = 0;
    } else if (header->reservationCount) {
        const bool becameFree = --header->reservationCount == 0;
        *runsProcs = becameFree && m_kind == kOrdinary;
        if (becameFree && m_kind == kCounted)
            header->reservationLapsed = 1;
    } else {
        *runsProcs = false;
        return false;
    }
    return true;
}

static void CallReserveProc(DSHeader* header)
{
    if (!IsCompileBad(header) && header->procs && header->procs[kProcReserveUnreserve])
        CodeProcAs<int32_t(DSHeader*)>(header->procs[kProcReserveUnreserve])(header);
}

void KQReservation::RunProcs(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    if (m_reserve && header->unit->IsClone())
        Component<IEditor>::Get().UpdateReservingCloneFP(header->unit);
    DataSpace* const outer = std::exchange(m_pass->current, dataSpace);
    CallReserveProc(header);
    m_pass->current = outer;
    if (m_reserve)
        Component<IUDClass>::Get().ReplaceOldValues(dataSpace);
    if (!m_reserve)
        ForgetReservations(header);
    else if (header->paramTable)
        header->filter = 0;
    for (Gexon* probe = static_cast<Gexon*>(header->probeUnits); probe; probe = probe->m_probe.next)
        if (probe->Kind() != kProbeKQ)
            m_pass->probes.push_back(probe);
}

static void Repeat(const KQReservation::Root& root, bool reserve)
{
    KQReservation reservation(reserve, KQReservation::kOrdinary);
    reservation.Do(root);
    reservation.GetReady();
}

static void AddUnprepared(DataSpace* dataSpace, CloneReservations* unprepared)
{
    for (const DSCall& call : CallsOf(dataSpace->Header()))
        if (call.dataSpace && call.dataSpace->Header()->unit->IsClone())
            AddUnprepared(call.dataSpace, unprepared);
    if (NeedsInvariantCode(dataSpace->Header()))
        unprepared->requests.push_back({.dataSpace = dataSpace});
}

// The pool is reserved already, but its clones may still be getting ready for others. Calls take any of them, except for those that the pool has
// got since: each of these waits for the call that needs it.
static void AddUnpreparedOfPool(const DSHeader* header, CloneReservations* unprepared)
{
    if (header->unit->IsClone() || !header->unit->m_clonePool)
        return;
    for (DataSpace* const clone : header->unit->m_clonePool->Clones())
        if (const CloneReservations* const own = clone->Header()->nestedReservations; !own || !own->madeAlone)
            AddUnprepared(clone, unprepared);
}

void KQReservation::VisitDataSpace(OrNull<DataSpace*> dataSpace)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    Gexon* const unit = header ? header->unit : nullptr;
    if (!unit || !kKQsThatRun.Has(unit->Kind()) || !m_pass->visited.Add(header))
        return;
    bool runsProcs;
    if (!CountDataSpace(header, &runsProcs)) {
        if (m_kind == kCounted)
            return;
        DBG_REPORT(kDWarnInternal, "unexpected val in ReserveUnreserveDS_Internal, val:" << header->reservationCount << ", in " << unit);
    }
    if (runsProcs)
        RunProcs(dataSpace);
    else if (header->nestedReservations)
        for (const Root& root : std::vector(header->nestedReservations->requests))
            Repeat(root, m_reserve);
    if (unit->Kind() == kPxCallerKQ)
        return VisitDataSpace(reinterpret_cast<DataSpace*>(header->callerWord));
    if (unit->IsClone() && !header->goElement.isClone)
        VisitUnit(unit);
    VisitCalledDataSpaces(header);
    if (runsProcs)
        VisitPool(header);
    else if (m_reserve)
        AddUnpreparedOfPool(header, &m_pass->unprepared);
    VisitClasses(unit);
    VisitTypedefs(unit);
    if (m_reserve && NeedsInvariantCode(header))
        m_pass->unprepared.requests.push_back({.dataSpace = dataSpace});
}

void KQReservation::VisitCalledDataSpaces(DSHeader* header)
{
    for (const DSCall& call : CallsOf(header)) {
        DataSpace* const called = call.dataSpace;
        if (m_onlyClones && !called)
            DBG_REPORT(kDWarnInternal, "subKQDSPatchPtr->ds is NULL");
        else if (!m_onlyClones || called->Header()->unit->IsClone())
            VisitDataSpace(called);
    }
}

static bool TakeMadeAlone(const DSHeader* header)
{
    return header->nestedReservations && std::exchange(header->nestedReservations->madeAlone, false);
}

void KQReservation::VisitPool(DSHeader* header)
{
    Gexon* const unit = header->unit;
    if (!header->clonePool || !unit->m_clones || unit->IsClone())
        return;
    const Temporarily onlyClones(&m_onlyClones, true);
    for (Gexon* clone : std::vector(unit->m_clones->begin(), unit->m_clones->end())) {
        DataSpace* const pooled = clone->m_execution.dataBlock;
        if (!pooled || pooled->Header()->clonePool != header->clonePool)
            continue;
        if (m_reserve || !TakeMadeAlone(pooled->Header())) {
            VisitDataSpace(pooled);
            continue;
        }
        const Aside aside;  // this pass may have released already what the clone's code has reserved once more
        Repeat({.dataSpace = pooled, .onlyClones = true}, false);
    }
}

// -- Classes and type definitions

template <class Visit> static void ForEachRef(Gexon* unit, QuadChar kind, Visit visit)
{
    if (!unit->m_linkObj)
        return;
    for (LinkRefIterator it(unit->m_linkObj->GetRefs(), kind); it.More(); it.Next())
        if (LinkObj* const refee = it.Current()->GetRefee())
            visit(refee);
}

void KQReservation::VisitClasses(Gexon* unit)
{
    if (m_onlyClones || !unit->m_linkObj)
        return;
    IUDClass& classes = Component<IUDClass>::Get();
    if (unit->IsClassMember() && !unit->HasPersist2Bit27())
        (void)(m_reserve ? classes.ReserveUDClass(unit->m_library, this) : classes.UnreserveUDClass(unit->m_library, this));
    ForEachRef(unit, kMethodRef, [&](LinkObj* api) {
        if (void* const udClass = classes.GetTargetUDClass(api))
            (void)(m_reserve ? classes.ReserveUDClassAPI(udClass, this, api) : classes.UnreserveUDClassAPI(udClass, this, api));
    });
}

void KQReservation::VisitTypedefs(Gexon* unit)
{
    ForEachRef(unit, kLinkBaseType, [this](LinkObj* refee) {
        if (const AbstractNonKQNonHeapTypedefReferHelper* const helper = refee->GetNonKQNonHeapTypedefReferHelper())
            helper->ReserveUnreserveTypedefs(*this);
    });
}

void ForgetReservations(DSHeader* header)
{
    const std::unique_ptr<CloneReservations> nested(std::exchange(header->nestedReservations, nullptr));
    if (!nested)
        return;
    const std::lock_guard guard(gReservationRights);
    std::erase(gNested, nested.get());
}

void ForgetReserved(const void* unitOrDataSpace)
{
    Component<IUDClass>::Get().ForgetReserver(unitOrDataSpace);
    const auto names = [=](const KQReservation::Root& root) {
        return root.dataSpace == unitOrDataSpace || root.unit == unitOrDataSpace || root.caller == unitOrDataSpace;
    };
    const std::lock_guard guard(gReservationRights);
    for (CloneReservations* const each : gNested)
        std::erase_if(each->requests, names);
}

// -- For other folders

void CountUnits(int32_t delta) { gUnits += delta; }
int32_t NumberOfUnits() { return gUnits; }

template <class Request> static void Reserve(bool reserve, KQReservation::Kind kind, Request request)
{
    const LettingGo memory;  // uses the memory reserve, because a half-done reservation would stop the engine
    try {
        KQReservation reservation(reserve, kind);
        request(reservation);
        reservation.GetReady();
    } catch (const std::bad_alloc&) {  // from here on it would be unknown what is reserved
        DBG_REPORT(kDAbort, "Quormex ran out of memory in KQReservation, leaving the execution system in an unrecoverable state.");
    }
}

void ReserveUnreserveAllCounted(const std::vector<KQReservation::Root>& all, bool reserve)
{
    Reserve(reserve, KQReservation::kCounted, [&](KQReservation& request) {
        for (const KQReservation::Root& root : all)
            request.DoNext(root);
    });
}
void ReserveUnreserveKQ(Gexon* unit, bool reserve)
{
    Reserve(reserve, KQReservation::kOrdinary, [=](KQReservation& request) { request.DoUnit(unit); });
}
void ReserveUnreserveKQCounted(Gexon* unit, bool reserve)
{
    Reserve(reserve, KQReservation::kCounted, [=](KQReservation& request) { request.DoUnit(unit); });
}
void ReserveUnreserveSubKQsOfKQCounted(Gexon* unit, bool reserve)
{
    Reserve(reserve, KQReservation::kCounted, [=](KQReservation& request) { request.DoSubUnits(unit); });
}
void ReserveUnreserveDSCounted(OrNull<DataSpace*> dataSpace, bool reserve)
{
    Reserve(reserve, KQReservation::kCounted, [=](KQReservation& request) { request.DoDataSpace(dataSpace); });
}

namespace {

class Reservations final : public IKQReservation {
    bool HasMemory() override
    {
        constexpr int32_t kNodesOfUnit = 2;  // one for the unit, and one for its data space or class
        const auto keepNodes = [] {
            const LettingGo mayUseReserve;  // may use the memory reserve: HasReserve then tells whether it is used up
            KeptMemory::Keep(gUnits * kNodesOfUnit);
        };
        return !CodeOf(keepNodes) && LettingGo::HasReserve();
    }
    void ReserveUnreserveDS(DataSpace* dataSpace, bool reserve) override
    {
        Reserve(reserve, KQReservation::kOrdinary, [=](KQReservation& request) { request.DoDataSpace(dataSpace); });
    }
    void ReserveUnreserveSubKQsOfKQ(Gexon* unit, bool reserve) override
    {
        Reserve(reserve, KQReservation::kOrdinary, [=](KQReservation& request) { request.DoSubUnits(unit); });
    }
    void ReserveUnreserveDSNewPooledClone(DataSpace* dataSpace, bool reserve) override
    {
        Reserve(reserve, KQReservation::kOrdinary, [=](KQReservation& request) { request.DoNewPooledClone(dataSpace); });
    }
    void KQNotReservable(Gexon* unit) override { ::KQNotReservable(unit); }
    void KQReservable(Gexon* unit) override { ::KQReservable(unit); }
};

}  // namespace

IKQReservation* GetKQReservationInterface()
{
    static constinit Reservations reservations;
    return &reservations;
}
