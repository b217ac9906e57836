/*
 * Plays execution, the main loop and a remote host against one KQDebugger. ComesTo sends the clump
 * to a node; if it has to wait there, DebuggerDoPendingWork lets the debugger list the node and
 * tell its observers. Releasing the clump puts it back on the run queue, where IsFired finds it.
 * Marks are kept twice, in the debugger (State) and in execution (SStepFlag), so several tests
 * compare both. Hosts act through Receive and Sync, whose bytes the tests spell out as words.
 */
#include "debugger/DebuggedUnit.h"
#include "exec/systems/ExecQ.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/RunningExec.h"
#include "support/Sequences.h"
#include "support/Written.h"
#include "text/streams/BinDataReader.h"
#include "units/UnitsFixture.h"
#include <functional>

using namespace fq::jq::remoteobject;

namespace {

using Words = std::vector<uint32_t>;

// Each word is written with its high byte first. In the marks of a state, 0x00100800 therefore
// gives 0x10 to node 1 and 0x08 to node 2, as the first byte belongs to node 0.
std::string BytesOf(const Words& words)
{
    return Written([&](BinDataWriter& writer) {
        for (const uint32_t word : words)
            writer.WriteU32(word);
    });
}

// Keeps the changes that a host would get.
struct Observer : RChannel {
    // Keeps bytes instead of the transaction, so that a test can compare them with BytesOf. One
    // commit makes one entry, however many changes it carries.
    MgErr SendCommit(const RTransaction& transaction) override
    {
        received.push_back(Written([&](BinDataWriter& writer) { transaction.Flatten(writer, nullptr, this); }));
        return kNoErr;
    }
    MgErr SendCommit(uint32_t, const AsyncMethod&) override { return kNoErr; }
    std::vector<std::string> received;
};

class KQDebuggerTest : public UnitsTest {
protected:
    // This body runs before the members are destroyed: StopStep releases a clump that is still
    // held, and IsFired then takes it off the run queue, so that the queue doesn't keep a clump of
    // a unit that is gone.
    ~KQDebuggerTest() override
    {
        m_debugger.StopStep();
        (void)IsFired();
    }

    // The clump arrives at the node. Returns true if the clump has to wait there.
    bool ComesTo(int32_t node, uint32_t stage = 0)
    {
        m_args = {};
        m_args.stage = stage;
        m_args.node = m_args.nodeToReport = m_args.nodeToShow = node;
        return GetDebuggee()->SingleNodeExec(m_clump, &m_args);
    }
    // Takes the clump off the run queue and tells whether it was there. A second call returns
    // false until the clump is fired again, so a test can ask only once for each release.
    bool IsFired() { return RemESystemRunQ(ESystemOf(m_clump), m_clump); }
    // After the main loop's work the clump must be in exactly one place: on the run queue, or
    // among the debugger's pending nodes. In neither, it would never go on; in both, it would run
    // while it is shown as stopped. Call this only after ComesTo has returned true, and not after
    // IsFired has already taken the clump.
    bool IsHeld()
    {
        DebuggerDoPendingWork();
        const bool isFired = IsFired();
        EXPECT_NE(isFired, m_debugger.GetPendingNodeIdx(nullptr, nullptr));
        return !isFired;
    }

    // Executes the record like a method call from a host.
    MgErr Receive(const Words& record)
    {
        const std::string bytes = BytesOf(record);
        MemInputBuf input(reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(bytes.size()));
        BinDataReader reader(&input, GetNonSwappingEndianizer());
        CallReturned result;
        return RMethodDeSerializers::DeSerializeAndExecute(reader, RemoteObj::Find(m_debugger.GetServerRef(), 0), &result);
    }
    // Reads the form that State writes. With merge, the marks that are there stay: 0x10 and a
    // received 0x08 on the same node make 0x18. Without it, the received marks replace them.
    MgErr Sync(const std::string& state, bool merge = false, bool* changed = nullptr)
    {
        MemInputBuf input(reinterpret_cast<const uint8_t*>(state.data()), uint32_t(state.size()));
        BinDataReader reader(&input, GetNonSwappingEndianizer());
        return m_debugger.Sync(reader, merge, changed);
    }
    // Gives the state bits, the number of mark bytes, one byte for each node, and the number of
    // stopped nodes. {0, 4, 0x00000010, 0} is a unit with no state bits, with 0x10 on node 3 and
    // without a stopped clump.
    std::string State() const
    {
        return Written([this](BinDataWriter& writer) { m_debugger.Flatten(writer); });
    }

    // The order of these members counts: m_exec is built before m_unit and outlives it, and the
    // three members after m_unit take their values from the finished unit.
    RunningExec m_exec;
    DebuggedUnit m_unit;
    DSHeader* const m_header = m_unit.header;
    QElement* const m_clump = m_unit.clump;
    KQDebugger& m_debugger = m_unit.debugger;
    SStepArgs m_args{};
    Observer m_host;
};

}  // namespace

TEST_F(KQDebuggerTest, TalksToHostsInTheseBytes)
{
    const uint32_t ref = m_debugger.GetServerRef();
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    // The words are the method, a 0, the node, the mark and whether to set it: node 3 gets 0x10,
    // which is the last byte of the marks in State.
    ASSERT_EQ(Receive({0x0B, 0, 3, 0x10, 1}), kNoErr);
    EXPECT_EQ(State(), BytesOf({0, 4, 0x00000010, 0}));
    ASSERT_TRUE(ComesTo(3));
    DebuggerDoPendingWork();
    ASSERT_EQ(m_host.received.size(), 1u);
    // One stop reaches the host as a single transaction. The 6 in its head is the number of
    // changes, each of which starts here on a line of its own.
    EXPECT_EQ(m_host.received[0], BytesOf({1, 0, ref, 6,
                                           0x0E, 0, 4, 3, 3, 3, 0x10, 0, 0, 3, 0x10, 0, 0, 0, 0, 0, 0,
                                           0x0C, 0, 1, 1,
                                           0x0C, 0, 2, 1,
                                           0x0B, 0, 0xFFFFFFFF, 1, 1,
                                           0x0F, 0, 3, 0x10,
                                           0x10, 0, 3}));
    EXPECT_FALSE(IsFired());
    // Hosts release a clump by its element and not by its node: 4 is the first number of the 0x0E
    // change above, while the clump stands at node 3. The 1 before it is the length of the list.
    ASSERT_EQ(Receive({0x0D, 0, 1, 4}), kNoErr);
    EXPECT_TRUE(IsFired());
}

// The debugger ignores states and marks that it doesn't know: they would never be removed, and a marked node takes time.
TEST_F(KQDebuggerTest, TakesNoStatesAndMarksThatItDoesNotKnow)
{
    // Both records are well formed, so they return kNoErr, and only their bits are ignored.
    // 0xFFFFFFF8 is every bit except the lowest three, and 0x80 is the bit just above 0x7F.
    ASSERT_EQ(Receive({0x0C, 0, 0xFFFFFFF8, 1}), kNoErr);
    ASSERT_EQ(Receive({0x0B, 0, 3, 0x80, 1}), kNoErr);
    EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));
    EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 3), 0);
}

TEST_F(KQDebuggerTest, HoldsAClumpUntilItIsFired)
{
    EXPECT_FALSE(ComesTo(2));
    // The last argument chooses the kind of breakpoint: true sets 0x10, which HasNodeBreakPoint
    // finds and HasSigBreakPoint doesn't.
    m_debugger.ChangeBreakPoint(2, true, true);
    EXPECT_TRUE(m_debugger.HasNodeBreakPoint(2) && m_debugger.HasBreakPoints() && !m_debugger.HasSigBreakPoint(2));
    ASSERT_TRUE(ComesTo(2));
    ASSERT_TRUE(IsHeld());
    EXPECT_TRUE(m_debugger.IsPaused() && m_debugger.IsSingleStepping());
    m_debugger.Fire(3);  // no clump waits at this node
    EXPECT_FALSE(IsFired());
    m_debugger.Fire(2);
    EXPECT_TRUE(IsFired());

    ASSERT_TRUE(ComesTo(3));  // stops at the next node, as the unit is being stepped
    ASSERT_TRUE(IsHeld());
    // Ends the stepping as well as releasing the clump. Node 3 has no breakpoint of its own, so it
    // doesn't stop the clump again.
    m_debugger.SetKQOn();
    EXPECT_TRUE(IsFired());
    EXPECT_FALSE(ComesTo(3));
}

TEST_F(KQDebuggerTest, HighlightsWhatRuns)
{
    m_debugger.HiliteOn();
    m_debugger.ChangeHiliting(kAllNodes, true);
    ASSERT_TRUE(ComesTo(2));
    ASSERT_TRUE(IsHeld());
    int32_t node = 0;
    EXPECT_TRUE(m_debugger.GetExecHiliteNode(&node) && node == 2);
    // Node 2 is the one being highlighted, so a report for node 3 changes nothing and returns
    // false.
    EXPECT_FALSE(m_debugger.DoneHiliting(3));
    EXPECT_TRUE(m_debugger.DoneHiliting(2) && m_debugger.IsHiliteQueueEmpty());
    // A clump that is held for highlighting doesn't pause the unit, whereas one at a breakpoint
    // does.
    EXPECT_FALSE(m_debugger.IsPaused());
    m_debugger.HiliteOff();
    // Asked only after both DoneHiliting and HiliteOff, so this doesn't tell which of the two
    // released the clump.
    EXPECT_TRUE(IsFired());
    EXPECT_FALSE(ComesTo(2) || m_debugger.isBeingDebugged());
}

TEST_F(KQDebuggerTest, LetsTheUnitRunOnWithoutItsObservers)
{
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    // The two nodes get different kinds of breakpoint, so that the checks below show both kinds
    // being removed with the last observer.
    m_debugger.ChangeBreakPoint(2, true, false);
    m_debugger.ChangeBreakPoint(3, true, true);
    ASSERT_TRUE(ComesTo(3));
    ASSERT_TRUE(IsHeld());
    EXPECT_EQ(m_debugger.RemoveObserver(&m_host), kNoErr);
    EXPECT_TRUE(IsFired());
    EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));
    EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 3), 0);
    EXPECT_EQ(m_debugger.RemoveObserver(&m_host), kArgErr);

    // A mark that is added after the recording isn't reported.
    m_debugger.ChangeBreakPoint(3, true, true);
    // Execution finds the mark and stops the clump, so ComesTo still returns true; it is the main
    // loop's work that lets it go. A debugger that has never had an observer holds the clump
    // instead, as in HoldsAClumpUntilItIsFired.
    ASSERT_TRUE(ComesTo(3));
    EXPECT_FALSE(IsHeld());
}

// A host may disconnect after marking the nodes but before it switches highlighting on, or between switching it off and removing the marks.
TEST_F(KQDebuggerTest, ForgetsEachMarkWithItsObservers)
{
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    m_debugger.ChgDSNodeDBGFlagsFlags(kAllNodes, 0x7F, true);
    EXPECT_EQ(m_debugger.RemoveObserver(&m_host), kNoErr);
    EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));
    // State has shown that the debugger's own marks are gone. A mark left in execution would still
    // stop clumps, so that side is checked too.
    for (int32_t node = 1; node < 4; node++)
        EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, node), 0);
}

// A clump was on its way to the main loop when the user let the unit go on.
TEST_F(KQDebuggerTest, GoesOnAlthoughMoreClumpsHaveStopped)
{
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    m_debugger.SetKQPaused();
    ASSERT_TRUE(ComesTo(2));
    // Three records let the unit go on: they clear the state bits 1 and 2, take mark 1 off all
    // nodes (0xFFFFFFFF is -1), and fire an empty list. None of them names the clump, because the
    // main loop hasn't listed it yet.
    ASSERT_EQ(Receive({0x0C, 0, 3, 0}), kNoErr);
    ASSERT_EQ(Receive({0x0B, 0, 0xFFFFFFFF, 1, 0}), kNoErr);
    ASSERT_EQ(Receive({0x0D, 0, 0}), kNoErr);
    EXPECT_FALSE(IsHeld());
    EXPECT_FALSE(m_debugger.isBeingDebugged());
}

TEST_F(KQDebuggerTest, HoldsNoCloneThatNobodySees)
{
    m_unit.isClone = true;
    m_debugger.ChangeBreakPoint(3, true, true);
    ASSERT_TRUE(ComesTo(3));
    // IsHeld has also taken the clump off the run queue, so it can come to node 3 once more when
    // there is an observer.
    EXPECT_FALSE(IsHeld());
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    ASSERT_TRUE(ComesTo(3));
    EXPECT_TRUE(IsHeld());
}

TEST_F(KQDebuggerTest, LetsResetClumpsEndWhereverTheyAre)
{
    m_debugger.ChangeBreakPoint(2, true, true);
    ASSERT_TRUE(ComesTo(2));  // on its way to the main loop, which may wait for it
    m_debugger.StopStep();
    EXPECT_TRUE(IsFired());

    ASSERT_TRUE(ComesTo(2));
    // Here the mark is set between the stop and the main loop's work, which then has to fire the
    // clump instead of listing it.
    m_clump->isBeingStopped = 1;  // the reset has already marked the clump
    DebuggerDoPendingWork();
    EXPECT_TRUE(IsFired());
    // Now the mark is there before the clump arrives. ComesTo still returns true, but the clump is
    // fired at once and leaves no work for the main loop.
    ASSERT_TRUE(ComesTo(2));
    EXPECT_TRUE(IsFired());
    EXPECT_FALSE(DebuggerHasPendingWork());
    m_clump->isBeingStopped = 0;
}

TEST_F(KQDebuggerTest, KeepsNoNodesThatAHostMakesUp)
{
    const Words node = {0x0E, 0, 4, 3, 3, 3, 0x10, 0, 0, 3, 0x10, 0, 0, 0, 0, 0, 0};
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    EXPECT_EQ(Receive(node), kNoErr);
    EXPECT_FALSE(m_debugger.GetPendingNodeIdx(nullptr, nullptr));
    // Without its first two words, the record has the form of a stopped node in a state. {1, 0, 1}
    // says paused, no marks, one node: the pause is taken over and the node isn't.
    EXPECT_EQ(Sync(BytesOf({1, 0, 1}) + BytesOf({node.begin() + 2, node.end()})), kNoErr);
    EXPECT_TRUE(m_debugger.IsPaused());
    EXPECT_FALSE(m_debugger.GetPendingNodeIdx(nullptr, nullptr));
    EXPECT_FALSE(IsFired());
}

// Whatever a host sends, damaged or not: once it has disconnected, the unit goes on, and no node remains marked.
TEST_F(KQDebuggerTest, SurvivesEachHost)
{
    static constexpr uint32_t kWords[] = {0, 1, 2, 3, 4, 5, 7, 0x10, 0x7F, 0xFF, INT32_MAX, 0x80000000, UINT32_MAX};
    RunSequences(50, [this](Sequence& sequence) {
        ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
        bool waits = false;
        for (int32_t i = 0; i < 40; i++) {
            // The clump can be in only one place, so it may arrive again only when it isn't
            // waiting.
            if (!waits && sequence.OneIn(3)) {
                const uint32_t node = sequence.Below(DebuggedKQ::kNodes), stage = sequence.Below(3);
                waits = ComesTo(int32_t(node), stage);
                sequence.Note("the unit reaches node " + std::to_string(node) + ", stage " + std::to_string(stage));
            } else {
                // Takes any method from the first to the last of the range, hence the + 1, and
                // adds 0 to 19 words. A record can thus be too short, too long or full of odd
                // values.
                Words record = {kChangeUserBreakPoints + sequence.Below(kSetOpenFPWhenSteppedIn - kChangeUserBreakPoints + 1), 0};
                for (uint32_t left = sequence.Below(20); left; left--)
                    record.push_back(sequence.OneOf(kWords));
                sequence.Note("the unit receives " + testing::PrintToString(record));
                (void)Receive(record);
            }
            // The main loop's work is left out about half of the time, so that records also arrive
            // while a stopped clump is still on its way to the debugger.
            if (sequence.OneIn(2))
                DebuggerDoPendingWork();
            waits = waits && !IsFired();
        }
        EXPECT_EQ(m_debugger.RemoveObserver(&m_host), kNoErr);
        DebuggerDoPendingWork();
        // waits tells whether the clump was still held when the host left. If so, it must be fired
        // now; if not, it must not be fired a second time.
        EXPECT_EQ(IsFired(), waits);
        EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));
        for (int32_t node = 1; node < DebuggedKQ::kNodes; node++)
            EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, node), 0) << node;
        m_host.received.clear();
    });
}

TEST_F(KQDebuggerTest, TakesOverAStateOrNothingOfIt)
{
    const std::string state = BytesOf({5, 4, 0x00100800, 0});
    bool changed = false;
    // Cuts the state at each length from 0 to 15 of its 16 bytes.
    for (size_t length = 0; length < state.size(); length++)
        EXPECT_EQ(Sync(state.substr(0, length)), kCorruptErr) << length;
    // The first two announce 0x7FFFFFFF marks or nodes with next to nothing behind them.
    for (const Words& damaged : {Words{5, 0x7FFFFFFF, 0, 0}, {5, 4, 0, 0x7FFFFFFF}, {5, 0, 1, 4, 3, 3, 3, 0x10, 0, 0, 3, 0x10, 0, 0, 0, 0, 0, 0x40000000}})
        EXPECT_EQ(Sync(BytesOf(damaged)), kCorruptErr);
    // The state bits 5 could be read from each piece of four bytes or more. That they are still 0
    // shows that a failed Sync leaves nothing behind.
    EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));

    m_debugger.ChangeBreakPoint(2, true, true);
    EXPECT_EQ(Sync(state, true, &changed), kNoErr);
    EXPECT_TRUE(changed);
    EXPECT_EQ(State(), BytesOf({5, 4, 0x00101800, 0}));
    EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 2), 0x18);
    EXPECT_EQ(Sync(state, false, &changed), kNoErr);
    EXPECT_EQ(State(), state);
    EXPECT_EQ(Sync(state, false, &changed), kNoErr);
    EXPECT_FALSE(changed);
    EXPECT_EQ(Sync(BytesOf({0, 8, 0x08080808, 0x08080808, 0}), false, &changed), kNoErr);  // the state of another version of the unit
    // Eight marks don't fit the four nodes of this unit. None is taken, not even the first four,
    // and the former marks go as well.
    EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));
    EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 1), 0);
}

TEST_F(KQDebuggerTest, MergesBreakPointsAndTellsOfEach)
{
    // Being static, the list can be used by tell without a capture. It also outlives the test, so
    // it is cleared first in case the test runs again.
    static std::vector<std::vector<int32_t>> changes;
    changes.clear();
    const auto tell = [](Gexon*, int32_t node, bool on, bool isNode) { changes.push_back({node, on, isNode}); };
    KQDebugger other(m_header->unit, nullptr, true);
    EXPECT_FALSE(m_debugger.MergeBreakPoints(other, true, tell));  // the other debugger has no nodes yet
    // Gives the other debugger four nodes, without which there is nothing to merge into.
    ASSERT_EQ(other.KQInitProcStage(4), kNoErr);
    m_debugger.ChangeBreakPoint(1, true, true);
    ASSERT_EQ(Sync(BytesOf({0, 4, 0x00100008, 0})), kNoErr);
    EXPECT_TRUE(other.MergeBreakPoints(m_debugger, false, tell));
    // Each entry is node, on, isNode: the 0x10 on node 1 is reported as a node breakpoint, the
    // 0x08 on node 3 isn't.
    EXPECT_EQ(changes, (std::vector<std::vector<int32_t>>{{1, 1, 1}, {3, 1, 0}}));
    EXPECT_FALSE(other.MergeBreakPoints(m_debugger, true, tell));
    changes.clear();
    m_debugger.RemoveBreakPoints();
    // With true, breakpoints that m_debugger no longer has are taken from the other debugger too,
    // and each removal is told.
    EXPECT_TRUE(other.MergeBreakPoints(m_debugger, true, tell));
    EXPECT_EQ(changes, (std::vector<std::vector<int32_t>>{{1, 0, 1}, {3, 0, 0}}));
}

// A released clump can reach the next breakpoint before the debugger has finished releasing it.
TEST_F(KQDebuggerTest, MissesNoBreakPointThatComesAtOnce)
{
    struct : IDebuggee {
        int32_t Fire(DSHeader* header, uint32_t element) override
        {
            const int32_t result = GetDebuggee()->Fire(header, element);
            // The flag is cleared before the clump moves on, so only the first Fire sends it to
            // node 3, and it gets there before StopStep has returned.
            if (std::exchange(goesOn, false))
                isStopped = comesToNext();
            return result;
        }
        NodeDebugFlags SStepFlag(DSHeader* header, int32_t node) override { return GetDebuggee()->SStepFlag(header, node); }
        std::function<bool()> comesToNext;
        bool goesOn = true, isStopped = false;
    } fast;
    m_debugger.ChangeBreakPoint(2, true, true);
    m_debugger.ChangeBreakPoint(3, true, true);
    ASSERT_TRUE(ComesTo(2));
    ASSERT_TRUE(IsHeld());
    fast.comesToNext = [this] { return IsFired() && ComesTo(3); };
    Component<IDebuggee>::Provide(&fast);
    m_debugger.StopStep();
    EXPECT_TRUE(fast.isStopped);
    EXPECT_TRUE(IsHeld());
    // The fixture's destructor calls StopStep when fast no longer exists, so the real debuggee has
    // to be back by then.
    Component<IDebuggee>::Provide(GetDebuggee());
}

// The user steps out of a call while the unit gets breakpoints from elsewhere.
TEST_F(KQDebuggerTest, LeavesExecutionItsOwnMarks)
{
    m_debugger.ChangeTempBreakPoint(3, true);
    EXPECT_EQ(Sync(BytesOf({0, 4, 0x00001010, 0}), true), kNoErr);
    EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 3), kNodeBreak | kNodeTempBreak);
    // Replaces the marks, so node 3 loses kNodeBreak. kNodeTempBreak belongs to execution and
    // survives even this.
    EXPECT_EQ(Sync(BytesOf({0, 4, 0x00100000, 0})), kNoErr);
    EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 3), kNodeTempBreak);
}

TEST_F(KQDebuggerTest, MarksNodesInBothPlacesWhoeverElseDoes)
{
    constexpr int kRounds = 10;
    struct : IDebuggee {
        void ChangeNodeDebugSettings(DSHeader* header, int32_t node, NodeDebugFlags flags, bool on) override
        {
            if (on)
                ThSleep(5);  // lets the other thread get ahead, if the debugger allows it
            GetDebuggee()->ChangeNodeDebugSettings(header, node, flags, on);
        }
    } slow;
    Component<IDebuggee>::Provide(&slow);
    std::atomic<int> begun = 0, done = 0;
    // wait(round) blocks while the counter still equals round, so raising it to round + 1 lets the
    // other thread into that round.
    const auto moveOn = [](std::atomic<int>& round) { ++round, round.notify_one(); };
    EngineThread other([&] {
        for (int round = 0; round < kRounds; round++) {
            begun.wait(round);
            m_debugger.ChangeHiliting(3, true);
            moveOn(done);
        }
    });
    for (int round = 0; round < kRounds; round++) {
        moveOn(begun);
        ThSleep(1);
        m_debugger.ChangeHiliting(3, false);
        done.wait(round);
        // Byte 11 is the mark of node 3: two words of 4 bytes, then nodes 0 to 2. Either thread
        // may come last, but both places must agree. If the two writes of one change could be
        // separated, the debugger might say off while execution still says on.
        EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 3), uint8_t(State()[11])) << round;
    }
    other.Join();
    Component<IDebuggee>::Provide(GetDebuggee());
}

TEST_F(KQDebuggerTest, ShowsBreakPointsFirst)
{
    ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
    for (const auto& [element, flags] : {std::pair{7, 0}, {8, 0x10}, {9, 8}}) {
        SingleNodeExecRec event{};
        event.element = uint32_t(element);
        event.nodeFlags = flags;
        m_debugger.HandleSingleNodeExecEvent(new PendingNode(event, m_args), false, 0);
    }
    std::vector<int32_t> order;
    for (const PendingNode* const node : m_debugger.GetPendingNodes())
        order.push_back(node->qeIndex);
    // Only 0x10 moves a node ahead. Element 9 with mark 8 stays behind 7, which came earlier and
    // has no mark.
    EXPECT_EQ(order, (std::vector{8, 7, 9}));
}

TEST_F(KQDebuggerTest, PrintsItsChanges)
{
    const struct {
        DebugMethod method;
        const char* text;
    } cases[] = {
        {{kChangeUserBreakPoints, {-1, 16, 1}}, "ChangeUserBreakPoints(idx=-1, m_val=16, m_set=1)"},
        {{kFire, {}}, "Fire(EmptyList)"},
        {{kFire, {4, 5}}, "Fire(qeIndex = 4, 5)"},
        {{kFire, {1, 2, 3, 4, 5, 6, 7, 8, 9}}, "Fire(qeIndex = 1, 2, 3, 4, 5, 6, 7,...) nELt=9"},
        {{kSubKQCall, {1, 5, 77}}, "SubKQCall(m_soIdx=5, m_isNode= 77)"},
    };
    // Drops what has been printed so far, so that each case finds exactly its own line.
    m_lines.Take();
    for (const auto& c : cases) {
        DebugStream line("", 0, "", kDPrintf);
        c.method.DbgPrint(line);
        line.Emit();
        const std::vector<DebugLine> lines = m_lines.Take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_EQ(lines[0].text, c.text);
    }
    EXPECT_EQ(DebugMethod(kSubKQCall, {1, 5, 77}), DebugMethod(kSubKQCall, {0, 5, 77}));  // the caller's number doesn't count
    EXPECT_FALSE(DebugMethod(kFire, {1}) == DebugMethod(kFire, {2}));
}

// One allocation fails at a breakpoint: the clump either stops there, or goes on.
TEST_F(KQDebuggerTest, LosesNoClumpForWantOfMemory)
{
    // Observer needs memory to keep what it receives. This host needs none, so an allocation that
    // fails isn't the host's.
    struct : RChannel {
        MgErr SendCommit(const RTransaction&) override { return kNoErr; }
        MgErr SendCommit(uint32_t, const AsyncMethod&) override { return kNoErr; }
    } host;
    ASSERT_EQ(m_debugger.AddObserver(&host), kNoErr);
    m_debugger.ChangeBreakPoint(3, true, true);
    ForEachFailingAllocation([&] {
        if (ComesTo(3))
            DebuggerDoPendingWork();
        const bool isHeld = m_debugger.GetPendingNodeIdx(nullptr, nullptr);
        EXPECT_NE(IsFired(), isHeld);
        m_debugger.SetKQOn();
        // SetKQOn must fire a held clump, but not one that has already gone on, as that would run
        // it twice.
        EXPECT_EQ(IsFired(), isHeld);
        return isHeld;
    });
    EXPECT_EQ(m_debugger.RemoveObserver(&host), kNoErr);
}

TEST_F(KQDebuggerTest, LetsGoWithoutMemory)
{
    for (const bool hasObserved : {true, false}) {
        if (hasObserved) {
            ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
        }
        m_debugger.HiliteOn();
        m_debugger.ChangeBreakPoint(2, true, false);
        m_debugger.ChangeBreakPoint(3, true, true);
        if (hasObserved) {
            ASSERT_TRUE(ComesTo(3));
            ASSERT_TRUE(IsHeld());
        }
        gAllocRefuseProc = [](size_t) { return true; };
        m_debugger.ObserverHasGone(&m_host);
        gAllocRefuseProc = nullptr;
        // In the second round no clump has come to a node, so none may be fired, but the marks
        // must go all the same.
        EXPECT_EQ(IsFired(), hasObserved);
        EXPECT_EQ(State(), BytesOf({0, 4, 0, 0}));
        EXPECT_EQ(GetDebuggee()->SStepFlag(m_header, 3), 0);
    }
}

TEST_F(KQDebuggerTest, FiresWithoutMemory)
{
    m_debugger.ChangeBreakPoint(2, true, true);
    for (const bool isObserved : {false, true}) {
        if (isObserved) {
            ASSERT_EQ(m_debugger.AddObserver(&m_host), kNoErr);
        }
        ASSERT_TRUE(ComesTo(2));
        ASSERT_TRUE(IsHeld());
        gAllocRefuseProc = [](size_t) { return true; };
        // No clump waits at node 3. Being short of memory must not make the debugger release the
        // one at node 2 instead.
        m_debugger.Fire(3);
        EXPECT_FALSE(IsFired());
        m_debugger.Fire(2);
        gAllocRefuseProc = nullptr;
        EXPECT_TRUE(IsFired());
        EXPECT_FALSE(m_debugger.GetPendingNodeIdx(nullptr, nullptr));
    }
    EXPECT_EQ(m_debugger.RemoveObserver(&m_host), kNoErr);
}

// An observer that misses a change is removed. It would otherwise go on showing old marks and stopped clumps.
TEST_F(KQDebuggerTest, LetsGoOfObserversWhoCantHearOfAChange)
{
    struct : RChannel {
        MgErr SendCommit(const RTransaction&) override { return hears++, kNoErr; }
        MgErr SendCommit(uint32_t, const AsyncMethod&) override { return hears++, kNoErr; }
        // Only counts, so the host stays registered after a miss: each further round still reaches
        // it, and RemoveObserver succeeds at the end.
        void MissesChange(MgErr) override { misses++; }
        int32_t hears = 0, misses = 0;
    } host;
    ASSERT_EQ(m_debugger.AddObserver(&host), kNoErr);
    bool isOn = false;
    // Switches the breakpoint on and off in turn, so that each round makes a real change that the
    // host has to hear of.
    const std::function<void()> changes[] = {[&] { m_debugger.ChangeBreakPoint(3, isOn = !isOn, true); }, [&] { m_debugger.Fire(3); }};
    for (const auto& change : changes)
        ForEachFailingAllocation([&] {
            host.hears = host.misses = 0;
            change();
            EXPECT_TRUE(host.hears || host.misses);
            return !host.misses;
        });
    EXPECT_EQ(m_debugger.RemoveObserver(&host), kNoErr);
}
