// The switches of the trace tool: who ran when, as a timeline in the target's event log.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

[[nodiscard]] MgErr InitTraceTool();
void UninitTraceTool();

extern "C" {  // the target's tracing tool calls these by name, on the main thread

// What is to be traced: program units, threads. The size of the log as in EventLoggingConfigure.
void TraceToolConfigure(Bool32 units, Bool32 threads, OrNull<int32_t*> bufferSizeInOut);  // buffer size: from 65536, or 0 to ask for it
void TraceToolEnableLogging(Bool32 on);
void TraceToolEnableDetailedLogging(Bool32 on);      // also who waits for the memory manager
void TraceToolLogMemMutexAccess(Bool32 isHeld);

}
