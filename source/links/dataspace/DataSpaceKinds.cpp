/*
 * Writes the one-word places through which code reaches units that it names or calls by reference.
 * For a named unit, the word is null until PatchOffset stores the address of the unit's data
 * space, and UnPatchOffset clears it again. For a call by reference, it holds the address of the
 * reference object itself, so binding doesn't touch it, and it is written when offsets are added,
 * removed or repatched. The writes depend on MayWrite, and a place that it refuses stays as it is.
 */
#include "links/dataspace/DataSpaceKinds.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "units/graph/KQLinkObj.h"

// -- Units that the code names

DSToStaticKQLinkRef::DSToStaticKQLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets)
    : LinkRefKindTo(refee, refer, offsets)
{
    for (int32_t offset : offsets)
        ClearOffset(offset);  // the saved value is meaningless now
}

void DSToStaticKQLinkRef::ClearOffset(int32_t offset)
{
    if (MayWrite(m_refer->GetDS(), offset, sizeof(void*), nullptr))
        *DSDatum<DataSpace*>(m_refer->GetDS()->Header(), offset) = nullptr;
}

int32_t DSToStaticKQLinkRef::InsertOffset(int32_t offset)
{
    // The word is cleared first, so that this can't wipe out an address written while the base
    // class adds the offset.
    ClearOffset(offset);
    return DataSpaceLinkRef::InsertOffset(offset);
}

MgErr DSToStaticKQLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    if (MayWrite(dataSpace, offset, sizeof(void*), refee))
        *DSDatum<DataSpace*>(dataSpace->Header(), offset) = static_cast<DSLinkObj*>(refee)->GetDS();
    return kNoErr;
}

MgErr DSToStaticKQLinkRef::UnPatchOffset(DataSpace* dataSpace, int32_t offset)
{
    // An unbound reference has nothing to take back, and a locked data space must not be written.
    if (!m_refee || DSIsLocked(dataSpace))
        return kNoErr;
    if (MayWrite(dataSpace, offset, sizeof(void*), nullptr))
        *DSDatum<DataSpace*>(dataSpace->Header(), offset) = nullptr;
    else
        DBG_REPORT(kDWarn, "UnPatching DS with subKQ DS at bad offset");
    return kNoErr;
}

// -- Units that are called by reference

DSToCallByRefLinkRef::DSToCallByRefLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets)
    : LinkRefKindTo(refee, refer, offsets), m_path(*refee.GetRawPath())
{
    (void)RepatchOffsets(refer->GetDS());  // always returns 0
}

// Clears all places of the reference, so that no code finds it after its deletion.
DSToCallByRefLinkRef::~DSToCallByRefLinkRef()
{
    for (int32_t offset : m_offsets)
        WriteEverywhere(offset, nullptr);
}

void DSToCallByRefLinkRef::WriteEverywhere(int32_t offset, OrNull<const DSToCallByRefLinkRef*> value)
{
    const auto write = [&](DataSpace* dataSpace) {
        if (MayWrite(dataSpace, offset, sizeof(void*), nullptr))
            *DSDatum<const DSToCallByRefLinkRef*>(dataSpace->Header(), offset) = value;
    };
    write(m_refer->GetDS());
    // The same offset holds in the parallel data spaces. If one were left out when the reference
    // is deleted, its word would point to a dead object.
    for (DataSpace* parallel : *m_refer->GetMultiPubs())
        write(parallel);
}

int32_t DSToCallByRefLinkRef::InsertOffset(int32_t offset)
{
    const int32_t index = DataSpaceLinkRef::InsertOffset(offset);
    WriteEverywhere(offset, this);
    return index;
}

int32_t DSToCallByRefLinkRef::RemoveRef(int32_t offset)
{
    // The check has to come before the base class drops the offset from the list. The word at an
    // offset that isn't in the list may belong to another reference, so it is left alone.
    if (m_offsets.Find(offset) >= 0)
        WriteEverywhere(offset, nullptr);
    return DataSpaceLinkRef::RemoveRef(offset);
}

MgErr DSToCallByRefLinkRef::RepatchOffsets(DataSpace* dataSpace)
{
    if (!dataSpace)
        DBG_REPORT(kDWarn, "referDataSpace should not be NULL");
    for (int32_t offset : m_offsets)
        if (dataSpace && MayWrite(dataSpace, offset, sizeof(void*), nullptr))
            *DSDatum<DSToCallByRefLinkRef*>(dataSpace->Header(), offset) = this;
    return kNoErr;
}

MgErr DSToCallByRefLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    const MgErr err = DataSpaceLinkRef::PatchCore(newRefee);
    // The path is copied only after a successful binding, which may have changed the identity.
    // After an error, Path() still returns the former one.
    if (!err)
        m_path = *Identity().GetRawPath();
    return err;
}

void DSToCallByRefLinkRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    DataSpaceLinkRef::UpdateNameCore(newIdentity, action);
    m_path = *newIdentity.GetRawPath();
}
