// What the files of the occurrence manager share; nobody else includes it.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "core/times/Moment.h"
#include <atomic>
#include <boost/intrusive/list.hpp>
#include <boost/intrusive/set.hpp>

namespace bi = boost::intrusive;

// Records link each other directly, so that setting and arming allocate nothing.

struct TimerNode : bi::set_base_hook<> {
    Moment time = 0;
    bool operator<(const TimerNode& other) const { return time < other.time; }
};
using TimerQueue = bi::multiset<TimerNode, bi::constant_time_size<false>>;

using ListHook = bi::list_member_hook<>;
struct Occ;

// The count of an occurrence that was never set. It doesn't take this value again when it wraps.
constexpr uint32_t kNeverSet = 2;

struct occh : TimerNode {  // queued while it waits with a time-out
    uint32_t cookie = 0;
    Occ* occurrence = nullptr;
    OccurProc proc = nullptr;
    void* arg = nullptr;
    uint32_t seen = kNeverSet;  // the occurrence's count that it has answered
    int32_t group = 0;          // whose thread armed it
    std::atomic<int32_t> references{1};  // the cookie's, and one for each callback that is running
    bool strict = false;
    bool armed = false;
    bool timedOut = false;      // in its last firing
    ListHook occurrenceLink;
    ListHook firedLink;         // linked from its firing until its callback begins
};
using HandlerList = bi::list<occh, bi::member_hook<occh, ListHook, &occh::occurrenceLink>, bi::constant_time_size<false>>;
using FiredList = bi::list<occh, bi::member_hook<occh, ListHook, &occh::firedLink>, bi::constant_time_size<false>>;

struct Occ : TimerNode {  // queued while it is to be set at a time
    uint32_t count = kNeverSet;
    HandlerList handlers;
};

// The atomic fields change under the lock and are also read without it, where an old value does no harm.
struct ThreadGroup {
    std::atomic<int32_t> parent;  // the root of a group leads to itself
    FiredList fired;
    std::atomic<bool> hasFired{false};
    OccurProc signalProc = nullptr;
    void* signalArg = nullptr;
    int32_t signalsDue = 0;
    std::atomic<int32_t> signalsRunning{0};

    bool HasFired() const { return hasFired.load(std::memory_order_relaxed); }
    void NoteFired() { hasFired.store(!fired.empty(), std::memory_order_relaxed); }
};

// Never destroyed: threads may still run while the process ends.
struct OccurrenceState {
    ThreadGroup groups[kMaxThreads + 1];
    int32_t groupsToSignal[kMaxThreads + 1];
    int32_t groupsToSignalCount = 0;
    TimerQueue timedOccurrences;
    TimerQueue handlerTimeouts;
};
extern OccurrenceState& gOccState;
extern ThMutex gOccMutex;  // guards the state and both kinds of records
extern CookieJar<Occ*> gOccurJar;
extern CookieJar<occh*> gOccHandlerJar;

// All of these want the lock.

Occ* FindOccurrence(uint32_t cookie);  // null: none, as for the next one
occh* FindHandler(uint32_t cookie);
void TakeOff(TimerQueue& queue, TimerNode* node);

void FireHandler(occh* handler, bool timedOut);  // if it is armed
void SetOccurrence(Occ* occurrence);
void TakeOffFiredList(occh* handler);
void CallHandler(occh* handler);                 // releases the lock

// These don't.

int32_t CallersGroup();
void ReleaseHandler(occh* handler);
void DispatchFiredHandlers(int32_t group);
void OccurrenceTimerPass();  // sets and fires what is due, and tells the timer when to wake up next
MgErr StartOccurrenceTimer();
void StopOccurrenceTimer();

void ReleaseAndSignal();  // releases the lock, then calls the signal procedures of the groups that have work now

// Runs a body that may fire handlers with the lock held, and afterwards what is due because of them: callbacks
// and signal procedures may do anything, so they run without the lock.
template <class Body> MgErr Firing(Body body)
{
    ThMutexAcquire(gOccMutex);
    MgErr err = body();
    ReleaseAndSignal();
    DispatchFiredHandlers(kNoThreadGroup);  // nobody else runs those
    return err;
}
