// Tasks that start, end and disturb one another while they share semaphores.
#include "platform/Clock.h"
#include "platform/EventLog.h"
#include "platform/Semaphores.h"
#include "platform/TestTasks.h"
#include "platform/WordLocks.h"
#include "support/Sequences.h"
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <gtest/gtest.h>
#include <mutex>
#include <random>
#include <thread>

// Static, as a deleted task may still be running when the test has ended.
static SEM_ID gMutex = semMCreate(kSemQueuePriority | kSemDeleteSafe | kSemInversionSafe);
// The first semaphore starts empty and serves its waiters in order of arrival, the second starts
// full and serves them by priority.
static SEM_ID gSignals[] = {semBCreate(kSemQueueFifo, kSemEmpty), semBCreate(kSemQueuePriority, kSemFull)};
static std::atomic<bool> gStop;
static std::atomic<int> gInside, gClashes, gRounds;
static constinit WordLock gWordLocks[2];
static int gInsideWords;  // changed only while both locks are held

static void UseMutex(uint32_t choice)
{
    // Remainder 0 waits without limit, 1 gives a timeout of 0 and 2 one of a single tick, so
    // leaving without the mutex is a normal outcome.
    if (semTake(gMutex, choice % 3 == 0 ? kWaitForever : int32_t(choice % 3) - 1) != 0)
        return;
    gClashes += ++gInside != 1;
    // The owner can take its mutex again without blocking, but each take needs a give of its own.
    if (choice % 4 == 0 && semTake(gMutex, kNoWait) == 0)
        semGive(gMutex);
    if (choice % 16 == 0)
        taskDelay(choice % 3);
    // This must come before the give, or the next owner could find the old count and report a
    // clash. As the mutex is delete-safe, a task deleted during the delay above still gets here.
    --gInside;
    semGive(gMutex);
}

// Takes both locks. A task must not wait for anything else while it holds them: if it were deleted there, it would keep the locks.
static void UseWordLocks(uint32_t choice)
{
    // Every task takes the locks in this order, so no two can each hold the one that the other
    // wants.
    const std::lock_guard outer(gWordLocks[0]);
    if (choice % 4 == 0)
        std::this_thread::yield();
    const std::lock_guard inner(gWordLocks[1]);
    gClashes += ++gInsideWords != 1;
    if (choice % 8 == 0)
        std::this_thread::yield();
    --gInsideWords;
}

static void Work(uint32_t seed)
{
    for (std::minstd_rand random(seed); !gStop; ++gRounds) {
        const uint32_t choice = random() >> 4;
        SEM_ID signal = gSignals[choice & 1];
        // Bit 0 picks the semaphore, bits 1 to 3 the action and the bits from 8 up its argument.
        // For 0x303, that is the second semaphore, action 1 and a timeout of 3. Actions 6 and 7
        // both use the mutex.
        switch (choice >> 1 & 7) {
        case 0: semGive(signal); break;
        case 1: semTake(signal, int32_t(choice >> 8 & 3)); break;
        case 2: semFlush(signal); break;
        case 3: taskDelay(0); break;
        case 4: taskPrioritySet(0, int32_t(choice >> 8 & 255)); break;
        case 5: UseWordLocks(choice >> 8); break;
        default: UseMutex(choice >> 8);
        }
    }
}

// The new task's id replaces the old one in the caller's array, so that the end of the test awaits
// the tasks that still run.
static void Disturb(std::minstd_rand& random, int32_t& worker)
{
    switch (random() >> 4 & 3) {
    case 0:
        taskDelete(worker);
        worker = Spawn([seed = random()] { Work(seed); });
        break;
    case 1: taskPrioritySet(worker, int32_t(random() & 255)); break;
    case 2: AdvanceClock(1); break;
    case 3: wvEvtLogStop(); wvEvtLogStart(); break;
    }
}

TEST(Soak, TasksShareSemaphores)
{
    const RingBufferParams params = {memSysPartId, 4, 4, 16384, 16384, wvRBuffErrorHandler, 1};
    wvLogListCreate();
    wvLogCreate(rBuffCreate(&params));
    wvEvtClassSet(7);
    wvObjInst(1, nullptr, 1);

    const auto end = std::chrono::steady_clock::now() + TimeToRun(std::chrono::milliseconds(300));
    std::minstd_rand random(1);
    int32_t workers[6];
    for (int32_t& worker : workers)
        worker = Spawn([seed = random()] { Work(seed); });
    while (std::chrono::steady_clock::now() < end) {
        Disturb(random, workers[random() % std::size(workers)]);
        taskDelay(1);
    }
    gStop = true;
    for (int32_t worker : workers)
        AwaitGone(worker);
    // If a deleted task had kept the mutex or a word lock, the test would hang here or in the loop
    // below.
    EXPECT_EQ(semTake(gMutex, kWaitForever), 0);
    for (WordLock& lock : gWordLocks)
        lock.lock();
    EXPECT_EQ(gClashes, 0);
    RecordProperty("rounds", gRounds);
}
