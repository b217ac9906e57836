// The queues of the event oracle.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/signals/Occurrence.h"
#include "services/events/EventOracle.h"
#include <algorithm>

// The caller holds the lock of the queues.
EventOracle::QueueObject* EventOracle::Find(uint32_t queue)
{
    // Place 0 is never handed out, so the number 0 can mean that there is no queue. A queue in
    // state kDestroyPending is still found, because its handlers have yet to finish with it. The
    // pointer leads into m_queues and must not be used after the lock is released.
    return queue && queue < m_queues.size() && m_queues[queue].state != kFree ? &m_queues[queue] : nullptr;
}

bool EventOracle::IsQueue(uint32_t queue)
{
    const ThMutexHolder lock(m_queuesLock);
    return Find(queue);
}

MgErr EventOracle::CreateQueueObject(uint32_t* queue, uint32_t occurrenceOrNone)
{
    return CodeOf([&] {
        const ThMutexHolder lock(m_queuesLock);
        if (m_queues.empty())
            OrThrow(kFailureErr);  // the event service has stopped
        // Freed places are used again, so the number of an ended queue can later mean a new one.
        // The search starts at 1 to keep place 0 unused.
        auto place = std::find_if(m_queues.begin() + 1, m_queues.end(), [](const QueueObject& each) { return each.state == kFree; });
        QueueObject made;
        if (occurrenceOrNone)
            made.observers.push_back(occurrenceOrNone);
        if (place == m_queues.end())
            place = m_queues.emplace(place);
        *place = std::move(made);
        *queue = uint32_t(place - m_queues.begin());
    });
}

// Events that a program is handling remain in the queue.
EventOracle::Events EventOracle::Flush(QueueObject& queue)
{
    Events flushed;
    // The handlers are working on the oldest event. With three events and a handler active, the
    // last two are moved out and the first stays until DecrementHandlers removes it.
    flushed.splice(flushed.end(), queue.events, queue.handlers && !queue.events.empty() ? std::next(queue.events.begin()) : queue.events.begin(),
                   queue.events.end());
    return flushed;
}

MgErr EventOracle::ObserveQueue(uint32_t queue, uint32_t occurrence)
{
    size_t waiting = 0;
    const MgErr err = CodeOf([&]() -> MgErr {
        const ThMutexHolder lock(m_queuesLock);
        QueueObject* const object = Find(queue);
        if (!object)
            DBG_REPORT(kDWarn, "Trying to observe invalid queue");
        if (!object || std::ranges::count(object->observers, occurrence))
            return kArgErr;
        object->observers.push_back(occurrence);
        waiting = object->events.size();
        return kNoErr;
    });
    // Sets the occurrence once for each event that was waiting when the observer was added, three
    // times for three events. After an error `waiting` is still 0.
    for (; waiting; waiting--)
        (void)Occur(occurrence);  // the occurrence may be deleted at any time
    return err;
}

MgErr EventOracle::UnobserveQueue(uint32_t queue, uint32_t occurrence)
{
    const ThMutexHolder lock(m_queuesLock);
    if (QueueObject* const object = Find(queue)) {
        // Succeeds as well if the occurrence wasn't observing, so a repeated call does no harm.
        std::erase(object->observers, occurrence);
        return kNoErr;
    }
    DBG_REPORT(kDWarn, "Trying to unobserve invalid queue");
    return kArgErr;
}

PeekedEvent EventOracle::Peek(uint32_t queue)
{
    const ThMutexHolder lock(m_queuesLock);
    const QueueObject* const object = Find(queue);
    if (!object || object->events.empty())
        return {};
    const QueueRefEvent& oldest = object->events.front();
    return {oldest.event->Kind(), oldest.event->Data().time, oldest.ref};
}

AbstractEvent* EventOracle::GetEventData(uint32_t queue, EventRef* ref)
{
    const ThMutexHolder lock(m_queuesLock);
    QueueObject* const object = Find(queue);
    if (!object || object->events.empty())
        return nullptr;
    // The event stays at the front, so other handlers that ask before it is removed get the same
    // one. Each call that returns an event must be matched by one call of DecrementHandlers.
    object->handlers++;
    *ref = object->events.front().ref;
    return object->events.front().event;
}

int32_t EventOracle::DecrementHandlers(uint32_t queue)
{
    // Declared before the lock, so that the finished event is let go only after the lock is
    // released.
    Events done;
    const ThMutexHolder lock(m_queuesLock);
    QueueObject* const object = Find(queue);
    if (!object || !object->handlers) {
        DBG_REPORT(kDWarn, "Decrement Handlers called on queue with no handlers");
        return 0;
    }
    // With two handlers the first call returns 1 and leaves the event in place; the second removes
    // it and returns 0.
    if (--object->handlers)
        return object->handlers;
    if (!object->events.empty())
        done.splice(done.end(), object->events, object->events.begin());
    // A queue whose destruction had to wait for its handlers ends here, and CreateQueueObject may
    // then reuse its place.
    if (object->state == kDestroyPending)
        object->state = kFree;
    return 0;
}
