/*
 * Makes allocations fail on purpose and checks when a memory watch reports it: for failures on its
 * own thread since it began, but not inside a dispensable scope or where a second attempt
 * succeeds.
 */
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryManager.h"
#include "core/memory/MemoryWatch.h"
#include "support/FailingMemory.h"
#include <thread>

namespace {

void LackMemory()
{
    const FailingAllocation failing(0);
    EXPECT_FALSE(DSNewPtr(100));
}

TEST(MemoryWatch, KnowsWhatItsThreadLackedSinceItBegan)
{
    LackMemory();
    const MemoryWatch watch;
    // Joined first, so the other thread's failure has happened for certain when the watch is
    // asked.
    std::thread(LackMemory).join();
    EXPECT_FALSE(watch.WasShort());
    LackMemory();
    EXPECT_TRUE(watch.WasShort());
}

TEST(MemoryWatch, DoesNotHearOfWhatWasFoundElsewhere)
{
    // Made while memory still suffices, for the resize below.
    UHandle handle = DSNewHandle(10000);
    const MemoryWatch watch;
    {
        const DispensableMemory dispensable;
        LackMemory();
    }
    {
        const LettingGo reserve;
        const FailingAllocation failing(0);
        EXPECT_EQ(DSDisposePtr(DSNewPtr(100)), kNoErr);
        EXPECT_TRUE(FailingAllocation::HasFailed());
    }
    {
        const FailingAllocation failing(0);  // refuses the extra room, but not the size that is asked for
        EXPECT_EQ(DSSetHandleSize(handle, 10100), kNoErr);
        EXPECT_TRUE(FailingAllocation::HasFailed());
    }
    EXPECT_FALSE(watch.WasShort());
    EXPECT_EQ(DSDisposeHandle(handle), kNoErr);
}

}  // namespace
