// References from data spaces to units that the code names or calls by reference. Each place has one word.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "units/graph/DataSpaceLinkRef.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQLinkObj.h"

// A reference to the data space of a unit that the code names.
class DSToStaticKQLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, MakeQuadChar("DSSV"), kDSLinkObjType> {
public:
    DSToStaticKQLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);

    bool ConsentsToPurgeRefee() const override { return true; }
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // the reference is bound when the unit itself is loaded

private:
    void ClearOffset(int32_t offset);
};

// A reference to a unit that the code calls through a reference which it gets at run time. The word holds the address
// of this object for as long as the object exists. The caller asks the object for the unit, if that is loaded, and for
// its path.
class DSToCallByRefLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, MakeQuadChar("DSCB"), kAnyKQLinkObjType> {
public:
    DSToCallByRefLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);

    const PathRef& Path() const { return m_path; }

    bool ConsentsToPurgeRefee() const override { return true; }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    int32_t InsertOffset(int32_t offset) override;
    int32_t RemoveRef(int32_t offset) override;
    MgErr RepatchOffsets(DataSpace* dataSpace) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override { return kNoErr; }
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override { return kNoErr; }

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // the caller loads the unit

private:
    ~DSToCallByRefLinkRef() override;
    void WriteEverywhere(int32_t offset, OrNull<const DSToCallByRefLinkRef*> value);

    PathRef m_path;
};
