/*
 * Tests what GetDebuggee() does for a debugger: marks on nodes, the pauses they cause, and steps
 * into and out of called units. Most tests start a DebuggedKQ, change its marks through the
 * debuggee and read them back with Flags(), while the Debugger below keeps a record of each pause.
 * Running units use the same marks and caller links, so several tests let a second thread play the
 * unit until isOver is set, while the main thread looks for wrong results. The last test runs
 * loaded code on the real queue.
 */
#include "exec/ClumpCode.h"
#include "exec/calls/SubrCalls.h"
#include "exec/calls/Turns.h"
#include "exec/dataspace/TableCheck.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/UnitRun.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/EContext.h"
#include "components/IDebugger.h"
#include "components/IJQMain.h"
#include "support/DebugLines.h"
#include "support/DebuggedKQ.h"
#include "support/LoadedCode.h"
#include "support/RunningExec.h"
#include <deque>
#include <mutex>
#include <thread>

namespace {

// Records the calls that it gets. On request it releases a paused clump at once, before the pausing thread has returned.
struct Debugger : IDebugger {
    explicit Debugger(TestKQ& unit) : unit(unit) { unit.debugger = this; }

    void SingleNodeExecEvent(const SingleNodeExecRec& record) override
    {
        records.push_back(record);
        if (firesAtOnce)
            (void)GetDebuggee()->Fire(unit.Header(), record.element);
    }
    // The comma expression fills both results and then returns calledBy as a bool. Without a
    // caller the answer is false, though node still becomes 2.
    bool GetCallerNIdx(Gexon** caller, int32_t* node) const override { return *caller = calledBy, *node = 2, calledBy; }
    MgErr KQInitProcStage(int32_t count) override { return nodes = count, err; }

    TestKQ& unit;
    std::vector<SingleNodeExecRec> records;
    Gexon* calledBy = nullptr;
    int32_t nodes = -1;
    MgErr err = kNoErr;
    bool firesAtOnce = false;
};

// Acts as the IJQMain component while it lives and keeps three words of each event. The destructor
// withdraws it, or the component pointer would outlast the object.
struct PostedCalls : IJQMain {
    PostedCalls() { Component<IJQMain>::Provide(this); }
    ~PostedCalls() { Component<IJQMain>::Provide(nullptr); }
    MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], int32_t) override
    {
        posted.push_back({uint32_t(code), args[3], args[4]});
        return kNoErr;
    }
    std::vector<std::vector<uint32_t>> posted;
};

}  // namespace

TEST(Debuggee, ChangesOnlyNodesThatExist)
{
    DebuggedKQ unit;
    DSHeader* const header = unit.Start();
    // The lists are the wanted flags of nodes 0 to 3. Here -1 marks nodes 1 to 3 but not node 0,
    // while 0, -5, 4 and INT32_MAX change nothing. Node 2 alone gives {0, 0, 8, 0}.
    struct { const char* name; int32_t node; std::vector<int32_t> flags; } const cases[] = {
        {"one", 2, {0, 0, 8, 0}}, {"all", -1, {0, 8, 8, 8}}, {"none", 0, {0, 0, 0, 0}}, {"negative", -5, {0, 0, 0, 0}},
        {"beyond", 4, {0, 0, 0, 0}}, {"far beyond", INT32_MAX, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        GetDebuggee()->ChangeNodeDebugSettings(header, c.node, kNodeSignalBreak, true);
        for (int32_t node = 0; node < unit.kNodes; node++)
            EXPECT_EQ(unit.Flags(node), c.flags[node]) << c.name << " " << node;
        GetDebuggee()->ChangeNodeDebugSettings(header, -1, NodeDebugFlags(0xFF), false);
    }
    // Execution calls the debugger only for units with a mark of their own.
    EXPECT_FALSE(header->hookFlags & kHookDebug);
    GetDebuggee()->ChangeNodeDebugSettings(header, -1, kNodeStep, true);
    EXPECT_TRUE(header->hookFlags & kHookDebug);
}

TEST(Debuggee, ClonesTakeOverBreakPointsAlone)
{
    DebuggedKQ unit, clone;
    const uint8_t flags[] = {0, 0xFF, kNodeBreak, kNodeStep};
    DebugLines reports;
    // A table for 3 nodes doesn't fit a unit with 4, so it is refused with a warning and node 1
    // stays at 0.
    GetDebuggee()->LoadSStepFlags(unit.Start(), 3, flags);
    EXPECT_EQ(unit.Flags(1), 0);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarn, "dsp->nHiliteTableEntries == nNodes"}}));
    GetDebuggee()->LoadSStepFlags(unit.Header(), 4, flags);
    EXPECT_EQ(GetDebuggee()->RemoveBreakPoints(unit.Header()), 2);
    // This mark shows that the copy replaces the clone's flags instead of adding to them: node 3
    // ends at 0. Of the 0xFF loaded for node 1, only 0x10 and 0x08 arrive, together 0x18.
    GetDebuggee()->ChangeNodeDebugSettings(clone.Start(), 3, kNodeHilite, true);
    GetDebuggee()->CopyHiliteTableInfo(clone.Header(), unit.Header());
    EXPECT_EQ((std::vector{clone.Flags(1), clone.Flags(2), clone.Flags(3)}), (std::vector{0x18, 0x10, 0}));
}

TEST(Debuggee, FindsTheTablesOfTheInitialisationBlock)
{
    DebuggedKQ unit;
    Debugger debugger(unit);
    // The 16 bytes hold one int32_t for each of four nodes. The list below swaps nodes 1 and 3, so
    // the mark set on node 1 must turn up in entries[3].
    const int32_t index = unit.AddTable(16);
    unit.Init().debugIndexPlace = index;
    int32_t* const places = static_cast<int32_t*>(DSEntryData(unit.dataSpace, unit.Init().debugIndexPlace));
    std::copy_n(std::initializer_list<int32_t>{0, 3, 2, 1}.begin(), 4, places);
    DSHeader* const header = unit.Start();
    EXPECT_EQ(debugger.nodes, 4);
    GetDebuggee()->ChangeNodeDebugSettings(header, 1, kNodeBreak, true);
    EXPECT_EQ(header->debugTable->entries[3][5], kNodeBreak);
}

TEST(Debuggee, HasItsTablesCheckedWithTheOthers)
{
    struct { const char* name; void (*damage)(DebuggedKQ&); } const cases[] = {
        {"many nodes", [](DebuggedKQ& unit) { unit.Init().debugNodeCount = 0x20000000; }},
        {"negative", [](DebuggedKQ& unit) { unit.Init().debugNodeCount = -1; }},
        {"no such place", [](DebuggedKQ& unit) { unit.Init().debugTablePlace = 99; }},
        {"many start nodes", [](DebuggedKQ& unit) { unit.Init().startNodeCount = 1000000; }},
        {"index outside", [](DebuggedKQ& unit) {
             // The 16 bytes hold four indices, and 0 to 3 are valid, so the 4 stored below points
             // just past the last entry.
             const int32_t place = unit.AddTable(16);
             unit.Init().debugIndexPlace = place;
             static_cast<int32_t*>(DSEntryData(unit.dataSpace, place))[2] = 4;
         }},
    };
    for (const auto& c : cases) {
        DebugLines reports;
        DebuggedKQ unit;
        EXPECT_EQ(FindMisfit(unit.dataSpace), "") << c.name;
        c.damage(unit);
        EXPECT_NE(FindMisfit(unit.dataSpace), "") << c.name;
    }
}

TEST(Debuggee, PausesWhereTheMarksSaySo)
{
    // Each row gives the stage and the flags of node 2, then the flags left and the expected
    // record. A temporary break point at stage 0 pauses and is taken off, leaving kNodeHilite. At
    // stage 2 the same mark doesn't pause but becomes kNodePauseLater, which pauses once at stage
    // 0 and is then gone. Highlighting also returns true and sends a record, but with 0 stops.
    const struct {
        const char* name;
        uint32_t stage;
        uint8_t flags, left;
        bool pauses;
        int32_t step, node, stops, breaks;
    } cases[] = {
        {"nothing", 0, 0, 0, false, 0, 0, 0, 0},
        {"a step reports its own node", 0, kNodeStep, kNodeStep, true, 1, 9, 1, 0},
        {"highlighting", 0, kNodeHilite, kNodeHilite, true, 0, 0, 0, 0},
        {"a break point remains", 0, kNodeBreak, kNodeBreak, true, 0x10, 9, 1, 0x10},
        {"a temporary break point is removed", 0, kNodeTempBreak | kNodeHilite, kNodeHilite, true, 4, 9, 1, 4},
        {"a wire's break point, at the node's start", 0, kNodeSignalBreak, kNodeSignalBreak, false, 0, 0, 0, 0},
        {"a wire's break point, when the wire has its value", 1, kNodeSignalBreak, kNodeSignalBreak, true, 0, 2, 1, 8},
        {"a delayed pause, too early", 1, kNodePauseLater, kNodePauseLater, false, 0, 0, 0, 0},
        {"a break point behind the node is delayed", 2, kNodeTempBreak, kNodePauseLater, false, 0, 0, 0, 0},
        {"a delayed pause comes once", 0, kNodePauseLater, 0, true, 0x40, 9, 1, 0x40},
        {"highlighting behind the node", 2, kNodeHilite, kNodeHilite, true, 0, 0, 0, 0},
    };
    DebuggedKQ unit;
    Debugger debugger(unit);
    QElement& clump = unit.Start()->clumps[0];
    for (const auto& c : cases) {
        debugger.records.clear();
        const uint8_t flags[] = {0, 0, c.flags, 0};
        GetDebuggee()->LoadSStepFlags(unit.Header(), 4, flags);
        SStepArgs args{};
        args.stage = c.stage;
        args.node = 2;
        args.nodeToReport = 9;
        EXPECT_EQ(GetDebuggee()->SingleNodeExec(&clump, &args), c.pauses) << c.name;
        EXPECT_EQ(unit.Flags(2), c.left) << c.name;
        ASSERT_EQ(debugger.records.size(), size_t(c.pauses)) << c.name;
        if (!c.pauses)
            continue;
        const SingleNodeExecRec& record = debugger.records[0];
        // The record has the flags from before the call: for the temporary break point it still
        // shows both bits, while Flags(2) has lost one.
        EXPECT_EQ((std::vector{record.step, record.node, record.stops, record.breaks, record.nodeFlags}),
                  (std::vector<int32_t>{c.step, c.node, c.stops, c.breaks, c.flags})) << c.name;
        EXPECT_EQ(record.element, uint32_t(kQEFirstClump));
    }
}

TEST(Debuggee, StepsIntoAndOutOfACalledUnit)
{
    PostedCalls calls;
    DebuggedKQ callee, caller;
    caller.serverID = 77;
    caller.Start();
    KQParamTable call{};
    call.callerNode = 2;
    QElement& clump = caller.Header()->clumps[0];
    clump.paramTable = caller.Header()->paramTable = &call;
    callee.Init().startNodeCount = 2;
    DSHeader* const header = callee.Start();
    static_cast<int32_t*>(header->startNodes)[0] = 1;
    static_cast<int32_t*>(header->startNodes)[1] = 3;
    header->entry.caller = &clump;

    GetDebuggee()->SubKQStartUpStage(header);
    EXPECT_TRUE(calls.posted.empty() && !callee.Flags(1));
    GetDebuggee()->SetOpenFPWhenSteppedIn(caller.Header(), 2);
    GetDebuggee()->ChangeNodeDebugSettings(caller.Header(), 2, kNodeStep, true);
    // With the wish and the step mark set, the start is posted and the callee's start nodes are
    // marked: node 1 gets 0x40 and node 3 gets 4. Node 2 isn't in startNodes and stays at 0.
    GetDebuggee()->SubKQStartUpStage(header);
    EXPECT_EQ((std::vector{callee.Flags(1), callee.Flags(2), callee.Flags(3)}), (std::vector{0x40, 0, 4}));
    GetDebuggee()->ChangeNodeDebugSettings(caller.Header(), 2, kNodeStep, false);
    GetDebuggee()->SubKQFinishStage(header);  // reports the end, as the beginning was reported
    EXPECT_EQ(calls.posted, (std::vector<std::vector<uint32_t>>{{10, 2, 1}, {10, 2, 0}}));

    std::vector<std::pair<uint32_t, int32_t>> callers;
    GetDebuggee()->GetKQCallStack(header, callers);
    EXPECT_EQ(callers, (std::vector<std::pair<uint32_t, int32_t>>{{77, 2}}));

    Debugger debugger(callee);
    // The debugger's GetCallerNIdx decides here, not header->entry.caller. While calledBy is null
    // nothing is marked although the link is set; once it names the caller, node 2 gets its break
    // point.
    GetDebuggee()->SetTmpBreakPtAtCallerNIdx(header);
    EXPECT_EQ(caller.Flags(2), 0);
    debugger.calledBy = caller.Unit();
    GetDebuggee()->SetTmpBreakPtAtCallerNIdx(header);
    EXPECT_EQ(caller.Flags(2), kNodeTempBreak);
    // These links are cut while their targets exist, because call is destroyed before both units,
    // and caller before callee.
    header->entry.caller = nullptr;
    caller.Header()->paramTable = nullptr;
}

// The debugger looks for callers on the main thread, while calls begin and end on other threads.
TEST(Debuggee, FindsCallersThatLeaveAtAnyMoment)
{
    DebuggedKQ callee, caller;
    caller.serverID = 77;
    KQParamTable call{};
    call.callerNode = 2;
    QElement* const clump = &caller.Start()->clumps[0];
    clump->paramTable = &call;
    DSHeader* const header = callee.Start();
    std::atomic<bool> isOver = false;
    // Only the link comes and goes; the clump and the call record live on. A reader must load the
    // link once and keep that value, since a second load may give null.
    std::thread calls([&] {
        while (!isOver)
            for (QElement* const calling : {clump, static_cast<QElement*>(nullptr)})
                __atomic_store_n(&header->entry.caller, calling, __ATOMIC_RELEASE);
    });
    for (int32_t i = 0; i < 50000; i++) {
        Gexon* unit = nullptr;
        int32_t node = 0;
        const bool isCalled = GetDebuggee()->GetCallerNIdx(header, &unit, &node);
        ASSERT_TRUE(isCalled ? unit == caller.Unit() && node == 2 : !unit && !node);
        std::vector<std::pair<uint32_t, int32_t>> callers;
        GetDebuggee()->GetKQCallStack(header, callers);
        ASSERT_TRUE(callers.empty() || callers == (std::vector<std::pair<uint32_t, int32_t>>{{77, 2}}));
    }
    isOver = true;
    calls.join();
    header->entry.caller = nullptr;
}

// The mark that makes execution call the debugger shares a word with others, which the running unit changes at the same time.
TEST(Debuggee, LosesNoMarkToARunningUnit)
{
    PostedCalls calls;
    DebuggedKQ unit;
    DSHeader* const header = unit.Start();
    std::atomic<bool> isOver = false;
    // Switches a neighbouring bit of hookFlags. If either side loaded, changed and stored the word
    // without an atomic operation, it could write back an old kHookDebug.
    std::thread run([&] {
        for (bool starts = true; !isOver; starts = !starts)
            DSSetHook(header, kHookSubKQStarted, starts);
    });
    int32_t lost = 0;
    for (int32_t i = 0; i < 50000; i++) {
        GetDebuggee()->ChangeNodeDebugSettings(header, 1, kNodeBreak, i & 1);
        lost += bool(header->hookFlags & kHookDebug) != bool(i & 1);
    }
    isOver = true;
    run.join();
    EXPECT_EQ(lost, 0);
}

// A debugger leaves just as a node ends. The next debugger must not find a break there.
TEST(Debuggee, KeepsNoBreakOfMarksThatGoAsTheirNodeEnds)
{
    DebuggedKQ unit;
    Debugger debugger(unit);
    QElement* const clump = &unit.Start()->clumps[0];
    std::atomic<bool> isOver = false;
    // At stage 2 a break mark can turn into kNodePauseLater. If the main thread clears the marks
    // between this thread's look and its store, the store must not bring one back.
    std::thread run([&] {
        SStepArgs args{};
        args.stage = 2;
        args.node = 2;
        while (!isOver)
            (void)GetDebuggee()->SingleNodeExec(clump, &args);
    });
    int32_t left = 0;
    for (int32_t i = 0; i < 50000; i++) {
        GetDebuggee()->ChangeNodeDebugSettings(unit.Header(), 2, kNodeSignalBreak, true);
        GetDebuggee()->ChangeNodeDebugSettings(unit.Header(), 2, NodeDebugFlags(0xFF), false);
        // The other thread's store may come shortly after the clearing, so a single look could
        // miss it. The look after the join covers the final round.
        for (int32_t looks = 0; looks < 10; looks++)
            left += unit.Flags(2) != 0;
    }
    isOver = true;
    run.join();
    EXPECT_EQ(left + unit.Flags(2), 0);
}

// The running call clears its own wish to pause at the same moment. The debugger's wish to step into it must remain.
TEST(Debuggee, KeepsWishesToStepIntoARunningCall)
{
    DebuggedKQ callee, caller;
    KQParamTable call{};
    call.callerNode = 2;
    QElement* const clump = &caller.Start()->clumps[0];
    clump->paramTable = caller.Header()->paramTable = &call;
    DSHeader* const header = callee.Start();
    header->entry.caller = clump;
    std::atomic<bool> isOver = false;
    std::thread run([&] {
        while (!isOver)
            (void)ApplyCallerOptions(header);
    });
    int32_t lost = 0;
    for (int32_t i = 0; i < 50000; i++) {
        GetDebuggee()->SetOpenFPWhenSteppedIn(caller.Header(), 2);
        // Both directions count as lost: a wish gone right after it was set, and one still there
        // after ForgetStepsInto.
        lost += !(__atomic_load_n(&call.flags, __ATOMIC_RELAXED) & kCallPausesAtStart);
        GetDebuggee()->ForgetStepsInto(caller.Header());
        lost += __atomic_load_n(&call.flags, __ATOMIC_RELAXED) & kCallPausesAtStart ? 1 : 0;
    }
    isOver = true;
    run.join();
    EXPECT_EQ(lost, 0);
    header->entry.caller = nullptr;
    caller.Header()->paramTable = nullptr;
}

namespace {

// The loaded code reaches this through header->variableStore, so the order and types of the fields
// must match what it expects. The volatile makes the waiting loop read ended anew each time.
struct StepData { void* engine; SStepArgs* args; volatile int nodes, ended; };

}  // namespace

// Compiled code stops at each of its three nodes, and goes on when the debugger releases it.
TEST(Debuggee, HoldsCompiledCodeAtItsNodes)
{
    LoadedCode code(CodeBlock::Load(CODE_BLOCKS "/stepping.code"));
    ASSERT_EQ(code.Patch(), 0);
    RunningExec exec;
    ASSERT_EQ(StartESystemThreads(kStandardNormalSystem), kNoErr);
    DebuggedKQ unit;
    Debugger debugger(unit);
    // Nothing else here fires the clump, so without this the first pause would last and the
    // waiting loop would never end.
    debugger.firesAtOnce = true;
    DSHeader* const header = unit.Start();
    header->codeBase = static_cast<uint8_t*>(code.Routine("Node"));
    SStepArgs args{};
    args.node = 2;
    StepData data = {reinterpret_cast<void*>(Skidoodle), &args, 0, 0};
    header->variableStore = &data;
    GetDebuggee()->ChangeNodeDebugSettings(header, 2, kNodeStep, true);
    header->clumps[0].resumePoint = code.Routine("BeforeNode");
    EnqPrRunQ(kStandardNormalSystem, &header->clumps[0]);
    while (!data.ended)
        ThSleep(1);
    // The code may set ended before its clump has finished. Because data and args lie on this
    // stack, the unit must be idle before they go.
    WaitForDataSpaceIdle(header);
    EXPECT_EQ(debugger.records.size(), 3u);
    header->codeBase = nullptr;
}
