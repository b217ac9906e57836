// Development hosts that debug a built application by the listener's port.
#include "engine/support/PanelHost.h"
#include "engine/support/RemoteDebugger.h"
#include "net/KnownNames.h"
#include "panels/serving/OpenPanel.h"
#include "context/ContextImports.h"
#include "exec/interfaces/IDebuggee.h"
#include "components/IDebugger.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LoadState.h"
#include "server/AccessSettings.h"
#include "server/refs/KQRef.h"
#include "support/Each.h"
#include "text/strings/LString.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <map>

// The tests speak the debugger's side of the protocol to an engine in the same process. A debugger
// usually asks to be admitted, asks for the units, acknowledges each of them and then hears
// kFPMainKQDone. Since both sides share the process, a client that waits must let the engine run
// meanwhile.
class RemoteDebuggers : public DebuggedRemotely<DamagedMessages> {
protected:
    RemoteDebuggers() : DebuggedRemotely("RTTarget.LaunchAppAtBoot=True\n") {}

    // The vector holds pointers, so the returned reference stays valid when more clients are
    // added. It ends when the client is taken out of m_clients.
    PanelClient& Debug()
    {
        m_clients.push_back(std::make_unique<PanelClient>(PortForDebuggers(), [this](const std::function<bool()>& done) { RunTheEngine(done); }));
        return *m_clients.back();
    }
    // Returns the first message after the request, whose error tells whether the debugger was
    // admitted. The name is sent with its length, 4, in front.
    static PanelClient::Message AskIn(PanelClient& debugger)
    {
        debugger.Say(kFPConnectRequest, "\4Otto", {0x10008000, 0, 17});
        return debugger.Hear();
    }
    // Connects a debugger, which takes the only unit and its panel.
    PanelClient::Message DebugUnit()
    {
        // Acknowledges a single download, so kFPMainKQDone comes only if no other unit is waiting
        // to be acknowledged.
        PanelClient& debugger = Debug();
        EXPECT_EQ(AskIn(debugger).header.error, kNoErr);
        debugger.Say(kFPDbgKQsRequest);
        const PanelClient::Message unit = HearUntil(debugger, kFPKQDownload);
        debugger.SayOf(unit.header.serverRef, kFPClientDownloadKQAck);
        (void)HearUntil(debugger, kFPMainKQDone);
        return unit;
    }
    // Block("abc") is the number 3 followed by the three characters, and Block("") is the number 0
    // alone.
    static std::string Block(const std::string& bytes) { return Word(uint32_t(bytes.size())) + bytes; }

    using Refs = std::map<std::string, uint32_t>;
    // Byte 272 is the length of the name, which begins at byte 273. For steps.kq it is 8, so bytes
    // 273 to 280 are taken. The cast keeps a length above 127 from becoming negative.
    static std::string NameOf(const PanelClient::Message& panel) { return panel.data.substr(273, uint8_t(panel.data[272])); }
    // Returns the engine's reference numbers of all units.
    Refs AskForUnits(PanelClient& debugger)
    {
        // Collects the units without acknowledging them; the caller does that with TakeUnits. A
        // refused unit fails the test, but the loop goes on until the engine ends its list.
        Refs units;
        debugger.Say(kFPDbgKQsRequest);
        for (;;) {
            const PanelClient::Message message = debugger.HearOfUnits();
            if (message.header.opCode == kFPKQDownload) {
                const DebuggedUnit unit(message.header, message.data);
                units[unit.name] = unit.ref;
                m_last = unit.name;
            }
            EXPECT_NE(message.header.opCode, kFPKQRefused) << message.header.error;
            if (message.header.opCode == kFPKQsAnnounced || message.header.opCode == kFPMainKQDone)
                return units;
        }
    }
    // The field err stays kNoAnswer if none of the expected answers came. The field lackedMemory
    // tells whether the request got as far as the allocation that should fail.
    struct Answer {
        MgErr err = kNoErr;
        bool isCutOff = false, lackedMemory = false;
    };
    // The last debugger asks, or a new one if there is none, while an allocation of the engine fails.
    Answer AskWithoutMemory(int32_t after, int32_t question, const std::string& data, std::initializer_list<int32_t> answers)
    {
        // The debugger connects before the countdown is set, so the failure hits the question and
        // not the connection.
        if (m_clients.empty()) {
            EXPECT_EQ(AskIn(Debug()).header.error, kNoErr);
        }
        PanelClient& debugger = *m_clients.back();
        Answer answer{.err = kNoAnswer};
        // This many allocations still succeed before one fails.
        m_succeeding = after;
        // A connection that the engine closes ends the talk with an error, which CodeOf turns into
        // a code other than 0.
        answer.isCutOff = CodeOf([&] {
            debugger.Say(question, data);
            // An answer may come later than the reply to the first ping, so each round sends
            // another one. The ping's reply ends the inner loop even if the engine has nothing
            // else to say; without it the test would wait for a message that doesn't come. If
            // several answers come in one round, the last one counts.
            for (LongWait wait; answer.err == kNoAnswer && wait.GoesOn();) {
                debugger.Say(kFPPing);
                for (FPHeader heard{}; heard.opCode != kFPPingReply;) {
                    heard = debugger.HearOfUnits().header;
                    if (std::ranges::count(answers, heard.opCode))
                        answer.err = heard.error;
                }
            }
        });
        // A count below 0 means that the allocation failed; otherwise the request needed no more
        // memory than it was given. Setting -1 also ends the shortage for whatever follows.
        answer.lackedMemory = std::exchange(m_succeeding, -1) < 0;
        return answer;
    }
    // Only a ping shows it, because a closed connection isn't noticed until somebody uses it.
    static bool IsCutOff(PanelClient& debugger)
    {
        return CodeOf([&] {
            debugger.Say(kFPPing);
            (void)HearUntil(debugger, kFPPingReply);
        });
    }
    // The engine notices the closed connections only while it runs. A debugger that came before
    // that would be refused as the second one.
    void AllLeave()
    {
        m_clients.clear();
        RunUntil([] { return AllFPConnections().empty(); });
    }
    // Must differ from the errors that the engine sends, or a real answer would be taken for
    // silence.
    static constexpr MgErr kNoAnswer = -1;
    // The smallest library that these tests need. GetLibrariesWithTheUnits compares the bytes that
    // the engine sends with this text.
    static constexpr const char* kLibrary = "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'></Library>";
    void LoadLibrary(const std::string& file = "/c/Tank.jqlib")
    {
        // The stream is a temporary, so the file is complete and closed before the next statement
        // uses it.
        std::ofstream(RootFolder() + file) << kLibrary;
        const PathRef path(file, PathRef::kStringUnix);
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext());
        LoadState load(identity, LoadStateFlags::kNoDialog);
        MgErr err = kNoErr;
        ASSERT_TRUE(LoadLibraryForRef(&err, identity, &load)) << err << Lines();
    }
    // The engine waits for these acknowledgements, so a test can leave a unit out of the map to
    // keep it waiting.
    static void TakeUnits(PanelClient& debugger, const Refs& units)
    {
        for (const auto& [name, ref] : units)
            debugger.SayOf(ref, kFPClientDownloadKQAck);
    }

    // Opened as binary so that no byte is changed. A missing file gives an empty string.
    static std::string FileOf(const char* unit)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + unit, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Its bytes are copied into the image as they are, so the three numbers must stay in this
    // order without gaps. All are 0 for a unit that isn't a probe.
    struct Wire { uint32_t unit, node, number; };
    // Builds the message that carries a unit: a head of 592 bytes, the file as a block, empty
    // blocks and a final 0. Each replacement is as long as what it replaces, so the head keeps its
    // size. For sent.kq, byte 16 becomes 7 and bytes 17 to 23 the name. The wire takes bytes 564
    // to 575.
    static std::string Image(const std::string& name, const std::string& file, const Wire& probed = {})
    {
        std::string image(592, '\0');
        image.replace(16, name.size() + 1, char(name.size()) + name);
        image.replace(564, sizeof probed, std::string(reinterpret_cast<const char*>(&probed), sizeof probed));
        return image + Block(file) + Block("") + Block("") + Block("") + Block("") + Block("") + Block("") + Block("") + Word(0);
    }

    std::string m_last;  // the last unit that the debugger was told of
};

TEST_F(RemoteDebuggers, GetTheUnitsOfTheirContext)
{
    Gexon* const unit = Load("counts.kq");
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    EXPECT_EQ(AskIn(debugger).header.args[3], 0x504F5745u) << "POWE";
    EXPECT_EQ(AskIn(Debug()).header.error, 1443) << "a second debugger was admitted";
    // The refused client is removed, so only the admitted debugger remains.
    m_clients.pop_back();

    Refs units = AskForUnits(debugger);
    ASSERT_EQ(units.size(), 2u);
    TakeUnits(debugger, units);
    EXPECT_EQ(HearUntil(debugger, kFPMainKQDone).header.error, kNoErr);

    const uint32_t ref = units["counts.kq"];
    debugger.SayOf(ref, kFPReserveKQ);
    EXPECT_EQ(HearUntil(debugger, kFPReservedForDebugger).header.error, kNoErr);
    EXPECT_TRUE(unit->m_execution.DataBlock()->Header()->fpHeapStatus);
    debugger.SayOf(ref, kFPClearHiliteQueue);
    EXPECT_EQ(HearUntil(debugger, kFPHiliteQueueCleared).header.error, kNoErr);
    // The unit isn't running, so there is nothing to fire. The debugger must get an error instead
    // of silence.
    debugger.SayOf(ref, kFPDebugFire);
    EXPECT_EQ(HearUntil(debugger, kFPDebugFired).header.error, kArgErr);
    debugger.SayOf(ref, kFPDisposeKQ);
    // No answer is awaited for the disposal, so its effect is watched in the unit's header.
    RunUntil([=] { return !unit->m_execution.DataBlock()->Header()->fpHeapStatus; });
}

// Debuggers wait for an answer, and nothing else would tell them that the unit is gone.
TEST_F(RemoteDebuggers, HearThatAUnitHasJustGone)
{
    Gexon* const unit = Load("counts.kq");
    Load("doubles.kq");  // without a second unit the engine would close the connection
    PanelClient& debugger = Debug();
    ASSERT_EQ(AskIn(debugger).header.error, kNoErr);
    const Refs units = AskForUnits(debugger);
    TakeUnits(debugger, units);
    (void)HearUntil(debugger, kFPMainKQDone);
    const uint32_t ref = units.at("counts.kq");
    // The debugger has acknowledged the unit and still uses its number, which no longer leads to a
    // unit.
    RemoveUnit(unit);
    // Each command must get its own kind of answer, but the errors differ. Two commands report
    // success although the unit is gone, and kFPDebugFire gives kFailureErr here, while it gives
    // kArgErr for a unit that exists but doesn't run.
    const struct {
        int32_t command, answer;
        MgErr err;
    } cases[] = {{kFPDoneHiliting, kFPHilitingDone, kArgErr},
                 {kFPClearHiliteQueue, kFPHiliteQueueCleared, kArgErr},
                 {kFPSetKQFlags, kFPKQFlagsSet, kArgErr},
                 {kFPChangeNodeDbgFlags, kFPNodeDbgFlagsChanged, kNoErr},
                 {kFPDebugFire, kFPDebugFired, kFailureErr},
                 {kFPSetAfterProbes, kFPAfterProbesSet, kArgErr},
                 {kFPGetProbeValue, kFPProbeValueReply, kArgErr},
                 {kFPReserveKQ, kFPReservedForDebugger, kArgErr},
                 {kFPSetCallerFlags, kFPCallerFlagsSet, kArgErr},
                 {kFPGetCaller, kFPCallerReply, kNoErr}};
    for (const auto& c : cases) {
        debugger.SayOf(ref, c.command);
        EXPECT_EQ(HearUntil(debugger, c.answer).header.error, c.err) << c.command;
    }
}

TEST_F(RemoteDebuggers, AreLookedUpByOthersThanTheMainLoop)
{
    const KnownNames names;
    ServerAccess& access = GetMyComputerJQContext()->Config().debug;
    // A pattern with a host's name can't be compared with a bare address, so admitting the
    // debugger needs a lookup.
    ASSERT_EQ(SetAppAccessList({"+panel.example"}, AccessListKind::kHosts, {444, nullptr}, &access.patterns, &access.list, nullptr), kNoErr);
    EXPECT_EQ(AskIn(Debug()).header.error, kNoErr);
    EXPECT_GT(names.ByOthers(), 0);
    // A slow lookup in the main loop would hold up everything else that the loop does.
    EXPECT_EQ(names.ByMainLoop(), 0);
}

TEST_F(RemoteDebuggers, HearThatAllHaveComeThoughOneHasGone)
{
    Load("counts.kq");
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    Refs units = AskForUnits(debugger);
    ASSERT_EQ(units.size(), 2u);
    // The unit goes after the debugger was told of it but before its acknowledgement. The engine
    // must stop waiting for it, so acknowledging the other one is enough.
    RemoveUnit(FindKQByName(m_last));
    units.erase(m_last);
    TakeUnits(debugger, units);
    EXPECT_EQ(HearUntil(debugger, kFPMainKQDone).header.error, kNoErr);
}

// Whichever allocation fails, the debugger is told that the units don't come, or is disconnected. That holds for libraries, too.
TEST_F(RemoteDebuggers, DontWaitForUnitsWithoutMemory)
{
    LoadLibrary();
    Load("counts.kq");
    Load("doubles.kq");
    // Set to true only to enter the loop. Each round lets more allocations succeed, until the
    // whole request passes without reaching the failing one.
    Answer answer{.lackedMemory = true};
    for (int32_t after = 0; answer.lackedMemory && !HasFailure(); after += kEach) {
        answer = AskWithoutMemory(after, kFPDbgKQsRequest, "", {kFPKQRefused, kFPKQsAnnounced, kFPMainKQDone});
        EXPECT_TRUE(answer.err != kNoAnswer || answer.isCutOff) << "no answer, with no memory after " << after;
        // Each round needs a new debugger, because one that already has the units would be refused
        // with 1444.
        AllLeave();
    }
}

TEST_F(RemoteDebuggers, GetLibrariesWithTheUnits)
{
    LoadLibrary();
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    debugger.Say(kFPDbgKQsRequest);
    // The library must come before the units, as the first message.
    const PanelClient::Message library = debugger.HearOfUnits();
    EXPECT_EQ(library.header.opCode, kFPLibraryDownload);
    EXPECT_EQ(library.header.error, kNoErr);
    EXPECT_NE(library.data.find("Tank.jqlib"), std::string::npos);
    EXPECT_TRUE(library.data.ends_with(Block(kLibrary)));
    (void)HearUntil(debugger, kFPKQsAnnounced);

    debugger.Say(kFPDbgKQsRequest);
    EXPECT_EQ(debugger.HearOfUnits().header.error, 1444) << "the debugger has all units already, so a further request must fail";

    LoadLibrary("/c/Pump.jqlib");
    // The same request that has just failed works again, since there is now a library that the
    // debugger doesn't have.
    debugger.Say(kFPDbgKQsRequest);
    EXPECT_NE(debugger.HearOfUnits().data.find("Pump.jqlib"), std::string::npos);
}

// If the debugger's machine has lost the connection unnoticed, it rejects this message, and another debugger can connect the next time.
TEST_F(RemoteDebuggers, HearSomethingWhenAnotherOneComes)
{
    PanelClient& debugger = Debug();
    ASSERT_EQ(AskIn(debugger).header.error, kNoErr);
    EXPECT_EQ(AskIn(Debug()).header.error, kDebuggedAlreadyErr);
    EXPECT_EQ(debugger.Hear().header.opCode, kFPAck);
}

// The first debugger that connects is asked for its breakpoints.
TEST_F(RemoteDebuggers, BringTheirBreakPoints)
{
    // A node's entry takes 8 bytes and its marks are byte 5 of it, so the marks of node 2 are byte
    // 2 * 8 + 5 = 21.
    constexpr size_t kEntry = 8, kMarks = 5, kTimes = 2;
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    const Refs units = AskForUnits(debugger);
    TakeUnits(debugger, units);
    const uint32_t ref = HearUntil(debugger, kFPNodeFlagsRequest).header.serverRef;
    // The same code serves both directions: the engine has asked for the debugger's marks, and the
    // debugger now asks for the engine's.
    debugger.SayOf(ref, kFPNodeFlagsRequest);
    std::string marks = HearUntil(debugger, kFPNodeFlags).data;
    // Only this byte is changed. The rest goes back as it came, so the later comparison covers the
    // whole message.
    marks[kTimes * kEntry + kMarks] = char(kNodeBreak);
    debugger.SayOf(ref, kFPNodeFlags, marks);
    EXPECT_EQ(HearUntil(debugger, kFPNodeFlagsStatus).header.error, kNoErr);
    EXPECT_TRUE(FindKQByName("doubles.kq")->GetDebugger()->HasNodeBreakPoint(kTimes));
    debugger.SayOf(ref, kFPNodeFlagsRequest);
    EXPECT_EQ(HearUntil(debugger, kFPNodeFlags).data, marks);
}

// Each place that calls a reentrant unit has a clone of it.
TEST_F(RemoteDebuggers, GetClonesBehindTheUnits)
{
    Load("doubles.kq");
    Gexon* const triples = Load("triples.kq");
    Load("watched.kq");
    // watched.kq has the one place that calls triples.kq. Without this clone, At(0) below would
    // have nothing to return.
    ASSERT_EQ(triples->m_clones->Count(), 1);
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    const Refs units = AskForUnits(debugger);
    // The clone isn't among the units; it is announced only after they have been acknowledged.
    EXPECT_EQ(units.size(), 3u);
    TakeUnits(debugger, units);
    const PanelClient::Message clone = HearUntil(debugger, kFPSubKQIdentity);
    EXPECT_EQ(DebuggedUnit(clone.header, clone.data).name, triples->m_clones->At(0)->m_identity.GetDelimitedName());
    // A clone takes a different acknowledgement from a unit, and the engine counts itself done
    // only after it.
    debugger.SayOf(clone.header.serverRef, kFPClientDownloadMainKQAck);
    EXPECT_EQ(HearUntil(debugger, kFPMainKQDone).header.error, kNoErr);
}

// -- Units that programs open

class UnitsForRemoteDebuggers : public RemoteDebuggers {
protected:
    // Opens a unit that calls another one.
    Gexon* Start()
    {
        Place("doubles.kq");
        Place("steps.kq");
        Gexon* const unit = Load("runbyref.kq");
        // The tests keep a pointer to the unit while debuggers come and go, so it must stay in
        // memory until End.
        unit->SetPurgeability(false);
        AutoDSHandle<LStrHandle> path;
        EXPECT_EQ(CToLHStr("/c/steps.kq", path.Slot()), kNoErr);
        Set(unit, 0, path.Get());
        // Returns while the program is still running, so the test can answer for the debugger that
        // the program waits for.
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        return unit;
    }
    static void End(Gexon* unit)
    {
        // The program must have ended before its unit may be purged.
        RunUntil([=] { return !IsActive(unit); });
        unit->SetPurgeability(true);
    }
};

TEST_F(UnitsForRemoteDebuggers, HoldTheProgramThatOpensThem)
{
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    Gexon* const unit = Start();
    // The unit that the program opens comes with a code of its own, because its acknowledgement
    // also releases the program. The unit that it calls follows as an ordinary download.
    const PanelClient::Message opened = HearUntil(debugger, kFPRequestedKQDownload);
    EXPECT_EQ(NameOf(opened), "steps.kq");
    const PanelClient::Message called = debugger.HearOfUnits();
    EXPECT_EQ(called.header.opCode, kFPKQDownload);
    EXPECT_EQ(NameOf(called), "doubles.kq");
    EXPECT_EQ(debugger.HearOfUnits().header.opCode, kFPKQsAnnounced);
    debugger.SayOf(called.header.serverRef, kFPClientDownloadKQAck);
    (void)HearUntil(debugger, kFPMainKQDone);
    // Everything but the opened unit has been acknowledged, and that alone must still hold the
    // program.
    EXPECT_TRUE(IsActive(unit));
    // The number from the request goes back with the acknowledgement, so that the engine finds the
    // program that waits.
    debugger.SayOf(opened.header.serverRef, kFPClientDownloadKQAckWithRef, "", {opened.header.args[0]});
    End(unit);
}

TEST_F(UnitsForRemoteDebuggers, LetTheProgramGoOnWithoutHim)
{
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    Gexon* const unit = Start();
    (void)HearUntil(debugger, kFPRequestedKQDownload);
    EXPECT_TRUE(IsActive(unit));
    // The debugger leaves without an acknowledgement. If the engine kept waiting for him, End
    // wouldn't return.
    m_clients.clear();
    End(unit);
}

TEST_F(UnitsForRemoteDebuggers, DontHoldAProgramThatIsStopped)
{
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    Gexon* const unit = Start();
    const PanelClient::Message opened = HearUntil(debugger, kFPRequestedKQDownload);
    EXPECT_EQ(ContextResetKQ(unit->m_execution.DataBlock(), 1), kNoErr);
    End(unit);
    // This acknowledgement comes when nobody waits for it any more. The ping behind it shows that
    // the engine still serves the connection.
    debugger.SayOf(opened.header.serverRef, kFPClientDownloadKQAckWithRef, "", {opened.header.args[0]});
    debugger.Say(kFPPing);
    (void)HearUntil(debugger, kFPPingReply);
}

// A client may have released the unit before the debugger's answer comes, so the engine doesn't wait for that.
TEST_F(UnitsForRemoteDebuggers, DontHoldClientsOfTheEngine)
{
    Place("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    uint32_t ref = 0;
    const PathRef path("/c/doubles.kq", PathRef::kStringUnix);
    // The call must return without an answer from the debugger: nothing lets the debugger speak
    // before the next line.
    EXPECT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted}, &ref), kNoErr);
    const FPHeader opened = HearUntil(debugger, kFPRequestedKQDownload).header;
    // A number of 0 means that nobody waits, so the plain acknowledgement is sent below instead of
    // the one with a number.
    EXPECT_EQ(opened.args[0], 0u);
    debugger.SayOf(opened.serverRef, kFPClientDownloadKQAck);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// -- Units that debuggers send

TEST_F(RemoteDebuggers, SendUnits)
{
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    // A failed load must leave the connection usable, because the next request is sent over it.
    debugger.Say(kFPLoadProbe, Image("sent.kq", "no unit"));
    EXPECT_EQ(HearUntil(debugger, kFPLoadProbeReply).header.error, kArgErr) << "an invalid unit must be answered with this error";
    debugger.Say(kFPLoadProbe, Image("sent.kq", FileOf("doubles.kq")));
    const PanelClient::Message loaded = HearUntil(debugger, kFPLoadProbeReply);
    EXPECT_EQ(loaded.header.error, kNoErr) << Lines();
    Gexon* const sent = UnitOfRefnum(loaded.header.serverRef);
    // The unit is known by the name in the image and not by that of the file, which was
    // doubles.kq.
    EXPECT_EQ(FindKQByName("sent.kq"), sent);
    EXPECT_TRUE(sent->m_execution.ObservedByRChannel(&AllFPConnections().front()->GetRChannel())) << "the debugger doesn't observe the unit that it sent";
    m_clients.clear();
    // A unit that a debugger has sent goes when he does, without a request to dispose of it.
    RunUntil([] { return !FindKQByName("sent.kq"); });
}

// Whichever allocation fails, no part of the unit remains, and the debugger is told that it wasn't loaded.
TEST_F(RemoteDebuggers, SendUnitsAlsoWhenMemoryIsShort)
{
    const std::string file = FileOf("doubles.kq");
    Answer answer{.lackedMemory = true};
    for (int32_t after = 0; answer.lackedMemory && !HasFailure(); after += kEach) {
        // The same debugger may stay for several rounds, together with a unit that was loaded, so
        // each round needs a new name.
        const std::string name = "sent" + std::to_string(after) + ".kq";
        answer = AskWithoutMemory(after, kFPLoadProbe, Image(name, file), {kFPLoadProbeReply});
        EXPECT_TRUE(answer.err != kNoAnswer || answer.isCutOff) << "no answer, with no memory after " << after << Lines();
        // Looked up before the ping in IsCutOff, which lets the engine run and perhaps remove the
        // unit of a lost connection.
        const bool isThere = FindKQByName(name);
        if (IsCutOff(*m_clients.back())) {
            AllLeave();
        } else {
            // An answer without an error must mean that the unit is there, and an error that
            // nothing of it is.
            EXPECT_EQ(isThere, !answer.err) << "the answer is wrong, with no memory after " << after << Lines();
        }
    }
}

// Debuggers open panels as development hosts do: by changes to the unit's state that both sides have.
TEST_F(RemoteDebuggers, TakePanelsWithThemThatTheyHaveOpened)
{
    using namespace fq::jq::remoteobject;
    Gexon* const counts = Load("counts.kq");
    counts->SetPurgeability(false);
    // This pointer is used until the end of the test, which is one more reason to keep the unit
    // from being purged.
    const DSHeader* const header = counts->m_execution.DataBlock()->Header();
    const PanelClient::Message shown = DebugUnit();
    const std::string unit = Word(DebuggedUnit(shown.header, shown.data).execution);
    PanelClient& debugger = *m_clients.back();
    debugger.Say(kFPAsyncMethodCall, unit + Word(kSetDSFPHeapStatusPrivate) + Word(0) + Word(1) + Word(0) + Word(0));
    debugger.Say(kFPAsyncMethodCall, unit + Word(kSetDSWindowStatusPrivate) + Word(0) + Word(1));
    // These method calls get no answer, so the test watches the header for their effect.
    RunUntil([=] { return header->fpHeapStatus && header->windowOpen; });
    m_clients.clear();
    RunUntil([] { return AllFPConnections().empty(); });
    // The debugger left without closing the panel, so the engine itself must take back both
    // states.
    EXPECT_FALSE(header->fpHeapStatus || header->windowOpen);
    counts->SetPurgeability(true);
}

// A call has opened the unit's panel at a debugger that hasn't asked for the unit.
TEST_F(RemoteDebuggers, OperatePanelsThatTheyAreShown)
{
    using namespace fq::jq::remoteobject;
    Gexon* const counts = Load("counts.kq");
    PanelClient& debugger = Debug();
    ASSERT_EQ(AskIn(debugger).header.error, kNoErr);
    uint32_t ref = 0;
    // Opens the panel from the engine's side. The debugger hasn't sent kFPDbgKQsRequest, so it
    // knows the unit only by this.
    ASSERT_EQ(PrepareRemotePanelInstance(*AllFPConnections()[0], counts, &ref), kNoErr);
    debugger.Say(kFPAsyncMethodCall, Word(counts->m_execution.ServerRef()) + Word(kSetDSWindowStatusPrivate) + Word(0) + Word(1));
    // Messages are handled in the order they were sent, so the ping's reply shows that the call
    // before it is done.
    debugger.Say(kFPPing);
    (void)HearUntil(debugger, kFPPingReply);
    EXPECT_TRUE(counts->m_execution.DataBlock()->Header()->windowOpen);
}

TEST_F(RemoteDebuggers, GetAllPointsOfAnEmptiedChart)
{
    using namespace fq::jq::remoteobject;
    constexpr uint32_t kCount = 1;
    Gexon* const counts = Load("counts.kq");
    counts->SetPurgeability(false);
    const PanelClient::Message shown = DebugUnit();
    const std::string unit = Word(DebuggedUnit(shown.header, shown.data).execution);
    PanelClient& debugger = *m_clients.back();
    debugger.Say(kFPAsyncMethodCall, unit + Word(kSetDSFPHeapStatusPrivate) + Word(0) + Word(1) + Word(0) + Word(0));
    debugger.Say(kFPAsyncMethodCall, unit + Word(kSetDSWindowStatusPrivate) + Word(0) + Word(1));
    ASSERT_EQ(ContextRunKQ(counts, 0, false, 0), kNoErr);
    // The chart must hold some points before it is emptied, and the debugger must have its panel
    // open.
    RunUntil([=] { return counts->m_execution.DataBlock()->Header()->windowOpen && Get(counts, kCount) > 5; });
    EmptyChartBehindAnUpdate(counts, kCount);
    // Until the reset is heard, a value sent in the older way would repeat points that the
    // debugger has already received by methods.
    for (uint32_t told = 0; told != kFPChartReset; told = debugger.HearOfUnits().header.opCode)
        EXPECT_NE(told, uint32_t(kFPControlValue)) << "the debugger gets the unit's new values by methods, and would draw the points twice";
    const PanelClient::Message value = HearUntil(debugger, kFPControlValue);
    EXPECT_EQ(value.header.args[0], kCount);
    // The place of the first of two words depends on the message. If args[2] were 10, they would
    // be words 31 and 32. Both must be equal and above 0.
    const size_t drawn = 3 * value.header.args[2] + 1;
    EXPECT_GT(WordAt(value.data, drawn), 0u);
    EXPECT_EQ(WordAt(value.data, drawn + 1), WordAt(value.data, drawn));
    EXPECT_EQ(ContextResetKQ(counts->m_execution.DataBlock(), 1), kNoErr);
    RunUntil([=] { return !IsActive(counts); });
    // The program is stopped first, then the debugger leaves, and only when the engine has dropped
    // his connection may the unit be purged.
    m_clients.clear();
    RunUntil([] { return AllFPConnections().empty(); });
    counts->SetPurgeability(true);
}

TEST_F(RemoteDebuggers, HarmOnlyThemselvesByDamagedMessages)
{
    // Makes a new debugger that has reserved the unit and asked for control, so that the messages
    // sent afterwards also meet these states. The answers to both requests aren't awaited.
    const auto connect = [this] {
        const uint32_t ref = DebugUnit().header.serverRef;
        m_clients.back()->SayOf(ref, kFPReserveKQ);
        m_clients.back()->SayOf(ref, kFPRequestControl);
        return ref;
    };
    SendFrom(connect, {kFPClose, kFPCloseKQ}, Image("sent.kq", FileOf("doubles.kq")));
}

// Each test begins with watched.kq running on the engine's side and known to an admitted debugger.
// Probes go through SendProbe, and Run shows that the program's result is the same with them or
// without.
class ProbesOfRemoteDebuggers : public RemoteDebuggers {
protected:
    // The node and the number of the wire that the probes are attached to.
    enum { kBegin = 2, kGiven = 1 };

    void SetUp() override
    {
        RemoteDebuggers::SetUp();
        Load("doubles.kq");
        Load("triples.kq");
        m_watched = Load("watched.kq");
        m_watched->SetPurgeability(false);
        // The pointer is good only as long as the client stays in m_clients. After a test has
        // cleared that vector, it must not be used.
        m_debugger = &Debug();
        (void)AskIn(*m_debugger);
        Refs units = AskForUnits(*m_debugger);
        TakeUnits(*m_debugger, units);
        m_ref = units["watched.kq"];
        // Set before the first run, because ShowWhatIsOnTheWires asks for a wire's value after the
        // run has ended.
        m_debugger->SayOf(m_ref, kFPSetAfterProbes, "", {1});
        EXPECT_EQ(HearUntil(*m_debugger, kFPAfterProbesSet).header.error, kNoErr);
    }
    void TearDown() override
    {
        // Allowed again before the engine is taken down, since SetUp had forbidden it.
        m_watched->SetPurgeability(true);
        RemoteDebuggers::TearDown();
    }
    // Returns the whole reply: its header has the number for commands about the probe, and the
    // first word of its data the number for method calls.
    PanelClient::Message SendProbe(const char* name)
    {
        m_debugger->Say(kFPLoadProbe, Image(name, FileOf(name), {m_ref, kBegin, kGiven}));
        const PanelClient::Message loaded = HearUntil(*m_debugger, kFPLoadProbeReply);
        EXPECT_EQ(loaded.header.error, kNoErr) << Lines();
        return loaded;
    }
    void Run()
    {
        RunToEnd(m_watched);
        // The wire carries 7 and the result is 6 * 7 = 42. MayHaveCodeOfTheirOwn puts 41 in and
        // gets 6 * 41 = 246.
        EXPECT_EQ(Get(m_watched, 1), 42);
    }

    Gexon* m_watched = nullptr;
    PanelClient* m_debugger = nullptr;
    uint32_t m_ref = 0;
};

TEST_F(ProbesOfRemoteDebuggers, ShowWhatIsOnTheWires)
{
    const uint32_t execution = WordAt(SendProbe("probe.kq").data, 0);
    Run();
    EXPECT_EQ(Get(FindKQByName("probe.kq"), 0), 7);
    // Only a method call that updates this very probe counts. Other messages may come before it,
    // and the loop below skips them.
    const auto isValue = [=](const PanelClient::Message& message) {
        return message.header.opCode == kFPAsyncMethodCall && WordAt(message.data, 0) == execution && WordAt(message.data, 1) == fq::jq::remoteobject::kUpdateDCOFromExecData;
    };
    while (!isValue(m_debugger->HearOfUnits())) {}

    // The value can also be had without the probe's panel, by the number of the wire.
    m_debugger->SayOf(m_ref, kFPGetProbeValue, "", {kGiven});
    const PanelClient::Message value = HearUntil(*m_debugger, kFPProbeValueReply);
    EXPECT_EQ(value.header.error, kNoErr);
    EXPECT_EQ(value.data, Word(7));
    m_clients.clear();
    RunUntil([] { return !FindKQByName("probe.kq"); });
    // The probe has gone with the debugger, and the program must still run to the same result
    // without it.
    Run();
}

// Debuggers may also name nodes in a record of their own.
TEST_F(RemoteDebuggers, LetClumpsGoNodeByNode)
{
    enum { kBegin = 2, kGiven = 1 };
    // Makes a record of 60 bytes that is zero except for the node at the given place. For place 5
    // it is 20 zero bytes, the 4 bytes of the node and 36 zero bytes.
    const auto record = [](size_t place, int32_t node) { return std::string(place * 4, '\0') + Word(uint32_t(node)) + std::string(60 - place * 4 - 4, '\0'); };
    // Firing a node and ending its highlighting read the node from different places in the record.
    constexpr size_t kToFire = 5, kShown = 7;
    Load("doubles.kq");
    Load("triples.kq");
    Gexon* const unit = Load("watched.kq");
    unit->SetPurgeability(false);
    {
        RemoteDebugger debugger([](const std::function<bool()>& done) { RunUntil(done); });
        Picture& watched = debugger.Attach("watched.kq", 0);
        const auto say = [&](int32_t opCode, const std::string& data, int32_t answer) {
            debugger.Line().SayOf(watched.channel, opCode, data);
            EXPECT_EQ(debugger.Await(answer).header.error, kNoErr);
        };
        // The values must be kept from before the run, since the test later expects the one behind
        // the fired node.
        debugger.KeepWires(watched, true);
        debugger.Line().Say(kFPAsyncMethodCall, Word(watched.execution) + Word(fq::jq::remoteobject::kSetDSWindowStatusPrivate) + Word(0) + Word(1));
        debugger.Line().SayOf(watched.channel, kFPChangeNodeDbgFlags, "", {kBegin, kNodeHilite, 1});
        (void)debugger.Await(kFPNodeDbgFlagsChanged);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        while (!watched.HeldAt())
            debugger.Update();
        // Counted, so the node's numbers can still be read after the picture has gone on to
        // another state.
        const CountedPtr<PendingNode> held = watched.state.FirstPendingNode();
        // The next node isn't the one shown, so the engine answers without an error but leaves the
        // queue as it is. Only the right node empties it.
        say(kFPDoneHiliting, record(kShown, held->nodeToShow + 1), kFPHilitingDone);
        EXPECT_FALSE(unit->GetDebugger()->IsHiliteQueueEmpty());
        say(kFPDoneHiliting, record(kShown, held->nodeToShow), kFPHilitingDone);
        EXPECT_TRUE(unit->GetDebugger()->IsHiliteQueueEmpty());
        // The wrong node again gets an answer without an error, and the program must still be held
        // after the update.
        say(kFPDebugFire, record(kToFire, held->nodeToReport + 1), kFPDebugFired);
        debugger.Update();
        EXPECT_TRUE(watched.HeldAt());
        debugger.Line().SayOf(watched.channel, kFPDebugFire, record(kToFire, held->nodeToReport));
        const PanelClient::Message value = debugger.Await(kFPProbeValue);  // behind the node
        EXPECT_EQ(value.header.args[0], uint32_t(kGiven));
        EXPECT_EQ(value.data, Word(7));
        // Releases whatever is still held, so that the program can run to its end.
        say(kFPDebugFire, record(kToFire, kAllNodes), kFPDebugFired);
        RunUntil([=] { return !IsActive(unit); });
    }
    // The debugger has ended with its block. The engine must have noticed that before the unit may
    // be purged.
    RunUntil([] { return AllFPConnections().empty(); });
    unit->SetPurgeability(true);
}

// The probe's code runs with each value, and stops the program where a value is too large.
TEST_F(ProbesOfRemoteDebuggers, MayHaveCodeOfTheirOwn)
{
    // The 7 of the first run passes the probe's limit, and this value exceeds it.
    constexpr int32_t kTooMuch = 41;
    const uint32_t probe = SendProbe("limit.kq").header.serverRef;
    Run();
    Set(m_watched, 0, kTooMuch);
    ASSERT_EQ(ContextRunKQ(m_watched, 0, false, 0), kNoErr);
    // A pending node shows that the probe has stopped the program. Until then there would be
    // nothing to fire.
    RunUntil([this] { return m_watched->GetDebugger()->GetPendingNodeIdx(nullptr, nullptr); });
    while (IsActive(m_watched)) {  // the program steps from now on
        // Here, too, the node stands behind 20 bytes, which is place 5. Each round frees the nodes
        // that are held at that moment, and the program stops again at later ones.
        m_debugger->SayOf(m_ref, kFPDebugFire, std::string(20, '\0') + Word(uint32_t(kAllNodes)));
        EXPECT_EQ(HearUntil(*m_debugger, kFPDebugFired).header.error, kNoErr);
    }
    EXPECT_EQ(Get(m_watched, 1), 246);
    m_debugger->SayOf(probe, kFPDisposeKQ);
    RunUntil([] { return !FindKQByName("limit.kq"); });
}

// -- Debuggers, hosts and panel clients at one unit

static void AwaitPoints(PanelClient& client)
{
    constexpr uint32_t kCount = 1;
    // Counts only values of the one control, adding 1 for a match and 0 for others, so it returns
    // after five new values of it.
    for (int32_t seen = 0; seen < 5;)
        seen += HearUntil(client, kFPControlValue).header.args[0] == kCount;
}

TEST_F(RemoteDebuggers, AndHostsAndClientsWatchOneUnit)
{
    Gexon* const unit = Load("counts.kq");
    unit->SetPurgeability(false);
    PanelHost host("counts.kq", [](const std::function<bool()>& done) { RunUntil(done); });
    host.OpenPanel();
    // The two clients come first into m_clients, so the first of them can be disconnected by its
    // place there.
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    const uint32_t shownFirst = Show(first, "counts.kq"), shownSecond = Show(second, "counts.kq");
    first.SayOf(shownFirst, kFPRequestControl);
    // Here 2 means that control is granted at once, and 1 below that it has to be waited for.
    EXPECT_EQ(HearUntil(first, kFPControlGranted).header.args[0], 2u);
    first.SayOf(shownFirst, kFPControlAccepted);
    first.SayOf(shownFirst, kFPSetControlValues, Word(2), {0, 4, 0});
    first.SayOf(shownFirst, kFPRun);
    AwaitPoints(first);
    AwaitPoints(second);
    (void)host.AwaitPacket(1);

    second.SayOf(shownSecond, kFPRequestControl);
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 1u) << "control must be granted later, not at once";
    // The first client breaks off in the middle of a message. The engine must drop it without harm
    // to the others.
    first.SendBytes("half of a header");
    m_clients.erase(m_clients.begin());
    // Nobody has released control, so its loss with the connection must pass it on to the client
    // that waits.
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 2u);
    AwaitPoints(second);
    EXPECT_TRUE(IsActive(unit));
    // Only the second client is left. The host watches, too, but counts neither here nor among the
    // connections.
    EXPECT_EQ(unit->m_remoteViewers, 1) << "the disconnected viewer still counts";
    EXPECT_EQ(AllFPConnections().size(), 1u);
    (void)host.AwaitPacket(1);

    // The debugger must be admitted and get the unit while others watch it and it runs.
    PanelClient& debugger = Debug();
    EXPECT_EQ(AskIn(debugger).header.error, kNoErr);
    debugger.Say(kFPDbgKQsRequest);
    EXPECT_EQ(debugger.HearOfUnits().header.opCode, kFPKQDownload);
    second.SayOf(shownSecond, kFPAbort);
    RunUntil([=] { return !IsActive(unit); });
    unit->SetPurgeability(true);
}

// Debuggers find the port only by its name at the service locator.
class DebuggingWithoutLocator : public RunningEngine {
protected:
    DebuggingWithoutLocator() : RunningEngine("RTTarget.LaunchAppAtBoot=True\n") {}
    ~DebuggingWithoutLocator() override
    {
        // Both are global, so they are put back for the engines of later tests.
        gAppFacts.boundAppWantsRemoteDebug = false;
        gServiceLocatorPort = m_port;
    }

private:
    // Initializing this member also changes the global port, and the former value is kept here for
    // the destructor.
    const uint16_t m_port = std::exchange(gServiceLocatorPort, uint16_t(1));  // no service listens there
};

TEST_F(DebuggingWithoutLocator, IsSwitchedOffAndSaysSo)
{
    gAppFacts.boundAppWantsRemoteDebug = true;
    JQContext* const context = GetMyComputerJQContext();
    context->RemoteDebug()->Init();
    // The start succeeds, because the missing locator is noticed only later, while the engine
    // runs.
    ASSERT_EQ(context->RemoteDebug()->StartRemoteDebugProtocol(), kNoErr) << Lines();
    RunUntil([=] { return !context->Config().debugServerEnabled; });
    EXPECT_FALSE(context->RemoteDebug()->GetState()->IsOn());
    // A debugger couldn't find this application, so the log must say why.
    EXPECT_NE(Lines().find("Remote debugging is off"), std::string::npos);
}
