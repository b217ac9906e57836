// The data spaces of a reentrant unit beside its own. Each belongs to a clone, and whatever the unit refers to is written
// into all of them. See DisposeParallelDS in DSLinkObj.h for their end. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"

class DSLinkObj;
class DataSpace;
class Gexon;

// Another data space for the unit, ready to run, and with it a clone of that name and number, which the caller holds. A
// proxy caller gets no clone. Without an object, that of the unit's own data space. Null: the unit has none, or there was
// no memory.
DataSpace* CreateParallelDS(Gexon* unit, OrNull<DSLinkObj*> object, const LinkIdentity& cloneName, int32_t cloneNumberOrNone, bool preallocated);
[[nodiscard]] MgErr CreateClonePool(Gexon* unit);

// Makes a unit reentrant, or ends that with all its clones; whoever calls it is bound anew. One that can't be cloned now
// only remembers the request.
void SetKQReentrancy(Gexon* unit, bool reentrant);
