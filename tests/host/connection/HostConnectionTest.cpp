#include "core/times/Clock.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "host/HostFixture.h"
#include "net/KnownNames.h"
#include "support/EngineThread.h"
#include "text/strings/StringUtils.h"

using namespace fq::jq::remoteobject;

class HostConnection : public HostTest {};

TEST_F(HostConnection, AnswersPings)
{
    Host& host = ConnectAndEstablish();
    for (int i = 0; i < 3; i++) {
        host.SendCommand(kOpPing, std::string(i * 5000, 'x'));
        const auto answer = host.ReceiveMessage();
        EXPECT_EQ(answer.header.opCode, kOpPingAck);
        EXPECT_EQ(answer.header.answers, host.Sequence());
        EXPECT_EQ(answer.header.sequence, uint32_t(i));
    }
}

struct RefusalCase {
    const char* name;
    uint32_t verifier, version, result;
};
class HostRefusals : public HostTest, public testing::WithParamInterface<RefusalCase> {};

TEST_P(HostRefusals, TellTheReasonAndDisconnect)
{
    Host& host = Connect();
    EXPECT_EQ(host.Establish(GetParam().verifier, GetParam().version), GetParam().result);
    uint8_t byte;
    EXPECT_EQ(host.Receive(&byte, 1), kConnClosedErr);
    EXPECT_EQ(m_protocol->state, RTProtocol::kCreated);
    ConnectAndEstablish();
}

INSTANTIATE_TEST_SUITE_P(Headers, HostRefusals, testing::Values(
    RefusalCase{"Version", kRTVerifier, 3, 0x04},
    RefusalCase{"Verifier", 1, 4, 0x10},
    RefusalCase{"Both", 1, 3, 0x14}),
    [](const auto& info) { return info.param.name; });

TEST_F(HostConnection, TurnsAwayASecondHostAndAsksWhetherTheFirstIsThere)
{
    Host& first = ConnectAndEstablish();
    Host& second = Connect();
    EXPECT_EQ(second.Establish(), 0x20u);
    EXPECT_EQ(first.ReceiveMessage().header.opCode, kOpPingFromEJQ);
    first.SendCommand(kOpPing);
    EXPECT_EQ(first.ReceiveMessage().header.opCode, kOpPingAck);
}

// For example, a port scanner connects and sends nothing.
TEST_F(HostConnection, IsFreeSoonWhenSomebodySaysNothing)
{
    const uint32_t begin = MilliSecs();
    Connect();
    RunLoopUntil([&] { return m_protocol->ListedConnection(); });
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    ConnectAndEstablish();
    EXPECT_LT(MilliSecs() - begin, 50'000u);
}

TEST_F(HostConnection, WaitsForTheNextHostWhenOneHasGone)
{
    for (int i = 0; i < 3; i++) {
        ConnectAndEstablish();
        m_hosts.clear();
        RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
        EXPECT_FALSE(m_protocol->HasHost());
    }
}

// The host closes its socket without reading the answers. So the answer that would end the connection can't be sent either.
TEST_F(HostConnection, EndsWhenTheHostDoesNotAwaitItsGoodbye)
{
    Host& host = ConnectAndEstablish();
    for (int32_t i = 0; i < 5; i++)
        host.SendCommand(kOpPing);
    host.SendCommand(kOpDisconnect);
    m_hosts.clear();
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    ConnectAndEstablish();
}

// When the engine ends, posted calls aren't executed any more, and nothing waits for the next command. So the engine must not wait for a
// host that has disconnected. A slow machine may be late now and then, but not always.
TEST_F(HostConnection, IsNotAwaitedOnceTheHostHasGone)
{
    constexpr uint32_t kPatienceMs = 1000;
    uint32_t shortest = kPatienceMs;
    for (int32_t tries = 0; tries < 10 && shortest >= kPatienceMs; tries++) {
        Host& host = ConnectAndEstablish();
        RunLoopUntil([] { return !MessageConnection::AnyCalls(); });
        host.SendCommand(kOpPing);
        while (!MessageConnection::AnyCalls()) {  // a posted call shows that the engine has answered the first command
            ThSleep(1);
            ProcessThreadOccurrences();
            MessageConnection::ServeCalls();
        }
        m_hosts.clear();  // closes the host with an answer unread, so that the engine's next write fails
        const uint32_t begin = MilliSecs();
        EXPECT_EQ(RTProtocolDisconnect(m_protocol, false), kNoErr);
        shortest = std::min(shortest, MilliSecs() - begin);
        EXPECT_FALSE(m_protocol->HasHost());
    }
    EXPECT_LT(shortest, kPatienceMs);
}

struct HostsByName : HostTest {
    HostsByName() : HostTest("RTTarget.TcpAccess=\"+panel.example\"\n") {}
    const KnownNames names;
};

TEST_F(HostsByName, AreLookedUpByOthersThanTheMainLoop)
{
    ConnectAndEstablish();
    EXPECT_GT(names.ByOthers(), 0);
    EXPECT_EQ(names.ByMainLoop(), 0);
}

// The data before the answers are more than the socket takes.
TEST_F(HostConnection, ListensNoMoreWhileTheHostReadsNothing)
{
    constexpr int32_t kAlerts = 32, kPings = 400, kMany = 256;
    Host& host = ConnectAndEstablish();
    MsgInfo alert;
    RTMsgInfoInit(m_context, &alert, kOpOneButtonAlert, nullptr, m_protocol);
    alert.SetData(reinterpret_cast<UHandle>(NewLStrFromStdString(std::string(1 << 20, 'x'))), true);
    for (int32_t i = 0; i < kAlerts; i++) {
        alert.args[0] = i;
        EXPECT_EQ(RTProtocolQueueMessage(m_protocol, alert), kNoErr);
    }
    for (int32_t i = 0; i < kPings; i++)
        host.SendCommand(kOpPing);
    const auto waiting = [this] { return m_protocol->ListedConnection()->Queue().Count(); };
    RunLoopUntil([&] { return waiting() > kMany || !waiting(); });  // if none wait, this machine's sockets have taken everything
    for (int32_t turn = 0; turn < 500; turn++)
        RunLoop();
    EXPECT_LE(waiting(), kMany + 1);
    for (int32_t answers = 0; answers < kPings;)
        answers += host.ReceiveMessage().header.opCode == kOpPingAck;
    EXPECT_EQ(waiting(), 0);
}

// When another host tries to connect, the engine pings the present one. Many pings in a row would end the connection of a slow reader.
TEST_F(HostConnection, AsksOnceWhileTheQuestionWaits)
{
    Host& host = ConnectAndEstablish();
    for (int32_t others = 0; others < 20; others++)
        PingHost(*m_protocol->ListedConnection());
    host.SendCommand(kOpPing);
    EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingFromEJQ);
    EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingAck);
}

TEST_F(HostConnection, SurvivesLengthsThatNobodyHasMemoryFor)
{
    for (const uint32_t length : {0xFFFFFFFFu, 0x80000000u, (256u << 20) + 1}) {
        Host& host = ConnectAndEstablish();
        RTCommandHeader header{};
        header.opCode = kOpDownLoadImage;
        header.tailLength = length;
        EXPECT_EQ(host.Send(&header, sizeof header), kNoErr);
        uint8_t byte;
        EXPECT_EQ(host.Receive(&byte, 1), kConnClosedErr);
    }
    ConnectAndEstablish();
}

TEST_F(HostConnection, EndsWithAMessageThatBreaksOff)
{
    Host& host = ConnectAndEstablish();
    RTCommandHeader header{};
    header.opCode = kOpPing;
    header.tailLength = 100;
    EXPECT_EQ(host.Send(&header, sizeof header), kNoErr);
    RunLoop();
    m_hosts.clear();
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
}

TEST_F(HostConnection, ThreadsSendWhileHostsComeAndGo)
{
    std::atomic<bool> isOver = false;
    const auto send = [&] {
        while (!isOver) {
            MsgInfo message;
            RTMsgInfoInit(m_context, &message, kOpPingFromEJQ, nullptr);
            message.SetData(DSNewHClr(100), true);
            EXPECT_EQ(RTProtocolQueueMessage(m_protocol, message), kNoErr);
            ThSleep(1);
        }
    };
    EngineThread threads[] = {EngineThread(send), EngineThread(send), EngineThread(send)};
    for (int i = 0; i < 10; i++) {
        Host& host = ConnectAndEstablish();
        for (int received = 0; received < 5; received++)
            EXPECT_EQ(host.ReceiveMessage().header.opCode, kOpPingFromEJQ);
        m_hosts.clear();
        RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    }
    isOver = true;
}

// Whichever allocation fails, the host gets its answer or is disconnected, perhaps just after the answer. It can connect again.
TEST_F(HostConnection, LivesThroughEachAllocationThatFails)
{
    static int32_t left;  // allocations that still succeed; below 0: one has failed
    Host* host = &ConnectAndEstablish();
    bool failedBefore = false;
    for (int32_t failing = 0, answers = 0; answers < 3; failing++) {
        host->SendCommand(kOpPing, std::string(5000 + failing, 'x'));
        left = failing;
        gAllocRefuseProc = [](size_t) { return left >= 0 && left-- == 0; };
        for (int i = 0; i < 5; i++) {
            RunLoop();
            ThSleep(1);
        }
        gAllocRefuseProc = nullptr;
        RTCommandHeader answer{};
        if (const MgErr err = host->Receive(&answer, sizeof answer)) {
            EXPECT_EQ(err, kConnClosedErr);
            EXPECT_TRUE(left < 0 || failedBefore);
            host = &ConnectAndEstablish();
        } else {
            EXPECT_EQ(answer.opCode, kOpPingAck);
            answers += left >= 0;
        }
        failedBefore = left < 0;
    }
}

class ErrorTextsOfHosts : public HostTest {
protected:
    ErrorTextsOfHosts() : HostTest("RTDownloadErrors=True\nRTDownloadErrorList=\"plant;pumps\"\n") {}
};

TEST_F(ErrorTextsOfHosts, AreAskedOfTheFirstHost)
{
    const auto request = ConnectAndEstablish().ReceiveMessage();
    EXPECT_EQ(request.header.opCode, kOpRequestErrorList);
    EXPECT_NE(request.tail.find("pumps"), request.tail.npos);
    m_hosts.clear();
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    Host& next = ConnectAndEstablish();
    next.SendCommand(kOpPing);
    EXPECT_EQ(next.ReceiveMessage().header.opCode, kOpPingAck);
}

// Changes that can't be summed up all have to be sent. If the host reads nothing, the engine must end the connection at some point.
TEST_F(HostConnection, EndsWithAHostThatReadsNothing)
{
    constexpr int32_t kMany = 100'000;
    ConnectAndEstablish();
    MsgInfo change;
    RTMsgInfoInit(m_context, &change, kOpRTransaction, nullptr, m_protocol);
    change.transaction = new RTransaction(0, kGenericTxID, 1, 0);
    change.transaction->Add(new RemoteKQMethod(kSetSuspendOnCallPrivate, {1}));
    int32_t told = 0;
    while (told < kMany && !RTProtocolQueueMessage(m_protocol, change))
        told++;
    EXPECT_LT(told, kMany);
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
}

class HostAccess : public HostTest {
protected:
    HostAccess() : HostTest("RTTarget.TcpAccess=\"+10.1.*;-127.*\"\n") {}
};

TEST_F(HostAccess, TurnsAwayWhoIsNotOnTheList)
{
    Host& host = Connect();
    EXPECT_EQ(host.Establish(), 0x1u);
    EXPECT_FALSE(m_protocol->ListedConnection());
}
