// References that write their refee into a data space, at offsets that were fixed when the unit was compiled. The
// compiled code only reads them. Each derived class defines what is written.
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
    // Adds an offset and writes the refee there. Returns a negative number, or the offset's index if it was in the list
    // already, which is also reported. Throws std::bad_alloc.
    virtual int32_t InsertOffset(int32_t offset);
    // Returns 1 if this was the last offset; the reference has then removed itself.
    virtual int32_t RemoveRef(int32_t offset);
    virtual MgErr RepatchOffsets(DataSpace* dataSpace);  // writes all offsets into a new data space
    // These leave a locked data space unchanged. An offset outside of the data space is reported.
    virtual MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) = 0;
    virtual MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) = 0;

protected:
    DataSpaceLinkRef(const LinkIdentity& refeeIdentity, DSLinkObj* refer, const GenericList<int32_t>& offsets);
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    // Copies the present value from the unit's own data space.
    virtual void CopyPlace(DataSpace* dataSpace, int32_t offset);
    // Returns whether the place can be written. If `refee` isn't null, a place out of bounds is reported.
    bool MayWrite(const DataSpace* dataSpace, int32_t offset, int32_t size, OrNull<const LinkObj*> refee) const;

    DSLinkObj* m_refer;
    LinkObj* m_refee = nullptr;
    GenericList<int32_t> m_offsets;
};
