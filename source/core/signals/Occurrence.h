// Occurrences, the engine's basic signal. Anybody may set an occurrence; handlers that were armed on it each fire
// once, and their callbacks run on the thread group that armed them. Compiled programs wait this way, and so do
// queues, connections and timers.
//
// Both are known by cookies (core/lists/CookieJar.h); a stale one gives kArgErr and changes nothing. Any thread may call
// anything here, also out of a callback. No lock is held while a callback or a signal procedure runs.
//
// Where a callback runs:
// - on the arming thread, inside OnOccurrence, when the occurrence was set before, or is gone;
// - else on the thread that calls ProcessOccurrences for the group of the arming thread;
// - for a handler that a thread without a ThThread record has ever armed, on the thread that sets the occurrence, or
//   on the timer's.
//
// Cancelling: once CancelOnOccur or DeallocOccurHdlr has returned, no callback of the handler begins any more, but
// one that had begun on another thread may still be running. A thread that alone processes the group may therefore
// free what the callback uses at once. All others cancel, then call WaitForOccurCallback, and only then free the
// handler and what its callback uses.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"

using OccurProc = void (*)(void* arg);

// Occurrences.

uint32_t AllocOccur();  // 0: no memory
// Its armed handlers fire as timed out; all stay, unbound.
MgErr DeallocOccur(uint32_t occurrence);
MgErr Occur(uint32_t occurrence);
// occurrence: also 0, and one that has gone.
OUTSIDE_API uint32_t OccurIfValid(uint32_t occurrence);  // 0, or the value itself when it is no occurrence
int32_t IsOccurrence(uint32_t occurrence);
MgErr OccurAtTime(uint32_t occurrence, ClockTime time);  // on the MilliSecs clock; replaces the time set before
MgErr CancelOccurAtTime(uint32_t occurrence);
// For interrupt level: takes no lock and allocates nothing. The main loop's next idle step sets the occurrence.
// kOccurRingFullErr: too many are waiting, and this one is not noted.
OUTSIDE_API MgErr InterruptSafeOccur(uint32_t occurrence);

// Handlers. A plain handler fires once for all that happened to the occurrence since it last fired; a strict
// one, armed again each time, once for every Occur.

// 0: no memory. An occurrence that is 0 or gone leaves the handler unbound.
uint32_t AllocOccurHdlr(uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument);
uint32_t AllocOccurHdlrStrict(uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument);
// Also replaces the callback. With an occurrence of 0, or one that is gone, the handler ends up unbound.
MgErr BindOccurHdlr(uint32_t handler, uint32_t occurrenceOrNone, OccurProc proc, OrNull<void*> argument);
MgErr DeallocOccurHdlr(uint32_t handler);
// A reset other than 0 ignores what happened to the occurrence before. kOccurGoneErr: the occurrence is gone, and
// the callback has been called, marked as timed out.
MgErr OnOccurrence(uint32_t handler, Bool32 reset);
OUTSIDE_API MgErr OnOccurrenceWithTimeout(uint32_t handler, bool reset, int32_t timeoutMs);  // below 0: no time-out
// Also forgets a firing whose callback has not begun. kArgErr when the occurrence is gone; cancelled all the same.
MgErr CancelOnOccur(uint32_t handler);
MgErr FireOccurHdlr(uint32_t handler);       // fires it now if it is armed, marked as timed out
int32_t HandlerTimedOut(uint32_t handler);   // 1: it last fired by time-out, or because its occurrence went

// Code is about to go: returns when no other thread is in a callback there. The engine's own code never goes.
void WaitForOccurCallbacksIn(const void* code, uint32_t size);
// Returns when no callback of this handler is running on another thread; inside such a callback it waits only for
// the others. A handler that has been freed is not waited for. Hold no lock that the callback takes.
void WaitForOccurCallback(uint32_t handler);

// Thread groups: threads, by their registry index, that share one list of fired handlers. Each thread starts as a
// group of its own; those without a ThThread record are group kNoThreadGroup.

constexpr int32_t kNoThreadGroup = 2048;

// These give kArgErr for an index outside the registry. Linked with itself, a thread is a group of its own again: the next one with its index.
MgErr LinkThreadGroup(int32_t threadIndex, int32_t targetIndex);  // linked with itself, it is a group of its own again
// Called for each handler that fires for the group, by the thread that fires it. When this returns, the old
// procedure is neither called nor running any more: don't call it out of such a procedure.
MgErr SetThreadGroupProc(int32_t threadIndex, OrNull<OccurProc> proc, OrNull<void*> argument);
// The same for who set a procedure with that argument for a thread that may have ended: its index may belong to another
// thread by now, whose procedure stays.
MgErr RemoveThreadGroupProc(int32_t threadIndex, OrNull<const void*> argument);
int32_t GetOccurrenceManagerMainThreadGroupIndex();
// group: the index of a thread (ThThreadGetIndex) that stands for its group, or kNoThreadGroup.
void SetOccurrenceManagerMainThreadGroupIndex(int32_t group);
int32_t OccurrencesPending(int32_t group);
void ProcessOccurrences(int32_t group);  // runs the callbacks that fired for the group, newest firing first
void ProcessThreadOccurrences();         // the same for the calling thread's group

// A restartable one-shot timer: the callback runs on the group of the thread that started it.

struct OccurWait {  // OccurWaitInit makes it, before all others
    uint32_t occurrence;
    uint32_t handler;
    int32_t created;
};
void OccurWaitInit(OccurWait* wait);
[[nodiscard]] MgErr OccurWaitCreate(OccurWait* wait, OccurProc proc, OrNull<void*> argument);  // kArgErr: no proc. kMemErr
MgErr OccurWaitStart(OccurWait* wait, int32_t delayMsOrCancel);  // replaces a pending one; below 0 only cancels it. kNoOccurWaitErr
void OccurWaitCancel(OccurWait* wait);
void OccurWaitDispose(OccurWait* wait);

// What the countdown ticker shares with the interrupt path.

using CountDownResetProc = void (*)();
void SetResetCountDownRegCallback(OrNull<CountDownResetProc> proc);  // called when the ring of InterruptSafeOccur is nearly full

// It must start after the hard-wait settings, which the start-up code hands over with StartAfter.
BasicService* OccurrenceManagerService();
