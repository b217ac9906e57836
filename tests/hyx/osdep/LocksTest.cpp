/*
 * Checks the atomic number, the critical section, the events and the reader-writer lock from
 * several threads. OnAnotherThread runs a function to its end before it returns, so these checks
 * have a fixed order. The other tests keep threads running side by side, and a lost signal would
 * show as a test that hangs.
 */
#include "hyx/osdep/Locks.h"
#include <gtest/gtest.h>
#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

using namespace fq::hyx::osdep;

template <class Function> static void OnAnotherThread(Function function) { std::thread(function).join(); }

TEST(AtomicInt32, ReturnsWhatItFindsAndWhatItMakes)
{
    AtomicInt32 number(5);
    EXPECT_EQ(number.increment(), 6);
    EXPECT_EQ(number.decrement(), 5);
    // compareExchange returns the value it found, whether it stores or not: 5 is not 4, so nothing
    // is stored here, and the next call finds 5 and stores -1.
    EXPECT_EQ(number.compareExchange(4, 9), 5);
    EXPECT_EQ(number.compareExchange(5, -1), 5);
    EXPECT_EQ(number.get(), -1);
    EXPECT_TRUE(number.isGreaterThan(-2));
    EXPECT_FALSE(number.isGreaterThan(-1));
}

TEST(CriticalSection, BelongsToOneThreadUntilItHasLeftAsOftenAsItEntered)
{
    CriticalSection section;
    section.enter();
    EXPECT_TRUE(section.tryEnter());
    section.leave();
    // One of the two entries is still open. The try needs another thread, since the owner would
    // get in again.
    OnAnotherThread([&] { EXPECT_FALSE(section.tryEnter()); });
    section.leave();
    OnAnotherThread([&] {
        EXPECT_TRUE(section.tryEnter());
        section.leave();
    });
}

TEST(Event, AutomaticLetsOneWaiterThroughForEachSet)
{
    // go starts out set, so the worker does its first round unasked. After that each side waits
    // for the other, which lets rounds be read without a lock.
    Event go(false, true), done;
    int32_t rounds = 0;
    std::thread worker([&] {
        for (int i = 0; i < 3; ++i) {
            go.wait();
            ++rounds;
            done.set();
        }
    });
    for (int32_t expected = 1; expected <= 3; ++expected) {
        done.wait();
        EXPECT_EQ(rounds, expected);
        go.set();
    }
    worker.join();
}

TEST(Event, ManualLetsEverybodyThroughFromThenOn)
{
    Event open(true);
    std::thread first([&] { open.wait(); }), second([&] { open.wait(); });
    open.set();
    first.join();
    second.join();
    // The event must still be set after two waiters have passed.
    open.wait();
}

TEST(ReadWriteLock, KeepsReadersAndWritersApart)
{
    ReadWriteLock lock;
    lock.lockShared();
    OnAnotherThread([&] { std::shared_lock reader(lock); });  // readers don't exclude each other
    lock.unlockShared();

    // The two numbers differ only while a writer changes them.
    volatile int32_t first = 0, second = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        // Threads 1 and 3 write, 300 rounds each, which makes the 600 at the end.
        threads.emplace_back([&, writes = i % 2] {
            for (int round = 0; round < 300; ++round) {
                if (writes) {
                    std::lock_guard writer(lock);
                    first = first + 1;
                    // Yielding between the two changes gives readers a chance to run while the
                    // numbers differ.
                    std::this_thread::yield();
                    second = second + 1;
                } else {
                    std::shared_lock reader(lock);
                    EXPECT_EQ(first, second);
                }
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(first, 600);
}
