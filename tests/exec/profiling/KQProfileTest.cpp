/*
 * Tests how the cost of a unit's runs is collected: records of runs are merged, element clocks are
 * started and stopped, and the end of a run moves what clocks and call sites gathered into the
 * statistics of the unit. The first tests call these steps directly on hand-made records. The last
 * one runs compiled code on engine threads, where the code counts its own nodes and an attached
 * observer starts the clock of the clump. Tests that hang a local ProfStats into the header of a
 * TestKQ clear the pointer before they end.
 */
#include "exec/profiling/KQProfile.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecQ.h"
#include "gencode/CallbackModule.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/HeldClock.h"
#include "support/LoadedCode.h"
#include "support/RunningExec.h"
#include "support/SilentObserver.h"
#include "support/TestKQ.h"

using GeneratedCodeProfiler::DataSpaceResultTableEntry;

namespace {

// Nanoseconds in a millisecond. Products with it go into the nanoseconds part of a time whose
// seconds part is zero, so they have to stay below 1000 ms.
constexpr uint32_t kMs = 1'000'000;

// One run whose five times are all equal, so after a merge the sum, the minimum and the maximum
// can be told apart by the runs that went in.
ProfRec RunOf(uint32_t ms, uint32_t bytes = 0)
{
    ProfRec run;
    for (const auto which : {ProfRec::kElements, ProfRec::kOwn, ProfRec::kTotal, ProfRec::kShortest, ProfRec::kLongest})
        run.times[which] = {0, ms * kMs};
    run.bytes = {bytes, bytes, bytes};
    run.runs = 1;
    return run;
}

const RTRoutine kRoutines[] = {AsRTRoutine(GeneratedCodeProfiler::InitCallback), AsRTRoutine(GeneratedCodeProfiler::BeginCallback),
                               AsRTRoutine(GeneratedCodeProfiler::EndCallback)};

class ProfiledCallbacks : public gencode::CallbackModule_T<ProfiledCallbacks, 95, 3> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "ProfiledCallbacks";
};

// Measures like a profiler: the clock of an element runs while a thread runs the element.
struct Clocks : SilentObserver {
    // Only starts a clock, because the first argument is the element whose clock stops. The test
    // stops the clock of the clump itself at the end.
    void ResumeExecution(EContext*, QElement* clump) override { SwitchKQClock(nullptr, clump); }
    void SuspendElement(int32_t) override {}
};

}  // namespace

TEST(MergeProfileBlock, AddsRunsUp)
{
    ProfRec sum;
    MergeProfileBlock(ProfRec(), &sum, true, false);
    EXPECT_EQ(sum.runs, 0u);
    // The shortest run comes first and the longest in the middle, so a merge that kept the last
    // value would give 2 ms for both. Expected are 1 + 3 + 2 = 6 ms in all, 1 ms and 3 ms.
    for (const uint32_t ms : {1, 3, 2})
        MergeProfileBlock(RunOf(ms), &sum, false, false);
    EXPECT_EQ(sum.times[ProfRec::kOwn].nanoseconds, 6 * kMs);
    EXPECT_EQ(sum.times[ProfRec::kShortest].nanoseconds, 1 * kMs);
    EXPECT_EQ(sum.times[ProfRec::kLongest].nanoseconds, 3 * kMs);
    EXPECT_EQ(sum.runs, 3u);
}

TEST(MergeProfileBlock, AveragesMemoryBeyond32Bits)
{
    ProfRec sum = RunOf(1, 3'000'000'000), more = RunOf(1, 1'000'000'000);
    // The average is weighted by runs: (3 * 3,000,000,000 + 1,000,000,000) / 4 = 2,500,000,000.
    // The sum of 10,000,000,000 needs more than 32 bits on the way, although the result fits.
    sum.runs = 3;
    MergeProfileBlock(more, &sum, true, false);
    EXPECT_EQ((std::vector{sum.bytes.average, sum.bytes.minimum, sum.bytes.maximum}),
              (std::vector<uint32_t>{2'500'000'000, 1'000'000'000, 3'000'000'000}));
    // With the last flag set, the averages are added instead of weighted: 2,500,000,000 +
    // 1,000,000,000.
    MergeProfileBlock(more, &sum, true, true);
    EXPECT_EQ(sum.bytes.average, 3'500'000'000u);
}

TEST(StopKQClock, ChargesOnlyWhatAClockRan)
{
    // As the time stands still, a stop charges exactly the offset that the test writes into the
    // start time.
    const HeldClock held;
    ElementClock clock{};
    StopKQClock(&clock, nullptr);  // the profiler was attached while the element ran, so its clock had not been started
    EXPECT_EQ(clock.own.seconds, 0u);
    StopKQClock(nullptr, &clock.start);
    // Moves the start five seconds back. The first stop charges them and ends the measurement, so
    // the second one has nothing to add and the sum stays at 5.
    clock.start.seconds -= 5;
    StopKQClock(&clock, nullptr);
    StopKQClock(&clock, nullptr);  // at the end of a run, clocks are stopped again even if they stand still
    EXPECT_EQ(clock.own.seconds, 5u);
    StopKQClock(nullptr, &clock.start);
    // The start now lies in the future. The negative span must neither be subtracted nor wrap
    // round to a huge one.
    clock.start.seconds += 1000;   // as if the system's clock had been set back
    StopKQClock(&clock, nullptr);
    EXPECT_EQ(clock.own.seconds, 5u);
}

// The times of a run of 5 ms that called a unit, twice by reference, and used a global variable.
TEST(ProfileKQExit, SharesOutWhatARunCost)
{
    const HeldClock held;
    TestKQ unit, callee;
    DSHeader* const header = unit.MakeReady();
    ProfStats stats;
    stats.clocks.resize(5);
    stats.clocks[4] = {{}, {0, 3 * kMs}, {}, {0, 1 * kMs}};
    stats.times[1] = {0, 1 * kMs};
    stats.callees.push_back({callee.Unit(), {}});
    header->profile = &stats;
    HRTimeGetNow(&stats.clocks[kQECallee].start);

    ProfRec calls[4] = {RunOf(10), RunOf(20), RunOf(30), RunOf(40)};
    KQParamTable table{}, chain[4]{};
    // The keys are 100 + i / 2, so 100, 100, 101 and 101. Only the first site names its callee,
    // and the flag i < 3 leaves the last one inactive.
    for (int32_t i = 0; i < 4; i++)
        chain[i] = {&calls[i], i ? nullptr : callee.Unit(), i < 3 ? &chain[i + 1] : nullptr, 0, 100 + i / 2, 0, 0, i < 3, 0};
    table.next = chain;
    header->paramTable = &table;
    GlobProfRec access{};
    access.run = {0, 2 * kMs};
    header->globalAccesses = &access;

    ProfileKQExit(header);
    const auto ms = [&](ProfRec::Time which) { return stats.runs.times[which].nanoseconds / kMs; };
    EXPECT_EQ(ms(ProfRec::kOwn), 5u);
    // The active sites bring 10 + 20 + 30 = 60 of these ms. The 40 ms of calls[3] would show at
    // once.
    EXPECT_EQ(ms(ProfRec::kCallees), 62u);  // the last call site was not active
    EXPECT_EQ(access.total.nanoseconds, 2 * kMs);
    EXPECT_EQ(stats.callees[0].calls.runs, 1u);
    ASSERT_EQ(stats.sites.size(), 2u);
    EXPECT_EQ((std::vector{stats.sites[0].key, stats.sites[1].key}), (std::vector{100, 101}));
    // Records that were counted are emptied, which is what keeps the second exit from adding them
    // again. The inactive one keeps its run.
    EXPECT_TRUE(!calls[0].runs && !calls[2].runs && calls[3].runs);
    EXPECT_EQ(stats.clocks[4].own.nanoseconds, 0u);

    ProfileKQExit(header);  // must not count anything twice
    EXPECT_EQ(ms(ProfRec::kCallees), 62u);
    EXPECT_EQ(stats.runs.runs, 2u);
    // The statistics and the table are destroyed before the unit, so its header must not keep
    // pointers to them.
    header->profile = nullptr;
    header->paramTable = nullptr;
}

TEST(ProfileKQExit, MemoryBelowTheStartCountsAsNone)
{
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    ProfStats stats;
    // With the largest possible start, the amount at the end lies below it. The negative
    // difference has to become zero and be reported, because as an unsigned number it would be a
    // huge maximum.
    stats.bytesAtStart = INT32_MAX;
    header->profile = &stats;
    // The switch is global, so it is on for this one call only and does not change what other
    // tests measure.
    gKQProfile.withMemory = 1;
    DebugLines reports;
    ProfileKQExit(header);
    gKQProfile.withMemory = 0;
    EXPECT_EQ(stats.runs.bytes.maximum, 0u);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarnInternal, "ProfileKQExit: backup object data size problem!"}}));
    header->profile = nullptr;
}

// Compiled code measures its nodes, and an observer measures the clump that contains them.
TEST(KQProfile, MeasuresRunningCode)
{
    // Static, because the module stays registered after the test has ended.
    static ProfiledCallbacks module(kRoutines);
    RegisterCallbackModule(&module);
    LoadedCode code(CodeBlock::Load(CODE_BLOCKS "/profiled.code"));
    ASSERT_EQ(code.Patch(), 0);
    Clocks clocks;  // declared before `exec`: the last calls may come while it is being detached
    RunningExec exec;
    ASSERT_EQ(StartESystemThreads(kStandardNormalSystem), kNoErr);
    // The two fields are volatile because this thread polls `ended` while an engine thread runs
    // the code.
    struct Data { volatile int left, ended; int mode; };
    ClumpSpace<Data, 1> space;
    space.data = {1000, 0, kHRTimeNs};
    DataSpaceResultTableEntry results[2];
    space.header.profilerResults = results;
    ProfStats stats;
    // Clocks are indexed by element, so the vector has to reach as far as the first clump.
    stats.clocks.resize(kQEFirstClump + 1);
    space.header.profile = &stats;
    space.clumps[0].resumePoint = code.Routine("Profiled");
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&clocks), kNoErr);
    EnqPrRunQ(kStandardNormalSystem, &space.clumps[0]);
    while (!space.data.ended)
        ThSleep(1);
    // The code sets `ended` while its clump is still running. Results and clocks are only read
    // once the data space is idle.
    WaitForDataSpaceIdle(&space.header);
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&clocks), kNoErr);
    SwitchKQClock(&space.clumps[0], nullptr);
    EXPECT_EQ((std::vector{results[0].count, results[1].count}), (std::vector<uint64_t>{1000, 2000}));
    EXPECT_EQ((std::vector{results[1].node, results[1].tag}), (std::vector{1u, GeneratedCodeProfiler::kResultTag}));
    EXPECT_GT(HRTimeToSeconds(&results[0].accumulated), 0);
    // The second node is counted 2000 times, but no time is charged to it.
    EXPECT_EQ(HRTimeToSeconds(&results[1].accumulated), 0);
    const double own = HRTimeToSeconds(&stats.clocks[kQEFirstClump].own);
    EXPECT_TRUE(own > 0 && own < 1e6) << own;  // not the time since 1970
}
