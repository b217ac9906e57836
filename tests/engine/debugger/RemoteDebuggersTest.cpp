// Development hosts that debug a built application by the listener's port.
#include "engine/support/DebuggedRemotely.h"
#include "engine/support/PanelClients.h"
#include "engine/support/PanelHost.h"
#include "net/KnownNames.h"
#include "context/ContextImports.h"
#include "exec/interfaces/IDebuggee.h"
#include "components/IDebugger.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LoadState.h"
#include "panels/commands/ClientCommand.h"
#include "panels/serving/LoadImage.h"
#include "server/AccessSettings.h"
#include "server/refs/KQRef.h"
#include "support/Each.h"
#include "support/FailingMemory.h"
#include "text/strings/LString.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <map>

class RemoteDebuggers : public DebuggedRemotely<DamagedMessages> {
protected:
    RemoteDebuggers() : DebuggedRemotely("RTTarget.LaunchAppAtBoot=True\n") {}

    static JQContextRemoteDebugAppHelper& Helper() { return *GetMyComputerJQContext()->RemoteDebug(); }
    PanelClient& Debug()
    {
        m_clients.push_back(std::make_unique<PanelClient>(Helper().GetState()->Port(), [](const std::function<bool()>& done) { RunUntil(done); }));
        return *m_clients.back();
    }
    static PanelClient::Message AskIn(PanelClient& debugger)
    {
        debugger.Say(kFPConnectRequest, "\4Otto", {0x10008000, 0, 17});
        return debugger.Hear();
    }
    // A debugger who has the only unit, and sees its panel.
    PanelClient::Message DebugUnit()
    {
        PanelClient& debugger = Debug();
        EXPECT_EQ(AskIn(debugger).header.error, kNoErr);
        debugger.Say(kFPDbgKQsRequest);
        const PanelClient::Message unit = HearUntil(debugger, kFPKQDownload);
        debugger.SayOf(unit.header.serverRef, kFPClientDownloadKQAck);
        (void)HearUntil(debugger, kFPMainKQDone);
        return unit;
    }
    static std::string Block(const std::string& bytes) { return Word(uint32_t(bytes.size())) + bytes; }

    using Refs = std::map<std::string, uint32_t>;
    static std::string NameOf(const PanelClient::Message& panel) { return panel.data.substr(273, uint8_t(panel.data[272])); }
    // The engine's numbers of all units.
    Refs AskForUnits(PanelClient& debugger)
    {
        Refs units;
        debugger.Say(kFPDbgKQsRequest);
        for (;;) {
            const PanelClient::Message message = debugger.HearOfUnits();
            if (message.header.opCode == kFPKQDownload) {
                const DebuggedUnit unit(message.header, message.data);
                units[unit.name] = unit.ref;
                m_executions[unit.name] = unit.execution;
            }
            EXPECT_NE(message.header.opCode, kFPKQRefused) << message.header.error;
            if (message.header.opCode == kFPKQsAnnounced || message.header.opCode == kFPMainKQDone)
                return units;
        }
    }
    static bool IsAnsweredOrCutOff(PanelClient& debugger, uint32_t question)
    {
        constexpr int32_t kAnswers[] = {kFPKQRefused, kFPKQsAnnounced, kFPMainKQDone};
        bool isAnswered = false;
        const MgErr cutOff = CodeOf([&] {
            debugger.Say(kFPPing);
            for (FPHeader heard{}; heard.opCode != kFPPingReply; isAnswered |= heard.answers == question && std::ranges::count(kAnswers, heard.opCode))
                heard = debugger.HearOfUnits().header;
        });
        return isAnswered || cutOff;
    }
    static constexpr const char* kLibrary = "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'></Library>";
    void LoadLibrary()
    {
        std::ofstream(std::string(RootFolder()) + "/c/Tank.jqlib") << kLibrary;
        const PathRef path("/c/Tank.jqlib", PathRef::kStringUnix);
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext());
        LoadState load(identity, LoadStateFlags::kNoDialog);
        MgErr err = kNoErr;
        ASSERT_TRUE(LoadLibraryForRef(&err, identity, &load)) << err << Lines();
    }
    static void TakeUnits(PanelClient& debugger, const Refs& units)
    {
        for (const auto& [name, ref] : units)
            debugger.SayOf(ref, kFPClientDownloadKQAck);
    }

    static std::string FileOf(const char* unit)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + unit, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    struct Wire { uint32_t unit, node, number; };
    static std::string Image(const std::string& name, const std::string& file, const Wire& probed = {})
    {
        std::string image(592, '\0');
        image.replace(16, name.size() + 1, char(name.size()) + name);
        image.replace(564, sizeof probed, std::string(reinterpret_cast<const char*>(&probed), sizeof probed));
        return image + Block(file) + Block("") + Block("") + Block("") + Block("") + Block("") + Block("") + Block("") + Word(0);
    }

    Refs m_executions;  // the numbers by which changes of the units travel
};

TEST_F(RemoteDebuggers, GetTheUnitsOfTheirContext)
{
    Gexon* const unit = Load("counts.kq");
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    EXPECT_EQ(AskIn(debugger).header.args[3], 0x504F5745u) << "POWE";
    EXPECT_EQ(AskIn(Debug()).header.error, 1443) << "somebody debugs it already";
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
    debugger.SayOf(ref, kFPDebugFire);
    EXPECT_EQ(HearUntil(debugger, kFPDebugFired).header.error, kArgErr);
    debugger.SayOf(ref, kFPDisposeKQ);
    RunUntil([=] { return !unit->m_execution.DataBlock()->Header()->fpHeapStatus; });
}

// They wait for the answer, and nothing else would tell them.
TEST_F(RemoteDebuggers, HearThatAUnitHasJustGone)
{
    Gexon* const unit = Load("counts.kq");
    Load("doubles.kq");  // or the connection would end with it
    PanelClient& debugger = Debug();
    ASSERT_EQ(AskIn(debugger).header.error, kNoErr);
    const Refs units = AskForUnits(debugger);
    TakeUnits(debugger, units);
    (void)HearUntil(debugger, kFPMainKQDone);
    const uint32_t ref = units.at("counts.kq");
    RemoveUnit(unit);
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
    ASSERT_EQ(SetAppAccessList({"+panel.example"}, AccessListKind::kHosts, {444, nullptr}, &access.patterns, &access.list, nullptr), kNoErr);
    EXPECT_EQ(AskIn(Debug()).header.error, kNoErr);
    EXPECT_GT(names.ByOthers(), 0);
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
    const uint32_t last = AllFPConnections()[0]->lastUnit;
    RemoveUnit(UnitOfRefnum(last));
    std::erase_if(units, [=](const auto& unit) { return unit.second == last; });
    TakeUnits(debugger, units);
    EXPECT_EQ(HearUntil(debugger, kFPMainKQDone).header.error, kNoErr);
}

// Whichever allocation fails, also for a library: he hears that they don't come, or loses his connection.
TEST_F(RemoteDebuggers, DontWaitForUnitsWithoutMemory)
{
    constexpr uint32_t kQuestion = 7777;
    LoadLibrary();
    Load("counts.kq");
    Load("doubles.kq");
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed && !HasFailure(); after++) {
        PanelClient& debugger = Debug();
        ASSERT_EQ(AskIn(debugger).header.error, kNoErr);
        {
            FPHeader request{};
            request.opCode = kFPDbgKQsRequest;
            request.sequence = kQuestion;
            const FPServerConnectionPtr connection = AllFPConnections().front();
            const FailingAllocation failing(after);
            ClientCommand command{*connection, request, {}};
            commands::RequestUnits(command);
            RunIdleStep(false);
            hasFailed = FailingAllocation::HasFailed();
        }
        EXPECT_TRUE(IsAnsweredOrCutOff(debugger, kQuestion)) << "without memory after " << after;
        m_clients.clear();
        RunUntil([] { return AllFPConnections().empty(); });
    }
}

TEST_F(RemoteDebuggers, GetLibrariesWithTheUnits)
{
    LoadLibrary();
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    debugger.Say(kFPDbgKQsRequest);
    const PanelClient::Message library = debugger.HearOfUnits();
    EXPECT_EQ(library.header.opCode, kFPLibraryDownload);
    EXPECT_EQ(library.header.error, kNoErr);
    EXPECT_NE(library.data.find("Tank.jqlib"), std::string::npos);
    EXPECT_TRUE(library.data.ends_with(Block(kLibrary)));
    (void)HearUntil(debugger, kFPKQsAnnounced);

    debugger.Say(kFPDbgKQsRequest);
    EXPECT_EQ(debugger.HearOfUnits().header.error, 1444) << "he has got all";
}

// Who comes first is asked what he has marked.
TEST_F(RemoteDebuggers, BringTheirBreakPoints)
{
    constexpr size_t kEntry = 8, kMarks = 5, kTimes = 2;
    Load("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    const Refs units = AskForUnits(debugger);
    TakeUnits(debugger, units);
    const uint32_t ref = HearUntil(debugger, kFPNodeFlagsRequest).header.serverRef;
    debugger.SayOf(ref, kFPNodeFlagsRequest);
    std::string marks = HearUntil(debugger, kFPNodeFlags).data;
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
    ASSERT_EQ(triples->m_clones->Count(), 1);
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    const Refs units = AskForUnits(debugger);
    EXPECT_EQ(units.size(), 3u);
    TakeUnits(debugger, units);
    const PanelClient::Message clone = HearUntil(debugger, kFPSubKQIdentity);
    EXPECT_EQ(UnitOfRefnum(clone.header.serverRef), triples->m_clones->At(0));
    EXPECT_EQ(WordAt(clone.data, 0), triples->m_clones->At(0)->m_execution.ServerRef());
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
        unit->SetPurgeability(false);
        AutoDSHandle<LStrHandle> path;
        EXPECT_EQ(CToLHStr("/c/steps.kq", path.Slot()), kNoErr);
        Set(unit, 0, path.Get());
        EXPECT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        return unit;
    }
    static void End(Gexon* unit)
    {
        RunUntil([=] { return !IsActive(unit); });
        unit->SetPurgeability(true);
    }
};

TEST_F(UnitsForRemoteDebuggers, HoldTheProgramThatOpensThem)
{
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    Gexon* const unit = Start();
    const PanelClient::Message opened = HearUntil(debugger, kFPRequestedKQDownload);
    EXPECT_EQ(NameOf(opened), "steps.kq");
    const PanelClient::Message called = debugger.HearOfUnits();
    EXPECT_EQ(called.header.opCode, kFPKQDownload);
    EXPECT_EQ(NameOf(called), "doubles.kq");
    EXPECT_EQ(debugger.HearOfUnits().header.opCode, kFPKQsAnnounced);
    debugger.SayOf(called.header.serverRef, kFPClientDownloadKQAck);
    (void)HearUntil(debugger, kFPMainKQDone);
    EXPECT_TRUE(IsActive(unit));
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
    debugger.SayOf(opened.header.serverRef, kFPClientDownloadKQAckWithRef, "", {opened.header.args[0]});
    debugger.Say(kFPPing);
    (void)HearUntil(debugger, kFPPingReply);
}

// Nobody would be there when his answer comes.
TEST_F(UnitsForRemoteDebuggers, DontHoldClientsOfTheEngine)
{
    Place("doubles.kq");
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    uint32_t ref = 0;
    const PathRef path("/c/doubles.kq", PathRef::kStringUnix);
    EXPECT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted}, &ref), kNoErr);
    const FPHeader opened = HearUntil(debugger, kFPRequestedKQDownload).header;
    EXPECT_EQ(opened.args[0], 0u);
    debugger.SayOf(opened.serverRef, kFPClientDownloadKQAck);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
}

// -- Units that debuggers send

TEST_F(RemoteDebuggers, SendUnits)
{
    PanelClient& debugger = Debug();
    (void)AskIn(debugger);
    debugger.Say(kFPLoadProbe, Image("sent.kq", "no unit"));
    EXPECT_EQ(HearUntil(debugger, kFPLoadProbeReply).header.error, kArgErr) << "whatever is wrong with it";
    debugger.Say(kFPLoadProbe, Image("sent.kq", FileOf("doubles.kq")));
    const PanelClient::Message loaded = HearUntil(debugger, kFPLoadProbeReply);
    EXPECT_EQ(loaded.header.error, kNoErr) << Lines();
    Gexon* const sent = UnitOfRefnum(loaded.header.serverRef);
    EXPECT_EQ(FindKQByName("sent.kq"), sent);
    EXPECT_TRUE(sent->m_execution.ObservedByRChannel(&AllFPConnections().front()->GetRChannel())) << "he sees what it does";
    m_clients.clear();
    RunUntil([] { return !FindKQByName("sent.kq"); });
}

// Whichever allocation fails: nothing stays of the unit, and he hears that it isn't there.
TEST_F(RemoteDebuggers, SendUnitsAlsoWhenMemoryIsShort)
{
    constexpr uint32_t kQuestion = 7777;
    const std::string file = FileOf("doubles.kq");
    PanelClient& debugger = Debug();
    ASSERT_EQ(AskIn(debugger).header.error, kNoErr);
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed && !HasFailure(); after += kEach) {
        const std::string name = "sent" + std::to_string(after) + ".kq", image = Image(name, file);
        FPHeader request{};
        request.opCode = kFPLoadProbe;
        request.sequence = kQuestion;
        {
            const FPServerConnectionPtr connection = AllFPConnections().front();
            ClientCommand command{*connection, request, {reinterpret_cast<const uint8_t*>(image.data()), image.size()}};
            const FailingAllocation failing(after);
            LoadKQFromMemImage(command);
            hasFailed = FailingAllocation::HasFailed();
        }
        const MgErr err = HearUntil(debugger, kFPLoadProbeReply).header.error;
        EXPECT_EQ(!err, FindKQByName(name.c_str()) != nullptr) << "after " << after << Lines();
    }
}

// As a development host does: by changes of the unit that both have.
TEST_F(RemoteDebuggers, TakePanelsWithThemThatTheyHaveOpened)
{
    using namespace fq::jq::remoteobject;
    Gexon* const counts = Load("counts.kq");
    counts->SetPurgeability(false);
    const DSHeader* const header = counts->m_execution.DataBlock()->Header();
    const PanelClient::Message shown = DebugUnit();
    const std::string unit = Word(DebuggedUnit(shown.header, shown.data).execution);
    PanelClient& debugger = *m_clients.back();
    debugger.Say(kFPAsyncMethodCall, unit + Word(kSetDSFPHeapStatusPrivate) + Word(0) + Word(1) + Word(0) + Word(0));
    debugger.Say(kFPAsyncMethodCall, unit + Word(kSetDSWindowStatusPrivate) + Word(0) + Word(1));
    RunUntil([=] { return header->fpHeapStatus && header->windowOpen; });
    m_clients.clear();
    RunUntil([] { return AllFPConnections().empty(); });
    EXPECT_FALSE(header->fpHeapStatus || header->windowOpen);
    counts->SetPurgeability(true);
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
    ASSERT_EQ(ContextRunKQ(counts, 0, 0, 0), kNoErr);
    RunUntil([=] { return counts->m_execution.DataBlock()->Header()->windowOpen && Get(counts, kCount) > 5; });
    EmptyChartBehindAnUpdate(counts, kCount);
    (void)HearUntil(debugger, kFPChartReset);
    const PanelClient::Message value = HearUntil(debugger, kFPControlValue);
    EXPECT_EQ(value.header.args[0], kCount);
    const size_t drawn = 3 * value.header.args[2] + 1;
    EXPECT_GT(WordAt(value.data, drawn), 0u);
    EXPECT_EQ(WordAt(value.data, drawn + 1), WordAt(value.data, drawn));
    EXPECT_EQ(ContextResetKQ(counts->m_execution.DataBlock(), 1), kNoErr);
    RunUntil([=] { return !IsActive(counts); });
    m_clients.clear();
    RunUntil([] { return AllFPConnections().empty(); });
    counts->SetPurgeability(true);
}

TEST_F(RemoteDebuggers, HarmOnlyThemselvesByDamagedMessages)
{
    const auto connect = [this] {
        const uint32_t ref = DebugUnit().header.serverRef;
        m_clients.back()->SayOf(ref, kFPReserveKQ);
        m_clients.back()->SayOf(ref, kFPRequestControl);
        return ref;
    };
    SendFrom(connect, {kFPClose, kFPCloseKQ}, Image("sent.kq", FileOf("doubles.kq")));
}

class ProbesOfRemoteDebuggers : public RemoteDebuggers {
protected:
    enum { kBegin = 2, kGiven = 1 };

    void SetUp() override
    {
        RemoteDebuggers::SetUp();
        Load("doubles.kq");
        Load("triples.kq");
        m_watched = Load("watched.kq");
        m_watched->SetPurgeability(false);
        m_debugger = &Debug();
        (void)AskIn(*m_debugger);
        Refs units = AskForUnits(*m_debugger);
        TakeUnits(*m_debugger, units);
        m_ref = units["watched.kq"];
        m_debugger->SayOf(m_ref, kFPSetAfterProbes, "", {1});
        EXPECT_EQ(HearUntil(*m_debugger, kFPAfterProbesSet).header.error, kNoErr);
    }
    void TearDown() override
    {
        m_watched->SetPurgeability(true);
        RemoteDebuggers::TearDown();
    }
    uint32_t SendProbe(const char* name)
    {
        m_debugger->Say(kFPLoadProbe, Image(name, FileOf(name), {m_ref, kBegin, kGiven}));
        const PanelClient::Message loaded = HearUntil(*m_debugger, kFPLoadProbeReply);
        EXPECT_EQ(loaded.header.error, kNoErr) << Lines();
        return loaded.header.serverRef;
    }
    void Run()
    {
        RunToEnd(m_watched);
        EXPECT_EQ(Get(m_watched, 1), 42);
    }

    Gexon* m_watched = nullptr;
    PanelClient* m_debugger = nullptr;
    uint32_t m_ref = 0;
};

TEST_F(ProbesOfRemoteDebuggers, ShowWhatIsOnTheWires)
{
    const uint32_t probe = SendProbe("probe.kq");
    Run();
    EXPECT_EQ(Get(UnitOfRefnum(probe), 0), 7);
    const uint32_t execution = UnitOfRefnum(probe)->m_execution.ServerRef();
    const auto isValue = [=](const PanelClient::Message& message) {
        return message.header.opCode == kFPAsyncMethodCall && WordAt(message.data, 0) == execution && WordAt(message.data, 1) == fq::jq::remoteobject::kUpdateDCOFromExecData;
    };
    while (!isValue(m_debugger->HearOfUnits())) {}

    m_debugger->SayOf(m_ref, kFPGetProbeValue, "", {kGiven});
    const PanelClient::Message value = HearUntil(*m_debugger, kFPProbeValueReply);
    EXPECT_EQ(value.header.error, kNoErr);
    EXPECT_EQ(value.data, Word(7));
    m_clients.clear();
    RunUntil([] { return !FindKQByName("probe.kq"); });
    Run();
}

// A debugger who doesn't take part in changes of the unit's debugger names nodes by a record of his own.
TEST_F(ProbesOfRemoteDebuggers, LetClumpsGoNodeByNode)
{
    const auto record = [](size_t place, int32_t node) { return std::string(place * 4, '\0') + Word(uint32_t(node)) + std::string(60 - place * 4 - 4, '\0'); };
    const auto say = [&](int32_t opCode, const std::string& data, int32_t answer) {
        m_debugger->SayOf(m_ref, opCode, data);
        EXPECT_EQ(HearUntil(*m_debugger, answer).header.error, kNoErr);
    };
    constexpr size_t kToFire = 5, kShown = 7;
    const IDebugger& debugger = *m_watched->GetDebugger();
    m_debugger->Say(kFPAsyncMethodCall, Word(m_executions.at("watched.kq")) + Word(fq::jq::remoteobject::kSetDSWindowStatusPrivate) + Word(0) + Word(1));
    m_debugger->SayOf(m_ref, kFPChangeNodeDbgFlags, "", {kBegin, kNodeHilite, 1});
    (void)HearUntil(*m_debugger, kFPNodeDbgFlagsChanged);
    ASSERT_EQ(ContextRunKQ(m_watched, 0, 0, 0), kNoErr);
    int32_t toFire = 0, shown = 0;
    RunUntil([&] { return debugger.GetPendingNodeIdx(&toFire, &shown); });
    say(kFPDoneHiliting, record(kShown, shown + 1), kFPHilitingDone);
    EXPECT_FALSE(debugger.IsHiliteQueueEmpty());
    say(kFPDoneHiliting, record(kShown, shown), kFPHilitingDone);
    EXPECT_TRUE(debugger.IsHiliteQueueEmpty());
    say(kFPDebugFire, record(kToFire, toFire + 1), kFPDebugFired);
    EXPECT_TRUE(debugger.GetPendingNodeIdx(nullptr, nullptr));
    m_debugger->SayOf(m_ref, kFPDebugFire, record(kToFire, toFire));
    const PanelClient::Message value = HearUntil(*m_debugger, kFPProbeValue);  // behind the node
    EXPECT_EQ(value.header.args[0], uint32_t(kGiven));
    EXPECT_EQ(value.data, Word(7));
    say(kFPDebugFire, record(kToFire, kAllNodes), kFPDebugFired);
    RunUntil([this] { return !IsActive(m_watched); });
}

// It runs with each value, and stops the program where one is too large.
TEST_F(ProbesOfRemoteDebuggers, MayHaveCodeOfTheirOwn)
{
    constexpr int32_t kTooMuch = 41;
    const uint32_t probe = SendProbe("limit.kq");
    Run();
    Set(m_watched, 0, kTooMuch);
    ASSERT_EQ(ContextRunKQ(m_watched, 0, 0, 0), kNoErr);
    RunUntil([this] { return m_watched->GetDebugger()->GetPendingNodeIdx(nullptr, nullptr); });
    while (IsActive(m_watched)) {  // it steps from now on
        m_debugger->SayOf(m_ref, kFPDebugFire, std::string(20, '\0') + Word(uint32_t(kAllNodes)));
        EXPECT_EQ(HearUntil(*m_debugger, kFPDebugFired).header.error, kNoErr);
    }
    EXPECT_EQ(Get(m_watched, 1), 246);
    m_debugger->SayOf(probe, kFPDisposeKQ);
    RunUntil([] { return !FindKQByName("limit.kq"); });
}

// -- All together

static void AwaitPoints(PanelClient& client)
{
    constexpr uint32_t kCount = 1;
    for (int32_t seen = 0; seen < 5;)
        seen += HearUntil(client, kFPControlValue).header.args[0] == kCount;
}

TEST_F(RemoteDebuggers, AndHostsAndClientsWatchOneUnit)
{
    Gexon* const unit = Load("counts.kq");
    unit->SetPurgeability(false);
    PanelHost host("counts.kq", [](const std::function<bool()>& done) { RunUntil(done); });
    host.OpenPanel();
    PanelClient& first = Connect();
    PanelClient& second = Connect();
    const uint32_t shownFirst = Show(first, "counts.kq"), shownSecond = Show(second, "counts.kq");
    first.SayOf(shownFirst, kFPRequestControl);
    EXPECT_EQ(HearUntil(first, kFPControlGranted).header.args[0], 2u);
    first.SayOf(shownFirst, kFPControlAccepted);
    first.SayOf(shownFirst, kFPSetControlValues, Word(2), {0, 4, 0});
    first.SayOf(shownFirst, kFPRun);
    AwaitPoints(first);
    AwaitPoints(second);
    (void)host.AwaitPacket(1);

    second.SayOf(shownSecond, kFPRequestControl);
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 1u) << "later";
    first.SendBytes("half of a header");
    m_clients.erase(m_clients.begin());
    EXPECT_EQ(HearUntil(second, kFPControlGranted).header.args[0], 2u);
    AwaitPoints(second);
    EXPECT_TRUE(IsActive(unit));
    EXPECT_EQ(unit->m_remoteViewers, 1) << "nothing is left of the dead one";
    EXPECT_EQ(AllFPConnections().size(), 1u);
    (void)host.AwaitPacket(1);

    PanelClient& debugger = Debug();
    EXPECT_EQ(AskIn(debugger).header.error, kNoErr);
    debugger.Say(kFPDbgKQsRequest);
    EXPECT_EQ(debugger.HearOfUnits().header.opCode, kFPKQDownload);
    second.SayOf(shownSecond, kFPAbort);
    RunUntil([=] { return !IsActive(unit); });
    unit->SetPurgeability(true);
}

// Debuggers find the port by its name only.
class DebuggingWithoutLocator : public RunningEngine {
protected:
    DebuggingWithoutLocator() : RunningEngine("RTTarget.LaunchAppAtBoot=True\n") {}
    ~DebuggingWithoutLocator() override
    {
        gAppFacts.boundAppWantsRemoteDebug = false;
        gServiceLocatorPort = m_port;
    }

private:
    const uint16_t m_port = std::exchange(gServiceLocatorPort, uint16_t(1));  // where nobody listens
};

TEST_F(DebuggingWithoutLocator, IsSwitchedOffAndSaysSo)
{
    gAppFacts.boundAppWantsRemoteDebug = true;
    JQContext* const context = GetMyComputerJQContext();
    context->RemoteDebug()->Init();
    ASSERT_EQ(context->RemoteDebug()->StartRemoteDebugProtocol(), kNoErr) << Lines();
    RunUntil([=] { return !context->Config().debugServerEnabled; });
    EXPECT_FALSE(context->RemoteDebug()->GetState()->IsOn());
    EXPECT_NE(Lines().find("Remote debugging is off"), std::string::npos);
}
