/*
 * Runs the whole engine from its tables of steps, CoreSteps, SupportSteps and AppSteps, and checks
 * start, failure and stop. The tests append a step of their own to the application's table. It
 * does its work when all others are up, and calls WQuit so that RunEngine comes back. Failures are
 * made by WatchedSteps, which wraps the real steps, or by refusing memory. Afterwards the context
 * lists have to be empty and a new start has to succeed, as all tests share one process.
 */
#include "app/start/StartUp.h"
#include "app/AppInfo.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "app/events/MainLoop.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "context/ContextLists.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/ServiceDependencyList.h"
#include "diagnostics/DebugTools.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/PrefFile.h"
#include "support/TempRoot.h"
#include "support/TimeLimit.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <set>

namespace {

// A target that starts the engine as its application.
struct AppRoot : TempRoot {
    AppRoot()
    {
        SetAppFileName("/c/fq-rt/engine.out");
        gMGApp = JQMGAppInterfaceGet();
    }
};

std::vector<std::string> gStarted, gStopped;

// Wraps the steps of the real start-up: each notes what it did, and one of them fails.
class WatchedSteps {
public:
    // The number counts through all tables that are passed in, one after the other. If the first
    // has 8 steps, number 8 fails the first step of the second. A number equal to the count of
    // steps makes none fail.
    explicit WatchedSteps(size_t failing) : m_failing(failing) {}

    std::vector<StartStep> operator()(std::vector<StartStep> steps)
    {
        for (StartStep& step : steps) {
            // Copied before Watch changes the step, so the test sees its real name and its real
            // onError.
            if (m_count++ == m_failing)
                m_failed = step;
            Watch(step, m_count - 1 == m_failing);
        }
        return steps;
    }
    size_t Count() const { return m_count; }
    const StartStep& Failed() const { return m_failed; }

private:
    static void Watch(StartStep& step, bool fails)
    {
        // The copy is needed because step.start is replaced next: a reference would make the new
        // function call itself.
        const StartStep real = step;
        step.start = [real, fails] {
            // The failing step isn't started at all, so it isn't noted, and its stop must not be
            // called either.
            const MgErr err = fails ? kIOErr : real.start();
            if (!err)
                gStarted.push_back(real.name);
            return err;
        };
        step.stop = [real] {
            // Noted even if the step has nothing to stop, so that both lists can be compared entry
            // by entry.
            gStopped.push_back(real.name);
            if (real.stop)
                real.stop();
        };
    }

    size_t m_failing, m_count = 0;
    StartStep m_failed{};
};

MgErr RunWatched(WatchedSteps& watched)
{
    gStarted.clear();
    gStopped.clear();
    // The order of these declarations gives the steps their numbers: core, support, application.
    std::vector<StartStep> core = watched(CoreSteps()), support = watched(SupportSteps()), app = watched(AppSteps());
    // Added after the wrapping, so it is neither counted nor made to fail.
    app.push_back({"quit", [] { return WQuit(), kNoErr; }});
    const MgErr err = RunEngine(std::move(core), std::move(support), std::move(app));
    // Steps stop in reverse order. Turned round, the list has to equal gStarted.
    std::ranges::reverse(gStopped);
    return err;
}

}  // namespace

// When a step fails, the steps before it are undone in reverse, the failure is named, and the engine can start again.
TEST(StartUp, EveryStepMayFail)
{
    AppRoot root;
    DebugLines lines;
    // The number of steps is known only after the first run, so the loop begins with 1 to get
    // there.
    size_t count = 1;
    for (size_t failing = 0; failing < count; failing++) {
        WatchedSteps watched(failing);
        const MgErr err = RunWatched(watched);
        count = watched.Count();
        // The failure of another step is tolerated: the engine runs on to the quit step, returns
        // kNoErr and names no failure.
        const bool stopsStart = watched.Failed().onError == kStopStart;
        EXPECT_EQ(err, stopsStart ? kIOErr : kNoErr) << watched.Failed().name;
        EXPECT_STREQ(GetStartFailure().step, stopsStart ? watched.Failed().name : nullptr);
        EXPECT_EQ(gStopped, gStarted) << watched.Failed().name;
        EXPECT_EQ(gJQReady, -1);
        EXPECT_TRUE(TheContextLists().contexts.empty() && TheContextLists().systems.empty()) << watched.Failed().name;
    }
    EXPECT_GT(count, 20u);
    // Drops what the failed starts have said. Only the run without a failure has to be free of
    // warnings.
    lines.Take();
    WatchedSteps none(count);
    EXPECT_EQ(RunWatched(none), kNoErr);
    EXPECT_EQ(gStarted.size(), count);
    EXPECT_EQ(gStopped, gStarted);
    for (const DebugLine& line : lines.Take()) {
        const bool isKnown = line.text == "SortedBrowserCache::Init() called twice." || line.text.starts_with("Every machine on the network may deploy")
            || line.text.starts_with("Development hosts can't connect yet");  // another test's engine has the port at this moment
        // Less severe lines don't matter; of the others, only those known from above may appear.
        EXPECT_TRUE(line.severity < kDWarnInternal || isKnown) << line.text;
    }
}

// The caller is told which step has failed, and may start the engine again.
TEST(StartUp, MemoryMayBeShort)
{
    const TimeLimit limit;  // the next start could wait for something that a failed start left behind
    AppRoot root;
    DebugLines lines;
    for (const int32_t after : {0, 1, 7, 40, 200, 1000, 2045, 2150, 2250, 2500, 5000, 10000, 20000, 40000}) {
        // The tables are built before memory runs short, so that the shortage hits the engine and
        // not the test.
        std::vector<StartStep> core = CoreSteps(), support = SupportSteps(), app = AppSteps();
        app.push_back({"quit", [] { return WQuit(), kNoErr; }});
        MgErr err = kNoErr;
        bool wasHit = false;
        {
            const FailingAllocation failing(after, 10);
            // Being static, it can be used by the lambda without a capture.
            static const AllocRefuseProc refuses = gAllocRefuseProc;
            gAllocRefuseProc = [](size_t size) { return !LettingGo::IsHere() && refuses(size); };  // releasing may use the memory reserve
            err = CodeOf([&] { return RunEngine(std::move(core), std::move(support), std::move(app)); });
            // Read inside the block, while the failing allocation is still in force.
            wasHit = FailingAllocation::HasFailed();
        }
        // An error is accepted only if memory was really refused. A start that gets through in
        // spite of a refusal is fine, too.
        EXPECT_TRUE(!err || wasHit) << err;
        EXPECT_TRUE(TheContextLists().contexts.empty() && TheContextLists().systems.empty()) << after;
    }
    lines.Take();
}

// The tables are written by hand; what a service needs has to stand above it.
TEST(StartUp, ServicesStartBehindWhatTheyNeed)
{
    // Kept across the three tables, because a service may need one from an earlier table.
    std::set<const IServiceObject*> started;
    for (const std::vector<StartStep>& steps : {CoreSteps(), SupportSteps(), AppSteps()})
        for (const StartStep& step : steps) {
            if (!step.service)
                continue;
            auto needed = std::make_unique<ServiceDependencyList>();
            step.service->GetDependencies(needed.get());
            for (int32_t i = 0; i < needed->Count(); i++)
                EXPECT_TRUE(started.contains(needed->At(i))) << step.name << " needs " << needed->At(i)->GetName();
            // Inserted only after its needs are checked, so a service that stands above what it
            // needs is found.
            started.insert(step.service);
        }
    EXPECT_GT(started.size(), 10u);
}

// The switches have the values with which they are shipped, except for the one in the settings file.
TEST(StartUp, FailuresReachTheLog)
{
    AppRoot root;
    PutPrefs("[jqrt]\nDWarnDialogMultiples=True\n");
    SetDbgOutputHandler(CallDbgInfo);
    std::vector<StartStep> app = AppSteps();
    std::string log;
    // Reads the log from within a step, while the engine is still running, so the entry has to be
    // in the file at once and not only after the stop.
    app.push_back({"failure", [&] {
                       DBG_REPORT(kDWarn, "this failed");
                       std::ifstream file(RootFolder() + CurrentLogFile());
                       log.assign(std::istreambuf_iterator<char>(file), {});
                       return WQuit(), kNoErr;
                   }});
    EXPECT_EQ(RunEngine(CoreSteps(), SupportSteps(), std::move(app)), kNoErr);
    SetDbgOutputHandler(nullptr);
    EXPECT_NE(log.find("this failed"), std::string::npos) << log;
    const DbgInfoSettings& s = gDbgInfoSettings;
    // In this order: the dialog is off, its multiples are on because of the settings file,
    // warnings are logged, and plain debug output isn't.
    EXPECT_EQ((std::vector{s.dwarnDialog, s.dwarnDialogMultiple, s.dwarnLogging, s.dprintfLogging}),
              (std::vector{0, 1, 1, 0}));
}

// A stop ends one engine: calls that are queued behind it aren't made, and the next engine runs.
TEST(StartUp, AStopHoldsUntilTheNextStart)
{
    AppRoot root;
    static int32_t done;
    auto run = [](bool quitFirst) {
        std::vector<StartStep> app = AppSteps();
        app.push_back({"work", [=] {
                           // In the first run the stop comes before the call is queued, so the
                           // stop function of this step handles the queue without making the call,
                           // and done stays 0.
                           if (quitFirst)
                               WQuit();
                           return WPostProcEvent([](void*, void*, void*, void*) { done++, WQuit(); }, false, 0, -1);
                       },
                       [] { WDispatchQueuedEvents(); }});
        return RunEngine(CoreSteps(), SupportSteps(), std::move(app));
    };
    EXPECT_EQ(run(true), kNoErr);
    EXPECT_EQ(done, 0);
    // A stop requested while no engine runs must not end the next one: its call is still made, and
    // done becomes 1.
    WQuit();
    EXPECT_EQ(run(false), kNoErr);
    EXPECT_EQ(done, 1);
}

// Units can be loaded only when the types are there.
TEST(StartUp, TypesAreUpBehindTheSteps)
{
    AppRoot root;
    std::vector<StartStep> app = AppSteps();
    int32_t size = 0;
    // Both start with values that fail the checks below, in case the step isn't reached.
    bool keepsUnused = true;
    app.push_back({"types in use", [&] {
                       // The byte takes offset 0, and the double is aligned to 8, so the cluster
                       // has 8 + 8 = 16 bytes.
                       size = TDRCluster(TDWCluster(nullptr) << TDWUInt8("a") << TDWFloat64("b")).DataSize();
                       // The cache is on only for this part. A type that nobody uses any more must
                       // still go when the dictionaries are cleaned.
                       gEnableFlatTypeCache = true;
                       EXPECT_TRUE(ReadRecord("0007 4003 00 01 78"));
                       GarbageCollectDictionaries();
                       keepsUnused = GTDDictionary().Find(*TDWInt32("x").GetTDImpPtr()).IsValid();
                       gEnableFlatTypeCache = false;
                       return WQuit(), kNoErr;
                   }});
    EXPECT_EQ(RunEngine(CoreSteps(), SupportSteps(), std::move(app)), kNoErr);
    EXPECT_EQ(size, 16);
    EXPECT_FALSE(keepsUnused);
}
