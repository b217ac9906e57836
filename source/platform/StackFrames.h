// The frames of the functions that a thread is in: each begins with the address of its caller's.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

// Costs nothing, and is true for all variables of the last functions that were called.
inline bool IsNearEndOfStack(OrNull<const void*> stackAddress)
{
    constexpr uint32_t kNear = 64 << 10;
    uint32_t end;
    asm("mr %0, 1" : "=r"(end));
    return uint32_t(stackAddress) - end < kNear;
}

constexpr uint32_t kOutsideOfFrames = UINT32_MAX;
// How many bytes from there on belong to the function in whose frame the place lies: behind them stands what it returns by.
// kOutsideOfFrames: it isn't near the end of the calling thread's stack.
uint32_t RoomInFrame(OrNull<const void*> stackAddress);
