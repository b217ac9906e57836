// Peers on threads of their own send to each port of the engine what only looks like its messages: cut off, with wrong lengths, with
// unknown numbers, out of order. Peers that behave are served meanwhile, and keep their connections.
#include "app/events/BGAppTask.h"
#include "engine/support/DebuggedRemotely.h"
#include "engine/support/PanelClients.h"
#include "engine/support/Peers.h"
#include "net/KnownNames.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TSServer.h"
#include "server/AccessSettings.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/TimeLimit.h"
#include <cstddef>
#include <list>
#include <random>

namespace {

using Random = std::minstd_rand;

// The form of the messages at one port.
struct Language {
    uint16_t port;
    std::string greeting;
    size_t answerToGreeting;  // its length in bytes
    size_t headerSize, numberAt, lengthAt;
    uint32_t ping, pong;
    uint32_t numbers;                // a limit above the numbers of all messages
    std::vector<uint32_t> leftOut{};  // messages that are allowed, but may disturb other peers
    std::string (*acknowledge)(const std::string& header) = nullptr;  // the peer's answer to a message, without which the engine sends no more

    std::string Message(uint32_t number, const std::string& body, uint32_t length) const
    {
        std::string header(headerSize, '\0');
        std::memcpy(&header[numberAt], &number, sizeof number);  // this machine is big-endian
        std::memcpy(&header[lengthAt], &length, sizeof length);
        return header + body;
    }
    // Returns the bytes before the first message that is left out. After a wrong length, such a message can begin inside of another one.
    std::string Allowed(const std::string& bytes) const
    {
        for (size_t at = 0; at + headerSize <= bytes.size();) {
            uint32_t number = 0, length = 0;
            std::memcpy(&number, &bytes[at + numberAt], sizeof number);
            std::memcpy(&length, &bytes[at + lengthAt], sizeof length);
            if (std::ranges::count(leftOut, number))
                return bytes.substr(0, at);
            at += headerSize + std::min<size_t>(length, bytes.size());
        }
        return bytes;
    }
    // Returns false if the engine has disconnected the peer instead.
    bool AwaitPong(RawPeer& peer) const
    {
        peer.Say(Message(ping, "", 0));
        for (uint32_t number = 0, length = 0; number != pong; (void)peer.Hear(length)) {
            const std::string header = peer.Hear(headerSize);
            if (!peer.IsThere())
                return false;
            std::memcpy(&number, &header[numberAt], sizeof number);
            std::memcpy(&length, &header[lengthAt], sizeof length);
            if (acknowledge)
                peer.Say(acknowledge(header));
        }
        return true;
    }
};

Language OfCalls(uint32_t port)
{
    return {uint16_t(port), BytesOf(TSMessageHeader{kNoErr, kTSClientSaysHeaveno, gJQEditorVersion, 0}), sizeof(TSMessageHeader),
            sizeof(TSMessageHeader), offsetof(TSMessageHeader, msg), offsetof(TSMessageHeader, length), kTSPingSend, kTSPingReturn, kTSMessages + 10};
}
std::string AcknowledgePanel(const std::string& message)
{
    FPHeader header;
    std::memcpy(&header, message.data(), sizeof header);
    return header.sequence % 5 ? "" : BytesOf(FPHeader{0, 0, kFPAck, header.sequence, kNoErr, {}, 0});
}
Language OfPanels(uint32_t port)
{
    return {uint16_t(port), BytesOf(FPHeader{0, 1, kFPConnectRequest, 0, kNoErr, {0x10008000, 0, 17}, 5}) + "\4Eve ", 0,
            sizeof(FPHeader), offsetof(FPHeader, opCode), offsetof(FPHeader, length), kFPPing, kFPPingReply, 130, {}, AcknowledgePanel};
}
Language OfHosts(uint32_t port)
{
    RTEstablishHeader greeting{};
    greeting.verifier = kRTVerifier;
    greeting.protocolVersion = kRTProtocolVersion;
    return {uint16_t(port), BytesOf(greeting), sizeof greeting, sizeof(RTCommandHeader), offsetof(RTCommandHeader, opCode),
            offsetof(RTCommandHeader, tailLength), kOpPing, kOpPingAck, kLastHostOpCode + 20,
            {kOpQuit, kOpCleanUpTestSet, kOpReleaseAppRes, kOpSetSystemTime, kOpDebuging}};
}

class HostilePeers : public DebuggedRemotely<PanelClientsOfTheEngine> {
protected:
    explicit HostilePeers(const std::string& machine = "127.0.0.1")
        : DebuggedRemotely("debugging=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+" + machine +
                           "\"\nWebServer.TcpAccess=\"c+" + machine + "\"\nRTTarget.TcpAccess=\"+" + machine + "\"\nRTTarget.LaunchAppAtBoot=True\n")
    {
    }
    void SetUp() override
    {
        DebuggedRemotely::SetUp();
        TSAllowIncomingConnections();
        Place("sum.kq");
    }

    // -- Peers that misbehave

    static std::string Body(Random& random)
    {
        std::string body;
        for (uint32_t words = random() % 12; words; words--)
            body += Word(random() % 4 ? random() % 12 : uint32_t(random()) << random() % 2);
        return body + std::string(random() % 4, char(random()));
    }
    static uint32_t Length(const std::string& body, Random& random)
    {
        const auto size = uint32_t(body.size());
        switch (random() % 6) {
        case 0: return 0;
        case 1: return size / 2;
        case 2: return size + 1 + random() % 100;
        case 3: return 0x7FFFFFFF;
        case 4: return ~uint32_t(random() % 16);
        default: return size;
        }
    }
    static std::string Messages(const Language& language, bool lies, Random& random)
    {
        std::string bytes;
        for (uint32_t left = random() % 20; left; left--) {
            const uint32_t number = random() % 10 ? random() % language.numbers : uint32_t(random());
            const std::string body = Body(random);
            bytes += language.Message(number, body, lies ? Length(body, random) : uint32_t(body.size()));
        }
        return language.Allowed(lies ? bytes.substr(0, random() % (bytes.size() + 1)) : bytes);
    }
    static void Greet(const Language& language, RawPeer& peer)
    {
        peer.Say(language.greeting);
        (void)peer.Hear(language.answerToGreeting);
    }
    // A peer that sends whole messages is answered or disconnected. After a wrong length, both sides may wait for each other for ever.
    static void Harass(const Language& language, Random& random)
    {
        RawPeer peer(language.port);
        const bool greets = random() % 5, lies = random() % 2;
        if (greets)
            Greet(language, peer);
        peer.Say(Messages(language, lies, random));
        if (greets && !lies)
            (void)language.AwaitPong(peer);
        else if (random() % 3 == 0)
            ThSleep(int32_t(random() % 50));
    }

    // -- Peers that behave

    void View(uint16_t port)
    {
        RawViewer viewer(port);
        viewer.Show("counts.kq");
        while (!m_isOver && viewer.IsThere())
            (void)viewer.HearUntil(kFPControlValue);
        EXPECT_TRUE(viewer.IsThere()) << "the viewer has lost its session";
    }
    void Call(uint16_t port)
    {
        RawCaller caller(port);
        while (!m_isOver && caller.IsThere()) {
            const uint32_t unit = caller.Open("/c/sum.kq");
            EXPECT_TRUE(unit || !caller.IsThere());
            caller.GiveBack(unit);
        }
        EXPECT_TRUE(caller.IsThere()) << "the caller has lost its session";
    }
    void BeHost(TalkingHost& host)
    {
        while (!m_isOver) {
            host.Tell(kOpGetEmbeddedPath, "");
            EXPECT_EQ(host.HearUntil(kOpGetEmbeddedPathAck).answers, host.Sequence());
        }
    }

    template <class Work> void Begin(Work work)
    {
        m_left++;
        m_threads.emplace_back([=, this] {
            try {
                work();
            } catch (const std::exception& failure) {
                ADD_FAILURE() << failure.what();
            }
            m_left--;
            GetBGAppTask()->Trigger();  // otherwise the main loop would notice this later
        });
    }
    static void AwaitThatAllHaveGone()
    {
        RunUntil([] { return AllFPConnections().empty() && !HeldConnection(GetMyComputerJQContext()->GetRTProtocol()) && !TSConnectionCount(); });
    }
    static std::array<Language, 4> Languages()
    {
        return {OfCalls(PortForCallers()), OfPanels(PortForViewers()), OfPanels(PortForDebuggers()), OfHosts(PortForHosts())};
    }
    void Play(Sequence& sequence)
    {
        const std::array languages = Languages();
        const bool hasHost = sequence.OneIn(2);
        sequence.Note(hasHost ? "with an honest host" : "without an honest host");
        m_isOver = false;
        std::atomic<bool> isReady = !hasHost;
        if (hasHost)
            Begin([&, this] {
                TalkingHost host(PortForHosts());
                isReady = true;
                BeHost(host);
            });
        RunUntil([&] { return isReady || !m_left; });
        Begin([=, this] { View(languages[1].port); });
        Begin([=, this] { Call(languages[0].port); });
        std::atomic<uint32_t> visits = 0;
        for (const Language& language : languages)
            for (int32_t twice = 0; twice < 2; twice++)
                Begin([&, seed = sequence.Below(1u << 31)] {
                    for (Random random(seed); !m_isOver; visits++)
                        Harass(language, random);
                });
        constexpr uint32_t kVisits = 200;
        RunUntil([&] { return visits >= kVisits || HasFailure(); });
        m_isOver = true;
        RunUntil([this] { return !m_left; });
        // Some peers that have disconnected still wait to be admitted. When a port has answered one more peer, it has noticed them all.
        for (const Language& language : languages)
            Begin([&] {
                RawPeer last(language.port);
                Greet(language, last);
                (void)language.AwaitPong(last);
            });
        RunUntil([this] { return !m_left; });
        m_threads.clear();
        AwaitThatAllHaveGone();
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text;  // an abort ends the engine
    }

    struct Visit {
        bool isServed = false, lackedMemory = false;
    };
    // Greets the engine and awaits an answer. Meanwhile one of the engine's allocations fails, or several in a row.
    Visit Come(const Language& language, int32_t without = INT32_MAX, int32_t inARow = 1)
    {
        AwaitThatAllHaveGone();  // only one host and one debugger can connect at a time
        Visit visit;
        Begin([&] {
            RawPeer peer(language.port);
            Greet(language, peer);
            visit.isServed = language.AwaitPong(peer);
        });
        const FailingAllocation failing(without, inARow);
        RunUntil([this] { return !m_left; });
        visit.lackedMemory = FailingAllocation::HasFailed();
        return visit;
    }
    void ComeWithoutMemory(const Language& language, int32_t inARow)
    {
        for (int32_t without = 0; Come(language, without, inARow).lackedMemory && !HasFailure(); without++)
            EXPECT_TRUE(Come(language).isServed) << "the next peer isn't served after allocation " << without << " failed for the one before";
    }

    void ComeWithoutMemory(int32_t inARow = 1)
    {
        for (const Language& language : Languages()) {
            const TimeLimit limit;
            ComeWithoutMemory(language, inARow);
        }
    }

    std::atomic<bool> m_isOver = false;
    std::atomic<int32_t> m_left = 0;
    std::list<EngineThread> m_threads;
};

// Other threads than the main loop look up the names of peers, and report them later.
class HostilePeersByName : public HostilePeers {
protected:
    HostilePeersByName() : HostilePeers("panel.example") {}
    void SetUp() override
    {
        HostilePeers::SetUp();
        ServerAccess& debuggers = GetMyComputerJQContext()->Config().debug;
        ASSERT_EQ(SetAppAccessList({"+panel.example"}, AccessListKind::kHosts, {444, nullptr}, &debuggers.patterns, &debuggers.list, nullptr), kNoErr);
    }

    const KnownNames m_names;
};

}  // namespace

TEST_F(HostilePeers, CostNobodyElseHisSession)
{
    Gexon* const counts = Load("counts.kq");
    counts->SetPurgeability(false);
    ASSERT_EQ(ContextRunKQ(counts, 0, false, 0), kNoErr);
    RunSequences(2, [this](Sequence& sequence) {
        const TimeLimit limit;
        Play(sequence);
    });
    (void)ContextResetKQ(counts->m_execution.DataBlock(), 0);
    RunUntil([=] { return !IsActive(counts); });
}

// Whichever allocation fails when a peer connects, the peer is served or disconnected, and the next one is served.
TEST_F(HostilePeers, FindEachPortOpenBehindOneWithoutMemory) { ComeWithoutMemory(); }
TEST_F(HostilePeers, FindEachPortOpenBehindAShortage) { ComeWithoutMemory(3); }
TEST_F(HostilePeersByName, FindEachPortOpenBehindOneWithoutMemory) { ComeWithoutMemory(); }
