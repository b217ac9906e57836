// A development host replaces a program while a remote debugger steps through it, both at random moments. Neither may wait for ever, and
// the new program must run as the host has sent it.
#include "engine/support/DebuggedRemotely.h"
#include "engine/support/DeployingHosts.h"
#include "engine/support/Peers.h"
#include "panels/serving/FPServerConnection.h"
#include "support/Disturbance.h"
#include "support/TimeLimit.h"
#include <random>

namespace {

// A debugger on a thread of its own, at the port for remote debuggers. The engine disconnects it when one of the units is unloaded.
class SteppingDebugger final : public Watcher {
public:
    explicit SteppingDebugger(uint16_t port) : m_peer(port)
    {
        Say(0, kFPConnectRequest, "\4Otto", {0x10008000, 0, 17});
        (void)Await(kFPConnectReply);
        Say(0, kFPDbgKQsRequest);
        (void)Await(kFPMainKQDone);
        for (const DebuggedUnit& unit : m_units)
            EXPECT_EQ(m_pictures.emplace_back(&Add(unit.debugger, unit.ref))->state.KQInitProcStage(kMostNodes), kNoErr);
        if (m_pictures.empty())
            throw WasCutOff();
    }
    void StepOn(std::minstd_rand& random)
    {
        Picture& picture = *m_pictures[random() % m_pictures.size()];
        if (random() % 3 == 0)
            Mark(picture, int32_t(2 + random() % 3), kNodeBreak, random() % 3);
        else if (random() % 3)
            Fire(picture);
        else
            Resume(picture);
    }

    Picture& Attach(const std::string&, uint32_t) override { return *m_pictures.front(); }
    void Update() override
    {
        Say(0, kFPPing);
        (void)Await(kFPPingReply);
    }
    void KeepWires(const Picture&, bool) override {}
    std::string ValueOnWire(const Picture&, uint32_t) override { return ""; }

private:
    void Say(uint32_t unit, int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}, uint32_t answers = 0)
    {
        m_peer.Say(BytesOf(FPHeader{unit, m_sequence++, FPOpCode(opCode), answers, kNoErr, args, uint32_t(data.size())}) + data);
    }
    void SendChange(const std::string& record) override { Say(0, kFPAsyncMethodCall, record); }
    FPHeader Await(int32_t opCode)
    {
        FPHeader header{};
        do {
            const std::string bytes = m_peer.Hear(sizeof header);
            std::memcpy(&header, bytes.data(), sizeof header);
            const std::string data = m_peer.IsThere() ? m_peer.Hear(header.length) : "";
            if (!m_peer.IsThere() || header.opCode == kFPKQRefused)  // without memory the engine refuses the units, and the debugger disconnects
                throw WasCutOff();
            Take(header, data);
        } while (header.opCode != opCode);
        return header;
    }
    void Take(const FPHeader& header, const std::string& data)
    {
        if (header.sequence && header.sequence % 5 == 0)
            Say(0, kFPAck, "", {}, header.sequence);
        if (header.opCode == kFPKQDownload) {
            m_units.emplace_back(header, data);
            Say(header.serverRef, kFPClientDownloadKQAck);
        }
        if (header.opCode == kFPSubKQIdentity)
            Say(header.serverRef, kFPClientDownloadMainKQAck);
        MemInputBuf input(reinterpret_cast<const uint8_t*>(data.data()), uint32_t(data.size()));
        BinDataReader reader(&input, GetNonSwappingEndianizer());
        if (header.opCode == kFPTransactionCommit)
            TakeTransaction(reader);
        if (header.opCode == kFPAsyncMethodCall)
            TakeMethod(reader);
    }

    RawPeer m_peer;
    static constexpr int32_t kMostNodes = 10;
    uint32_t m_sequence = 0;
    std::vector<DebuggedUnit> m_units;
    std::vector<Picture*> m_pictures;
};

class ReplacedUnits : public DebuggedRemotely<DeployingHosts> {
protected:
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        PutPrefs("[jqrt]\nParallelExecutions=2\ndebugging=True\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\n");  // for remote debuggers
        StartEngine();
        LetDebuggersCome();
    }

    // -- The host's thread

    void Deploy(Host& host, Sequence& sequence, int32_t vanishes = -1)
    {
        m_wanted = sequence.OneIn(2) ? 2 : 4;
        sequence.Note("deploy, times " + std::to_string(m_wanted));
        m_hasVanished = !Download(host, kWhole, vanishes);
        m_factor = m_wanted;
    }
    void Start(Sequence& sequence)
    {
        OnMainLoop([&] {
            Gexon* const program = FindKQByName(kProgram);
            Set(program, kNumber, int32_t(sequence.Below(1000)));
            EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        });
    }
    void BeginToDebug(Sequence& sequence)
    {
        m_isOver = m_steps = 0;
        m_debugger.emplace([=, this, port = PortForDebuggers(), seed = sequence.Below(1u << 31)] {
            std::minstd_rand random(seed);
            try {
                for (SteppingDebugger debugger(port); !m_isOver; m_steps++)
                    debugger.StepOn(random);
            } catch (const WasCutOff&) {
            }
            m_isOver = true;
        });
        const uint32_t steps = sequence.Below(20);
        Until([=, this] { return m_steps >= steps || m_isOver; });
    }
    void EndDebugging()
    {
        m_isOver = true;
        Until([this] { return AllFPConnections().empty(); });
        m_debugger.reset();
    }
    // Closes the program while the debugger steps through it, and deploys it again.
    void Replace(Host& host, Sequence& sequence, int32_t vanishes = -1)
    {
        host.Tell(kOpCloseApp, "", HostChannel(kProgram), host.channels[kProgram]);
        m_error = host.HearUntil(kOpCloseAppAck).error;
        host.channels.clear();
        if (!m_error)
            Deploy(host, sequence, vanishes);
    }
    void ReplaceOrFail(Host& host, Sequence& sequence)
    {
        switch (sequence.Below(4)) {
        case 0:
            sequence.Note("replace it, and vanish");
            return Replace(host, sequence, int32_t(sequence.Below(3)));
        case 1: {
            const auto allocation = int32_t(sequence.Below(1u << sequence.Below(16)));
            sequence.Note("replace it without memory, " + std::to_string(allocation));
            return DoWithoutMemory(allocation, [&] { Replace(host, sequence); });
        }
        default:
            sequence.Note("replace it");
            Replace(host, sequence);
            EXPECT_EQ(m_error, kNoErr);
        }
    }
    void BeHost(Sequence& sequence)
    {
        Host host(PortForHosts());
        CleanUp(host);
        Deploy(host, sequence);
        for (int32_t left = 4; left && !m_hasVanished && !HasFailure(); left--) {
            Start(sequence);
            BeginToDebug(sequence);
            ReplaceOrFail(host, sequence);
            if (m_hasVanished)
                break;
            if (m_error) {
                EndDebugging();
                CleanUp(host);
                Deploy(host, sequence);
            } else if (sequence.OneIn(2)) {
                Start(sequence);  // the debugger may still step, unless it was disconnected
            }
            EndDebugging();
            Until([] { return !IsActive(FindKQByName(kProgram)); });
            RunProgram(kProgram, int32_t(sequence.Below(1000)), 3 * m_factor);
        }
        if (!m_hasVanished)
            CleanUp(host);
    }

    std::atomic<uint32_t> m_isOver = false, m_steps = 0;
    std::optional<EngineThread> m_debugger;
};

}  // namespace

TEST_F(ReplacedUnits, RunAsTheyWereSent)
{
    RunSequences(3, [this](Sequence& sequence) {
        const TimeLimit limit;
        for (int32_t hosts = 2; hosts && !HasFailure(); hosts--)
            Play([&] {
                BeHost(sequence);
                EndDebugging();
            });
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    });
}
