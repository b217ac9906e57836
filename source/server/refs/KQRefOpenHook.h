// Lets the remote-debugging protocol take part when a unit is opened by its path.
#pragma once
#include "components/Component.h"
#include "server/AppRefCore.h"

class IKQRefOpenHook {
public:
    // Called when the unit has been opened. Returns kInProgressErr if the answer will come through
    // *async. `async` is null if the caller can't wait.
    virtual MgErr Opened(Gexon* unit, AppRefCore* app, uint32_t kqRef, OrNull<GetKQAsyncRef**> async) { return kNoErr; }
};
