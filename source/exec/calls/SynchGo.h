// Starting a unit's own clumps: by queuing them, or by running them to the end on the calling
// thread.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"

// Prepares the clump that starts the unit, and returns it. Queues it if `enqueue` is set.
QElement* GoDS(DataSpace* dataSpace, int32_t priority, bool enqueue);

enum SynchGoElement : int32_t { kSynchGoCall, kSynchGoInvariant };

// Runs the start clump of a proxy caller (kSynchGoCall), or the invariant clump, until it has
// finished. The context must be the calling thread's; such runs may be nested. Returns false if
// nothing was run.
bool SynchGo(EContext* runner, DSHeader* header, SynchGoElement which);
// A stopped clump may have called outside code that waits for a run of SynchGo. This function stops
// such runs as well. Call on the main thread.
void StopCallsOfStoppedClumps();
