/*
 * Checks on which thread an errand runs: successive errands share one, errands that overlap have
 * one each, and without a thread the caller does the work. The tests wait with AwaitErrands before
 * they read what the errands wrote.
 */
#include "NetFixture.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "net/Errands.h"
#include "platform/Tasks.h"
#include "support/FailingMemory.h"
#include <atomic>
#include <set>

namespace {

using Errands = NetTest;

// On a PC, each new thread takes some memory that is never returned.
TEST_F(Errands, OneAfterTheOtherNeedOneThread)
{
    // Needs no lock, because each errand is awaited before the next one is sent or the set is
    // read.
    std::set<int32_t> threads;
    for (int i = 0; i < 100; i++) {
        SendOnErrand([&] { threads.insert(taskIdSelf()); }, nullptr, ErrandFor::kFeeds);
        EXPECT_TRUE(AwaitErrands(ErrandFor::kFeeds, INT32_MAX));
    }
    EXPECT_EQ(threads.size(), 1u);
    // Once the idle thread has ended too, the next errand must start a second one, so the set
    // grows to 2.
    EXPECT_TRUE(AwaitErrandThreads(ErrandFor::kFeeds, INT32_MAX));
    for (const int32_t thread : threads)
        EXPECT_TRUE(SysThreadHasEnded(thread));
    SendOnErrand([&] { threads.insert(taskIdSelf()); }, nullptr, ErrandFor::kFeeds);
    EXPECT_TRUE(AwaitErrands(ErrandFor::kFeeds, INT32_MAX));
    EXPECT_EQ(threads.size(), 2u);
}

TEST_F(Errands, AtTheSameTimeHaveAThreadEach)
{
    constexpr int32_t kMany = 20;
    std::atomic<int32_t> inside = 0;
    for (int round = 0; round < 5; round++) {
        for (int i = 0; i < kMany; i++)
            SendOnErrand([&, all = (round + 1) * kMany] {
                // The count goes on over the rounds, so the errands of round 1 leave only when 40
                // have entered. With fewer than 20 threads at once, none would ever leave.
                for (inside++; inside < all;)
                    ThSleep(1);
            }, nullptr, ErrandFor::kNewcomers);
        EXPECT_TRUE(AwaitErrands(ErrandFor::kNewcomers, INT32_MAX));
    }
}

// If no thread can be started, the calling thread, usually the main thread, does the errand, and goes on afterwards.
TEST_F(Errands, AreDoneByTheCallerWhenThereIsNoThread)
{
    ForEachFailingAllocation([] {
        std::atomic<int32_t> done = 0;
        const MgErr err = CodeOf([&] { SendOnErrand([&] { done++; }, nullptr, ErrandFor::kDevices); });
        EXPECT_TRUE(AwaitErrands(ErrandFor::kDevices, INT32_MAX));
        // An error means that the errand hasn't run at all, success that it ran exactly once.
        EXPECT_EQ(done, err ? 0 : 1);
        return !err;
    });
}

}  // namespace
