// The remote-debugging protocol takes part in opening a unit by its path.
#pragma once
#include "components/Component.h"
#include "server/AppRefCore.h"

class IKQRefOpenHook {
public:
    // kInProgressErr: the answer comes through *async. Null: the caller can't wait.
    virtual MgErr Opened(Gexon* unit, AppRefCore* app, uint32_t kqRef, OrNull<GetKQAsyncRef**> async) { return kNoErr; }
};
