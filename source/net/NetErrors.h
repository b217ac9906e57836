// What the system says of sockets, as the engine's errors.
#pragma once
#include "core/MgErr.h"

// What the system said of a socket.
MgErr SockToMgErr(int32_t systemErrorOrNone);

// Writes every error of the system to the debug stream, but that an operation goes on.
int32_t NCGetCallbackDebugging();
void NCSetCallbackDebugging(bool on);
