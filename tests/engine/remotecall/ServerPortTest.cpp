/*
 * Starts an engine whose configured port is already held by another socket. The tests check that
 * the engine reports this, takes the port once the socket is closed, and leaves it alone if its
 * server was turned off meanwhile.
 */
#include "engine/support/RunningEngine.h"
#include "engine/support/TakenPort.h"
#include "remotecall/ServerPort.h"
#include "remotecall/TSServer.h"
#include <gmock/gmock.h>

// TakenPort is the first base, so its port and socket exist before the port number goes into the
// engine's settings.
class ServerPort : protected TakenPort, public RunningEngine {
protected:
    ServerPort() : RunningEngine("server.tcp.enabled=True\nserver.tcp.port=" + std::to_string(port) + "\n") {}

    static bool Listens() { return TSGetServerStatusText(GetMyComputerJQContext(), nullptr); }
};

TEST_F(ServerPort, IsTakenAsSoonAsItIsFree)
{
    EXPECT_FALSE(Listens());
    EXPECT_THAT(Lines(), testing::HasSubstr("Clients and other engines can't connect yet: another program, perhaps another engine, has port " + std::to_string(port)));
    socket.CloseSock();
    RunForAWhileUntil(Listens);
    EXPECT_TRUE(Listens());
    EXPECT_THAT(Lines(), testing::HasSubstr("Clients and other engines can connect now"));
}

TEST_F(ServerPort, IsLeftToOthersWhenTheServerIsTurnedOff)
{
    EXPECT_EQ(TSSetServerStatus(GetMyComputerJQContext(), false), kNoErr);
    socket.CloseSock();
    TSListenAgain();
    EXPECT_FALSE(Listens());
}
