// The start-up thread's share of execution: its main loop works off the user-interface system between events.
#pragma once
#include "core/MgErr.h"

struct EContext;

// One turn, without waiting. A WakeMode: whether the main loop should come back soon.
extern "C" int32_t WBackground(int32_t important);
void RunOwnUnits(int32_t important);  // no more than that: for the main loop, which does the rest of the turn itself
int32_t BackgroundExecImportant();
// For waits in an event inside of a call: of a unit by the start-up thread, or of outside code by one of its own clumps. Nobody else runs
// its system's clumps meanwhile.
void RunOwnInsideOfCall();

// Waits by itself where the thread is of a kind that does: 1. Else 0, and the caller lets the scheduler wait. A null
// context waits here. Spin: to the exact millisecond.
int32_t RealWait(const EContext* context, uint32_t until, uint32_t now, int32_t spin);
