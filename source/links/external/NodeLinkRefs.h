// From a unit's data space to the code of nodes that was not compiled with it. Each writes one word.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "links/external/CINLinkObj.h"
#include "units/graph/DataSpaceLinkRef.h"

// What both have in common: the word, and where it may be.
class DSToNodeLinkRef : public DataSpaceLinkRef {
public:
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;

protected:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    bool Write(DataSpace* dataSpace, OrNull<LinkObj*> refee, int32_t offset, OrNull<void*> word);  // false: nothing was written
};

// To a code-interface node: the word is the address of its code.
class DSToCINLinkRef final : public LinkRefKindTo<DSToNodeLinkRef, kCodeNodeRef, CINLinkObj::kType> {
public:
    DSToCINLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets) : LinkRefKindTo(refee, refer, offsets) {}
    void SetFlags(bool check, bool firstPatch) { m_check = check, m_firstPatch = firstPatch; }  // as they were saved
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    bool m_check = false, m_firstPatch = true;
};

// To the server of script nodes: the word is the address of its link object.
class DSToScriptLinkRef final : public LinkRefKindTo<DSToNodeLinkRef, kScriptRef, kScriptLinkObjType> {
public:
    DSToScriptLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets) : LinkRefKindTo(refee, refer, offsets) {}
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};
