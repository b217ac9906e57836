// Two ends of a connection, for threads of the benchmark to talk through. Who uses them closes them.
#pragma once
#include "platform/Sockets.h"
#include <cstdlib>

struct SocketPair {
    SocketPair()
    {
        const int32_t listener = SocketOpen(false);
        SocketAddress address{0x7F000001, 0};
        if (SocketBind(listener, address) || SocketListen(listener, 1) || SocketGetAddress(listener, &address) || SocketConnect(client, address))
            std::abort();
        server = SocketAccept(listener, &address);
        SocketClose(listener);
        for (const int32_t end : {client, server})
            (void)SocketSetOption(end, SocketOption::kNoDelay, 1);
    }
    const int32_t client = SocketOpen(false);
    int32_t server;
};
