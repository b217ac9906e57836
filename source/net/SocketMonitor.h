// One thread that waits for all sockets. To watch a socket, register a procedure with an argument: together they
// identify the registration from then on. Then ask for an event with ChangeNotify. Each event is reported once, and
// has to be asked for again.
//
// Any thread may call these functions. The procedure runs on the monitor's thread, which holds no lock. It may still
// be called once after StopNotify, so its argument should be a number that can be looked up, not an address.
#pragma once
#include "core/Flags.h"
#include "core/MgErr.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"

enum NotifyEvents : uint32_t { kCanRead = 1, kCanWrite = 2, kTimeHasCome = 8 };
FLAGS(NotifyEvents)
using NotifyProc = void (*)(uint32_t arg, NotifyEvents events);
enum NotifyOp { kWatchRead, kWatchWrite, kIgnoreRead, kIgnoreWrite };

[[nodiscard]] MgErr InitNotify();  // returns kMemErr
void StopNotifyThread();           // no procedure is called afterwards

// These functions return kFailureErr if there is no memory; the request is then lost.
[[nodiscard]] MgErr StartNotify(int32_t fd, NotifyProc proc, uint32_t refcon);
MgErr StopNotify(NotifyProc proc, uint32_t refcon);  // with the arguments of StartNotify; call before closing the socket
[[nodiscard]] MgErr ChangeNotify(NotifyProc proc, uint32_t refcon, NotifyOp op);  // proc and refcon: as for StartNotify
// Calls the procedure at a time on the MilliSecs clock. Replaces the time set before.
[[nodiscard]] MgErr NotifyAt(NotifyProc proc, uint32_t refcon, ClockTime time);  // proc and refcon: as for StartNotify

CPP_API int32_t NCAccurateTimerSetting();  // "accurateTimer": whether the main loop's timer is to be accurate
