// The tasks in the execution trace. A task's index in this table is its number in the trace.
#pragma once
#include "platform/Tasks.h"
#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// Tasks and interrupts are identified by the operating system's numbers.
constexpr int32_t kIdleTask = -2;  // the processor has nothing to do

struct TraceTask {
    int32_t id;
    int32_t priority;  // the operating system's priority
    char name[64];     // the greatest length of a task's name
    bool sleeping;

    void Set(int32_t newTaskId, TaskPriority newPriority, std::string_view newName);
    void Rename(std::string_view newName);
};

// Only one thread at a time may change the table. Other threads may call IndexOf at the same time.
class TraceTasks {
public:
    void Clear() { m_count = 0; }
    int32_t IndexOf(int32_t taskId) const;  // returns -1 if the task isn't known
    TraceTask* Find(int32_t taskId);        // returns null if the task isn't known
    // Adds a task that already exists. Tasks after the 255th are left out.
    void Add(TaskPriority priority, int32_t taskId, std::string_view name);
    std::vector<uint8_t> Serialize() const;  // in the format of the trace tool

private:
    std::array<TraceTask, 255> m_tasks{};
    int32_t m_count = 0;
};
extern TraceTasks gTaskInfo;

// Returns one of the six priorities of the trace: -15 idle, -2 background, 0 normal, 1 high, 2 very high, 15
// critical and interrupts.
int32_t VxPriorityToTracePriority(TaskPriority priority);
