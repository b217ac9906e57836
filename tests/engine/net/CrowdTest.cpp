// All kinds of peers at once: some send much, some read nothing, hosts hold programs and disconnect, clients call and stop units. One
// viewer must still get its values in time.
#include "core/times/Clock.h"
#include "engine/support/OtherEngine.h"
#include "engine/support/PanelClients.h"
#include "engine/support/Peers.h"
#include "host/connection/RTProtocol.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TSServer.h"
#include "support/EngineThread.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <list>

namespace {

// Peers that connect to these ports again and again, each on a thread of its own.
class Peers {
public:
    using Work = void (Peers::*)();

    Peers(uint16_t panels, uint16_t calls, uint16_t hosts) : m_panels(panels), m_calls(calls), m_hosts(hosts) {}
    void Begin(std::initializer_list<Work> works)
    {
        for (const Work work : works) {
            m_left++;
            m_threads.emplace_back([=, this] {
                for (; !m_end; ThSleep(1))
                    try {
                        (this->*work)();
                    } catch (const WasCutOff&) {
                        EXPECT_TRUE(m_engineEnds);
                    }
                m_left--;
            });
        }
    }
    void EngineEnds() { m_engineEnds = true; }  // from now on the engine may disconnect peers, or keep them waiting
    void End() { m_end = true; }
    bool HaveEnded() const { return !m_left; }
    uint32_t Hosts() const { return m_hostsSeen; }
    uint32_t LongestWait() const { return m_longestWait; }

    void View()
    {
        RawViewer viewer(m_panels);
        viewer.Show("counts.kq");
        for (uint32_t last = MilliSecs(); !m_end && viewer.IsThere();) {
            (void)viewer.HearUntil(kFPControlValue);
            const uint32_t now = MilliSecs();
            if (!m_engineEnds)
                m_longestWait = std::max<uint32_t>(m_longestWait, now - last);
            last = now;
        }
        EXPECT_TRUE(viewer.IsThere() || m_engineEnds);
    }
    void SendMuchToPanels()
    {
        RawViewer viewer(m_panels);
        SendMuchTo(viewer, BytesOf(FPHeader{0, 1, kFPSetControlValues, 0, kNoErr, {0, kMuch}, kMuch}));
    }
    void SendMuchToCalls()
    {
        RawPeer client(m_calls);
        client.Say(BytesOf(TSMessageHeader{kNoErr, kTSClientSaysHeaveno, 6, 0}));
        (void)client.Hear(sizeof(TSMessageHeader));
        SendMuchTo(client, BytesOf(TSMessageHeader{kNoErr, kTSAppAttrVectorSend, 1, kMuch}));
    }
    void ReadNothing()
    {
        RawViewer viewer(m_panels);
        viewer.Show("counts.kq");
        for (int32_t ms = 0; ms < 300 && !m_end; ms++)
            ThSleep(1);
    }
    void DebugAndVanish()
    {
        std::minstd_rand random(++m_hostsSeen);
        DebuggingHost<RawHost> host(m_hosts, m_engineEnds);
        std::vector<Picture*> pictures;
        for (const char* const name : {"watched.kq", "second.kq"}) {
            pictures.push_back(&host.Attach(name));
            host.Mark(*pictures.back(), kAllNodes, random() % 2 ? kNodeHilite : kNodeStep);
            host.Mark(*pictures.back(), int32_t(2 + random() % 3), kNodeBreak);
        }
        for (uint32_t steps = random() % 30; steps; steps--) {
            Picture& picture = *pictures[random() % 2];
            if (picture.HeldAt())
                host.Fire(picture);
            host.Tell(kOpPing, "");
            (void)host.Await(kOpPingAck);
        }
        if (random() % 2)
            ThSleep(int32_t(random() % 100));  // reads nothing meanwhile
    }
    // Calls units, stops the calls, releases units that run, and disconnects during a call.
    void CallAndVanish()
    {
        TDWFunction pane(nullptr);
        for (const char* const terminal : {"left", "right", "total", "count"}) {
            pane << TDRInt32(terminal);
            EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(terminal[0] == 't' || terminal[0] == 'c' ? uint32_t(kTerminalOutput) : kTerminalPlain)), kNoErr);
        }
        Ask({"sum.kq", "stalls.kq"}, TDRFunction(pane), &RawCaller::Call, &RawCaller::StopCall);  // the second never ends by itself
    }
    // Runs and stops programs that wait for each other, for time, or for the main thread.
    void RunAndAbort()
    {
        Ask({"exchange.kq", "announce.kq", "shared.kq", "relay.kq", "watched.kq", "second.kq"}, TDR(), &RawCaller::Run, &RawCaller::Abort);
    }

private:
    void SendMuchTo(RawPeer& peer, const std::string& header)
    {
        const std::string part(1 << 20, 'x');
        peer.Say(header);
        for (uint32_t left = kMuch; peer.IsThere() && left && !m_end; left -= uint32_t(part.size()))
            peer.Say(part);
    }
    using Request = void (RawCaller::*)(uint32_t ref);
    void Ask(const std::vector<const char*>& units, const TDR& pane, Request start, Request stop)
    {
        std::minstd_rand random(++m_callers);
        RawCaller client(m_calls);
        std::vector<uint32_t> refs;
        for (uint32_t steps = random() % 100; steps && client.IsThere(); steps--) {
            const uint32_t what = random() % 8;
            if (refs.empty() || what < 2) {
                refs.push_back(client.Open(std::string("/c/") + units[random() % units.size()], pane));
                EXPECT_TRUE(refs.back() || m_engineEnds);
                continue;
            }
            std::swap(refs[random() % refs.size()], refs.back());
            (client.*(what < 5 ? start : what < 7 ? stop : &RawCaller::GiveBack))(refs.back());
            if (what == 7)
                refs.pop_back();
            if (random() % 2)
                ThSleep(random() % 5);
        }
    }

#ifdef __SANITIZE_ADDRESS__  // the sanitizer can't free the largest blocks under the emulator
    static constexpr uint32_t kMuch = 25 << 20;
#else
    static constexpr uint32_t kMuch = 250 << 20;
#endif
    const uint16_t m_panels, m_calls, m_hosts;
    std::atomic<bool> m_engineEnds = false, m_end = false;
    std::atomic<int32_t> m_left = 0;
    std::atomic<uint32_t> m_hostsSeen = 0, m_callers = 0, m_longestWait = 0;
    std::list<EngineThread> m_threads;
};

constexpr const char* kServers = "debugging=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n";

class Crowd : public PanelClientsOfTheEngine {
protected:
    Crowd() : PanelClientsOfTheEngine(kServers) {}
    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        TSAllowIncomingConnections();
    }
};

class CrowdElsewhere : public RunningEngine {};

}  // namespace

TEST_F(Crowd, KeepsNoViewerWaiting)
{
    const auto soak = SoakTime();
    const uint32_t begin = MilliSecs();
    Gexon* const counts = Load("counts.kq");
    Load("doubles.kq");
    Load("triples.kq");
    Gexon* const programs[] = {Load("watched.kq"), Load("watched.kq", "second.kq")};
    ASSERT_EQ(ContextRunKQ(counts, 0, false, 0), kNoErr);

    RTProtocol* const protocol = GetMyComputerJQContext()->GetRTProtocol();
    Peers peers(PortForViewers(), PortForCallers(), PortForHosts());
    peers.Begin({&Peers::View, &Peers::SendMuchToPanels, &Peers::SendMuchToCalls, &Peers::ReadNothing, &Peers::DebugAndVanish});
    std::minstd_rand random(RandomSeed());
    const auto isOver = [&] { return soak ? MilliSecs() - begin > uint32_t(soak->count()) : peers.Hosts() > 12; };
    while (!isOver()) {
        Gexon* const program = programs[random() % 2];
        if (!IsActive(program)) {
            EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        } else if (random() % 50 == 0) {
            (void)ContextResetKQ(program->m_execution.DataBlock(), 0);
        }
        int32_t turns = 0;
        RunUntil([&] { return turns++ == 2; });
    }
    peers.End();
    RunUntil([&] { return peers.HaveEnded(); });
    RecordProperty("LongestWaitMs", int32_t(peers.LongestWait()));
    if (soak) {
        std::printf("hosts: %u, longest wait for a value: %u ms\n", peers.Hosts(), peers.LongestWait());
        EXPECT_LT(peers.LongestWait(), 500u);
    }
    RunUntil([&] { return AllFPConnections().empty() && !HeldConnection(protocol) && !TSConnectionCount(); });
    RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    (void)ContextResetKQ(counts->m_execution.DataBlock(), 0);
    RunUntil([&] { return !IsActive(counts); });
}

// The same and more, with an engine in a process of its own, which is interrupted while all peers are active. If FQ_SOAK gives a number of
// seconds, this is repeated for so long, and each end has to take less than two seconds.
TEST_F(CrowdElsewhere, LetsTheEngineEnd)
{
    const auto soak = SoakTime();
    const uint32_t begin = MilliSecs();
    OtherEngine engine({"counts.kq", "doubles.kq", "triples.kq", "watched.kq", "sum.kq", "stalls.kq", "exchange.kq", "announce.kq", "shared.kq", "relay.kq"},
                       "RT_FPProtocol.Port=0\nWebServer.Enabled=True\n", {OtherEngine::kCallsPort, "Panel clients come by port ", "started on Internet on port = "}, [] {
                           InstallWebServer();
                           std::filesystem::copy_file(UNIT_FILES "/watched.kq", std::filesystem::path(RootFolder()) / "c/second.kq");
                       });
    std::minstd_rand random(soak ? std::random_device()() : RandomSeed());
    uint32_t ends = 0, longestEnd = 0, longestWait = 0;
    for (;;) {
        const TimeLimit limit;
        Peers peers(uint16_t(engine.Port(1)), uint16_t(engine.Port(0)), uint16_t(engine.Port(2)));
        RawCaller first(uint16_t(engine.Port(0)));
        for (const char* const name : {"watched.kq", "second.kq", "counts.kq"})
            first.Run(first.Open(std::string("/c/") + name));
        peers.Begin({&Peers::View, &Peers::SendMuchToPanels, &Peers::SendMuchToCalls, &Peers::ReadNothing, &Peers::DebugAndVanish, &Peers::CallAndVanish,
                     &Peers::CallAndVanish, &Peers::RunAndAbort, &Peers::RunAndAbort});
        ThSleep(random() % 3000);
        peers.EngineEnds();
        const uint32_t asked = MilliSecs();
        EXPECT_EQ(engine.End(SIGTERM), 0);
        const uint32_t took = MilliSecs() - asked;
        if (took >= 2000)
            std::cout << "An end took " << took << " ms:\n" << engine.Said().substr(engine.Said().size() - std::min<size_t>(engine.Said().size(), 3000)) << std::endl;
        longestEnd = std::max(longestEnd, took);
        longestWait = std::max(longestWait, peers.LongestWait());
        ends++;
        peers.End();
        if (!soak || HasFailure() || MilliSecs() - begin > uint32_t(soak->count()))
            break;
        engine.Start();
    }
    if (soak) {
        std::printf("%u ends, the longest took %u ms; longest wait for a value: %u ms\n", ends, longestEnd, longestWait);
        EXPECT_LT(longestEnd, 2000u);
        EXPECT_LT(longestWait, 500u);
    }
}
