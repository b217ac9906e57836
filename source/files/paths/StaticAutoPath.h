// Path variables of static lifetime, whose paths go when the application shuts down.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

class StaticAutoPath {
public:
    explicit StaticAutoPath(Path* staticVariable);  // at start-up
};
OUTSIDE_API void DisposeAllStaticAutoPaths();  // once, from the application's shutdown
