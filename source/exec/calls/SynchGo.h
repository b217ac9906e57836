// Starts of a unit's own clumps: queued, or run to their end on the calling thread.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"

// Prepares the go clump, and queues it if asked to. The clump.
QElement* GoDS(DataSpace* dataSpace, UnitPriority priority, bool enqueue);

enum SynchGoElement : int32_t { kSynchGoCall, kSynchGoInvariant };

// Runs the go clump of a proxy caller, or the invariant clump, until it has finished. The context is the calling
// thread's; runs may be nested. False: nothing ran.
bool SynchGo(EContext* runner, DSHeader* header, SynchGoElement which);  // kSynchGoCall: only of a proxy caller
// A clump that is stopped may be inside outside code, which waits for such a run: that is stopped as well. On the main thread.
void StopCallsOfStoppedClumps();
