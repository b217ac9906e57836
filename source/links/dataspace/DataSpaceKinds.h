// References from data spaces to units that the code doesn't call by itself. Each writes one word.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "units/graph/DataSpaceLinkRef.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQLinkObj.h"

// To the data space of a unit that the code names.
class DSToStaticKQLinkRef final : public LinkRefKindTo<DataSpaceLinkRef, MakeQuadChar("DSSV"), kDSLinkObjType> {
public:
    DSToStaticKQLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets);

    bool ConsentsToPurgeRefee() const override { return true; }
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // the unit's own load makes it

private:
    void ClearOffset(int32_t offset);
};

// To a unit that the code calls by a reference which it gets at run time. The words hold the address of this object, from
// its first day to its last: who makes the call asks it for the unit, if that is loaded, and for its path.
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
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // who calls loads it

private:
    ~DSToCallByRefLinkRef() override;
    void WriteEverywhere(int32_t offset, OrNull<const DSToCallByRefLinkRef*> value);

    PathRef m_path;
};
