// Passes clumps that were stopped at a node from the execution threads to the main loop. Execution threads never wait here;
// the main loop sometimes waits for them.
#pragma once
#include "components/IDebugger.h"

void HandOverNode(const SingleNodeExecRec& event);  // call on the thread that ran the clump; it must not use the clump afterwards
void FireNodesOf(const Gexon* unit);                // Lets clumps continue that are on their way to the main loop. Any thread may call.
// Lets a held clump continue, unless its unit has no data space any more. Any thread may call.
void FireElement(OrNull<Gexon*> unit, uint32_t clumpIndex);

// -- Call these on the main thread
bool DebuggerHasPendingWork();
void DebuggerDoPendingWork();      // handles a few clumps at a time, so that panels and hosts get their turn
void InitSingleNodeExecRecord();   // clumps are held only after this call, and until UninitKQDebuggerSupport
void UninitKQDebuggerSupport();    // reports events and nodes that are left
