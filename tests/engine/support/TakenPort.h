// A port that another program has, until the test closes its socket.
#pragma once
#include "net/JQSocket.h"
#include <gtest/gtest.h>

struct TakenPort {
    TakenPort() : socket(SocketOpen(false))
    {
        SocketAddress own;
        EXPECT_EQ(SocketBind(socket.GetFd(), {0, 0}), 0);
        EXPECT_EQ(SocketListen(socket.GetFd(), 1), 0);
        SocketGetAddress(socket.GetFd(), &own);
        port = own.port;
    }
    JQSocket socket;
    uint16_t port = 0;
};
