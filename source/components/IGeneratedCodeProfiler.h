// Measures what each node of a unit costs while the unit runs, if a profiler asks for it.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

struct GexonData;

class IGeneratedCodeProfiler {
public:
    virtual GexonData* CreateGexonData() { return nullptr; }  // null if memory runs out, or without a profiler
    virtual void DestroyGexonData(GexonData* data) {}
};
