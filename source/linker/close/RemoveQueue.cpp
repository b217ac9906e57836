#include "linker/close/RemoveQueue.h"
#include "context/JQContext.h"
#include "core/memory/LettingGo.h"
#include "linker/close/CloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/state/RecalcLinkObjDeferMgr.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

uint64_t LinkObj::gPurgeScratchCallCounter = 0;

// -- The queue

// Tells whether `a` is removed after `b`. Equal objects are removed in the order in which they were queued: callers before callees, so that
// each stands at the beginning of the lists that it leaves.
bool LinkObjQueue::GoesLater(LinkObj* a, LinkObj* b)
{
    return a->CloseOpCompare(b) || (a->m_number > b->m_number && !b->CloseOpCompare(a));
}

void LinkObjQueue::Push(LinkObj* object)
{
    m_heap.push_back(object);
    std::push_heap(m_heap.begin(), m_heap.end(), GoesLater);
    object->m_onRemoveQueue = true;
}

LinkObj* LinkObjQueue::Pop()
{
    if (m_heap.empty())
        return nullptr;
    std::pop_heap(m_heap.begin(), m_heap.end(), GoesLater);
    LinkObj* object = m_heap.back();
    m_heap.pop_back();
    object->m_onRemoveQueue = false;
    return object;
}

std::vector<LinkObj*> LinkObjQueue::TakeAll()
{
    std::sort_heap(m_heap.begin(), m_heap.end(), GoesLater);
    std::vector<LinkObj*> objects(m_heap.rbegin(), m_heap.rend());
    m_heap.clear();
    return objects;
}

LinkObjQueue::~LinkObjQueue()
{
    for (LinkObj* object : m_heap)
        object->m_onRemoveQueue = false;
}

// Returns the priority in the queue. Ordinary contexts are closed first. The low four bits order the kinds of objects in one context.
uint32_t LinkObj::QueuePriority()
{
    static constexpr struct {
        const char* name;
        uint32_t order;
    } kPrivateContexts[] = {
        {"FQ.JQ.NoKQs", 0}, {"FQ.JQ.MxJqProvider", 2}, {"FQ.JQ.HexletCodeGen", 4}, {"FQ.JQ.Hexlet", 4}, {"FQ.JQ.XSFPCodeGen", 4},
    };
    constexpr uint32_t kOtherPrivate = 8, kOrdinary = 10;
    const JQContext* context = Identity().GetContext();
    uint32_t order = context && context->IsPrivate() ? kOtherPrivate : kOrdinary;
    if (order == kOtherPrivate)
        for (const auto& known : kPrivateContexts)
            if (StdStringFromPStr(context->Name()) == known.name)
                order = known.order;
    return order * 16 + 7;
}

// -- Whether an object may be deleted

bool LinkObj::CanBePurged()
{
    gPurgeScratchCallCounter++;
    LinkObj* real = GetRealLinkObj();
    return !real || real->CanBePurged_Recurse();
}

// Tells whether the object can be purged. A circle of references that comes back to the object finds the answer noted here, and counts it
// accordingly.
bool LinkObj::CanBePurged_Recurse()
{
    if (m_purgeStamp == gPurgeScratchCallCounter)
        return m_purgeAnswer;
    m_purgeStamp = gPurgeScratchCallCounter;
    m_purgeAnswer = CanBeRemovedAlone();
    if (!m_purgeAnswer)
        return false;
    for (AllRefsIterator refs(GetRefdBy()); refs.More(); refs.Next())
        if (!refs.Current()->ConsentsToPurgeRefee() && !refs.Current()->GetRefer()->CanBePurged_Recurse())
            return false;
    return true;
}

bool LinkObj::HasConsentToPurge()
{
    for (AllRefsIterator refs(GetRefdBy()); refs.More(); refs.Next())
        if (!refs.Current()->ConsentsToPurgeRefee() && !refs.Current()->GetRefer()->HasFlags(kObjNeedsRemove))
            return false;
    return true;
}

bool LinkObj::Purge(Bool32 direct, int32_t unused)
{
    const LettingGo reserve;
    const LinkIdentity identity = Identity();
    const QuadChar type = GetType();
    if (HasFlags(kObjOnPurgeList | kObjOnCloseList | kObjBeingRemoved))
        return false;
    AutoCloseOperation scope(AutoCloseOperation::Order(direct != 0));
    if (CloseOperation::GCloseOp().AddToCloseList(this, direct) || !scope.Started())
        return false;
    (void)scope.Finish();  // whether the object was deleted is tested below
    return !LinkObjFindByName(identity, type);
}

// -- Marks: the objects that a closed object keeps alive are deleted with it, unless another object needs them.

template <class Visit> static void VisitKeptRefees(LinkRefList& refList, Visit visit)
{
    for (AllRefsIterator refs(refList); refs.More(); refs.Next())
        if (LinkObj* refee = refs.Current()->GetRefee(); refee && !refs.Current()->ConsentsToPurgeRefee())
            visit(refee);
}

int32_t LinkObj::BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone)
{
    if (HasFlags(kObjNeedsRemove))
        return 1;
    SetFlags(markOrNone | kObjBeingRemoved | kObjNeedsRemove);
    if (contexts)
        contexts->insert(Identity().GetContext());
    VisitKeptRefees(GetRefs(), [&](LinkObj* refee) { refee->BroadcastNeedsRemoveMark(contexts, markOrNone); });
    return 0;
}

int32_t LinkObj::BroadcastNeedsRemoveTestClear()
{
    if (HasFlags(kObjRemoveTested) || !HasFlags(kObjNeedsRemove))
        return 1;
    SetFlags(kObjRemoveTested);
    if (HasConsentToPurge() && CanBeRemovedAlone())
        VisitKeptRefees(GetRefs(), [](LinkObj* refee) { refee->BroadcastNeedsRemoveTestClear(); });
    else
        BroadcastNeedsRemoveClear();
    return 0;
}

int32_t LinkObj::BroadcastNeedsRemoveClear()
{
    if (!HasFlags(kObjNeedsRemove))
        return 1;
    ClearFlags(kObjBeingRemoved | kObjNeedsRemove);
    VisitKeptRefees(GetRefs(), [](LinkObj* refee) { refee->BroadcastNeedsRemoveClear(); });
    return 0;
}

// -- Queueing

MgErr LinkObj::DodgeRemoval(bool closeWindow)
{
    HasDodgedRemoval();
    GeneologyUnload();
    MgErr err = kNoErr;
    if (closeWindow && HasFlags(kObjMarkedForPurge)) {
        err = ClosePrincipalWindow_FOR_CLOSE_OP(true);
        ClearFlags(kObjMarkedForPurge);
    }
    ClearFlags(kObjStartOpClearFlags_MASK & ~uint64_t(kObjKeptOnDodge));
    return err;
}

MgErr LinkObj::AddToRemoveQueue(LinkObjQueue* queue, bool closeWindow)
{
    const MgErr err = CodeOf([&] {
        if (ShouldDodgeRemoval())
            OrThrow(DodgeRemoval(closeWindow));
        else
            queue->Push(this);
        OrThrow(EnqueueRefees(queue));
    });
    if (err)
        DBG_REPORT(kDWarnInternal, "Catch exception in LinkObj::AddToRemoveQueue");
    return err;
}

MgErr LinkObj::EnqueueRefees(LinkObjQueue* queue)
{
    for (AllRefsIterator refs(GetRefs()); refs.More(); refs.Next()) {
        LinkObj* refee = refs.Current()->GetRefee();
        LinkObj* real = refee ? refee->GetRealLinkObj() : nullptr;
        if (!real || !real->HasFlags(kObjNeedsRemove) || real->HasFlags(kObjOnPurgeList))
            continue;
        real->ClearFlags(kObjNeedsRemove);
        if (MgErr err = real->AddToRemoveQueue(queue, false))
            return err;
    }
    return kNoErr;
}

MgErr LinkObj::ProcessRemoveMarks(LinkObjQueue* queue)
{
    const bool remove = HasFlags(kObjNeedsRemove), close = HasFlags(kObjMarkedForPurge);
    ClearFlags(kObjOnPurgeList);
    if (remove) {
        ClearFlags(kObjNeedsRemove);
        return AddToRemoveQueue(queue, true);
    }
    if (!close)
        return kNoErr;
    const MgErr err = ClosePrincipalWindow_FOR_CLOSE_OP(true);
    ClearFlags(kObjMarkedForPurge);
    return err;
}

// -- Removal

void LinkObj::MarkRemoved()
{
    if (GetRealLinkObjForErrReport() == this) {
        RecalcLinkObjDeferMgr manager;
        (void)StartLinkObjErrRecalculation(&manager, nullptr);  // a deleted object has no state to keep
    }
    SetFlagsForGood(kObjRecalcPending | kObjFrozen);
}

// Empties a list of references. A reference that can't be unbound is deleted, because none may point to a deleted object. Needs no memory.
template <class LetGo> static void EmptyList(LinkRefList& refs, LetGo letGo)
{
    while (const int32_t count = refs.Count()) {
        LinkRef* ref = refs.At(0);
        (void)CodeOf([&] { return letGo(ref); });
        if (refs.Count() == count && refs.At(0) == ref)
            (void)ref->LinkRef::RemoveNoRecurse();
    }
}

MgErr LinkObj::Remove(bool recurse)
{
    if (HasFlags(kObjUnlisted)) {
        delete this;
        return kNoErr;
    }
    const LettingGo reserve;  // objects that refer to this one must be notified, even without memory
    // If two units that call each other can't be loaded, the first releases the second, which must then be removed by force.
    if (HasFlags(kObjOnCloseList) && !m_onRemoveQueue)
        CloseOperation::GCloseOp().TakeFromCloseList(this);
    if (m_onRemoveQueue || (HasFlags(kObjOnPurgeList) && !HasFlags(kObjBeingRemoved))) {
        DBG_REPORT(kDAbort, "Attempting to remove " << Identity()
                                                    << " already on the close lists that close operation DID NOT APPROVE. There is no safe way to recover.");
        return kFailureErr;
    }
    SetFlagsForGood(kObjBeingRemoved);
    MarkRemoved();
    EmptyList(GetRefdBy(), [](LinkRef* ref) { return ref->ChangeRefee(nullptr); });
    EmptyList(GetRefs(), [recurse](LinkRef* ref) { return recurse ? ref->RemoveRecurse() : ref->RemoveNoRecurse(); });
    LeakProofRemove();
    RemoveFromLinkTable();
    delete this;
    return kNoErr;
}

MgErr LinkObj::RemoveNoRecurse() { return Remove(false); }

MgErr LinkObj::RemoveRecurse()
{
    AutoCloseOperation scope;
    return Remove(true);
}
