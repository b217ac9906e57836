#include "app/events/PendingWork.h"
#include <algorithm>
#include <vector>

static constinit std::vector<const PendingWork*> gWorks;

void RegisterPendingWork(const PendingWork* workToKeep) { gWorks.push_back(workToKeep); }
void UnregisterPendingWork(const PendingWork* work) { std::erase(gWorks, work); }

bool AnyWorkPending()
{
    return std::any_of(gWorks.begin(), gWorks.end(),
                       [](const PendingWork* work) { return work->anyPending && work->anyPending(); });
}

void DoPendingWork()
{
    for (const PendingWork* work : gWorks)
        if (work->doPending)
            work->doPending();
}

int32_t BackgroundWorkImportance()
{
    int32_t importance = 0;
    for (const PendingWork* work : gWorks)
        if (work->importance)
            importance = std::max(importance, work->importance());
    return importance;
}

void DoBackgroundWork(Bool32 important)
{
    for (const PendingWork* work : gWorks)
        if (work->background)
            work->background(important);
}
