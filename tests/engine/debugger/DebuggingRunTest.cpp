// A development host debugs programs that run in the whole engine.
#include "components/IDebugger.h"
#include "core/threads/ThEvent.h"
#include "engine/support/DebuggingHost.h"
#include "engine/support/RunningEngine.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "host/connection/Channels.h"
#include "host/connection/RTProtocol.h"
#include "server/refs/KQRef.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "units/graph/DownLoadableLinkObj.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <fstream>
#include <random>

namespace {

class DebuggingRunTest : public RunningEngine {
protected:
    DebuggingRunTest() : RunningEngine("debugging=True\nRT_FPProtocol.Port=0\n") {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_doubles = Load("doubles.kq");
        Load("triples.kq");
        m_watched = Load("watched.kq");
    }
    void TearDown() override
    {
        m_host.reset();
        RunUntil([this] { return !m_watched->GetDebugger()->isBeingDebugged(); });
        RemoveUnit(m_watched);
        m_lines.Take();
        RunningEngine::TearDown();
        for (const DebugLine& line : m_lines.Take())
            EXPECT_EQ(line.text.find("Leaking"), std::string::npos) << line.text;
    }

    DevelopmentHost& Connect()
    {
        m_host = std::make_unique<DevelopmentHost>([](const std::function<bool()>& done) { RunUntil(done); });
        return *m_host;
    }
    static void Start(Gexon* unit) { ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr); }
    void SuspendCallsOfDoubles()
    {
        DSHeader* const header = m_doubles->m_execution.DataBlock()->Header();
        header->suspendOnCall = 1;
        DSRecalcNeedsDebugCheck(header);
    }
    bool IsDoublesSuspended() const { return m_doubles->m_execution.GetKQExecState() == kKQSuspended; }
    void ExpectEnd(int32_t result)
    {
        RunUntil([this] { return !IsActive(m_watched); });
        EXPECT_EQ(Get(m_watched, kResult), result);
        Set(m_watched, kNumber, Get(m_watched, kNumber) + 1);
    }

    enum Terminal : int32_t { kNumber, kResult };
    enum Node : int32_t { kBegin = 2, kDouble, kTriple, kTimes = 2 };
    std::unique_ptr<DevelopmentHost> m_host;
    Gexon *m_watched, *m_doubles;
};

}  // namespace

TEST_F(DebuggingRunTest, StepsThroughAProgramAndItsCalls)
{
    DevelopmentHost& host = Connect();
    Picture &watched = host.Attach("watched.kq"), &doubles = host.Attach("doubles.kq");
    host.Mark(watched, kDouble, kNodeBreak);
    Start(m_watched);
    host.WaitUntilHeld(watched);
    EXPECT_EQ(watched.HeldAt(), kDouble);
    EXPECT_EQ(watched.state.Flags(), uint32_t(kDebugPaused | kDebugStepping));
    EXPECT_TRUE(watched.state.FirstPendingNode()->callers.empty());

    host.Change(watched, {kSetOpenFPWhenSteppedIn, {kDouble}});
    host.Fire(watched);
    host.WaitUntilHeld(doubles);
    const CountedPtr<PendingNode> inCall = doubles.state.FirstPendingNode();
    EXPECT_EQ(inCall->callers, (std::vector{std::pair(watched.unit, int32_t(kDouble))}));
    EXPECT_EQ(inCall->callerID, int32_t(watched.unit));

    host.Change(doubles, {kSetTmpBreakPtAtCallerNIdx, {}});
    host.Resume(doubles);
    host.WaitUntilHeld(watched);
    EXPECT_EQ(watched.HeldAt(), kDouble);  // behind the call
    host.Fire(watched);
    host.WaitUntilHeld(watched);
    EXPECT_EQ(watched.HeldAt(), kTriple);
    host.Resume(watched);
    ExpectEnd(42);
}

TEST_F(DebuggingRunTest, StopsInClones)
{
    DevelopmentHost& host = Connect();
    Picture &original = host.Attach("triples.kq"), &picture = host.Attach("triples.kq:1");
    host.Mark(original, kTimes, kNodeBreak);
    host.Mark(picture, kTimes, kNodeBreak);
    Start(m_watched);
    host.WaitUntilHeld(picture);
    EXPECT_FALSE(original.HeldAt());
    host.Resume(picture);
    ExpectEnd(42);
}

TEST_F(DebuggingRunTest, ShowsWhereAProgramRuns)
{
    DevelopmentHost& host = Connect();
    Picture& watched = host.Attach("watched.kq");
    host.Change(watched, {kChangeDebugState, {kDebugHiliting, true}});
    host.Mark(watched, kAllNodes, kNodeHilite);
    Start(m_watched);
    std::vector<int32_t> shown;
    for (int i = 0; i < 6; i++) {
        host.WaitUntilHeld(watched);
        shown.push_back(watched.HeldAt());
        EXPECT_EQ(watched.state.Flags(), uint32_t(kDebugHiliting));
        host.Fire(watched);
    }
    EXPECT_EQ(shown, (std::vector<int32_t>{kBegin, kBegin, kDouble, kDouble, kTriple, kTriple}));  // before and behind each node
    ExpectEnd(42);
}

TEST_F(DebuggingRunTest, ShowsWhatAHighlightedNodeBrings)
{
    constexpr uint32_t kGiven = 1;
    DevelopmentHost& host = Connect();
    Picture& watched = host.Attach("watched.kq");
    host.KeepWires(watched, true);
    host.OpenPanel(watched);
    host.Change(watched, {kChangeDebugState, {kDebugHiliting, true}});
    host.Mark(watched, kBegin, kNodeHilite);
    Start(m_watched);
    host.WaitUntilHeld(watched);
    host.BeginChange(watched, {kFire, {watched.state.FirstPendingNode()->qeIndex}});
    const RTCommandHeader value = host.Await(kOpAutoProbeVal);
    EXPECT_EQ(value.args[0], kGiven);
    EXPECT_EQ(host.tail, std::string("\0\0\0\7", 4));
    m_host.reset();
    ExpectEnd(42);
}

TEST_F(DebuggingRunTest, HoldsNobodyWhoIsResetOrWhoseHostHasGone)
{
    DevelopmentHost& host = Connect();
    Picture& watched = host.Attach("watched.kq");
    host.Mark(watched, kTriple, kNodeBreak);
    Start(m_watched);
    host.WaitUntilHeld(watched);
    EXPECT_EQ(ContextResetKQ(m_watched->m_execution.DataBlock(), 1), kNoErr);
    ExpectEnd(0);

    Start(m_watched);
    host.WaitUntilHeld(watched);
    m_host.reset();  // the cable is pulled
    ExpectEnd(48);

    Picture& again = Connect().Attach("watched.kq");
    EXPECT_FALSE(again.state.HasMarks(NodeDebugFlags(0xFF)) || again.state.Flags() || again.HeldAt());
    RunToEnd(m_watched);
    ExpectEnd(54);
}

TEST_F(DebuggingRunTest, ResumesSuspendedCallsWhenItsHostSaysSo)
{
    DevelopmentHost& host = Connect();
    const uint32_t called = host.Attach("doubles.kq").execution;
    SuspendCallsOfDoubles();
    for (const auto& [goesOn, result] : {std::pair(kResumePrivate, 42), {kRetryPrivate, 48}, {kResumePrivate, 54}}) {
        Start(m_watched);
        RunUntil([this] { return IsDoublesSuspended(); });
        const std::string method = Written([&](BinDataWriter& writer) {
            for (const uint32_t word : {called, uint32_t(goesOn), uint32_t(kServerOnly)})
                writer.WriteU32(word);
        });
        host.Tell(kOpRAsyncMethod, method);
        ExpectEnd(result);
        EXPECT_EQ(m_doubles->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    }
}

// Clients can run a unit in two ways, and only one of these repeats a suspended call.
TEST_F(DebuggingRunTest, ClientsMayRunSuspendedCallsAgain)
{
    enum { kShownNumber };
    constexpr int32_t kRun = 1003, kRunOrTryAgain = 1127;
    Connect().Attach("doubles.kq");
    SuspendCallsOfDoubles();
    Start(m_watched);
    RunUntil([this] { return IsDoublesSuspended(); });
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(m_doubles, &ref, kKQRefTrusted, nullptr, nullptr), kNoErr);
    uint8_t waits = 0;
    JQObjParamRec parameters[2];
    parameters[1].data = &waits;
    const auto call = [&](int32_t method) {
        return KQRefDoMethod(ref, {.method = method, .count = 2, .parameters = parameters, .caller = kLocalCaller});
    };
    EXPECT_EQ(call(kRun), kWrongStateErr);
    EXPECT_TRUE(IsDoublesSuspended());
    EXPECT_EQ(Get(m_doubles, kShownNumber), 7) << "the unit must show the value that its caller passed";
    Set(m_doubles, kShownNumber, 10);
    EXPECT_EQ(call(kRunOrTryAgain), kNoErr);
    ExpectEnd(60);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

TEST_F(DebuggingRunTest, StopsProgramsWhoseCallsAreSuspended)
{
    Connect().Attach("doubles.kq");
    SuspendCallsOfDoubles();
    for (int round = 0; round < 2; round++) {
        Start(m_watched);
        RunUntil([this] { return IsDoublesSuspended(); });
        EXPECT_EQ(ContextResetKQ(m_watched->m_execution.DataBlock(), 1), kNoErr);
        ExpectEnd(0);
        EXPECT_EQ(m_doubles->m_execution.GetKQExecState(), uint32_t(kKQIdle));
    }
}

// The host's user would have let the call go on, whether it was suspended already or only about to be.
TEST_F(DebuggingRunTest, ResumesSuspendedCallsOfHostsThatHaveGone)
{
    constexpr uint32_t kBeforeSuspension = 13;
    const DSHeader* const header = m_doubles->m_execution.DataBlock()->Header();
    for (const auto& [justBegins, result] : {std::pair(false, 42), {true, 48}}) {
        Connect().Attach("doubles.kq");
        SuspendCallsOfDoubles();
        Start(m_watched);
        RunUntil([&] { return IsDoublesSuspended() || (justBegins && header->entry.callee.stage == kBeforeSuspension); });
        if (justBegins)
            (void)m_doubles->GetDebugger()->RemoveObserver(GetMyComputerJQContext()->GetRTProtocol()->RemoteChannel());
        m_host.reset();
        ExpectEnd(result);
        EXPECT_EQ(m_doubles->m_execution.GetKQExecState(), kKQIdle);
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }
}

// Units that are loaded when a host sends them have a channel, but the host isn't told of their debuggers until it attaches.
TEST_F(DebuggingRunTest, ForgetsWhatHostsMarkedThatNeverAttached)
{
    Connect();
    for (const Gexon* const unit : {m_watched, m_doubles}) {
        ChanInfo* channel = nullptr;
        ASSERT_EQ(CreateChannel(static_cast<DownLoadableLinkObj*>(unit->m_linkObj), &channel), kNoErr);
    }
    m_watched->GetDebugger()->ChangeBreakPoint(kDouble, true, true);
    DSHeader* const header = m_doubles->m_execution.DataBlock()->Header();
    header->suspendOnCall = 1;
    DSRecalcNeedsDebugCheck(header);
    Start(m_watched);
    RunUntil([this] { return m_watched->GetDebugger()->IsPaused(); });
    m_host.reset();
    ExpectEnd(42);
}

// Otherwise a clump that reaches a breakpoint while memory is short would be forgotten.
TEST_F(DebuggingRunTest, KnowsItsUnitsWithoutMemory)
{
    const FailingAllocation failing(0);
    EXPECT_TRUE(IsValidKQ(m_watched));
}

// Keeping the values of wires takes time at each node.
TEST_F(DebuggingRunTest, KeepsNoWiresForHostsThatHaveGone)
{
    DevelopmentHost& host = Connect();
    host.KeepWires(host.Attach("watched.kq"), true);
    const DSHeader* const header = m_watched->m_execution.DataBlock()->Header();
    EXPECT_TRUE(header->afterProbeOffsets);
    m_host.reset();
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    EXPECT_FALSE(header->afterProbeOffsets);
    EXPECT_FALSE(m_watched->m_instrState & kKQAfterProbesOn);
    Start(m_watched);
    ExpectEnd(42);
}

// No host would remove such marks again.
TEST_F(DebuggingRunTest, TakesNoMarksFromHostsThatNeverAttached)
{
    Picture ofBefore(Connect().Attach("watched.kq").ref, 0);
    m_host.reset();
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    Connect().Mark(ofBefore, kDouble, kNodeBreak);
    Start(m_watched);
    ExpectEnd(42);
}

// The host that wanted to step into the next call has disconnected.
TEST_F(DebuggingRunTest, ForgetsStepsIntoCallsWithTheirHost)
{
    DevelopmentHost& host = Connect();
    RunToEnd(m_watched);  // after a run, the unit's code has listed its calls
    host.Change(host.Attach("watched.kq"), {kSetOpenFPWhenSteppedIn, {kDouble}});
    m_host.reset();
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    Connect().Attach("doubles.kq");
    Start(m_watched);
    const auto isHeld = [this] { return m_doubles->GetDebugger()->GetPendingNodeIdx(nullptr, nullptr); };
    RunUntil([&] { return !IsActive(m_watched) || isHeld(); });
    EXPECT_FALSE(isHeld());
}

TEST_F(DebuggingRunTest, TakesBreakPointsWithDownloadedUnits)
{
    std::ifstream file(std::string(UNIT_FILES) + "/doubles.kq", std::ios::binary);
    const std::string unit{std::istreambuf_iterator<char>(file), {}}, manifest = DownloadManifest({"sent.kq"}, GetMyComputerJQContext());
    const std::string marks("\0\0\0\0" "\0\0\0\3" "\0\0\x10" "\0\0\0\0", 15);  // a mark on the unit's node
    std::atomic<bool> isSent = false, canLeave = false;
    EngineThread thread([&] {
        TalkingHost host(PortForHosts());
        host.Tell(kOpDownloadManifest, manifest);
        while (host.Hear().opCode != kOpRequestLinkObjImage) {
        }
        host.Tell(kOpDownLoadImage, UnitImage("sent.kq", unit, marks), 77);
        RTCommandHeader answer = host.Hear();
        while (answer.opCode != kOpDownLoadAck)
            answer = host.Hear();
        EXPECT_EQ(answer.error, kNoErr);
        isSent = true;
        while (!canLeave)
            ThSleep(1);
    });
    RunUntil([&] { return isSent.load(); });
    Gexon* const sent = FindKQByName("sent.kq");
    ASSERT_TRUE(sent);
    EXPECT_TRUE(sent->GetDebugger()->HasNodeBreakPoint(kTimes));
    EXPECT_EQ(Component<IDebuggee>::Get().SStepFlag(sent->m_execution.DataBlock()->Header(), kTimes), kNodeBreak);
    canLeave = true;
    RunUntil([] {
        Gexon* const left = FindKQByName("sent.kq");
        return !left || !left->GetDebugger()->HasBreakPoints();
    });
    thread.Join();
}

TEST_F(DebuggingRunTest, ShowsWiresInDownloadedProbes)
{
    constexpr uint32_t kGiven = 1, kAfterProbes = 1, kHostChannel = 5;
    std::ifstream file(std::string(UNIT_FILES) + "/probe.kq", std::ios::binary);
    const std::string unit{std::istreambuf_iterator<char>(file), {}}, manifest = DownloadManifest({"probe.kq"}, GetMyComputerJQContext());
    std::atomic<int> step = 0;
    EngineThread thread([&] {
        TalkingHost host(PortForHosts());
        host.Tell(kOpAttach, Counted(Counted("watched.kq")), kHostChannel);
        const RTCommandHeader attached = host.HearUntil(kOpAttachAck);
        EXPECT_EQ(attached.error, kNoErr);
        const uint32_t channel = attached.targetChannel;
        host.Tell(kOpSetAfterProbesState, "", kHostChannel, channel, kAfterProbes);
        EXPECT_EQ(host.HearUntil(kOpSetAfterProbesStateAck).error, kNoErr);
        std::string image = UnitImage("probe.kq", unit);
        const uint32_t place[] = {kBegin, kGiven, kHostChannel}, kind = kProbeKQ, flags = kKQProperty619.GetBits();
        std::memcpy(&image[offsetof(KQImageRecord, callerIndex)], place, sizeof place);
        std::memcpy(&image[offsetof(KQImageRecord, kind)], &kind, sizeof kind);
        std::memcpy(&image[offsetof(KQImageRecord, callerFlags)], &flags, sizeof flags);
        host.Tell(kOpDownloadManifest, manifest);
        (void)host.HearUntil(kOpRequestLinkObjImage);
        host.Tell(kOpDownLoadImage, image, 77);
        EXPECT_EQ(host.HearUntil(kOpDownLoadAck).error, kNoErr);
        step = 1;
        while (step != 2)
            ThSleep(1);
        host.Tell(kOpGetAPData, "", kHostChannel, channel, kGiven);
        EXPECT_EQ(host.HearUntil(kOpGetAPDataAck).error, kNoErr);
        EXPECT_EQ(host.tail, std::string("\0\0\0\7", 4));
        step = 3;
        while (step != 4)
            ThSleep(1);
    });
    RunUntil([&] { return step == 1; });
    Start(m_watched);
    ExpectEnd(42);
    step = 2;
    RunUntil([&] { return step == 3; });
    Gexon* const probe = FindKQByName("probe.kq");
    EXPECT_TRUE(probe && Get(probe, 0) == 7);
    EXPECT_TRUE(probe && probe->m_flags3 & kKQProperty619);
    step = 4;
    RunUntil([] { return !FindKQByName("probe.kq"); });  // it is unloaded when its host disconnects
    thread.Join();
}

// Once its wire is gone, a smart probe is an ordinary unit, and the next host's probe would take its place.
TEST_F(DebuggingRunTest, LetsProbesGoWithTheirHostThoughTheirUnitWentBefore)
{
    constexpr uint32_t kGiven = 1, kHostChannel = 5;
    Load("watched.kq", "second.kq");
    std::ifstream file(std::string(UNIT_FILES) + "/limit.kq", std::ios::binary);
    const std::string unit{std::istreambuf_iterator<char>(file), {}}, manifest = DownloadManifest({"limit.kq"}, GetMyComputerJQContext());
    std::atomic<bool> isClosed = false, canLeave = false;
    EngineThread thread([&] {
        TalkingHost host(PortForHosts());
        host.Tell(kOpAttach, Counted(Counted("second.kq")), kHostChannel);
        const uint32_t channel = host.HearUntil(kOpAttachAck).targetChannel;
        std::string image = UnitImage("limit.kq", unit);
        const uint32_t place[] = {kBegin, kGiven, kHostChannel};
        std::memcpy(&image[offsetof(KQImageRecord, callerIndex)], place, sizeof place);
        host.Tell(kOpDownloadManifest, manifest);
        (void)host.HearUntil(kOpRequestLinkObjImage);
        host.Tell(kOpDownLoadImage, image, 77);
        EXPECT_EQ(host.HearUntil(kOpDownLoadAck).error, kNoErr);
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpEndDeployment, "");
        host.Tell(kOpCloseInstrument, "", kHostChannel, channel);
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
        isClosed = true;
        while (!canLeave)
            ThSleep(1);
    });
    RunUntil([&] { return isClosed.load(); });
    RunUntil([] { return !FindKQByName("second.kq"); });
    canLeave = true;
    RunUntil([] { return !FindKQByName("limit.kq"); });
    thread.Join();
}

// A unit that is loaded later has clones of its own.
TEST_F(DebuggingRunTest, GivesNewClonesTheBreakPoints)
{
    Gexon* const triples = FindKQByName("triples.kq");
    triples->GetDebugger()->ChangeBreakPoint(kTimes, true, true);
    Gexon* const second = Load("watched.kq", "second.kq");
    ASSERT_EQ(triples->m_clones->Count(), 2);
    for (Gexon* const clone : *triples->m_clones)
        EXPECT_TRUE(clone->GetDebugger()->HasNodeBreakPoint(kTimes));
    RunToEnd(m_watched);  // must not stop at the breakpoint, as no debugger is connected
    RemoveUnit(second);
}

// Programs end, whatever a host does and whenever it does so.
TEST_F(DebuggingRunTest, LeavesNoClumpHeld)
{
    std::minstd_rand random(RandomSeed());
    std::vector<Gexon*> programs = {m_watched};
    for (const char* const name : {"second.kq", "third.kq", "fourth.kq"})
        programs.push_back(Load("watched.kq", name));
    for (int round = 0; round < 15; round++) {
        if (!m_host) {
            Connect();
            for (const Gexon* const program : programs) {
                Picture& watched = m_host->Attach(program->m_identity.SimpleName());
                m_host->Mark(watched, kAllNodes, random() % 2 ? kNodeHilite : kNodeStep);
                m_host->Mark(watched, int32_t(kBegin + random() % 3), kNodeBreak);
            }
            m_host->Mark(m_host->Attach("doubles.kq"), kTimes, kNodeBreak);
        }
        for (Gexon* const program : programs)
            Start(program);
        for (uint32_t steps = random() % 8; steps; steps--) {
            int passes = 0;
            RunUntil([&] { return passes++ == 1; });
            programs[random() % programs.size()]->GetDebugger()->StopStep();
        }
        if (random() % 2)
            m_host.reset();
        else
            for (const Gexon* const program : programs)
                (void)ContextResetKQ(program->m_execution.DataBlock(), 1);  // unless it has ended
        RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    }
    m_host.reset();
    for (size_t i = 1; i < programs.size(); i++)
        RemoveUnit(programs[i]);
}
