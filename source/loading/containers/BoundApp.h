// The application file that a program was built into, together with the engine. Its units lie in it, so it is kept open.
#pragma once
#include "files/paths/PathRef.h"

struct BoundApp {
    PathRef path;
    int32_t refnum = 0;  // 0: there is none
};
inline BoundApp gBoundApp;  // filled and emptied by the start and the stop
inline const BoundApp* GetBoundApp() { return gBoundApp.refnum ? &gBoundApp : nullptr; }
