// Clients who show panels come through a module of the web server, which the engine starts. The test is its main loop.
#pragma once
#include "RunningEngine.h"
#include "WebServerFiles.h"
#include "../panels/connection/PanelClient.h"
#include "panels/serving/FPServerConnection.h"
#include "server/NetworkServers.h"
#include <cstdlib>
#include <cstring>

inline PanelClient::Message HearUntil(PanelClient& client, int32_t opCode)
{
    PanelClient::Message message = client.HearOfUnits();
    while (message.header.opCode != opCode)
        message = client.HearOfUnits();
    return message;
}
inline std::string Word(uint32_t word) { return std::string(reinterpret_cast<const char*>(&word), sizeof word); }

inline uint32_t WordAt(const std::string& bytes, size_t word)
{
    uint32_t value = 0;
    std::memcpy(&value, bytes.data() + word * sizeof value, sizeof value);
    return value;
}

class PanelClientsOfTheEngine : public RunningEngine {
protected:
    explicit PanelClientsOfTheEngine(const std::string& settings = "") : RunningEngine("RT_FPProtocol.Port=0\nWebServer.Enabled=True\n" + settings) {}

    void SetUp() override
    {
        InstallWebServer();
        RunningEngine::SetUp();
        RunUntil([] { return Component<IWebServerModule>::Get().IsOn(); });
    }
    void TearDown() override
    {
        m_clients.clear();
        RunUntil([] { return AllFPConnections().empty(); });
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
