// The component behind IKQLinkerCallbacks.
#pragma once
#include "headless/interfaces/IKQLinkerCallbacks.h"

class KQLinkerCallbacks : public IKQLinkerCallbacks {
public:
    LinkObj* GetLinkObj(DataSpace* dataSpace) override;
    LinkObj* GetLinkObj(Gexon* unit) override;
    Gexon* GetKQForLinkObj(const LinkObj* object) override;
    [[nodiscard]] MgErr CreateKQLinkObj(Gexon* unit, const LinkIdentity& identity, QuadChar type) override;
    GenericList<DataSpace*>* GetMultiPubs(DSLinkObj* object) override;
};
