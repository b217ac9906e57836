// What execution threads leave to the main thread: application events.
#pragma once
#include "components/CodeEvents.h"

void HandleExecEvent(CodeEvent code, const uint32_t args[8]);  // args: what CODE_EVENTS says of the code. Other codes do nothing
