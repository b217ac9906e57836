// Clients that ping this engine, read a property and call a unit, and a clump that calls a unit over the network, beside a thread that
// only receives and sends as many bytes. Client and engine are in one process, and on one core, which shows best what a round costs.
#include "Engine.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "net/MainWait.h"
#include "remotecall/client/OpenApp.h"
#include "remotecall/RequestVector.h"
#include "remotecall/TSServer.h"
#include "server/AccessSettings.h"
#include "server/members/Members.h"
#include "server/refs/KQRef.h"
#include "support/OneCore.h"
#include "support/SocketPair.h"
#include "support/Texts.h"
#include "support/UnitFiles.h"
#include "types/kinds/containers/TDFunction.h"
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

// Times 1,000 rounds per iteration between a client and the engine in the same process. A client
// thread writes a message that was built beforehand to a loopback socket and blocks for the
// answer, while the main thread runs the engine in RunUntil until the client sets a flag and wakes
// it. Server starts the listening engine once for all benchmarks, Ours greets it before it builds
// and times its message, and Peer exchanges the same ping with a thread that echoes headers.
// FromAClump turns this round: a unit in the engine does the calling, through references that
// OpenAdds gets over the network.
constexpr int32_t kRounds = 1000;

// The static is initialised at the first call, so all benchmarks share one engine. A failure is
// kept as null too: later benchmarks are then skipped, without another try.
JQContext* Server()
{
    static JQContext* const context = [] {
        if (!StartEngine())
            return static_cast<JQContext*>(nullptr);
        JQContext* const own = GetMyComputerJQContext();
        ServerAccess& access = own->Config().tcp;
        // With port 0 the system picks a free one, which is why clients ask ListeningPort for the
        // number.
        own->Config().tcpPort = 0;
        // Both calls return an error code, 0 when all went well. The server is turned on only once
        // the list of hosts was taken.
        const bool listens = !SetAppAccessList({"+*"}, AccessListKind::kHosts, 181, &access.patterns, &access.list, nullptr) && !TSSetServerStatus(own, true);
        TSAllowIncomingConnections();
        return listens ? own : nullptr;
    }();
    return context;
}

// -- Both ends of what clients do

int Connect(uint16_t port)
{
    // The 1 in on turns TCP_NODELAY on. Otherwise a small request could be held back until earlier
    // bytes are acknowledged, and the wait would be measured instead of the round.
    const int fd = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    (void)setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) ? -1 : fd;
}

// A message's answer is a header, and as many bytes as that says.
std::string Exchange(int fd, const std::string& message)
{
    TSMessageHeader header{};
    // TCP may deliver a header in pieces; MSG_WAITALL blocks until it is whole. A shorter count
    // means that the connection ended or failed, and there is nothing left to measure.
    if (write(fd, message.data(), message.size()) != ssize_t(message.size()) || recv(fd, &header, sizeof header, MSG_WAITALL) != ssize_t(sizeof header))
        std::abort();
    std::string body(header.length, '\0');
    if (header.length && recv(fd, body.data(), body.size(), MSG_WAITALL) != ssize_t(body.size()))
        std::abort();
    // The body was read even if the header holds an error, or its bytes would be taken for the
    // next header. The caller then gets an empty text, just as for an answer without a body.
    return header.err ? std::string() : body;
}

// The size is asked for before the packet gives up its buffer. The returned string is a copy, made
// before bytes goes out of scope.
std::string BytesOf(TCPServerPacket& packet)
{
    const uint32_t size = packet.GetSize();
    const AutoDSPtr<uint8_t*> bytes(packet.ReleasePacket());
    return {reinterpret_cast<const char*>(bytes.Get()), size};
}

// The comma keeps the order: first the header, then whatever put adds as the body. A failed Build
// ends the program, so callers needn't check for an empty message.
template <class Put> std::string Message(TSMessage message, Put put)
{
    TCPServerPacket packet;
    if (packet.Build([&] { WriteMessageHeader(packet, kNoErr, message, 5), put(packet); }))
        std::abort();
    return BytesOf(packet);
}

std::string Ping() { return Message(kTSPingSend, [](TCPServerPacket&) {}); }

// The entry is given the slot of text, so text is declared first and outlives the flattening. The
// answer is never unpacked into it; only the request's bytes are wanted.
std::string ReadVersion()
{
    constexpr uint32_t kVersion = 2;
    AutoDSHandle<LStrHandle> text;
    JQObjParamRec entry;
    InitObjParamRec(&entry, kVersion, text.Slot(), true, 1);
    TCPServerParamPacket packet;
    if (CliFlattenParamVector({.message = kTSAppAttrVectorSend, .uniqueID = 5, .classId = 1, .count = 1, .entries = &entry}, gJQEditorVersion, &packet))
        std::abort();
    return BytesOf(packet);
}

// The unit is opened first.
std::string CallUnit(int fd)
{
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("adds.kq", Server(), &err);
    // The type is taken from the unit before that is removed, as both the request to open and the
    // call itself describe the parameters by it.
    const TDRFunction pane(unit->GetCPTM());
    RemoveUnit(unit);
    std::string opened;
    // The size stands before the path that it measures. So it is kept outside the lambda: a run of
    // the lambda writes what the run before it found, and 0 in the first.
    uint32_t pathSize = 0;
    const std::string open = Message(kTSGetKQRefSend, [&](TCPServerPacket& packet) {
        packet.PutLong(0), packet.PutLong(0), packet.PutLong(pathSize);
        pathSize = uint32_t(packet.PutPath(PathRef("/c/adds.kq", PathRef::kStringUnix)));
        packet.Align2();
        packet.PutTypeDescriptor(pane, gJQEditorVersion);
        packet.PutLong(0);
    });
    std::atomic<bool> isOver = false;
    // The engine answers from this thread, so the exchange has to block another one. The flag is
    // set after the answer is stored, and join comes before opened is read.
    std::thread client([&] { opened = Exchange(fd, open), isOver = true, NCWakeMain(); });
    RunUntil([&] { return isOver.load(); });
    client.join();
    // An answer with an error comes back empty, so it ends here too. The first 4 bytes of a good
    // one are the reference that each call names.
    if (opened.size() < 4)
        std::abort();
    // As with pathSize, each size precedes the bytes that it counts, so it is carried over from
    // one run of the lambda to the next.
    uint32_t sizes[2] = {};
    return Message(kTSCallSend, [&](TCPServerPacket& packet) {
        const int32_t number = 20;
        packet.PutLong(*reinterpret_cast<const uint32_t*>(opened.data()));
        // Elements 0 and 1 of the pane are the two numbers to add, and both get 20. Each goes as
        // its size, its type and its data, and what Align2 adds counts in the size.
        for (uint32_t i = 0; i < std::size(sizes); i++) {
            const TDR type = pane.GetEltTD(i);
            packet.PutLong(sizes[i]);
            sizes[i] = uint32_t(packet.PutTypeDescriptor(type, gJQEditorVersion) + packet.PutData(&number, type, gJQEditorVersion));
            sizes[i] += uint32_t(packet.Align2());
        }
        packet.PutLong(1);
    });
}

// ask refers to message and doesn't copy it, so the same lambda first sends the greeting and later
// the message to be timed. All rounds of one benchmark go over one connection.
template <class MakeMessage> void Ours(benchmark::State& state, MakeMessage make)
{
    if (!Server())
        return state.SkipWithError("the engine did not start");
    const OneCore core;
    const int fd = Connect(uint16_t(GetRemoteCallServer()->ListeningPort(Server())));
    std::string message;
    const auto ask = [&](int32_t rounds) {
        std::atomic<bool> isOver = false;
        std::thread client([&] {
            for (int32_t i = 0; i < rounds; i++)
                benchmark::DoNotOptimize(Exchange(fd, message));
            // The flag must be set before the wake. The other way round, the main thread could
            // wake, find it still false and wait again.
            isOver = true;
            NCWakeMain();
        });
        RunUntil([&] { return isOver.load(); });
        client.join();
    };
    // The greeting is the first message on the connection. It comes before make, since CallUnit
    // already exchanges a message of its own there, and neither is timed.
    message = Message(kTSClientSaysHeaveno, [](TCPServerPacket& packet) { packet.PutLong(gJQEditorVersion), packet.PutLong(0); });
    ask(1);
    message = make(fd);
    for (auto _ : state)
        ask(kRounds);
    state.SetItemsProcessed(state.iterations() * kRounds);
    close(fd);
    // The engine notices the closed socket only while it runs. Waiting for that here lets the next
    // benchmark start without a leftover connection.
    RunUntil([] { return !GetRemoteCallServer()->IsConnected(); });
}

// The echo sends back a header alone. That suits Ping, which has nothing after its header, so
// Exchange doesn't wait for a body.
void Peer(benchmark::State& state)
{
    const OneCore core;
    const SocketPair sockets;
    std::thread echo([&] {
        TSMessageHeader header;
        while (recv(sockets.server, &header, sizeof header, MSG_WAITALL) == ssize_t(sizeof header) && write(sockets.server, &header, sizeof header) > 0) {
        }
    });
    const std::string message = Ping();
    for (auto _ : state)
        for (int32_t i = 0; i < kRounds; i++)
            benchmark::DoNotOptimize(Exchange(sockets.client, message));
    state.SetItemsProcessed(state.iterations() * kRounds);
    // Closing the client's end makes recv in the echo return less than a header, which ends its
    // loop. Only after join is the server's end closed, as the thread uses it until then.
    SocketClose(sockets.client);
    echo.join();
    SocketClose(sockets.server);
}

// -- A clump that calls a unit over the network

uint32_t OpenAdds(JQContext* context, uint32_t* app)
{
    bool isThere = false;
    GetAppAsyncRef* opening = nullptr;
    const uint32_t port = GetRemoteCallServer()->ListeningPort(context);
    // Only kInProgressErr counts as a good start: the outcome then comes later, through the
    // callback that is set on opening.
    if (NewAppRefObjByTCP(context, PText("127.0.0.1"), uint16_t(port), -1, app, nullptr, &opening) != kInProgressErr)
        return 0;
    opening->uDat = &isThere;
    opening->cbak = [](GetAppAsyncRef* ref, void* done) { *static_cast<bool*>(done) = !ref->err; };
    RunUntil([&] { return isThere; });
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("adds.kq", context, &err);
    const TDR pane = unit->GetCPTM();
    RemoveUnit(unit);
    const PathRef path("/c/adds.kq", PathRef::kStringUnix);
    GetKQAsyncRef* async = nullptr;
    // 0 stands for no answer yet. That is why the callback stores an error as ~0u: RunUntil ends
    // at whatever isn't 0.
    uint32_t ref = 0;
    if (KQRefGetByPath(*app, &path, {.type = pane, .options = kKQRefTrusted | kKQRefClonesHere}, &ref, &async) != kInProgressErr)
        return 0;
    async->uDat = &ref;
    async->cbak = [](GetKQAsyncRef* answer, void* out) { *static_cast<uint32_t*>(out) = answer->err ? ~0u : answer->vRef; };
    RunUntil([&] { return ref; });
    return ref;
}

void FromAClump(benchmark::State& state)
{
    JQContext* const context = Server();
    uint32_t app = 0;
    const uint32_t ref = context ? OpenAdds(context, &app) : 0;
    if (!ref)
        return state.SkipWithError("the unit can't be opened");
    const OneCore core;
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("asksadds.kq", context, &err);
    // The unit takes the rounds at terminal 0 and the reference at 1, and tells at 2 whether it
    // failed. The inputs are written once and serve all iterations.
    DSHeader* const header = unit->m_execution.dataBlock->Header();
    (void)WriteDCOTransferData(header, 0, &kRounds, kTransferPanel, nullptr, nullptr, 0);
    (void)WriteDCOTransferData(header, 1, &ref, kTransferPanel, nullptr, nullptr, 0);
    for (auto _ : state) {
        err = ContextRunKQ(unit, 0, false, 0);
        // ContextRunKQ only starts the unit. It has run to its end when the active bit is gone
        // from its state.
        RunUntil([=] { return !(unit->m_execution.GetKQExecState() & kKQActive); });
    }
    // It starts as 1, so that a read that stores nothing counts as a failure.
    int32_t failed = 1;
    (void)ReadDCOTransferData(header, 2, &failed, kTransferAlways, nullptr, nullptr);
    if (err || failed)
        state.SkipWithError("the unit failed");
    state.SetItemsProcessed(state.iterations() * kRounds);
    // Taken down against the order of opening: the unit that calls, the reference it calls by,
    // then the application that this was opened through.
    RemoveUnit(unit);
    (void)KQRefRelease(ref);
    (void)JQAppRefRelease(app);
    RunUntil([] { return !GetRemoteCallServer()->IsConnected(); });
}

}  // namespace

static void Pings(benchmark::State& state) { Ours(state, [](int) { return Ping(); }); }
static void Reads(benchmark::State& state) { Ours(state, [](int) { return ReadVersion(); }); }
// CallUnit is passed as it is, for it needs the connection to open its unit; the other two ignore
// it.
static void Calls(benchmark::State& state) { Ours(state, CallUnit); }

// Real time is reported, since the work is spread over threads and the main thread's processor
// time would leave out the client's. The name must be a literal, as the suffix is joined to it.
#define BESIDE_PEER(ours, name)                                                             \
    BENCHMARK(ours)->Name(name "/ours")->Unit(benchmark::kMillisecond)->UseRealTime();       \
    BENCHMARK(Peer)->Name(name "/peer")->Unit(benchmark::kMillisecond)->UseRealTime()
BESIDE_PEER(Pings, "1,000 pings of a client");
BESIDE_PEER(Reads, "a client reads 1,000 properties");
BESIDE_PEER(Calls, "a client calls a unit 1,000 times");
BESIDE_PEER(FromAClump, "a clump calls a unit elsewhere 1,000 times");
