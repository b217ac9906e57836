#include "units/graph/KQLinkerCallbacks.h"
#include "components/IUDClass.h"
#include "linker/graph/LinkTable.h"
#include "units/graph/CallCycles.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQToKQBaseLinkRef.h"

LinkObj* KQLinkerCallbacks::GetLinkObj(OrNull<DataSpace*> dataSpace) { return FindDSLinkObjForKQ(dataSpace); }
LinkObj* KQLinkerCallbacks::GetLinkObj(Gexon* unit) { return unit->m_linkObj; }
Gexon* KQLinkerCallbacks::GetKQForLinkObj(OrNull<const LinkObj*> object) { return GetKQFromLinkObj(object); }
Gexon* KQLinkerCallbacks::GetKQForLinkObj_ScaryImpending2010Release(const LinkObj* object)
{
    Gexon* const unit = GetKQFromLinkObj(object);
    return unit ? unit : Component<IUDClass>::Get().GetDispatchedKQ(object);
}

GenericList<DataSpace*>* KQLinkerCallbacks::GetMultiPubs(DSLinkObj* object) { return object->GetMultiPubs(); }

MgErr KQLinkerCallbacks::CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, LinkObjType unitType)
{
    MgErr err = kNoErr;
    (void)::CreateKQLinkObj(&err, nullptr, unit, unitType, identity, false);
    return err;
}

void KQLinkerCallbacks::NotifyKQOfChangedLink(Gexon* unit, OrNull<const LinkOffsetList*> offsets) { MarkKQLinkChanged(unit); }

// -- Callers and callees

bool KQLinkerCallbacks::DetectIllegalRecursiveCycles(Gexon* caller, OrNull<LinkObj*> callee, uint32_t recCycleFlags, OrNull<GenericList<Gexon*>*>)
{
    return ::DetectIllegalRecursiveCycles(caller, callee, RecCycleFlags(recCycleFlags));
}

bool KQLinkerCallbacks::IsKQStaticlyCalledFromOtherKQ(Gexon* caller, Gexon* callee) { return ::IsKQStaticlyCalledFromOtherKQ(caller, callee); }
bool KQLinkerCallbacks::IsKQStaticlyRecursive(Gexon* unit) { return ::IsKQStaticlyCalledFromOtherKQ(unit, unit); }

bool KQLinkerCallbacks::ThisCallCreatesIllegalRecursion(Gexon* caller, OrNull<LinkObj*> callee)
{
    return ::DetectIllegalRecursiveCycles(caller, callee, kNoTypeProp | kReportOnlySelfError);
}

bool KQLinkerCallbacks::ThisCallCreatesIllegalRecursion(Gexon* caller, Gexon* callee)
{
    return ThisCallCreatesIllegalRecursion(caller, callee->m_linkObj);
}

// -- What the linker asks of a unit

Gexon* KQLinkerCallbacks::GetOriginalOfClone(Gexon* unit) { return unit->IsClone() ? unit->GetOriginal() : nullptr; }
bool KQLinkerCallbacks::IsLoadingWithCode(const Gexon* unit) { return unit->m_flags6 & kKQLoading && !unit->IsControlKQ(); }
bool KQLinkerCallbacks::IsRefusedForRecursion(const Gexon* unit) { return bool(unit->m_flags5 & kKQRefusedForRecursion); }

bool KQLinkerCallbacks::StaysWhenLeaked(const Gexon* unit)
{
    constexpr int16_t kNeverCollected = 3;
    return unit->Kind() == kNeverCollected;
}

void KQLinkerCallbacks::SetBeingDisposedOf(Gexon* unit, bool isGoing)
{
    unit->m_flags6 = isGoing ? unit->m_flags6 | kKQBeingDisposedOf : unit->m_flags6 & ~kKQBeingDisposedOf;
}
