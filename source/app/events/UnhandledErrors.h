// Handles errors at outputs that no code reads. Each error is passed to the unit that the client has named
// for this purpose, one error at a time. The clump that had the error waits meanwhile, and continues even if
// that unit fails.
//
// The unit receives the values for which it has inputs: "error code" (a number), "instrName" and "callChain"
// (strings) and "error in (no error)". If its output "stop event propagated" is true, the program stops.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartUnhandledErrors();
void StopUnhandledErrors();  // lets all waiting clumps continue
