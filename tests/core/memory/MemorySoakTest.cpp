/*
 * Lets eight threads at a time work on 64 shared places, where they create, resize, swap and
 * dispose of handles and events at random. A handle left by one thread is checked and changed by
 * another, and its data carries a mark made from its size. At the end the places are emptied, and
 * the memory manager's closing report must count no handle.
 */
#include "core/memory/MemoryManager.h"
#include "core/ServiceRegistry.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "support/DebugLines.h"
#include "core/times/Clock.h"
#include "support/Sequences.h"
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>

namespace {

// A place shared by all threads: they take its handle or event, use it, and put another one back.
struct Shared {
    // Guards the other two fields. UseAtRandom holds it for the whole of its step.
    ThMutex lock;
    UHandle handle;
    ThEvent event;
};
constexpr int kPlaces = 64;
Shared gPlaces[kPlaces];

// Marks the data with the handle's size, so that a mix-up of two handles is noticed.
void Stamp(UHandle handle)
{
    // The mark is the low byte of the size: 300 bytes are marked with 44 at both ends. An empty
    // handle has no byte to mark.
    uint32_t size = DSGetHandleSize(handle);
    if (size)
        (*handle)[0] = (*handle)[size - 1] = uint8_t(size);
}
void Verify(UHandle handle)
{
    uint32_t size = DSGetHandleSize(handle);
    if (size) {
        ASSERT_EQ((*handle)[0], uint8_t(size));
        ASSERT_EQ((*handle)[size - 1], uint8_t(size));
    }
}

void UseAtRandom(std::mt19937& random)
{
    Shared& place = gPlaces[random() % kPlaces];
    ThMutexHolder lock(place.lock);
    // Seven of eight sizes are below 200, the others below 5000.
    uint32_t size = random() % 8 ? random() % 200 : random() % 5000;
    if (place.handle)
        Verify(place.handle);
    switch (random() % 6) {
    case 0:
        DSDisposeHandleAndClear(&place.handle);
        break;
    case 1:
    case 2:
        ASSERT_EQ(DSSetHandleSizeOrNewHandle(&place.handle, size), kNoErr);
        Stamp(place.handle);
        break;
    case 3: {
        UHandle other = DSNewHandle(size);
        Stamp(other);
        if (place.handle) {
            ASSERT_EQ(DSSwapHandles(place.handle, other), kNoErr);
        }
        // After a swap, `other` has the place's former data and size, which must still fit
        // together. If the place was empty, it still has its own.
        Verify(other);
        DSDisposeHandle(other);
        break;
    }
    case 4:
        if (!place.event) {
            ASSERT_EQ(ThEventCreate(&place.event, 0, 0), kNoErr);
        }
        // The signal comes first, so a wait of 0 has to succeed at once. No other thread can take
        // it, as the place is locked.
        ThEventSignal(place.event);
        ASSERT_EQ(ThEventWaitWithTimeout(place.event, 0), kNoErr);
        break;
    case 5:
        if (place.event)
            ThEventDestroy(std::exchange(place.event, nullptr));
    }
}

int32_t Run(void* done)
{
    std::mt19937 random(ThThreadGetIndex(nullptr));
    // A failed ASSERT leaves only the function it stands in, so the loop has to look for the
    // failure itself.
    for (int i = 0; i < 2000 && !testing::Test::HasFatalFailure(); i++)
        UseAtRandom(random);
    // Sent after a failure too, or RunEightThreads would wait for ever.
    ThEventSignal(static_cast<ThEvent>(done));
    return 0;
}

void RunEightThreads()
{
    struct { ThThread thread; ThEvent done; } threads[8];
    for (auto& t : threads) {
        ASSERT_EQ(ThEventCreate(&t.done, 0, 0), kNoErr);
        ASSERT_EQ(ThThreadCreate(&t.thread, Run, t.done, "soak"), kNoErr);
    }
    for (auto& t : threads) {
        // The thread uses its event until its last step, so the event may be destroyed only after
        // this wait.
        EXPECT_EQ(ThEventWait(t.done), kNoErr);
        ThThreadDestroy(t.thread);
        ThEventDestroy(t.done);
    }
}

// Threads start and end all the time, and each leaves its free handles to the others.
TEST(MemorySoak, LeavesNoHandleBehind)
{
    for (Shared& place : gPlaces)
        ASSERT_EQ(ThMutexCreate(&place.lock, "soak"), kNoErr);
    DebugLines lines;
    for (Rounds rounds(1); rounds.GoOn();)
        RunEightThreads();
    for (Shared& place : gPlaces) {
        DSDisposeHandle(place.handle);
        if (place.event)
            ThEventDestroy(place.event);
        ThMutexDestroy(place.lock);
    }
    EXPECT_EQ(DSHeapCheck(0), kNoErr);
    // Plain messages are allowed. A line of another severity, such as a warning about a bad
    // handle, fails the test.
    for (const DebugLine& line : lines.Take())
        EXPECT_EQ(line.severity, kDPrintf) << line.text;
    EXPECT_EQ(MemoryManagerService()->Uninit(), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "Recovered 0 Handles for 0 bytes."}}));
    EXPECT_EQ(MemoryManagerService()->Init(), kNoErr);
}

}  // namespace
