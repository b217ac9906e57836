// The frames of the functions that a thread is in: each begins with the address of its caller's.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

constexpr uint32_t kOutsideOfFrames = UINT32_MAX;

uint32_t RoomInNearFrame(const void* place);
// How many bytes from there on belong to the function in whose frame the place lies: behind them stands what it returns by.
// kOutsideOfFrames: the calling thread's stack doesn't have it, or has it far from its end.
inline uint32_t RoomInFrame(OrNull<const void*> place)
{
    constexpr uint32_t kNear = 64 << 10;
    uint32_t end;
    asm("mr %0, 1" : "=r"(end));
    return uint32_t(place) - end < kNear ? RoomInNearFrame(place) : kOutsideOfFrames;
}
