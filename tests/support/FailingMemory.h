// Lets the engine's allocations fail on the calling thread: handles, pointers and operator new alike.
#pragma once
#include "core/memory/AllocTracker.h"
#include <gtest/gtest.h>

// Lets one allocation of the calling thread fail after so many have succeeded, or several in a row, as when memory is short for a while. For
// tests that don't try each allocation.
class FailingAllocation {
public:
    explicit FailingAllocation(int32_t after, int32_t count = 1)
    {
        s_left = after;
        s_count = count;
        gAllocRefuseProc = [](size_t) { return s_left > -s_count && s_left-- <= 0; };
    }
    ~FailingAllocation()
    {
        gAllocRefuseProc = nullptr;
        s_left = -1;
        s_count = 1;
    }
    FailingAllocation(const FailingAllocation&) = delete;
    static bool HasFailed() { return s_left < 0; }
    static int32_t Left() { return s_left; }  // allocations that still succeed; below 0: one has failed

private:
    static inline thread_local int32_t s_left = -1, s_count = 1;
};

// Runs the task with its first allocation failing, then with its second, and so on, until none fails any more.
// The task checks the results itself, and returns true if it has succeeded. An example:
//     ForEachFailingAllocation([] { UHandle h = DSNewHandle(8); DSDisposeHandle(h); return h != nullptr; });
// A slow task may try only each `each`-th allocation. `inARow` is the number of allocations that fail together.
template <class Task> void ForEachFailingAllocation(Task task, int32_t each = 1, int32_t inARow = 1)
{
    for (int32_t failing = 0;; failing += each) {
        bool succeeded = false, wasHit = false;
        {
            const FailingAllocation fails(failing, inARow);
            succeeded = task();
            wasHit = FailingAllocation::HasFailed();
        }
        EXPECT_TRUE(succeeded || wasHit) << "the task failed although no allocation did, after " << failing << " allocations";
        if (!wasHit || testing::Test::HasFailure())
            return;
    }
}
