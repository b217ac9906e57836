// Records what the tasks do, for the execution-trace tool of the development host: the operating system's event
// recorder, its settings, and the engine's own events in it. EventLogReader.h reads the log afterwards.
//
// Everything but the first call does nothing until that has been made and after EventLoggingUninit. Any thread may
// call. Logging an event neither allocates nor locks, and costs next to nothing while nothing is recorded.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "diagnostics/TraceTasks.h"
#include "platform/OutsideApi.h"

// The same in other bits: those of 0xF8003FFD, and 2.
using RealtimeFlags = uint32_t;

void InitEventLoggingMgr(bool unitTracing);
void EventLoggingUninit();

// What is to be traced: tasks, program units (before and now), or neither, which ends recording and empties the log.
// bufferSize, which may be null, is the size that is asked for in bytes, at least 65536, and gives the one in effect:
// it is fixed once there is a log.
void EventLoggingConfigure(bool wasTracing, bool unitTracing, bool threadTracing, OrNull<int32_t*> bufferSizeInOut);  // buffer size: from 65536, or 0 to ask for it
void EventLoggingEnable(bool on);     // starts or stops recording
void EventLoggingLogThreadInfo();     // records the table of tasks

enum EventLoggingEvent : uint32_t {
    kEventRecordingStarted = 2,
    kEventRecordingStopped = 4,
    kEventThreadInfo = 20,
};

extern "C" {  // external code calls these by name

// Both words select what is recorded. What Get reports follows from that, so more flags may be set in it.
// subsystemFlags: any bit of 0x70000 records all events, any of 0x380000 the switches between tasks.
void EventLoggingSetFlags(uint32_t subsystemFlags, RealtimeFlags realtimeFlags);
OUTSIDE_API void EventLoggingGetFlags(OrNull<uint32_t*> subsystemFlags, OrNull<uint32_t*> realtimeFlags);
OUTSIDE_API void EventLoggingClearLog();

// Records an event of the calling task; the low 16 bits of its number count.
void EventLoggingLogUserEvent(uint32_t eventId, uint32_t argCount, ...);  // eventId: 16 bits. At most four 32-bit arguments
void EventLoggingLogUserBuffer(uint32_t eventId, uint32_t size, OrNull<const void*> buffer);  // eventId: 16 bits

OUTSIDE_API int32_t LookupThreadIdFromTaskId(TraceTaskId taskId);  // the task's index in the trace; -1: none

}  // extern "C"
