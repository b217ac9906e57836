// An application context whose server of remote calls listens, and clients that the test plays over sockets. The test's thread is the
// main loop.
#pragma once
#include "net/ContextOnNetwork.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"
#include "server/AccessSettings.h"
#include "server/AppServerExec.h"
#include <algorithm>

class RemoteServerTest : public ContextOnNetwork {
protected:
    explicit RemoteServerTest(const std::string& settings = "")
        : ContextOnNetwork("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\nserviceLocatorEnabled=False\n"
                           "serviceLocatorTimeout=60000\n" + settings)  // long, as the machine may be slow in tests with a locator
    {
        EXPECT_EQ(GetAppServerService()->Init(), kNoErr);
        Component<IKQServerSecurity>::Provide(GetKQServerSecurity());
        m_context = Open("Main", 0, GetConfigManager());
        EXPECT_EQ(InitTCPServer(), kNoErr);
        TSAllowIncomingConnections();
    }
    ~RemoteServerTest() override
    {
        m_clients.clear();
        TSUninit();
        RunLoop();
        EXPECT_EQ(CloseJQContextObj(&m_context), kNoErr);
        RunLoop();
        Component<IKQServerSecurity>::Provide(nullptr);
        EXPECT_EQ(GetAppServerService()->Uninit(), kNoErr);
    }

    uint16_t Port() const { return uint16_t(GetRemoteCallServer()->ListeningPort(m_context)); }

    bool Reported(std::string_view text)
    {
        return std::ranges::any_of(m_lines.Take(), [&](const DebugLine& line) { return line.text.find(text) != std::string::npos; });
    }

    using Client = TestClient;
    Client& Connect() { return *m_clients.emplace_back(std::make_unique<Client>(PortForCallers(), [this](const auto& done) { RunLoopUntil(done); })); }
    Client& ConnectAndGreet()
    {
        Client& client = Connect();
        EXPECT_EQ(client.Greet().header.err, kNoErr);
        return client;
    }
    // Returns this engine's end of the connection to the last client.
    std::shared_ptr<ServerConnection> Served()
    {
        const auto all = AllConnections();
        return all.empty() ? nullptr : std::static_pointer_cast<ServerConnection>(all.back());
    }

    JQContext* m_context = nullptr;
    std::vector<std::unique_ptr<Client>> m_clients;
};
