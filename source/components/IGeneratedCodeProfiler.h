// Counts what the nodes of a unit cost while it runs, when a profiler asks for it.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

struct GexonData;

class IGeneratedCodeProfiler {
public:
    virtual GexonData* CreateGexonData() { return nullptr; }  // null: no memory, or nobody profiles
    virtual void DestroyGexonData(GexonData* data) {}
};
