// Starts and stops the tools that observe running programs: the debugger of each unit, probes, the profiler
// and the trace tool.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartWatching();
void StopWatching();
