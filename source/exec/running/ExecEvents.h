// What execution threads leave to the main thread: application events with the codes 6 to 9.
#pragma once
#include <cstdint>

enum ExecEvent : int32_t { kKQDoneEvent = 6, kPanelWaitEvent, kErrorStopEvent, kRunStateEvent };

void HandleExecEvent(int32_t code, const uint32_t args[8]);  // other codes do nothing
