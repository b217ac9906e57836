// The stack frames of the calling thread's functions. Each frame begins with the address of the caller's frame.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

// Fast check whether the address lies near the end of the calling thread's stack. True for all variables of the
// functions called last.
inline bool IsNearEndOfStack(OrNull<const void*> stackAddress)
{
    constexpr uint32_t kNear = 64 << 10;
    uint32_t end;
    asm("mr %0, 1" : "=r"(end));
    return uint32_t(stackAddress) - end < kNear;
}

constexpr uint32_t kOutsideOfFrames = UINT32_MAX;
// Returns the number of bytes from the address to the end of the variables in its stack frame; the return address
// lies behind them. Returns kOutsideOfFrames if the address isn't near the end of the calling thread's stack.
uint32_t RoomInFrame(OrNull<const void*> stackAddress);
