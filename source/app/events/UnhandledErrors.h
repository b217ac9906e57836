// Errors that reach outputs which nobody reads go to the unit that the client has named for that, one after the other. The clump
// that had the error waits meanwhile, and goes on whatever becomes of that unit.
//
// The unit gets what it has inputs for: "error code" (a number), "instrName" and "callChain" (strings) and "error in (no error)". If
// its output "stop event propagated" is true, the program stops.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartUnhandledErrors();
void StopUnhandledErrors();  // those that wait go on
