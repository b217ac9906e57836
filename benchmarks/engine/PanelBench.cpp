// From the moment when a running unit writes a value until a panel client has it, beside a thread that a semaphore wakes and that sends
// the same bytes. The engine lets a panel rest between two updates; that time isn't counted. And pings, one after the other, beside a
// thread that only receives and sends.
#include "LoadedUnit.h"
#include "core/threads/ThEvent.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "net/MainWait.h"
#include "panels/connection/PanelFixture.h"
#include "support/EngineThread.h"
#include "support/SocketPair.h"
#include <chrono>
#include <semaphore>
#include <thread>

namespace {

constexpr int32_t kValues = 25;
constexpr int32_t kShown = 1;  // the element

using Clock = std::chrono::steady_clock;

// False: the other side is gone.
bool Receive(int32_t fd, void* to, int32_t size)
{
    for (int32_t has = 0; has < size;) {
        const int32_t received = SocketReceive(fd, static_cast<char*>(to) + has, size - has);
        if (received <= 0)
            return false;
        has += received;
    }
    return true;
}

class Client {
public:
    explicit Client(int32_t fd) : m_fd(fd) {}

    void Say(int32_t opCode, uint32_t unit = 0, std::array<uint32_t, 7> args = {}, const std::string& data = "", uint32_t answers = 0)
    {
        const FPHeader header{unit, m_sequence++, FPOpCode(opCode), answers, 0, args, uint32_t(data.size())};
        const std::string bytes = std::string(reinterpret_cast<const char*>(&header), sizeof header) + data;
        SocketSend(m_fd, bytes.data(), int32_t(bytes.size()));
    }
    FPHeader HearUntil(int32_t opCode)
    {
        FPHeader header;
        do {
            Receive(&header, sizeof header);
            data.resize(header.length);
            Receive(data.data(), int32_t(data.size()));
            if (header.sequence && header.sequence % 5 == 0)
                Say(kFPAck, 0, {}, "", header.sequence);
        } while (header.opCode != opCode);
        return header;
    }
    void Connect() { Say(kFPConnectRequest, 0, {0x10008000, 0, 17}, std::string(1, 0)); }
    uint32_t Show(const std::string& name)
    {
        Connect();
        Say(kFPClientKQRequest, 0, {}, char(name.size()) + name);
        const uint32_t unit = HearUntil(kFPKQDownload).serverRef;
        Say(kFPClientDownloadKQAck, unit);
        (void)HearUntil(kFPKQState);
        return unit;
    }
    std::string data;

private:
    void Receive(void* to, int32_t size)
    {
        if (!::Receive(m_fd, to, size))
            std::abort();
    }

    const int32_t m_fd;
    uint32_t m_sequence = 0;
};

template <class Write> double Measure(Client& client, Write write)
{
    constexpr uint32_t kRestMs = 40;
    Clock::duration all{};
    for (int32_t value = 1; value <= kValues; value++) {
        ThSleep(kRestMs);
        const auto start = Clock::now();
        write(value);
        do
            (void)client.HearUntil(kFPControlValue);
        while (client.data != std::string(reinterpret_cast<const char*>(&value), sizeof value));
        all += Clock::now() - start;
    }
    return std::chrono::duration<double>(all).count() / kValues;
}

void Ours(benchmark::State& state)
{
    Gexon* const unit = Load(state, "small.kq");
    if (!unit)
        return;
    const SocketPair sockets;
    if (FPPAdoptConnection(new AdoptedConn(sockets.server)))
        return state.SkipWithError("the connection is not adopted");
    DSHeader* const header = unit->m_execution.dataBlock->Header();
    Client client(sockets.client);
    bool isShown = false;
    for (auto _ : state) {
        std::atomic<bool> isOver = false;
        double seconds = 0;
        EngineThread program([&] {
            if (!std::exchange(isShown, true))
                (void)client.Show("small.kq");
            seconds = Measure(client, [&](int32_t value) { (void)WriteDCOTransferData(header, kShown, &value, kTransferCode, nullptr, nullptr, 0); });
            isOver = true;
            NCWakeMain();
        });
        RunUntil([&] { return isOver.load(); });
        program.Join();
        state.SetIterationTime(seconds);
    }
    SocketClose(sockets.client);
    RunUntil([] { return AllFPConnections().empty(); });
}

// One round, and one to warm up: the rests take five hundred times as long as what is counted.
static void OneRound(benchmark::internal::Benchmark* row)
{
    constexpr double kAny = 1e-6;
    row->UseManualTime()->MinTime(kAny)->MinWarmUpTime(kAny)->Unit(benchmark::kMicrosecond);
}
BENCHMARK(Ours)->Name("show a value to a panel client/ours")->Apply(OneRound);

void Peer(benchmark::State& state)
{
    const SocketPair sockets;
    std::binary_semaphore isWritten(0);
    std::atomic<int32_t> written = 0;
    std::thread server([&] {
        for (uint32_t sequence = 1;; sequence++) {
            isWritten.acquire();
            const int32_t value = written;
            if (!value)
                return;
            const FPHeader header{1, sequence, kFPControlValue, 0, 0, {kShown, sizeof value}, sizeof value};
            std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
            bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
            SocketSend(sockets.server, bytes.data(), int32_t(bytes.size()));
        }
    });
    const auto write = [&](int32_t value) {
        written = value;
        isWritten.release();
    };
    Client client(sockets.client);
    for (auto _ : state)
        state.SetIterationTime(Measure(client, write));
    write(0);
    server.join();
    SocketClose(sockets.client);
    SocketClose(sockets.server);
}
BENCHMARK(Peer)->Name("show a value to a panel client/peer")->Apply(OneRound);

// -- Pings

void Ping(Client& client)
{
    constexpr int32_t kPings = 1000;
    for (int32_t ping = 0; ping < kPings; ping++) {
        client.Say(kFPPing);
        (void)client.HearUntil(kFPPingReply);
    }
}

void PingOurs(benchmark::State& state)
{
    if (!StartEngine(state))
        return;
    const SocketPair sockets;
    if (FPPAdoptConnection(new AdoptedConn(sockets.server)))
        return state.SkipWithError("the connection is not adopted");
    Client client(sockets.client);
    client.Connect();
    for (auto _ : state) {
        std::atomic<bool> isOver = false;
        std::thread pings([&] {
            Ping(client);
            isOver = true;
            NCWakeMain();
        });
        RunUntil([&] { return isOver.load(); });
        pings.join();
    }
    SocketClose(sockets.client);
    RunUntil([] { return AllFPConnections().empty(); });
}
BENCHMARK(PingOurs)->Name("1,000 pings of a panel client/ours")->UseRealTime()->Unit(benchmark::kMillisecond);

void PingPeer(benchmark::State& state)
{
    const SocketPair sockets;
    std::thread server([&] {
        FPHeader header;
        while (Receive(sockets.server, &header, sizeof header))
            if (header.opCode == kFPPing) {
                header.opCode = kFPPingReply;
                SocketSend(sockets.server, &header, sizeof header);
            }
    });
    Client client(sockets.client);
    for (auto _ : state)
        Ping(client);
    SocketClose(sockets.client);
    server.join();
    SocketClose(sockets.server);
}
BENCHMARK(PingPeer)->Name("1,000 pings of a panel client/peer")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
