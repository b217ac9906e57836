/*
 * Checks that RoomInFrame measures the bytes from a place to the end of the stack frame that holds
 * it, and that null, static, thread-local and heap places yield kOutsideOfFrames.
 */
#include "platform/StackFrames.h"
#include <gtest/gtest.h>
#include <memory>

// Not inlined, so the place lies in a frame further out than the one that asks.
static __attribute__((noinline)) uint32_t RoomInCallersFrame(const char* place) { return RoomInFrame(place); }

TEST(StackFrames, EndAFunctionsRoom)
{
    volatile char own[1000] = {};
    const auto* const place = const_cast<const char*>(own);
    const uint32_t room = RoomInFrame(place);
    EXPECT_GE(room, sizeof own);
    EXPECT_LT(room, 2 * sizeof own);
    EXPECT_EQ(RoomInCallersFrame(place), room);
    EXPECT_EQ(RoomInFrame(place + 100), room - 100);
}

TEST(StackFrames, AreNowhereElse)
{
    static int fixed;
    thread_local int ofThread;
    const auto onHeap = std::make_unique<int>();
    for (const void* place : {static_cast<const void*>(nullptr), static_cast<const void*>(&fixed), static_cast<const void*>(&ofThread), static_cast<const void*>(onHeap.get())})
        EXPECT_EQ(RoomInFrame(place), kOutsideOfFrames);
}
