// One thread that waits for all sockets. Who wants to know of one registers a procedure with an argument, which
// together name it from then on, and asks for what he waits for: each is reported once, then he asks again.
//
// Any thread may ask. The procedure runs on the monitor's thread, without any lock; it may still be called once for a
// socket that has just been taken off, so its argument is a number that can be looked up, not an address.
#pragma once
#include "core/Flags.h"
#include "core/MgErr.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"

enum NotifyEvents : uint32_t { kCanRead = 1, kCanWrite = 2, kTimeHasCome = 8 };
FLAGS(NotifyEvents)
using NotifyProc = void (*)(uint32_t arg, NotifyEvents events);
enum NotifyOp { kWatchRead, kWatchWrite, kIgnoreRead, kIgnoreWrite };

[[nodiscard]] MgErr InitNotify();  // kMemErr
void StopNotifyThread();           // no procedure is called any more

// These give kFailureErr without memory: the request is lost.
[[nodiscard]] MgErr StartNotify(int32_t fd, NotifyProc proc, uint32_t refcon);
MgErr StopNotify(NotifyProc proc, uint32_t refcon);  // as StartNotify got them; before the socket is closed
[[nodiscard]] MgErr ChangeNotify(NotifyProc proc, uint32_t refcon, NotifyOp op);  // the first two: as StartNotify got them
// Calls the procedure at a time on the MilliSecs clock, which replaces the one set before.
[[nodiscard]] MgErr NotifyAt(NotifyProc proc, uint32_t refcon, ClockTime time);  // the first two: as StartNotify got them

OUTSIDE_API int32_t NCAccurateTimerSetting();  // "accurateTimer": whether the main loop's timer is to be accurate
