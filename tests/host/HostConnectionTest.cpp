#include "HostFixture.h"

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

TEST_F(HostConnection, WaitsForTheNextHostWhenOneHasGone)
{
    for (int i = 0; i < 3; i++) {
        ConnectAndEstablish();
        m_hosts.clear();
        RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
        EXPECT_FALSE(m_protocol->HasHost());
    }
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
