/*
 * Keeps the traced tasks in a fixed table and turns it into the byte records of the trace tool.
 * Add only appends, so a task keeps its index, and with it its number in the trace, until Clear.
 * The table holds the operating system's priorities; Serialize translates them.
 */
#include "diagnostics/TraceTasks.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "diagnostics/EventLogging.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <cstring>

constinit TraceTasks gTaskInfo;

int32_t LookupThreadIdFromTaskId(int32_t taskId) { return gTaskInfo.IndexOf(taskId); }

int32_t VxPriorityToTracePriority(TaskPriority priority)
{
    static constexpr struct {
        int32_t from;
        int32_t tracePriority;
    } kSteps[] = {{255, -15}, {110, -2}, {100, 0}, {90, 1}, {7, 2}};
    // The steps must stay in falling order, because the first one that fits wins: 120 gives -2, 50
    // gives 2, and 6 fits none and gives 15. A lower number is more urgent to the operating
    // system.
    for (auto& step : kSteps)
        if (priority >= step.from)
            return step.tracePriority;
    return 15;
}

void TraceTask::Set(int32_t newTaskId, TaskPriority newPriority, std::string_view newName)
{
    id = newTaskId;
    priority = newPriority;
    sleeping = false;
    Rename(newName);
}

void TraceTask::Rename(std::string_view newName)
{
    // Longer names are cut to 63 bytes, which leaves room for the final zero that Serialize's
    // strlen relies on.
    size_t length = std::min(newName.size(), sizeof name - 1);
    memcpy(name, newName.data(), length);
    name[length] = 0;
}

int32_t TraceTasks::IndexOf(int32_t taskId) const
{
    for (int32_t i = 0; i < m_count; i++)
        if (m_tasks[i].id == taskId)
            return i;
    return -1;
}

TraceTask* TraceTasks::Find(int32_t taskId)
{
    int32_t index = IndexOf(taskId);
    return index < 0 ? nullptr : &m_tasks[index];
}

void TraceTasks::Add(TaskPriority priority, int32_t taskId, std::string_view name)
{
    if (Find(taskId))
        DBG_REPORT(kDWarn, "VxWorksAppendThreadInfo: Cannot have duplicate tasks in the task list!");
    else if (m_count < int32_t(m_tasks.size()))
        m_tasks[m_count++].Set(taskId, priority, name);
}

static constexpr size_t kMostBytes = 16384;  // the most that the trace tool accepts

// Stores for each task its number, its priority, the length of its name and the name itself in groups of four
// bytes. The bytes of each group are in reverse order.
std::vector<uint8_t> TraceTasks::Serialize() const
{
    std::vector<uint8_t> records;
    for (int32_t i = 0; i < m_count; i++) {
        const TraceTask& task = m_tasks[i];
        // A name of 5 bytes needs 2 groups, so its record has 12 + 8 = 20 bytes. The length stored
        // is still 5.
        uint32_t length = uint32_t(strlen(task.name)), groups = (length + 3) / 4;
        size_t at = records.size(), end = at + 12 + groups * 4;
        // Stops before a record that would not fit whole, so the result never ends in the middle
        // of a task.
        if (end > kMostBytes)
            break;
        // The new bytes are zero, which pads the last group. "tRoot" is stored as "ooRt", then
        // three zeros and "t".
        records.resize(end);
        uint8_t* record = &records[at];
        WriteBE32(record, uint32_t(i));
        WriteBE32(record + 4, uint32_t(VxPriorityToTracePriority(task.priority)));
        WriteBE32(record + 8, length);
        memcpy(record + 12, task.name, length);
        for (uint32_t group = 0; group < groups; group++)
            RevBL(record + 12 + group * 4);
    }
    return records;
}
