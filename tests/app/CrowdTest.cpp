// All kinds of peers at once: some send much, some read nothing, hosts hold programs and vanish; and one viewer who wants his values.
#include "app/DebuggingHost.h"
#include "app/PanelClients.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "host/connection/RTProtocol.h"
#include "net/JQSocket.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TSServer.h"
#include "support/EngineThread.h"
#include "support/Sequences.h"
#include <algorithm>

namespace {

template <class T> std::string BytesOf(const T& record) { return std::string(reinterpret_cast<const char*>(&record), sizeof record); }

// Any of them may be cut off at any time, and notices it with the next call.
class RawPeer {
public:
    explicit RawPeer(uint16_t port) : m_socket(SocketOpen(false)) { m_isThere = !m_socket.Connect({0x7F000001, port}); }

    bool IsThere() const { return m_isThere; }
    void Say(const std::string& bytes)
    {
        for (size_t done = 0; m_isThere && done < bytes.size();) {
            const int32_t sent = m_socket.Send(bytes.data() + done, int32_t(bytes.size() - done));
            m_isThere = sent > 0;
            done += size_t(std::max(sent, 0));
        }
    }
    std::string Hear(size_t size)
    {
        std::string bytes(size, 0);
        for (size_t done = 0; m_isThere && done < size;) {
            const int32_t got = m_socket.Recv(&bytes[done], int32_t(size - done));
            m_isThere = got > 0;
            done += size_t(std::max(got, 0));
        }
        return bytes;
    }

private:
    JQSocket m_socket;
    bool m_isThere = false;
};

class RawViewer : public RawPeer {
public:
    explicit RawViewer(uint16_t port) : RawPeer(port)
    {
        Say(0, kFPConnectRequest, "\4Anna", {0x10008000, 0, 17});
        (void)HearUntil(kFPConnectReply);
    }
    void Show(const std::string& name)
    {
        Say(0, kFPClientKQRequest, char(name.size()) + name);
        Say(HearUntil(kFPKQDownload).serverRef, kFPClientDownloadKQAck);
    }
    void Say(uint32_t unit, int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}, uint32_t answers = 0)
    {
        RawPeer::Say(BytesOf(FPHeader{unit, m_sequence++, opCode, answers, kNoErr, args, uint32_t(data.size())}) + data);
    }
    FPHeader HearUntil(int32_t opCode)
    {
        FPHeader header{};
        while (IsThere() && header.opCode != opCode) {
            std::memcpy(&header, Hear(sizeof header).data(), sizeof header);
            if (IsThere())
                (void)Hear(header.length);
            if (header.sequence && header.sequence % 5 == 0)
                Say(0, kFPAck, "", {}, header.sequence);
        }
        return header;
    }

private:
    uint32_t m_sequence = 0;
};

class Crowd : public PanelClientsOfTheEngine {
protected:
    Crowd() : PanelClientsOfTheEngine("debugging=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        TSAllowIncomingConnections();
        m_panels = uint16_t(atoi(getenv("WEB_SERVER_PORT")));
        m_calls = uint16_t(GetRemoteCallServer()->ListeningPort(GetMyComputerJQContext()));
        m_protocol = GetMyComputerJQContext()->GetRTProtocol();
    }

    // -- Who comes again and again, each on a thread of his own
    void View()
    {
        RawViewer viewer(m_panels);
        viewer.Show("counts.kq");
        uint32_t last = MilliSecs();
        while (!m_ends) {
            (void)viewer.HearUntil(kFPControlValue);
            const uint32_t now = MilliSecs();
            m_longestWait = std::max<uint32_t>(m_longestWait, now - last);
            last = now;
        }
        EXPECT_TRUE(viewer.IsThere());
    }
    void SendMuchTo(RawPeer& peer, const std::string& header)
    {
        const std::string part(1 << 20, 'x');
        peer.Say(header);
        for (uint32_t left = kMuch; peer.IsThere() && left && !m_ends; left -= uint32_t(part.size()))
            peer.Say(part);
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
        for (int32_t ms = 0; ms < 300 && !m_ends; ms++)
            ThSleep(1);
    }
    void DebugAndVanish()
    {
        while (HeldConnection(m_protocol))  // the last one hasn't been missed yet
            ThSleep(1);
        std::minstd_rand random(++m_hosts);
        DebuggingHost<TalkingHost> host(m_protocol->Port());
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
            ThSleep(int32_t(random() % 100));  // and reads nothing
    }

#ifdef __SANITIZE_ADDRESS__  // which can't give the largest blocks back under the emulator
    static constexpr uint32_t kMuch = 25 << 20;
#else
    static constexpr uint32_t kMuch = 250 << 20;
#endif
    RTProtocol* m_protocol = nullptr;
    uint16_t m_panels = 0, m_calls = 0;
    std::atomic<bool> m_ends = false;
    std::atomic<uint32_t> m_hosts = 0, m_longestWait = 0;
};

}  // namespace

TEST_F(Crowd, KeepsNoViewerWaiting)
{
    const auto soak = SoakTime();
    const uint32_t begin = MilliSecs();
    Gexon* const counts = Load("counts.kq");
    Load("doubles.kq");
    Load("triples.kq");
    Gexon* const programs[] = {Load("watched.kq"), Load("watched.kq", "second.kq")};
    ASSERT_EQ(ContextRunKQ(counts, 0, 0, 0), kNoErr);

    std::atomic<int32_t> left = 0;
    const auto again = [&](auto work) {
        left++;
        return std::make_unique<EngineThread>([this, &left, work] {
            do
                work();
            while (!m_ends);
            left--;
        });
    };
    const std::unique_ptr<EngineThread> peers[] = {again([this] { View(); }), again([this] { SendMuchToPanels(); }), again([this] { SendMuchToCalls(); }),
                                                   again([this] { ReadNothing(); }), again([this] { DebugAndVanish(); })};
    std::minstd_rand random(RandomSeed());
    const auto isOver = [&] { return soak ? MilliSecs() - begin > uint32_t(soak->count()) : m_hosts > 12; };
    while (!isOver()) {
        Gexon* const program = programs[random() % 2];
        if (!IsActive(program)) {
            EXPECT_EQ(ContextRunKQ(program, 0, 0, 0), kNoErr);
        } else if (random() % 50 == 0) {
            (void)ContextResetKQ(program->m_execution.DataBlock(), 0);
        }
        int32_t turns = 0;
        RunUntil([&] { return turns++ == 2; });
    }
    m_ends = true;
    RunUntil([&] { return !left; });
    RecordProperty("LongestWaitMs", int32_t(m_longestWait));
    if (soak) {
        std::printf("hosts: %u, longest wait for a value: %u ms\n", m_hosts.load(), m_longestWait.load());
        EXPECT_LT(m_longestWait, 500u);
    }
    RunUntil([&] { return AllFPConnections().empty() && !HeldConnection(m_protocol) && !TSConnectionCount(); });
    RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    (void)ContextResetKQ(counts->m_execution.DataBlock(), 0);
    RunUntil([&] { return !IsActive(counts); });
}
