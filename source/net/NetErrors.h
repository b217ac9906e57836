// Translates the system's socket errors into the engine's.
#pragma once
#include "core/MgErr.h"

MgErr SockToMgErr(int32_t systemErrorOrNone);

// While this is on, every socket error of the system is written to the debug stream, except that an operation is in
// progress.
int32_t NCGetCallbackDebugging();
void NCSetCallbackDebugging(bool on);
