// Hosts and debuggers may mark a unit as held, edited, taken or broken, and then no other client can use it. The marks end with their sender.
#include "context/ContextIterators.h"
#include "engine/support/DebuggedRemotely.h"
#include "engine/support/PanelClients.h"
#include "engine/support/PanelHost.h"
#include "exec/mirror/RemoteKQObjMethods.h"

using namespace fq::jq::remoteobject;

namespace {

// Checks that a unit works for new clients after a debugger or a host has marked it and
// disconnected. Each test sets marks through a connection, makes sure by a ping that the engine
// has dealt with them, and ends the connection. ExpectToBeUsable then opens, operates and runs the
// unit as a fresh client and compares its result. Some tests disconnect while a call is suspended,
// and one keeps its debugger connected while viewers come. ExpectToBeUsable waits until no
// connection is left, so debuggers have to leave before it is called.
constexpr const char* kUnit = "doubles.kq";

class MarksLeftBehind : public DebuggedRemotely<PanelClientsOfTheEngine> {
protected:
    MarksLeftBehind() : DebuggedRemotely("RTTarget.LaunchAppAtBoot=True\n") {}

    void SetUp() override
    {
        DebuggedRemotely::SetUp();
        m_unit = Load(kUnit);
        m_unit->SetPurgeability(false);
    }
    // The unit must work for a new client, which knows nothing of the clients before it.
    void ExpectToBeUsable(const std::string& after) { ExpectToBeUsable(after, m_unit, 2); }
    void ExpectToBeUsable(const std::string& after, Gexon* unit, int32_t factor)
    {
        const std::string name = unit->m_identity.SimpleName();
        PanelClient& viewer = Connect();
        viewer.Say(kFPClientKQRequest, char(name.size()) + name);
        const PanelClient::Message panel = viewer.HearOfUnits();
        EXPECT_EQ(panel.header.opCode, kFPKQDownload) << after << ": " << panel.header.error;
        viewer.SayOf(panel.header.serverRef, kFPClientDownloadKQAck);
        viewer.SayOf(panel.header.serverRef, kFPRequestControl);
        // The input is a new one each time, so the result of an earlier run can't pass for that of
        // this run. With the factor 2, the first call sets 1 and expects 2, and the next sets 2
        // and expects 4.
        viewer.SayOf(panel.header.serverRef, kFPSetControlValues, Word(++m_input), {0, 4, 0});
        viewer.SayOf(panel.header.serverRef, kFPRun);
        // The messages above are sent without waiting for answers. A unit that is still blocked
        // gives no result, and the check below then names the mark that was left.
        RunForAWhileUntil([=, this] { return Get(unit, 1) == factor * m_input && !IsActive(unit); });
        EXPECT_EQ(Get(unit, 1), factor * m_input) << after;
        m_clients.clear();
        RunUntil([] { return AllFPConnections().empty(); });
    }

    // Connects the debugger, which takes all units, and returns its numbers of this one.
    static DebuggedUnit Debug(PanelClient& debugger, const std::string& name)
    {
        // Each panel must be acknowledged, also those of other units that come before the wanted
        // one. The unit has to be loaded already, as the loop ends only when its name turns up.
        EXPECT_EQ(debugger.AskIn(), kNoErr);
        debugger.Say(kFPDbgKQsRequest);
        for (;;) {
            const PanelClient::Message message = HearUntil(debugger, kFPKQDownload);
            debugger.SayOf(message.header.serverRef, kFPClientDownloadKQAck);
            if (const DebuggedUnit unit(message.header, message.data); unit.name == name)
                return unit;
        }
    }
    static bool IsAnySuspended()
    {
        for (TestSetIterator unit(GetMyComputerJQContext()); unit; ++unit)
            if ((*unit)->m_execution.GetKQExecState() == kKQSuspended)
                return true;
        return false;
    }
    static void LeaveAfterAPing(PanelClient& debugger)
    {
        // The reply shows that the engine has dealt with the marks sent before it. If the debugger
        // left without waiting, a test could pass though no mark was ever set.
        debugger.Say(kFPPing);
        (void)HearUntil(debugger, kFPPingReply);
        debugger.Leave();
        RunUntil([] { return AllFPConnections().empty(); });
    }

private:
    Gexon* m_unit = nullptr;
    int32_t m_input = 0;
};

}  // namespace

TEST_F(MarksLeftBehind, ByDebuggers)
{
    constexpr int32_t kMethod = kFPAsyncMethodCall;
    const uint32_t held = (kKQHeldByEditor | kKQRunMode).GetBits(), edited = kKQEditing.GetBits();
    const struct {
        const char* what;
        int32_t command;
        std::array<uint32_t, 7> words;
        uint32_t method = 0;
    } marks[] = {{"it is held", kFPSetKQFlags, {held, kKQIdle}},
                 {"it is edited", kFPSetKQFlags, {edited, kKQIdle}},
                 {"it is broken", kFPSetKQFlags, {0, kKQBad}},
                 {"it is held, and its wires are kept", kFPSetAfterProbes, {held | 1}},
                 {"it is broken, by a method", kMethod, {kKQBad, kKQIdle, 1}, kSetKQExecStatePrivate},
                 {"what it calls is taken", kMethod, {1}, kSetSubKQNotReservablePrivate},
                 {"it is reserved", kMethod, {1}, kIncDecReservedCountPrivate},
                 {"its calls are suspended", kMethod, {1}, kSetSuspendOnCallPrivate}};
    for (const auto& mark : marks) {
        PanelClient debugger(PortForDebuggers(), [](const auto& done) { RunUntil(done); });
        const DebuggedUnit unit = Debug(debugger, kUnit);
        // Methods take their words as data: the unit's execution number, the method, a zero and
        // then all seven words of the mark, ten words in all. For the other commands the data
        // stays empty and the words go into the header.
        std::string method = mark.method ? Word(unit.execution) + Word(mark.method) + Word(0) : "";
        for (const uint32_t word : mark.words)
            method += mark.method ? Word(word) : "";
        debugger.SayOf(unit.ref, mark.command, method, mark.words);
        LeaveAfterAPing(debugger);
        ExpectToBeUsable(mark.what);
    }
}

// Only hosts may keep viewers out, as they edit the unit.
TEST_F(MarksLeftBehind, KeepNoViewersOutWhileADebuggerIsThere)
{
    PanelClient debugger(PortForDebuggers(), [](const auto& done) { RunUntil(done); });
    const DebuggedUnit unit = Debug(debugger, kUnit);
    for (const int32_t command : {kFPSetKQFlags, kFPSetAfterProbes})
        for (const std::array<uint32_t, 7>& words :
             {std::array<uint32_t, 7>{kKQHeldByEditor.GetBits(), kKQIdle}, {kKQEditing.GetBits(), kKQIdle}, {0, kKQBad}, {~0u, 0x10}}) {
            debugger.SayOf(unit.ref, command, "", words);
            debugger.Say(kFPPing);
            (void)HearUntil(debugger, kFPPingReply);
            (void)Open(Connect(), kUnit);
            m_clients.clear();
            // The debugger's own connection is the one that remains, as m_clients holds just the
            // viewers.
            RunUntil([] { return AllFPConnections().size() == 1; });
        }
}

// No debugger is left that could let the called unit go on.
TEST_F(MarksLeftBehind, InCalls)
{
    constexpr uint32_t kMostNodes = 8;
    Load("triples.kq");
    Gexon* const caller = Load("watched.kq");
    caller->SetPurgeability(false);
    // The caller passes its input through doubling and tripling, so 1 becomes 2 * 3 = 6.
    ExpectToBeUsable("its first run, which makes its calls known", caller, 6);
    PanelClient debugger(PortForDebuggers(), [](const auto& done) { RunUntil(done); });
    const DebuggedUnit unit = Debug(debugger, "watched.kq");
    // Marks the nodes 1 to 7, whether they are calls or not. The calls of this unit are at 3 and
    // 4, as the test of standing calls below shows.
    for (uint32_t node = 1; node < kMostNodes; node++)
        debugger.SayOf(unit.ref, kFPSetCallerFlags, "", {kCallSuspends, node});
    LeaveAfterAPing(debugger);
    ExpectToBeUsable("its calls are suspended", caller, 6);
}

// The unit calls itself, each time by another clone.
TEST_F(MarksLeftBehind, InClonesThatWereMadeMeanwhile)
{
    constexpr int32_t kSteps = 40;
    Gexon* const unit = Load("descends.kq");
    unit->SetPurgeability(false);
    PanelClient debugger(PortForDebuggers(), [](const auto& done) { RunUntil(done); });
    const DebuggedUnit marked = Debug(debugger, "descends.kq");
    debugger.SayOf(marked.ref, kFPAsyncMethodCall, Word(marked.execution) + Word(kSetSuspendOnCallPrivate) + Word(0) + Word(1));
    debugger.Say(kFPPing);
    (void)HearUntil(debugger, kFPPingReply);
    Set(unit, 0, kSteps);
    ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
    // The wait also ends if the program finishes without being suspended. The next check then
    // fails.
    RunForAWhileUntil([=] { return !IsActive(unit) || IsAnySuspended(); });
    EXPECT_TRUE(IsAnySuspended());
    LeaveAfterAPing(debugger);
    RunForAWhileUntil([=] { return !IsActive(unit); });
    // The mark was set before the clones existed, so they have it from the unit. The count reaches
    // 40 only if every one of them goes on without the debugger.
    EXPECT_EQ(Get(unit, 1), kSteps);
}

// The debugger disconnects while a call is suspended. The second call is that of a clone.
TEST_F(MarksLeftBehind, WhileACallStands)
{
    constexpr uint32_t kCalls[] = {3, 4};  // the caller's nodes
    Load("triples.kq");
    Gexon* const caller = Load("watched.kq");
    caller->SetPurgeability(false);
    ExpectToBeUsable("its first run, which makes its calls known", caller, 6);
    // A debugger of its own for each call, since the one before has left. The caller is run
    // directly and not by a client, so the debugger's is the only connection when the call stands.
    for (const uint32_t call : kCalls) {
        PanelClient debugger(PortForDebuggers(), [](const auto& done) { RunUntil(done); });
        debugger.SayOf(Debug(debugger, "watched.kq").ref, kFPSetCallerFlags, "", {kCallSuspends, call});
        debugger.Say(kFPPing);
        (void)HearUntil(debugger, kFPPingReply);
        ASSERT_EQ(ContextRunKQ(caller, 0, 0, 0), kNoErr);
        RunForAWhileUntil([=] { return !IsActive(caller) || IsAnySuspended(); });
        EXPECT_TRUE(IsAnySuspended()) << call;
        LeaveAfterAPing(debugger);
        RunForAWhileUntil([=] { return !IsActive(caller); });
        EXPECT_FALSE(IsActive(caller)) << call;
        ExpectToBeUsable("call " + std::to_string(call) + " stood", caller, 6);
    }
}

TEST_F(MarksLeftBehind, ByHosts)
{
    const struct {
        const char* what;
        int32_t command;
        // The two words that follow the command in its header.
        uint32_t first, second;
    } marks[] = {{"it is held", kOpSetKQState, kKQHeldByEditor.GetBits(), kKQIdle},
                 {"it is broken", kOpSetKQState, 0, kKQBad},
                 {"it has errors", kOpSetOrClearKQFlags, 1, kKQEditorErrors.GetBits()}};
    for (const auto& mark : marks) {
        {
            // The host disconnects at the end of this block. Its ping must be answered before
            // that, so that the mark is really set, and the engine must have noticed the end
            // before a viewer comes.
            PanelHost host(kUnit, [](const auto& done) { RunUntil(done); });
            host.SendCommand(kOpAttach, Counted(Counted(kUnit)));
            // Commands about the unit go to the channel that the engine names in its
            // acknowledgement.
            const uint32_t channel = host.Await(kOpAttachAck).header.targetChannel;
            host.SendCommand(mark.command, "", channel, {mark.first, mark.second});
            host.SendCommand(kOpPing);
            (void)host.Await(kOpPingAck);
        }
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->HasHost(); });
        ExpectToBeUsable(mark.what);
    }
}
