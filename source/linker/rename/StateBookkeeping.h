// Defers the calculation of good and bad states during a rename: they are calculated once at the end, not for each
// changed reference.
#pragma once
#include "core/Types.h"
#include "linker/state/RecalcLinkObjDeferMgr.h"

class LinkObj;

class StateBookkeeping {
public:
    // operationToKeep is the name of the operation in reports. The scope does nothing for a null object, or if the
    // object is already being recalculated.
    StateBookkeeping(const char* operationToKeep, OrNull<LinkObj*> object, bool defer);
    void Finish();

private:
    const char* m_operation;
    RecalcLinkObjDeferMgr m_manager;
    LinkObj* m_object;
    bool m_wasBad = false;
};
