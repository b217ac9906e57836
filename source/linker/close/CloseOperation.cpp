/*
 * Collects link objects that are to be deleted and removes them together in passes. The outermost
 * AutoCloseOperation starts the shared operation, AddToCloseList fills its two lists, and Finish
 * runs passes until both are empty or an exception ends them. A pass marks what the listed objects
 * keep alive, takes the marks back from what is still needed, queues the rest, stops running units
 * and deletes what is queued. The leak proofer, also a shared object, gathers new objects while a
 * scope is active and hands them to Purge, which feeds the same lists.
 */
#include "linker/close/CloseOperation.h"
#include "components/IAppServerExec.h"
#include "components/IEditor.h"
#include "components/IGexon.h"
#include "components/IKQLinkerCallbacks.h"
#include "context/IKQExecutionState.h"
#include "context/JQContext.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThThread.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/RealLinkObj.h"
#include "types/core/UnusedTypes.h"
#include <algorithm>

bool gOutOfOrderClose = false;

static IKQLinkerCallbacks& Units() { return Component<IKQLinkerCallbacks>::Get(); }
static Gexon* UnitOf(OrNull<const LinkObj*> object) { return Units().GetKQForLinkObj(object); }

// -- The scope

AutoCloseOperation::AutoCloseOperation(Order order) : m_started(!LinkObj::CloseOperation::GCloseOp().IsInProgress())
{
    // m_started is settled before this call makes the operation busy. A scope opened inside
    // another finds it busy, so its Finish deletes nothing and the objects wait for the outer
    // scope.
    if (m_started)
        LinkObj::CloseOperation::GCloseOp().StartCloseOp(order);
}

MgErr AutoCloseOperation::Finish()
{
    if (!m_started || m_finished)
        return kNoErr;
    m_finished = true;
    if (!ThIsStartUpThread()) {
        DBG_REPORT(kDAbort, "The close operation should only ever execute in the UI thread.");
        return kFailureErr;
    }
    return LinkObj::CloseOperation::GCloseOp().FinishCloseOp();
}

// -- The operation

static constinit LinkObj::CloseOperation gCloseOperation;
LinkObj::CloseOperation& LinkObj::CloseOperation::GCloseOp() { return gCloseOperation; }

void LinkObj::CloseOperation::StartCloseOp(AutoCloseOperation::Order order)
{
    if (IsInProgress()) {
        DBG_REPORT(kDWarn, "LinkObj::CloseOperation::StartCloseOp() called when save state machine is not idle");
        return;
    }
    ClearFlagsOnAllLinkObjs(kObjStartOpClearFlags_MASK);
    m_principal = nullptr;
    m_state = order == AutoCloseOperation::kDirect ? kOpen : kOpenDeferAll;
}

MgErr LinkObj::CloseOperation::AddToCloseList(LinkObj* object, bool direct)
{
    // Example: in state kOpen, A added with direct true is handled in the first pass, and B added
    // with false waits for the second. In kOpenDeferAll both wait and go together in the first.
    // During kFinishing every object waits, so the list of the running pass doesn't grow.
    const bool now = m_state == kOpen && direct;
    // The flag is set after push_back: if that throws, the object isn't marked as listed. A flag
    // without a list entry would make Purge refuse the object.
    return CodeOf([&] {
        (now ? m_purgeList : m_closeList).push_back(object);
        object->SetFlags(now ? kObjOnPurgeList : kObjOnCloseList);
    });
}

void LinkObj::CloseOperation::TakeFromCloseList(LinkObj* object)
{
    std::erase(m_closeList, object);
    object->ClearFlags(kObjOnCloseList);
}

void LinkObj::CloseOperation::TakeCloseList()
{
    m_purgeList.insert(m_purgeList.end(), m_closeList.begin(), m_closeList.end());
    for (LinkObj* object : m_closeList) {
        object->SetFlags(kObjOnPurgeList);
        object->ClearFlags(kObjOnCloseList);
    }
    m_closeList.clear();
}

// Ends the operation, even after an exception: one that never became idle would keep all objects in memory from then on.
void LinkObj::CloseOperation::EndCloseOp()
{
    for (std::vector<LinkObj*>* list : {&m_purgeList, &m_closeList}) {
        for (LinkObj* object : *list)
            object->ClearFlags(kObjOnPurgeList | kObjOnCloseList);
        list->clear();
    }
    m_state = kIdle;
    m_principal = nullptr;
    gOutOfOrderClose = false;
}

MgErr LinkObj::CloseOperation::FinishCloseOp()
{
    const LettingGo reserve;
    DeferGarbageCollectDictionariesOnKQDispose(true);
    const MgErr err = CodeOf([&] {
        if (m_purgeList.empty())
            TakeCloseList();
        m_state = kFinishing;
        for (; !m_purgeList.empty(); TakeCloseList())
            RunPass();
    });
    DeferGarbageCollectDictionariesOnKQDispose(false);
    // The operation must be idle before the contexts are processed, so that what they close can
    // start an operation of its own.
    EndCloseOp();
    const MgErr contextErr = CodeOf(JQContext::ProcessCtxtUninitQueue);  // contexts that remain are closed with the engine at the latest
    return err ? err : contextErr;
}

void LinkObj::CloseOperation::RunPass()
{
    m_pass++;
    // All marks must be set before the first test, because HasConsentToPurge asks whether the
    // refers are marked. Example: X refers to Y and both are listed, Y first. Tested before X is
    // marked, Y would seem to be needed and would stay.
    for (size_t i = 0; i < m_purgeList.size(); i++)
        m_purgeList[i]->BroadcastNeedsRemoveMark(nullptr, 0);
    for (size_t i = 0; i < m_purgeList.size(); i++)
        m_purgeList[i]->BroadcastNeedsRemoveTestClear();
    if (gOutOfOrderClose)
        DBG_REPORT(kDWarnInternal, "gOutOfOrderClose is already set");
    gOutOfOrderClose = true;
    LinkObjQueue queue;
    QueueMarked(queue);
    DisposeCollected(queue);
    RemoveQueued(queue);
    gOutOfOrderClose = false;
    // Marks left over would make BroadcastNeedsRemoveMark return at once in the next pass, without
    // reaching the refees.
    ClearFlagsOnAllLinkObjs(kObjBroadcastFlags_MASK);
}

void LinkObj::CloseOperation::QueueMarked(LinkObjQueue& queue)
{
    for (LinkObj* object : std::exchange(m_purgeList, {}))
        (void)object->ProcessRemoveMarks(&queue);  // errors are reported; an object that can't be queued stays in memory
    std::erase_if(m_closeList, [](LinkObj* object) {
        if (object->m_onRemoveQueue)
            object->ClearFlags(kObjOnCloseList);
        return object->m_onRemoveQueue;
    });
}

// -- Disposal

static bool IsRunning(OrNull<const Gexon*> unit) { return unit && Component<IGexon>::Get().RunsItself(unit); }

// Stops running units. One may run because of another, so a unit that doesn't stop is tried again after all others, and harder.
static void StopRunning(std::vector<LinkObj*>& units)
{
    IGexon& program = Component<IGexon>::Get();
    for (size_t i = 0, untried = 0; i < units.size();) {
        Gexon* unit = UnitOf(units[i]);
        if (IsRunning(unit) && untried < units.size()) {
            untried = std::max(untried, i + 1);
            program.PhasedCloseDisconnectResetAndRemove(unit, 1);
            if (IsRunning(unit) && untried < units.size()) {
                // Moves the stubborn unit back and brings forward one that hasn't had its turn.
                // Example: if A, B and C all go on running, the order becomes B A C, then C A B.
                // untried is then 3, so from here on a unit that still runs gets the call with 2.
                std::swap(units[i], units[untried++]);
                continue;
            }
        }
        if (IsRunning(unit)) {
            program.PhasedCloseDisconnectResetAndRemove(unit, 2);
            if (!IsRunning(unit)) {
                // The unit that has just stopped may have kept others running, so the scan starts
                // again at the front. Stopped units are passed over.
                i = 0;
                continue;
            }
            DBG_REPORT(kDPrintf, "THE KQ " << units[i]->Identity() << " WON'T DIE!!!");
        }
        i++;
    }
}

static void CloseWindow(LinkObj* object)
{
    // The flag is cleared after the first call, so RemoveQueued can call this again for units that
    // PrepareUnit has already handled.
    if (!object->HasFlags(kObjMarkedForPurge))
        return;
    (void)object->ClosePrincipalWindow_FOR_CLOSE_OP(false);  // the object is deleted whatever this returns
    object->ClearFlags(kObjMarkedForPurge);
}

static void PrepareUnit(LinkObj* object)
{
    CloseWindow(object);
    if (Gexon* unit = UnitOf(object))
        Units().SetBeingDisposedOf(unit, true);
}

// Tells whether an object that stays in memory needs this one. Classes that stay only because of their values don't count.
bool LinkObj::CloseOperation::IsNeeded(LinkObj* object)
{
    // The list grows while it is walked, hence the index. It gathers the object, aliases, and
    // refers that stay only because of their values, since a need for one of these is a need for
    // the object. Example: class C refers to the object but would dodge removal. The answer is
    // true only if something that stays on its own account needs C or the object.
    std::vector<LinkObj*> objects = {object};
    for (size_t i = 0; i < objects.size(); i++) {
        for (AllRefsIterator refs(objects[i]->GetRefdBy()); refs.More(); refs.Next()) {
            LinkObj* const refer = refs.Current()->GetRefer();
            LinkObj* const real = refer ? refer->GetRealLinkObj() : nullptr;
            if (!real || real->m_onRemoveQueue || refs.Current()->ConsentsToPurgeRefee() || std::ranges::count(objects, real))
                continue;
            if (!real->ShouldDodgeRemoval())
                return true;
            objects.push_back(real);
        }
        if (const auto* const real = dynamic_cast<const RealLinkObj*>(objects[i]))
            objects.insert(objects.end(), real->GetAliasLinkObjSet().begin(), real->GetAliasLinkObjSet().end());
    }
    return false;
}

void LinkObj::CloseOperation::Keep(LinkObj* object)
{
    // Without the queue mark, references from this object count again in IsNeeded. EndRuns relies
    // on that to find what else must stay.
    object->m_onRemoveQueue = false;
    if (Gexon* const unit = UnitOf(object))
        Units().SetBeingDisposedOf(unit, false);
}

// Ends the runs of units that are to be deleted. The main loop runs meanwhile and may load objects that use some of them: these are kept,
// with everything that they use (other units, their class or library, and their types).
void LinkObj::CloseOperation::EndRuns(std::vector<LinkObj*>& units, std::vector<LinkObj*>& others)
{
    if (std::none_of(units.begin(), units.end(), [](const LinkObj* object) { return IsRunning(UnitOf(object)); }))
        return;
    std::vector<const LinkObj*> goAnyway, kept;
    // Objects that are needed even before the runs end go all the same. Only a need that arises
    // while StopRunning is at work keeps an object.
    for (const std::vector<LinkObj*>* objects : {&units, &others})
        std::copy_if(objects->begin(), objects->end(), std::back_inserter(goAnyway), IsNeeded);
    StopRunning(units);
    const auto isAmong = [](const std::vector<const LinkObj*>& objects, const LinkObj* object) { return std::count(objects.begin(), objects.end(), object) > 0; };
    const auto stays = [&](LinkObj* object) {
        Gexon* const unit = UnitOf(object);
        Gexon* const original = unit ? Units().GetOriginalOfClone(unit) : nullptr;
        // A clone shares the fate of its original: it stays only if the original has been kept.
        if (original ? !isAmong(kept, Units().GetLinkObj(original)) : isAmong(goAnyway, object) || !IsNeeded(object))
            return false;
        kept.push_back(object);
        Keep(object);
        return true;
    };
    // Repeats until a round keeps nothing new, as a kept object may need others. Example: a newly
    // loaded X uses unit U, and U uses library L. If L is looked at before U, nothing needs it
    // yet, and the next round keeps it.
    while (std::erase_if(units, stays) + std::erase_if(others, stays) > 0) {
    }
}

void LinkObj::CloseOperation::DisposeCollected(LinkObjQueue& queue)
{
    LeakProofScope leaks(true, 0);
    std::vector<LinkObj*> objects = queue.TakeAll();
    const auto behindUnits = std::stable_partition(objects.begin(), objects.end(), [](LinkObj* object) { return object->InheritsFrom(kAnyKQLinkObjType); });
    std::vector<LinkObj*> units(objects.begin(), behindUnits), others(behindUnits, objects.end());
    std::for_each(units.begin(), units.end(), PrepareUnit);
    std::for_each(others.begin(), others.end(), [](LinkObj* object) { object->PrepareToLeaveMemory(); });
    EndRuns(units, others);
    IAppServerExec& server = Component<IAppServerExec>::Get();
    server.CallAllAutoKQRefReleaseProcs();
    for (LinkObj* object : units)
        if (Gexon* unit = UnitOf(object); unit && Component<IGexon>::Get().GetKQExecState(unit) == kKQReserved)
            server.DisposeKQRefList(unit);
    // EndRuns may have shortened both lists. Example: of 3 units and 2 others one unit is kept, so
    // 2 and 2 are copied back and the fifth place is erased.
    objects.erase(std::copy(others.begin(), others.end(), std::copy(units.begin(), units.end(), objects.begin())), objects.end());
    // Removes bad objects first, so that they take back their bad news themselves: otherwise each of the others would do so, through the
    // whole graph.
    std::stable_partition(objects.begin(), objects.end(), [](LinkObj* object) { return object->IsSelfBad(); });
    // From here on no object can be kept, as MarkRemoved sets its flags for good. The queue sorts
    // the objects again, so this loop decides only the order of marking.
    for (LinkObj* object : objects) {
        queue.Push(object);
        object->MarkRemoved();
    }
    // During the operation Purge only puts the orphan on the close list. The next pass deals with
    // it, and nothing is deleted at this point.
    for (LinkObj* orphan : leaks.TakeList())
        orphan->Purge(0, 1);
}

void LinkObj::CloseOperation::RemoveQueued(LinkObjQueue& queue)
{
    IEditor& editor = Component<IEditor>::Get();
    const int32_t busy = editor.StillBusy(1, 0);
    // Pop takes the queue mark off the object, and Remove needs that: it refuses an object that
    // still has it. Refees that go too are in the queue themselves, so the removal needn't
    // recurse.
    while (LinkObj* object = queue.Pop()) {
        editor.StillBusy(1, 0);
        CloseWindow(object);
        // After an error the others are still removed: with their marks they couldn't stay.
        (void)CodeOf([&] { return object->RemoveNoRecurse(); });
    }
    editor.StillBusy(busy, 0);
}

// -- Leaks

static constinit LinkObj::LeakProofer gLeakProofer;
LinkObj::LeakProofer& LinkObj::LeakProofer::GLeakProofer() { return gLeakProofer; }

void LinkObj::LeakProofer::Start(int32_t unused)
{
    if (m_running) {
        DBG_REPORT(kDWarn, "Starting leak proofer while leak proofer is already running");
        return;
    }
    m_running = true;
    m_purgeMode = unused;
    m_list.clear();
}

void LinkObj::LeakProofer::Finish()
{
    if (!m_running)
        DBG_REPORT(kDWarn, "Finishing leak proofer while leak proofer is not running");
    // Switched off before the purges, so that objects created by them aren't added to a list that
    // has already been taken.
    m_running = false;
    for (LinkObj* object : TakeList())
        object->Purge(0, m_purgeMode);
}

bool LinkObj::LeakProofer::Add(OrNull<LinkObj*> object)
{
    if (!object || !m_running)
        return false;
    if (const Gexon* unit = object->InheritsFrom(kAnyKQLinkObjType) ? UnitOf(object) : nullptr; unit && Units().StaysWhenLeaked(unit))
        return false;
    return CodeOf([&] { m_list.push_back(object); }) == kNoErr;
}

bool LinkObj::LeakProofer::Remove(LinkObj* object) { return std::erase(m_list, object) > 0; }

LeakProofScope::LeakProofScope(bool start, int32_t unused) : m_active(start && !LinkObj::LeakProofer::GLeakProofer().IsRunning())
{
    if (!m_active)
        return;
    if (!LinkObj::CloseOperation::GCloseOp().IsInProgress())
        DBG_REPORT(kDWarn, "Running leak proofer while no CloseOp is in progress!");
    LinkObj::LeakProofer::GLeakProofer().Start(unused);
}

LeakProofScope::~LeakProofScope()
{
    if (m_active)
        LinkObj::LeakProofer::GLeakProofer().Finish();
}

std::vector<LinkObj*> LeakProofScope::TakeList()
{
    // An inactive scope gets an empty list; the objects stay with the outer scope that collects
    // them.
    return m_active ? LinkObj::LeakProofer::GLeakProofer().TakeList() : std::vector<LinkObj*>();
}
