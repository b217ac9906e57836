// Around a rename: good and bad are worked out once, after it, and not at each reference that moves.
#pragma once
#include "core/Types.h"
#include "linker/state/RecalcLinkObjDeferMgr.h"

class LinkObj;

class StateBookkeeping {
public:
    // The operation is named in reports. A null object, or one that is being recalculated already, needs nothing.
    StateBookkeeping(const char* operationToKeep, OrNull<LinkObj*> object, bool defer);
    void Finish();

private:
    const char* m_operation;
    RecalcLinkObjDeferMgr m_manager;
    LinkObj* m_object;
    bool m_wasBad = false;
};
