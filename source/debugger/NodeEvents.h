// Clumps that execution threads have stopped at nodes, on their way to the main loop. No thread waits here: the main loop waits
// for them at times.
#pragma once
#include "components/IDebugger.h"

void HandOverNode(const SingleNodeExecRec& event);  // from the thread that ran the clump, which leaves the element alone afterwards
void FireNodesOf(const Gexon* unit);                // those that are under way go on. Any thread, as the next one
void FireElement(OrNull<Gexon*> unit, uint32_t clumpIndex);  // a held one runs on, unless its unit has no data space any more

// -- Main thread
bool DebuggerHasPendingWork();
void DebuggerDoPendingWork();      // a few clumps a turn; panels and hosts have theirs, too
void InitSingleNodeExecRecord();   // until then, and after the next one, clumps aren't held
void UninitKQDebuggerSupport();    // reports events and nodes that are left
