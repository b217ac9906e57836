// Auto-reset event, the deadline event of the occurrence timer, and sleeping.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "core/times/Clock.h"

class IServiceObject;
struct ThEventRec;
using ThEvent = ThEventRec*;
struct ThTmoEventRec;
using ThTmoEvent = ThTmoEventRec*;
using ThPumpProc = void (*)(int32_t arg);

[[nodiscard]] MgErr ThEventCreate(ThEvent* event, int32_t unused, bool initiallySignalled);
void ThEventDestroy(ThEvent event);
int32_t ThEventSignal(ThEvent event);  // returns 1 if a thread was waiting
int32_t ThEventReset(ThEvent event);   // returns 1 if the event was set
// Returns 0 once the event is set, and clears it: each signal ends one wait. Returns kTimeoutErr after the timeout,
// and kArgErr for a null event or if the wait failed. A negative timeout waits without limit.
MgErr ThEventWaitWithTimeout(ThEvent event, int32_t timeoutMs);
MgErr ThEventWait(ThEvent event);
// Waits for the event. Calls pump once at the start, and again each time periodMs has passed without the event.
MgErr ThEventWaitAndPump(ThEvent event, OrNull<ThPumpProc> pump, int32_t periodMs, int32_t argument);

IServiceObject* ThEventService();

[[nodiscard]] MgErr ThTmoEventCreate(ThTmoEvent* event);
void ThTmoEventDestroy(OrNull<ThTmoEvent> event);
void ThTmoEventSetTime(ThTmoEvent event, ClockTime deadlineOrNone);  // a time on the MilliSecs clock; 0: no deadline
void ThTmoEventWait(ThTmoEvent event);                        // waits until the deadline has passed

int32_t TicksForMillisecs(uint32_t delayMs);                  // clock ticks; at most INT32_MAX
void ThSleep(uint32_t delayMs);                               // sleeps at least delayMs; 0 only yields
uint32_t ThSleepUntil(ClockTime target, ClockTime now);       // returns the new time on the MilliSecs clock

// Called by each thread just before it waits for an event or sleeps, so that the thread can hand over resources that
// it keeps for itself. The thread may hold locks. Null removes the hook.
using ThWaitHook = void (*)();
void SetThWaitHook(OrNull<ThWaitHook> hook);
void CallThWaitHook();

// Keep window events flowing on the start-up thread while it waits. The main loop installs the hook that does the
// work.
using ThMsgPumpHook = void (*)(int32_t arg);
void SetThMsgPumpHook(OrNull<ThMsgPumpHook> hook);
void ThMsgPump(Bool32 handleOS);
MgErr ThMsgEventWaitAndPump(ThEvent event, Bool32 handleOS);
