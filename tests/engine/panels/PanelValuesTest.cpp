// Development hosts and panel clients see what running programs write to their panels.
#include "core/signals/Notifier.h"
#include "engine/support/PanelClients.h"
#include "engine/support/PanelHost.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/mirror/RemoteKQObj.h"
#include "exec/panel/DCOTransfer.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "panels/updates/RemoteChanges.h"
#include "server/NetworkServers.h"
#include "server/properties/ValueCell.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "support/HeldClock.h"
#include "support/TimeLimit.h"
#include "text/streams/BinDataWriter.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "units/testset/TestSet.h"
#include <cstring>

namespace {

class PanelValues : public PanelClientsOfTheEngine {
protected:
    using PanelClientsOfTheEngine::PanelClientsOfTheEngine;

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        m_unit = Load("counts.kq");
    }
    void TearDown() override
    {
        m_host.reset();
        m_client.reset();
        RunUntil([] { return AllFPConnections().empty(); });
        Stop();
        PanelClientsOfTheEngine::TearDown();
    }
    void Start() { ASSERT_EQ(ContextRunKQ(m_unit, 0, false, 0), kNoErr); }
    // A unit that a client has opened is unloaded as soon as it has ended and the client is gone.
    static bool Runs()
    {
        const Gexon* const unit = FindKQByName("counts.kq");
        return unit && IsActive(unit);
    }
    void Stop()
    {
        if (Runs()) {
            EXPECT_EQ(ContextResetKQ(m_unit->m_execution.DataBlock(), 1), kNoErr);
        }
        RunUntil([] { return !Runs(); });
    }
    PanelHost& Connect()
    {
        m_host = std::make_unique<PanelHost>("counts.kq", [](const std::function<bool()>& done) { RunUntil(done); });
        return *m_host;
    }
    // Waits until the host has seen all values, and the engine knows that.
    void AwaitThatAllIsSeen(std::map<uint32_t, std::string>* atHost)
    {
        const TimeLimit limit;
        while (!m_host->hasSeenAll)
            m_host->Update(atHost);
    }
    // Returns the engine's number of the unit.
    uint32_t ShowToClient()
    {
        m_client = std::make_unique<PanelClient>(PortForViewers(), [](const std::function<bool()>& done) { RunUntil(done); });
        EXPECT_EQ(m_client->AskIn(), kNoErr);
        m_client->Say(kFPClientKQRequest, "\011counts.kq");
        const FPHeader panel = m_client->HearOfUnits().header;
        EXPECT_EQ(panel.opCode, kFPKQDownload) << panel.error;
        m_client->SayOf(panel.serverRef, kFPClientDownloadKQAck);
        return panel.serverRef;
    }
    Shown AwaitAtClient(uint32_t element)
    {
        PanelClient::Message message = m_client->HearOfUnits();
        while (message.header.opCode != kFPControlValue || message.header.args[0] != element)
            message = m_client->HearOfUnits();
        return Shown(WordsOf(message.data), message.header.args[2]);
    }
    // Each point must come once and in order, except those that a full chart has dropped. Returns the last point.
    template <class Await> uint32_t ExpectCount(uint32_t from, uint32_t atLeast, Await await)
    {
        while (from < atLeast) {
            const Words points = await().points;
            if (points.size() >= kKeptPoints && points.front() > from)
                from = points.front() - 1;
            for (const uint32_t point : points)
                EXPECT_EQ(point, ++from);
        }
        return from;
    }
    uint32_t ExpectCount(uint32_t from, uint32_t atLeast)
    {
        return ExpectCount(from, atLeast, [this] { return m_host->AwaitValue(kCount); });
    }

    static constexpr uint32_t kKeptPoints = 100;  // the points that a chart keeps
    enum Terminal : int32_t { kStep, kCount };
    Gexon* m_unit = nullptr;
    std::unique_ptr<PanelHost> m_host;
    std::unique_ptr<PanelClient> m_client;
};

// With the setting, hosts get the unit's changes as methods although clients show it.
class PanelValuesForAll : public PanelValues, public testing::WithParamInterface<const char*> {
protected:
    PanelValuesForAll() : PanelValues(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(WithMirrors, PanelValuesForAll, testing::Values("", "RemotePanelRemoteKQObjReady=True\n"));

}  // namespace

TEST_F(PanelValues, ReachADevelopmentHostWithTheirCharts)
{
    Connect().OpenPanel();
    EXPECT_EQ(m_host->AwaitValue(kStep).value, 1u);
    Start();
    ExpectCount(0, 20);
}

TEST_F(PanelValues, ComeAgainOneByOneWhenAHostAsks)
{
    Connect().OpenPanel();
    EXPECT_EQ(m_host->AwaitValue(kStep).value, 1u);
    std::map<uint32_t, std::string> shown;
    m_host->Update(&shown);  // takes all values that come unasked
    shown.clear();
    m_host->AskForValue(kStep, false);
    m_host->Update(&shown);
    EXPECT_FALSE(shown.contains(kStep)) << "the host received a value again that it already has";
    m_host->AskForValue(kStep, true);
    EXPECT_EQ(m_host->AwaitValue(kStep).value, 1u);
}

TEST_F(PanelValues, AreAllThereForAHostThatComesLater)
{
    Start();
    RunUntil([this] { return Get(m_unit, kCount) > 10; });
    EXPECT_FALSE(m_unit->m_execution.DataBlock()->Header()->updateQueue) << "the unit queues updates although no host shows its panel";
    Connect().OpenPanel();
    ExpectCount(0, 30);

    m_host.reset();  // the cable is pulled
    const DSHeader* const header = m_unit->m_execution.DataBlock()->Header();
    RunUntil([&] { return !header->fpHeapStatus; });
    EXPECT_FALSE(header->windowOpen || header->wantsNewValues);
    const int32_t before = Get(m_unit, kCount);
    RunUntil([&] { return Get(m_unit, kCount) > before; });

    Connect().OpenPanel();
    const Shown shown = m_host->AwaitValue(kCount);
    EXPECT_GT(int32_t(shown.value), before);
    EXPECT_EQ(shown.points.size(), std::min(shown.points.back(), kKeptPoints)) << "the host must receive all points since the start";
}

TEST_P(PanelValuesForAll, AreTheSameForHostsAndPanelClients)
{
    Start();
    Connect().OpenPanel();
    uint32_t atHost = ExpectCount(0, 20);
    ShowToClient();
    const auto atClient = [this] { return AwaitAtClient(kCount); };
    const uint32_t seen = ExpectCount(0, 40, atClient);
    atHost = ExpectCount(atHost, 60);
    m_client.reset();
    RunUntil([this] { return !m_unit->m_remoteViewers; });
    EXPECT_TRUE(m_unit->m_execution.DataBlock()->Header()->fpHeapStatus) << "the panel was closed although the host still shows it";
    ExpectCount(atHost, std::max(atHost, seen) + 20);

    m_host.reset();
    ShowToClient();
    Connect().OpenPanel();
    ExpectCount(0, 40);
    ExpectCount(0, 40, atClient);
}

TEST_F(PanelValues, OfACalledUnitBeginWithWhatItsCallerGives)
{
    enum { kLeft, kRight, kTotal, kTerminals };
    const TimeLimit limit;
    Load("sum.kq");
    Gexon* const caller = Load("sumtwice.kq");
    for (const int32_t terminal : {0, 1, 2})
        Set(caller, terminal, 7 + terminal);
    ShowToClient();
    m_client->Say(kFPClientKQRequest, "\6sum.kq");
    const uint32_t ref = HearUntil(*m_client, kFPKQDownload).header.serverRef;
    m_client->SayOf(ref, kFPClientDownloadKQAck);
    while (HearUntil(*m_client, kFPKQState).header.serverRef != ref) {}
    RunToEnd(caller);
    for (std::array<uint32_t, kTerminals> shown{}; shown != std::array<uint32_t, kTerminals>{7 + 8, 9, 7 + 8 + 9};) {
        const PanelClient::Message message = m_client->HearOfUnits();
        if (message.header.serverRef == ref && message.header.opCode == kFPControlValue && message.header.args[0] < kTerminals)
            shown[message.header.args[0]] = Shown(WordsOf(message.data), message.header.args[2]).value;
    }
}

// A page that is loaded anew has lost all points.
TEST_F(PanelValues, BeginWithTheFirstPointBehindEachDownload)
{
    const auto atClient = [this] { return AwaitAtClient(kCount); };
    Start();
    ShowToClient();
    ExpectCount(0, 20, atClient);
    m_client->Say(kFPClientKQRequest, "\011counts.kq");
    const uint32_t ref = HearUntil(*m_client, kFPKQDownload).header.serverRef;
    m_client->SayOf(ref, kFPClientDownloadKQAck);
    ExpectCount(0, 40, atClient);
}

TEST_F(PanelValues, GoOnBehindAChartThatWasEmptied)
{
    Start();
    ShowToClient();
    const uint32_t seen = ExpectCount(0, 20, [this] { return AwaitAtClient(kCount); });
    EXPECT_EQ(ClearChartHistoryOfDCO(m_unit->m_execution.DataBlock(), kCount, 0), kNoErr);
    while (m_client->HearOfUnits().header.opCode != kFPChartReset) {
    }
    Shown shown = AwaitAtClient(kCount);
    while (shown.points.empty())
        shown = AwaitAtClient(kCount);
    EXPECT_GE(shown.points.front(), seen);
    ExpectCount(shown.points.back(), shown.points.back() + 10, [this] { return AwaitAtClient(kCount); });
}

TEST_F(PanelValues, BeginAnewAtAHostWhenAClientEmptiesTheirChart)
{
    Start();
    Connect().OpenPanel();
    const uint32_t seen = ExpectCount(0, 20), ref = ShowToClient();
    m_client->SayOf(ref, kFPRequestControl);
    (void)HearUntil(*m_client, kFPControlGranted);
    m_client->SayOf(ref, kFPPanelEvent, "", {kCount, 0});
    const RTCommandHeader emptied = m_host->Await(kOpClearChartHistory).header;
    EXPECT_EQ(Words(emptied.args, emptied.args + 2), (Words{kCount, 0}));
    Shown shown = m_host->AwaitValue(kCount);
    while (shown.points.empty())
        shown = m_host->AwaitValue(kCount);
    EXPECT_GT(shown.points.front(), seen);
    ExpectCount(shown.points.back(), shown.points.back() + 10);
    (void)HearUntil(*m_client, kFPChartReset);
}

// The host may be told late, or never. Points that an update brings before it is told are sent again afterwards.
TEST_F(PanelValues, OfAnEmptiedChartGoAtOnceAndNewOnesAreKept)
{
    Start();
    Connect().OpenPanel();
    ExpectCount(0, 20);
    EmptyChartBehindAnUpdate(m_unit, kCount);
    (void)m_host->Await(kOpClearChartHistory);
    const PanelHost::Packet packet = m_host->AwaitPacket(kCount);
    const uint32_t *const drawn = &packet.words[3 * packet.charts + 1], all = drawn[0], sent = drawn[1];
    EXPECT_GT(all, 0u);
    EXPECT_EQ(sent, all);
}

// Sets a control as a program does, by a reference to the unit.
static void SetStep(int32_t step)
{
    JqVariant value, *place = &value;
    LStrHandle name = nullptr;
    uint32_t ref = 0;
    JQObjParamRec parameters[3];
    parameters[1].data = &name, parameters[2].data = &place;
    ValueCell(&name).PutText(std::string_view("step"));
    EXPECT_EQ(value.SetContents(&step, GetiL()), kNoErr);
    EXPECT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName("counts.kq"), {.options = kKQRefTrusted}, &ref), kNoErr);
    EXPECT_EQ(KQRefDoMethod(ref, {.method = 1051, .count = 3, .parameters = parameters, .caller = kLocalCaller}), kNoErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    DSDisposeHandle(name);
}

TEST_P(PanelValuesForAll, ReachEverybodyWhoeverSetsThem)
{
    const TimeLimit limit;
    std::map<uint32_t, std::string> atHost;
    const auto awaitAtHost = [&](uint32_t step) {
        while (atHost[kStep] != Bytes(&step, 4))
            m_host->Update(&atHost);
    };
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    SetStep(2);
    awaitAtHost(2);  // comes as a method

    const uint32_t ref = ShowToClient();
    m_client->SayOf(ref, kFPRequestControl);
    (void)HearUntil(*m_client, kFPControlGranted);
    SetStep(3);
    awaitAtHost(3);  // comes as a message
    while (AwaitAtClient(kStep).value != 3) {}  // this client gets the value, though it operates the panel
    const uint32_t four = 4, five = 5;
    m_client->SayOf(ref, kFPSetControlValues, Bytes(&four, 4), {kStep, 4});
    awaitAtHost(4);
    m_host->SetValue(kStep, Bytes(&five, 4));
    while (AwaitAtClient(kStep).value != 5) {}
    m_unit->SetPurgeability(true);
}

// The host gets no messages before its window is open, and the engine doesn't compare all values again once the last client is gone.
TEST_F(PanelValues, ReachAHostThatOpensThePanelWhileAClientSetsThemAndLeaves)
{
    const TimeLimit limit;
    m_unit->SetPurgeability(false);
    const uint32_t ref = ShowToClient(), seven = 7;
    m_client->SayOf(ref, kFPRequestControl);
    (void)HearUntil(*m_client, kFPControlGranted);
    std::map<uint32_t, std::string> atHost;
    Connect().SayThatPanelIsThere(true);
    m_host->Update(&atHost);
    m_client->SayOf(ref, kFPSetControlValues, Bytes(&seven, 4), {kStep, 4});
    m_client->Say(kFPPing);
    (void)HearUntil(*m_client, kFPPingReply);
    m_client.reset();
    RunUntil([] { return AllFPConnections().empty(); });
    m_host->OpenWindow(true);
    m_host->Update(&atHost);
    EXPECT_EQ(atHost[kStep], Bytes(&seven, 4));
    m_unit->SetPurgeability(true);
}

TEST_F(PanelValues, AreSetByWhoWaitsOnceTheHostHasClosedHisWindow)
{
    enum Answer : uint32_t { kLater = 1, kNow };
    const TimeLimit limit;
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    m_host->TakeControl();
    const uint32_t ref = ShowToClient();
    m_client->SayOf(ref, kFPRequestControl);
    EXPECT_EQ(HearUntil(*m_client, kFPControlGranted).header.args[0], kLater);
    m_host->OpenPanel(false);
    EXPECT_EQ(HearUntil(*m_client, kFPControlGranted).header.args[0], kNow);
    m_unit->SetPurgeability(true);
}

TEST_F(PanelValues, AreTheSameForAClientWhoSetsOneWhileAProgramDoes)
{
    const TimeLimit limit;
    m_unit->SetPurgeability(false);
    const uint32_t ref = ShowToClient(), four = 4;
    m_client->SayOf(ref, kFPRequestControl);
    (void)HearUntil(*m_client, kFPControlGranted);
    m_client->Say(kFPPing);
    (void)HearUntil(*m_client, kFPPingReply);
    SetStep(3);
    RunUntil([this] { return m_client->HasNews(); });  // the client hasn't read the value yet
    m_client->SayOf(ref, kFPSetControlValues, Bytes(&four, 4), {kStep, 4});
    m_client->Say(kFPPing);
    uint32_t shown = four;
    for (PanelClient::Message message = m_client->HearOfUnits(); message.header.opCode != kFPPingReply; message = m_client->HearOfUnits())
        if (message.header.opCode == kFPControlValue && message.header.args[0] == kStep)
            shown = WordAt(message.data, 0);
    EXPECT_EQ(shown, four) << "the client doesn't show the unit's value";
    m_unit->SetPurgeability(true);
}

// An echo of a value could overwrite the client's next one. Once the client pauses, it gets the present value, which a program may have set.
TEST_P(PanelValuesForAll, ArentToldToWhoSetsThemUntilHeRests)
{
    constexpr uint32_t kOfProgram = 3, kLast = 23, kRests = 10;  // kRests: pauses that a busy machine may cause
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    const uint32_t ref = ShowToClient();
    m_client->SayOf(ref, kFPRequestControl);
    (void)HearUntil(*m_client, kFPControlGranted);
    m_client->Say(kFPPing);
    (void)HearUntil(*m_client, kFPPingReply);
    const auto hear = [this] {  // reads a message without acknowledging it
        const PanelClient::Message message = m_client->Hear();
        return message.header.opCode == kFPControlValue && message.header.args[0] == kStep ? WordAt(message.data, 0) : 0;
    };
    SetStep(kOfProgram);
    while (hear() != kOfProgram) {}
    for (uint32_t step = kOfProgram + 1; step <= kLast; step++)
        m_client->SayOf(ref, kFPSetControlValues, Word(step), {kStep, 4});
    uint32_t told = 0;
    for (uint32_t heard = 0; heard != kLast; told += heard != 0)
        heard = hear();
    EXPECT_LE(told, kRests);
    m_unit->SetPurgeability(true);
}

// A program takes a command and sets it to 0, while the host is still being told of the command.
TEST_F(PanelValues, ArentSetAgainBehindTheProgram)
{
    struct Program final : fq::jq::services::INotificationEventHandler {
        explicit Program(DSHeader* of) : header(of) {}
        int32_t AddRef() override { return 1; }
        int32_t Release() override { return 1; }
        void Process(const fq::jq::services::INotificationEvent**, unsigned int) override
        {
            const int32_t none = 0;
            EXPECT_EQ(WriteDCOTransferData(header, kStep, &none, kTransferAlways, nullptr, nullptr, 0), kNoErr);
        }
        DSHeader* const header;
    } program(m_unit->m_execution.DataBlock()->Header());
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    ASSERT_EQ(InitNotifireModule(), kNoErr);
    const std::vector<uint32_t> setValues = {26};
    const uint32_t cookie = CreateNotifier(&program, &setValues);
    SetStep(5);
    EXPECT_EQ(DestroyNotifier(cookie), kNoErr);
    EXPECT_EQ(Get(m_unit, kStep), 0);
    m_unit->SetPurgeability(true);
}

TEST_F(PanelValues, AreTheSameForAHostWhoSetsOneWhileAProgramDoes)
{
    std::map<uint32_t, std::string> atHost;
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    m_host->Update(&atHost);
    SetStep(3);
    RunUntil([this] { return m_host->HasNews(); });  // the host hasn't read the value yet
    m_host->SetValue(kStep, Word(4));
    m_host->Update(&atHost);
    EXPECT_EQ(atHost[kStep], Word(4)) << "the host doesn't show the unit's value";

    AwaitThatAllIsSeen(&atHost);
    atHost.clear();
    m_host->SetValue(kStep, Word(5));
    m_host->Update(&atHost);
    EXPECT_FALSE(atHost.contains(kStep)) << "the host received back the value that it had set";
    m_unit->SetPurgeability(true);
}

TEST_F(PanelValues, CauseFewPingsHoweverManyThereAre)
{
    const HeldClock clock;
    std::map<uint32_t, std::string> atHost;
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    const auto setMany = [&] {
        for (int32_t i = 1; i <= 20; i++) {
            SetStep(i);
            m_host->Update(&atHost);
            EXPECT_EQ(atHost[kStep], Word(uint32_t(i)));
        }
    };
    setMany();
    EXPECT_EQ(m_host->pings, 1);

    AdvanceClock(1000);
    AwaitThatAllIsSeen(&atHost);
    EXPECT_EQ(m_host->pings, 2) << "the last value must be sent even if no other follows";
    atHost.clear();
    m_host->SetValue(kStep, Word(5));
    m_host->Update(&atHost);
    EXPECT_FALSE(atHost.contains(kStep)) << "the host received back the value that it had set";
    m_unit->SetPurgeability(true);
}

TEST_F(PanelValues, AreNotToldForEverToAHostWhoAnswersNoPings)
{
    std::map<uint32_t, std::string> atHost;
    m_unit->SetPurgeability(false);
    Connect().OpenPanel();
    m_host->answersPings = false;
    SetStep(3);
    m_host->Update(&atHost);
    AdvanceClock(60'000);
    for (uint32_t value = 4; value < 6; value++) {
        atHost.clear();
        m_host->SetValue(kStep, Word(value));
        m_host->Update(&atHost);
        EXPECT_FALSE(atHost.contains(kStep)) << "the host received back the value that it had set";
    }
    SetStep(7);
    m_host->Update(&atHost);
    EXPECT_EQ(atHost[kStep], Word(7));
    EXPECT_EQ(m_host->pings, 1);
    m_unit->SetPurgeability(true);
}

// Otherwise the sender would go on showing a value that the unit doesn't have.
TEST_F(PanelValues, AreToldToWhoHasSetOneThatIsNone)
{
    const TimeLimit limit;
    m_unit->SetPurgeability(false);
    std::map<uint32_t, std::string> atHost;
    const std::string one = Word(1), torn = "123";
    Connect().OpenPanel();
    m_host->Update(&atHost);
    atHost.clear();
    m_host->SetValue(kStep, torn);
    m_host->Update(&atHost);
    EXPECT_EQ(atHost[kStep], one);

    const uint32_t ref = ShowToClient();
    m_client->SayOf(ref, kFPRequestControl);
    (void)HearUntil(*m_client, kFPControlGranted);
    for (const uint32_t length : {3, 4}) {
        m_client->SayOf(ref, kFPSetControlValues, torn, {kStep, length});
        EXPECT_EQ(AwaitAtClient(kStep).value, 1u);
    }
    m_unit->SetPurgeability(true);
}

// Another observer of the unit.
struct OtherWatcher : fq::jq::remoteobject::RChannel {
    MgErr SendCommit(const fq::jq::remoteobject::RTransaction& transaction) override
    {
        return Hear([&](BinDataWriter& writer) { WriteChange(writer, transaction, this); });
    }
    MgErr SendCommit(uint32_t target, const fq::jq::remoteobject::AsyncMethod& method) override
    {
        return Hear([&](BinDataWriter& writer) { WriteChange(writer, target, method, GetMyComputerJQContext(), this); });
    }
    template <class Write> MgErr Hear(Write write)
    {
        HandleOutputBuf buffer(256);
        BinDataWriter writer(&buffer, GetNonSwappingEndianizer());
        write(writer);
        heard.push_back(Bytes(*buffer.GetHandle(false), buffer.GetBytesWritten()));
        return kNoErr;
    }
    std::vector<std::string> heard;
};

TEST_F(PanelValues, AreTakenBeforeOthersHearOfThem)
{
    constexpr uint32_t kNoElement = 99;
    const std::string one = Word(1), torn = "123";
    Connect().OpenPanel();
    OtherWatcher other;
    ASSERT_EQ(m_unit->m_execution.AddRChannel(&other), kNoErr);
    std::map<uint32_t, std::string> atHost;
    m_host->Update(&atHost);
    other.heard.clear();
    m_host->SetValue(kNoElement, one);
    m_host->Update(&atHost);
    EXPECT_EQ(other.heard, std::vector<std::string>());

    const uint32_t ref = m_host->Execution(), id = fq::jq::remoteobject::kUpdateDCOFromOpData;
    const auto transaction = [=](uint32_t count) { return Word(fq::jq::remoteobject::kUpdateDCOValueRtxID) + Word(0) + Word(ref) + Word(count); };
    const auto value = [=](uint32_t element, const std::string& flat) { return Word(id) + Word(0) + Word(element) + Counted(flat); };
    m_host->SendCommand(kOpRTransaction, transaction(2) + value(kNoElement, one) + value(kStep, Word(7)));
    m_host->Update(&atHost);
    ASSERT_EQ(other.heard.size(), 1u);
    EXPECT_EQ(other.heard[0], transaction(1) + value(kStep, Word(7)));
    EXPECT_EQ(Get(m_unit, kStep), 7);

    m_host->SetValue(kStep, torn);
    m_host->Update(&atHost);
    EXPECT_EQ(other.heard.back(), Word(ref) + value(kStep, Word(7))) << "the client doesn't show the unit's value";
    EXPECT_EQ(m_unit->m_execution.RemoveRChannel(&other), kNoErr);
}

// The unit's code reports its chart when its data space begins and when it ends.
TEST_F(PanelValues, FollowWordThatTheirChartIsReady)
{
    Connect();
    (void)ShowToClient();
    RunUntil([this] { return m_unit->m_remoteViewers > 0; });
    CodeDisposeMsg(m_unit->m_execution.DataBlock());
    ASSERT_EQ(CodeSetExecSystemMsg(m_unit->m_execution.DataBlock()), kNoErr);
    for (const uint32_t isReady : {0, 1}) {
        const RTCommandHeader atHost = m_host->Await(kOpInitDisposeProtectedStripChartRec).header;
        EXPECT_EQ(Words(atHost.args, atHost.args + 3), (Words{kCount, 0, isReady}));
        const FPHeader atClient = HearUntil(*m_client, kFPStripChartRec).header;
        EXPECT_EQ(Words(atClient.args.begin(), atClient.args.begin() + 3), (Words{kCount, 0, isReady}));
    }
    RemoveUnit(m_unit);
    EXPECT_EQ(m_host->Await(kOpInitDisposeProtectedStripChartRec).header.args[2], 0u);
}

class PanelValuesAsMessages : public PanelValues {
protected:
    PanelValuesAsMessages() : PanelValues("RemoteKQObjReady=False\n") {}

    void AwaitState(bool runs)
    {
        constexpr size_t kExecState = 1;
        while (bool(WordsOf(m_host->Await(kOpKQStateInfo).tail).at(kExecState) & kKQActive) != runs) {}
    }
};

TEST_F(PanelValuesAsMessages, ComeWithTheStateOfTheirUnit)
{
    if (RemoteKQObjReady(m_unit))
        GTEST_SKIP() << "an earlier test in this process has already read the setting";
    Connect().OpenPanel();
    AwaitState(false);
    Start();
    AwaitState(true);
    ExpectCount(0, 10);
}
