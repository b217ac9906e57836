// Two applications have a development host each, and neither host affects the other application.
#include "engine/support/ScriptedEngine.h"
#include "engine/support/TakenPort.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "support/Texts.h"
#include <algorithm>
#include <gmock/gmock.h>

namespace {

// Both applications live in one engine: the base class configures the main one with the text it is
// given, and AutoLaunchApps names the ini file of the second. The tests reach each through the
// RTProtocol of its context and play hosts against their ports.
class TwoApplications : public ScriptedEngine {
protected:
    TwoApplications() : ScriptedEngine("RT_FPProtocol.Port=0\nAutoLaunchApps=/c/second.ini\n") {}

    void SetUp() override
    {
        // The file must be there before the base class starts the engine, because AutoLaunchApps
        // refers to it.
        std::ofstream(RootFolder() + "/c/second.ini") << "[jqrt]\nurl=Second\nRT_FPProtocol.Port=0\n";
        ScriptedEngine::SetUp();
        m_main = GetMyComputerJQContext()->GetRTProtocol();
        m_second = GetMyComputerJQContext()->FindSibling(PText("Second"))->GetRTProtocol();
    }

    RTProtocol *m_main = nullptr, *m_second = nullptr;
};

TEST_F(TwoApplications, GoOnWithTheirHostsWhenTheOthersLeaves)
{
    Play([this] {
        TalkingHost host(PortForHosts(1));
        host.Tell(kOpTurnProfileOn, "");
        {
            TalkingHost other(PortForHosts());
            other.Tell(kOpPing, "");
            (void)other.HearUntil(kOpPingAck);
        }
        // The acknowledged ping has proved that the second application had this connection, so an
        // empty one now means that the host has left, not that it hasn't come yet.
        Until([this] { return !m_second->ListedConnection(); });
        host.Tell(kOpHJQReqProfileData, "");
        EXPECT_EQ(host.HearUntil(kOpRJQRetProfileData).error, kNoErr) << "the host can't profile any more";
    });
}

TEST_F(TwoApplications, AreTheOnlyOnesThatWaitForHosts)
{
    // With only the two applications in the list, the loop couldn't show that other contexts have
    // no listener.
    EXPECT_GT(gRTProtocolList.size(), 2u) << "the list must also contain the engine's own contexts";
    for (RTProtocol* const each : gRTProtocolList)
        EXPECT_EQ(each->Listener() != 0, each == m_main || each == m_second) << JQContextGetName(each->Context());
}

TEST_F(TwoApplications, AreToldApartWhenBothWantOnePort)
{
    const int32_t port = PortForHosts(1);
    m_second->CloseListener();
    ASSERT_EQ(m_second->Context()->CfgWrite(kCfgI32, "RT_FPProtocol.Port", &port, 1), kNoErr);
    // The call succeeds even though the main application holds the port; only the message tells of
    // the conflict.
    EXPECT_EQ(m_second->InitFPProtoServer(), kNoErr);
    const std::string lines = Lines();
    EXPECT_NE(lines.find("can't connect to Second: another application of this engine has port " + std::to_string(port)), lines.npos) << lines;
}

// TakenPort must stay the first base: bases are constructed in this order, and the constructor of
// ScriptedEngine already needs the port's number.
class HostPort : protected TakenPort, public ScriptedEngine {
protected:
    HostPort() : ScriptedEngine("RT_FPProtocol.Port=" + std::to_string(port) + "\n") {}

    void SetUp() override
    {
        testing::internal::CaptureStderr();
        ScriptedEngine::SetUp();
        m_said = testing::internal::GetCapturedStderr();
    }

    std::string m_said;  // messages to the person who has started the engine
};

TEST_F(HostPort, IsTakenAsSoonAsItIsFree)
{
    const RTProtocol* const protocol = GetMyComputerJQContext()->GetRTProtocol();
    EXPECT_EQ(protocol->Listener(), 0u);
    EXPECT_THAT(m_said, testing::HasSubstr("Development hosts can't connect yet"));
    EXPECT_THAT(m_said, testing::HasSubstr("a port of its own by RT_FPProtocol.Port"));
    // The capture starts before the socket is closed, or the message could come too early to be
    // seen.
    testing::internal::CaptureStderr();
    socket.CloseSock();
    RunUntil([=] { return protocol->Listener(); });
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("Development hosts can connect now"));
    Play([this] { TalkingHost host(port); });
}

}  // namespace
