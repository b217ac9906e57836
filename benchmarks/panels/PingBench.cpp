// A thousand pings of a panel client, one after the other, beside a thread that only receives and sends.
#include "panels/connection/PanelFixture.h"
#include "support/SocketPair.h"
#include <benchmark/benchmark.h>
#include <thread>

namespace {

constexpr int32_t kPings = 1000;

class ServedPanels : public PanelTest {
public:
    void TestBody() override {}
    using PanelTest::RunLoop;
};

bool Receive(int32_t fd, FPHeader* header)
{
    // A stream socket may deliver a header in pieces, so reading goes on until all bytes are
    // there. Zero or a negative result, a closed or failed connection, gives false.
    for (int32_t has = 0; has < int32_t(sizeof *header);) {
        const int32_t received = SocketReceive(fd, reinterpret_cast<char*>(header) + has, sizeof *header - has);
        if (received <= 0)
            return false;
        has += received;
    }
    return true;
}

// Acknowledges every fifth message, as clients do.
void Ping(int32_t fd, uint32_t* sequence)
{
    for (int32_t ping = 0; ping < kPings; ping++) {
        // Pings and acknowledgements draw from one sequence, which the caller keeps so that it
        // runs on over the rounds.
        FPHeader header{0, (*sequence)++, kFPPing, 0, 0, {}, 0};
        SocketSend(fd, &header, sizeof header);
        // Other messages may come before the reply; they are read and, where due, acknowledged.
        do {
            if (!Receive(fd, &header))
                std::abort();
            // Zero is ruled out first, since it would also pass as a multiple of five. Messages 5,
            // 10 and 15 are acknowledged.
            if (header.sequence && header.sequence % 5 == 0) {
                const FPHeader acknowledgement{0, (*sequence)++, kFPAck, header.sequence, 0, {}, 0};
                SocketSend(fd, &acknowledgement, sizeof acknowledgement);
            }
        } while (header.opCode != kFPPingReply);
    }
}

void Ours(benchmark::State& state)
{
    ServedPanels panels;
    const SocketPair sockets;
    uint32_t sequence = 0;
    if (FPPAdoptConnection(new AdoptedConn(sockets.server)))
        return state.SkipWithError("the connection is not adopted");
    for (auto _ : state) {
        std::atomic<bool> isOver = false;
        // The client needs a thread of its own, because it blocks until this thread answers from
        // RunLoop(). Only the client touches sequence, and it is joined before the next round.
        std::thread client([&] { Ping(sockets.client, &sequence), isOver = true; });
        while (!isOver)
            panels.RunLoop();
        client.join();
    }
    // Only the client's end is closed here; the server's was handed to the AdoptedConn.
    SocketClose(sockets.client);
}
BENCHMARK(Ours)->Name("1,000 pings/ours")->UseRealTime()->Unit(benchmark::kMillisecond);

void Peer(benchmark::State& state)
{
    const SocketPair sockets;
    std::thread server([&] {
        FPHeader header;
        while (Receive(sockets.server, &header))
            if (header.opCode == kFPPing) {
                // The reply is the ping itself with another code, so it carries the ping's
                // sequence back. Acknowledgements get no answer.
                header.opCode = kFPPingReply;
                SocketSend(sockets.server, &header, sizeof header);
            }
    });
    uint32_t sequence = 0;
    for (auto _ : state)
        Ping(sockets.client, &sequence);
    // Closing the client's end makes Receive fail in the server's thread, which ends its loop.
    // Joining before this would wait forever.
    SocketClose(sockets.client);
    server.join();
    SocketClose(sockets.server);
}
BENCHMARK(Peer)->Name("1,000 pings/peer")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
