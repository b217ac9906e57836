/*
 * Checks the table that gives out numbers for open objects, in one thread and in several. Add
 * gives a number, Find lends the object for as long as the result lives, and Close takes the
 * number away but leaves the closing to the last user. FindValue also protects a value that
 * belongs to the object, and Alone turns that shared use into an exclusive one for a while. A
 * counter of open things shows at the end whether something was left open or closed twice.
 */
#include "variables/objects/OpenRefnums.h"
#include "platform/Semaphores.h"
#include "platform/TestTasks.h"
#include <gtest/gtest.h>
#include <random>
#include <thread>

using namespace fq::variable;
using dynamic::OpenRefnums;

namespace {

struct Thing : RefCountedObject {
    explicit Thing(std::atomic<int>* itsOpen) : open(itsOpen) { ++*open; }
    void close(JQStatus& status)
    {
        isClosed = true;
        --*open;
        // The code 5 tells a test whether this ran within its own call of Close. If other users
        // remain, the status there stays 0.
        status.merge(5, false);
    }
    std::atomic<int>* const open;
    std::atomic<bool> isClosed = false;
};

TEST(OpenRefnums, HandsOutTheNumberThatWasFreedLast)
{
    std::atomic<int> open = 0;
    OpenRefnums<Thing> refnums;
    JQStatus status;
    for (uint32_t i = 1; i <= 20; i++)
        EXPECT_EQ(refnums.Add(new Thing(&open)), i);
    EXPECT_TRUE(refnums.Close(7, status));
    EXPECT_EQ(status.code(), 5);
    EXPECT_FALSE(refnums.Close(7, status));
    // The numbers are 0, one that was closed, the first after the 20 in use, and some far outside,
    // up to the largest. The table has to refuse them without reading beyond its end.
    for (const uint32_t none : {0u, 7u, 21u, 500u, 0x80000000u, 0xFFFFFFFFu})
        EXPECT_FALSE(refnums.Find(none)) << none;
    EXPECT_EQ(refnums.Add(new Thing(&open)), 7u);
    refnums.CloseAll();
    EXPECT_EQ(open, 0);
}

TEST(OpenRefnums, TheLastUserCloses)
{
    std::atomic<int> open = 0;
    OpenRefnums<Thing> refnums;
    // This extra reference keeps the object in memory, so isClosed can still be read after the
    // table has let go of it.
    const SmartPtr<Thing> thing = new Thing(&open);
    const uint32_t refnum = refnums.Add(thing);
    {
        // With two uses, the first one to go must not close the object yet.
        const auto use = refnums.Find(refnum), second = refnums.Find(refnum);
        JQStatus status;
        EXPECT_TRUE(refnums.Close(refnum, status));
        // Close succeeds and the number can't be found any more, but the object is still in use,
        // so its close hasn't run and its 5 is missing.
        EXPECT_EQ(status.code(), 0);
        EXPECT_FALSE(refnums.Find(refnum));
        EXPECT_FALSE(use->isClosed);
        EXPECT_NE(refnums.Add(new Thing(&open)), refnum);  // the number can't be used again yet
    }
    EXPECT_TRUE(thing->isClosed);
}

// A thread that changes the value waits for the threads that read it, and they wait for that thread.
TEST(OpenRefnums, KeepAValueWhileItIsRead)
{
    std::atomic<int> open = 0, changes = 0;
    OpenRefnums<Thing> refnums;
    const uint32_t refnum = refnums.Add(new Thing(&open));
    // A plain int on purpose, as nothing but the table's locking protects it.
    int value = 0;  // odd while it is being changed
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; thread++)
        threads.emplace_back([&] {
            for (int i = 0; i < 1000; i++) {
                auto use = refnums.FindValue(refnum);
                const int before = value;
                if (i % 5 == 0) {
                    const OpenRefnums<Thing>::Alone alone(&use);
                    value++;
                    // Yields while the value is odd, to give other threads a chance to see it if
                    // they aren't kept out.
                    std::this_thread::yield();
                    value++;
                    changes++;
                }
                const int now = value;
                std::this_thread::yield();
                // The use is still held, so the value must be even and stay the same across the
                // yield. A thread that changes nothing must also still see its first value. One
                // that changes it may find changes of others, made before it was alone.
                EXPECT_TRUE(now % 2 == 0 && now == value && (now == before || i % 5 == 0));
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // Every fifth of 1000 steps changes the value, so 4 threads make 800 changes and the value
    // ends at 1600. A lost update would make it smaller.
    EXPECT_EQ(value, 2 * changes);
    JQStatus status;
    EXPECT_TRUE(refnums.Close(refnum, status));
    EXPECT_EQ(open, 0);
}

// Otherwise a clump of low priority that opens a variable could hold up all readers for as long as clumps between them run.
TEST(OpenRefnums, WhoChangesAValueInheritsThePriorityOfItsReaders)
{
    std::atomic<int> open = 0;
    OpenRefnums<Thing> refnums;
    const uint32_t refnum = refnums.Add(new Thing(&open));
    SEM_ID begun = semBCreate(0, 0), go = semBCreate(0, 0);
    const int32_t opener = Spawn([&] {
        auto use = refnums.FindValue(refnum);
        const OpenRefnums<Thing>::Alone alone(&use);
        semGive(begun);
        semTake(go, kWaitForever);
    }, 200);
    // The reader may start only when the opener is alone with the value, or it wouldn't have to
    // wait.
    semTake(begun, kWaitForever);
    const int32_t reader = Spawn([&] { EXPECT_TRUE(refnums.FindValue(refnum)); }, 50);
    // The priority is passed on when the reader blocks, so the test looks at it only after that.
    // In VxWorks a smaller number is more urgent, so the opener rises from 200 to 50.
    AwaitBlocked(reader);
    int32_t priority = 0;
    EXPECT_EQ(taskPriorityGet(opener, &priority), 0);
    EXPECT_EQ(priority, 50);
    semGive(go);
    AwaitGone(opener);
    AwaitGone(reader);
}

// Six numbers among four threads make them meet often. About a quarter of the steps add, a quarter
// close and half look up. The seeds are fixed, so each thread repeats its own steps in every run,
// though their interleaving may differ.
TEST(OpenRefnums, MayBeOpenedUsedAndClosedAtOnce)
{
    std::atomic<int> open = 0;
    OpenRefnums<Thing> refnums;
    std::vector<std::thread> threads;
    for (int seed = 0; seed < 4; seed++)
        threads.emplace_back([&, seed] {
            std::mt19937 random(seed);
            for (int step = 0; step < 3000; step++) {
                JQStatus status;
                const uint32_t refnum = 1 + random() % 6;
                switch (random() % 4) {
                case 0: refnums.Add(new Thing(&open)); break;
                case 1: refnums.Close(refnum, status); break;
                default: {
                    const auto use = refnums.Find(refnum);
                    // Whatever the others close meanwhile, an object that was found has to stay
                    // open while it is in use.
                    EXPECT_FALSE(use && use->isClosed);
                }
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    refnums.CloseAll();
    EXPECT_EQ(open, 0);
}

}  // namespace
