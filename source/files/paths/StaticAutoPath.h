// Registers static path variables, whose paths are deleted when the application shuts down.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

class StaticAutoPath {
public:
    explicit StaticAutoPath(Path* staticVariable);  // call during the start
};
CPP_API void DisposeAllStaticAutoPaths();  // call once, when the application shuts down
