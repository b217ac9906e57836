// Records what the tasks do, for the execution-trace tool of the development host. It controls the operating
// system's event recorder and adds the engine's own events. EventLogReader.h reads the log afterwards.
//
// All functions do nothing before InitEventLoggingMgr and after EventLoggingUninit. Any thread may call them.
// Logging an event neither allocates nor locks, and costs almost nothing while recording is off.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "diagnostics/TraceTasks.h"
#include "platform/OutsideApi.h"

void InitEventLoggingMgr(bool unitTracing);
void EventLoggingUninit();

// Selects what to trace: tasks, program units, or neither, which stops recording and empties the log.
// wasTracing says whether units were traced before. bufferSize may be null; it passes the requested size in
// bytes, at least 65536, or 0 to only ask for the size. It receives the actual size, which can't change once
// the log exists.
void EventLoggingConfigure(bool wasTracing, bool unitTracing, bool threadTracing, OrNull<int32_t*> bufferSizeInOut);
void EventLoggingEnable(bool on);     // starts or stops recording
void EventLoggingLogThreadInfo();     // records the table of tasks

enum EventLoggingEvent : uint32_t {
    kEventRecordingStarted = 2,
    kEventRecordingStopped = 4,
    kEventThreadInfo = 20,
};

extern "C" {  // external code calls these by name

// Selects the events to record. An event is recorded if either argument selects it. In subsystemFlags, any
// bit of 0x70000 selects all events, and any bit of 0x380000 the switches between tasks. In realtimeFlags,
// the bits of 0xF8003FFD and 2 select events. EventLoggingGetFlags derives its result from what is recorded,
// so it may return more flags than were set.
void EventLoggingSetFlags(uint32_t subsystemFlags, uint32_t realtimeFlags);
OUTSIDE_API void EventLoggingGetFlags(OrNull<uint32_t*> subsystemFlags, OrNull<uint32_t*> realtimeFlags);
OUTSIDE_API void EventLoggingClearLog();

// Both record an event of the calling task. Only the low 16 bits of eventId count.
void EventLoggingLogUserEvent(uint32_t eventId, uint32_t argCount, ...);  // at most four arguments, of 32 bits each
void EventLoggingLogUserBuffer(uint32_t eventId, uint32_t size, OrNull<const void*> buffer);

OUTSIDE_API int32_t LookupThreadIdFromTaskId(int32_t taskId);  // returns the task's index in the trace, or -1

}  // extern "C"
