/*
 * Connects the event structures of running programs to gEventOracle. EventNodeRTInit creates the
 * queue, GetPendingEventRTInfo peeks to choose a queue, GetEventRTData claims that queue's oldest
 * event as a handler and picks the case, and EventNodeDoneProcessing gives the claim back.
 * GetEventRTData itself keeps the claim even when it returns an error for an event, so a claim
 * needs a later DecrementHandlers.
 */
#include "services/events/EventNode.h"
#include "components/IAppServerExec.h"
#include "components/IEditor.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "exec/systems/ExecQ.h"
#include "services/events/EventOracle.h"
#include <algorithm>
#include <span>
#include <utility>

static std::span<const EventCase> CasesOf(OrNull<const EventNodeRec*> node)
{
    if (!node || !node->cases || DSCheckHandle(node->cases) || !*node->cases)
        return {};
    const uint32_t size = DSGetHandleSize(node->cases);
    // The count is limited to what the handle can hold. A handle of 76 bytes has room for (76 - 4)
    // / 36 = 2 cases, so a count of 5 gives 2, and -1 gives 0. Sizes below 4 are handled apart,
    // because the unsigned subtraction would wrap around.
    const uint32_t room = size < sizeof(EventCases) ? 0 : (size - sizeof(EventCases)) / sizeof(EventCase);
    return {(*node->cases)->Cases(), std::min(uint32_t(std::max((*node->cases)->count, 0)), room)};
}

MgErr EventNodeRTInit(void* unused, const EventNodeRec* node, uint32_t* queueInOut, OrNull<uint32_t*> queueInHandInOut, Bool32 begins)
{
    if (!Component<IAppServerExec>::IsProvided() || !node || !node->cases || DSCheckHandle(node->cases) || !node->occurrence || !queueInOut)
        return kArgErr;
    if (begins)
        return gEventOracle.CreateQueueObject(queueInOut, node->occurrence);
    // The event in hand is returned first, so that it no longer counts as handled if the queue
    // destroyed next is the one it came from. Both variables become 0, so ending twice doesn't
    // return the event twice.
    if (queueInHandInOut && *queueInHandInOut)
        gEventOracle.DecrementHandlers(std::exchange(*queueInHandInOut, 0));
    (void)gEventOracle.DestroyQueueObject(std::exchange(*queueInOut, 0), 1);  // a node that never waited has no queue
    return kNoErr;
}

int32_t GetPendingEventRTInfo(uint32_t* queueInOut, int32_t count, const uint32_t* registrations, DynEventRegHandle* registration, uint32_t* eventCode,
                              EventSource* source, uint32_t* flags, EventRef* ref)
{
    int32_t winner = 0;
    PeekedEvent oldest = gEventOracle.Peek(*queueInOut);
    *registration = nullptr;
    for (int32_t i = 0; i < count; i++) {
        DynEventRegHandle info;
        const uint32_t other = FindEventRegistration(registrations[i], &info);
        const PeekedEvent event = gEventOracle.Peek(other);
        // Ties keep the earlier choice, and the node's own queue comes first: with time 100 in its
        // own queue and 100 and 90 in two registrations, the result is 2. IsNone is tested because
        // an empty oldest has no time to compare with.
        if (event.IsNone() || (!oldest.IsNone() && MillisecCmp(event.time, oldest.time) >= 0))
            continue;
        oldest = event;
        winner = i + 1;
        *queueInOut = other;
        *registration = info;
    }
    *eventCode = oldest.kind.type;
    *source = oldest.kind.source;
    *flags = oldest.kind.flags;
    *ref = oldest.ref;
    return winner;
}

// -- The case

static uint32_t PanelOf(OrNull<DSHeader*> header, const EventKind& kind)
{
    const bool isOfPanel = (kind.source == kPanelEvents && !(kind.flags & 1)) || kind.source == kPanelVariantEvents;
    return isOfPanel && header ? uint32_t(uintptr_t(Component<IEditor>::Get().DSFPHeap(header))) : 0;
}

static bool IsCaseFor(const EventCase& each, const EventKind& kind, uint32_t key)
{
    return EventKind{each.source, each.type, each.flags} == kind && each.key == key;
}

static int32_t TimedOut(std::span<const EventCase> cases, uint32_t key)
{
    // A time-out is looked up like an event of this kind, so a structure without a case for it
    // gets kNoEventYetErr.
    constexpr EventKind kTimedOut = {kPanelEvents, kTimeoutEvent, 1};
    const auto found = std::ranges::find_if(cases, [=](const EventCase& each) { return IsCaseFor(each, kTimedOut, key); });
    return found == cases.end() ? kNoEventYetErr : found->result;
}

int32_t GetEventRTData(OrNull<DSHeader*> header, const EventNodeRec* node, uint32_t queue, void** data,
                       uint32_t registrationKeyOrNone, uint32_t timeoutHandlerOrNone)
{
    if (!data || !node || !node->cases)
        return kNoEventNodeErr;
    const std::span<const EventCase> cases = CasesOf(node);
    uint32_t ref = 0;
    AbstractEvent* const event = gEventOracle.GetEventData(queue, &ref);
    if (!event)
        return timeoutHandlerOrNone && !HandlerTimedOut(timeoutHandlerOrNone) ? kNoEventYetErr : TimedOut(cases, registrationKeyOrNone);
    EventData* const common = event->DataPtr();
    const EventKind kind = event->Kind();
    const uint32_t panel = PanelOf(header, kind);
    if (!panel && !registrationKeyOrNone && kind.source == kPanelEvents && !(kind.flags & 1))
        return kNoPanelErr;
    *data = common;
    // A registration's case needs the right kind and key; a case with key 0 must also name the
    // event's panel and item. The first match wins, so the order of the cases counts.
    for (const EventCase& each : cases)
        if (IsCaseFor(each, kind, registrationKeyOrNone) && (registrationKeyOrNone || (panel == common->m_heap && each.panelItem == common->m_uid))) {
            if (common->m_ref != ref)  // written only if it differs: other threads may be reading it
                common->m_ref = ref;
            return each.result;
        }
    DBG_REPORT(kDPrintf, "GetEventRTData: qID " << queue << " event " << DbgFmtHex(kind.type, "%x") << ", flags " << kind.flags << ", ref " << ref
                                                << ": no handling diag!");
    return kNoEventYetErr;
}

MgErr EventNodeDoneProcessing(uint32_t queue, OrNull<const EventNodeRec*> node, uint32_t, uint32_t, uint32_t, OrNull<QElement**> waiting,
                              Bool32 skipsDone, uint32_t)
{
    if (!node)
        return kNoErr;
    if (!skipsDone && node->done)
        node->done(node->doneArgument);
    gEventOracle.DecrementHandlers(queue);
    // The exchange hands the clump to a single caller, so it isn't enqueued twice. The claim has
    // been given up by now, so the clump finds the queue up to date when it runs.
    if (QElement* const clump = waiting ? __atomic_exchange_n(waiting, nullptr, __ATOMIC_ACQ_REL) : nullptr)
        EnQRunQ(clump);  // other threads may finish at this moment, too
    return kNoErr;
}
