/*
 * These tests cover mutual exclusion, priority inheritance, deleted owners, lock order and
 * conditions. Smaller numbers are the more urgent priorities. Where the order of events matters,
 * semaphores and AwaitBlocked() bring the tasks into a known state before the next step, so the
 * results don't depend on timing.
 */
#include "core/threads/Lock.h"
#include "platform/Semaphores.h"
#include "platform/TestTasks.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

using TestLock = Lock<"LockTest">;
// The name is a template argument and takes no room in the object.
static_assert(sizeof(TestLock) == 4);

int32_t PriorityOf(int32_t task)
{
    int32_t priority = -1;
    taskPriorityGet(task, &priority);
    return priority;
}

TEST(Lock, KeepsOthersOut)
{
    static constinit TestLock lock;
    int32_t count = 0;
    std::atomic<int32_t> inheriting = 0;  // times that a thread still has an inherited priority after unlocking
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; t++)
        threads.emplace_back([&, t] {
            // Each thread has a different priority, from 100 to 103, so a less urgent owner can
            // inherit from a waiter. After unlocking, it must be back at its own.
            taskPrioritySet(0, 100 + t);
            for (int i = 0; i < 2000; i++) {
                {
                    const std::lock_guard hold(lock);
                    count++;
                    // Now and then the owner offers the processor to others while it holds the
                    // lock, which makes contention more likely.
                    if (i % 100 == 0)
                        taskDelay(0);
                }
                inheriting += PriorityOf(0) != 100 + t;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, 8000);
    EXPECT_EQ(inheriting, 0);
}

TEST(Lock, OwnersInheritThePriorityOfThoseWhoWait)
{
    TestLock lock;
    SEM_ID owned = semBCreate(0, 0), go = semBCreate(0, 0);
    std::atomic<int32_t> after = 0;
    std::vector<int32_t> order;
    const int32_t low = Spawn([&] {
        lock.lock();
        semGive(owned);
        semTake(go, kWaitForever);
        lock.unlock();
        after = PriorityOf(0);
    }, 200);
    semTake(owned, kWaitForever);
    EXPECT_FALSE(lock.try_lock());
    std::vector<int32_t> waiting;
    for (int32_t priority : {150, 50, 100}) {
        waiting.push_back(Spawn([&, priority] {
            const std::lock_guard hold(lock);
            order.push_back(priority);
        }, priority));
        AwaitBlocked(waiting.back());
        // The owner runs at the most urgent priority among its own 200 and those of the waiters:
        // 150 after the first, 50 after the second, and still 50 when the one with 100 joins.
        EXPECT_EQ(PriorityOf(low), std::min(priority, priority == 100 ? 50 : 200));
    }
    semGive(go);
    AwaitGone(low);
    for (int32_t task : waiting)
        AwaitGone(task);
    EXPECT_EQ(after, 200);
    EXPECT_EQ(order, (std::vector{50, 100, 150}));
}

TEST(Lock, DeletedTasksLeaveNoLockBehind)
{
    // Static, because the task's function captures nothing.
    static TestLock outer, inner;
    inner.lock();
    const int32_t task = Spawn([] {
        const std::lock_guard first(outer), second(inner);
    });
    AwaitBlocked(task);
    // The task holds outer and waits for inner. Its guards don't get to unlock anything, so
    // outer.lock() below would wait for ever if the deletion left outer locked.
    EXPECT_EQ(taskDelete(task), 0);
    inner.unlock();
    outer.lock();
    outer.unlock();
}

TEST(Lock, IsFoundOutWhenTakenInBothOrders)
{
    Lock<"LockTest outer"> outer;
    Lock<"LockTest inner"> inner;
    DebugLines lines;
    {
        const std::lock_guard first(outer);
        const std::lock_guard second(inner);
    }
    {
        const std::lock_guard first(inner);
        // Taking the locks the other way round is allowed with try_lock(), so no line may be
        // reported up to here.
        ASSERT_TRUE(outer.try_lock());  // no thread waits for it
        outer.unlock();
    }
    EXPECT_EQ(lines.Take().size(), 0u);
    const std::lock_guard first(inner);
    // Nobody else holds outer, so this call wouldn't block. The order seen in the first block is
    // enough to stop the program.
    EXPECT_DEATH(outer.lock(), "Lock \"LockTest outer\" is taken while \"LockTest inner\" is held, and elsewhere the other way round");
}

TEST(Lock, ConditionsTellOfEveryChange)
{
    constexpr int kTurns = 2000;
    TestLock lock;
    Condition changed;
    int turn = 0;
    auto take = [&](int mine) {
        for (int i = 0; i < kTurns; i++) {
            std::unique_lock hold(lock);
            // Thread 0 takes the even turns and thread 1 the odd ones. Each change must wake the
            // other thread, or both would wait for ever.
            changed.wait(hold, [&] { return turn % 2 == mine; });
            turn++;
            changed.notify_all();
        }
    };
    std::thread other(take, 1);
    take(0);
    other.join();
    EXPECT_EQ(turn, 2 * kTurns);
}

}  // namespace
