// Clients who show panels come through a module of the web server, which the engine starts. The test is its main loop.
#pragma once
#include "RunningEngine.h"
#include "WebServerFiles.h"
#include "../panels/connection/PanelClient.h"
#include "panels/serving/FPServerConnection.h"
#include "server/NetworkServers.h"
#include <cstdlib>
#include <cstring>
#include <random>

// Gives tests of panel clients a fixture with engine and web server running, and helpers that take
// a client through his first messages. The web server is installed before the engine starts, and
// SetUp returns when its module is on. Connect then makes clients, and Open or Show brings one to
// a unit's panel and returns the number that later messages about it must carry.
inline PanelClient::Message HearUntil(PanelClient& client, int32_t opCode)
{
    PanelClient::Message message = client.HearOfUnits();
    while (message.header.opCode != opCode)
        message = client.HearOfUnits();
    return message;
}
inline std::string Word(uint32_t word) { return std::string(reinterpret_cast<const char*>(&word), sizeof word); }

// Counts in words, not bytes: word 2 is bytes 8 to 11, which must be there. The copy spares the
// bytes from having to be aligned.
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
        // The engine notices that the clients have gone only while its loop runs, so this comes
        // before it is taken down.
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
        // The name goes as a length byte and its letters, so it may have 255 at most: "echoes.kq"
        // is sent as 9 and nine letters.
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
        // What comes before the state is read and dropped, so the caller next hears what follows
        // it.
        while (client.HearOfUnits().header.opCode != kFPKQState) {}
        return ref;
    }
    // A hundred messages about the unit, until the engine has read them or has had enough. Those that bring a unit bring this one.
    static void SendDamaged(PanelClient& client, uint32_t ref, std::minstd_rand& random, const std::string& image = "")
    {
        constexpr uint32_t kLast = 0xFEDCBA98;
        std::string bytes;
        for (int32_t messages = 0; messages < 100; messages++) {
            FPHeader header{random() % 5 ? ref : uint32_t(random() % 3), uint32_t(random()), int32_t(random() % 130), 0, kNoErr, {}, uint32_t(random() % 60)};
            // Three of four arguments are 0 to 4, small enough to hit real indexes; the others can
            // be anything.
            for (uint32_t& word : header.args)
                word = uint32_t(random() % 4 ? random() % 5 : random());
            if (std::ranges::count(std::array{kFPClose, kFPCloseKQ, kFPDisposeKQ, kFPSetKQFlags, kFPSetAfterProbes}, header.opCode))
                header.opCode = kFPSetControlValues;  // or most would end soon, and units be what a debugger has made of them
            std::string data(header.length, '\0');
            if (!image.empty() && (header.opCode == kFPLoadProbe || random() % 8 == 0)) {
                header.opCode = kFPLoadProbe;
                data = image.substr(0, random() % 3 ? image.size() : random() % image.size());
            }
            // With an image at most 59 writes fall at random places, so a long one stays mostly
            // whole. Empty data skips the loop, and the remainder is never taken by zero.
            for (uint32_t i = 0; i < std::min<size_t>(header.length, data.size()); i++)
                data[image.empty() ? i : random() % data.size()] = char(random() % 2 ? random() : 0);
            // Set from the data really sent, so the next header is found where it begins: contents
            // are damaged, not the framing.
            header.length = uint32_t(data.size());
            bytes += std::string(reinterpret_cast<const char*>(&header), sizeof header) + data;
        }
        // No random message can bear this number, as minstd_rand stays below 2^31 and kLast lies
        // above.
        const FPHeader last{0, kLast, kFPPing, 0, 0, {}, 0};
        bytes += std::string(reinterpret_cast<const char*>(&last), sizeof last);
        (void)client.Send(bytes.data(), int32_t(bytes.size()));
        const FPServerConnectionPtr connection = AllFPConnections().back();
        RunUntil([&] { return !connection->Socket() || connection->Header().sequence == kLast; });
    }

    // Held by pointer, so the references from Connect stay good when the vector grows.
    std::vector<std::unique_ptr<PanelClient>> m_clients;
};
