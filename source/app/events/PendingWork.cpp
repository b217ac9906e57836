#include "app/events/PendingWork.h"
#include <algorithm>
#include <vector>

static std::vector<const PendingWork*>& Registered()
{
    static std::vector<const PendingWork*> works;
    return works;
}

void RegisterPendingWork(const PendingWork* work) { Registered().push_back(work); }
void UnregisterPendingWork(const PendingWork* work) { std::erase(Registered(), work); }

bool AnyWorkPending()
{
    return std::any_of(Registered().begin(), Registered().end(),
                       [](const PendingWork* work) { return work->anyPending && work->anyPending(); });
}

void DoPendingWork()
{
    for (const PendingWork* work : Registered())
        if (work->doPending)
            work->doPending();
}

int32_t BackgroundWorkImportance()
{
    int32_t importance = 0;
    for (const PendingWork* work : Registered())
        if (work->importance)
            importance = std::max(importance, work->importance());
    return importance;
}

void DoBackgroundWork(int32_t flag)
{
    for (const PendingWork* work : Registered())
        if (work->background)
            work->background(flag);
}
