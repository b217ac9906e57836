// Shared by the source files of the occurrence manager. No other file includes it.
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

// Records link to each other directly, so setting an occurrence or arming a handler allocates nothing.

struct TimerNode : bi::set_base_hook<> {
    Moment time = 0;
    bool operator<(const TimerNode& other) const { return time < other.time; }
};
using TimerQueue = bi::multiset<TimerNode, bi::constant_time_size<false>>;

using ListHook = bi::list_member_hook<>;
struct Occ;

// The count of an occurrence that was never set. The count skips this value when it wraps.
constexpr uint32_t kNeverSet = 2;

struct occh : TimerNode {  // in the timer's queue while it waits with a time-out
    uint32_t cookie = 0;
    Occ* occurrence = nullptr;
    OccurProc proc = nullptr;
    void* arg = nullptr;
    uint32_t seen = kNeverSet;  // the occurrence's count at the last firing
    int32_t group = 0;          // the group of the thread that armed it
    std::atomic<int32_t> references{1};  // one for the cookie, and one for each running callback
    bool strict = false;
    bool armed = false;
    bool timedOut = false;      // whether the last firing was a time-out
    ListHook occurrenceLink;
    ListHook firedLink;         // in the list from its firing until its callback begins
};
using HandlerList = bi::list<occh, bi::member_hook<occh, ListHook, &occh::occurrenceLink>, bi::constant_time_size<false>>;
using FiredList = bi::list<occh, bi::member_hook<occh, ListHook, &occh::firedLink>, bi::constant_time_size<false>>;

struct Occ : TimerNode {  // in the timer's queue while a time to set it is pending
    uint32_t count = kNeverSet;
    HandlerList handlers;
};

// The atomic fields are changed only under the lock. They are also read without it, where an outdated value does no
// harm.
struct ThreadGroup {
    std::atomic<int32_t> parent;  // the root of a group is its own parent
    FiredList fired;
    std::atomic<bool> hasFired{false};
    OccurProc signalProc = nullptr;
    void* signalArg = nullptr;
    int32_t signalsDue = 0;
    std::atomic<int32_t> signalsRunning{0};

    bool HasFired() const { return hasFired.load(std::memory_order_relaxed); }
    void NoteFired() { hasFired.store(!fired.empty(), std::memory_order_relaxed); }
};

// Never destroyed, because threads may still run while the process ends.
struct OccurrenceState {
    ThreadGroup groups[kMaxThreads + 1];
    int32_t groupsToSignal[kMaxThreads + 1];
    int32_t groupsToSignalCount = 0;
    TimerQueue timedOccurrences;
    TimerQueue handlerTimeouts;
};
extern OccurrenceState& gOccState;
extern ThMutex gOccMutex;  // guards the state, the occurrences and the handlers
extern CookieJar<Occ*> gOccurJar;
extern CookieJar<occh*> gOccHandlerJar;

// Call these functions with the lock held.

Occ* FindOccurrence(uint32_t cookie);  // returns null if there is none, like FindHandler
occh* FindHandler(uint32_t cookie);
void TakeOff(TimerQueue& queue, TimerNode* node);

void FireHandler(occh* handler, bool timedOut);  // only if the handler is armed
void SetOccurrence(Occ* occurrence);
void TakeOffFiredList(occh* handler);
void CallHandler(occh* handler);                 // releases the lock

// Call these functions without the lock.

int32_t CallersGroup();
void ReleaseHandler(occh* handler);
void DispatchFiredHandlers(int32_t group);
void OccurrenceTimerPass();  // sets and fires everything that is due, and tells the timer when to wake up next
MgErr StartOccurrenceTimer();
void StopOccurrenceTimer();

void ReleaseAndSignal();  // releases the lock, then calls the signal procedures of all groups that now have work

// Runs body, which may fire handlers, while holding the lock. Then runs the callbacks and signal procedures that are
// due without the lock, because they may call any function.
template <class Body> MgErr Firing(Body body)
{
    ThMutexAcquire(gOccMutex);
    MgErr err = body();
    ReleaseAndSignal();
    DispatchFiredHandlers(kNoThreadGroup);  // no other thread runs the callbacks of this group
    return err;
}
