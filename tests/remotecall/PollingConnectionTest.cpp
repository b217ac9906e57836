// The keep-alive of a connection, and messages from other threads. The test controls both ends of the connection.
#include "ServerFixture.h"
#include "remotecall/Messages.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/TimeLimit.h"

namespace {

class Talker final : public ConnInfo {
public:
    explicit Talker(uint32_t socket) : ConnInfo("peer", {}, -1)
    {
        SetState(kOpen);
        SetSocket(socket);
        SetGreeted();
    }
    bool IsServer() const override { return false; }

    std::vector<uint32_t> seen;
    int32_t unresponsive = 0;

private:
    MessageValidity CheckMessageValidity(TSMessage) const override { return kValidMessage; }
    void HandleCompletedMessageSelf() override { seen.push_back(Header().uniqueID); }
    void HandleReadWithError(MgErr, const std::string&) override {}
    MgErr SendClose() override { return kConnClosedErr; }
    void CloseSelf(MgErr) override {}
    void LogHeader(LogLevel, const char*) const override {}
    void ConnectionIsUnresponsive() override { unresponsive++; }
};

class KeepAlive : public RemoteServerTest {
protected:
    KeepAlive()
    {
        const uint32_t listener = Listen();
        uint32_t near = 0;
        NCAddr addr{};
        addr.ip = 0x7F000001;
        addr.port = m_port;
        static bool connected;
        connected = NCConnectLow(nullptr, &addr, [](NCEvt*, uint32_t) { connected = true; }, 0, -1, &near, 0, nullptr, false) != kInProgressErr;
        NCAddr peer{};
        RunLoopUntil([&] { return connected && !NCWaitOnListen(listener, 0, [](NCEvt*, uint32_t) {}, 0, &m_far, &peer); });
        NCClose(listener);
        m_talker = NewConnection<Talker>(near);
        m_talker->pingDelay = 1;
        m_talker->Listen();
    }
    ~KeepAlive() override { NCClose(m_far); }

    uint32_t Listen()
    {
        uint32_t listener = 0;
        NCAddr any{};
        any.ip = 0x7F000001;
        EXPECT_EQ(NCCreateListenerLow(&any, &listener, false, &m_port), kNoErr);
        return listener;
    }
    void Say(uint32_t id)
    {
        TSMessageHeader message{0, kTSPingReturn, id, 0};
        int32_t size = sizeof message;
        EXPECT_EQ(NCWriteTimed(m_far, &message, &size, 0, nullptr, 0), kNoErr);
    }
    uint32_t Heard()  // returns the type of the next message
    {
        TSMessageHeader message{};
        RunLoopUntil([&] {
            int32_t size = sizeof message;
            return !NCReadTimed(m_far, &message, &size, 0, nullptr, 0, kReadAllOrNone);
        });
        return message.msg;
    }

    uint32_t m_far = 0;
    uint16_t m_port = 0;
    std::shared_ptr<Talker> m_talker;
};

TEST_F(KeepAlive, AsksASilentPeerAndKnowsWhenHeIsGone)
{
    static std::vector<MgErr> results;
    results.clear();
    m_talker->pingTimeout = 600000;
    ASSERT_EQ(m_talker->StartPingTimers(), kNoErr);
    EXPECT_EQ(Heard(), uint32_t(kTSPingSend));

    CheckConnAsyncRef* waiter = nullptr;
    EXPECT_EQ(m_talker->SendPing(&waiter), kNoErr) << "a second request must share the ping that was already sent";
    waiter->uDat = m_talker.get();
    waiter->cbak = [](MethAsyncRef* ref, void* talker) {
        results.push_back(ref->err);
        static_cast<Talker*>(talker)->pingTimeout = 1;  // timeout of the next ping
    };
    m_talker->KeepWaiters();
    Say(5);
    RunLoopUntil([] { return !results.empty(); });
    EXPECT_EQ(results, std::vector<MgErr>{kNoErr});
    RunLoopUntil([&] { return m_talker->IsUnresponsive(); });
    EXPECT_EQ(m_talker->unresponsive, 1);
    m_talker->pingDelay = -1;
    Say(6);
    RunLoopUntil([&] { return m_talker->seen.size() == 2; });
    EXPECT_FALSE(m_talker->IsUnresponsive()) << "the peer answered, but still counts as unresponsive";
}

// If memory is short, the ping has to be repeated later. Otherwise the peer would count as gone, or never be pinged again.
TEST_F(KeepAlive, AsksLaterWhatItHasNoMemoryFor)
{
    const TimeLimit limit;
    m_talker->pingTimeout = 600000;
    m_talker->pingDelay = -1;
    ASSERT_EQ(m_talker->StartPingTimers(), kNoErr);
    bool hasFailed = true;
    for (int32_t after = 0; hasFailed; after++) {
        RunLoopUntil([this] { return m_talker->SilentFor() > 1; });
        m_talker->pingDelay = 1;
        {
            const FailingAllocation fails(after);
            EXPECT_EQ(m_talker->AliveCheck(), kNoErr);
            hasFailed = FailingAllocation::HasFailed();
        }
        EXPECT_EQ(Heard(), uint32_t(kTSPingSend));
        m_talker->pingDelay = -1;
        Say(5);
        RunLoopUntil([&] { return m_talker->seen.size() == size_t(after + 1); });
    }
    EXPECT_EQ(m_talker->unresponsive, 0);
}

TEST_F(KeepAlive, AnyThreadMaySend)
{
    const uint32_t cookie = m_talker->Cookie();
    const auto send = [&] {
        for (int32_t i = 0; i < 200; i++)
            if (const ConnInfoPtr connection = FindConnection(cookie))
                (void)connection->SendSimpleMessage(kTSPingReturn, uint32_t(i));
    };
    {
        const EngineThread first(send), second(send);
        for (int32_t i = 0; i < 400; i++)
            ASSERT_EQ(Heard(), uint32_t(kTSPingReturn));
    }
    const EngineThread late(send);
    EXPECT_EQ(m_talker->Close(kArgErr), kNoErr);  // closes the connection somewhere between the messages
}

}  // namespace
