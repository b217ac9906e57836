// The recorder behind the execution trace. It writes what tasks do, and user events, into a ring, and
// uploads them in the layout that the engine's event log reader takes apart: events one after the other,
// each a 16-bit id and its payload, first the table of the tasks that lived when recording started.
// Results are 0, or -1 when the call cannot be carried out. Recording is safe on any task; all else is for
// one task at a time, and a log is uploaded or deleted only while nothing is recorded.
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
void wvRBuffErrorHandler();  // ends recording
struct RingBufferParams {
    MemoryPartition* partition;
    int32_t minimumBuffers;
    int32_t maximumBuffers;
    int32_t bufferSize;
    int32_t threshold;
    void (*errorHandler)();  // may be null
    int32_t options;  // 1: when the ring is full the oldest events go; else the error handler is called
};
static_assert(sizeof(RingBufferParams) == 28);
RingBuffer* rBuffCreate(const RingBufferParams* params);  // null without memory
int32_t rBuffDestroy(RingBuffer* ring);
extern int32_t wvRBuffMgrPriorityDefault;  // whoever records writes by itself, so nobody reads this

// A list holds the logs; the newest one is the current one, into which events are recorded.
struct EventLogList;
struct EventLog;
extern int32_t wvMaximumLogs;
int32_t wvLogListCreate();  // -1: there is one
int32_t wvLogListDelete(EventLogList* list);
EventLogList* wvCurrentLogListGet();
EventLog* wvLogCreate(RingBuffer* ring);  // owns the ring from then on; null without a list or beyond wvMaximumLogs
int32_t wvLogDelete(EventLogList* list, EventLog* log);
EventLog* wvCurrentLogGet();
OUTSIDE_API EventLog* wvLogFirstGet(OrNull<EventLogList*> list);
int32_t wvLogCountGet(OrNull<EventLogList*> list);
RingBuffer* wvLogRingBufferGet(EventLog* log);

// Classes: 1 task switches; 2 tasks that begin, end, sleep, or change their priority; 4 semaphores for which
// a task has to wait, as long as any object type is instrumented. User events belong to none.
// classes: which events are recorded, added up. 1: task switches. 2: what tasks do. 4: waits for semaphores.
void wvEvtClassSet(uint32_t classes);  // in addition to those that are on
void wvEvtClassClear(uint32_t classes);
uint32_t wvEvtClassGet();
int32_t wvObjInst(int32_t objectTypeIndex, OrNull<void*> unused, bool on);  // types from 0 to 31
int32_t wvEvtLogStart();  // -1: there is no log, or no memory for its table of tasks
void wvEvtLogStop();
extern int32_t gRolloverFirstRun;  // 1: the time stamps' high word is taken anew at the next event

// Event 40000 + id with the data, for the task. Safe on any task; -1 while nothing is recorded.
int32_t evtLogPoint(uint32_t eventNumber, int32_t task, uint32_t size, OrNull<const void*> data);

// Uploading a log: into a file, or into memory that a memory device names. It runs on a task of its own.
int32_t memDevCreate(const char* name, char* memoryToKeep, int32_t size);  // the size from 1
int32_t memDevDelete(const char* name);
struct UploadPath;
struct UploadTask;
UploadPath* wvFileUploadPathCreate(const char* fileOrDeviceName, int32_t unused);
void wvFileUploadPathClose(UploadPath* path);
void wvUploadTaskConfig(int32_t stackSize, TaskPriority priority);
UploadTask* wvUploadStart(EventLog* log, UploadPath* path, int32_t unused);
int32_t wvUploadStop(UploadTask* task);  // waits until all is written; -1 when it did not fit

struct IsrInfo {
    uint32_t words[3];  // the third one is the interrupt's number
};
int32_t isrInfoGet(int32_t unused, IsrInfo* info);  // there are no interrupts here: -1
