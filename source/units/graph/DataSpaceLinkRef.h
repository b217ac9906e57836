// References whose refee is written into a data space, at places that were fixed when the unit was compiled. The code
// only reads them. What a place holds, the kinds say.
#pragma once
#include "linker/graph/LinkRef.h"

class DSLinkObj;
class DataSpace;

class DataSpaceLinkRef : public LinkRef {
public:
    static constexpr QuadChar kType = kDataSpaceRef;

    bool InheritsFrom(KindCode type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    LinkObj* GetRefee() const override { return m_refee; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    MgErr RefeeChanged() override { return kNoErr; }
    MgErr MergeRef(LinkRef* otherGivenAway) override;

    GenericList<int32_t>& GetOffsets() { return m_offsets; }
    // Writes the refee there, too. Its index when it was there already, which is reported, else a negative number.
    virtual int32_t InsertOffset(int32_t offset);
    // 1: it was the last one, and the reference has removed itself.
    virtual int32_t RemoveRef(int32_t offset);
    virtual MgErr RepatchOffsets(DataSpace* dataSpace);  // all of them, into a new data space
    // A locked data space stays as it is; a place outside of it is reported.
    virtual MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) = 0;
    virtual MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) = 0;

protected:
    DataSpaceLinkRef(const LinkIdentity& refeeIdentity, DSLinkObj* refer, const GenericList<int32_t>& offsets);
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    virtual void CopyPlace(DataSpace* dataSpace, int32_t offset);  // from the unit's own data space, as it is now
    // Whether the place can be written; with a message, one that can't is reported.
    bool MayWrite(const DataSpace* dataSpace, int32_t offset, int32_t size, OrNull<const LinkObj*> refee) const;

    DSLinkObj* m_refer;
    LinkObj* m_refee = nullptr;
    GenericList<int32_t> m_offsets;
};
