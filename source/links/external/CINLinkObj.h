// The code of a code-interface node: outside code that is kept in the file of the unit whose diagram calls it. It is told
// when it comes and when it goes.
#pragma once
#include "external/CodeResource.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"

class CINLinkObj final : public LinkKind<LooseLinkObj, kCodeNodeLinkObjType> {
public:
    CINLinkObj(const LinkIdentity& identity, EXT_CODE_HEADER* codeGivenAway) : LinkKind(identity), m_code(codeGivenAway) {}
    EXT_CODE_HEADER* Code() const { return m_code; }  // what the unit's code calls
    void InitCIN();

private:
    ~CINLinkObj() override;

    EXT_CODE_HEADER* const m_code;
};

// Null: *err says why. kResourceNotFoundErr: it is other code.
CINLinkObj* CreateCINLinkObjFromCode(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, const void* code, int32_t size);
// Its name in the open resource file. kResourceNotFoundErr. 24: as below.
CINLinkObj* LoadCINFromResFile(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, int32_t resFile);
// From the file that is being loaded; without one, from a file of its own. kResourceNotFoundErr, kNotFoundErr. 24: it is there
// in a form that nobody can run.
CINLinkObj* LoadCINLinkObjForRef(MgErr* err, const LinkIdentity& identity, LoadState* load);
int32_t CINGetInfo(const EXT_CODE_HEADER* code, MgErr* err);  // *err is 1 for old code, which has none
