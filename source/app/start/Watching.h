// Those who watch programs run: the debugger of each unit, probes, the profiler and the trace tool.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr StartWatching();
void StopWatching();
