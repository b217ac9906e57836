/*
 * Runs streams, listeners, datagrams and multicasts over real sockets, mostly on the loopback
 * address. A call either finishes at once and leaves its result in its arguments, or returns
 * kInProgressErr and reports later through its callback, whose event the tests fetch with Next.
 * Where the timing decides which of the two happens, a test handles both; where the other end
 * forces one, it asserts that one. The buffer of a pending call has to stay alive and untouched
 * until its event has come.
 */
#include "NetFixture.h"
#include "SocketClient.h"
#include "net/NConn.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/OpenFiles.h"
#include "support/TimeLimit.h"
#include <atomic>
#include <sys/ioctl.h>

namespace {

using ConnectionTest = NetTest;

struct ReadResult {
    MgErr err;
    std::string text;
    friend bool operator==(const ReadResult&, const ReadResult&) = default;
    friend void PrintTo(const ReadResult& r, std::ostream* out) { *out << r.err << " \"" << r.text << "\""; }
};

class ReadTest : public NetTest {
protected:
    ReadTest() { Pair(&m_client, &m_server); }
    // Gives the same kind of result whether the read ends at once or later. In the first case the
    // call itself has put the number of bytes into count, in the second it comes from the event.
    // The text starts at the requested size and is cut to what came: 7 requested and 6 delivered
    // leave 6 characters.
    ReadResult Read(int32_t count, int32_t timeoutMs, uint32_t mode)
    {
        std::string text(size_t(count), '\0');
        MgErr err = NCReadTimed(m_server, text.data(), &count, timeoutMs, Note, 3, NCReadMode(mode));
        if (err == kInProgressErr) {
            const Event event = Next();
            EXPECT_EQ(event.what, kNCRead);
            EXPECT_EQ(event.refcon, 3u);
            err = event.err;
            count = event.count;
        }
        text.resize(size_t(count));
        return {err, text};
    }
    uint32_t m_client = 0, m_server = 0;
};

struct ModeCase {
    const char* name;
    uint32_t mode;
    int32_t count, timeoutMs;
    ReadResult first;  // the result of reading "ab\r\ncd"
    std::string rest;  // the bytes that the next read gets
};
class ReadModeTest : public ReadTest, public testing::WithParamInterface<ModeCase> {};

TEST_P(ReadModeTest, DeliversWhatItsModeSays)
{
    const ModeCase& c = GetParam();
    Send(m_client, "ab\r\ncd");
    EXPECT_EQ(Read(c.count, c.timeoutMs, c.mode), c.first);
    // Asks for exactly the bytes that should be left, without a time limit. In the case "All", the
    // first read takes 5 of the 6 bytes, so one is left. An empty rest makes this a read of zero
    // bytes, which ends at once.
    EXPECT_EQ(Read(int32_t(c.rest.size()), -1, kReadAll), (ReadResult{kNoErr, c.rest}));
}

// When the time is up, kReadAll hands over the 6 bytes it has together with the error, while
// kReadAllOrNone gives none and leaves them for the next read. A line read with room for 6 stops
// after "\r\n", at 4 bytes. With room for 3 it is full after "ab\r", which is no error, and the
// "\n" stays for the next read.
INSTANTIATE_TEST_SUITE_P(Modes, ReadModeTest,
                         testing::Values(ModeCase{"All", kReadAll, 5, -1, {kNoErr, "ab\r\nc"}, "d"},
                                         ModeCase{"AllAfterItsLimit", kReadAll, 7, 200, {kNetTimeoutErr, "ab\r\ncd"}, ""},
                                         ModeCase{"NoneAfterItsLimit", kReadAllOrNone, 7, 50, {kNetTimeoutErr, ""}, "ab\r\ncd"},
                                         ModeCase{"Line", kReadLine, 6, -1, {kNoErr, "ab\r\n"}, "cd"},
                                         ModeCase{"NoRoomForTheLineEnd", kReadLine, 3, -1, {kNoErr, "ab\r"}, "\ncd"},
                                         ModeCase{"Ahead", kReadAhead, 3, -1, {kNoErr, "ab\r"}, "\ncd"},
                                         ModeCase{"AheadAfterItsLimit", kReadAhead, 7, 200, {kNetTimeoutErr, "ab\r\ncd"}, ""},
                                         ModeCase{"Nothing", kReadAll, 0, -1, {kNoErr, ""}, "ab\r\ncd"}),
                         [](const auto& info) { return info.param.name; });

TEST_F(ReadTest, ALineMayComeInPieces)
{
    Send(m_client, "one\r");
    // The line lacks its "\n", so the read times out with nothing, and "one\r" has to stay for the
    // next read. That one then finds the line end split over two sends.
    EXPECT_EQ(Read(100, 30, kReadLine), (ReadResult{kNetTimeoutErr, ""}));
    char buf[100];
    int32_t count = sizeof buf;
    ASSERT_EQ(NCReadTimed(m_server, buf, &count, -1, Note, 3, kReadLine), kInProgressErr);
    Send(m_client, "\ntwo\r\nthree");
    const Event event = Next();
    EXPECT_EQ(std::string(buf, event.count), "one\r\n");
    EXPECT_EQ(Read(100, -1, kReadLine), (ReadResult{kNoErr, "two\r\n"}));
    EXPECT_EQ(Read(5, -1, kReadSome).err, kNoErr);
}

TEST_F(ReadTest, GoesOnAfterAllThatHadCome)
{
    Send(m_client, "abc");
    EXPECT_EQ(Read(2, -1, kReadAhead), (ReadResult{kNoErr, "ab"}));
    // The read before may already have taken all of "abc" from the system. Its leftover "c" has to
    // be delivered without waiting for new data, and the 3000 bytes sent afterwards must follow
    // without a gap.
    EXPECT_EQ(Read(1, -1, kReadAhead), (ReadResult{kNoErr, "c"}));
    const std::string much(3000, 'd');
    Send(m_client, much);
    EXPECT_EQ(Read(3000, -1, kReadAhead), (ReadResult{kNoErr, much}));
}

TEST_F(ReadTest, EndsWhenThePeerCloses)
{
    char buf[10];
    int32_t count = sizeof buf;
    ASSERT_EQ(NCReadTimed(m_server, buf, &count, -1, Note, 3, kReadAll), kInProgressErr);
    count = sizeof buf;
    // Only one read may be pending on a connection. The refused one must not disturb the first:
    // the event below still carries refcon 3.
    EXPECT_EQ(NCReadTimed(m_server, buf, &count, -1, Note, 4, kReadAll), kConnBusyErr);
    Send(m_client, "abc");
    NCClose(m_client);
    const Event event = Next();
    EXPECT_EQ(event.err, kConnClosedErr);
    // What came before the close isn't lost: the error arrives together with the 3 bytes of the 10
    // that were requested.
    EXPECT_EQ(event.count, 3);
    EXPECT_EQ(event.refcon, 3u);
}

// Bytes that the system has already taken can't be changed any more, and no answer can pass them.
TEST_F(ReadTest, TheSystemTakesNoMoreThanItIsToldBeforeTheLine)
{
    constexpr int32_t kMost = 16 << 10;
    ASSERT_EQ(NCSetOption(m_server, kNCMostUnsent, &kMost), kNoErr);
    SetBuffer(m_client, SocketOption::kReceiveBuffer);
    const std::string much(4 << 20, 'a');
    auto count = int32_t(much.size());
    // 4 MiB with nobody reading is far more than the limit lets through, so the write has to stay
    // pending while the queue is measured.
    ASSERT_EQ(NCWriteTimed(m_server, much.data(), &count, -1, Note, 0), kInProgressErr);
    int32_t fd = -1, waiting = 0;
    ASSERT_EQ(NCGetRawNetObject(m_server, &fd), kNoErr);
    // TIOCOUTQ tells how many bytes are still in the socket's send queue. The bound below is
    // loose, 32 times the 16 KiB that were set, because the system may take somewhat more than it
    // is told.
    ASSERT_EQ(ioctl(fd, TIOCOUTQ, &waiting), 0);
    EXPECT_LT(waiting, 512 << 10);
}

TEST_F(ReadTest, RefusesWhatItCannotDo)
{
    char buf[10];
    int32_t count = 10;
    EXPECT_EQ(NCReadTimed(m_server, buf, &count, -2, Note, 0, kReadAll), kArgErr);
    // A refused read also sets the count to zero, so a caller that looks only at the count finds
    // no data in the buffer.
    EXPECT_EQ(count, 0);
    // These are both ends of the negative range. INT32_MIN is the value whose negation overflows.
    // The count is set anew before each call, since the call before may have changed it.
    for (int32_t bad : {-1, INT32_MIN}) {
        count = bad;
        EXPECT_EQ(NCReadTimed(m_server, buf, &count, -1, Note, 0, kReadAll), kArgErr);
        count = bad;
        EXPECT_EQ(NCWriteTimed(m_server, buf, &count, -1, Note, 0), kArgErr);
    }
    count = 10;
    EXPECT_EQ(NCReadTimed(m_server, buf, &count, -1, Note, 0, NCReadMode(kReadAhead + 1)), kArgErr);
    count = 10;
    EXPECT_EQ(NCReadTimed(0, buf, &count, -1, Note, 0, kReadAll), kArgErr);
}

TEST_F(ReadTest, CloseEndsWhatIsPending)
{
    char buf[10];
    int32_t count = 10;
    ASSERT_EQ(NCReadTimed(m_server, buf, &count, -1, Note, 3, kReadAll), kInProgressErr);
    // A lambda with a capture can't become a plain function pointer, so the result goes through a
    // static, which has to be reset in case the test runs repeatedly.
    static uint32_t cleaned;
    cleaned = 0;
    EXPECT_EQ(NCSetConnCleanUpCallBack(m_server, [](uint32_t arg) { cleaned = arg; }, 5), kNoErr);
    // A connection keeps its first clean-up callback. The second is refused and must not replace
    // it, so cleaned ends as 5 and not as 99.
    EXPECT_EQ(NCSetConnCleanUpCallBack(m_server, [](uint32_t) { cleaned = 99; }, 5), kFailureErr);
    EXPECT_EQ(NCClose(m_server), kNoErr);
    ASSERT_EQ(s_events.size(), 1u);  // reported before NCClose returned
    EXPECT_EQ(s_events[0].err, kConnClosedErr);
    EXPECT_EQ(cleaned, 5u);
    EXPECT_FALSE(NCIsValidConnection(m_server));
    EXPECT_EQ(NCClose(m_server), kArgErr);
}

TEST_F(ReadTest, ManyLinesAtOnceArriveOneByOne)
{
    constexpr int32_t kLines = 2000;
    std::string sent, received;
    for (int32_t i = 0; i < kLines; i++)
        sent += std::to_string(i % 10) + "\r\n";
    auto toSend = int32_t(sent.size());
    // 2000 lines of 3 bytes make 6000 bytes, which the system may take at once or not. In the
    // second case the event of the write turns up somewhere among those of the reads.
    const MgErr err = NCWriteTimed(m_client, sent.data(), &toSend, -1, Note, 1);
    std::string buf(sent.size(), 0);
    bool wasSent = !err;
    for (int32_t i = 0; i < kLines; i++) {
        auto count = int32_t(buf.size());
        if (NCReadTimed(m_server, buf.data(), &count, -1, Note, 3, kReadLine) == kInProgressErr)
            for (Event event = Next();; event = Next()) {
                // Reads and the write report to the same callback, so the loop goes on until a
                // read's event comes. The count of a write's event is overwritten by the next one
                // and never used.
                count = event.count;
                if (event.what == kNCRead)
                    break;
                wasSent = true;
            }
        received.append(buf, 0, count);
    }
    EXPECT_TRUE(wasSent);
    EXPECT_TRUE(received == sent);
}

// Sends more data than all buffers between both ends can hold, in small pieces.
class ChunkTest : public NetTest {
protected:
    ChunkTest() : NetTest("SocketSendChunkSize=1000\nSocketSendBufferSize=4096\n") {}
};
TEST_F(ChunkTest, WritesMoreThanTheSystemTakesAtOnce)
{
    uint32_t client, server;
    Pair(&client, &server);
    std::string sent(3'000'000, 0), received(sent.size(), 0);
    // The pattern repeats only after 2048 bytes. A piece of 1000 bytes that is lost, doubled or
    // out of place therefore shows in the comparison, which equal bytes would hide.
    for (size_t i = 0; i < sent.size(); ++i)
        sent[i] = char(i * 31 >> 3);
    auto toSend = int32_t(sent.size()), toRead = toSend;
    ASSERT_EQ(NCWriteTimed(client, sent.data(), &toSend, -1, Note, 1), kInProgressErr);
    ASSERT_EQ(NCReadTimed(server, received.data(), &toRead, -1, Note, 2, kReadAll), kInProgressErr);
    // Either end may report first, so both events are held to the same expectations and their
    // order isn't checked.
    for (int i = 0; i < 2; ++i) {
        const Event event = Next();
        EXPECT_EQ(event.err, kNoErr);
        EXPECT_EQ(event.count, int32_t(sent.size()));
    }
    EXPECT_TRUE(sent == received);
}

TEST_F(ConnectionTest, AWriteThatNobodyReadsTimesOut)
{
    uint32_t client, server;
    Pair(&client, &server);
    std::string much(50'000'000, 'x');
    auto count = int32_t(much.size());
    ASSERT_EQ(NCWriteTimed(client, much.data(), &count, 50, Note, 1), kInProgressErr);
    const Event event = Next();
    EXPECT_EQ(event.what, kNCWritten);
    EXPECT_EQ(event.err, kNetTimeoutErr);
    // A write that times out tells how much it got rid of: more than nothing, as the buffers were
    // empty, but less than the whole, as they can't hold 50 MB.
    EXPECT_GT(event.count, 0);
    EXPECT_LT(event.count, int32_t(much.size()));
}

TEST_F(ConnectionTest, ListenersGiveOneClientToOneWaiter)
{
    const uint32_t listener = Listen();
    uint32_t newConn;
    NCAddr peer;
    // A limit of zero only looks whether a client is there and answers at once. The next call
    // waits, and while it does, a second waiter is refused. After its time limit the listener can
    // be used again.
    EXPECT_EQ(NCWaitOnListen(listener, 0, Note, 0, &newConn, &peer), kNetTimeoutErr);
    ASSERT_EQ(NCWaitOnListen(listener, 20, Note, 6, &newConn, &peer), kInProgressErr);
    EXPECT_EQ(NCWaitOnListen(listener, -1, Note, 0, &newConn, &peer), kAddressInUseErr);
    const Event timeout = Next();
    EXPECT_EQ(timeout.what, kNCAccepted);
    EXPECT_EQ(timeout.err, kNetTimeoutErr);
    EXPECT_EQ(timeout.refcon, 6u);

    const uint32_t first = Connect(), second = Connect();
    const uint32_t a = Accept(listener), b = Accept(listener);
    EXPECT_NE(a, b);
    // The different letters show which accepted connection belongs to which client. Clients have
    // to be handed out in the order in which they connected, so a gets "1" and b gets "2".
    Send(first, "1");
    Send(second, "2");
    for (uint32_t conn : {a, b}) {
        char letter;
        int32_t count = 1;
        if (NCReadTimed(conn, &letter, &count, -1, Note, 0, kReadAll) == kInProgressErr) {
            EXPECT_EQ(Next().err, kNoErr);
        }
        EXPECT_EQ(letter, conn == a ? '1' : '2');
    }
    ASSERT_EQ(NCWaitOnListen(listener, -1, Note, 0, &newConn, &peer), kInProgressErr);
    NCClose(listener);
    EXPECT_EQ(Next().err, kConnClosedErr);
}

// A thread that is left from an earlier run of the engine may ask for a connection too early. Later requests must still succeed.
TEST(Connections, CanBeOpenedAlsoIfSomebodyAskedTooEarly)
{
    NCAddr any{};
    any.kind = kIPAddr;
    uint32_t listener = 0;
    uint16_t port = 0;
    // Neither manager is initialised yet, as this test goes without the fixture. The failed
    // request must leave nothing behind that spoils the same request after both have been started.
    // They are taken down in reverse order.
    EXPECT_EQ(NCCreateListenerLow(&any, &listener, false, &port), kMemErr);
    EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
    EXPECT_EQ(ConnectionManagerService()->Init(), kNoErr);
    EXPECT_EQ(NCCreateListenerLow(&any, &listener, false, &port), kNoErr);
    // No port was asked for, so the system chose one, and the caller has to be told which.
    EXPECT_TRUE(port);
    EXPECT_EQ(ConnectionManagerService()->Uninit(), kNoErr);
    EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
}

// A new listener can take over the port while connections of the former one are still being closed: an engine that is started again
// finds them if a client was connected to the engine before it.
TEST_F(ConnectionTest, AListenerTakesOverWhatOthersLeft)
{
    const uint32_t listener = Listen(), client = Connect(), server = Accept(listener);
    const NCAddr addr = Local(m_port);
    uint32_t next = 0;
    uint16_t port = 0;
    EXPECT_NE(NCCreateListenerLow(&addr, &next, false, &port), kNoErr);  // another listener has the port
    // The listener's side closes first while the client stays open until the end. So the system
    // still has a half-closed connection on this port when the new listener asks for it.
    NCClose(server);
    NCClose(listener);
    EXPECT_EQ(NCCreateListenerLow(&addr, &next, false, &port), kNoErr);
    EXPECT_EQ(port, m_port);
    NCClose(client);
    NCClose(next);
}

TEST_F(ConnectionTest, NoSocketStaysOpenWithoutMemory)
{
    NCClose(Listen());  // makes what the layer keeps from then on
    const OpenFilesCheck files;
    ForEachFailingAllocation([&] {
        uint32_t conn = 0;
        const MgErr err = NCConnectLow(nullptr, nullptr, nullptr, 0, 0, &conn, 0, nullptr, false);
        // Only a successful call has a connection to close, so NCClose comes after the check of
        // the error. The result is true when both opening and closing have worked.
        return !err && !NCClose(conn);
    });
}

TEST_F(ConnectionTest, ClientsForWhomNobodyWaitsStayOutside)
{
    constexpr size_t kClients = 8, kBacklog = 5;
    const uint32_t listener = Listen();
    // Counted after the listener was made, so that its own descriptor isn't part of the
    // difference.
    const size_t before = OpenFiles();
    for (size_t i = 0; i < kClients; i++)
        EXPECT_TRUE(Connect());
    while (OpenFiles() < before + kClients + kBacklog)
        ThSleep(1);
    ThSleep(30);  // by then, further connections would have been accepted, too: each needs a descriptor that files may lack
    // The 8 clients have a descriptor each at their own end, and 5 of them have been accepted
    // ahead, which makes 13 more than before. The other 3 wait in the system's queue and must
    // still be accepted below.
    EXPECT_EQ(OpenFiles(), before + kClients + kBacklog);
    for (size_t i = 0; i < kClients; i++)
        EXPECT_TRUE(Accept(listener));
}

// After a restart, many clients connect at once. A client that finds no place in the queue tries again only after a second.
TEST_F(ConnectionTest, ManyMayComeAtTheSameMoment)
{
    constexpr size_t kClients = 200;
    (void)Listen();
    std::vector<std::unique_ptr<JQSocket>> clients;
    std::vector<SocketWait> waiting;
    for (size_t i = 0; i < kClients; i++) {
        clients.push_back(JQSocket::Open(false));
        // Without blocking, all 200 connects are started before any is waited for, which makes the
        // crowd. Their results are ignored because a connect that has merely begun reports an
        // error, too.
        EXPECT_EQ(clients.back()->SetNonBlocking(), 0);
        (void)clients.back()->Connect({0x7F000001, m_port});
        // A connect that was begun without blocking makes the socket writable when it is done, so
        // waiting for writing is enough.
        waiting.push_back({.fd = clients.back()->GetFd(), .read = false, .write = true});
    }
    for (LongWait wait; !waiting.empty() && wait.GoesOn();) {  // the test accepts none of them, so all have to find a place in the queue
        (void)SocketsWait(waiting, 100);
        std::erase_if(waiting, [](const SocketWait& client) { return client.canWrite; });
    }
    EXPECT_EQ(waiting.size(), 0u);
}

TEST_F(ConnectionTest, AConnectToNobodyIsRefused)
{
    uint32_t conn = 0;
    SocketAddress taken{0x7F000001, 0};  // this socket has the port, so no other program can listen there
    const JQSocket holder(SocketOpen(false));
    ASSERT_EQ(SocketBind(holder.GetFd(), taken), 0);
    // The bind asked for port 0, so the system chose the port. This call writes it back into
    // taken.
    ASSERT_EQ(SocketGetAddress(holder.GetFd(), &taken), 0);
    const NCAddr addr = Local(taken.port);
    const MgErr err = NCConnectLow(nullptr, &addr, Note, 0, -1, &conn, 0, nullptr, false);
    // The refusal may be known at once or only later. Later, the event still names the connection,
    // but it is no longer valid. At once, no connection is handed out and conn stays 0.
    if (err == kInProgressErr) {
        const Event event = Next();
        EXPECT_EQ(event.what, kNCConnected);
        EXPECT_EQ(event.err, kConnRefusedErr);
        EXPECT_FALSE(NCIsValidConnection(event.conn));
    } else {
        EXPECT_EQ(err, kConnRefusedErr);
        EXPECT_EQ(conn, 0u);
    }
}

TEST_F(ConnectionTest, AnOpenSocketCanBeAdopted)
{
    const uint32_t listener = Listen();
    auto socket = std::make_unique<JQSocket>(SocketOpen(false));
    ASSERT_EQ(socket->Connect({0x7F000001, m_port}), 0);
    uint32_t conn = 0;
    // Ownership of the connected socket goes over with the pointer. From here on it is used only
    // through conn, and writing and kNCNoDelay work on it, while kNCOptions is refused.
    ASSERT_EQ(NCAdoptSocket(std::move(socket), &conn), kNoErr);
    const int32_t on = 1;
    EXPECT_EQ(NCSetOption(conn, kNCNoDelay, &on), kNoErr);
    EXPECT_EQ(NCSetOption(conn, kNCOptions, &on), kArgErr);
    Send(conn, "x");
    char letter;
    int32_t count = 1;
    if (NCReadTimed(Accept(listener), &letter, &count, -1, Note, 0, kReadAll) == kInProgressErr)
        Next();
    EXPECT_EQ(letter, 'x');
    EXPECT_EQ(NCAdoptSocket(std::make_unique<JQSocket>(-1), &conn), kArgErr);
}

// Echoes on the monitor's thread what clients on four other threads send, while connections are opened and closed.
namespace echo {
std::atomic<int32_t> gServed;
// One letter per connection, on the heap because a pending read writes into it after the function
// that started it has returned. Its address travels as the 32-bit refcon, so this needs pointers
// of 32 bits.
struct Line {
    char letter;
};
void Listened(NCEvt* event, uint32_t listener);
// Starts with a letter that has been read, and sends it back. Letters that are already there are
// then handled in the loop, which needs no recursion however many there are. A pending read ends
// the loop and calls this function again later. After an error event no read uses the letter any
// more, so it can be deleted.
void HasRead(NCEvt* event, uint32_t conn)
{
    auto* line = reinterpret_cast<Line*>(event->refcon);
    if (event->err) {
        NCClose(conn);
        delete line;
        return;
    }
    int32_t count = 1;
    // Has neither a time limit to wait for nor a callback, so the single letter has to be taken at
    // once.
    EXPECT_EQ(NCWriteTimed(conn, &line->letter, &count, 0, nullptr, 0), kNoErr);
    count = 1;
    while (NCReadTimed(conn, &line->letter, &count, -1, HasRead, event->refcon, kReadAll) == kNoErr) {
        count = 1;
        EXPECT_EQ(NCWriteTimed(conn, &line->letter, &count, 0, nullptr, 0), kNoErr);
        count = 1;
    }
}
// A read that ends at once causes no callback, so its event is made by hand and takes the same
// path: without an error the letter is echoed, otherwise the connection is closed and the letter
// deleted.
void Serve(uint32_t conn)
{
    ++gServed;
    auto* line = new Line;
    int32_t count = 1;
    const MgErr err = NCReadTimed(conn, &line->letter, &count, -1, HasRead, uint32_t(line), kReadAll);
    if (err == kInProgressErr)
        return;
    NCEvt event{kNCRead, err, uint32_t(line), {}};
    HasRead(&event, conn);
}
// Serves the clients that are there already and leaves when the wait is pending. The two local
// variables are gone by then, so Listened takes the new connection from the event.
void WaitForNext(uint32_t listener)
{
    uint32_t conn;
    NCAddr peer;
    while (NCWaitOnListen(listener, -1, Listened, 0, &conn, &peer) == kNoErr)
        Serve(conn);
}
// Each wait gives one client, so a new wait has to be started after it. An error, such as that of
// a closed listener, ends the chain.
void Listened(NCEvt* event, uint32_t listener)
{
    if (event->err)
        return;
    Serve(event->peer.newConn);
    WaitForNext(listener);
}
}  // namespace echo

TEST_F(ConnectionTest, ManyClientsTalkAtOnce)
{
    const uint32_t listener = Listen(1);
    echo::gServed = 0;
    echo::WaitForNext(listener);
    constexpr int kClients = 4, kTalks = 25;
    {
        std::vector<std::unique_ptr<EngineThread>> clients;
        for (int i = 0; i < kClients; ++i) {
            // The port is copied, so the threads don't touch the fixture. A failed ASSERT inside
            // leaves only this function: its thread ends, and the count at the end falls short.
            clients.push_back(std::make_unique<EngineThread>([port = m_port] {
                for (int talk = 0; talk < kTalks; ++talk) {
                    JQSocket socket(SocketOpen(false));
                    ASSERT_EQ(socket.Connect({0x7F000001, port}), 0);
                    for (char letter = 'a'; letter < 'e'; ++letter) {
                        char answer = 0;
                        ASSERT_EQ(socket.Send(&letter, 1), 1);
                        ASSERT_EQ(socket.Recv(&answer, 1), 1);
                        ASSERT_EQ(answer, letter);
                    }
                }
            }));
        }
    }
    // 4 threads with 25 connections each make 100. The talks of a thread follow one another, while
    // those of different threads overlap.
    EXPECT_EQ(echo::gServed, kClients * kTalks);
}

TEST_F(ConnectionTest, ACallbackThatThrowsHoldsUpNoOther)
{
    uint32_t clients[2], servers[2];
    char letters[2];
    for (int i = 0; i < 2; ++i)
        Pair(&clients[i], &servers[i]);
    static int called;
    called = 0;
    for (int i = 0; i < 2; ++i) {
        int32_t count = 1;
        // Both reads report to this thread. If the first exception kept the second event from
        // being delivered, called would stay at 1 and the loop below would not end.
        const auto fail = [](NCEvt*, uint32_t) {
            ++called;
            throw std::bad_alloc();
        };
        EXPECT_EQ(NCReadTimed(servers[i], &letters[i], &count, -1, fail, 0, kReadAll), kInProgressErr);
    }
    Send(clients[0], "a");
    Send(clients[1], "b");
    while (called < 2) {
        ProcessThreadOccurrences();
        ThSleep(1);
    }
    for (int i = 0; i < 2; ++i) {
        NCClose(clients[i]);
        NCClose(servers[i]);
    }
}

TEST_F(ConnectionTest, ClosingWaitsForACallbackOfAnotherThread)
{
    static ThEvent begun, mayEnd;
    static std::atomic<bool> hasEnded;
    hasEnded = false;
    ASSERT_EQ(ThEventCreate(&begun, 0, 0), kNoErr);
    ASSERT_EQ(ThEventCreate(&mayEnd, 0, 0), kNoErr);
    // Stays inside the callback until the test lets it go, so the listener is closed while its
    // callback is certainly running.
    const auto callback = [](NCEvt*, uint32_t) {
        ThEventSignal(begun);
        ThEventWait(mayEnd);
        hasEnded = true;
    };
    const uint32_t listener = Listen(1);
    uint32_t newConn;
    NCAddr peer;
    ASSERT_EQ(NCWaitOnListen(listener, -1, callback, 0, &newConn, &peer), kInProgressErr);
    JQSocket client(SocketOpen(false));
    ASSERT_EQ(client.Connect({0x7F000001, m_port}), 0);
    // Without this wait, the close could come before the callback has begun and would then simply
    // end the pending wait.
    ThEventWait(begun);
    {
        // The block ends the closing thread before the two events are destroyed, as the callback
        // still uses them until then.
        EngineThread closer([=] {
            NCClose(listener);
            EXPECT_TRUE(hasEnded);
        });
        ThSleep(20);  // long enough for a close that wrongly doesn't wait
        ThEventSignal(mayEnd);
    }
    ThEventDestroy(begun);
    ThEventDestroy(mayEnd);
}

TEST_F(ConnectionTest, DatagramsKeepTheirSender)
{
    const NCAddr any = Local();
    uint32_t a, b;
    uint16_t portA, portB;
    // Without a peer's address, this opens a datagram endpoint. The port comes back in portA, to
    // be compared with the sender's port later.
    ASSERT_EQ(NCConnectLow(&any, nullptr, nullptr, 0, 0, &a, 0, &portA, false), kNoErr);
    ASSERT_EQ(NCConnectLow(&any, nullptr, nullptr, 0, 0, &b, 0, &portB, false), kNoErr);
    char buf[20];
    int32_t count = sizeof buf;
    NCAddr from{};
    EXPECT_EQ(NCReadFrom(b, buf, &count, 0, nullptr, 0, &from), kNetTimeoutErr);
    EXPECT_EQ(count, 0);
    const NCAddr toB = Local(portB);
    EXPECT_EQ(NCWriteTo(a, "hello", 5, 0, nullptr, 0, &toB), kNoErr);
    count = sizeof buf;
    if (NCReadFrom(b, buf, &count, -1, Note, 0, &from) == kInProgressErr) {
        const Event event = Next();
        EXPECT_EQ(event.what, kNCReadFrom);
        count = event.count;
    } else {
        EXPECT_EQ(from.port, portA);
    }
    EXPECT_EQ(std::string(buf, count), "hello");
    NCAddr group = Local(9);
    group.ip = 0xE0000005;
    EXPECT_EQ(NCWriteTo(a, "x", 1, 0, nullptr, 0, &group), kMulticastOnPlainErr);
    EXPECT_EQ(NCReadTimed(a, buf, &count, -1, Note, 0, kReadAll), kArgErr);
    count = 1;
    ASSERT_EQ(NCReadFrom(a, buf, &count, -1, Note, 0, &from), kInProgressErr);
    NCClose(a);
    EXPECT_EQ(Next().err, kConnClosedErr);
}

TEST_F(ConnectionTest, MulticastEndpointsDoWhatTheyWereOpenedFor)
{
    NCAddr local = Local();
    uint32_t sender, receiver;
    // The pointers decide the role: without a group the endpoint only sends, with a group but no
    // time to live it only receives, and with both it does both.
    ASSERT_EQ(NCMulticastConnect(&local, nullptr, nullptr, &sender, false), kNoErr);
    const NCAddr plain = Local(9);
    EXPECT_EQ(NCWriteTo(sender, "x", 1, 0, nullptr, 0, &plain), kPlainOnMulticastErr);
    NCAddr anywhere = Local();
    anywhere.ip = 0;
    uint32_t bySystem;
    const uint16_t ttl = 1;
    EXPECT_EQ(NCMulticastConnect(&anywhere, nullptr, &ttl, &bySystem, false), kNoErr) << "without an interface, the system must choose one";
    NCClose(bySystem);
    char buf[4];
    int32_t count = 4;
    NCAddr from;
    EXPECT_EQ(NCReadFrom(sender, buf, &count, -1, Note, 0, &from), kSendOnlyErr);
    uint32_t group = 0x0A000001;
    EXPECT_EQ(NCMulticastConnect(&local, &group, nullptr, &receiver, false), kNoMulticastGroupErr);
    group = 0xEF010101;
    if (!NCMulticastConnect(&local, &group, nullptr, &receiver, false)) {  // some machines have no multicast route
        const NCAddr to{kIPAddr, {{0, group, 9, 0}}};
        EXPECT_EQ(NCWriteTo(receiver, "x", 1, 0, nullptr, 0, &to), kReceiveOnlyErr);
    }
}

// A program may choose the network by its address, and send, listen or do both. Plain sockets play the others there.
TEST_F(ConnectionTest, MulticastsGoThroughTheChosenNetwork)
{
    const uint32_t group = 0xEF010101, network = 0x7F000001;
    const uint16_t ttl = 1;
    const JQSocket listener(SocketOpen(true)), speaker(SocketOpen(true));
    SocketAddress toListener;
    // With |, both calls are made, and the result is zero only if both returned zero.
    ASSERT_EQ(SocketBind(listener.GetFd(), {}) | SocketJoinGroup(listener.GetFd(), group, network), 0);
    ASSERT_EQ(SocketGetAddress(listener.GetFd(), &toListener) | SocketBind(speaker.GetFd(), {network, 0}), 0);
    std::vector<uint32_t> others;  // this machine's other networks, if it has any; the group is listened to there, too
    EXPECT_TRUE(AddressesOfInterfaces(&others));
    std::erase(others, network);
    for (const uint32_t other : others)
        (void)SocketJoinGroup(listener.GetFd(), group, other);
    const struct {
        const char* name;
        const uint32_t* group;
        const uint16_t* ttl;
    } cases[] = {{"sends", nullptr, &ttl}, {"listens", &group, nullptr}, {"does both", &group, &ttl}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const JQSocket sharesPort(SocketOpen(true));  // has a free port, and keeps it free of other programs
        SocketAddress toConn;
        ASSERT_EQ(SocketSetOption(sharesPort.GetFd(), SocketOption::kReuseAddress, 1) | SocketBind(sharesPort.GetFd(), {}), 0);
        ASSERT_EQ(SocketGetAddress(sharesPort.GetFd(), &toConn), 0);
        const NCAddr local = Local(toConn.port);
        uint32_t conn = 0;
        ASSERT_EQ(NCMulticastConnect(&local, c.group, c.ttl, &conn, false), kNoErr);
        if (c.ttl) {
            const NCAddr to{kIPAddr, {{0, group, toListener.port, 0}}};
            EXPECT_EQ(NCWriteTo(conn, "hello", 5, 0, nullptr, 0, &to), kNoErr);
            std::vector<SocketWait> heard{{listener.GetFd(), true, false}};
            EXPECT_EQ(SocketsWait(heard, 10'000), 1);
            char text[8];
            SocketAddress from;
            EXPECT_EQ(SocketReceive(listener.GetFd(), text, sizeof text, &from), 5);
            // The sender's port shows that the datagram left through conn, which was opened on
            // that port.
            EXPECT_EQ(from.port, toConn.port);
        }
        if (c.group) {
            toConn.ip = group;
            char text[8];
            int32_t count = sizeof text;
            NCAddr from;
            EXPECT_EQ(NCReadFrom(conn, text, &count, 10'000, Note, 0, &from), kInProgressErr);
            // On the other networks, "hi" goes to the same group and port before the real "hello".
            // If conn listened there, too, its read would end with 2 bytes instead of 5. A network
            // that can't be bound is passed over, as || then skips the send.
            for (const uint32_t other : others) {
                const JQSocket stranger(SocketOpen(true));
                (void)(SocketBind(stranger.GetFd(), {other, 0}) || SocketSend(stranger.GetFd(), "hi", 2, &toConn));
            }
            EXPECT_EQ(SocketSend(speaker.GetFd(), "hello", 5, &toConn), 5);
            EXPECT_EQ(Next().count, 5);
        }
        NCClose(conn);
    }
}

// Always has more data that the system doesn't know of, like a socket that decrypts.
class Fountain final : public JQSocket {
public:
    using JQSocket::JQSocket;
    bool MayKeepBytes() const override { return true; }
    int32_t Recv(void*, int32_t size) override { return Pass(size); }
    int32_t Send(const void*, int32_t size) override { return Pass(size); }

    static inline int64_t s_passed = 0;

private:
    // Claims that all bytes went through, without touching the buffer. So neither end ever has to
    // wait, and only the layer's own limit can end a turn.
    static int32_t Pass(int32_t size) { return s_passed += size, size; }
};

TEST_F(ConnectionTest, GivesWhoSendsMuchAPartEachTurn)
{
    const uint32_t listener = Listen();
    const int32_t fd = SocketOpen(false);
    ASSERT_EQ(SocketConnect(fd, {0x7F000001, m_port}), 0);
    uint32_t conn = 0;
    ASSERT_EQ(NCAdoptSocket(std::make_unique<Fountain>(fd), &conn), kNoErr);
    constexpr int32_t kMuch = 8 << 20;
    std::vector<char> bytes(kMuch);
    int32_t count = kMuch;
    Fountain::s_passed = 0;
    ASSERT_EQ(NCReadTimed(conn, bytes.data(), &count, -1, Note, 1, kReadAll), kInProgressErr);
    // At no more than 256 KiB in the first turn, the 8 MiB can't be done within the call. It has
    // to return as pending and get the rest in later turns, before its single event reports the
    // full count.
    EXPECT_LE(Fountain::s_passed, 256 << 10) << "one read took too much at once, while other threads wait for the lock";
    EXPECT_EQ(Next().count, kMuch);

    Fountain::s_passed = 0;
    count = kMuch;
    ASSERT_EQ(NCWriteTimed(conn, bytes.data(), &count, -1, Note, 1), kInProgressErr);
    // Writes may take more in a turn than reads, but still at most an eighth of the 8 MiB.
    EXPECT_LE(Fountain::s_passed, 1 << 20);
    EXPECT_EQ(Next().count, kMuch);

    count = kMuch;  // a read without a wait gets everything that is there
    EXPECT_EQ(NCReadTimed(conn, bytes.data(), &count, 0, nullptr, 0, kReadAll), kNoErr);
    EXPECT_EQ(count, kMuch);
    NCClose(conn);
    NCClose(listener);
}

}  // namespace
