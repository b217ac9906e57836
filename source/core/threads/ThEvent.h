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
int32_t ThEventSignal(ThEvent event);  // 1 when somebody was waiting
int32_t ThEventReset(ThEvent event);   // 1 when it was set
// 0: it was set and is now cleared, so each signal lets one wait pass. kTimeoutErr. kArgErr: null, or the wait failed. Below 0: without limit.
MgErr ThEventWaitWithTimeout(ThEvent event, int32_t timeoutMs);
MgErr ThEventWait(ThEvent event);
// Calls the pump once, and again whenever the interval has passed without the event.
MgErr ThEventWaitAndPump(ThEvent event, OrNull<ThPumpProc> pump, int32_t periodMs, int32_t argument);

IServiceObject* ThEventService();

[[nodiscard]] MgErr ThTmoEventCreate(ThTmoEvent* event);
void ThTmoEventDestroy(OrNull<ThTmoEvent> event);
void ThTmoEventSetTime(ThTmoEvent event, ClockTime deadlineOrNone);  // on the MilliSecs clock; 0: none
void ThTmoEventWait(ThTmoEvent event);                        // until the deadline has passed

int32_t TicksForMillisecs(uint32_t delayMs);                  // clock ticks; at most INT32_MAX
void ThSleep(uint32_t delayMs);                               // at least so long; 0 only yields
uint32_t ThSleepUntil(ClockTime target, ClockTime now);       // the new time on the MilliSecs clock

// Called by each thread that is about to wait for an event or to sleep, so that it can hand over what it keeps for
// itself. The caller may hold locks. Null removes it.
using ThWaitHook = void (*)();
void SetThWaitHook(OrNull<ThWaitHook> hook);
void CallThWaitHook();

// On the start-up thread these keep its window events flowing; the main loop installs how.
using ThMsgPumpHook = void (*)(int32_t arg);
void SetThMsgPumpHook(OrNull<ThMsgPumpHook> hook);
void ThMsgPump(Bool32 handleOS);
MgErr ThMsgEventWaitAndPump(ThEvent event, Bool32 handleOS);
