// Implements IKQLinkerCallbacks for an engine that loads its units from files: it also loads the targets of references.
#pragma once
#include "units/graph/KQLinkerCallbacks.h"

class KQLoadingCallbacks : public KQLinkerCallbacks {
public:
    LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, LinkObjType unitType, LoadState* load, OrNull<LinkRef*> reference) override;
};
