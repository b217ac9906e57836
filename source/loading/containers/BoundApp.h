// The application file, if a program was built into it together with the engine. The file is kept open, because the
// program's units are in it.
#pragma once
#include "files/paths/PathRef.h"

struct BoundApp {
    PathRef path;
    int32_t refnum = 0;  // 0: there is none
};
inline BoundApp gBoundApp;  // set at the start and cleared at the stop
inline const BoundApp* GetBoundApp() { return gBoundApp.refnum ? &gBoundApp : nullptr; }
