// Brings fired events to those who wait for them: each event structure has a queue, and so has each registration that a
// program makes while it runs. Any thread.
//
// Events happen all the time, and mostly nobody waits for them: ask ShouldGenerateEvent before you copy any data.
#pragma once
#include "core/threads/ThMutex.h"
#include "services/events/EventCallback.h"
#include "services/events/FiredEvent.h"
#include <atomic>
#include <list>
#include <span>
#include <vector>

struct RefObject;

// One wish of one queue.
struct EventRegistration {
    uint32_t queue;
    uint32_t ref;           // an EventRef: whose events it wants
    std::shared_ptr<EventCallback> callback = nullptr;  // is called instead; null: the event goes into the queue
};

// The oldest event of a queue. One of type 0 stands for none.
struct PeekedEvent {
    EventKind kind{kPanelEvents, 0, 1};
    uint32_t time = 0;
    uint32_t ref = ~0u;
    bool IsNone() const { return !kind.type; }
};

class EventOracle {
public:
    [[nodiscard]] MgErr Init();  // kMemErr
    void Uninit();

    // -- Queues. 0 is never one, and kArgErr is the answer to what is none.
    // The occurrence, which may be 0, is set whenever an event comes.
    [[nodiscard]] MgErr CreateQueueObject(uint32_t* queue, uint32_t occurrenceOrNone);
    // Also ends its registrations. An event that is being handled stays until its handler is done.
    MgErr DestroyQueueObject(uint32_t queue, Bool32 force);
    MgErr ObserveQueue(uint32_t queue, uint32_t occurrence);    // sets it for each event that is there already
    MgErr UnobserveQueue(uint32_t queue, uint32_t occurrence);
    bool IsQueue(uint32_t queue);

    PeekedEvent Peek(uint32_t queue);
    // Whoever takes the oldest event becomes one of its handlers; it leaves the queue with the last of them. Null: none
    AbstractEvent* GetEventData(uint32_t queue, EventRef* ref);
    int32_t DecrementHandlers(uint32_t queue);                  // how many are left

    // -- Registrations
    [[nodiscard]] MgErr RegisterForEvent(const EventKind& kind, const EventRegistration& registration);  // once is enough
    MgErr UnregisterForEvent(const EventKind& kind, uint32_t queue, EventRef ref);
    // Who holds it changes several registrations at once, as events see it.
    ThMutex RegistrationLock() const { return m_registrationLock; }

    // -- Events
    bool ShouldGenerateEvent(const EventKind& kind);
    bool ShouldGenerateEvent(const EventKind& kind, EventRef ref);
    // Of sessions, which different refnums can stand for: the object becomes the one that somebody has registered.
    bool ShouldGenerateEvent(const EventKind& kind, RefObject** objectInOut);
    // Only to queues that registered behind startAfter, unless that is -1. Whether a queue got it. Callbacks have run then. Throws
    // without memory: nobody gets it.
    // startAfter: a queue, or -1: all.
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
    using Registrations = std::vector<EventRegistration>;  // in the order in which they were made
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

    // The second is taken under the first. Neither is held while callbacks run, occurrences are set or events end.
    ThMutex m_registrationLock = nullptr;
    ThMutex m_queuesLock = nullptr;
    std::vector<EventKey> m_keys;         // none without registrations
    std::atomic<size_t> m_keyCount = 0;   // most events find nobody: they need no lock to see it
    std::vector<QueueObject> m_queues;
};

extern constinit EventOracle gEventOracle;

// Events of refnum types that libraries define.
bool IsUDRefnumEventSource(EventSource eventSource);
// The first may be any number. The caller holds the mutex of the reference objects.
inline RefObject* AsObject(uint32_t address) { return reinterpret_cast<RefObject*>(uintptr_t(address)); }
bool StandsForSameSession(const RefObject* refnum, const RefObject* object);  // refnum may have ended: it is only looked up
