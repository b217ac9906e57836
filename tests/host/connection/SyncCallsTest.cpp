#include "host/HostFixture.h"
#include "host/connection/Channels.h"
#include "support/EngineThread.h"

class SyncCalls : public HostTest {
protected:
    SyncCalls() { s_test = this; SetThMsgPumpHook([](int32_t) { s_test->RunLoop(); }); }
    ~SyncCalls() override { SetThMsgPumpHook(nullptr); }

    MsgInfo NewPing() const
    {
        MsgInfo ping;
        RTMsgInfoInit(m_context, &ping, kOpPingFromEJQ, nullptr);
        return ping;
    }
    MgErr Ping(MgErr* answer) { return MakeSyncCall(m_context, NewPing(), kOpPingReplyToEjq, answer); }
    static void Answer(Host& host, uint32_t question, MgErr error)
    {
        RTCommandHeader header{};
        header.opCode = kOpPingReplyToEjq;
        header.answers = question;
        header.error = error;
        EXPECT_EQ(host.Send(&header, sizeof header), kNoErr);
    }

    static inline SyncCalls* s_test;
};

TEST_F(SyncCalls, EachGetsItsOwnAnswer)
{
    Host& host = ConnectAndEstablish();
    MgErr answers[2] = {-1, -1};
    std::atomic<int> left = 2;
    EngineThread callers[] = {EngineThread([&] { EXPECT_EQ(Ping(&answers[0]), kNoErr); left--; }),
                              EngineThread([&] { EXPECT_EQ(Ping(&answers[1]), kNoErr); left--; })};
    const uint32_t first = host.ReceiveMessage().header.sequence;
    const uint32_t second = host.ReceiveMessage().header.sequence;
    Answer(host, std::max(first, second) + 1, 99);  // no caller waits for this answer
    Answer(host, second, 12);
    RunLoopUntil([&] { return left == 1; });
    Answer(host, first, 11);
    RunLoopUntil([&] { return left == 0; });
    EXPECT_EQ(answers[0] + answers[1], 23);
}

TEST_F(SyncCalls, EndWithTheConnection)
{
    ConnectAndEstablish();
    MgErr answer = -1;
    EngineThread caller([&] { EXPECT_EQ(Ping(&answer), kNetTimeoutErr); });
    RunLoopUntil([&] { return m_protocol->ListedConnection()->syncCalls[0].opCode != kNoOp; });
    m_hosts.clear();
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    caller.Join();
    EXPECT_EQ(answer, -1);
    EXPECT_EQ(Ping(&answer), kConnClosedErr);
}

TEST_F(SyncCalls, DontWaitForSomebodyWhoMayBeNoHost)
{
    Connect();
    RunLoopUntil([this] { return m_protocol->ListedConnection(); });
    MgErr answer = -1;
    EXPECT_EQ(Ping(&answer), kConnClosedErr);
}
