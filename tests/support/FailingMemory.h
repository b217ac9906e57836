// Makes allocations of the engine fail: handles, pointers and operator new alike, on the calling thread.
#pragma once
#include "core/memory/AllocTracker.h"
#include <gtest/gtest.h>

// One allocation of the calling thread fails, after so many that succeed, or several in a row, as when memory is short for a while. For tests
// that don't try them all.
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
    static int32_t Left() { return s_left; }  // that still succeed; below 0: it has failed

private:
    static inline thread_local int32_t s_left = -1, s_count = 1;
};

// Runs the task with its first allocation failing, then with its second, and so on, until none of them failed.
// The task checks the failures itself and returns true when it succeeded. A small example:
//     ForEachFailingAllocation([] { UHandle h = DSNewHandle(8); DSDisposeHandle(h); return h != nullptr; });
// A task that takes long may leave out some: each so many. Several may fail in a row.
template <class Task> void ForEachFailingAllocation(Task task, int32_t each = 1, int32_t inARow = 1)
{
    for (int32_t failing = 0;; failing += each) {
        bool succeeded = false, wasHit = false;
        {
            const FailingAllocation fails(failing, inARow);
            succeeded = task();
            wasHit = FailingAllocation::HasFailed();
        }
        EXPECT_TRUE(succeeded || wasHit) << "failed by itself, after " << failing << " allocations";
        if (!wasHit || testing::Test::HasFailure())
            return;
    }
}
