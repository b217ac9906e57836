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
    DataSpace* dataSpace;  // proxies have two data spaces with one queue
    int32_t element, queueElement;
    UpdateKind kind;
};

struct UpdateQueue {
    Lock<"heapUpdateQueue"> lock;  // guards the members up to restsUntil
    std::vector<UpdateRequest> requests;
    std::vector<const DataSpace*> news;  // for each element, the data space whose new value is already requested
    bool hasMore = false;    // a request was lost for lack of memory, so all elements are checked for new values
    bool isPosted = false;   // an event for the main loop is posted
    bool isBatched = false;  // the queue is in the batch, which a timer processes
    uint32_t restsUntil = 0;  // time on the MilliSecs clock until which new values wait

    // Used only by the main loop.
    bool isWorking = false, isAskedAgain = false;
    std::vector<UpdateRequest> taken;
};

// Delay between updates of a panel: too short for users to notice, and it leaves processor time to the program.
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

// Reads the queue atomically: execution threads call this while the main thread creates the queue.
static UpdateQueue* QueueOf(const DSHeader* header) { return __atomic_load_n(&header->updateQueue, __ATOMIC_ACQUIRE); }

// -- Requests

static bool IsValue(UpdateKind kind) { return kind != kUQSynchronize && kind != kUQClearIndicators; }

// Returns how long a new value waits before it is shown.
static uint32_t DelayOf(const UpdateQueue& queue)
{
    if (const uint32_t rate = UpdateBatchRate())
        return rate;
    const uint32_t left = queue.restsUntil - MilliSecs();
    return left <= kRestMs ? left : 0;  // otherwise restsUntil has passed, perhaps weeks ago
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
        next = TakeWaitingClump(queue);  // when the last clump continues, its unit may be unloaded together with the queue
        EnQRunQ(clump);
    }
}

// Adds the queue to the batch. Call if no event could be posted.
static void WaitForTimer(UpdateQueue* queue, Gexon* unit)
{
    const auto setBatched = [=](bool isBatched) {
        const std::lock_guard lock(queue->lock);
        queue->isPosted = false;
        queue->isBatched = isBatched;
    };
    setBatched(true);  // set before joining, because the timer may fire at once
    if (!JoinUpdateBatch({queue, unit}, kRestMs))
        setBatched(false);  // the next request wakes the main loop
}

static void WakeMainLoop(UpdateQueue* queue, const DSHeader* first, Gexon* unit)
{
    const auto word = [](const void* object) { return uint32_t(reinterpret_cast<uintptr_t>(object)); };
    if (!Component<IJQMain>::Get().PostUserEvent(kUpdateQueueEvent, {word(first), word(unit)}, 0))
        return;
    WaitForTimer(queue, unit);
    LetClumpsGo(queue);
}

// Call with the queue's lock held. A value that is already going to be fetched needs no second request.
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
    if (!queue || (kind == kUQNewValue && !header->fpHeapStatus))  // a client that opens the panel later fetches all values
        return kNoErr;
    // Read before the request is queued: after that the clump may continue, and the unit's run may end.
    Gexon* const unit = header->unit;
    const DSHeader* const first = unit->m_execution.dataBlock->Header();  // identifies the unit's queue in the event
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
        // The host or a client lets the clump continue; if there is none, this call does.
        (void)Component<IRTProtocol>::Get().RJQUQSynchronize(dataSpace, index);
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
    case kUQWSQGoOn: break;  // writes are never held back in this engine
    default: DBG_REPORT(kDWarn, "Unknown update message");
    }
}

static void ShowAllNews(const UpdateQueue* queue, const Gexon* unit)
{
    for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone)
        if (QueueOf(each->Header()) == queue)
            RefreshFPDCOs(each, each->Header()->fpHeapStatus, Refreshed::kNews);
}

// Takes the queued requests. Returns whether there are more than these.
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
            DBG_REPORT(kDWarn, "A viewer wasn't notified of a change on its panel, error " << err);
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
