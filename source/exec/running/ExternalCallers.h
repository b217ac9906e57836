// Services for outside code that calls units, and for running code that asks or reports something
// about itself.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"

// Registers a procedure that is called with the file name of each unit that stops at an error.
// Registering, removing and the procedure itself all run on the main thread.
using ExternalCallerAbortProc = void (*)(ConstPStr fileName);
MgErr SetupExternalCallerAbortNotification(ExternalCallerAbortProc proc);  // returns kArgErr for null, or if it is registered already
MgErr ClearExternalCallerAbortNotification(ExternalCallerAbortProc proc);  // returns kArgErr for null, or if it isn't registered
void NotifyExternalCallerAbort(ConstPStr fileName);

void MarkParamTableEventCallback(DSHeader* header);  // notes that an event starts the unit

extern "C" {

// Called by compiled code when one of its procedures has failed. Stops the engine.
void KQCodeFailure(DSHeader* header, int32_t procIndex);
// Stores the path of the unit that the calling thread runs. Returns kArgErr if there is none, and
// kMemErr if memory is exhausted.
OUTSIDE_API MgErr GetCurrentExecutingKQPath(char* buffer, int32_t size);

}
