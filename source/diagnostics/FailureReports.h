// Conditions that the engine cannot survive. Each is noted in the failure log "/tmp/Quormex_Failure_Log.txt" and
// told on the console; then the process ends. Nothing here takes a lock, so any thread may call, in any state.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {  // compiled and external code call these by name

// file is the caller's source file; text and rcs, his revision text, may be null. Both return only if StopHere
// answers that the engine goes on, which it never does by itself.
OUTSIDE_API int32_t DBAssert(const char* file, int32_t line, OrNull<const char*> text, OrNull<const char*> rcs);
OUTSIDE_API int32_t DBMgErr(const char* file, int32_t line, MgErr err, OrNull<const char*> text, OrNull<const char*> rcs);  // kNoErr: nothing happens

// The place for a debugger's breakpoint: shows the text, which may be null, and returns gCont.
int32_t StopHere(OrNull<const char*> text);

}  // extern "C"

extern int32_t gCont;   // other than 0: the engine goes on after a fatal condition; only a debugger sets it
extern int32_t gDying;  // the process is about to end

// Shows an alert: one line on the console. Unless it is quiet, StopHere is called then.
extern "C" void WAlert(ConstPStr text, Bool32 quiet);
