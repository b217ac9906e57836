#include "net/MainWait.h"
#include "core/signals/OccurrenceState.h"
#include "NetFixture.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/TimeLimit.h"
#include <atomic>

namespace {

// Longer than any machine needs: if nothing ends such a wait, the test fails.
constexpr int32_t kNever = 600'000;

bool HasNoWork() { return false; }
// News that the monitor has reported before the wait don't end it.
bool HasOccurrences() { return OccurrencesPending(CallersGroup()); }

class MainWait : public NetTest {
protected:
    MainWait() { Pair(&m_client, &m_server); }
    MgErr StartRead()
    {
        int32_t count = 1;
        return NCReadTimed(m_server, &m_byte, &count, -1, Note, 5, kReadAll);
    }
    static void RunOneTurn()
    {
        NCWaitForMain(1, HasOccurrences);
        ProcessThreadOccurrences();
        NCServeSeen();
    }
    void WaitForRead()
    {
        while (s_events.empty()) {
            NCWaitForMain(kNever, HasOccurrences);
            ProcessThreadOccurrences();
        }
        EXPECT_EQ(Next().refcon, 5u);
    }

    uint32_t m_client = 0, m_server = 0;
    char m_byte = 0;
};

}  // namespace

TEST_F(MainWait, EndsWhenSomethingComes)
{
    for (int i = 0; i < 20; i++) {
        ASSERT_EQ(StartRead(), kInProgressErr);
        EngineThread peer([&] { Send(m_client, "x"); });
        WaitForRead();
    }
}

// The main loop serves a read that completes during its wait. Only after NCLeaveToMonitor is the read reported as an occurrence.
TEST_F(MainWait, LeavesWhatHasComeToItsCaller)
{
    NCWaitForMain(0, HasNoWork);  // from now on, the monitor leaves the sockets to the main loop
    ASSERT_EQ(StartRead(), kInProgressErr);
    Send(m_client, "x");
    NCWaitForMain(kNever, HasOccurrences);
    EXPECT_TRUE(NCHasSeen());
    EXPECT_FALSE(HasOccurrences());
    NCServeSeen();
    EXPECT_FALSE(NCHasSeen());
    ASSERT_EQ(s_events.size(), 1u);
    s_events.clear();

    ASSERT_EQ(StartRead(), kInProgressErr);
    Send(m_client, "x");
    NCWaitForMain(kNever, HasOccurrences);
    NCLeaveToMonitor();
    EXPECT_EQ(Next().refcon, 5u);
}

// Two reads complete at once. The callback of the first one runs a loop of its own, which waits for the second.
TEST_F(MainWait, ServesOthersWhileOneWaits)
{
    const TimeLimit limit;
    const NCCallback waitForBoth = [](NCEvt* event, uint32_t conn) {
        Note(event, conn);
        while (s_events.size() < 2)
            RunOneTurn();
    };
    uint32_t client = 0, server = 0;
    Pair(&client, &server);
    NCWaitForMain(0, HasNoWork);
    char byte = 0;
    for (const uint32_t conn : {m_server, server}) {
        int32_t count = 1;
        ASSERT_EQ(NCReadTimed(conn, &byte, &count, -1, waitForBoth, 5, kReadAll), kInProgressErr);
    }
    Send(m_client, "x");
    Send(client, "x");
    while (s_events.empty())
        RunOneTurn();
    EXPECT_EQ(s_events.size(), 2u);
    NCClose(client);
    NCClose(server);
}

TEST_F(MainWait, LearnsOfReadsThatOthersStartMeanwhile)
{
    NCWaitForMain(0, HasNoWork);
    EngineThread other([&] {
        ThSleep(20);  // usually, the wait has begun by then
        EXPECT_EQ(StartRead(), kInProgressErr);
        Send(m_client, "x");
    });
    WaitForRead();
}

// A caller that only processes occurrences, without waiting for sockets, needs the monitor to report the read.
TEST_F(MainWait, LeavesItsReadsToTheMonitor)
{
    for (int i = 0; i < 3; i++) {
        NCWaitForMain(0, HasNoWork);
        ASSERT_EQ(StartRead(), kInProgressErr);
        NCLeaveToMonitor();
        Send(m_client, "x");
        EXPECT_EQ(Next().refcon, 5u);
        ASSERT_EQ(StartRead(), kInProgressErr);
        Send(m_client, "x");
        EXPECT_EQ(Next().refcon, 5u);
    }
}

// Such a caller tries again each time, so the hand-over succeeds once there is memory.
TEST_F(MainWait, LeavesItsReadsToTheMonitorOnceThereIsMemoryForIt)
{
    for (int i = 0; i < 20; i++) {
        NCWaitForMain(0, HasNoWork);
        ASSERT_EQ(StartRead(), kInProgressErr);
        {
            const FailingAllocation failing(0);
            NCLeaveToMonitor();
        }
        NCLeaveToMonitor();
        Send(m_client, "x");
        EXPECT_EQ(Next().refcon, 5u);
    }
}

// Other connections may ask for datagrams meanwhile.
TEST_F(MainWait, TakesNoMemoryForWhoTalksAlready)
{
    uint32_t datagrams = 0;
    ASSERT_EQ(NCConnectLow(nullptr, nullptr, nullptr, 0, 0, &datagrams, 0, nullptr, false), kNoErr);
    for (int i = 0; i < 3; i++) {
        NCWaitForMain(0, HasNoWork);
        {
            const FailingAllocation failing(i ? 0 : INT32_MAX);
            ASSERT_EQ(StartRead(), kInProgressErr) << i;
            Send(m_client, "x");
        }
        WaitForRead();
        for (int asked = 0; asked < 3; asked++) {
            char byte;
            int32_t count = 1;
            NCAddr from{};
            EXPECT_EQ(NCReadFrom(datagrams, &byte, &count, 0, nullptr, 0, &from), kNetTimeoutErr);
        }
    }
    NCClose(datagrams);
}

TEST_F(MainWait, EndsWhenItIsCalled)
{
    static std::atomic<int32_t> work;
    work = 0;
    constexpr int32_t kCalls = 20000;
    EngineThread other([] {
        for (int32_t i = 0; i < kCalls; i++) {
            while (work) {
            }
            work = 1;
            NCWakeMain();
        }
    });
    for (int32_t done = 0; done < kCalls; done += work.exchange(0))
        NCWaitForMain(kNever, [] { return work != 0; });
}
