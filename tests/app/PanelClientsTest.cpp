// Clients who show panels come through a module of the web server, which the engine starts.
#include "RunningEngine.h"
#include "WebServerFiles.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "server/NetworkServers.h"
#include "../panels/connection/PanelClient.h"
#include <cstdlib>

// Shows that the engine's main loop serves two panel clients at once, drops one who leaves in the
// middle of a header, and takes leave of the other. The fixture installs the web server before the
// engine starts and waits until its module is on, so clients can ask in at once.
class PanelClientsOfTheEngine : public RunningEngine {
protected:
    PanelClientsOfTheEngine() : RunningEngine("WebServer.Enabled=True\n") {}
    void SetUp() override
    {
        InstallWebServer();
        RunningEngine::SetUp();
        RunUntil([] { return Component<IWebServerModule>::Get().IsOn(); });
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
    // The rest of this header never comes; the engine must drop the connection and not wait for
    // it.
    first->SendBytes("half of a header");
    first.reset();
    RunUntil([] { return AllFPConnections().size() == 1; });
    second.Say(kFPPing);
    EXPECT_EQ(second.Hear().header.opCode, kFPPingReply);
    // Closing from the engine's side has an order: the client hears a disconnect message first and
    // finds the connection closed after it.
    CleanUpFPPConnections();
    EXPECT_EQ(second.Hear().header.opCode, kFPDisconnect);
    EXPECT_TRUE(second.IsClosed());
}
