// The additional data spaces of a reentrant unit. Each belongs to a clone, and every reference of the unit is written
// into all of them. DisposeParallelDS in DSLinkObj.h disposes of one. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"

class DSLinkObj;
class DataSpace;
class Gexon;

// Makes another data space for the unit, ready to run, and a clone with the given name and number, on which the caller
// has a hold. For a proxy caller only the data space is made. `object` belongs to the unit's own data space; if null,
// it is looked up. Returns null if there is no such object, or no memory.
DataSpace* CreateParallelDS(Gexon* unit, OrNull<DSLinkObj*> object, const LinkIdentity& cloneName, int32_t cloneNumberOrNone, bool preallocated);
[[nodiscard]] MgErr CreateClonePool(Gexon* unit);

// Makes a unit reentrant, or ends its reentrancy and disposes of all its clones. References from its callers are bound
// again. If the unit can't be cloned yet, only the request is stored.
void SetKQReentrancy(Gexon* unit, bool reentrant);
