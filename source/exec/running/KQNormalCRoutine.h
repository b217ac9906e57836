// The engine's side of a unit's run. Compiled code comes here for everything that it doesn't do itself: it sets the stage
// of its clump and calls procedure 0 of its data space.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern "C" {

// Null: the clump stops here. Else where it goes on, or a status of 1 to 4 for the code that called.
void* KQNormalCRoutine(DSHeader* header, QElement* clump);

}

bool TopLevelRunsUnstepped(const DSHeader* header);
// Tells the main thread that the unit, which was started by itself, has finished. False: there is no memory for that now.
[[nodiscard]] bool PostKQDoneRunning(DataSpace* dataSpace);

// The main thread, when the panel that a called unit waited for has opened or closed.
void KQPanelWaitEventProc(DSHeader* header);

// A run takes its data space as callers do, instead of entering the code at once.
extern uint8_t gUseFactoredCallForGo;
