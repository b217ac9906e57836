// From a unit's data space to that of a unit which its code calls. A place that calls has two words: the data space that
// the call uses, and the place's own number, drawn when it first needs a clone.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "units/graph/DataSpaceLinkRef.h"
#include "units/graph/DSLinkObj.h"

class DSToDSLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, kDSToDSRef, kDSLinkObjType> {
public:
    DSToDSLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);
    // That of the refer with one offset more, or a new one. preallocate: see SetPreallocated. Null: *err says why.
    static DSToDSLinkRef* Create(MgErr* err, const LinkIdentity& refee, DSLinkObj* refer, int32_t offset, bool preallocate);

    // The places whose clone is made in advance, although the callee has a pool.
    void SetPreallocated(const GenericList<int32_t>& offsets) { m_preallocated = offsets; }
    void AddPreAllocatedOffset(int32_t offset);

    bool ConsentsToPurgeRefee() const override { return true; }
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;
    MgErr MergeRef(LinkRef* otherGivenAway) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // the callee's own load makes it

private:
    struct Place;

    Place* PlaceAt(DataSpace* dataSpace, int32_t offset) const;  // null: it can't be written
    void ClearOffset(int32_t offset);
    bool NeedsClone(Gexon* callee, DataSpace* caller, int32_t offset, bool* preallocated) const;
    DataSpace* CloneFor(Place* place, DataSpace* caller, DSLinkObj* refee, int32_t offset);
    void ReleaseClone(Place* place, DataSpace* caller);

    GenericList<int32_t> m_preallocated;
};
