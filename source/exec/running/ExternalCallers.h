// What outside callers of units want to hear, and what running code asks or reports about itself.
#pragma once
#include "core/Types.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"

// Is called with the file name of each unit that stops at an error. On the main thread, as are the first two functions.
using ExternalCallerAbortProc = void (*)(ConstPStr fileName);
MgErr SetupExternalCallerAbortNotification(ExternalCallerAbortProc proc);  // kArgErr: null, or it is registered
MgErr ClearExternalCallerAbortNotification(ExternalCallerAbortProc proc);  // kArgErr: null, or it isn't
void NotifyExternalCallerAbort(ConstPStr fileName);

void MarkParamTableEventCallback(DSHeader* header);  // its unit is fired by an event

extern "C" {

// A procedure of compiled code reports that it has failed. The engine stops.
void KQCodeFailure(DSHeader* header, int32_t procIndex);
// The path of the unit that the calling thread runs. kArgErr: none. kMemErr
OUTSIDE_API MgErr GetCurrentExecutingKQPath(char* buffer, int32_t size);

}
