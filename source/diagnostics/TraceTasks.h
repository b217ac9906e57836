// The tasks that the execution trace knows. A task's place in the table is its number in the trace.
#pragma once
#include "platform/Tasks.h"
#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// Who runs, for the trace: a task's number in the operating system, that of an interrupt, or kIdleTask.
using TraceTaskId = int32_t;

constexpr int32_t kIdleTask = -2;  // the processor has nothing to do

struct TraceTask {
    int32_t id;
    int32_t priority;  // the operating system's
    char name[64];     // as long as a task's name can be
    bool sleeping;

    void Set(TraceTaskId newTaskId, TaskPriority newPriority, std::string_view newName);
    void Rename(std::string_view newName);
};

// One thread at a time changes it, and others may look up numbers meanwhile.
class TraceTasks {
public:
    void Clear() { m_count = 0; }
    int32_t IndexOf(TraceTaskId taskId) const;  // -1: not known
    TraceTask* Find(TraceTaskId taskId);  // null: not known
    // Reports a task that is there already. Of more than 255 tasks the last ones are left out.
    void Add(TaskPriority priority, TraceTaskId taskId, std::string_view name);
    std::vector<uint8_t> Serialize() const;  // for the trace tool

private:
    std::array<TraceTask, 255> m_tasks{};
    int32_t m_count = 0;
};
extern TraceTasks gTaskInfo;

// The trace has six steps: -15 idle, -2 background, 0 normal, 1 high, 2 very high, 15 critical and interrupts.
int32_t VxPriorityToTracePriority(TaskPriority priority);
