// A clump that writes a value to a data feed and waits until the module's thread brings it back, beside two threads that pass one to
// and fro; and 10 MB through a socket of such a module, beside blocking calls.
#include "Engine.h"
#include "support/Mailbox.h"
#include "context/ContextApi.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "net/MainWait.h"
#include "support/UnitFiles.h"
#include "variables/feeds/AsyncSocket.h"
#include <arpa/inet.h>
#include <atomic>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

static bool Starts(benchmark::State& state)
{
    if (!StartEngine(state))
        return false;
    const std::filesystem::path folder = EngineRoot() / "c/fq-rt/system";
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(TEST_MODULES "/fqfl.out", folder / "fqfl.out", std::filesystem::copy_options::skip_existing);
    return true;
}

constexpr int32_t kRounds = 1000;

static void OurRounds(benchmark::State& state)
{
    if (!Starts(state))
        return;
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("asks.kq", GetMyComputerJQContext(), &err);
    if (!unit)
        return state.SkipWithError("there is no unit");
    (void)WriteDCOTransferData(unit->m_execution.dataBlock->Header(), 0, &kRounds, kTransferPanel, nullptr, nullptr, 0);
    const auto isOver = [=] { return !(unit->m_execution.GetKQExecState() & kKQActive); };
    for (auto _ : state) {
        err = ContextRunKQ(unit, 0, false, 0);
        RunUntil(isOver);
    }
    int32_t failed = 1;
    (void)ReadDCOTransferData(unit->m_execution.dataBlock->Header(), 1, &failed, kTransferAlways, nullptr, nullptr);
    if (err || failed)
        state.SkipWithError("the unit failed");
    state.SetItemsProcessed(state.iterations() * kRounds);
    RemoveUnit(unit);
}
BENCHMARK(OurRounds)->Name("a value to a module's thread and back/ours")->Unit(benchmark::kMillisecond)->UseRealTime();

static void PeerRounds(benchmark::State& state)
{
    Mailbox there, back;
    std::thread other([&] {
        while (const int value = there.Take())
            back.Put(value);
    });
    for (auto _ : state)
        for (int32_t i = 1; i <= kRounds; i++) {
            there.Put(i);
            benchmark::DoNotOptimize(back.Take());
        }
    there.Put(0);
    other.join();
    state.SetItemsProcessed(state.iterations() * kRounds);
}
BENCHMARK(PeerRounds)->Name("a value to a module's thread and back/peer")->Unit(benchmark::kMillisecond)->UseRealTime();

constexpr int32_t kBytes = 10'000'000, kPiece = 65536;

// Sends 10 MB to each client, one after the other.
class Source {
public:
    Source() : m_listener(socket(AF_INET, SOCK_STREAM, 0))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        (void)bind(m_listener, reinterpret_cast<sockaddr*>(&address), size);
        (void)listen(m_listener, 5);
        (void)getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
        m_address = address;
        m_thread = std::thread([this] {
            const std::vector<char> bytes(kPiece);
            for (int client; (client = accept(m_listener, nullptr, nullptr)) >= 0; close(client))
                for (int32_t left = kBytes; left > 0;) {
                    const ssize_t sent = send(client, bytes.data(), size_t(std::min(left, kPiece)), MSG_NOSIGNAL);
                    if (sent <= 0)
                        break;
                    left -= int32_t(sent);
                }
        });
    }
    ~Source()
    {
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
    }
    const sockaddr_in& Address() const { return m_address; }

private:
    int m_listener;
    sockaddr_in m_address{};
    std::thread m_thread;
};

struct Sink final : IFQAsyncSocketCallback {
    int32_t QueryInterface(const _GUID&, void**) override { return kFailedResult; }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    int32_t OnConnected(int32_t result) override { return result < 0 ? OnClosed(result) : 0; }
    int32_t Reserved4() override { return 0; }
    int32_t OnDataAvailable(int32_t) override
    {
        for (int32_t count = 1; count; received += count)
            (void)socket->Read(bytes.data(), kPiece, &count);
        return 0;
    }
    int32_t OnWriteFinished(int32_t) override { return 0; }
    int32_t OnClosed(int32_t) override
    {
        isClosed = true;
        NCWakeMain();  // which waits for that, and would find it at its next look round only
        return 0;
    }

    CFqJqAsyncSocketImp* socket = CFqJqAsyncSocketImp::New();
    std::vector<char> bytes = std::vector<char>(kPiece);
    int32_t received = 0;
    std::atomic<bool> isClosed = false;
};

static void OurSocket(benchmark::State& state)
{
    if (!Starts(state))
        return;
    const Source source;
    const std::string address = "127.0.0.1:" + std::to_string(ntohs(source.Address().sin_port));
    const CFQCStr text(address.c_str()), none("");
    Sink& sink = *new Sink;  // never deleted: the thread that calls OnClosed may return from it later
    for (auto _ : state) {
        (void)sink.socket->Connect(&sink, &text, &none, 5000);  // which closes the connection before
        sink.received = 0;
        sink.isClosed = false;
        RunUntil([&] { return sink.isClosed.load(); });
        if (sink.received != kBytes) {
            state.SkipWithError("bytes are missing");
            break;
        }
    }
    sink.socket->Release();
}
BENCHMARK(OurSocket)->Name("10 MB through a socket/ours")->Unit(benchmark::kMillisecond)->UseRealTime();

static void PeerSocket(benchmark::State& state)
{
    const Source source;
    std::vector<char> bytes(kPiece);
    for (auto _ : state) {
        const int client = socket(AF_INET, SOCK_STREAM, 0);
        (void)connect(client, reinterpret_cast<const sockaddr*>(&source.Address()), sizeof source.Address());
        while (recv(client, bytes.data(), bytes.size(), 0) > 0) {
        }
        close(client);
    }
}
BENCHMARK(PeerSocket)->Name("10 MB through a socket/peer")->Unit(benchmark::kMillisecond)->UseRealTime();
