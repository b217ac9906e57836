#include "host/Notifications.h"
#include "core/ByteOrder.h"
#include "exec/dataspace/DataSpace.h"
#include "host/HostUnits.h"

namespace {

class Notifications : public HostUnitTest {
protected:
    using Message = Host::Message;
    static uint32_t Word(const Message& message, size_t place) { return ReadBE32(&message.tail[place]); }
    static std::vector<uint32_t> Args(const Message& message, size_t count)
    {
        return std::vector<uint32_t>(message.header.args, message.header.args + count);
    }
    using Words = std::vector<uint32_t>;
};

class NotificationsAsMessages : public Notifications {};  // not as methods of the units' mirrors

}  // namespace

TEST_F(Notifications, GoNowhereWithoutAHost)
{
    EXPECT_EQ(RJQKQStateInfo(Space()), kNoErr);
    EXPECT_EQ(RJQSendAppState(Space()), kNoErr);
    EXPECT_EQ(RJQCloseInstrument(m_unit->m_linkObj), kNoErr);
    EXPECT_EQ(SendExecOpenFP(Space(), 1, nullptr, 0), kNoErr);
    EXPECT_EQ(SendOneButtonAlert(52, "text", nullptr, 0, 0), kNoErr);
    EXPECT_EQ(RJQKQStateInfo(nullptr), kArgErr);
    EXPECT_EQ(SendProfileData(nullptr), 64);
}

TEST_F(Notifications, TellTheUnitsState)
{
    Host& host = ConnectAndAttach();
    Header()->suspendOnCall = 1;
    m_unit->m_instrState = 0x80001;
    ASSERT_EQ(RJQSendAppState(Space()), kNoErr);
    const Message state = host.ReceiveMessage();
    EXPECT_EQ(state.header.opCode, kOpKQStateInfo);
    EXPECT_EQ(state.header.hostChannel, kHostChannel);
    ASSERT_EQ(state.tail.size(), 304u);
    EXPECT_EQ(Word(state, 0), 0x80001u);
    EXPECT_EQ(Word(state, 4), m_unit->m_execution.GetKQExecState());
    EXPECT_EQ(state.tail[27], 1);
    EXPECT_EQ(state.tail.substr(36, 9), "\x08panel.kq");
}

TEST_F(Notifications, CarryTheirWords)
{
    Host& host = ConnectAndAttach();
    ASSERT_EQ(SendInvalAfterProbesButton(Space(), 7), kNoErr);
    EXPECT_EQ(Args(host.ReceiveMessage(), 2), (Words{0, 7}));
    ASSERT_EQ(SendExecCloseFP(Space(), 5, nullptr, 0), kNoErr);
    EXPECT_EQ(Args(host.ReceiveMessage(), 4), (Words{5, kHostChannel, 0, 0}));
}

TEST_F(Notifications, SayThatAUnitIsGone)
{
    Host& host = ConnectAndAttach();
    ASSERT_EQ(RJQKQStateInfo(Space()), kNoErr);  // nobody wants it any more
    const auto channel = uint32_t(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj)->GetEjqChannel());
    ASSERT_EQ(RJQCloseInstrument(m_unit->m_linkObj), kNoErr);
    const Message closed = host.ReceiveMessage();
    EXPECT_EQ(closed.header.opCode, kOpInstrumentClosed);
    EXPECT_EQ(closed.header.targetChannel, channel);
    EXPECT_EQ(LookupChannel(m_protocol, channel), nullptr);
}

TEST_F(Notifications, NameStatecharts)
{
    Host& host = ConnectAndAttach();
    bool sent = false;
    ASSERT_EQ(SendStatechartMessage(Space(), kOpStatechartHilite, "chart", 3, 4, &sent), kNoErr);
    EXPECT_TRUE(sent);
    EXPECT_EQ(host.ReceiveMessage().tail, std::string("\0\0\0\x09\0\0\0\x05""chart\0\0\0\x03\0\0\0\x04", 21));
}
