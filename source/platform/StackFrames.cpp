#include "platform/StackFrames.h"

uint32_t RoomInNearFrame(const void* place)
{
    const auto address = reinterpret_cast<uintptr_t>(place);
    auto frame = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    while (frame <= address) {
        const uintptr_t callers = *reinterpret_cast<const uintptr_t*>(frame);
        if (callers <= frame)
            return kOutsideOfFrames;  // the thread began there
        frame = callers;
    }
    return frame - address;
}
