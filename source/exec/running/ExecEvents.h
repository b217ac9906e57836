// What execution threads leave to the main thread: application events.
#pragma once
#include <cstdint>

enum ExecEvent : int32_t {
    kPanelOpenEvent = 1,
    kPanelCloseEvent = 2,
    kKQDoneEvent = 6,
    kPanelWaitEvent,
    kErrorStopEvent,
    kRunStateEvent,
    kSubKQCallEvent,     // a unit that somebody debugs is entered or left
    kPanelLateCloseEvent = 47,
    kStepDoneEvent = 54,
};

void HandleExecEvent(int32_t code, const uint32_t args[8]);  // other codes do nothing
