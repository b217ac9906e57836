/*
 * Tests a cache of pointers through a subclass that records what is disposed of and decides
 * whether an empty cache makes its callers wait. The elements are local ints, so the cache hands
 * out addresses of memory that the test owns. One test runs on a single thread, two make threads
 * wait for elements that are added later, and the last lets allocations fail.
 */
#include "core/lists/PtrCache.h"
#include "core/JQExcept.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>
#include <set>
#include <thread>

namespace {

struct Cache : PtrCache<int> {
    std::set<void*> disposed;
    int32_t wait = 0;
    // With 0, GetElt returns null when the cache is empty. The tests with threads set 1, so that
    // GetElt blocks until an element comes.
    int32_t CacheExhausted() override { return wait; }
    void DisposeElt(void* element) override { disposed.insert(element); }
};

TEST(PtrCache, GivesOutEachElementOnce)
{
    Cache cache;
    EXPECT_EQ(cache.GetElt(), nullptr);
    std::vector<int> elements(300);
    for (int& element : elements)
        EXPECT_TRUE(cache.AddElt(&element));
    std::set<int*> taken;
    while (int* element = cache.GetElt())
        taken.insert(element);
    EXPECT_EQ(taken.size(), elements.size());
    for (int* element : taken)
        EXPECT_TRUE(cache.ReleaseElt(element));
    EXPECT_NE(cache.GetElt(), nullptr);
    cache.DisposeAllElts();
    // Of 300 elements one is still taken out, so 299 are left to dispose of.
    EXPECT_EQ(cache.disposed.size(), 299u);
    EXPECT_EQ(cache.NumWaiters(), 0);
}

// There are more threads than elements: each thread waits for its turn, and has its element to itself.
TEST(PtrCache, PassesElementsBetweenThreads)
{
    Cache cache;
    cache.wait = 1;
    int elements[2] = {};
    auto work = [&] {
        for (int i = 0; i < 500; i++) {
            int* element = cache.GetElt();
            // The int isn't atomic. It goes from 0 to 1 and back under one owner, so any other
            // value means that two threads hold the same element.
            EXPECT_EQ(++*element, 1);
            --*element;
            EXPECT_TRUE(cache.ReleaseElt(element));
        }
    };
    std::thread threads[4];
    for (std::thread& thread : threads)
        thread = std::thread(work);
    for (int& element : elements)
        cache.AddElt(&element);
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(cache.NumWaiters(), 0);
}

// Two releases at the same moment may send a single signal. Both waiting threads have to wake.
TEST(PtrCache, WakesBothWhoWaitWhenTwoElementsComeAtOnce)
{
    for (int round = 0; round < 30; round++) {
        Cache cache;
        cache.wait = 1;
        int elements[2] = {};
        std::thread takers[2];
        for (std::thread& taker : takers)
            taker = std::thread([&] { EXPECT_TRUE(cache.GetElt()); });
        // An element added before both threads wait could be taken without a signal, and the test
        // would prove nothing.
        while (cache.NumWaiters() < 2)
            std::this_thread::yield();
        for (int& element : elements)
            EXPECT_TRUE(cache.AddElt(&element));
        for (std::thread& taker : takers)
            taker.join();
    }
}

TEST(PtrCache, SurvivesEveryFailingAllocation)
{
    ForEachFailingAllocation([] {
        try {
            Cache cache;
            int element;
            bool all = true;
            // AddElt stands before `all`, so it is still called after an earlier failure.
            for (int i = 0; i < 129; i++)
                all = cache.AddElt(&element) && all;
            return all;
        } catch (const JQExcept& e) {
            EXPECT_EQ(e.err(), kMemErr);
            return false;
        }
    });
}

}  // namespace
