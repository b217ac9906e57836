// From a unit's data space to the function of an outside library that its code calls. The place has five words: where the
// call's record lies, one of the code's own, and the names of three more functions, which the code calls when it is
// reserved, released and stopped. The record gets the addresses.
#pragma once
#include "external/ExtFuncRecord.h"
#include "links/external/ExtLinkObjs.h"
#include "units/graph/DataSpaceLinkRef.h"

class DSToExtFuncLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, kExtFuncRef, ExtFuncLinkObj::kType> {
public:
    struct Place {
        int32_t record;
        uint32_t reserved;
        PStr* names[3];  // handles of texts, or of Pascal strings; null or empty: there is no such function
    };
    using Record = ExtFuncRecord;

    DSToExtFuncLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);
    bool DoesBadRefeeCauseBadRefer() const override { return true; }
    bool PatchStatusBad() const override;
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;

protected:
    LinkIdentity FileOf(const LinkIdentity& function) const override { return LibraryOf(function); }
    MgErr LoadRefeeInternal(LoadState* load) override;
    void CopyPlace(DataSpace* dataSpace, int32_t offset) override { ClearRecord(dataSpace, offset); }  // the path in it has one owner

private:
    // Null: outside the data space, which is reported where there is a refee.
    Record* RecordAt(DataSpace* dataSpace, int32_t offset, OrNull<LinkObj*> refee) const;
    void ClearRecord(DataSpace* dataSpace, int32_t offset);
};
static_assert(sizeof(DSToExtFuncLinkRef::Place) == 20);
