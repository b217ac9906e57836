// Makes allocations of the engine fail: handles, pointers and operator new alike, on the calling thread.
#pragma once
#include "core/memory/AllocTracker.h"
#include <gtest/gtest.h>

// Runs the task with its first allocation failing, then with its second, and so on, until none of them failed.
// The task checks the failures itself and returns true when it succeeded. A small example:
//     ForEachFailingAllocation([] { UHandle h = DSNewHandle(8); DSDisposeHandle(h); return h != nullptr; });
// A task that takes long may leave out some: each so many.
template <class Task> void ForEachFailingAllocation(Task task, int32_t each = 1)
{
    static thread_local int32_t left;  // allocations that still succeed; below 0 the failure has been
    left = -1;
    for (int32_t failing = 0;; failing += each) {
        gAllocRefuseProc = [](size_t) { return left >= 0 && left-- == 0; };
        left = failing;
        bool succeeded = task();
        bool wasHit = left < 0;
        left = -1;
        gAllocRefuseProc = nullptr;
        EXPECT_TRUE(succeeded || wasHit) << "failed by itself, after " << failing << " allocations";
        if (!wasHit || testing::Test::HasFailure())
            return;
    }
}

// Runs the task while one allocation of this thread fails: the one after so many others.
template <class Task> void WithFailingAllocation(int32_t after, Task task)
{
    static thread_local int32_t left;
    left = after;
    gAllocRefuseProc = [](size_t) { return left >= 0 && left-- == 0; };
    task();
    gAllocRefuseProc = nullptr;
    left = -1;
}
