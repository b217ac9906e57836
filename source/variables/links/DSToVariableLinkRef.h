// The reference from a unit's data space to a shared variable. Each of its slots in the data space
// receives the address of one record (nodes/NodeData.h). Slots are written but never read here,
// because files and copied data spaces leave other values in them.
#pragma once
#include "units/graph/DataSpaceLinkRef.h"
#include "variables/links/RunTimeInfoLinkObj.h"

class DSToVariableLinkRefBase : public LinkRefKindTo<DataSpaceLinkRef, MakeQuadChar("DSVB"), VariableRunTimeInfoLinkObj::kType> {
public:
    bool DoesBadRefeeCauseBadRefer() const override { return true; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;
    int32_t InsertOffset(int32_t offset) override;
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;
    // Sets the instance, for a unit whose code was compiled for other data than the variable has.
    // If instance is null, or there is no memory, the unit's nodes return an error.
    void TakeInstance(const fq::variable::SmartPtr<fq::variable::VariableInstance>& instance);

protected:
    DSToVariableLinkRefBase(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets, bool relative);
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override { return kNoErr; }  // the unit's reference loads the variable

private:
    void Write(DataSpace* dataSpace, int32_t offset, OrNull<fq::variable::VariableRunTimeRecord*> record, OrNull<const LinkObj*> refee);

    const bool m_relative;
    fq::variable::SmartPtr<fq::variable::VariableRunTimeRecord> m_record;  // null while the variable isn't there yet
};

template <QuadChar kind, bool relative> class DSToVariableLinkRef final : public LinkKind<DSToVariableLinkRefBase, kind> {
public:
    DSToVariableLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets)
        : LinkKind<DSToVariableLinkRefBase, kind>(refee, refer, offsets, relative)
    {
    }
};
using DSToAbsoluteVariableLinkRef = DSToVariableLinkRef<MakeQuadChar("DSVr"), false>;
using DSToRelativeVariableLinkRef = DSToVariableLinkRef<MakeQuadChar("DSVl"), true>;
