// Delivers events to the queues that are registered for them. Each event structure has a queue, and so has each registration
// that a program makes at run time. Any thread may call.
//
// Events occur all the time, and mostly no queue is registered for them: call ShouldGenerateEvent before you copy any data.
#pragma once
#include "core/threads/ThMutex.h"
#include "services/events/EventCallback.h"
#include "services/events/FiredEvent.h"
#include <atomic>
#include <list>
#include <span>
#include <vector>

struct RefObject;

// The registration of one queue for one event source.
struct EventRegistration {
    uint32_t queue;
    uint32_t ref;           // an EventRef: the source of the events
    std::shared_ptr<EventCallback> callback = nullptr;  // if set, called instead of queueing the event
};

// The oldest event of a queue. Type 0 means that there is none.
struct PeekedEvent {
    EventKind kind{kPanelEvents, 0, 1};
    uint32_t time = 0;
    uint32_t ref = ~0u;
    bool IsNone() const { return !kind.type; }
};

class EventOracle {
public:
    [[nodiscard]] MgErr Init();  // returns kMemErr
    void Uninit();

    // -- Queues. 0 is never the number of a queue. The functions return kArgErr if `queue` doesn't exist.
    // The occurrence, unless it is 0, is set whenever an event arrives.
    [[nodiscard]] MgErr CreateQueueObject(uint32_t* queue, uint32_t occurrenceOrNone);
    // Destroys a queue and its registrations. An event that is being handled is kept until its handler has finished.
    MgErr DestroyQueueObject(uint32_t queue, Bool32 force);
    MgErr ObserveQueue(uint32_t queue, uint32_t occurrence);    // also sets the occurrence once for each event already queued
    MgErr UnobserveQueue(uint32_t queue, uint32_t occurrence);
    bool IsQueue(uint32_t queue);

    PeekedEvent Peek(uint32_t queue);
    // Returns the oldest event, or null if there is none. The caller becomes one of its handlers. The event leaves the queue
    // when the last handler has finished.
    AbstractEvent* GetEventData(uint32_t queue, EventRef* ref);
    int32_t DecrementHandlers(uint32_t queue);                  // returns how many are left

    // -- Registrations
    [[nodiscard]] MgErr RegisterForEvent(const EventKind& kind, const EventRegistration& registration);  // registering twice has no effect
    MgErr UnregisterForEvent(const EventKind& kind, uint32_t queue, EventRef ref);
    // Hold this lock to make several changes of registrations appear as one to events.
    ThMutex RegistrationLock() const { return m_registrationLock; }

    // -- Events
    bool ShouldGenerateEvent(const EventKind& kind);
    bool ShouldGenerateEvent(const EventKind& kind, EventRef ref);
    // For events of sessions: several refnums can stand for one session. *objectInOut is replaced by the object that a queue
    // has registered for.
    bool ShouldGenerateEvent(const EventKind& kind, RefObject** objectInOut);
    // Delivers an event to its queues and callbacks, and returns whether any queue received it. Callbacks have finished when
    // this returns. If startAfter is a queue, only queues registered after it receive the event; -1 means all. Throws if
    // there is no memory; no queue receives the event then.
    bool OccurEvent(const EventPtr& event, int32_t startAfter = -1);
    MgErr FlushPendingUDRefnumEvents(const RefObject* object);

private:
    struct QueueRefEvent {
        uint32_t ref;
        EventPtr event;
    };
    using Events = std::list<QueueRefEvent>;
    enum QueueState { kInUse, kFree, kDestroyPending };
    struct QueueObject {
        QueueState state = kInUse;
        int32_t handlers = 0;
        Events events;
        std::vector<uint32_t> observers;  // occurrences
    };
    using Registrations = std::vector<EventRegistration>;  // oldest first
    struct EventKey {
        EventKind kind;
        Registrations registrations;
    };
    struct Delivery;

    QueueObject* Find(uint32_t queue);
    static Events Flush(QueueObject& queue);
    Registrations* FindKey(const EventKind& kind);
    template <class Test> void TakeRegistrations(Registrations* taken, Test test);  // test(const EventKind&, const EventRegistration&)
    void Deliver(const EventPtr& event, int32_t startAfter, Delivery* delivery);
    bool Enqueue(const EventPtr& event, const EventRegistration& registration, std::vector<uint32_t>* observers);
    void TakeBack(const EventPtr& event, std::span<const EventRegistration> registrations);

    // m_queuesLock is taken while m_registrationLock is held. Neither is held while callbacks run, occurrences are set or
    // events are destroyed.
    ThMutex m_registrationLock = nullptr;
    ThMutex m_queuesLock = nullptr;
    std::vector<EventKey> m_keys;         // only events that have registrations
    std::atomic<size_t> m_keyCount = 0;   // lets events without a registration return without taking a lock
    std::vector<QueueObject> m_queues;
};

extern constinit EventOracle gEventOracle;

// Whether the source is a refnum type that a library defines.
bool IsUDRefnumEventSource(EventSource eventSource);
// The address may be any number. Call with the mutex of the reference objects held.
inline RefObject* AsObject(uint32_t address) { return reinterpret_cast<RefObject*>(uintptr_t(address)); }
bool StandsForSameSession(const RefObject* refnum, const RefObject* object);  // refnum may have been deleted; it is only looked up
