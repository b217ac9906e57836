#include "files/paths/StaticAutoPath.h"
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include <vector>

static std::vector<Path*>& AllStaticAutoPaths()
{
    static std::vector<Path*> variables;
    return variables;
}

StaticAutoPath::StaticAutoPath(Path* staticVariable) { AllStaticAutoPaths().push_back(staticVariable); }

void DisposeAllStaticAutoPaths()
{
    static bool disposeCalled = false;
    if (disposeCalled)
        DBG_REPORT(kDWarnInternal, "DisposeAllStaticAutoPaths() has already been called!  It should only be called from UnInitApp()!");
    disposeCalled = true;
    for (Path* variable : AllStaticAutoPaths())
        if (*variable)
            FDestroyPath(variable);
    AllStaticAutoPaths().clear();
}
