// The engine's part in running a unit. Compiled code calls it for everything that it can't do
// itself: it sets the stage of its clump, and then calls procedure 0 of its data space.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern "C" {

// Returns null if the clump stops here. Otherwise returns the address where the clump continues, or
// a status from 1 to 4 for the calling code.
void* KQNormalCRoutine(DSHeader* header, QElement* clump);

}

bool TopLevelRunsUnstepped(const DSHeader* header);
// Notifies the main thread that a unit which was started by itself has finished. Returns false if
// there isn't enough memory for that at present.
[[nodiscard]] bool PostKQDoneRunning(DataSpace* dataSpace);

// Called on the main thread when a panel that a called unit waits for has opened or closed.
void KQPanelWaitEventProc(DSHeader* header);

// If set, a unit that starts by itself takes its data space as callers do, instead of entering the
// code at once.
extern uint8_t gUseFactoredCallForGo;
