// Reports conditions that the engine can't survive. Each is written to the failure log
// "/tmp/Quormex_Failure_Log.txt" and to the console; then the process ends. Nothing here takes a lock, so any
// thread may call at any time.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {  // compiled and external code call these by name

// file is the caller's source file. text and rcs, the revision text of that file, may be null. Both functions
// return only if StopHere returns non-zero, which only a debugger can cause.
OUTSIDE_API int32_t DBAssert(const char* file, int32_t line, OrNull<const char*> text, OrNull<const char*> rcs);
// does nothing for kNoErr
OUTSIDE_API int32_t DBMgErr(const char* file, int32_t line, MgErr err, OrNull<const char*> text, OrNull<const char*> rcs);

// A place for a debugger's breakpoint. Prints the text, which may be null, and returns gCont.
int32_t StopHere(OrNull<const char*> text);

}  // extern "C"

extern int32_t gCont;   // if not 0, the engine continues after a fatal condition; only a debugger sets it
extern int32_t gDying;  // the process is about to end

// Shows an alert as one line on the console. Calls StopHere afterwards unless `quiet` is set.
extern "C" void WAlert(ConstPStr text, Bool32 quiet);
