// Records the execution trace. It writes events of tasks, and user events, to a ring buffer. A log is uploaded in
// the format that the engine's event log reader expects: the events in order, each a 16-bit id and its data, after
// a table of the tasks that existed when recording began.
//
// Functions return 0, or -1 on failure. Any task may record events; all other functions are for one task at a
// time, and a log must not be uploaded or deleted while recording.
#pragma once
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"
#include "platform/Tasks.h"
#include <cstdint>

struct MemoryPartition;
extern MemoryPartition* const memSysPartId;
int32_t wvPartitionSet(MemoryPartition* partitionToKeep);
MemoryPartition* wvPartitionGet();

struct RingBuffer;
void wvRBuffErrorHandler();  // stops recording
struct RingBufferParams {
    MemoryPartition* partition;
    int32_t minimumBuffers;
    int32_t maximumBuffers;
    int32_t bufferSize;
    int32_t threshold;
    void (*errorHandler)();  // may be null
    int32_t options;  // 1: a full ring drops the oldest events; 0: it calls the error handler
};
static_assert(sizeof(RingBufferParams) == 28);
RingBuffer* rBuffCreate(const RingBufferParams* params);  // null if memory runs out
int32_t rBuffDestroy(RingBuffer* ring);
extern int32_t wvRBuffMgrPriorityDefault;  // not used: each task writes its own events

// A list of logs. Events are recorded into the newest one, the current log.
struct EventLogList;
struct EventLog;
extern int32_t wvMaximumLogs;
int32_t wvLogListCreate();  // returns -1 if there is a list already
int32_t wvLogListDelete(EventLogList* list);
EventLogList* wvCurrentLogListGet();
EventLog* wvLogCreate(RingBuffer* ring);  // takes over the ring; null without a list, or if there are wvMaximumLogs already
int32_t wvLogDelete(EventLogList* list, EventLog* log);
EventLog* wvCurrentLogGet();
CPP_API EventLog* wvLogFirstGet(OrNull<EventLogList*> list);
int32_t wvLogCountGet(OrNull<EventLogList*> list);
RingBuffer* wvLogRingBufferGet(EventLog* log);

// Classes of events to record, added up. 1: task switches. 2: tasks that begin, end, sleep or change their
// priority. 4: waits for semaphores, if wvObjInst is on for any object type. User events belong to no class.
void wvEvtClassSet(uint32_t classes);  // adds to the classes that are on
void wvEvtClassClear(uint32_t classes);
uint32_t wvEvtClassGet();
int32_t wvObjInst(int32_t objectTypeIndex, OrNull<void*> unused, bool on);  // objectTypeIndex: 0 to 31
int32_t wvEvtLogStart();  // returns -1 without a log, or without memory for the table of tasks
void wvEvtLogStop();
extern int32_t gRolloverFirstRun;  // 1: the next event sets the upper word of the time stamps anew

// Records event 40000 + eventNumber with the data, for the given task. Any task may call. Returns -1 while
// recording is off.
int32_t evtLogPoint(uint32_t eventNumber, int32_t task, uint32_t size, OrNull<const void*> data);

// Uploads a log to a file, or to memory with the name of a memory device. The upload runs on its own task.
int32_t memDevCreate(const char* name, char* memoryToKeep, int32_t size);  // size must be at least 1
int32_t memDevDelete(const char* name);
struct UploadPath;
struct UploadTask;
UploadPath* wvFileUploadPathCreate(const char* fileOrDeviceName, int32_t unused);
void wvFileUploadPathClose(UploadPath* path);
void wvUploadTaskConfig(int32_t stackSize, TaskPriority priority);
UploadTask* wvUploadStart(EventLog* log, UploadPath* path, int32_t unused);
int32_t wvUploadStop(UploadTask* task);  // waits until everything is written; returns -1 if there wasn't enough room

struct IsrInfo {
    uint32_t words[3];  // words[2] is the number of the interrupt
};
int32_t isrInfoGet(int32_t unused, IsrInfo* info);  // always returns -1, since there are no interrupts here
