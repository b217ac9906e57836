// Occurrences, the engine's basic signal. Any code may set an occurrence. Each handler armed on it then fires once,
// and its callback runs on the thread group that armed the handler. Compiled programs, queues, connections and timers
// wait this way.
//
// Occurrences and handlers are identified by cookies (core/lists/CookieJar.h). A stale cookie gives kArgErr and
// changes nothing. Any thread may call any function here, also from a callback. No lock is held while a callback or a
// signal procedure runs.
//
// Where a callback runs:
// - On the arming thread, inside OnOccurrence, if the occurrence was already set or no longer exists.
// - Otherwise on the thread that calls ProcessOccurrences for the group of the arming thread.
// - If a thread without a ThThread record has ever armed the handler: on the thread that sets the occurrence, or on
//   the timer's thread.
//
// Cancelling: once CancelOnOccur or DeallocOccurHdlr has returned, no new callback of the handler begins, but one
// that had already begun on another thread may still be running. If only the cancelling thread processes the group,
// it may free what the callback uses at once. Otherwise cancel, then call WaitForOccurCallback, and only then free
// the handler and what its callback uses.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"

using OccurProc = void (*)(void* arg);

// Occurrences.

uint32_t AllocOccur();  // returns 0 if memory is exhausted
// Deletes the occurrence. Its armed handlers fire as timed out; all its handlers remain, unbound.
MgErr DeallocOccur(uint32_t occurrence);
MgErr Occur(uint32_t occurrence);
// Returns occurrence if it exists, otherwise 0. Accepts any value.
CPP_API uint32_t OccurIfValid(uint32_t occurrence);
int32_t IsOccurrence(uint32_t occurrence);
MgErr OccurAtTime(uint32_t occurrence, ClockTime time);  // on the MilliSecs clock; replaces an earlier time
MgErr CancelOccurAtTime(uint32_t occurrence);
// Sets an occurrence from interrupt level: takes no lock and allocates nothing. The occurrence is set by the next
// idle step of the main loop. Returns kOccurRingFullErr, and does nothing, if too many occurrences are already
// waiting.
CPP_API MgErr InterruptSafeOccur(uint32_t occurrence);

// A plain handler fires once for all the times that its occurrence was set since the handler last fired. A strict
// handler, armed again after each firing, fires once for every call of Occur.

// Return 0 if memory is exhausted. If the occurrence is 0 or doesn't exist, the handler remains unbound.
uint32_t AllocOccurHdlr(uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument);
uint32_t AllocOccurHdlrStrict(uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument);
// Binds the handler to an occurrence and replaces its callback. If the occurrence is 0 or doesn't exist, the handler
// becomes unbound.
MgErr BindOccurHdlr(uint32_t handler, uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument);
MgErr DeallocOccurHdlr(uint32_t handler);
// Arms the handler. If `reset` isn't 0, earlier settings of the occurrence are ignored. Returns kOccurGoneErr if the
// occurrence no longer exists; the callback has then been called, marked as timed out.
MgErr OnOccurrence(uint32_t handler, Bool32 reset);
CPP_API MgErr OnOccurrenceWithTimeout(uint32_t handler, bool reset, int32_t timeoutMs);  // a negative timeoutMs means no time-out
// Disarms the handler, and discards a firing whose callback hasn't begun. Also disarms it when returning kArgErr,
// which means that the occurrence no longer exists.
MgErr CancelOnOccur(uint32_t handler);
MgErr FireOccurHdlr(uint32_t handler);       // fires the handler now if it is armed, marked as timed out
int32_t HandlerTimedOut(uint32_t handler);   // 1: the last firing was a time-out, or the occurrence was deleted
bool HasTimedWait(const void* argument);     // whether a handler with this argument is armed with a time-out

// Call before code is unloaded: returns once no other thread runs a callback in this code. The engine's own code is
// never unloaded.
void WaitForOccurCallbacksIn(const void* code, uint32_t size);
// Returns once no other thread runs a callback of this handler. Doesn't wait for the calling thread's own callback,
// nor for a handler that has been freed. Don't hold a lock that the callback takes.
void WaitForOccurCallback(uint32_t handler);

// Thread groups are threads that share one list of fired handlers. Threads are given by their registry index. Each
// thread starts as a group of its own; threads without a ThThread record form the group kNoThreadGroup.

constexpr int32_t kNoThreadGroup = 2048;

// Puts a thread into the group of the target thread. If both indices are equal, the thread becomes a group of its own
// again. Do this before the thread ends, because another thread may get its index. Returns kArgErr for an index
// outside the registry, as SetThreadGroupProc does.
MgErr LinkThreadGroup(int32_t threadIndex, int32_t targetIndex);
// Sets the procedure that is called for each handler that fires for the group, on the thread that fires it. Once this
// returns, the old procedure isn't running and won't be called again; so never call this from such a procedure.
MgErr SetThreadGroupProc(int32_t threadIndex, OrNull<OccurProc> proc, OrNull<void*> argument);
// Removes the group's procedure if it was set with this argument. Use it if the thread may have ended: another thread
// may have its index by now, and keeps its own procedure.
MgErr RemoveThreadGroupProc(int32_t threadIndex, OrNull<const void*> argument);
int32_t GetOccurrenceManagerMainThreadGroupIndex();
// group is kNoThreadGroup, or the index of any thread in the group (see ThThreadGetIndex).
void SetOccurrenceManagerMainThreadGroupIndex(int32_t group);
int32_t OccurrencesPending(int32_t group);
void ProcessOccurrences(int32_t group);  // runs the callbacks that fired for the group, newest firing first
void ProcessThreadOccurrences();         // runs the callbacks of the calling thread's group

// A restartable one-shot timer: the callback runs on the group of the thread that started it.

struct OccurWait {  // call OccurWaitInit before any other function for it
    uint32_t occurrence;
    uint32_t handler;
    int32_t created;
};
void OccurWaitInit(OccurWait* wait);
// Returns kArgErr if proc is null, or kMemErr.
[[nodiscard]] MgErr OccurWaitCreate(OccurWait* wait, OccurProc proc, OrNull<void*> argument);
// Replaces a running delay; a negative value only cancels it. Returns kNoOccurWaitErr if the wait was never created.
MgErr OccurWaitStart(OccurWait* wait, int32_t delayMsOrCancel);
void OccurWaitCancel(OccurWait* wait);
void OccurWaitDispose(OccurWait* wait);

// Shared by the countdown ticker and InterruptSafeOccur.

using CountDownResetProc = void (*)();
void SetResetCountDownRegCallback(OrNull<CountDownResetProc> proc);  // called when the ring of InterruptSafeOccur is nearly full

// Must start after the hard-wait settings: the start-up code adds this dependency with StartAfter.
BasicService* OccurrenceManagerService();
