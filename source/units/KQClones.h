// Clones: a reentrant unit has one for each place that calls it, so that the calls can run side by side. A clone shares its
// original's code and types, and has a data space of its own behind the original's. Main thread.
#pragma once
#include "units/Gexon.h"

// A place that calls a reentrant unit, and the clone that belongs to it.
struct KQNameMap {
    bool patched = false;           // the caller uses the clone now
    int32_t cloneNumber = 0;
    int32_t callerCloneNumber = 0;  // 0: the caller is no clone
    int32_t node = 0;               // the place within the caller; negative: only for a while
    LinkIdentity caller;            // of its original
    Gexon* cachedClone = nullptr;   // kept while nobody uses it
};

// What the kinds call for every clone: flags, types, data space, link object, test set.
[[nodiscard]] MgErr CloneKQInit(Gexon* original, Gexon* clone, int32_t number);
void CloneKQUninit(Gexon* clone);
