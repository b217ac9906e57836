// What execution threads leave to the main thread: application events.
#pragma once
#include "components/CodeEvents.h"

void HandleExecEvent(CodeEvent code, const uint32_t args[8]);  // other codes do nothing
