// Clients who show panels come through the web server, a module that the engine loads when it starts.
#include "RunningEngine.h"
#include "net/PacketBlocks.h"
#include "panels/connection/AdoptedSocket.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "../panels/connection/PanelClient.h"
#include <cstdlib>

class PanelClientsOfTheEngine : public RunningEngine {
protected:
    void SetUp() override
    {
        const std::filesystem::path folder = std::filesystem::path(RootFolder()) / "c/fq-rt/startup";
        std::filesystem::create_directories(folder);
        std::filesystem::copy_file(TEST_MODULES "/webserver.out", folder / "webserver.out");
        RunningEngine::SetUp();
    }
    void TearDown() override
    {
        m_clients.clear();
        RunUntil([] { return AllFPConnections().empty(); });
        EXPECT_EQ(ReleaseAdoptedConns(), kNoErr);
        RunningEngine::TearDown();
    }

    PanelClient& Connect()
    {
        const char* const port = getenv("WEB_SERVER_PORT");
        m_clients.push_back(std::make_unique<PanelClient>(uint16_t(atoi(port)), [](const std::function<bool()>& done) { RunUntil(done); }));
        EXPECT_EQ(m_clients.back()->AskIn(), kNoErr);
        return *m_clients.back();
    }
    // The engine's number of the unit.
    static uint32_t Open(PanelClient& client, const std::string& name)
    {
        client.Say(kFPClientKQRequest, char(name.size()) + name);
        const PanelClient::Message panel = client.HearOfUnits();
        EXPECT_EQ(panel.header.opCode, kFPKQDownload) << panel.header.error;
        return panel.header.serverRef;
    }
    // With all that he is told at first.
    static uint32_t Show(PanelClient& client, const std::string& name)
    {
        const uint32_t ref = Open(client, name);
        client.SayOf(ref, kFPClientDownloadKQAck);
        while (client.HearOfUnits().header.opCode != kFPKQState) {}
        return ref;
    }

    std::vector<std::unique_ptr<PanelClient>> m_clients;
};

TEST_F(PanelClientsOfTheEngine, AreServedByItsMainLoop)
{
    const char* const port = getenv("WEB_SERVER_PORT");
    ASSERT_TRUE(port) << Lines();
    const auto runUntil = [](const std::function<bool()>& done) { RunUntil(done); };
    auto first = std::make_unique<PanelClient>(uint16_t(atoi(port)), runUntil);
    PanelClient second(uint16_t(atoi(port)), runUntil);
    EXPECT_EQ(first->AskIn(), kNoErr);
    EXPECT_EQ(second.AskIn(), kNoErr);
    EXPECT_EQ(AllFPConnections().size(), 2u);
    first->SendBytes("half of a header");
    first.reset();
    RunUntil([] { return AllFPConnections().size() == 1; });
    second.Say(kFPPing);
    EXPECT_EQ(second.Hear().header.opCode, kFPPingReply);
    CleanUpFPPConnections();
    EXPECT_EQ(second.Hear().header.opCode, kFPDisconnect);
    EXPECT_TRUE(second.IsClosed());
}

struct Told {
    int32_t opCode;
    uint32_t first, second;
    std::string data;
    bool operator==(const Told&) const = default;
};
std::ostream& operator<<(std::ostream& text, const Told& told)
{
    return text << told.opCode << "(" << told.first << ", " << told.second << ", " << testing::PrintToString(told.data) << ")";
}
static Told NextTold(PanelClient& client, uint32_t ref)
{
    const PanelClient::Message message = client.HearOfUnits();
    EXPECT_EQ(message.header.serverRef, ref);
    const bool isState = message.header.opCode == kFPKQState;
    return {message.header.opCode, isState ? 0 : message.header.args[0], message.header.args[1], message.data};
}
static std::string Word(uint32_t word) { return std::string(reinterpret_cast<const char*>(&word), sizeof word); }

TEST_F(PanelClientsOfTheEngine, ShowAUnitAndOperateIt)
{
    Gexon* const unit = Load("doubles.kq");
    PanelClient& client = Connect();
    client.Say(kFPClientKQRequest, "\012doubles.kq");
    const PanelClient::Message panel = client.HearOfUnits();
    const uint32_t ref = panel.header.serverRef;
    ASSERT_EQ(panel.header.opCode, kFPKQDownload);
    EXPECT_EQ(panel.header.answers, 1u);
    std::span<const uint8_t> blocks(reinterpret_cast<const uint8_t*>(panel.data.data()), panel.data.size());
    EXPECT_EQ(panel.data.substr(272, 11), "\012doubles.kq");
    blocks = blocks.subspan(592);
    for (int32_t i = 0; i < 6; i++) {
        std::span<const uint8_t> block;
        ASSERT_TRUE(TakeBlock(&blocks, &block)) << i;
        EXPECT_EQ(block.empty(), i > 0) << i;
    }
    EXPECT_TRUE(blocks.empty());

    client.SayOf(ref, kFPClientDownloadKQAck);
    EXPECT_EQ(NextTold(client, ref), Told(kFPNodeFlagsRequest, 0, 0));
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlValue, 0, 4, Word(0)));
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlValue, 1, 4, Word(0)));
    EXPECT_EQ(NextTold(client, ref), Told(kFPKQState, 0, kKQIdle));
    client.SayOf(ref, kFPRequestControl);
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlGranted, 2, 0));
    client.SayOf(ref, kFPControlAccepted);
    client.SayOf(ref, kFPSetControlValues, Word(5), {0, 4, 0});
    client.SayOf(ref, kFPRun);
    EXPECT_EQ(NextTold(client, ref), Told(kFPKQState, 0, kKQActive));
    EXPECT_EQ(NextTold(client, ref), Told(kFPControlValue, 1, 4, Word(10)));
    EXPECT_EQ(NextTold(client, ref), Told(kFPKQState, 0, kKQIdle));
    EXPECT_EQ(Get(unit, 1), 10);
}
