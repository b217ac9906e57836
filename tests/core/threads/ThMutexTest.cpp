/*
 * These tests cover a recursive mutex and the atomic functions. The mutex carries a mark by which
 * destroying something else is noticed, and misuse is reported as debug lines that the tests
 * collect. Named mutexes also take part in a check of the order in which they are taken.
 */
#include "core/threads/Atomic.h"
#include "core/threads/ThMutex.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>
#include <thread>

namespace {

TEST(ThMutex, KeepsOthersOutUntilReleasedAsOftenAsAcquired)
{
    ThMutex mutex;
    ASSERT_EQ(ThMutexCreate(&mutex, "test"), kNoErr);
    int32_t count = 0;
    auto countUp = [&] {
        for (int i = 0; i < 2000; i++) {
            // The same thread may acquire the mutex twice, and only the second release frees it.
            // The counter is a plain integer, so threads that got in together could lose counts
            // and end below 4000.
            ThMutexHolder once(mutex), twice(mutex);
            count++;
        }
    };
    std::thread other(countUp);
    countUp();
    other.join();
    EXPECT_EQ(count, 4000);
    ThMutexDestroy(mutex);
}

TEST(ThMutex, AcceptsNullAndReportsMisuse)
{
    ThMutexAcquire(nullptr);
    ThMutexRelease(nullptr);
    ThMutexDestroy(nullptr);

    ThMutex mutex;
    ASSERT_EQ(ThMutexCreate(&mutex, nullptr), kNoErr);
    DebugLines lines;
    // Releasing a mutex that isn't held is reported, and the mutex can still be destroyed
    // afterwards.
    ThMutexRelease(mutex);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "PlatformMutex release failed"}}));
    ThMutexDestroy(mutex);
    uint32_t noMutex[2] = {};
    ThMutexDestroy(reinterpret_cast<ThMutex>(noMutex));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "bad mutex verifier in ThMutexDestroy"}}));
}

// Outside code recognises a mutex by this mark.
TEST(ThMutex, HasItsMarkInTheSecondWord)
{
    ThMutex mutex = nullptr;
    ASSERT_EQ(ThMutexCreate(&mutex, "test"), kNoErr);
    EXPECT_EQ(reinterpret_cast<const uint32_t*>(mutex)[1], 0x7874754Du);
    ThMutexDestroy(mutex);
}

TEST(ThMutex, IsFoundOutWhenTakenInBothOrders)
{
    ThMutex outer, inner, unnamed;
    ASSERT_EQ(ThMutexCreate(&outer, "outer"), kNoErr);
    ASSERT_EQ(ThMutexCreate(&inner, "inner"), kNoErr);
    ASSERT_EQ(ThMutexCreate(&unnamed, nullptr), kNoErr);
    DebugLines lines;
    {
        // Taking outer again while inner is held isn't the reverse order, because this thread
        // already owns outer.
        ThMutexHolder first(outer), second(inner), third(outer), fourth(unnamed);
    }
    EXPECT_EQ(lines.Take().size(), 0u);
    {
        // The unnamed mutex came last above and comes first here. That passes, since it has no
        // name to be followed by.
        ThMutexHolder first(unnamed), second(inner);
        // The failing call runs in a child process, so outer stays free here and can be destroyed
        // below.
        EXPECT_DEATH(ThMutexAcquire(outer), "Lock \"outer\" is taken while \"inner\" is held, and elsewhere the other way round");
    }
    for (ThMutex mutex : {outer, inner, unnamed})
        ThMutexDestroy(mutex);
}

TEST(ThMutex, IsNullWithoutMemory)
{
    ForEachFailingAllocation([] {
        ThMutex mutex;
        MgErr err = ThMutexCreate(&mutex, "test");
        // A failed creation must set the pointer to null, which makes the destruction below
        // harmless.
        EXPECT_EQ(err, mutex ? kNoErr : kMemErr);
        ThMutexDestroy(mutex);
        return !err;
    });
}

TEST(Atomic, ChangesOnlyWhatItExpects)
{
    int32_t word = 5;
    // The new value comes before the expected one: the word is 5 and not 6, so it stays and the
    // result is 0.
    EXPECT_EQ(AtomicCompareAndSwap(&word, 7, 6), 0);
    EXPECT_EQ(word, 5);
    EXPECT_NE(AtomicCompareAndSwap(&word, 7, 5), 0);
    // Increment and decrement return the new value, the others the old one: adding 3 returns 7 and
    // leaves 10, setting returns 10 and leaves 1, clearing returns 1 and leaves 0.
    EXPECT_EQ(AtomicIncrement(&word), 8);
    EXPECT_EQ(AtomicDecrement(&word), 7);
    EXPECT_EQ(AtomicFetchAdd(&word, 3), 7);
    EXPECT_EQ(AtomicExchangeSet(&word), 10);
    EXPECT_EQ(AtomicExchangeClear(&word), 1);
    EXPECT_EQ(AtomicIsNonZero(&word), 0);

    uint32_t local[] = {1, 2}, shared[] = {3, 4};
    // With false both words go from shared to local, with true the other way.
    ProtectedCopy64(local, shared, false, nullptr);
    EXPECT_EQ(local[1], 4u);
    local[0] = 9;
    ProtectedCopy64(local, shared, true, nullptr);
    EXPECT_EQ(shared[0], 9u);
}

}  // namespace
