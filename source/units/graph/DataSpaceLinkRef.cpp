#include "units/graph/DataSpaceLinkRef.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "units/graph/DSLinkObj.h"

DataSpaceLinkRef::DataSpaceLinkRef(const LinkIdentity& refeeIdentity, DSLinkObj* refer, const GenericList<int32_t>& offsets)
    : LinkRef(refeeIdentity, refer), m_refer(refer), m_offsets(offsets)
{
}

bool DataSpaceLinkRef::MayWrite(const DataSpace* dataSpace, int32_t offset, int32_t size, OrNull<const LinkObj*> refee) const
{
    if (DSIsLocked(dataSpace))
        return false;
    if (DSOffsetInBounds(dataSpace, offset, size))
        return true;
    if (refee)
        DBG_REPORT(kDWarn, "patching " << GetType() << " at bad offset(" << DbgFmtPStr(m_refer->Name()) << "," << DbgFmtHex(offset)
                                       << ") with DS(" << DbgFmtPStr(refee->Name()) << ")");
    return false;
}

int32_t DataSpaceLinkRef::InsertOffset(int32_t offset)
{
    const int32_t index = m_offsets.Find(offset);
    if (index >= 0)
        DBG_REPORT(kDWarn, "duplicate offset(" << DbgFmtHex(offset) << ") in " << GetType() << " ref for " << Identity());
    else if (m_offsets.Insert(offset, kListEnd))
        throw std::bad_alloc();
    if (m_refee)
        (void)PatchOffset(m_refer->GetDS(), m_refee, offset);
    return index;
}

int32_t DataSpaceLinkRef::RemoveRef(int32_t offset)
{
    if (m_offsets.Find(offset) >= 0 && m_refee)
        (void)UnPatchOffset(m_refer->GetDS(), offset);
    m_offsets.Remove(offset);
    if (m_offsets.Count())
        return 0;
    RemoveRecurse();
    return 1;
}

MgErr DataSpaceLinkRef::MergeRef(LinkRef* otherGivenAway)
{
    const GenericList<int32_t> offsets = static_cast<DataSpaceLinkRef*>(otherGivenAway)->m_offsets;
    if (const MgErr err = LinkRef::MergeRef(otherGivenAway))  // this first gives back the other reference's places, with the clones there
        return err;
    for (int32_t offset : offsets)
        InsertOffset(offset);
    return kNoErr;
}

// Copies the unit's own pointer to that place of the data space. The pointer there may be older, and lead to a
// deleted refee.
void DataSpaceLinkRef::CopyPlace(DataSpace* dataSpace, int32_t offset)
{
    if (MayWrite(dataSpace, offset, sizeof(void*), nullptr))
        *DSDatum<void*>(dataSpace->Header(), offset) = *DSDatum<void*>(m_refer->GetDS()->Header(), offset);
}

MgErr DataSpaceLinkRef::RepatchOffsets(DataSpace* dataSpace)
{
    MgErr err = kNoErr;
    for (int32_t offset : m_offsets)
        CopyPlace(dataSpace, offset);
    if (m_refee)
        for (int32_t offset : m_offsets)
            err = PatchOffset(dataSpace, m_refee, offset);
    return err;
}

// Patches the places of this reference. If the refee is removed, the clones' places come first, because they depend
// on those of the original.
MgErr DataSpaceLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    if (const MgErr err = LinkRef::PatchCore(newRefee))
        return err;
    MgErr err = kNoErr;
    if (newRefee) {
        CheckLinkErrs(newRefee);
        for (int32_t offset : m_offsets)
            err = PatchOffset(m_refer->GetDS(), newRefee, offset);
        for (DataSpace* parallel : *m_refer->GetMultiPubs())
            for (int32_t offset : m_offsets)
                err = PatchOffset(parallel, newRefee, offset);
    } else {
        for (DataSpace* parallel : *m_refer->GetMultiPubs())
            for (int32_t offset : m_offsets)
                err = UnPatchOffset(parallel, offset);
        for (int32_t offset : m_offsets)
            err = UnPatchOffset(m_refer->GetDS(), offset);
    }
    if (!err)
        m_refee = newRefee;
    return err;
}
