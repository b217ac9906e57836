// Clients at the engine as people start it.
#include "app/EngineLink.h"
#include "host/RTEstablish.h"
#include "remotecall/Messages.h"

using HostLink = EngineLink;

// The order matters: the greeting comes before any command, and the farewell is read last.
TEST_F(HostLink, IsServedUntilTheEngineEnds)
{
    // With port 0 the system picks a free one, and ConnectTo reads it from what the engine prints.
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    ConnectTo(engine);
    RTEstablishHeader hello{};
    hello.verifier = kRTVerifier;
    hello.protocolVersion = kRTProtocolVersion;
    Send(hello);
    const auto answer = Receive<RTEstablishHeader>();
    EXPECT_EQ(answer.result, 0u);
    EXPECT_EQ(answer.apiVersion, 0x10008000u);

    RTCommandHeader ping{};
    // The answer has a sequence of its own and names the one it belongs to in answers, here 7.
    ping.sequence = 7;
    ping.opCode = kOpPing;
    Send(ping);
    const auto pong = Receive<RTCommandHeader>();
    EXPECT_EQ(pong.opCode, kOpPingAck);
    EXPECT_EQ(pong.answers, 7u);

    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    // The engine has ended already, but what it sent before waits in the socket.
    EXPECT_EQ(Receive<RTCommandHeader>().opCode, kOpDisconnect);
}

TEST_F(HostLink, CallsFromOtherEnginesAreAnswered)
{
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    // Two listeners are open here, and this text picks the port of the one for calls.
    ConnectTo(engine, "TSSetServerStatus: Listener Created on Port ");
    ASSERT_TRUE(engine.WaitFor("Welcome")) << engine.Seen();
    // The answers are told apart by their number: 6 for the greeting, 7 for the ping.
    Send(TSMessageHeader{0, kTSClientSaysHeaveno, 6, 0});
    EXPECT_EQ(Receive<TSMessageHeader>().uniqueID, 6u);
    Send(TSMessageHeader{0, kTSPingSend, 7, 0});
    EXPECT_EQ(Receive<TSMessageHeader>().uniqueID, 7u);
    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    EXPECT_EQ(Receive<TSMessageHeader>().msg, kTSServerBye);
}
