// The last part of the launch, once the main loop runs: the units that start by themselves, and the welcome line.
#pragma once
#include "core/MgErr.h"

extern int32_t gDoneWithEndOfLaunch;
void EndOfLaunch();  // does its work once

// Loads and runs what "AutoLaunchKQs" and "JQRTStartUpFolder" name.
MgErr RunAutoLaunch();
