// Clients that show panels connect through a module of the web server, which the engine starts. The test is the engine's main loop.
#pragma once
#include "RunningEngine.h"
#include "WebServerFiles.h"
#include "core/threads/ThEvent.h"
#include "exec/charts/StripChart.h"
#include "panels/connection/PanelClient.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "panels/updates/PanelUpdate.h"
#include "server/NetworkServers.h"
#include "core/DebugStream.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>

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

// For long runs on a busy machine: no client is disconnected because the test hasn't read its messages for minutes.
constexpr const char* kNobodyIsTooSlow = "RemotePanel.StallLimit=86400\nRemotePanel.CheckInactivity=False\n";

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
        m_clients.push_back(std::make_unique<PanelClient>(PortForViewers(), [](const std::function<bool()>& done) { RunUntil(done); }));
        EXPECT_EQ(m_clients.back()->AskIn(), kNoErr);
        return *m_clients.back();
    }
    // Returns the engine's number of the unit.
    static uint32_t Open(PanelClient& client, const std::string& name)
    {
        client.Say(kFPClientKQRequest, char(name.size()) + name);
        const PanelClient::Message panel = client.HearOfUnits();
        EXPECT_EQ(panel.header.opCode, kFPKQDownload) << panel.header.error;
        return panel.header.serverRef;
    }
    // Opens the unit, and also reads all that the client is told at first.
    static uint32_t Show(PanelClient& client, const std::string& name)
    {
        const uint32_t ref = Open(client, name);
        client.SayOf(ref, kFPClientDownloadKQAck);
        while (client.HearOfUnits().header.opCode != kFPKQState) {}
        return ref;
    }
    static void TakeControlAndRun(PanelClient& client, uint32_t ref)
    {
        client.SayOf(ref, kFPRequestControl);
        client.SayOf(ref, kFPRun);
    }

    // For clients that send something while an allocation of the main loop fails. Only allocations of the engine fail, not those of the test.
    void RunTheEngine(const std::function<bool()>& done)
    {
        if (m_succeeding < 0)
            return RunUntil(done);
        const FailingAllocation failing(m_succeeding);
        RunUntil(done);
        m_succeeding = failing.Left();
    }

    // An update that waits for a chart's viewers reads the chart's points only when its turn comes, so it includes points that are drawn later.
    static void EmptyChartBehindAnUpdate(Gexon* unit, int32_t element)
    {
        DataSpace* const dataSpace = unit->m_execution.DataBlock();
        StripChart* const chart = ChartAt(dataSpace->Header(), FindChartGroup(dataSpace->Header(), element)->Entries()[0].offset);
        RefreshFPDCOs(dataSpace, true, Refreshed::kAll);
        ClearChartHistory(dataSpace, element, 0);
        EXPECT_EQ(chart->history.filled, 0) << "the chart's history must be empty at once, before its viewers are told";
        while (!chart->update.filled)
            ThSleep(1);
        RefreshFPDCOs(dataSpace, true, Refreshed::kAll);
    }

    std::vector<std::unique_ptr<PanelClient>> m_clients;
    int32_t m_succeeding = -1;  // allocations of the main loop before the one that fails; below 0: none does
};

// Another client shows the same unit, and must not be disturbed.
class DamagedMessages : public PanelClientsOfTheEngine {
protected:
    using PanelClientsOfTheEngine::PanelClientsOfTheEngine;

    // `connect` makes a client with many rights to the unit, and returns the client's number for the unit.
    template <class Connect> void SendFrom(Connect connect, const std::vector<int32_t>& leftOut, const std::string& image = "")
    {
        Gexon* const unit = Load("counts.kq");
        unit->SetPurgeability(false);
        const KQInstrState state = unit->m_instrState;
        PanelClient& bystander = PanelClientsOfTheEngine::Connect();
        (void)Show(bystander, "counts.kq");
        for (Rounds rounds(1000 / kMessages); rounds.GoOn();) {
            const uint32_t ref = connect();
            Send(*m_clients.back(), ref, leftOut, image);
            m_clients.pop_back();
            RunUntil([] { return AllFPConnections().size() == 1; });
            EXPECT_FALSE(unit->m_instrState & ~state & (kKQNoPatching | kKQEditing | kKQNotReady)) << "the unit was left in a state in which other clients can't use it";
            EXPECT_NE(unit->m_execution.GetKQExecState(), kKQBad);
            bystander.Say(kFPPing);
            (void)HearUntil(bystander, kFPPingReply);
        }
        if (IsActive(unit))
            (void)ContextResetKQ(unit->m_execution.DataBlock(), 1);
        RunUntil([=] { return !IsActive(unit); });
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text;  // such an error would end the engine
    }

private:
    static constexpr int32_t kMessages = 100;  // of each client

    std::string RandomData()
    {
        std::string data(m_random() % 60, 0);
        for (char& byte : data)
            byte = char(m_random() % 2 ? m_random() : 0);
        return data;
    }
    std::string Damage(std::string image)
    {
        for (uint32_t bytes = m_random() % 4; bytes > 0; bytes--)
            image[m_random() % image.size()] = char(m_random());
        return image;
    }
    void Send(PanelClient& client, uint32_t ref, const std::vector<int32_t>& leftOut, const std::string& image)
    {
        std::string bytes;
        for (int32_t messages = 0; messages < kMessages; messages++) {
            FPHeader header{m_random() % 5 ? ref : uint32_t(m_random() % 3), uint32_t(m_random()), FPOpCode(int32_t(m_random() % 130)), 0, kNoErr, {}, 0};
            for (uint32_t& word : header.args)
                word = uint32_t(m_random() % 4 ? m_random() % 5 : m_random());
            if (std::ranges::count(leftOut, header.opCode))
                header.opCode = kFPSetControlValues;
            const std::string data = header.opCode == kFPLoadProbe && !image.empty() ? Damage(image) : RandomData();
            header.length = uint32_t(data.size());
            bytes += std::string(reinterpret_cast<const char*>(&header), sizeof header) + data;
        }
        (void)client.Send(bytes.data(), int32_t(bytes.size()));
        client.Leave();
    }

    std::minstd_rand m_random{RandomSeed()};
};
