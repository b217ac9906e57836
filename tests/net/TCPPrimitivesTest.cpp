/*
 * Calls the TCP and UDP primitives as a running program would, over loopback. A call either
 * finishes at once or returns kInProgressErr and later wakes the clump in its record, which then
 * holds the result. As no queue runs the woken clumps, the tests poll them and read the record
 * themselves. Other tests end a wait from outside, as a reset does, or block the threads that look
 * up names. Connections left open are closed by the cleanup procs of the unit's data space.
 */
#include "core/Temporarily.h"
#include "core/memory/MemoryManager.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/ExecQ.h"
#include "net/Errands.h"
#include "net/NConn.h"
#include "net/TCPPrimitives.h"
#include "support/ClumpSpace.h"
#include "support/EngineThread.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include <atomic>
#include <cstring>
#include <gtest/gtest.h>

namespace {

// Owns a string handle that calls may resize, replace or set to null. The destructor frees
// whatever handle is there at the end.
struct Text {
    explicit Text(const std::string& text = "")
    {
        // The 4 extra bytes hold the length in front of the characters: "abc" takes 7 bytes.
        EXPECT_EQ(DSSetHandleSizeOrNewHandle(&handle, uint32_t(text.size()) + 4), kNoErr);
        (*handle)->cnt = int32_t(text.size());
        memcpy((*handle)->str, text.data(), text.size());
    }
    ~Text() { DSDisposeHandle(handle); }
    std::string Get() const { return {reinterpret_cast<const char*>(LHStrBuf(handle)), size_t(LHStrLen(handle))}; }
    LStrHandle handle = nullptr;
};

// The clumps belong to the main thread's system, whose queue doesn't run. So a test can see which clumps were woken.
class PrimitivesTest : public testing::Test {
protected:
    PrimitivesTest()
    {
        EXPECT_EQ(ConnectionManagerService()->Init(), kNoErr);
        EXPECT_EQ(InitCleanupTable(nullptr), kNoErr);
        m_unit.MakeReady();
        m_space.header.owner = m_unit.dataSpace;
        DSHeader* const unit = m_unit.dataSpace->Header();
        // Both data spaces share one mutex, so StopWait locks out the same code as a lock on the
        // unit does.
        m_space.header.entry.rights = unit->entry.rights;
        unit->entry.caller = &unit->goElement;  // the unit runs by itself, without a caller
        // The first clump plays the one that makes the calls. The others do the waiting.
        GetCurrentECTX()->running = &m_space.clumps[m_next++];
    }
    ~PrimitivesTest()
    {
        GetCurrentECTX()->running = nullptr;
        m_unit.dataSpace->Header()->entry.caller = nullptr;
        DisposeCleanupTable();
        EXPECT_EQ(ConnectionManagerService()->Uninit(), kNoErr);
    }

    // Each wait needs a fresh clump, because a woken one stays marked as woken. There are 20 and
    // the constructor takes one, so a test can use 19. Nothing checks this limit.
    QElement* NewClump() { return &m_space.clumps[m_next++]; }
    template <class Begin> MgErr Do(WaitRecord* record, Begin begin)
    {
        QElement* const clump = record->clump = NewClump();
        const MgErr err = begin();
        if (err != kInProgressErr) {
            // A call that finished at once must have taken the clump out of the record, or
            // something could wake it later.
            EXPECT_EQ(record->clump, nullptr);
            return err;
        }
        // The record and its outputs mostly live on the caller's stack, so this must not return
        // before the call is done with them.
        WaitUntilWoken(clump);
        return record->err;
    }
    static void WaitUntilWoken(const QElement* clump)
    {
        while (!IsWoken(clump))
            ThSleep(1);
    }

    // Ends the clump's wait as a reset does.
    void StopWait(const QElement* clump)
    {
        const ThMutexHolder holder(m_space.header.entry.rights);
        const Temporarily isCalling(&tCallsElementCleanups, true);
        // Indexes start at 1, the table at 0. The table or the entry can be missing when no wait
        // is registered at this moment; then nothing happens and the caller has to try again.
        const ElementCleanup cleanup = m_space.header.elementCleanups ? m_space.header.elementCleanups[clump->index - 1] : ElementCleanup();
        if (cleanup.proc)
            cleanup.proc(cleanup.argument);
    }
    // The acquire order keeps the reads of the record that follow from being done before this
    // load.
    static bool IsWoken(const QElement* clump) { return __atomic_load_n(&clump->queuedLevel, __ATOMIC_ACQUIRE); }

    MgErr Listen()
    {
        ListenRecord record{};
        const uint32_t ip = 0x7F000001;
        return Do(&record.wait, [&] { return TCPCreateListenCover(&record, -1, 0, nullptr, &ip, &m_listener, &m_port); });
    }
    MgErr Open(uint32_t* conn)
    {
        WaitRecord record{};
        const Text host("127.0.0.1");
        const MgErr err = Do(&record, [&] { return TCPOpenConCover(&record, -1, nullptr, m_port, conn, host.handle); });
        // The record and the output must agree on failure as well.
        EXPECT_EQ(record.conn, *conn);
        return err;
    }
    MgErr Read(uint32_t conn, int32_t size, int32_t timeoutMs, int32_t mode, Text* text)
    {
        TCPRecord record{};
        record.text = &text->handle;
        // The mode comes as a plain number, so that tests can also pass invalid ones.
        return Do(&record.wait, [&] { return TCPReadCover(conn, size, timeoutMs, &record, NCReadMode(mode)); });
    }
    MgErr Write(uint32_t conn, const std::string& bytes, int32_t mode, int32_t* count)
    {
        TCPRecord record{};
        record.count = count;
        const Text text(bytes);
        return Do(&record.wait, [&] { return TCPWriteCover(conn, text.handle, -1, &record, TCPWriteMode(mode)); });
    }

    RunningExec m_exec;
    TestKQ m_unit;
    // 20 clumps that belong to the user interface's system.
    ClumpSpace<int, 20> m_space{kUISystem};
    uint32_t m_next = 0, m_listener = 0;
    uint16_t m_port = 0;
};

TEST_F(PrimitivesTest, ProgramsTalkOverTCP)
{
    ASSERT_EQ(Listen(), kNoErr);
    TCPWaitRecord wait{};
    uint32_t server = 0, client = 0;
    uint16_t peerPort = 0;
    Text peer;
    wait.conn = &server;
    wait.port = &peerPort;
    wait.address = &peer.handle;
    wait.listener = m_listener;
    // Do can't be used here: it would block until a client comes, and the client is opened by this
    // same thread.
    QElement* const waiting = wait.wait.clump = NewClump();
    ASSERT_EQ(TCPWaitListenCover(&wait), kInProgressErr);
    ASSERT_EQ(Open(&client), kNoErr);
    WaitUntilWoken(waiting);
    EXPECT_EQ(wait.wait.err, kNoErr);
    EXPECT_EQ(peer.Get(), "127.0.0.1");
    EXPECT_NE(peerPort, 0);

    int32_t count = 0;
    EXPECT_EQ(Write(client, "abc", 1, &count), kNoErr);
    // Mode 1 puts the length in front: 4 bytes, most significant first, and then the 3 of "abc"
    // make 7.
    EXPECT_EQ(count, 7);
    Text text;
    EXPECT_EQ(Read(server, 7, -1, 0, &text), kNoErr);
    EXPECT_EQ(text.Get(), std::string("\0\0\0\3abc", 7));
    EXPECT_EQ(Write(client, "xyz", 0, &count), kNoErr);
    // Only 3 of the 10 bytes are there after 50 ms. In mode 1 the call then returns none of them
    // and leaves them in the connection, where the next read finds "xyz".
    EXPECT_EQ(Read(server, 10, 50, 1, &text), kNetTimeoutErr);
    EXPECT_EQ(text.Get(), "");
    EXPECT_EQ(Read(server, 3, -1, 0, &text), kNoErr);
    EXPECT_EQ(text.Get(), "xyz");
    EXPECT_EQ(Read(server, 3, 0, 4, &text), kArgErr) << "an invalid mode was accepted";
    EXPECT_EQ(Read(server, 0, -1, 0, &text), kNoErr);
    // An empty result is a null handle, not a handle of length 0.
    EXPECT_EQ(text.handle, nullptr);
    EXPECT_EQ(Read(server, -1, -1, 0, &text), kArgErr);
    EXPECT_EQ(TCPCloseConCover(client), kNoErr);
    EXPECT_EQ(Read(server, 3, -1, 0, &text), kConnClosedErr);
    EXPECT_EQ(text.Get(), "");
    // The number is no longer valid after the first close.
    EXPECT_EQ(TCPCloseConCover(client), kArgErr);

    EXPECT_EQ(TCPFinishWait(&wait), kNoErr);
    // Opens a new client, so that the cleanup below has an open connection of each kind to close.
    ASSERT_EQ(Open(&client), kNoErr);
    CallCleanupProcsNow(m_unit.dataSpace);  // as at the end of the program
    for (const uint32_t conn : {client, server, m_listener})
        EXPECT_FALSE(NCIsValidConnection(conn));
}

// A reset ends the clump's wait as soon as it can. The clump may then free what it has passed, although the call hasn't returned yet.
TEST_F(PrimitivesTest, StoppedProgramsDontWaitForTheirConnections)
{
    // Stands for whatever the program puts there once the memory is its own again. If the call
    // wrote its output after the wake, this value would be lost.
    constexpr uint32_t kOthers = 7;
    ASSERT_EQ(Listen(), kNoErr);
    const Text host("127.0.0.1");
    // Several rounds give the two threads more chances to meet at different points of the call.
    for (int32_t i = 0; i < 12; i++) {
        WaitRecord record{NewClump(), kNoErr, 0};
        const QElement* const clump = record.clump;
        uint32_t conn = 0;
        std::atomic<bool> isOpen = false;  // at once, without a wait
        EngineThread reset([&] {
            // Stopping has no effect until the call has registered its wait, so it is repeated.
            // isOpen ends the loop if the call finished without waiting, as nobody would wake the
            // clump then.
            while (!isOpen && !IsWoken(clump))
                StopWait(clump);
            conn = kOthers;
        });
        isOpen = TCPOpenConCover(&record, -1, nullptr, m_port, &conn, host.handle) != kInProgressErr;
        // The thread uses the record's clump and `conn`, so it must end before they go out of
        // scope.
        reset.Join();
        EXPECT_EQ(conn, kOthers);
    }
}

TEST_F(PrimitivesTest, AFailedWaitHasNoOutputs)
{
    ASSERT_EQ(Listen(), kNoErr);
    TCPWaitRecord wait{};
    // The old values show that a failure overwrites the outputs: 5 becomes 0 and "old" a null
    // handle.
    uint32_t conn = 5;
    Text peer("old");
    const int32_t limit = 20;
    wait.conn = &conn;
    wait.address = &peer.handle;
    wait.listener = m_listener;
    wait.timeoutMs = &limit;
    EXPECT_EQ(Do(&wait.wait, [&] { return TCPWaitListenCover(&wait); }), kNetTimeoutErr);
    EXPECT_EQ(conn, 0u);
    EXPECT_EQ(peer.handle, nullptr);
}

TEST_F(PrimitivesTest, ProgramsSendDatagrams)
{
    UDPOpenRecord open{};
    open.local.ip = 0x7F000001;
    uint32_t a = 0, b = 0;
    uint16_t portA = 0, portB = 0;
    // Both sockets ask for port 0, so the system gives each its own port.
    ASSERT_EQ(UDPOpenCover(&open, -1, nullptr, 0, &a, &portA), kNoErr);
    ASSERT_EQ(UDPOpenCover(&open, -1, nullptr, 0, &b, &portB), kNoErr);
    const Text hello("hello");
    UDPWriteRecord write{};
    EXPECT_EQ(UDPWriteCover(&write, 0, hello.handle, a, 0x7F000001, portB), kNoErr);

    UDPReadRecord read{};
    Text text;
    uint32_t ip = 0;
    uint16_t port = 0;
    read = {&text.handle, &ip, &port, kNoErr, NewClump()};
    QElement* const waiting = read.clump;
    // The datagram may have arrived already; then the call returns its result without waking
    // anyone.
    if (UDPReadCover(&read, b, 100, -1) == kInProgressErr)
        WaitUntilWoken(waiting);
    EXPECT_EQ(read.err, kNoErr);
    EXPECT_EQ(text.Get(), "hello");
    EXPECT_EQ(ip, 0x7F000001u);
    EXPECT_EQ(port, portA);
    EXPECT_EQ(UDPReadCover(&read, b, 100, 0), kNetTimeoutErr);
    EXPECT_EQ(text.Get(), "");
    EXPECT_EQ(ip, 0u);
    EXPECT_EQ(UDPReadCover(&read, b, -1, 0), kArgErr);
    // The record has had no new clump since the first read. So even a read without a time limit
    // has to return at once.
    EXPECT_EQ(UDPReadCover(&read, b, 100, -1), kNetTimeoutErr) << "no clump could wait";
    const Text noName;
    EXPECT_EQ(UDPWriteCoverWithLookup(&write, 0, hello.handle, a, 0x7F000001, noName.handle), kArgErr);
}

// All threads that ask name servers are blocked, as if no server answered.
class SilentNameServers : public PrimitivesTest {
protected:
    SilentNameServers()
    {
        // Must be at least the number of threads that run errands, or a free one would still
        // answer.
        constexpr int32_t kAll = 64;
        for (int32_t i = 0; i < kAll; i++)
            SendOnErrand([this] { m_answer.wait(false); }, nullptr);
    }
    ~SilentNameServers()
    {
        // The errands use m_answer, so they must be released and finished before it is destroyed.
        Answer();
        EXPECT_TRUE(AwaitErrands(ErrandFor::kPrograms, 60'000));
    }
    void Answer()
    {
        // Can't be undone: errands that start later pass straight through. Calling it twice does
        // no harm.
        m_answer = true;
        m_answer.notify_all();
    }

private:
    std::atomic<bool> m_answer = false;
};

TEST_F(SilentNameServers, AreWaitedForNoLongerThanAProgramWants)
{
    ASSERT_EQ(Listen(), kNoErr);
    const Text host("localhost"), service("pumps");
    uint32_t conn = 0;
    const auto open = [&](int32_t limit) {
        WaitRecord record{};
        return Do(&record, [&] { return TCPOpenConCover(&record, limit, nullptr, m_port, &conn, host.handle); });
    };
    const auto openService = [&](int32_t limit) {
        TCPLookupRecord record{};
        return Do(&record.wait, [&] { return TCPOpenConCoverWithLookup(&record, limit, nullptr, service.handle, &conn, host.handle); });
    };
    EXPECT_EQ(open(50), kNetTimeoutErr);
    EXPECT_EQ(openService(50), kNetTimeoutErr);
    QElement& running = *GetCurrentECTX()->running;
    // Marks the calling clump as being stopped. Calls without a limit now give up with
    // kStoppedErr, but one with kThoughStopped added to its limit still waits its 50 ms.
    running.isBeingStopped = true;
    EXPECT_EQ(open(-1), kStoppedErr);
    EXPECT_EQ(openService(-1), kStoppedErr);
    EXPECT_EQ(open(kThoughStopped + 50), kNetTimeoutErr);
    running.isBeingStopped = false;
    Answer();
    // The same call succeeds once names are answered, so the lookup was all that held it up.
    EXPECT_EQ(open(-1), kNoErr);
}

TEST_F(SilentNameServers, DelayOnlyTheProgramThatWantsTheNameOfItsClient)
{
    ASSERT_EQ(Listen(), kNoErr);
    uint8_t name[256];
    // Gets the expected name on this thread, which the blocked ones don't hold up. The first byte
    // is the length, so the characters start at name + 1.
    ASSERT_EQ(NCIPToStr2(0x7F000001, name, false), kNoErr);
    // The stopped rounds must come first, because Answer releases the name servers for good.
    for (const bool isStopped : {true, false})
        for (const bool isClientFirst : {true, false}) {
            SCOPED_TRACE(testing::Message() << isStopped << isClientFirst);
            TCPWaitRecord wait{};
            uint32_t client = 0;
            Text peer;
            wait.address = &peer.handle;
            wait.listener = m_listener;
            wait.wantsName = true;
            QElement* const waiting = wait.wait.clump = NewClump();
            ASSERT_EQ(isClientFirst ? Open(&client) : kNoErr, kNoErr);
            // Even with a client already there this can't finish: the client's name is still
            // missing.
            ASSERT_EQ(TCPWaitListenCover(&wait), kInProgressErr);
            ASSERT_EQ(isClientFirst ? kNoErr : Open(&client), kNoErr);
            if (!isStopped)
                Answer();
            for (; !IsWoken(waiting); ThSleep(1))
                if (isStopped)
                    StopWait(waiting);
            EXPECT_EQ(wait.wait.err, isStopped ? kStoppedErr : kNoErr);
            EXPECT_EQ(peer.Get(), isStopped ? "" : std::string(name + 1, name + 1 + name[0]));
            CallCleanupProcsNow(m_unit.dataSpace);  // as at the end of the program
            EXPECT_FALSE(NCIsValidConnection(wait.wait.conn));
            // The cleanup closed the listener too, so the next round needs a new one.
            ASSERT_EQ(Listen(), kNoErr);
        }
}

}  // namespace
