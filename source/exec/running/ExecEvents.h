// Work that execution threads leave to the main thread, as application events.
#pragma once
#include "components/CodeEvents.h"

// For the meaning of args see CODE_EVENTS; ignores codes that aren't listed there.
void HandleExecEvent(CodeEvent code, const uint32_t args[8]);
