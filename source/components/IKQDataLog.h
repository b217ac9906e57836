// Logging of panel data to files. A controller leaves that to its programs, so this engine has no such component.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IKQDataLog {
public:
    virtual MgErr PrepareAllLogPathsForRun(Gexon* unit, int32_t unused) { return 0; }
    virtual void MarkKQForKQDataLog(DataSpace* dataSpace) {}
    virtual void DisposeDataLogRec(Gexon* unit) {}
};
