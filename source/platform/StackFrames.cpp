/*
 * Follows the links between frames upward from the function's own until one lies above the
 * address; the distance is the room, such as 0x1040 - 0x1010 = 0x30.
 */
#include "platform/StackFrames.h"

uint32_t RoomInFrame(OrNull<const void*> stackAddress)
{
    if (!IsNearEndOfStack(stackAddress))
        return kOutsideOfFrames;
    const auto address = reinterpret_cast<uintptr_t>(stackAddress);
    auto frame = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    while (frame <= address) {
        const uintptr_t callers = *reinterpret_cast<const uintptr_t*>(frame);
        if (callers <= frame)
            return kOutsideOfFrames;  // the thread began there
        frame = callers;
    }
    return frame - address;
}
