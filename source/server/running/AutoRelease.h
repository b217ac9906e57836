#pragma once
#include "core/Types.h"

// Has the main loop release the reference later. Call on the main thread.
void PostAutoRelease(uint32_t ref);
