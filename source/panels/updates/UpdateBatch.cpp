/*
 * Collects update queues that wait for one shared timer. JoinUpdateBatch adds a queue and starts
 * the timer, FlushUpdateBatch takes the queues out one at a time and processes them, and
 * LeaveUpdateBatch withdraws a queue and stops the timer once none is left. The mutex guards only
 * the list: it is released before the timer is touched or a queue is processed. InitUpdateBatch
 * must come before all other use.
 */
#include "panels/updates/UpdateBatch.h"
#include "components/IJQMain.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "panels/updates/UpdateQueue.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <utility>
#include <vector>

static ThMutex gBatchDCOUpdatesMutex;
static std::vector<BatchedQueue> gDCOUpdateBatch;  // guarded by the mutex
static uint32_t gBatchDCOUpdateRate;

uint32_t UpdateBatchRate() { return gBatchDCOUpdateRate; }

MgErr InitUpdateBatch()
{
    // A negative setting counts as 0, which means that no rate is set.
    gBatchDCOUpdateRate = uint32_t(std::max(ReadSetting("FPUpdateRate"), 0));
    return ThMutexCreate(&gBatchDCOUpdatesMutex, "gBatchDCOUpdatesMutex");
}

void UninitUpdateBatch()
{
    Component<IJQMain>::Get().KillTimer(kUpdateBatchTimer);
    gDCOUpdateBatch = {};
    ThMutexDestroy(std::exchange(gBatchDCOUpdatesMutex, nullptr));
}

bool JoinUpdateBatch(const BatchedQueue& queue, uint32_t delayMs)
{
    {
        const ThMutexHolder lock(gBatchDCOUpdatesMutex);
        // CodeOf turns a failed allocation into an error code; the timer isn't started then.
        if (CodeOf([&] { gDCOUpdateBatch.push_back(queue); }))
            return false;
    }
    Component<IJQMain>::Get().StartTimer(kUpdateBatchTimer, delayMs);
    return true;
}

static size_t CountBatch()
{
    const ThMutexHolder lock(gBatchDCOUpdatesMutex);
    return gDCOUpdateBatch.size();
}

void LeaveUpdateBatch(const UpdateQueue* queue)
{
    {
        const ThMutexHolder lock(gBatchDCOUpdatesMutex);
        // If the queue wasn't in the batch, or others remain, the timer is left as it is.
        if (!std::erase_if(gDCOUpdateBatch, [=](const BatchedQueue& each) { return each.queue == queue; }) || !gDCOUpdateBatch.empty())
            return;
    }
    IJQMain& main = Component<IJQMain>::Get();
    main.KillTimer(kUpdateBatchTimer);
    if (CountBatch())  // another queue has joined meanwhile, and KillTimer may have ended its timer
        main.StartTimer(kUpdateBatchTimer, gBatchDCOUpdateRate);
}

static bool TakeFirst(BatchedQueue* queue)
{
    const ThMutexHolder lock(gBatchDCOUpdatesMutex);
    if (gDCOUpdateBatch.empty())
        return false;
    *queue = gDCOUpdateBatch.front();
    gDCOUpdateBatch.erase(gDCOUpdateBatch.begin());
    return true;
}

// Processes the queues that are in the batch now. Queues that join meanwhile have started the timer again.
void FlushUpdateBatch()
{
    BatchedQueue next;
    // The count is fixed at the start. With two queues waiting, a first one that joins again while
    // it is processed is left for the next timer, so the loop ends.
    for (size_t left = CountBatch(); left && TakeFirst(&next); left--)
        if (IsValidKQ(next.unit))
            ProcessUpdateQueue(next.unit->m_execution.dataBlock, next.unit, false);
        else
            DBG_REPORT(kDPrintf, "a unit whose panel waits is not on any Testset");
}
