/*
 * Checks the lookup that gives programs the engine's routines by category and number. Both tests
 * call StartGencodeCallbacks first. They then get addresses from Routine, which turns an error of
 * the lookup into null, and cast each one to the routine's signature to call it.
 */
#include "app/callbacks/GencodeModules.h"
#include "core/times/Clock.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>

static void* Routine(short category, short number)
{
    const RTIdx index = MakeRTIdx(category, number);
    void* routine = nullptr;
    return ResolveRTIndex(&index, &routine) ? nullptr : routine;
}

TEST(GencodeModules, ProgramsFindRoutinesByTheirNumbers)
{
    ASSERT_EQ(StartGencodeCallbacks(), kNoErr);
    void* const none = reinterpret_cast<void*>(NonExistantRoutine);
    // These numbers do resolve, but to NonExistantRoutine. Unknown ones, such as 388 below, give
    // null.
    for (short reserved : {0, 6, 230, 239, 337, 341, 353})
        EXPECT_EQ(Routine(1, reserved), none) << reserved;

    const auto milliSecs = reinterpret_cast<uint32_t (*)()>(Routine(1, 127));
    const uint32_t before = MilliSecs();
    EXPECT_LE(before, milliSecs());
    EXPECT_EQ(reinterpret_cast<int (*)(void*)>(Routine(32, 19))(nullptr), kNotSupportedErr);
    EXPECT_EQ(FindRTIndexOfRoutine(NonExistantRoutine), MakeRTIdx(1, 0));

    const DebugLines lines;
    EXPECT_EQ(Routine(1, 388), nullptr);
    EXPECT_EQ(Routine(33, 0), nullptr);
}

// A routine that doesn't return an error code has a result of its own for lack of memory.
TEST(GencodeModules, RoutinesAnswerWithoutMemory)
{
    ASSERT_EQ(StartGencodeCallbacks(), kNoErr);
    const DebugLines lines;
    const auto getResourceIndex = reinterpret_cast<int32_t (*)(const char*)>(Routine(1, 364));
    for (int32_t succeeding = 0; succeeding < 10; succeeding++) {
        // The count moves the failure from the first allocation to later ones, so each step of the
        // routine meets it.
        const FailingAllocation noMemory(succeeding);
        EXPECT_EQ(getResourceIndex("RIO0"), -1) << succeeding;
    }
}
