// The reference from a unit's data space to a function in an external library. Each place has five words: the offset of
// the call's record, a word for the compiled code, and the names of three more functions, which the code calls when it
// is reserved, released and stopped. The linker writes the functions' addresses into the record.
#pragma once
#include "external/ExtFuncRecord.h"
#include "links/external/ExtLinkObjs.h"
#include "units/graph/DataSpaceLinkRef.h"

class DSToExtFuncLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, kExtFuncRef, ExtFuncLinkObj::kType> {
public:
    struct Place {
        int32_t record;
        uint32_t reserved;
        PStr* names[3];  // handles of texts or Pascal strings; null or empty: no such function
    };
    using Record = ExtFuncRecord;

    // Whether the data space has room for a record there: plain data, in which the types may describe the path.
    static bool IsRecordAt(const DataSpace* dataSpace, int32_t place);

    DSToExtFuncLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);
    bool DoesBadRefeeCauseBadRefer() const override { return true; }
    bool PatchStatusBad() const override;
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;

protected:
    LinkIdentity FileOf(const LinkIdentity& function) const override { return LibraryOf(function); }
    MgErr LoadRefeeInternal(LoadState* load) override;
    void CopyPlace(DataSpace* dataSpace, int32_t offset) override { ClearRecord(dataSpace, offset); }  // a record's path must not be copied

private:
    // Returns null if the record is outside of the data space. This is reported if `refee` isn't null.
    Record* RecordAt(DataSpace* dataSpace, int32_t offset, OrNull<LinkObj*> refee) const;
    void ClearRecord(DataSpace* dataSpace, int32_t offset);
};
static_assert(sizeof(DSToExtFuncLinkRef::Place) == 20);
