// References from a unit's data space to the code of nodes that wasn't compiled with the unit. Each place has one word.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "links/external/CINLinkObj.h"
#include "units/graph/DataSpaceLinkRef.h"

// The common base: checks and writes the word.
class DSToNodeLinkRef : public DataSpaceLinkRef {
public:
    MgErr UnPatchOffset(DataSpace* dataSpace, int32_t offset) override;

protected:
    using DataSpaceLinkRef::DataSpaceLinkRef;
    bool Write(DataSpace* dataSpace, OrNull<LinkObj*> refee, int32_t offset, OrNull<void*> word);  // returns false if nothing was written
};

// A reference to a code-interface node. The word is the address of the node's code.
class DSToCINLinkRef final : public LinkRefKindTo<DSToNodeLinkRef, kCodeNodeRef, CINLinkObj::kType> {
public:
    DSToCINLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets) : LinkRefKindTo(refee, refer, offsets) {}
    void SetFlags(bool check, bool firstPatch) { m_check = check, m_firstPatch = firstPatch; }  // from the file
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    bool m_check = false, m_firstPatch = true;
};

// A reference to the server of script nodes. The word is the address of the server's link object.
class DSToScriptLinkRef final : public LinkRefKindTo<DSToNodeLinkRef, kScriptRef, kScriptLinkObjType> {
public:
    DSToScriptLinkRef(const LinkIdentity& refee, DSLinkObj* refer, const GenericList<int32_t>& offsets) : LinkRefKindTo(refee, refer, offsets) {}
    MgErr PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset) override;

protected:
    MgErr LoadRefeeInternal(LoadState* load) override;
};
