/*
 * Ties a data space to the linker: a DSLinkObj stands for one data space, is an alias of its
 * unit's object and is found through the unit's identity. It also lists parallel data spaces,
 * whose patched offsets have to follow the references of this object. AddParallelDS patches them,
 * RemoveParallelDS takes that back, and DisposeParallelDS removes a data space from the list
 * before it disposes of it or of the clone that owns it.
 */
#include "units/graph/DSLinkObj.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkTable.h"
#include "units/Gexon.h"
#include "units/graph/DataSpaceLinkRef.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDataSpace.h"
#include "units/KQDisposal.h"
#include <algorithm>

static Gexon* UnitOf(const DataSpace* dataSpace) { return dataSpace->Header()->unit; }

DSLinkObj* FindDSLinkObjForKQ(OrNull<DataSpace*> dataSpace)
{
    const Gexon* const unit = dataSpace ? UnitOf(dataSpace) : nullptr;
    if (!unit)
        return nullptr;
    // The bucket comes from the unit's identity, but the match is by data space pointer. An object
    // of the same name for another data space is passed over.
    const LinkObjList& bucket = gBuckets[unit->m_identity.GetBucket()].objects;
    const auto found = std::find_if(bucket.begin(), bucket.end(), [&](const LinkObj* object) {
        return object->InheritsFrom(kDSLinkObjType) && static_cast<const DSLinkObj*>(object)->GetDS() == dataSpace;
    });
    return found == bucket.end() ? nullptr : static_cast<DSLinkObj*>(*found);
}

DSLinkObj::DSLinkObj(DataSpace* dataSpace, const LinkIdentity& identity) : KQAliasLinkObj(identity), m_dataSpace(dataSpace)
{
    if (LinkObj* const unit = GetRealLinkObj())
        static_cast<KQLinkObj*>(unit)->InsertAlias(this);
}

DSLinkObj::~DSLinkObj()
{
    if (LinkObj* const unit = GetRealLinkObj())
        static_cast<KQLinkObj*>(unit)->RemoveAlias(this);
    DataSpaceDispose(m_dataForClones);
}

void DSLinkObj::KeepDataForClones()
{
    MgErr err = kNoErr;
    // Only the first successful call makes the copy. Later calls keep it, so values that have
    // changed since then don't get into it.
    if (!m_dataForClones)
        m_dataForClones = DataSpaceClone(&err, UnitOf(m_dataSpace), m_dataSpace);
    if (err)
        DBG_REPORT(kDWarn, "Clones of \"" << UnitOf(m_dataSpace) << "\" will begin with its last values and not with its defaults: err=" << err);
}

LinkObj* DSLinkObj::GetRealLinkObj()
{
    Gexon* const unit = UnitOf(m_dataSpace);
    return unit ? unit->m_linkObj : nullptr;
}

DSLinkObj* FindOrCreateDSLinkObj(MgErr* err, DataSpace* dataSpace, const LinkIdentity& identity)
{
    // An object that already exists under this identity is not returned: the result is null with
    // kArgErr.
    if (LinkObjFindByName(identity, kDSLinkObjType)) {
        *err = kArgErr;
        return nullptr;
    }
    DSLinkObj* object = nullptr;
    *err = CodeOf([&] {
        object = new DSLinkObj(dataSpace, identity);
        return LinkObj::CompleteCreation(object, nullptr);
    });
    return object;
}

MgErr DSLinkObj::AddParallelDS(DataSpace* dataSpace)
{
    if (const MgErr err = m_parallel.Insert(dataSpace, kListEnd)) {
        DBG_REPORT(kDPrintf, "?? DS MultiPub NOT ADDED ERR " << DbgFmtPtr(dataSpace));
        return err;
    }
    dataSpace->m_isParallel = true;
    // References that were bound before this data space joined have to be patched into it as well.
    for (LinkRef* ref : GetRefs())
        static_cast<DataSpaceLinkRef*>(ref)->RepatchOffsets(dataSpace);
    return kNoErr;
}

MgErr DSLinkObj::RemoveParallelDS(DataSpace* dataSpace)
{
    if (!m_parallel.Remove(dataSpace)) {
        DBG_REPORT(kDPrintf, "?? DS MultiPub NOT DELETED ERR " << DbgFmtPtr(dataSpace));
        return kArgErr;
    }
    dataSpace->m_isParallel = false;
    MgErr err = kNoErr;
    // Only references that have a target are unpatched.
    for (LinkRef* ref : GetRefs())
        if (ref->GetRefee())
            for (int32_t offset : static_cast<DataSpaceLinkRef*>(ref)->GetOffsets())
                err = static_cast<DataSpaceLinkRef*>(ref)->UnPatchOffset(dataSpace, offset);
    return err;
}

static void DisposeCloneOf(Gexon* clone)
{
    // The member is set to 0 before the message goes out, so the reference is given up only once.
    if (clone->m_clientRefs.own)
        Component<IAppServerExec>::Get().KQRefDestroyMessage(std::exchange(clone->m_clientRefs.own, 0));
    if (clone->m_linkObj && (clone->m_linkObj->IsInCloseOperation() || clone->m_linkObj->HasFlags(kObjBeingRemoved))) {
        static_cast<KQLinkObj*>(clone->m_linkObj)->SetDisposesClone();  // the close operation disposes of it later
        return;
    }
    clone->m_flags3 |= kKQLeaving;
    DisposeInstrument(clone, true);
}

void DisposeParallelDS(DataSpace* dataSpace, OrNull<DSLinkObj*> object)
{
    Gexon* const unit = UnitOf(dataSpace);
    if (unit->IsClone())
        EndOwnRuns(unit);
    // The list belongs to the object of the original unit, so a clone's data space is looked up
    // through GetOriginal.
    if (!object)
        object = FindDSLinkObjForKQ(unit->GetOriginal()->m_execution.dataBlock);
    // The list is checked only after EndOwnRuns, since ending the runs can already have removed
    // the data space. From here on, a data space that isn't listed must not be touched; its
    // pointer is only compared and printed.
    if (!object || object->GetMultiPubs()->PlaceOf(dataSpace) < 0) {  // deleted while its run ended
        DBG_REPORT(kDPrintf, "--NOT FOUND IN mpl DS = " << DbgFmtPtr(dataSpace));
        return;
    }
    // This has to come before the disposal, because it still writes to the data space: it clears
    // m_isParallel and unpatches the offsets.
    object->RemoveParallelDS(dataSpace);
    if (unit->IsClone())
        DisposeCloneOf(unit);
    else
        DisposeDataSpace(dataSpace);
}
