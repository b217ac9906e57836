// The switches of the trace tool: who ran when, as a timeline in the target's event log.
#pragma once
#include "core/MgErr.h"

[[nodiscard]] MgErr InitTraceTool();
void UninitTraceTool();

extern "C" {  // the target's tracing tool calls these by name, on the main thread

// What is to be traced: program units, threads. The size of the log as in EventLoggingConfigure.
void TraceToolConfigure(int32_t units, int32_t threads, int32_t* bufferSize);
void TraceToolEnableLogging(int32_t on);
void TraceToolEnableDetailedLogging(int32_t on);     // also who waits for the memory manager
void TraceToolLogMemMutexAccess(int32_t isHeld);

}
