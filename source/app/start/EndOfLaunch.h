// The last part of the launch, after the main loop has started. It runs the units that start automatically
// and prints the welcome line.
#pragma once
#include "core/MgErr.h"

extern int32_t gDoneWithEndOfLaunch;
void EndOfLaunch();  // only the first call has an effect

// Loads and runs the units named by the settings "AutoLaunchKQs" and "JQRTStartUpFolder".
MgErr RunAutoLaunch();
