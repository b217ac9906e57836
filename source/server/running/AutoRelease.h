#pragma once
#include "core/Types.h"

// Releases the reference on the main loop. On the main thread.
void PostAutoRelease(uint32_t ref);
