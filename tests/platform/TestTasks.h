// Starts tasks for tests in one line, and waits for them without sleeping.
#pragma once
#include "platform/Tasks.h"

inline int32_t Spawn(std::function<void()> entry, int32_t priority = 100, const char* name = "tTest")
{
    return taskSpawn(name, priority, kTaskFloatingPoint, 0x20000, [entry] {
        entry();
        return 0;
    });
}

inline void AwaitBlocked(int32_t task)
{
    while (taskIsReady(task))
        taskDelay(0);
}

inline void AwaitGone(int32_t task)
{
    for (TaskInfo info; taskInfoGet(task, &info) == 0;)
        taskDelay(0);
}
