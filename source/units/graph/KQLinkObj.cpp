#include "units/graph/KQLinkObj.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "components/IGexon.h"
#include "linker/close/CloseOperation.h"
#include "linker/graph/LinkIdentityBreadCrumb.h"
#include "linker/graph/LinkTable.h"
#include "types/core/variants/JQDataReader.h"
#include "units/CallerCalleeIter.h"
#include "units/clones/KQClones.h"
#include "units/graph/DSLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQHealth.h"
#include "units/KQImports.h"
#include "units/KQReservation.h"
#include "units/instances/InstanceNames.h"

KQLinkObj::KQLinkObj(QuadChar unitTypeOrAny, Gexon* unit,
                     const LinkIdentity& identity) : DownLoadableLinkObj(identity, 1), m_type(unitTypeOrAny), m_unit(unit)
{
    if (unit->m_deferLibraryCheck)
        SetFlags(kObjRecalcPending);
    unit->m_linkObj = this;
    if (DSLinkObj* const alias = FindDSLinkObjForKQ(unit->m_execution.dataBlock))
        InsertAlias(alias);
}

KQLinkObj::~KQLinkObj() { m_unit->m_linkObj = nullptr; }

KQLinkObj* CreateKQLinkObj(MgErr* err, OrNull<LoadState*> load, Gexon* unit, QuadChar typeOrAny, const LinkIdentity& identity, bool frozen)
{
    if (LinkObjFindByName(identity, typeOrAny ? typeOrAny : kAnyKQLinkObjType)) {
        *err = kArgErr;
        return nullptr;
    }
    KQLinkObj* object = nullptr;
    *err = CodeOf([&] {
        object = new KQLinkObj(typeOrAny, unit, identity);
        if (frozen)
            object->SetFlags(kObjFrozen);
        return LinkObj::CompleteCreation(object, load);
    });
    return object;
}

Gexon* GetKQFromLinkObj(OrNull<const LinkObj*> object)
{
    if (!object)
        return nullptr;
    if (object->InheritsFrom(kAnyKQLinkObjType))
        return static_cast<const KQLinkObj*>(object)->GetKQ();
    if (!object->InheritsFrom(kDSLinkObjType))
        return nullptr;
    if (const DataSpace* const dataSpace = static_cast<const DSLinkObj*>(object)->GetDS())
        return dataSpace->Header()->unit;
    DBG_REPORT(kDWarnInternal, "Why is the dataspace NULL? obj=" << object->Identity());
    return nullptr;
}

// -- Friends

MgErr KQLinkObj::ReadFriendshipGuidTable(JQDataReader* reader)
{
    return CodeOf([&] {
        m_friends.clear();
        for (uint32_t left = reader->ReadU32(); left > 0 && !reader->GetError(); left--) {
            QualifiedName library;
            JQGuidType number;
            if (const MgErr err = library.UnFlatten(reader))
                return err;
            reader->ReadBytes(&number, sizeof number);
            if (!reader->GetError())
                m_friends[library] = number;
        }
        return reader->GetError();
    });
}

JQGuidType KQLinkObj::FindFriendshipGuid(const QualifiedName& library) const
{
    const auto found = m_friends.find(library);
    return found == m_friends.end() ? gNullJQGuid : found->second;
}

LinkRef* KQLinkObj::GetOwningInstanceRef() { return LinkRefIterator(GetRefs(), kOwnerRef).Current(); }

// -- Name and place

static bool IsNested(const LinkIdentity& identity) { return Component<IGexon>::Get().IsEmbeddedInstanceIdentity(identity); }

// Returns whether two names of nested units are the same. Units inside the files of others have no path, so their
// owners' names are compared, too.
static bool SameNestedNames(QualifiedName a, QualifiedName b)
{
    const auto sameLastPart = [&] { return PathRef::StringsEqual(a.GetPart(a.GetNumParts() - 1), b.GetPart(b.GetNumParts() - 1), kIgnoreCase); };
    while (IsInstanceFormatName(a) && IsInstanceFormatName(b))
        if (!sameLastPart() || ComputeOwnerName(a, &a) || ComputeOwnerName(b, &b))
            return false;
    return IsInstanceFormatName(a) == IsInstanceFormatName(b) && sameLastPart();
}

bool KQLinkObj::IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const
{
    if (m_unit->IsClone() || !LinkObj::IsMyIdentity(identity, anyContext))
        return false;
    if (!identity.HasEmptyPath() || !Identity().HasEmptyPath() || (!IsNested(identity) && !IsNested(Identity())))
        return true;
    return SameNestedNames(identity.GetName(), Identity().GetName());
}

LinkObj::ContainingLibraryResult KQLinkObj::CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                                   OrNull<const LinkIdentity**> identity)
{
    LinkObj* const own = type == kNearestLibrary || type == kAccessLibrary ? m_unit->m_library : nullptr;
    if (library)
        *library = reinterpret_cast<JQLibrary*>(own);
    if (identity)
        *identity = own ? &own->Identity() : nullptr;
    if (type != kNearestLibrary && type != kAccessLibrary)
        return kNoLibraryAnswer;
    if (own)
        return kInLibrary;
    return m_unit->IsInLibrary() ? kLibraryNotKnownYet : kInNoLibrary;
}

bool KQLinkObj::HasWarningsCore()
{
    return bool(m_unit->m_persistFlags1 & kKQWarnings);
}

int32_t KQLinkObj::AllLinkRefsUnflattened() { return m_unit->m_flags5 & kKQLoadingRefs ? 2 : 1; }

int32_t KQLinkObj::FinishPartialLoad(LoadState*)
{
    SetFlags(kObjRenamed);
    return 0;
}

void KQLinkObj::MarkRenameFollowers()
{
    LinkObj::MarkRenameFollowers();
    SetFlags(kObjRenameFollower);
    for (LinkRef* ref : GetRefdBy())
        if (ref->InheritsFrom(kOwnerRef) && ref->GetRefer())
            ref->GetRefer()->MarkRenameFollowers();
}

// -- Removal

bool KQLinkObj::Purge(Bool32 direct, int32_t unused)
{
    const bool isMarked = HasFlags(kObjMarkedForPurge);
    if (isMarked && GoesAfterItsCall(m_unit, direct, kMarksAndPurges)) {
        ClearFlags(kObjMarkedForPurge);  // otherwise another operation could remove the unit meanwhile
        return false;
    }
    if (isMarked)
        Component<IProbeRuntime>::Get().PurgeProbesOf(m_unit, direct);
    return LinkObj::Purge(direct, unused);
}

uint32_t KQLinkObj::QueuePriority()
{
    constexpr uint32_t kProbe = 15, kClone = 14, kOther = 8, kNoProxyCaller = 3;
    const uint32_t base = LinkObj::QueuePriority() & 0xF0;
    if (KQIsProbe(m_unit))
        return base + kProbe;
    if (m_unit->IsClone())
        return base + kClone;
    const bool isActive = HasOwnRun(m_unit->m_execution.GetKQExecState());
    return base + kOther + (m_unit->Kind() == kPxCallerKQ ? 0 : kNoProxyCaller) + isActive;
}

static bool ContextEndsUnits(OrNull<const JQContext*> context) { return context && context->StateFlags() & kContextCloseBegun; }
static bool ContextIsMarked(OrNull<const JQContext*> context) { return context && context->StateFlags() & kContextMarked; }

bool KQLinkObj::ShouldDodgeRemoval()
{
    return !ContextIsMarked(m_unit->GetContext()) && !Component<IJQMain>::Get().IsAppExiting() &&
           Component<IUDClass>::Get().ShouldDodgeRemoval(m_unit);
}

bool KQLinkObj::CanBeRemovedAlone()
{
    if (!DownLoadableLinkObj::CanBeRemovedAlone() || this == CloseOperation::GCloseOp().PrincipalObject())
        return false;
    return ContextEndsUnits(m_unit->GetContext()) || KQIsPurgeableCore(m_unit);
}

template <class Tell> void KQLinkObj::TellImplied(Tell tellObject)
{
    std::vector<LinkObj*> implied;
    Component<IUDClass>::Get().GetImpliedRefees(this, &implied);
    for (LinkObj* object : implied)
        if (object)
            tellObject(object);
        else
            DBG_REPORT(kDWarn, "how did a NULL apiObj get in here?");
}

int32_t KQLinkObj::BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone)
{
    if (DownLoadableLinkObj::BroadcastNeedsRemoveMark(contexts, markOrNone))
        return 1;
    TellImplied([&](LinkObj* object) { object->BroadcastNeedsRemoveMark(contexts, markOrNone); });
    return 0;
}

int32_t KQLinkObj::BroadcastNeedsRemoveTestClear()
{
    const bool wasMarked = HasFlags(kObjBeingRemoved | kObjNeedsRemove);
    // Asked before the test: it clears marks, and then a unit that calls itself no longer consents.
    const bool onlyRuns = wasMarked && (KQIsActive(m_unit) || IsMainThreadIn(m_unit)) && HasConsentToPurge();
    if (DownLoadableLinkObj::BroadcastNeedsRemoveTestClear())
        return 1;
    if (wasMarked)
        TellImplied([](LinkObj* object) { object->BroadcastNeedsRemoveTestClear(); });
    if (onlyRuns && !HasFlags(kObjNeedsRemove))
        AskAgain();
    return 0;
}

// Arranges for the unit to be removed later. At present only its run keeps it loaded. If nothing tried again, it
// would remain for good, and a program that replaces the unit's file would go on with the old one.
void KQLinkObj::AskAgain()
{
    if (GoesAfterItsCall(m_unit, false, kPurges))
        return;
    if (HasOwnRun(m_unit->m_execution.GetKQExecState()))
        return CloseAtEndOfRun(m_unit);
    if (IsKeptByOthers(this) && HasConsentToPurge())  // the callers are being removed now
        (void)CloseOperation::GCloseOp().AddToCloseList(this, false);  // without memory the unit remains loaded
}

int32_t KQLinkObj::BroadcastNeedsRemoveClear()
{
    if (DownLoadableLinkObj::BroadcastNeedsRemoveClear())
        return 1;
    TellImplied([](LinkObj* object) { object->BroadcastNeedsRemoveClear(); });
    return 0;
}

MgErr KQLinkObj::EnqueueRefees(LinkObjQueue* queue)
{
    if (const MgErr err = DownLoadableLinkObj::EnqueueRefees(queue))
        return err;
    if (!m_unit->HasClones())
        return kNoErr;
    const MgErr err = CodeOf([&] {
        for (Gexon* clone : *m_unit->m_clones)
            if (LinkObj* const object = clone->m_linkObj; object && !object->HasFlags(kObjBeingRemoved)) {
                queue->Push(object);
                object->SetFlags(kObjBeingRemoved | kObjMarkedForPurge);
            }
        return kNoErr;
    });
    if (err)
        DBG_REPORT(kDWarnInternal, "Catch exception in KQLinkObj::EnqueueRefees");
    return err;
}

MgErr KQLinkObj::ClosePrincipalWindow_FOR_CLOSE_OP(bool)
{
    if (m_unit->m_execution.dataBlock)
        m_unit->m_execution.dataBlock->Header()->windowOpen = 0;
    return kNoErr;
}

// Removes a clone. Its data space is disposed of, and with it the clone and this object.
MgErr KQLinkObj::RemoveClone()
{
    EndOwnRuns(m_unit);
    if (m_disposesClone) {
        DisposeInstrument(m_unit, true);
    } else if (m_unit->m_clone.number == 0 && m_unit->m_execution.dataBlock) {
        DisposeParallelDS(m_unit->m_execution.dataBlock, nullptr);
    }
    return kNoErr;
}

// Removes the unit. If the unit's disposal called this, it does the rest itself; otherwise this begins the disposal.
MgErr KQLinkObj::RemoveUnit(bool recurse)
{
    if (m_unit->m_flags3 & kKQLeaving)
        return RemoveObject(recurse);
    const LinkIdentityBreadCrumb busyWith("KQLinkObjRemoveCore", m_unit->m_identity);
    m_unit->m_flags6 |= kKQBeingDisposedOf;
    if (m_unit->IsClone())
        return RemoveClone();
    IAppServerExec& server = Component<IAppServerExec>::Get();
    if (m_unit->Kind() != kPxCallerKQ) {
        server.DisposeKQRefList(m_unit);
        m_unit->PhasedCloseDisconnectResetAndRemove(1);
        EndOwnRuns(m_unit);
        ForcePurgeable(m_unit);
    } else if (ContextEndsUnits(m_unit->GetContext()) || ContextIsMarked(m_unit->GetContext())) {
        DBG_REPORT(kDPrintf, "Killing off ProxyCaller KQ in KQLinkObjRemoveCore() : " << m_unit);
        if (Gexon* const callee = CalleeListIter(m_unit).GetKQ())
            server.DisposeKQRefList(callee);
    }
    if (m_unit->Kind() != kPxCallerKQ && m_unit->Kind() != kPxCalleeKQ)
        DropReentrantClones(m_unit);
    Gexon* const unit = m_unit;  // this object is deleted before the unit
    DisposeKQCore(unit, true);
    const MgErr err = RemoveObject(recurse);
    DeleteKQObject(unit);
    return err;
}

// -- The parts of an application

bool KQLinkObj::ShouldMarkForDownload()
{
    const bool isOwnFile = !m_unit->HasInstanceOwner() && !(m_unit->m_persistFlags2 & kKQClassPrivateData);
    return isOwnFile && !(m_unit->Kind() == kPolyKQ && m_unit->m_identity.IsInPackedLibrary());
}

// Marks the probes on the unit's wires, too. Nothing links them to the unit, but they belong to it.
uint32_t KQLinkObj::MarkApp_(LinkObjFlags mark, LinkObjFlags visited)
{
    uint32_t count = DownLoadableLinkObj::MarkApp_(mark, visited);
    if (!m_unit->m_execution.dataBlock || !m_unit->CheckTargetSupport())
        return count;
    for (auto* probe = static_cast<Gexon*>(m_unit->m_execution.dataBlock->Header()->probeUnits); probe; probe = probe->m_probe.next)
        if (probe->m_linkObj && !probe->m_linkObj->HasFlags(visited))
            count += probe->m_linkObj->MarkApp(mark, visited);
    return count;
}

uint32_t KQLinkObj::MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited)
{
    return DownLoadableLinkObj::MarkAppRefers_(mark, visited) + Component<IUDClass>::Get().MarkAppRefers_API(m_unit, mark, visited);
}

// -- Good and bad: the unit can run if its link object is good

// Asks the library again, as the unit may have moved since the last answer.
static int32_t RefreshLibraryError(Gexon* unit)
{
    const int32_t error = SetOrClearBadKQLibrary(unit, false, nullptr, nullptr);
    if (error) {
        unit->m_persistFlags1 |= kKQBadLibrary;
        DBG_REPORT(kDPrintf, "Setting kqBadKQLibrary on " << unit);
    } else {
        unit->m_persistFlags1 &= ~kKQBadLibrary;
    }
    return error;
}

int32_t KQLinkObj::SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const
{
    constexpr int32_t kLibraryDoesNotKnowIt = 7;
    const int32_t libraryError = HasFlags(kObjBeingRemoved) ? 0 : RefreshLibraryError(m_unit);
    if (LinkObj::SetSelfErrorsCORE(ownErrorObjs, secondary))
        return 1;
    if (ownErrorObjs && m_unit->m_library && libraryError == kLibraryDoesNotKnowIt)
        ownErrorObjs->insert(m_unit->m_library);
    return m_unit->IsBad(kNotOfRefsNorLibrary);
}

void KQLinkObj::MakeRunnableAgain()
{
    m_unit->SetExecState(kKQIdle, true);
    ReCloneAfterCompile(m_unit);
}

MgErr KQLinkObj::ReactInternallyToPossibleSelfStateChange(LinkObjBadEnum before)
{
    const MgErr err = DownLoadableLinkObj::ReactInternallyToPossibleSelfStateChange(before);
    if (HasFlags(kObjBeingRemoved))
        return err;
    const bool canRun = m_unit->m_execution.GetKQExecState();
    if (IsBad() && canRun)
        MarkKQBad(m_unit);
    else if (!IsBad() && !canRun)
        MakeRunnableAgain();
    return err;
}

MgErr KQLinkObj::ReactInternallyToPossibleSubObjStateChange(OrNull<LinkObj*>, LinkObjBadEnum, LinkObjBadEnum now)
{
    if (HasFlags(kObjBeingRemoved))
        return kNoErr;
    const bool canRun = m_unit->m_execution.GetKQExecState();
    if (now == kLinkObjBad) {
        m_unit->m_persistFlags1 |= kKQBadBelow;
        if (m_unit->m_flags5 & kKQCompiledOnDemand) {
            m_unit->m_flags5 &= ~kKQCompiledOnDemand;
            m_unit->m_instrState &= ~kKQNeedsCompile;
        }
        if (canRun)
            MarkKQBad(m_unit);
    } else if (!HasBadSubObjs()) {
        m_unit->m_persistFlags1 &= ~kKQBadBelow;
        if (!IsSelfBad() && !canRun)
            MakeRunnableAgain();
    }
    return kNoErr;
}

MgErr KQLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const MgErr err = DownLoadableLinkObj::TellRefersThatSubObjStateChanged(subObj, state);
    return err ? err : TellRefersThroughRefdBy(subObj, state);
}
