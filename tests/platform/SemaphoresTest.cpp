#include "platform/Semaphores.h"
#include "platform/Clock.h"
#include "platform/TestTasks.h"
#include <atomic>
#include <gtest/gtest.h>
#include <sched.h>
#include <thread>
#include <vector>

struct TakeCase {
    const char* name;
    SEM_ID semaphore;
    int32_t ticks;
    int32_t error;
};

TEST(Semaphores, TellWhyTheyWereNotTaken)
{
    SEM_ID full = semBCreate(kSemQueueFifo, kSemFull), empty = semBCreate(kSemQueueFifo, kSemEmpty);
    SEM_ID foreign = semMCreate(kSemQueuePriority), deleted = semBCreate(kSemQueuePriority, kSemFull);
    std::thread([&] { semTake(foreign, kWaitForever); }).join();
    ASSERT_EQ(semDelete(deleted), 0);
    const TakeCase cases[] = {
        {"Full", full, kNoWait, 0},
        {"Taken before", full, kNoWait, kObjUnavailable},
        {"Empty", empty, kNoWait, kObjUnavailable},
        {"Empty, with a limit", empty, 2, kObjTimeout},
        {"Mutex of another task", foreign, kNoWait, kObjUnavailable},
        {"Mutex of another task, with a limit", foreign, 2, kObjTimeout},
        {"Deleted", deleted, kWaitForever, kObjIdError},
        {"Null", nullptr, kWaitForever, kObjIdError},
    };
    for (const TakeCase& c : cases) {
        errnoSet(0);
        EXPECT_EQ(semTake(c.semaphore, c.ticks), c.error ? -1 : 0) << c.name;
        EXPECT_EQ(errnoGet(), c.error) << c.name;
    }
    EXPECT_EQ(semGive(foreign), -1);
    EXPECT_EQ(semGive(deleted), -1);
    EXPECT_EQ(semDelete(deleted), -1);
}

TEST(Semaphores, MutexIsGivenAsOftenAsItsOwnerTookIt)
{
    SEM_ID mutex = semMCreate(kSemQueuePriority | kSemInversionSafe);
    auto freeForOthers = [&] {
        bool taken;
        std::thread([&] { taken = semTake(mutex, kNoWait) == 0 && semGive(mutex) == 0; }).join();
        return taken;
    };
    ASSERT_EQ(semTake(mutex, kWaitForever), 0);
    ASSERT_EQ(semTake(mutex, kNoWait), 0);
    EXPECT_EQ(semGive(mutex), 0);
    EXPECT_FALSE(freeForOthers());
    EXPECT_EQ(semGive(mutex), 0);
    EXPECT_TRUE(freeForOthers());
    EXPECT_EQ(semGive(mutex), -1);
}

TEST(Semaphores, WakeInTheOrderOfTheirQueue)
{
    struct { int32_t options; std::vector<int32_t> order; } const cases[] = {
        {kSemQueueFifo, {120, 80, 100}},
        {kSemQueuePriority, {80, 100, 120}},
    };
    for (const auto& c : cases) {
        SEM_ID signal = semBCreate(c.options, kSemEmpty), passed = semBCreate(0, 0);
        std::vector<int32_t> order;
        for (int32_t priority : {120, 80, 100})
            AwaitBlocked(Spawn([&, priority] {
                semTake(signal, kWaitForever);
                order.push_back(priority);
                semGive(passed);
            }, priority));
        for (int i = 0; i < 3; ++i) {
            semGive(signal);
            semTake(passed, kWaitForever);
        }
        EXPECT_EQ(order, c.order);
        EXPECT_EQ(semTake(signal, kNoWait), -1);
    }
}

TEST(Semaphores, FlushAndDeleteWakeEverybody)
{
    SEM_ID signal = semBCreate(kSemQueuePriority, kSemEmpty);
    for (int32_t error : {0, int32_t(kObjDeleted)}) {
        std::atomic<int> woken = 0;
        for (int i = 0; i < 3; ++i)
            AwaitBlocked(Spawn([&, error] {
                int32_t result = semTake(signal, kWaitForever);
                woken += result == (error ? -1 : 0) && (!error || errnoGet() == error);
            }));
        ASSERT_EQ(error ? semDelete(signal) : semFlush(signal), 0);
        while (woken < 3)
            taskDelay(0);
    }
}

TEST(Semaphores, OwnersInheritThePriorityOfThoseWhoWait)
{
    SEM_ID outer = semMCreate(kSemQueuePriority | kSemInversionSafe), inner = semMCreate(kSemQueuePriority | kSemInversionSafe);
    SEM_ID owned = semBCreate(0, 0), go = semBCreate(0, 0);
    auto priorityOf = [](int32_t task) {
        int32_t priority = -1;
        taskPriorityGet(task, &priority);
        return priority;
    };
    std::atomic<int32_t> after = 0;
    int32_t low = Spawn([&] {
        semTake(inner, kWaitForever);
        semGive(owned);
        semTake(go, kWaitForever);
        semGive(inner);
        after = priorityOf(0);
    }, 200);
    semTake(owned, kWaitForever);
    int32_t middle = Spawn([&] {
        semTake(outer, kWaitForever);
        semTake(inner, kWaitForever);
        semGive(inner);
        semGive(outer);
    }, 150);
    AwaitBlocked(middle);
    EXPECT_EQ(priorityOf(low), 150);
    int32_t high = Spawn([&] { semTake(outer, kWaitForever); semGive(outer); }, 50);
    AwaitBlocked(high);
    EXPECT_EQ(priorityOf(middle), 50);
    EXPECT_EQ(priorityOf(low), 50);
    ASSERT_EQ(taskDelete(high), 0);
    EXPECT_EQ(priorityOf(low), 150);
    semGive(go);
    AwaitGone(low);
    AwaitGone(middle);
    EXPECT_EQ(after, 200);
}

// A task is deleted while it runs. A signal that is given later is meant for other tasks, so the deleted task must not take it.
TEST(Semaphores, ATaskThatWasDeletedWhileItRanTakesNoSignal)
{
    static std::atomic<bool> runs, isDeleted, hasLeft;
    runs = isDeleted = hasLeft = false;
    static std::atomic<bool> wentOn;
    wentOn = false;
    SEM_ID signal = semBCreate(kSemQueueFifo, kSemEmpty);
    const int32_t task = Spawn([=] {
        struct Leaving {
            ~Leaving() { hasLeft = true; }
        };
        static thread_local Leaving leaving;
        (void)&leaving;
        runs = true;
        while (!isDeleted)
            sched_yield();
        (void)semTake(signal, kWaitForever);
        wentOn = true;
    });
    while (!runs)
        taskDelay(1);
    ASSERT_EQ(taskDelete(task), 0);
    semGive(signal);
    isDeleted = true;
    while (!hasLeft)
        taskDelay(1);
    EXPECT_FALSE(wentOn);
    EXPECT_EQ(semTake(signal, kNoWait), 0);
    semDelete(signal);
}

// Each signal lets exactly one wait succeed, even if other waits time out at the same moment.
TEST(Semaphores, NeverLoseASignal)
{
    constexpr int kSignals = 2000;
    SEM_ID there = semBCreate(kSemQueueFifo, kSemEmpty), back = semBCreate(kSemQueuePriority, kSemEmpty);
    std::thread partner([&] {
        for (int i = 0; i < kSignals; ++i) {
            while (semTake(there, 1) != 0) {
            }
            semGive(back);
        }
    });
    for (int i = 0; i < kSignals; ++i) {
        semGive(there);
        ASSERT_EQ(semTake(back, kWaitForever), 0);
    }
    partner.join();
    EXPECT_EQ(semTake(there, kNoWait), -1);
    EXPECT_EQ(semTake(back, kNoWait), -1);
}

TEST(Semaphores, MutexGuardsAgainstManyTasks)
{
    SEM_ID mutex = semMCreate(kSemQueuePriority | kSemInversionSafe);
    int sum = 0, missed = 0;
    std::atomic<int> inheriting = 0;  // times that a task still has an inherited priority without a task that waits
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            taskPrioritySet(0, 100 + t);
            for (int i = 0; i < 1000; ++i) {
                if (semTake(mutex, t == 0 ? 1 : kWaitForever) != 0) {
                    semTake(mutex, kWaitForever);
                    ++missed;
                }
                ++sum;
                if (i % 100 == 0)
                    taskDelay(0);
                semGive(mutex);
                int32_t priority;
                inheriting += taskPriorityGet(0, &priority) != 0 || priority != 100 + t;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(sum, 4000);
    EXPECT_EQ(inheriting, 0);
}
