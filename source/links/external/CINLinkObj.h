// The code of a code-interface node: external code that is stored in the file of the unit whose diagram calls it. The
// code is notified when it is loaded and unloaded.
#pragma once
#include "external/CodeResource.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"

class CINLinkObj final : public LinkKind<LooseLinkObj, kCodeNodeLinkObjType> {
public:
    CINLinkObj(const LinkIdentity& identity, EXT_CODE_HEADER* codeGivenAway) : LinkKind(identity), m_code(codeGivenAway) {}
    EXT_CODE_HEADER* Code() const { return m_code; }  // called by the unit's code
    void InitCIN();

private:
    ~CINLinkObj() override;

    EXT_CODE_HEADER* const m_code;
};

// Returns null after an error, with the reason in *err: kResourceNotFoundErr if the code isn't that of such a node.
CINLinkObj* CreateCINLinkObjFromCode(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, const void* code, int32_t size);
// Loads the code by its name in an open resource file. *err is kResourceNotFoundErr if there is none, and 24 if it is
// in an old form that can't run.
CINLinkObj* LoadCINFromResFile(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, int32_t resFile);
// Loads the code from the unit's file that is being loaded or, if there is none, from a file of its own. *err is
// kResourceNotFoundErr or kNotFoundErr if there is none, and 24 if it is in an old form that can't run.
CINLinkObj* LoadCINLinkObjForRef(MgErr* err, const LinkIdentity& identity, LoadState* load);
int32_t CINGetInfo(const EXT_CODE_HEADER* code, MgErr* err);  // *err is 1 for old code, which has no information
