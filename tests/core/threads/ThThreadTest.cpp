/*
 * These tests cover thread records: how threads are created, adopted, numbered, named, given
 * priorities and destroyed. The helper Thread keeps a worker alive with two events, so that a test
 * can examine it while it runs. The startup thread holds index 0 and others get the lowest free
 * index, so a record left behind by one test would upset the numbers in another. Misuse and a full
 * registry are checked by their debug lines.
 */
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "platform/Tasks.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>
#include <thread>

namespace {

// A thread that runs until the test lets it end.
struct Thread {
    ThThread thread = nullptr;
    ThEvent leave, done;
    ThThread seen = nullptr;
    MgErr err;

    explicit Thread(const char* name)
    {
        EXPECT_EQ(ThEventCreate(&leave, 0, 0), kNoErr);
        EXPECT_EQ(ThEventCreate(&done, 0, 0), kNoErr);
        // Both events exist before the thread starts, because it uses them at once.
        err = ThThreadCreate(&thread, Run, this, name);
    }
    ~Thread()
    {
        // The worker must be let go and have answered before its record and the events are
        // destroyed, since it uses them until then. If the creation failed, nobody would signal
        // done, so there is no wait.
        ThEventSignal(leave);
        if (thread)
            ThEventWait(done);
        ThThreadDestroy(thread);
        ThEventDestroy(leave);
        ThEventDestroy(done);
    }
    static int32_t Run(void* self)
    {
        auto me = static_cast<Thread*>(self);
        me->seen = ThThreadGetCurrent();
        ThEventWait(me->leave);
        // Has to be the last use of this object: the destructor may go on as soon as it gets the
        // signal.
        ThEventSignal(me->done);
        return 0;
    }
    std::string Name() const
    {
        TaskInfo info{};
        EXPECT_EQ(taskInfoGet(thread->sysThread, &info), 0);
        return info.name;
    }
};

TEST(ThThread, KnowsItselfByRecordIndexAndData)
{
    ThThread startUp = ThThreadGetCurrent();
    ASSERT_NE(startUp, nullptr);
    // Null stands for the calling thread.
    EXPECT_EQ(ThThreadGetIndex(nullptr), 0);
    EXPECT_TRUE(ThIsStartUpThread());

    int32_t data;
    void* found;
    {
        Thread thread("worker");
        EXPECT_EQ(ThThreadGetIndex(thread.thread), 1);
        ThThreadSetUserData(thread.thread, &data, MakeQuadChar("ECTX"));
        EXPECT_EQ(ThThreadGetUserData(thread.thread, &found), MakeQuadChar("ECTX"));
        EXPECT_EQ(found, &data);
        // Lets the worker finish, so that its record pointer has surely been written before it is
        // compared. The wait uses up the signal, so done is signalled again for the destructor,
        // which waits for it too.
        ThEventSignal(thread.leave);
        ThEventWait(thread.done);
        ThEventSignal(thread.done);
        EXPECT_EQ(thread.seen, thread.thread);
    }
    EXPECT_EQ(ThThreadGetUserData(nullptr, &found), 0u);
    EXPECT_EQ(found, nullptr);

    std::thread([] {
        // A thread made in another way has no record until it registers. Destroying the record
        // later leaves the thread itself running.
        EXPECT_EQ(ThThreadGetCurrent(), nullptr);
        EXPECT_FALSE(ThIsStartUpThread());
        ThThread adopted;
        ASSERT_EQ(ThThreadRegisterCurrent(&adopted), kNoErr);
        EXPECT_EQ(ThThreadGetCurrent(), adopted);
        EXPECT_EQ(ThThreadGetIndex(nullptr), 1);  // the lowest free index
        ThThreadDestroy(adopted);
        EXPECT_EQ(ThThreadGetCurrent(), nullptr);
    }).join();
}

TEST(ThThread, TellsItsTaskItsName)
{
    // A name of 70 characters is cut to 63. A thread without a name is called after the address of
    // its record.
    Thread named(std::string(70, 'n').c_str()), unnamed(nullptr);
    char address[32];
    snprintf(address, sizeof address, "jq%p", static_cast<void*>(unnamed.thread));
    EXPECT_EQ(named.Name(), std::string(63, 'n'));
    EXPECT_EQ(unnamed.Name(), address);
}

TEST(ThThread, MapsLevelsToSystemPriorities)
{
    Thread thread("worker");
    EXPECT_EQ(ThThreadGetPriority(thread.thread), kThNormal);
    for (int32_t level = kThBackground; level <= kThCritical; level++) {
        EXPECT_EQ(ThThreadSetPriority(thread.thread, ThPriority(level)), kNoErr);
        EXPECT_EQ(ThThreadGetPriority(thread.thread), level);
    }
    DebugLines lines;
    // These priorities are set directly on the task, so they needn't match a level: 150 reads as
    // level 1 and 250 as level 0. The value 3 is more urgent than expected and gives level 0 with
    // a warning.
    struct { int32_t system, level; std::vector<DebugLine> said; } cases[] = {
        {150, 1, {}}, {250, 0, {}}, {3, 0, {{kDWarn, "priority is too high"}}}};
    for (const auto& c : cases) {
        ASSERT_EQ(taskPrioritySet(thread.thread->sysThread, c.system), 0);
        EXPECT_EQ(ThThreadGetPriority(thread.thread), c.level);
        EXPECT_EQ(lines.Take(), c.said);
    }
    for (int32_t level : {-1, 5})
        ThThreadSetPriority(thread.thread, ThPriority(level));
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>(2, {kDWarn, "bad argument to ThThreadSetPriority()"}));

    int32_t mine = 14, old;
    EXPECT_EQ(ThSetSystemPriority(ThPriority(5), &mine, &old), kArgErr);
    // Changes the system priority behind a level and hands back the previous one: 14 goes in and
    // 80 comes out. The second call puts 80 back, so that later tests find the level unchanged.
    EXPECT_EQ(ThSetSystemPriority(kThVeryHigh, &mine, &old), kNoErr);
    EXPECT_EQ(old, 80);
    EXPECT_EQ(ThSetSystemPriority(kThVeryHigh, &old, &mine), kNoErr);
    EXPECT_EQ(mine, 14);
}

TEST(ThThread, ReportsWhatIsNoThread)
{
    Thread thread("worker");
    ThThread gone;
    ASSERT_EQ(ThThreadCreate(&gone, nullptr, nullptr, nullptr), kNoErr);
    DebugLines lines;
    ThThreadDestroy(gone);
    // Drops whatever the first destruction reported, so that only the repeated one is examined.
    lines.Take();
    ThThreadDestroy(gone);
    ThThreadDestroy(nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "threadp does not have correct verifier in ThThreadDestroy"}}));
    ThThreadRec none = {};
    // Something that isn't a record gets kMaxThreads, which is one past the last index.
    EXPECT_EQ(ThThreadGetIndex(&none), kMaxThreads);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "bad ThThread in ThThreadGetIndex()"}}));
    EXPECT_EQ(ThThreadGetPriority(&none), 0);
}

TEST(ThThread, LeavesNothingWhenTheRegistryIsFull)
{
    // One place is already taken by the startup thread. Each registration takes another record,
    // even though the same thread asks every time, and the records remain after that thread has
    // ended.
    std::vector<ThThread> threads(kMaxThreads - 1);
    std::thread([&] {
        for (ThThread& thread : threads)
            ASSERT_EQ(ThThreadRegisterCurrent(&thread), kNoErr);
    }).join();
    DebugLines lines;
    ThThread thread;
    // Failing at the registry must also undo the rest: no record is returned and no task of that
    // name exists.
    EXPECT_EQ(ThThreadCreate(&thread, nullptr, nullptr, "one too many"), kMemErr);
    EXPECT_EQ(thread, nullptr);
    EXPECT_EQ(taskNameToId("one too many"), -1);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "Thread Array full!!"}}));
    for (ThThread t : threads)
        ThThreadDestroy(t);
}

TEST(ThThread, IsNullWithoutMemory)
{
    ForEachFailingAllocation([] {
        ThThread thread;
        MgErr err = ThThreadCreate(&thread, nullptr, nullptr, "worker");
        EXPECT_EQ(err, thread ? kNoErr : kMemErr);
        DebugLines lines;  // the thread may have ended by itself, which is reported
        ThThreadDestroy(thread);
        return !err;
    });
}

// The owner may destroy a thread's record while the thread still uses it.
TEST(ThThread, OutlivesItsDestruction)
{
    // The state goes from 1, running, to 2, record destroyed, and then 3, loop left. It is static
    // because the thread's function captures nothing.
    static std::atomic<int32_t> state;
    state = 0;
    ThThread thread;
    auto run = [](void*) -> int32_t {
        state = 1;
        while (state == 1)
            EXPECT_LE(ThThreadGetUserData(ThThreadGetCurrent(), std::make_unique<void*>().get()), 0u);
        state = 3;
        ThSleep(1);
        state = 4;  // never reached: the thread ends at its first wait
        return 0;
    };
    ASSERT_EQ(ThThreadCreate(&thread, run, nullptr, "destroyed"), kNoErr);
    while (state != 1)
        ThSleep(0);
    ThThreadDestroy(thread);
    state = 2;
    // Waits until the task is gone. State 2 alone would mean that the thread hasn't yet noticed
    // the change.
    while (taskNameToId("destroyed") != -1 || state == 2)
        ThSleep(0);
    EXPECT_EQ(state, 3);
}

TEST(ThThread, TellsAboutTheSystem)
{
    uint32_t time[2] = {};
    EXPECT_EQ(ThGetSystemTime(time), 0);
    EXPECT_GT(time[0], 1'600'000'000u);
    int32_t info[2];
    ThGetThreadPrioInfo(info);
    EXPECT_EQ(info[0] * 10 + info[1], 13);
    EXPECT_GE(ThNumLogicalProcessors(), 1);
    Thread thread("worker");
    void* handle;
    int32_t extra = 5;
    ThThreadGetSysHandle(thread.thread, &handle, &extra);
    // The handle is the address of the field in the record, not a copy of its value.
    EXPECT_EQ(handle, &thread.thread->sysThread);
    EXPECT_EQ(extra, 0);
    ThThreadGetSysHandle(nullptr, &handle, &extra);
    EXPECT_EQ(handle, nullptr);
}

}  // namespace
