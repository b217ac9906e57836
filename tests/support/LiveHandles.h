// How many handles there are, in all threads. Nobody else makes or frees any meanwhile.
#pragma once
#include "core/memory/HandleMasters.h"

inline uint32_t LiveHandles()
{
    uint32_t count = 0;
    (void)FindHandle([&](UHandle) {
        count++;
        return false;
    });
    return count;
}
