/*
 * Checks how tasks are found, deleted and kept apart, and what they own. Where the moment matters,
 * semaphores, flags or AwaitBlocked bring a task to a known point before the test acts on it. Many
 * lambdas refer to the test's local variables, so a task must be gone, or be stopped for good,
 * before the test returns.
 */
#include "platform/Clock.h"
#include "platform/Semaphores.h"
#include "platform/TestTasks.h"
#include <algorithm>
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

TEST(Tasks, AreFoundByIdAndNameUntilTheyEnd)
{
    SEM_ID go = semBCreate(kSemQueueFifo, kSemEmpty);
    std::atomic<int32_t> own = 0;
    int32_t task = Spawn([&] { own = taskIdSelf(); semTake(go, kWaitForever); }, 100, "tNamed");
    ASSERT_GT(task, 0);
    EXPECT_EQ(taskNameToId("tNamed"), task);
    ASSERT_EQ(objNameSet(task, "tRenamed"), 0);
    EXPECT_EQ(taskNameToId("tNamed"), -1);
    EXPECT_EQ(taskPrioritySet(task, 200), 0);
    TaskInfo info;
    ASSERT_EQ(taskInfoGet(task, &info), 0);
    EXPECT_STREQ(info.name, "tRenamed");
    EXPECT_EQ(info.priority, 200);
    EXPECT_EQ(info.stackSize, 0x20000u);

    semGive(go);
    AwaitGone(task);
    // Can be compared only now, as the task sets it at some time after Spawn has returned.
    EXPECT_EQ(own, task);
    int32_t priority;
    EXPECT_EQ(taskPriorityGet(task, &priority), -1);
    EXPECT_EQ(errnoGet(), kObjIdError);
    EXPECT_EQ(taskDelete(task), -1);
    EXPECT_FALSE(taskIsReady(task));
}

TEST(Tasks, HaveRoomForDeepCallsWhateverStackIsAskedFor)
{
    std::atomic<int> sum = 0;
    int32_t task = taskSpawn("tDeep", 100, 0, 1000, [&] {
        volatile char room[1 << 20];  // functions of outside libraries may have such large variables
        // Touches the array at every 1024th byte, so that its whole length must really be there.
        // The 1 MB gives 1024 steps, hence the sum below, although the task asked for a stack of
        // only 1000 bytes.
        for (size_t i = 0; i < sizeof room; i += 1024)
            room[i] = 1;
        for (size_t i = 0; i < sizeof room; i += 1024)
            sum += room[i];
        return 0;
    });
    AwaitGone(task);
    EXPECT_EQ(sum, 1024);
}

// The stacks of many tasks must not take the memory that others need.
TEST(Tasks, MayBeManyAtOnce)
{
    constexpr int32_t kMany = 500;
    const SEM_ID go = semBCreate(kSemQueueFifo, kSemEmpty);
    std::vector<int32_t> tasks;
    for (int32_t i = 0; i < kMany; i++)
        tasks.push_back(Spawn([=] { semTake(go, kWaitForever); }));
    EXPECT_EQ(std::ranges::count(tasks, -1), 0);
    // make_unique fills the 256 MB with zeros, so the memory is really used and not just reserved.
    EXPECT_TRUE(std::make_unique<char[]>(256 << 20));
    for (const int32_t task : tasks) {
        AwaitBlocked(task);
        (void)taskDelete(task);
    }
    // All tasks must be gone before the semaphore they waited for is deleted.
    std::ranges::for_each(tasks, AwaitGone);
    semDelete(go);
}

// A deleted task no longer waits for the semaphore, so the next one gets the signal.
TEST(Tasks, EndAtOnceWhenDeletedWhileTheyWait)
{
    SEM_ID signal = semBCreate(kSemQueueFifo, kSemEmpty);
    std::atomic<int> passed = 0;
    int32_t victim = Spawn([&] { semTake(signal, kWaitForever); passed += 1; });
    // The victim must be waiting before the other task starts, so that it is first in the queue
    // and would get the signal if its deletion left it there.
    AwaitBlocked(victim);
    int32_t other = Spawn([&] { semTake(signal, kWaitForever); passed += 10; });
    AwaitBlocked(other);
    ASSERT_EQ(taskDelete(victim), 0);
    semGive(signal);
    AwaitGone(other);
    // The sum tells who got through: 1 would be the victim, 11 both.
    EXPECT_EQ(passed, 10);
}

// The deleted task was the only one that waited. Afterwards, the semaphore behaves as if no task had ever waited for it.
TEST(Tasks, LeaveNothingBehindWhenDeletedWhileTheyWait)
{
    SEM_ID signal = semBCreate(kSemQueueFifo, kSemEmpty), mutex = semMCreate(kSemQueuePriority | kSemInversionSafe);
    // The test holds the mutex, so that the victim has to wait for it as it does for the empty
    // signal.
    ASSERT_EQ(semTake(mutex, kWaitForever), 0);
    for (const SEM_ID semaphore : {signal, mutex}) {
        const int32_t victim = Spawn([=] { semTake(semaphore, kWaitForever); });
        AwaitBlocked(victim);
        ASSERT_EQ(taskDelete(victim), 0);
        AwaitGone(victim);
        // If the victim still counted as a waiter, this give would be handed to it and the take
        // below would find nothing. After its round the mutex is held by the test again, hence the
        // give after the loop.
        EXPECT_EQ(semGive(semaphore), 0);
        EXPECT_EQ(semTake(semaphore, kNoWait), 0);
    }
    EXPECT_EQ(semGive(mutex), 0);
    EXPECT_EQ(semGive(mutex), -1) << "a mutex that no task holds was given back without an error";
}

TEST(Tasks, EndAtTheirNextWaitWhenDeletedWhileTheyRun)
{
    std::atomic<bool> deleted = false, worked = false, survived = false;
    int32_t task = Spawn([&] {
        // Spins without a call that waits, so the deletion can't take effect here.
        while (!deleted) {
        }
        worked = true;
        taskDelay(1);
        survived = true;
    });
    ASSERT_EQ(taskDelete(task), 0);
    // The task still runs, but it can't be deleted a second time.
    EXPECT_EQ(taskDelete(task), -1);
    deleted = true;
    while (!worked)
        taskDelay(0);
    // Gives the task several ticks to get past its delay of one, in case it wrongly lives on.
    taskDelay(5);
    EXPECT_FALSE(survived);
}

TEST(Tasks, AreSparedWhileTheyOwnADeleteSafeMutex)
{
    SEM_ID mutex = semMCreate(kSemQueuePriority | kSemDeleteSafe), owned = semBCreate(0, 0), go = semBCreate(0, 0);
    std::atomic<bool> finished = false, survived = false;
    int32_t task = Spawn([&] {
        semTake(mutex, kWaitForever);
        semGive(owned);
        semTake(go, kWaitForever);
        finished = true;
        semGive(mutex);
        taskDelay(1);
        survived = true;
    });
    // Makes sure that the task owns the mutex before it is deleted.
    semTake(owned, kWaitForever);
    // Succeeds at once but takes effect only when the task gives the mutex back. Until then even
    // its wait for `go` works as usual.
    ASSERT_EQ(taskDelete(task), 0);
    semGive(go);
    // Gets through only after the task's give, so `finished` must be set by then.
    EXPECT_EQ(semTake(mutex, kWaitForever), 0);
    EXPECT_TRUE(finished);
    taskDelay(5);
    EXPECT_FALSE(survived);
}

struct WaitsAtItsEnd {
    SEM_ID go = nullptr, ended = nullptr;
    ~WaitsAtItsEnd()
    {
        semTake(go, kWaitForever);
        semGive(ended);
    }
};

TEST(Tasks, MayWaitInTheirThreadsDestructors)
{
    // Static, as the destructor uses them after the task's function has returned, and the test may
    // end while its last give is still under way.
    static SEM_ID go = semBCreate(kSemQueueFifo, kSemEmpty), ended = semBCreate(kSemQueueFifo, kSemEmpty);
    taskSpawn("test", 100, kTaskFloatingPoint, 0, [] {
        thread_local WaitsAtItsEnd local;
        local.go = go;
        local.ended = ended;
        return 0;
    });
    // Flushing once might come too early and would leave no trace, so it is repeated each tick
    // until the destructor reports its end.
    while (semTake(ended, 1))
        semFlush(go);  // has no effect until the task waits
}

TEST(Tasks, EachHaveTheirOwnVariables)
{
    static void* cell;
    int mine, theirs;
    // A thread must add the variable before it can set it.
    EXPECT_EQ(taskVarSet(&cell, &mine), -1);
    ASSERT_EQ(taskVarAdd(&cell), 0);
    ASSERT_EQ(taskVarSet(&cell, &mine), 0);
    std::thread([&] {
        // The value set by the first thread isn't seen here, and adding the variable there doesn't
        // add it here.
        EXPECT_EQ(taskVarGet(&cell), nullptr);
        ASSERT_EQ(taskVarAdd(&cell), 0);
        ASSERT_EQ(taskVarSet(&cell, &theirs), 0);
        EXPECT_EQ(taskVarGet(&cell), &theirs);
    }).join();
    EXPECT_EQ(taskVarGet(&cell), &mine);
}

// The waiting task tests a flag and then takes a semaphore, both under the task lock. A signal between the two must not be lost.
TEST(Tasks, LockIsGivenUpForAWaitWithoutAGap)
{
    SEM_ID wake = semBCreate(kSemQueueFifo, kSemEmpty);
    for (int round = 0; round < 200; ++round) {
        bool set = false;
        std::thread waiter([&] {
            taskLock();
            // The lock is taken twice, so the wait must give up both levels. Otherwise the test
            // could never take it to set the flag.
            taskLock();
            while (!set)
                semTake(wake, kWaitForever);
            taskUnlock();
            taskUnlock();
        });
        taskLock();
        set = true;
        // Wakes only who waits already and leaves no signal behind. A waiter that comes later sees
        // the flag and doesn't wait; one caught between test and wait would sleep for ever, and
        // the join would hang.
        semFlush(wake);
        taskUnlock();
        waiter.join();
    }
}

TEST(Tasks, KeepTheFloatingPointControlRegister)
{
    constexpr uint32_t kOverflowTraps = 0x40, kRounding = 3;
    uint32_t before = vxFpscrGet();
    // Rounding mode 3 rounds towards minus infinity, mode 0 to the nearest value.
    vxFpscrSet((before & ~kOverflowTraps) | kRounding);
    EXPECT_EQ(vxFpscrGet() & (kOverflowTraps | kRounding), kRounding);
    // Volatile, so that both divisions happen at run time, each under the mode set just before it.
    volatile double one = 1, three = 3;
    double down = one / three;
    vxFpscrSet(before & ~kOverflowTraps & ~kRounding);
    EXPECT_EQ(vxFpscrGet() & kRounding, 0u);
    EXPECT_LE(down, one / three);
    vxMsrSet(vxMsrGet() & ~0x900);
    EXPECT_EQ(vxMsrGet() & 0x900, 0u);
}
