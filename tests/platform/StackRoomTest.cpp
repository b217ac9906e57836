/*
 * Recurses through WithStackLeft with at least 1000 bytes a level, so that 5000 levels need some 5
 * MB, and checks that results and exceptions find their way back.
 */
#include "platform/StackRoom.h"
#include "platform/TestTasks.h"
#include <gtest/gtest.h>
#include <stdexcept>

static int32_t Depth(int32_t levels, bool fails)
{
    return WithStackLeft([=] {
        volatile char frame[1000] = {};
        if (!levels && fails)
            throw std::runtime_error("deep");
        // The array holds zeros, so each level adds just 1. Reading it after the inner call keeps
        // it in use and each level's frame alive.
        return levels ? 1 + Depth(levels - 1, fails) + frame[levels % 1000] : 0;
    });
}

TEST(StackRoom, GoesOnWhereTheThreadsStackEnds)
{
    int32_t reached = 0;
    bool wasCaught = false;
    const int32_t task = Spawn([&] {
        for (int i = 0; i < 2; i++)
            reached += Depth(5000, false);
        try {
            Depth(5000, true);
        } catch (const std::runtime_error&) {
            wasCaught = true;
        }
    });
    AwaitGone(task);
    EXPECT_EQ(reached, 10000);
    EXPECT_TRUE(wasCaught);
}

// A recursion without end is stopped at a limit, before it takes all memory.
TEST(StackRoom, HasALimit) { EXPECT_THROW(Depth(1000000000, false), std::bad_alloc); }
