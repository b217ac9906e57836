/*
 * Keeps registrations by event kind and routes events to queues and callbacks. OccurEvent has
 * Deliver match the event under both locks, queue it, and collect observers and callbacks in a
 * Delivery; occurrences are set and callbacks run after the locks are released. Where several
 * locks are needed, the order is gRefObjMutex, m_registrationLock, m_queuesLock. Lists that
 * receive removed registrations or events are declared before the lock holders, so their contents
 * are destroyed after unlocking. m_keyCount repeats the size of m_keys for a test without a lock.
 */
#include "services/events/EventOracle.h"
#include "components/IAppServerExec.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/signals/Occurrence.h"
#include "objects/OMIds.h"
#include "objects/RefObject.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include <algorithm>
#include <functional>
#include <numeric>
#include <string_view>

constinit EventOracle gEventOracle;

bool IsUDRefnumEventSource(EventSource eventSource) { return IsRCGenDAZuKind(RefnumKind(int16_t(eventSource))); }

// -- Start and end

MgErr EventOracle::Init()
{
    MgErr err = ThMutexCreate(&m_registrationLock, "EventRegistrations");
    err = err ? err : ThMutexCreate(&m_queuesLock, "EventQueues");
    err = err ? err : CodeOf([this] {
        m_queues.reserve(128);
        m_queues.emplace_back();  // number 0 stands for no queue
    });
    if (err)
        Uninit();
    return err;
}

void EventOracle::Uninit()
{
    // No lock is taken, so no other thread may still be using the oracle.
    m_keys = {};
    m_keyCount = 0;
    m_queues = {};
    ThMutexDestroy(std::exchange(m_queuesLock, nullptr));
    ThMutexDestroy(std::exchange(m_registrationLock, nullptr));
}

// -- Registrations

EventOracle::Registrations* EventOracle::FindKey(const EventKind& kind)
{
    const auto key = std::ranges::find(m_keys, kind, &EventKey::kind);
    return key == m_keys.end() ? nullptr : &key->registrations;
}

// Moves the matching registrations to *taken. If there is no memory for all of them, throws std::bad_alloc and moves none.
template <class Test> void EventOracle::TakeRegistrations(Registrations* taken, Test test)
{
    const LettingGo reserve;
    const auto count = [&](const EventKey& key) { return std::ranges::count_if(key.registrations, [&](const EventRegistration& each) { return test(key.kind, each); }); };
    // With the room reserved, the moves below can't throw halfway: 2 matches under one kind and 1
    // under another reserve 3. *taken must be empty at the start, because reserve sets the total
    // capacity, not the extra.
    taken->reserve(std::transform_reduce(m_keys.begin(), m_keys.end(), size_t(0), std::plus(), count));
    for (EventKey& key : m_keys)
        std::erase_if(key.registrations, [&](EventRegistration& each) {
            const bool matches = test(key.kind, each);
            if (matches)
                taken->push_back(std::move(each));
            return matches;
        });
    // FindKey therefore finds a kind only if it has a registration, which ShouldGenerateEvent
    // relies on.
    std::erase_if(m_keys, [](const EventKey& key) { return key.registrations.empty(); });
    m_keyCount = m_keys.size();
}

MgErr EventOracle::DestroyQueueObject(uint32_t queue, Bool32 force)
{
    DBG_REPORT(kDPrintf, "EventOracle::DestroyQueueObject " << queue);
    Registrations registrations;
    Events events;
    const ThMutexHolder registrationLock(m_registrationLock);
    const ThMutexHolder lock(m_queuesLock);
    QueueObject* const object = Find(queue);
    if (!object || object->state != kInUse)
        return kArgErr;
    if (object->handlers)
        DBG_REPORT(kDPrintf, "WARNING: destroying QueueObject with numHandlers==" << object->handlers << " (> 0), force=" << force);
    object->observers.clear();
    events = Flush(*object);
    // Either state makes Enqueue refuse the queue from now on.
    object->state = object->handlers ? kDestroyPending : kFree;
    return CodeOf([&] { TakeRegistrations(&registrations, [=](const EventKind&, const EventRegistration& each) { return each.queue == queue; }); });
}

MgErr EventOracle::RegisterForEvent(const EventKind& kind, const EventRegistration& registration)
{
    if (!IsQueue(registration.queue)) {
        DBG_REPORT(kDWarnInternal, "Registering an event with an invalid queue");
        return kArgErr;
    }
    return CodeOf([&] {
        const ThMutexHolder lock(m_registrationLock);
        Registrations* const known = FindKey(kind);
        const auto isSame = [&](const EventRegistration& each) {
            // For source 0 the reference is ignored: a queue that registers with reference 1 and
            // then 2 keeps just the first. Other sources keep both. UnregisterForEvent has to
            // follow the same rule.
            return each.queue == registration.queue && (!kind.source || each.ref == registration.ref);
        };
        if (!known)
            m_keys.push_back({kind, {registration}});
        else if (std::ranges::none_of(*known, isSame))
            known->push_back(registration);
        m_keyCount = m_keys.size();
    });
}

MgErr EventOracle::UnregisterForEvent(const EventKind& kind, uint32_t queue, EventRef ref)
{
    if (!IsQueue(queue)) {
        DBG_REPORT(kDWarnInternal, "Unregistering an event with an invalid queue");
        return kArgErr;
    }
    Registrations taken;
    const ThMutexHolder lock(m_registrationLock);
    return CodeOf([&] {
        TakeRegistrations(&taken, [&](const EventKind& each, const EventRegistration& registration) {
            return each == kind && registration.queue == queue && (!kind.source || registration.ref == ref);
        });
    });
}

// -- Whether an event is wanted at all

static JQContext* ContextOf(uint32_t appRef) { return Component<IAppServerExec>::Get().GetContextFromAppRef(appRef); }

static bool IsOfApplication(const EventKind& kind) { return kind.source == kPanelEvents && kind.flags & 1; }

static bool NameSameApplication(uint32_t a, uint32_t b)
{
    // Different references can lead to one context. The null test keeps two references without a
    // context from counting as the same application.
    JQContext* const context = ContextOf(a);
    return context && context == ContextOf(b);
}

bool EventOracle::ShouldGenerateEvent(const EventKind& kind)
{
    // Read without the lock, so an event that occurs while its first registration is being added
    // may miss it.
    if (!m_keyCount)
        return false;
    const ThMutexHolder lock(m_registrationLock);
    return FindKey(kind);
}

bool EventOracle::ShouldGenerateEvent(const EventKind& kind, EventRef ref)
{
    const ThMutexHolder lock(m_registrationLock);
    const Registrations* const known = FindKey(kind);
    return known && std::ranges::any_of(*known, [&](const EventRegistration& each) {
        return each.ref == ref || (IsOfApplication(kind) && NameSameApplication(each.ref, ref));
    });
}

static std::string_view KindName(const TDROMId& id)
{
    const char* const name = TDRUserDefinedDAZu(id).GetUDKindName();
    return name ? name : "";
}

bool StandsForSameSession(const RefObject* refnum, const RefObject* object)
{
    if (refnum == object)
        return true;
    // refnum may be a stale address, so it is compared and looked up before anything is read
    // through it. object is read at once and must be alive.
    if (object->sessions.empty() || !RefObjLookupRefnum(refnum, kLockIsHeld))
        return false;
    const RefObjSession& wanted = object->sessions[0];
    const int32_t found = RefObjFindSession(refnum, wanted.session);
    return found >= 0 && KindName(refnum->sessions[found].id) == KindName(wanted.id);
}

bool EventOracle::ShouldGenerateEvent(const EventKind& kind, RefObject** objectInOut)
{
    // This test lets go of m_registrationLock before gRefObjMutex is taken, which keeps the lock
    // order. The kind is looked up again below, because it may have lost its registrations
    // meanwhile.
    if (!ShouldGenerateEvent(kind))
        return false;
    const ThMutexHolder objects(gRefObjMutex);  // sessions that end take this lock first, too
    const ThMutexHolder lock(m_registrationLock);
    // The oldest matching registration wins. Its object replaces the caller's, because Matches
    // first compares references by number.
    if (const Registrations* const known = FindKey(kind))
        for (const EventRegistration& each : *known)
            if (StandsForSameSession(AsObject(each.ref), *objectInOut)) {
                *objectInOut = AsObject(each.ref);
                return true;
            }
    return false;
}

// -- Delivery

static bool Matches(const EventData& event, const EventKind& kind, const EventRegistration& registration)
{
    constexpr uint32_t kToAll = 1, kToOwnApplication = 2;
    constexpr uint32_t kAppClosing = 0x4000001A, kAppClosed = 0x80000004;
    if (registration.ref == event.m_ref)
        return true;
    // An event with a reference and delivery flags 0 stays with its source: reference 7 doesn't
    // reach a registration for 9, unless it is an application event and both name the same
    // application. With flag 1 it goes on to the tests below.
    if (event.m_ref && !(event.deliveryFlags & kToAll))
        return IsOfApplication(kind) && NameSameApplication(registration.ref, event.m_ref);
    if (!IsOfApplication(kind) || event.deliveryFlags & kToOwnApplication || (kind.type != kAppClosing && kind.type != kAppClosed))
        return true;
    JQContext* const context = ContextOf(registration.ref);
    return context && context != GetMyComputerJQContext();
}

// Work put off until the locks are released. The copied registrations share ownership of their
// callbacks, so one that is unregistered meanwhile isn't deleted before its turn.
struct EventOracle::Delivery {
    bool isQueued = false;
    std::vector<uint32_t> observers;
    Registrations callbacks;
};

// The caller holds the locks of the registrations and of the queues.
bool EventOracle::Enqueue(const EventPtr& event, const EventRegistration& registration, std::vector<uint32_t>* observers)
{
    QueueObject* const queue = Find(registration.queue);
    if (!queue || queue->state != kInUse)
        return false;
    // The event is added last, so if either step throws, this queue hasn't received it, and
    // Deliver can leave this registration out of TakeBack.
    observers->insert(observers->end(), queue->observers.begin(), queue->observers.end());
    queue->events.push_back({registration.ref, event});
    return true;
}

// Takes the event out of the queues of these registrations, if it is the last one there.
void EventOracle::TakeBack(const EventPtr& event, std::span<const EventRegistration> registrations)
{
    // The queues' lock has been held since the event was added, so it can only be at the end. A
    // queue registered for two references may have it twice; each registration then removes one.
    for (const EventRegistration& each : registrations)
        if (QueueObject* const queue = each.callback ? nullptr : Find(each.queue); queue && !queue->events.empty() && queue->events.back().event == event)
            queue->events.pop_back();
}

void EventOracle::Deliver(const EventPtr& event, int32_t startAfter, Delivery* delivery)
{
    constexpr uint32_t kOneQueueOnly = 0x80000000;
    const EventKind kind = event->Kind();
    const ThMutexHolder registrationLock(m_registrationLock);
    const Registrations* const known = FindKey(kind);
    if (!known)
        return;
    auto each = known->begin();
    if (startAfter != -1) {
        // With queues 3, 5 and 8 registered in this order, startAfter 5 leaves just 8. A queue
        // without a registration for this kind, such as 9, leads to the end, and nobody receives
        // the event.
        each = std::ranges::find(*known, uint32_t(startAfter), &EventRegistration::queue);
        each = each == known->end() ? each : std::next(each);
    }
    const auto first = each;
    const ThMutexHolder lock(m_queuesLock);
    try {
        for (; each != known->end(); ++each) {
            if (!Matches(event->Data(), kind, *each))
                continue;
            // For types with the high bit, such as 0x80000004, the first queue that accepts the
            // event ends the queueing, though callbacks are still collected. A queue that Enqueue
            // refuses doesn't count, so the next one gets its chance.
            if (each->callback)
                delivery->callbacks.push_back(*each);
            else if (!(delivery->isQueued && kind.type & kOneQueueOnly) && Enqueue(event, *each, &delivery->observers))
                delivery->isQueued = true;
        }
    } catch (...) {
        TakeBack(event, {first, each});
        throw;
    }
}

bool EventOracle::OccurEvent(const EventPtr& event, int32_t startAfter)
{
    Delivery delivery;
    Deliver(event, startAfter, &delivery);
    for (const uint32_t observer : delivery.observers)
        (void)Occur(observer);  // the observer may have ended
    // The queue is tested again, because an earlier callback or another thread may have destroyed
    // it since the locks were released. A failure is reported, and the remaining callbacks still
    // run.
    for (const EventRegistration& each : delivery.callbacks)
        if (const MgErr failed = IsQueue(each.queue) ? each.callback->Call(event, each.ref) : kNoErr)
            DBG_REPORT(kDWarn, "The callback of an event fails: " << failed);
    return delivery.isQueued;
}

MgErr EventOracle::FlushPendingUDRefnumEvents(const RefObject* object)
{
    Events flushed;
    const ThMutexHolder objects(gRefObjMutex);
    const ThMutexHolder lock(m_queuesLock);
    for (QueueObject& queue : m_queues)
        for (auto each = queue.events.begin(); each != queue.events.end();) {
            // Taken before the splice, which moves the node to flushed, where an increment would
            // go on in the wrong list.
            const auto next = std::next(each);
            // Handlers work on the first event of their queue, so that one must stay.
            const bool isHandled = queue.handlers && each == queue.events.begin();
            if (!isHandled && IsUDRefnumEventSource(each->event->Data().m_eSource) && StandsForSameSession(AsObject(each->ref), object))
                flushed.splice(flushed.end(), queue.events, each);
            each = next;
        }
    return kNoErr;
}
