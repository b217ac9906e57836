// Clients who show panels come through the web server, a module that the engine loads when it starts.
#include "RunningEngine.h"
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
        EXPECT_EQ(ReleaseAdoptedConns(), kNoErr);
        RunningEngine::TearDown();
    }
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
