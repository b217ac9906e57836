// The component behind IKQLinkerCallbacks in an engine whose units come from files: it also loads what references need.
#pragma once
#include "units/graph/KQLinkerCallbacks.h"

class KQLoadingCallbacks : public KQLinkerCallbacks {
public:
    LinkObj* KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, LinkObjType unitType, LoadState* load, OrNull<LinkRef*> reference) override;
};
