// Program code that can be stopped at its nodes, and what panels and probes see of it.
#include "components/IDebugger.h"
#include "components/IProbeRuntime.h"
#include "components/IRemotePanel.h"
#include "components/PostWork.h"
#include "core/memory/AutoDeletor.h"
#include "engine/support/RunningEngine.h"
#include "exec/charts/StripChart.h"
#include "exec/dataspace/CProcs.h"
#include "exec/debugging/Debuggee.h"
#include "exec/interfaces/IDebuggee.h"
#include "server/members/Members.h"
#include "server/refs/KQRef.h"
#include "services/probes/ProbeSupport.h"
#include "text/strings/LString.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/KQDataSpace.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <atomic>
#include <malloc.h>
#include <random>

namespace {

// Holds each clump that reaches a marked node until the test releases it.
class Holder : public IDebugger {
public:
    // The element is stored before the node, because the test polls the node alone: once Node() is
    // not 0, m_element already belongs to the same stop.
    void SingleNodeExecEvent(const SingleNodeExecRec& record) override
    {
        m_element = record.element;
        m_node = record.node;
    }
    int32_t Node() const { return m_node; }
    // The node is cleared before the element is fired. In the other order the clump could reach
    // its next mark first, and the late 0 would erase that stop, so HeldAt would wait for a unit
    // that stays held.
    void LetGo(Gexon* unit)
    {
        m_node = 0;
        EXPECT_EQ(GetDebuggee()->Fire(unit->m_execution.dataBlock->Header(), m_element), 0);
    }

private:
    // Handed back to Fire as it came in the record. It has a meaning only while m_node is not 0.
    std::atomic<uint32_t> m_element = 0;
    std::atomic<int32_t> m_node = 0;  // the last word of the record
};

// The unit's m_debugger owns the holder, and the raw pointer kept here only borrows it, so it must
// not be used once the unit is removed or gets another debugger.
struct WatchedUnit {
    explicit WatchedUnit(Gexon* loaded) : unit(loaded), holder(new Holder) { unit->m_debugger.Replace(std::unique_ptr<IDebugger>(holder)); }
    DSHeader* Header() const { return unit->m_execution.dataBlock->Header(); }
    // A node of -1 names no single node: after Mark(-1, kNodeStep) the unit is held at one node
    // after another.
    void Mark(int32_t node, uint8_t flags, bool on = true) const { GetDebuggee()->ChangeNodeDebugSettings(Header(), node, NodeDebugFlags(flags), on); }

    Gexon* const unit;
    Holder* const holder;
};

class StopsRunTest : public RunningEngine {
protected:
    // Returns the node at which the unit is held next, or 0 if the run is over.
    static int32_t HeldAt(const WatchedUnit& watched)
    {
        // The second condition ends the wait for a run that meets no more marks. A held unit is
        // still active, so it is told from a finished one by its node, and 0 is free to mean
        // "over" because the nodes used here start at 2.
        RunUntil([&] { return watched.holder->Node() || !IsActive(watched.unit); });
        return watched.holder->Node();
    }
    static int32_t GoOn(const WatchedUnit& watched)
    {
        watched.holder->LetGo(watched.unit);
        return HeldAt(watched);
    }
    // ASSERT_EQ needs a function that returns void, and on failure it leaves just this function,
    // not the test that called it.
    static void Run(const WatchedUnit& watched) { ASSERT_EQ(ContextRunKQ(watched.unit, 0, false, 0), kNoErr); }
};

// The program computes (left + right) * 2. The tests never set kRight, and their results show that
// it holds 2: a left of 40 gives 84, a left of 1 gives 6.
enum StepsTerminal : int32_t { kLeft, kRight, kStepsResult };
// The numbers are 2, 3 and 4, but they are not the order of execution: the doubling call, 4, runs
// before the result is shown at 3.
enum StepsNode : int32_t { kSumNode = 2, kShowNode, kDoubleNode };

}  // namespace

TEST_F(StopsRunTest, StepsFromNodeToNode)
{
    const WatchedUnit callee(Load("doubles.kq")), steps(Load("steps.kq"));
    Set(steps.unit, kLeft, 40);
    steps.Mark(-1, kNodeStep);
    Run(steps);
    EXPECT_EQ(HeldAt(steps), kSumNode);
    // The sum has now run and the call has not, so the wire between them holds its value while the
    // unit stands still.
    EXPECT_EQ(GoOn(steps), kDoubleNode);
    TDR type;
    // Signal 1 is the wire behind the sum. The type is checked before the cast, since the pointer
    // itself says nothing about what it points to; the value is 40 + 2 = 42.
    const void* const total = GetSignalDataPtr(1, steps.unit->m_execution.dataBlock, &type, nullptr);
    ASSERT_TRUE(total && type == GetiL());
    EXPECT_EQ(*static_cast<const int32_t*>(total), 42);
    EXPECT_EQ(GoOn(steps), kShowNode);
    EXPECT_EQ(GoOn(steps), 0);
    EXPECT_EQ(Get(steps.unit, kStepsResult), 84);
    RemoveUnit(steps.unit);
}

TEST_F(StopsRunTest, StepsIntoACallAndOutOfIt)
{
    const WatchedUnit callee(Load("doubles.kq")), steps(Load("steps.kq"));
    // A break at the call alone lets the sum run without a stop.
    steps.Mark(kDoubleNode, kNodeBreak);
    Run(steps);
    ASSERT_EQ(HeldAt(steps), kDoubleNode);
    // The marks are changed while the unit is held, so that they are in place before the clump
    // moves on: the break goes, stepping comes.
    steps.Mark(kDoubleNode, kNodeBreak, false);
    steps.Mark(-1, kNodeStep);
    GetDebuggee()->SetOpenFPWhenSteppedIn(steps.Header(), kDoubleNode);
    steps.holder->LetGo(steps.unit);
    // The wait is on the callee's holder, because each unit reports its stops to its own debugger.
    // The caller's holder stays at 0 during the call.
    RunUntil([&] { return callee.holder->Node(); });
    Gexon* caller = nullptr;
    int32_t node = 0;
    // The callee's header leads back to the unit and the node that called it, here steps.kq and
    // node 4.
    EXPECT_TRUE(GetDebuggee()->GetCallerNIdx(callee.Header(), &caller, &node));
    EXPECT_EQ(caller, steps.unit);
    EXPECT_EQ(node, kDoubleNode);

    // Stepping is switched off again, so the temporary break is the one mark left in the caller.
    // It holds the same node 4 a second time, now that the callee has returned.
    steps.Mark(-1, kNodeStep, false);
    steps.Mark(kDoubleNode, kNodeTempBreak);
    callee.holder->LetGo(callee.unit);
    EXPECT_EQ(HeldAt(steps), kDoubleNode);  // behind the call
    EXPECT_EQ(GoOn(steps), 0);
    // No input was set, so this is (1 + 2) * 2 from the values the unit was loaded with.
    EXPECT_EQ(Get(steps.unit, kStepsResult), 6);
    RemoveUnit(steps.unit);
}

TEST_F(StopsRunTest, EndsAtANodeWhenItIsReset)
{
    Load("doubles.kq");
    const WatchedUnit steps(Load("steps.kq"));
    steps.Mark(kSumNode, kNodeBreak);
    Run(steps);
    ASSERT_EQ(HeldAt(steps), kSumNode);
    // The reset succeeds while the clump is still held, but the run can end only after the clump
    // is let go. GoOn then finds no further stop, and the result stays 0 since the node that shows
    // it was never reached.
    ASSERT_EQ(ContextResetKQ(steps.unit->m_execution.dataBlock, 0), kNoErr);
    EXPECT_EQ(GoOn(steps), 0);
    EXPECT_EQ(Get(steps.unit, kStepsResult), 0);
    RemoveUnit(steps.unit);
}

// No client shows the panel, so that the call goes on at once.
struct Panels : IRemotePanel {
    // The comma operator counts the call first and then yields false as the answer.
    bool OpenSubPanel(Gexon*, QElement*, uint32_t) override { return opened++, false; }
    bool CloseSubPanel(Gexon*, QElement*) override { return closed++, false; }
    int32_t opened = 0, closed = 0;
};

TEST_F(StopsRunTest, DrawsAndOpensPanels)
{
    // The real component is noted here and put back at the end, because the replacement lives on
    // this test's stack and must not stay provided after it.
    IRemotePanel& real = Component<IRemotePanel>::Get();
    Panels panels;
    Component<IRemotePanel>::Provide(&panels);
    Load("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    // The second run shows that the chart keeps counting across runs: the total is 5 after the
    // first and 10 after the second.
    for (int32_t runs = 1; runs <= 2; runs++) {
        RunToEnd(unit);
        DSHeader* const header = unit->m_execution.dataBlock->Header();
        ChartGroup* const group = FindChartGroup(header, 1);
        ASSERT_TRUE(group);
        const StripChart* const chart = ChartAt(header, group->Entries()[0].offset);
        EXPECT_TRUE(chart->lock);
        EXPECT_EQ(chart->update.total, 5 * runs);
        // The buffer is a handle, so it is dereferenced once before the offset to the data is
        // added. Index 4 is the fifth value, which is 25.0 after either run.
        EXPECT_EQ(reinterpret_cast<const double*>(*chart->update.buffer + chart->dataOffset)[4], 25.0);
    }
    EXPECT_EQ(Get<double>(unit, 1), 25.0);
    // Two runs with five calls each.
    EXPECT_EQ(panels.opened, 10);
    Component<IRemotePanel>::Provide(&real);
    RemoveUnit(unit);
}

TEST_F(StopsRunTest, OpensThePanelOfAUnitThatSaysSo)
{
    IRemotePanel& real = Component<IRemotePanel>::Get();
    Panels panels;
    Component<IRemotePanel>::Provide(&panels);
    Gexon* const callee = Load("doubles.kq");
    Gexon* const unit = Load("steps.kq");
    RunToEnd(unit);
    EXPECT_EQ(panels.opened, 0);
    // Only the callee is changed. The caller stays as it was loaded, yet its one call now opens
    // the panel, which takes the count from 0 to 1.
    callee->m_persistFlags1 |= kKQShowsPanelWhenCalled;
    UpdatePanelFlags(callee);
    RunToEnd(unit);
    EXPECT_EQ(panels.opened, 1);
    Component<IRemotePanel>::Provide(&real);
    RemoveUnit(unit);
}

// The panel closes also if only the caller has asked to open it.
TEST_F(StopsRunTest, ClosesThePanelOfAUnitThatSaysSo)
{
    IRemotePanel& real = Component<IRemotePanel>::Get();
    Panels panels;
    Component<IRemotePanel>::Provide(&panels);
    Gexon* const callee = Load("doubles.kq");
    Gexon* const unit = Load("draws.kq");
    Set(unit, 0, 1);  // one call
    RunToEnd(unit);   // after a run, the unit's calls are listed
    KQParamTable* call = unit->m_execution.dataBlock->Header()->paramTable;
    // The calls form a linked list that ends in null. If no call carries the flag, the loop stops
    // there and the assertion below reports it.
    while (call && !(call->flags & kCallOpensPanel))
        call = call->next;
    ASSERT_TRUE(call);
    call->flags &= ~kCallOpensPanel;  // with this flag the call would close the panel, too
    for (const bool closes : {false, true}) {
        callee->m_persistFlags1 = closes ? callee->m_persistFlags1 | kKQClosesPanelAfterCall : callee->m_persistFlags1 & ~kKQClosesPanelAfterCall;
        UpdatePanelFlags(callee);
        // Assigning in place sets both counts to 0 and keeps the address that the component was
        // given.
        panels = {};
        RunToEnd(unit);
        // The opening is expected in both rounds, although the flag was cleared in the call's
        // entry. Only the closing follows the callee's flag.
        EXPECT_EQ(panels.opened, 1);
        EXPECT_EQ(panels.closed, closes);
    }
    Component<IRemotePanel>::Provide(&real);
    RemoveUnit(unit);
}

// Programs can be stopped at any moment, whatever they wait for.
TEST_F(StopsRunTest, EndsProgramsThatWait)
{
    // These programs are put in place as files, since the cases below name them by path and open
    // them while running.
    for (const char* const opened : {"tally.kq", "relay.kq", "sum.kq"})
        Place(opened);
    // Where opens is not null, the path goes into terminal 0 before the runs.
    const struct { const char* unit; const char* opens; } cases[] = {
        {"exchange.kq", nullptr}, {"announce.kq", nullptr}, {"shared.kq", nullptr}, {"byref.kq", "/c/tally.kq"}, {"runbyref.kq", "/c/relay.kq"}, {"picks.kq", "/c/sum.kq"}};
    for (const auto& c : cases) {
        Gexon* const unit = Load(c.unit);
        LStrHandle file = nullptr;
        if (c.opens) {
            ASSERT_EQ(CToLHStr(c.opens, &file), kNoErr);
            Set(unit, 0, file);
        }
        // Each round stops the program a little later, to meet it in different waits. With steps
        // at 0 the first check already ends the wait; with 3 the condition fails three times and
        // holds at the fourth check, unless the program ends sooner.
        for (int32_t steps = 0; steps < 20; steps++) {
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr) << c.unit;
            int32_t left = steps;
            RunUntil([&] { return left-- <= 0 || !IsActive(unit); });
            (void)ContextResetKQ(unit->m_execution.dataBlock, 0);  // unless it has ended
            // The reset may return before the run is over, and the next round must not start the
            // unit while it is still active.
            RunUntil([&] { return !IsActive(unit); });
        }
        DSDisposeHandle(file);
        RemoveUnit(unit);
        // A program that was opened by path may go a little after its opener, so its end is
        // awaited before the references are counted. Cases that open nothing pass at once.
        RunUntil([&] { return !c.opens || !Find(c.opens); });
        // Stopping a run at any point must give back each reference it held; checking per case
        // shows which program kept one.
        EXPECT_EQ(gKQRefJar.Size(), 0) << c.unit;
    }
}

// -- Probes

TEST_F(StopsRunTest, LoadsProbes)
{
    Gexon* const probe = Load("probe.kq");
    EXPECT_EQ(probe->Kind(), 1);
    RemoveUnit(probe);
}

namespace {

// SetUp gives each test a fresh steps.kq with its callee loaded first. Removing it is left to the
// test, because several tests need to choose the moment.
class ProbesRunTest : public StopsRunTest {
protected:
    void SetUp() override
    {
        StopsRunTest::SetUp();
        Load("doubles.kq");
        m_steps = Load("steps.kq");
    }
    static IProbeRuntime& Probes() { return Component<IProbeRuntime>::Get(); }
    DataSpace* Space() const { return m_steps->m_execution.dataBlock; }
    // Waits for the end of the run, so it suits only probes that let the program go by themselves.
    void RunWith(int32_t left)
    {
        Set(m_steps, kLeft, left);
        RunToEnd(m_steps);
    }
    // Puts the probe on a wire, and runs the program until the probe holds it there.
    void StartUntilHeldBy(Gexon* probe)
    {
        // Clearing the result lets ExpectEnd tell a run that was stopped, 0, from one that went
        // through, 84, even if an earlier run left its value.
        Set(m_steps, kStepsResult, 0);
        Set(m_steps, kLeft, 40);
        ASSERT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 1), kNoErr);
        const DSHeader* const header = probe->m_execution.dataBlock->Header();
        EXPECT_EQ(header->probedElement, nullptr);
        ASSERT_EQ(ContextRunKQ(m_steps, 0, false, 0), kNoErr);
        // The engine may set this field on another thread, so it is read atomically; a plain read
        // in a waiting loop would be a data race.
        RunUntil([&] { return __atomic_load_n(&header->probedElement, __ATOMIC_ACQUIRE); });
    }
    void ExpectEnd(int32_t result)
    {
        RunUntil([this] { return !IsActive(m_steps); });
        EXPECT_EQ(Get(m_steps, kStepsResult), result);
    }
    // As a host does that may attach the probe again.
    static void TakeOff(Gexon* probe) { Probes().UnhookProbe(probe, IProbeRuntime::kTimeToEndMs); }
    // The word is a plain signal to the probe's first clump and publishes no other data, so
    // relaxed order is enough.
    static void LetEnd(Gexon* probe) { __atomic_store_n(&probe->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED); }
    static void SetTrue(bool* isHandled) { *isHandled = true; }
    enum PreparesUntil : uint32_t { kMayEnd = 1, kEndsIfStopped = 2 };
    static void LetGetReady(Gexon* probe, PreparesUntil until = kMayEnd)
    {
        __atomic_store_n(&probe->m_execution.dataBlock->Header()->entry.callee.codeWord, until, __ATOMIC_RELAXED);
    }
    static void GiveBackAndLetGetReady(uint32_t ref, Gexon* probe)
    {
        // The reference goes first. Once the probe is ready, whoever waits for it must already
        // find the unit given back.
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        LetGetReady(probe);
    }
    static void TakeOffAndLetGetReady(Gexon* probe)
    {
        TakeOff(probe);
        LetGetReady(probe);
    }
    // Used as a second argument of PostWork next to StopProgramOf, which needs a probe that is
    // already preparing its run.
    static int32_t HasNotBegun(Gexon* probe) { return probe->m_execution.dataBlock->Header()->invariantElement.state == kQEIdle; }
    static void StopProgramOf(Gexon* probe)
    {
        // The program is reached through the probe's own link to the data space it watches, so the
        // probe must be hooked when this runs.
        EXPECT_EQ(ContextDoResetKQ(probe->m_probe.dataSpace->Header()->unit), kNoErr);
        LetGetReady(probe, kEndsIfStopped);
    }
    static std::string TextOf(Gexon* probe)
    {
        // The guard disposes of the string handle on return, after the characters have been
        // copied. The length comes from the string itself, as no terminator is relied on.
        const AutoDSHandle<LStrHandle> text(Get<LStrHandle>(probe, 1));
        return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))};
    }

    Gexon* m_steps = nullptr;
};

}  // namespace

TEST_F(ProbesRunTest, ShowWhatFlows)
{
    Gexon *const probe = Load("probe.kq"), *const second = Load("probe.kq", "second.kq");
    EXPECT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 3), kArgErr);  // there are two wires
    EXPECT_EQ(Probes().HookProbe(probe, Space(), 5, 1), kArgErr);
    // The first probe is hooked twice to the same wire. This is accepted and counts once: a single
    // TakeOff below removes it.
    for (Gexon* each : {probe, second, probe})
        ASSERT_EQ(Probes().HookProbe(each, Space(), kSumNode, 1), kNoErr);
    RunWith(40);
    EXPECT_EQ(Get(probe, 0), 42);
    EXPECT_EQ(TextOf(probe), "42");
    TakeOff(probe);
    RunWith(1);
    // The probe that was taken off keeps its old 42, while the one still hooked gets the new 1 + 2
    // = 3.
    EXPECT_EQ(Get(probe, 0), 42);
    EXPECT_EQ(Get(second, 0), 3);
    TakeOff(second);
    EXPECT_EQ(Space()->Header()->probeUnits, nullptr);
    // Byte 4 of a node's debug entry makes the node look for probes, so it has to be 0 again once
    // the last probe is gone.
    EXPECT_EQ(Space()->Header()->debugTable->entries[kSumNode][4], 0);
    RemoveUnit(m_steps);
}

TEST_F(ProbesRunTest, ShowWhatHasFlown)
{
    TDR type;
    ASSERT_EQ(Probes().EnableAfterProbes(m_steps), kNoErr);
    // Nothing has run yet, so there is no value to hand out although keeping is switched on.
    EXPECT_EQ(Probes().GetProbeData(1, Space(), &type), nullptr);
    RunWith(40);
    const void* const total = Probes().GetProbeData(1, Space(), &type);
    ASSERT_TRUE(total && type == GetiL());
    EXPECT_EQ(*static_cast<const int32_t*>(total), 42);
    Gexon* const probe = Load("probe.kq");
    ASSERT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 1), kNoErr);
    // The probe was hooked after the run and still shows 42 without another one: it is fed from
    // the kept value.
    EXPECT_EQ(Get(probe, 0), 42);
    Probes().DisposeAfterProbeFields(Space());
    EXPECT_EQ(Probes().GetProbeData(1, Space(), &type), nullptr);
    RemoveUnit(m_steps);
    EXPECT_FALSE(FindKQByName("probe.kq"));  // the probe is unloaded with the unit that it shows
}

TEST_F(ProbesRunTest, KeepWhatHasFlownWhenAClientSaysSo)
{
    constexpr uint32_t kProbesAfterNodes = 621;
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(m_steps, &ref, kKQRefTrusted | kKQRefAnyKind | kKQRefNoAccessCheck, nullptr, nullptr), kNoErr);
    // Switching on comes first, so that the second round proves that values are no longer handed
    // out, not merely that none were ever kept.
    for (uint8_t keeps : {1, 0}) {
        JQObjParamRec entry;
        // The entry refers to keeps by address, so the variable must live until the attribute call
        // has returned.
        InitObjParamRec(&entry, kProbesAfterNodes, &keeps, false, kClassUnit);
        VectorOutcome outcome;
        EXPECT_EQ(KQRefAttrVector(ref, {{&entry, 1}, kLocalCaller}, &outcome), kNoErr);
        EXPECT_EQ(outcome.error, kNoErr);
        RunWith(40);
        TDR type;
        EXPECT_EQ(Probes().GetProbeData(1, Space(), &type) != nullptr, keeps);
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);  // this was the last reference, so the unit is unloaded
}

// Two debuggers can look at the same wires, and the unit's data space can be made anew meanwhile.
TEST_F(ProbesRunTest, KeepWhatHasFlownForAllWhoAsk)
{
    TDR type;
    ASSERT_EQ(Probes().EnableAfterProbes(m_steps), kNoErr);
    RunWith(40);
    // A second request must not throw away the values that the first one has gathered.
    ASSERT_EQ(Probes().EnableAfterProbes(m_steps), kNoErr);
    EXPECT_TRUE(Probes().GetProbeData(1, Space(), &type));

    // The flag is set before the data space is disposed of and made anew. No one asks again
    // afterwards, yet the new data space has to keep values as well.
    m_steps->m_instrState |= kKQAfterProbesOn;
    (void)NormalKQDisposeProc(Space()->Header());
    ASSERT_EQ(NormalKQInitProc(Space()->Header()), kNoErr);
    EXPECT_TRUE(Probes().IsAfterProbesOn(m_steps));
    RunWith(40);
    EXPECT_TRUE(Probes().GetProbeData(1, Space(), &type));
    RemoveUnit(m_steps);
}

// Otherwise a clone that is made meanwhile would look for probes at each node.
TEST_F(ProbesRunTest, StayWithTheirOwnUnit)
{
    constexpr int32_t kTimesNode = 2, kProbeByte = 4;
    Gexon* const triples = Load("triples.kq");
    ASSERT_EQ(Probes().EnableAfterProbes(triples), kNoErr);
    triples->m_instrState |= kKQAfterProbesOn;
    EXPECT_NE(triples->m_execution.dataBlock->Header()->debugTable->entries[kTimesNode][kProbeByte], 0);
    // The order matters: loading watched.kq is what makes the clone of triples.kq that is then
    // read at index 0.
    Gexon* const watched = Load("watched.kq"), *const clone = triples->m_clones->At(0);
    EXPECT_EQ(clone->m_execution.dataBlock->Header()->debugTable->entries[kTimesNode][kProbeByte], 0);
    EXPECT_FALSE(Probes().IsAfterProbesOn(clone));
    RemoveUnit(watched);
    RemoveUnit(m_steps);
}

TEST_F(ProbesRunTest, LeaveTheirWireWhenTheyGo)
{
    // Both probes are removed without being unhooked first, one that only shows values and one
    // whose code can stop the program.
    for (const char* name : {"probe.kq", "limit.kq"}) {
        Gexon* const probe = Load(name);
        ASSERT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 1), kNoErr);
        RemoveUnit(probe);
        ASSERT_EQ(Space()->Header()->probeUnits, nullptr);
    }
    // A run after the removals shows that the node no longer turns to a probe that is gone.
    RunWith(1);
    RemoveUnit(m_steps);
}

TEST_F(ProbesRunTest, StopTheProgramWhereTheirCodeSaysSo)
{
    Gexon* const limit = Load("limit.kq");
    // The stop that a probe asks for reaches the same holder as a break, so no node has to be
    // marked.
    const WatchedUnit steps(m_steps);
    ASSERT_EQ(Probes().HookProbe(limit, Space(), kSumNode, 1), kNoErr);
    for (const int32_t left : {38, 39}) {
        Set(m_steps, kLeft, left);
        Run(steps);
        // For 38 the sum is 40, which is not above the limit, and the run goes through; for 39 it
        // is 41 and the unit is held at the sum.
        const int32_t stopsAt = left + 2 > 40 ? kSumNode : 0;
        ASSERT_EQ(HeldAt(steps), stopsAt) << Lines();
        if (stopsAt) {
            EXPECT_EQ(GoOn(steps), 0);
        }
        EXPECT_EQ(Get(m_steps, kStepsResult), 2 * (left + 2));
    }
    TakeOff(limit);
    // Taking the probe off also ends its role as a stopping probe and the reservation that went
    // with it.
    EXPECT_FALSE(Probes().IsSmartProbe(limit));
    EXPECT_EQ(limit->m_execution.reservedCount, 0);
    RemoveUnit(m_steps);
}

TEST_F(ProbesRunTest, HoldNobodyWhenTheyAreStopped)
{
    Gexon* const stuck = Load("stuck.kq");
    StartUntilHeldBy(stuck);
    // First way out: the waiting program is reset, so its run ends without a result.
    EXPECT_EQ(ContextResetKQ(Space(), 0), kNoErr);
    ExpectEnd(0);

    StartUntilHeldBy(stuck);
    // Second way out: the probe is taken off, and the program goes on from the sum to 84.
    TakeOff(stuck);
    ExpectEnd(84);
    RemoveUnit(m_steps);
}

// Probes are also taken off while units are being deleted: an event would find these half gone.
TEST_F(ProbesRunTest, AreTakenOffBeforeTheNextEvent)
{
    // Static, because the posted work writes through its address and runs after an unknown delay.
    // It is therefore set to false again before use.
    static bool isHandled;
    Gexon* const deaf = Load("deafprobe.kq");
    StartUntilHeldBy(deaf);
    isHandled = false;
    ASSERT_EQ(PostWork<SetTrue>({}, &isHandled), kNoErr);
    Probes().UnhookProbe(deaf);
    // The work was posted before the unhooking, so it would have run by now if the unhooking had
    // handled events while it waited.
    EXPECT_FALSE(isHandled);
    // The program is released at once, although the probe's own code still runs. The probe itself
    // stays loaded until LetEnd lets that code finish.
    ExpectEnd(84);
    EXPECT_TRUE(FindKQByName("deafprobe.kq")) << "the probe was removed although a thread still uses it";
    LetEnd(deaf);
    RunUntil([] { return !FindKQByName("deafprobe.kq"); });
    RemoveUnit(m_steps);
}

// The program goes on, and brings the next value as soon as the probe is free.
TEST_F(ProbesRunTest, CanBeDeletedWhileTheirWireIsInUse)
{
    (void)mallopt(M_PERTURB, 165);  // overwrites freed memory
    // In free run the program starts over by itself, so values keep coming down the wire while
    // probes come and go.
    m_steps->m_execution.SetKQFreeRun(true);
    ASSERT_EQ(ContextRunKQ(m_steps, 0, false, 0), kNoErr);
    for (int32_t i = 0; i < 100; i++) {
        Gexon* const limit = Load("limit.kq");
        ASSERT_EQ(Probes().HookProbe(limit, Space(), kSumNode, 1), kNoErr);
        // Between 0 and 3 idle steps pass before the removal, so it meets the probe just hooked,
        // waiting or at work.
        for (int32_t steps = i % 4; steps > 0; steps--)
            RunIdleStep(true);
        RemoveUnit(limit);
    }
    // Without this the program would never become inactive, and the wait below would not end.
    m_steps->m_execution.SetKQFreeRun(false);
    RunUntil([this] { return !IsActive(m_steps); });
    RemoveUnit(m_steps);
    (void)mallopt(M_PERTURB, 0);
}

// The probe's code prepares its runs. Meanwhile a client gives back the unit that the probe is to watch.
TEST_F(ProbesRunTest, FindTheirWireGoneOnceTheyAreReady)
{
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(m_steps, &ref, kKQRefTrusted | kKQRefReserve, nullptr, nullptr), kNoErr);
    Gexon* const probe = Load("broods.kq");
    // The work is posted beforehand because HookProbe waits for the probe to get ready, and only
    // this work makes it ready.
    ASSERT_EQ(PostWork<GiveBackAndLetGetReady>({}, ref, probe), kNoErr);
    (void)mallopt(M_PERTURB, 165);  // overwrites freed memory
    // During this call the last reference to the program is given back. Hooking still reports no
    // error, and m_steps must not be used from here on.
    EXPECT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 1), kNoErr);
    (void)mallopt(M_PERTURB, 0);
    EXPECT_FALSE(FindKQByName("steps.kq"));
    RunUntil([] { return !FindKQByName("broods.kq"); });
}

// The program waits until its probe is ready, and meanwhile a host takes the probe off the wire.
TEST_F(ProbesRunTest, LetTheirProgramGoOnWhenTheyAreTakenOffBeforeTheyAreReady)
{
    Gexon* const probe = Load("broods.kq");
    Set(m_steps, kLeft, 40);
    ASSERT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 1), kNoErr);
    // Posted before the start, since ContextRunKQ is what waits for the probe here.
    ASSERT_EQ(PostWork<TakeOffAndLetGetReady>({}, probe), kNoErr);
    EXPECT_EQ(ContextRunKQ(m_steps, 0, false, 0), kNoErr);
    ExpectEnd(84);
    RemoveUnit(m_steps);
}

TEST_F(ProbesRunTest, StopGettingReadyWithTheirProgram)
{
    Gexon* const probe = Load("broods.kq");
    ASSERT_EQ(Probes().HookProbe(probe, Space(), kSumNode, 1), kNoErr);
    ASSERT_EQ((PostWork<StopProgramOf, HasNotBegun>({}, probe)), kNoErr);
    // The program was stopped while it waited for its probe, and the start itself reports this.
    EXPECT_EQ(ContextRunKQ(m_steps, 0, false, 0), kStoppedErr);
    RemoveUnit(m_steps);
}

// A probe that shows an earlier value holds up no program. A program that brings the next value waits until the probe is free.
TEST_F(ProbesRunTest, HoldWhoComesWhileTheyRunForNobody)
{
    Gexon* const stuck = Load("stuck.kq");
    ASSERT_EQ(Probes().EnableAfterProbes(m_steps), kNoErr);
    // This run leaves a kept value, so the hooking that follows sets the probe to work on it at
    // once, with no program waiting.
    RunWith(1);
    StartUntilHeldBy(stuck);
    EXPECT_EQ(ContextResetKQ(Space(), 0), kNoErr);
    ExpectEnd(0);

    // Taken off and hooked again, the probe starts on a kept value once more; this time the
    // program is released by taking the probe off, not by a reset.
    TakeOff(stuck);
    StartUntilHeldBy(stuck);
    TakeOff(stuck);
    ExpectEnd(84);
    RemoveUnit(m_steps);
}

// No clump keeps waiting, whenever probes are added, removed, answer or hang, and whenever programs are stopped.
TEST_F(ProbesRunTest, LeaveNoClumpWaiting)
{
    std::minstd_rand random(RandomSeed());
    std::vector<Gexon*> programs = {m_steps}, probes;
    for (const char* const name : {"second.kq", "third.kq", "fourth.kq"})
        programs.push_back(Load("steps.kq", name));
    // An empty copy stands for the file's own name, the other one gives names such as
    // otherprobe.kq: six probes for four programs.
    for (const char* const name : {"probe.kq", "limit.kq", "stuck.kq"})
        for (const char* const copy : {"", "other"})
            probes.push_back(Load(name, *copy ? copy + std::string(name) : ""));
    const auto anyOf = [&](const std::vector<Gexon*>& units) { return units[random() % units.size()]; };
    for (int step = 0; step < 300; step++) {
        Gexon *const program = anyOf(programs), *const probe = anyOf(probes);
        DataSpace* const dataSpace = program->m_execution.dataBlock;
        // The values 4 and 5 both fall to the default, so a start is twice as likely as each other
        // action.
        switch (random() % 6) {
        case 0: EXPECT_EQ(Probes().HookProbe(probe, dataSpace, kSumNode, 1), kNoErr); break;
        case 1: TakeOff(probe); break;
        case 2: (void)ContextResetKQ(dataSpace, 1); break;  // unless it has ended
        case 3: Probes().EnableAfterProbes(program); break;
        default:
            // Only a program at rest is started; one that is still running or held is left alone.
            if (!IsActive(program)) {
                EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
            }
        }
        RunIdleStep(true);
    }
    // A hooked stuck.kq would hold its program for good, so the probes have to go before the wait
    // for the programs.
    for (Gexon* const probe : probes)
        TakeOff(probe);
    RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    for (Gexon* const program : programs) {
        // One more full run without probes shows that no program was left damaged: with untouched
        // inputs each gives (1 + 2) * 2 = 6.
        RunToEnd(program);
        EXPECT_EQ(Get(program, kStepsResult), 6);
        RemoveUnit(program);
    }
}
