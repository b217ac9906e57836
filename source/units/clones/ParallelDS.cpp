/*
 * Makes additional data spaces for a unit and switches its reentrancy on or off. CreateParallelDS
 * gets a data space from a new clone, or from a bare copy for a proxy caller, initialises it and
 * registers it with the unit's DSLinkObj. SetKQReentrancy works out the new flags; if the unit
 * really changes state, ChangeReentrancy cuts off the callers, disposes of the clones and resolves
 * the references again.
 */
#include "units/clones/ParallelDS.h"
#include "components/IDebugger.h"
#include "core/JQExcept.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkRef.h"
#include "units/clones/ClonePool.h"
#include "units/clones/KQClones.h"
#include "units/graph/DSLinkObj.h"
#include "units/KQDataSpace.h"
#include "units/KQDisposal.h"
#include <utility>

// -- Making a parallel data space

static DataSpace* CloneProxyDS(Gexon* unit)
{
    MgErr err = kNoErr;
    DataSpace* const first = unit->m_execution.dataBlock;
    DataSpace* const copy = DataSpaceClone(&err, unit, first);
    if (!copy)
        return nullptr;
    // The copy goes in right after the first: first, A becomes first, copy, A. Both directions of
    // the chain have to be updated.
    DataSpace* const next = std::exchange(first->Header()->nextClone, copy);  // behind the first: clients may have thousands
    copy->Header()->nextClone = next;
    copy->m_previousClone = first;
    if (next)
        next->m_previousClone = copy;
    copy->Header()->cloneSource = first;
    copy->Header()->procs = first->Header()->procs;
    return copy;
}

static DataSpace* MakeCloneWithDS(Gexon* unit, const LinkIdentity& name, int32_t number)
{
    Gexon* const clone = unit->CreateClone(name, number);
    if (!clone)
        return nullptr;
    clone->SetPurgeability(false);
    return clone->m_execution.dataBlock;
}

static void Discard(DataSpace* dataSpace)
{
    // A clone's data space goes with its unit. A proxy's copy has the original as its unit, which
    // must survive, so the data space alone is disposed of.
    Gexon* const unit = dataSpace->Header()->unit;
    if (unit->IsClone())
        DisposeInstrument(unit, true);
    else
        DisposeDataSpace(dataSpace);
}

DataSpace* CreateParallelDS(Gexon* unit, OrNull<DSLinkObj*> object, const LinkIdentity& cloneName, int32_t cloneNumberOrNone, bool preallocated)
{
    if (!object)
        object = FindDSLinkObjForKQ(unit->m_execution.dataBlock);
    if (!object)
        return nullptr;
    DataSpace* const dataSpace = unit->Kind() == kPxCallerKQ ? CloneProxyDS(unit) : MakeCloneWithDS(unit, cloneName, cloneNumberOrNone);
    if (!dataSpace)
        return nullptr;
    DSSetLinkerFlag(dataSpace, preallocated);
    dataSpace->Header()->isReentrantInstance = 1;
    // Has to be read before InitDataSpace, which may mark the unit bad. A unit that was bad before
    // this attempt keeps its flag on failure.
    const bool wasSound = !IsCompileBad(unit->m_execution.dataBlock->Header());
    InitDataSpace(dataSpace, kInitNewDataSpace);
    if (IsCompileBad(dataSpace->Header()) || object->AddParallelDS(dataSpace)) {
        Discard(dataSpace);
        if (wasSound)
            unit->m_persistFlags1 &= ~kKQCompileBad;  // a proxy's other clients go on, and more may connect
        return nullptr;
    }
    // The procedure table is the original's, and has been filled already.
    if (!CodeSetExecSystemMsg(dataSpace) && unit->Kind() != kPxCallerKQ)
        (void)CodeLoadMsg(dataSpace);
    if (const IDebugger* const debugger = unit->GetDebugger())
        debugger->CopyHiliteTableInfo(dataSpace->Header());
    return dataSpace;
}

MgErr CreateClonePool(Gexon* unit)
{
    return CodeOf([&] {
        // The pool is attached before it is filled. If Expand fails, the pool stays with the
        // clones it has, and DisposeClonePool still finds it through the unit.
        unit->m_clonePool = new ClonePool(unit);
        unit->m_execution.dataBlock->Header()->clonePool = unit->m_clonePool;
        OrThrow(unit->m_clonePool->Expand(ClonePool::kFirstClones));
    });
}

// -- Reentrancy

static bool CanBeCloned(const Gexon* unit)
{
    return !(unit->m_linkObj && unit->m_linkObj->IsBad()) && !(unit->m_instrState & (kKQNotReady | kKQNotCloneableYet)) && !(unit->m_flags3 & kKQNotCloneable) &&
           unit->m_execution.dataBlock->Header()->procs;
}

static KQPersistFlags1 RequestedFlags(const Gexon* unit, bool reentrant)
{
    if (!reentrant)
        return KQPersistFlags1();
    return CanBeCloned(unit) ? kKQReentrant : kKQReentrancyRequested;
}

static void UnbindCallers(LinkObj* object)
{
    // An unbound reference is expected to leave the list, so At(0) is then the next one and the
    // count runs 3, 2, 1, 0. A count that hasn't changed ends the loop, which might otherwise
    // never finish.
    while (const int32_t count = object->GetRefdBy().Count()) {
        LinkRef* const ref = object->GetRefdBy().At(0);
        if (ref->ChangeRefee(nullptr) || object->GetRefdBy().Count() == count)
            return;  // the remaining callers stay bound to it
    }
}

// Disposes of the unit's clones. Some are deleted only later, by the close operation that is under way.
static void DisposeClonesOf(Gexon* unit, DSLinkObj* object)
{
    // Works on a copy of the list, because disposal changes it. Find comes before the pointer is
    // used, as an earlier disposal may have taken that data space along.
    const GenericList<DataSpace*>* const parallel = object->GetMultiPubs();
    for (DataSpace* dataSpace : std::vector(parallel->begin(), parallel->end()))
        if (parallel->Find(dataSpace) >= 0 && dataSpace->Header()->unit->GetOriginal() == unit)
            DisposeParallelDS(dataSpace, object);
}

static void ChangeReentrancy(Gexon* unit, DSLinkObj* object, KQPersistFlags1 flags)
{
    // The order matters: callers are unbound before the clones go, and the new flags are in place
    // before Resolve. The flag set here is held until the end, even if making the pool fails; that
    // is just reported, and the unit stays reentrant.
    unit->m_flags3 |= kKQKeepsNoClones;
    UnbindCallers(object);
    DisposeClonePool(unit);
    DisposeClonesOf(unit, object);
    unit->m_persistFlags1 = (unit->m_persistFlags1 & ~kKQAnyReentrant) | flags;
    (void)object->Resolve(nullptr);  // always returns 0
    if (flags & kKQReentrant && unit->m_persistFlags1 & kKQSharedClones)
        if (const MgErr err = CreateClonePool(unit))
            DBG_REPORT(kDPrintf, "failed(" << err << ") to create clones for " << unit);
    unit->m_flags3 &= ~kKQKeepsNoClones;
}

void SetKQReentrancy(Gexon* unit, bool reentrant)
{
    DataSpace* const first = unit->m_execution.dataBlock;
    if (!first)
        return;
    const KQPersistFlags1 flags = RequestedFlags(unit, reentrant);
    // Compares actual reentrancy, not requests. If an ordinary unit is to become reentrant but
    // can't be cloned yet, flags is kKQReentrancyRequested, both sides are false, and the request
    // is stored without touching callers or clones.
    if (bool(flags & kKQReentrant) == bool(unit->m_persistFlags1 & kKQReentrant)) {
        unit->m_persistFlags1 = (unit->m_persistFlags1 & ~kKQAnyReentrant) | flags;
        return;
    }
    if (flags & kKQReentrant && first->Header()->nextClone)
        DBG_REPORT(kDWarn, "Dataspace already cloned for " << unit);
    if (DSLinkObj* const object = FindDSLinkObjForKQ(first))
        ChangeReentrancy(unit, object, flags);
    else
        DBG_REPORT(kDWarn, "no DS known to linker for " << unit);  // the data space remains as it is
}
