// Turns the trace tool on and off. It records which units and threads ran when, as a timeline in the platform's event log.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

[[nodiscard]] MgErr InitTraceTool();
void UninitTraceTool();

extern "C" {  // The platform's tracing tool calls these by name, on the main thread.

// Selects what to trace: program units, threads, or both. *bufferSizeInOut is the size of the log, from 65536, or 0 to read
// the present size; see EventLoggingConfigure.
void TraceToolConfigure(Bool32 units, Bool32 threads, OrNull<int32_t*> bufferSizeInOut);
void TraceToolEnableLogging(Bool32 on);
void TraceToolEnableDetailedLogging(Bool32 on);      // also records waits for the memory manager
void TraceToolLogMemMutexAccess(Bool32 isHeld);

}
