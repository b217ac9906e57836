#include "panels/updates/UpdateQueue.h"
#include "components/IEditor.h"
#include "components/IFeedlink.h"
#include "components/IFrontPanelExec.h"
#include "components/IJQMain.h"
#include "components/IRTProtocol.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "exec/dataspace/DataSpaceChain.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include "panels/updates/PanelUpdate.h"
#include "panels/updates/UpdateBatch.h"
#include "units/Gexon.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

struct UpdateRequest {
    DataSpace* dataSpace;  // proxies have two, with one queue
    int32_t element, queueElement;
    UpdateKind kind;
};

struct UpdateQueue {
    Lock<"heapUpdateQueue"> lock;  // of what follows
    std::vector<UpdateRequest> requests;
    std::vector<const DataSpace*> news;  // by element: where it has a new value already among the requests
    bool hasMore = false;    // there was no memory for a request: all new values are looked for
    bool isPosted = false;   // an event is on its way
    bool isBatched = false;  // or the batch knows of it
    uint32_t restsUntil = 0;  // on the MilliSecs clock: new values wait so long

    // The main loop's.
    bool isWorking = false, isAskedAgain = false;
    std::vector<UpdateRequest> taken;
};

// Who looks at a panel sees no difference, and the main loop leaves the processor to the program.
static constexpr uint32_t kRestMs = 20;

UpdateQueue* NewUpdateQueue(int32_t capacity)
{
    UpdateQueue* made = nullptr;
    (void)CodeOf([&] {
        auto queue = std::make_unique<UpdateQueue>();
        queue->requests.reserve(size_t(capacity));
        queue->restsUntil = MilliSecs();
        made = queue.release();
    });
    return made;
}

void DisposeUpdateQueue(OrNull<UpdateQueue*> queue)
{
    if (!queue)
        return;
    LeaveUpdateBatch(queue);
    delete queue;
}

// Execution threads look for it while the main thread makes it.
static UpdateQueue* QueueOf(const DSHeader* header) { return __atomic_load_n(&header->updateQueue, __ATOMIC_ACQUIRE); }

// -- Requests

static bool IsValue(UpdateKind kind) { return kind != kUQSynchronize && kind != kUQClearIndicators; }

// How long a new value waits before it is shown.
static uint32_t DelayOf(const UpdateQueue& queue)
{
    if (const uint32_t rate = UpdateBatchRate())
        return rate;
    const uint32_t left = queue.restsUntil - MilliSecs();
    return left <= kRestMs ? left : 0;  // the moment has passed, perhaps weeks ago
}

static QElement* TakeWaitingClump(UpdateQueue* queue)
{
    const std::lock_guard lock(queue->lock);
    const auto found = std::ranges::find(queue->requests, kUQSynchronize, &UpdateRequest::kind);
    if (found == queue->requests.end())
        return nullptr;
    const UpdateRequest request = *found;
    queue->requests.erase(found);
    return QEFromIdx(request.dataSpace->Header(), uint32_t(request.queueElement));
}

static void LetClumpsGo(UpdateQueue* queue)
{
    for (QElement *clump = TakeWaitingClump(queue), *next; clump; clump = next) {
        next = TakeWaitingClump(queue);  // once the last one goes on, its unit may go, and the queue with it
        EnQRunQ(clump);
    }
}

// Instead of an event.
static void WaitForTimer(UpdateQueue* queue, Gexon* unit)
{
    const auto setBatched = [=](bool isBatched) {
        const std::lock_guard lock(queue->lock);
        queue->isPosted = false;
        queue->isBatched = isBatched;
    };
    setBatched(true);  // first: the timer may come at once
    if (!JoinUpdateBatch({queue, unit}, kRestMs))
        setBatched(false);  // the next request tells
}

static void WakeMainLoop(UpdateQueue* queue, const DSHeader* first, Gexon* unit)
{
    const auto word = [](const void* object) { return uint32_t(reinterpret_cast<uintptr_t>(object)); };
    if (!Component<IJQMain>::Get().PostUserEvent(kUpdateQueueEvent, {word(first), word(unit)}, 0))
        return;
    WaitForTimer(queue, unit);
    LetClumpsGo(queue);
}

// Under the lock. A value that is going to be fetched anyway needs no second request.
static void AddRequest(UpdateQueue* queue, const UpdateRequest& request)
{
    const auto elements = uint32_t(request.dataSpace->Header()->fpElementCount), element = uint32_t(request.element);
    if (request.kind != kUQNewValue || element >= elements) {
        queue->requests.push_back(request);
        return;
    }
    queue->news.resize(elements);
    if (queue->news[element] == request.dataSpace)
        return;
    queue->requests.push_back(request);
    queue->news[element] = request.dataSpace;
}

MgErr QueueUpdate(DSHeader* header, int32_t element, int32_t clumpIndex, UpdateKind kind)
{
    UpdateQueue* const queue = QueueOf(header);
    QElement* const clump = kind == kUQSynchronize ? QEFromIdx(header, uint32_t(clumpIndex)) : nullptr;
    if (clump)
        TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, clump);
    if (clump && !queue)
        EnQRunQ(clump);
    if (!queue || (kind == kUQNewValue && !header->fpHeapStatus))  // who comes to show the panel fetches all values
        return kNoErr;
    // Asked before: once it is in the queue, a clump may go on, and its run end.
    Gexon* const unit = header->unit;
    const DSHeader* const first = unit->m_execution.dataBlock->Header();  // the event goes with it, and so does the queue
    uint32_t delay = 0;
    {
        const std::lock_guard lock(queue->lock);
        if (const MgErr err = CodeOf([&] { AddRequest(queue, {header->owner, element, clumpIndex, kind}); })) {
            if (kind != kUQNewValue)
                return err;
            queue->hasMore = true;
        }
        if (queue->isPosted || (queue->isBatched && IsValue(kind)))
            return kNoErr;
        delay = IsValue(kind) ? DelayOf(*queue) : 0;
        (delay ? queue->isBatched : queue->isPosted) = true;
    }
    if (!delay || !JoinUpdateBatch({queue, unit}, delay))
        WakeMainLoop(queue, first, unit);
    return kNoErr;
}

// -- Work

static bool IsDataSpaceOf(const Gexon* unit, const DataSpace* dataSpace)
{
    return IsInChain(dataSpace, unit->m_execution.dataBlock) && dataSpace->Header()->unit == unit;
}

static void Synchronize(DataSpace* dataSpace, int32_t index)
{
    DSHeader* const header = dataSpace->Header();
    QElement* const clump = QEFromIdx(header, uint32_t(index));
    if (!clump)
        DBG_REPORT(kDWarn, "bad QE Index in kUQSynchronize branch");
    else if (Component<IRTProtocol>::Get().IsFPProtoServer(DSGetKQContext(header)))
        (void)Component<IRTProtocol>::Get().RJQUQSynchronize(dataSpace, index);  // which lets it go when nobody else does
    else
        EnQRunQ(clump);
}

static void Process(const UpdateRequest& request, Gexon* unit)
{
    if (!IsDataSpaceOf(unit, request.dataSpace))
        return;
    DSHeader* const header = request.dataSpace->Header();
    switch (request.kind) {
    case kUQNoop: DBG_REPORT(kDPrintf, "kUQNoop!!!"); break;
    case kUQNewValue: ProcessUpdateDCOVal(header, request.element, header->fpHeapStatus); break;
    case kUQSynchronize: Synchronize(request.dataSpace, request.queueElement); break;
    case kUQClearIndicators:
        if (header->fpHeapStatus)
            Component<IEditor>::Get().ClearIndicators(unit);
        break;
    case kUQFeedlinkUpdate: Component<IFeedlink>::Get().FeedlinkPublishFPDCOOpValueChange(unit, request.element); break;
    case kUQFeedlinkGoOn:
    case kUQWSQGoOn: break;  // nothing holds writes off here
    default: DBG_REPORT(kDWarn, "Unknown update message");
    }
}

static void ShowAllNews(const UpdateQueue* queue, const Gexon* unit)
{
    for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone)
        if (QueueOf(each->Header()) == queue)
            RefreshFPDCOs(each, each->Header()->fpHeapStatus, Refreshed::kNews);
}

// Whether there is more than what was taken.
static bool Take(UpdateQueue* queue, bool fromEvent)
{
    LeaveUpdateBatch(queue);
    const std::lock_guard lock(queue->lock);
    queue->isBatched = false;
    if (fromEvent)
        queue->isPosted = false;
    queue->taken.clear();
    queue->taken.swap(queue->requests);
    std::ranges::fill(queue->news, nullptr);
    return std::exchange(queue->hasMore, false);
}

void ProcessUpdateQueue(OrNull<DataSpace*> dataSpace, OrNull<Gexon*> unit, bool fromEvent)
{
    UpdateQueue* const queue = dataSpace && unit && IsDataSpaceOf(unit, dataSpace) ? QueueOf(dataSpace->Header()) : nullptr;
    if (!queue)
        return;
    if (std::exchange(queue->isWorking, true)) {
        queue->isAskedAgain = true;
        return;
    }
    const auto orReport = [](auto work) {
        if (const MgErr err = CodeOf(work))
            DBG_REPORT(kDWarn, "who shows a panel misses a change: " << err);
    };
    bool hasMore;
    do {
        queue->isAskedAgain = false;
        hasMore = Take(queue, fromEvent);
        for (const UpdateRequest& request : queue->taken)
            orReport([&] { Process(request, unit); });
        if (hasMore)
            orReport([&] { ShowAllNews(queue, unit); });
    } while (queue->isAskedAgain);
    queue->isWorking = false;
    if (hasMore || !queue->taken.empty()) {
        const std::lock_guard lock(queue->lock);
        queue->restsUntil = MilliSecs() + kRestMs;
    }
}

void HandleUpdateQueueEvent(const uint32_t headerAndUnit[8])
{
    const auto* const header = reinterpret_cast<const DSHeader*>(headerAndUnit[0]);
    auto* const unit = reinterpret_cast<Gexon*>(headerAndUnit[1]);
    if (IsValidKQ(unit) && KQOwnsDataSpace(unit, header))
        ProcessUpdateQueue(header->owner, unit, true);
}
