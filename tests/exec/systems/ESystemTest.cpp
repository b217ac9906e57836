/*
 * Tests the execution systems: how many threads the settings give them, when these threads start,
 * how threads from outside get a context, and how slices, waits and the words of a thread behave.
 * A RunningExec, with lines of settings where they matter, holds the engine for one test or one
 * case. The checks then look at the contexts of a system or at the context of the current thread.
 * Where threads compete, a latch and a flag fix the order, so the result does not depend on
 * timing.
 */
#include "core/memory/MemoryManager.h"
#include "core/times/Clock.h"
#include "exec/systems/BackgroundExec.h"
#include "support/ClumpSpace.h"
#include "support/EngineThread.h"
#include "support/HeldClock.h"
#include "support/RunningExec.h"
#include <deque>
#include <latch>
#include <thread>

namespace {

// For a system without threads, GetESystem answers with the one that serves it, and that one has a
// different index. Such a system counts as having 0 threads.
int32_t ThreadsOf(int32_t index)
{
    const PrEQ* system = GetESystem(index);
    return system->index == uint32_t(index) ? int32_t(system->Contexts().size()) : 0;
}

struct ConfigHandle {
    // Begins without any words. ConfigExec makes room when it reads the settings, so words may be
    // indexed only after a successful read.
    ConfigHandle() : words(reinterpret_cast<int32_t**>(DSNewHandle(0))) {}
    ~ConfigHandle() { DSDisposeHandle(words); }
    // Goes through the handle each time, because the block can move when it grows.
    int32_t& operator[](int32_t word) { return (*words)[word]; }
    int32_t** words;
};

}  // namespace

// The numbers of threads that the settings lead to, and which systems serve those that have no threads.
TEST(ESystems, HaveThreadsAsTheSettingsSay)
{
    const int32_t processors = ThNumLogicalProcessors();
    // `normal` and `critical` are the threads of the systems 2 and 5, and the aliases are the
    // systems that serve (0, -1) and (1, 2). With 0 parallel executions, system 0 serves both.
    // With -1 the other settings decide, and a number that is too large is cut to kMaxThreads / 4.
    struct { const char* settings; int32_t normal, critical, aliasOfBackground, aliasOfNormal2; } cases[] = {
        {"", 4 * processors, processors, 2, 7},
        {"ParallelExecutions=3\n", 3, processors, 2, 7},
        {"ParallelExecutions=0\n", 0, 0, 0, 0},
        {"ParallelExecutions=-1\ntoken141=0\ntoken145=5\ntoken146=0\n", 0, processors, 0, 0},
        {"ParallelExecutions=-1\ntoken141=-9\ntoken140=1\n", 4 * processors, processors, 1, 7},
        {"ParallelExecutions=2000000000\n", kMaxThreads / 4, processors, 2, 7},
    };
    for (const auto& c : cases) {
        RunningExec exec(c.settings);
        EXPECT_EQ(ThreadsOf(2), c.normal) << c.settings;
        EXPECT_EQ(ThreadsOf(5), c.critical) << c.settings;
        EXPECT_EQ(ESystemIndexFor(0, -1), c.aliasOfBackground) << c.settings;
        EXPECT_EQ(ESystemIndexFor(1, 2), c.aliasOfNormal2) << c.settings;
        // These two answers are the same for all settings: the UI system is not replaced, and
        // subroutines share the system of priority 4.
        EXPECT_EQ(ESystemIndexFor(1, 0), kUISystem);
        EXPECT_EQ(ESystemIndexFor(kSubroutinePriority, 1), ESystemIndexFor(4, 1));
    }
}

TEST(ESystems, StartThreadsForWhatIsUsed)
{
    RunningExec exec("ParallelExecutions=1\n");
    // The context exists from the beginning, but its thread is null until it is started.
    auto started = [](int32_t index) { return GetESystem(index)->Contexts()[0]->thread.Get() != nullptr; };
    MarkESystemUsed(3, 2);
    EXPECT_EQ(StartThreadsForUsedPriorities(kSubroutinePriority), kNoErr);
    EXPECT_TRUE(started(4) && started(9));
    // Only what was marked or asked for may have started. The systems 2 and 7 follow when priority
    // 0 is asked for below.
    EXPECT_FALSE(started(2) || started(7) || started(14));
    EXPECT_EQ(StartThreadsForUsedPriorities(0), kNoErr);
    EXPECT_TRUE(started(2) && started(7));  // the normal systems also serve the background ones
}

TEST(ESystems, CanGetMoreThreads)
{
    RunningExec exec("ParallelExecutions=1\n");
    PrEQ* system = GetESystem(2);
    EXPECT_EQ(SpecifyNumOfThreadsForExecSystem(system->Contexts()[0], 3), kNoErr);
    // Asking for fewer threads succeeds but takes none away, so three remain.
    EXPECT_EQ(SpecifyNumOfThreadsForExecSystem(system->Contexts()[0], 2), kNoErr);
    ASSERT_EQ(system->Contexts().size(), 3u);
    for (EContext* runner : system->Contexts())
        EXPECT_NE(runner->thread, nullptr);
}

TEST(ConfigExec, ReadsAndWritesTheSettings)
{
    RunningExec exec("ParallelExecutions=2\n");
    ConfigHandle handle;
    EXPECT_EQ(ConfigExec(nullptr, kConfigExecCurrent), kArgErr);
    EXPECT_EQ(ConfigExec(handle.words, kConfigExecWrite), kArgErr);
    ASSERT_EQ(ConfigExec(handle.words, kConfigExecCurrent), kNoErr);
    // The first word is 27, and 27 is also the index of the last word read here. A write that
    // claims 28 is refused at the end of the test.
    EXPECT_EQ(handle[0], 27);
    EXPECT_EQ(handle[1], 0);
    EXPECT_EQ(handle[2], 2);
    EXPECT_EQ(handle[26], 2);
    EXPECT_EQ(handle[27], ThNumLogicalProcessors());

    handle[26] = -1;  // a number for each system
    handle[1] = -2;
    ASSERT_EQ(ConfigExec(handle.words, kConfigExecWrite), kNoErr);
    // Spoils the local copy, so the 2 that is expected below can only come from the settings and
    // not from what was left in the handle.
    handle[2] = 77;
    ASSERT_EQ(ConfigExec(handle.words, kConfigExecSettings), kNoErr);
    EXPECT_EQ(handle[1], -2);
    EXPECT_EQ(handle[2], 2);
    EXPECT_EQ(handle[26], -1);

    // One number for all replaces the separate ones: word 2 reads -2 afterwards and no longer 2.
    handle[26] = 8;  // one number for all systems
    ASSERT_EQ(ConfigExec(handle.words, kConfigExecWrite), kNoErr);
    ASSERT_EQ(ConfigExec(handle.words, kConfigExecSettings), kNoErr);
    EXPECT_EQ(handle[2], -2);
    EXPECT_EQ(handle[26], 8);
    EXPECT_EQ(ConfigExec(handle.words, ConfigExecMode(3)), kArgErr);
    handle[0] = 28;
    EXPECT_EQ(ConfigExec(handle.words, kConfigExecWrite), kArgErr);
}

TEST(ExtraESystems, ServeThreadsFromOutside)
{
    RunningExec exec;
    std::thread([] {
        EContext* runner = GetEntryPointEC();
        ASSERT_NE(runner, nullptr);
        EXPECT_EQ(runner->systemClass, kExtraESystemClass);
        EXPECT_EQ(GetCurrentECTX(), runner);
        EXPECT_EQ(GetEntryPointEC(), runner);
        ReleaseEntryPointEC(0);  // enough systems are left, so the thread keeps its own
        EXPECT_EQ(GetCurrentECTX(), runner);

        // While an outer call runs on this context, even a release with 1 leaves it in place,
        // because that call still needs it. Once `running` is null, the same release takes effect.
        QElement running{};
        runner->running = &running;  // a call inside of another call
        ReleaseEntryPointEC(1);
        EXPECT_EQ(GetCurrentECTX(), runner);
        runner->running = nullptr;
        ReleaseEntryPointEC(1);
        EXPECT_EQ(GetCurrentECTX(), nullptr);
    }).join();
    // The thread of the tests is served by the UI system and takes none of the extra ones.
    EXPECT_EQ(GetEntryPointEC()->index, kUISystem);
}

// When all systems are taken, further threads wait until others release theirs, or end without releasing them.
TEST(ExtraESystems, AreSharedWhenThereAreMoreThreads)
{
    RunningExec exec;
    // Opens when each extra system has been handed out, so the threads started later are sure to
    // find none free.
    std::latch taken(kExtraESystems);
    std::atomic<bool> go = false;
    std::atomic<int32_t> served = 0;
    std::deque<std::thread> threads;
    for (int32_t i = 0; i < kExtraESystems; i++)
        threads.emplace_back([&, i] {
            served += GetEntryPointEC() != nullptr;
            taken.count_down();
            go.wait(false);
            // Odd threads release their system and even ones just end. Both ways have to make it
            // available again, or some of the 100 threads would wait forever.
            if (i % 2)
                ReleaseEntryPointEC(0);
        });
    taken.wait();
    EXPECT_EQ(StartNewExtraESystem(), -1);
    for (int32_t i = 0; i < 100; i++)
        threads.emplace_back([&] { served += GetEntryPointEC() != nullptr; });
    // The value has to change before the threads are woken, since a woken thread that still reads
    // false goes back to waiting.
    go = true;
    go.notify_all();
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(served, kExtraESystems + 100);
}

TEST(ResetAwareness, EndsEverySlice)
{
    RunningExec exec;
    EContext* runner = GetESystem(kStandardNormalSystem)->Contexts()[0];
    ExecBreakOutRoutine();  // an earlier test may have requested a reset
    runner->slice = 1;
    ExecBreakOutRoutine();
    EXPECT_EQ(runner->slice, 1);  // no clump waits for this thread
    // Turning awareness on ends the slice at once, while the break-out before it had left the
    // slice at 1. The answer is the state before the call: 0 here and 1 the second time.
    EXPECT_EQ(TurnOnResetAware(), 0);
    EXPECT_EQ(runner->slice, 0);
    EXPECT_EQ(runner->resetAware, 1);
    EXPECT_EQ(GetCurrentECTX()->inCode, kInCodeAwareOfReset);
    EXPECT_EQ(TurnOnResetAware(), 1);
    // Awareness is not counted: it was turned on twice, and turning it off once is enough.
    EXPECT_EQ(TurnOffResetAware(), 0);
    EXPECT_EQ(runner->resetAware, 0);
}

TEST(RealWait, IsForThreadsThatMustNotBeLate)
{
    PrEQ system;
    RunningExec exec;
    HeldClock clock;  // the clock stands still: a thread that waited by mistake would never return
    const uint32_t now = MilliSecs();
    EContext normal, critical;
    normal.threadLevel = kThNormal;
    critical.threadLevel = kThCritical;
    critical.system = &system;
    // The answer 1 means that the time has come. A normal thread with 1000 ms left gets 0 at once
    // instead of waiting here, while the other two calls have no time left.
    EXPECT_EQ(RealWait(&normal, now + 1000, now, 0), 0);
    EXPECT_EQ(RealWait(&critical, now, now, 1), 1);
    EXPECT_EQ(RealWait(nullptr, now - 5, now, 0), 1);
}

TEST(GetSetJQInfo, KeepsAPlaceForEachThread)
{
    RunningExec exec;
    void* words[2] = {words, nullptr};
    for (int32_t selector : {0, 1, 3, 7})
        EXPECT_EQ(GetSetJQInfo(selector, words), nullptr);
    // Selector 2 hands over two words that belong to the caller. After that, 0 answers with what 1
    // stored, and 3 with the address of the second word.
    EXPECT_EQ(GetSetJQInfo(2, words), words);
    EXPECT_EQ(GetSetJQInfo(1, &exec), words);
    EXPECT_EQ(GetSetJQInfo(0, nullptr), &exec);
    EXPECT_EQ(GetSetJQInfo(3, nullptr), &words[1]);
    // Another thread has been given no words, so it gets null although this thread has stored a
    // value.
    EngineThread([] { EXPECT_EQ(GetSetJQInfo(0, nullptr), nullptr); }).Join();
}
