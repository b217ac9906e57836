// Functions by which the kernel reports to the event recorder what tasks do.
#pragma once
#include "platform/EventLog.h"
#include "platform/Kernel.h"
#include <atomic>
#include <initializer_list>

enum : uint32_t { kSwitchEvents = 1, kStateEvents = 2, kObjectEvents = 4 };

enum EventId : uint16_t {
    kEventRollover = 2,
    kEventTaskInfo = 3,
    kEventConfiguration = 4,
    kEventSwitch = 52,
    kEventTaskCreated = 10000,
    kEventTaskDestroyed = 10001,
    kEventTaskSleeps = 10002,
    kEventPrioritySet = 10003,
    kEventSemaphoreGiven = 10012,
    kEventSemaphoreTaken = 10015,
    kUserEvents = 40000,
    kEventTaskRenamed = kUserEvents + 14,
};

extern std::atomic<uint32_t> gRecordedClasses;  // 0 while recording is off
inline bool Records(uint32_t eventClass) { return gRecordedClasses.load(std::memory_order_relaxed) & eventClass; }

// Records an event of the calling task: a time stamp, then the words. All these functions may be called with the
// kernel lock held.
void RecordEvent(EventId id, std::initializer_list<uint32_t> words);
void RecordSwitch();                    // the calling task begins or continues to run
void RecordTaskInfo(const Task* task);  // records the task's name and priority, even if no class of events is on
void RecordTaskRenamed(const Task* task);
