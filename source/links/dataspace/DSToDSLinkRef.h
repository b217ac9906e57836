// The reference from a unit's data space to the data space of a unit that its code calls. Each calling place has two
// words: the data space that the call uses, and the number of the place, which is assigned when the place first needs a
// clone.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "units/graph/DataSpaceLinkRef.h"
#include "units/graph/DSLinkObj.h"

class DSToDSLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, kDSToDSRef, kDSLinkObjType> {
public:
    DSToDSLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);
    // Adds the offset to the refer's existing reference, or makes a new one. `preallocate` is explained at
    // SetPreallocated. Returns null after an error, with the reason in *err.
    static DSToDSLinkRef* Create(MgErr* err, const LinkIdentity& refee, DSLinkObj* refer, int32_t offset, bool preallocate);

    // The places whose clones are made in advance, even if the callee has a clone pool.
    void SetPreallocated(const GenericList<int32_t>& offsets) { m_preallocated = offsets; }
    void AddPreAllocatedOffset(int32_t offset);

    bool ConsentsToPurgeRefee() const override { return true; }
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;
    MgErr MergeRef(LinkRef* otherGivenAway) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // the reference is bound when the callee itself is loaded

private:
    struct Place;

    Place* PlaceAt(DataSpace* dataSpace, int32_t offset) const;  // null if the place can't be written
    void ClearOffset(int32_t offset);
    bool NeedsClone(Gexon* callee, DataSpace* caller, int32_t offset, bool* preallocated) const;
    DataSpace* CloneFor(Place* place, DataSpace* caller, DSLinkObj* refee, int32_t offset);
    void ReleaseClone(Place* place, DataSpace* caller);

    GenericList<int32_t> m_preallocated;
};
