// The component behind IKQLinkerCallbacks.
#pragma once
#include "headless/interfaces/IKQLinkerCallbacks.h"

// Declares no fields, so the methods work only from their arguments and from state kept elsewhere.
// Linker code such as DSToDSLinkRef gets at the component through
// Component<IKQLinkerCallbacks>::Get() and the interface, not through this class.
class KQLinkerCallbacks : public IKQLinkerCallbacks {
public:
    LinkObj* GetLinkObj(DataSpace* dataSpace) override;
    LinkObj* GetLinkObj(Gexon* unit) override;
    Gexon* GetKQForLinkObj(const LinkObj* object) override;
    [[nodiscard]] MgErr CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, QuadChar type) override;
    LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, QuadChar type, LoadState* load, LinkRef* reference) override;
    GenericList<DataSpace*>* GetMultiPubs(DSLinkObj* object) override;
};
