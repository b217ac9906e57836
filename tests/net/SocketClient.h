// The client's end of a connection to a server. It runs on the thread that is also the server's main loop.
#pragma once
#include "net/JQSocket.h"
#include "net/NConn.h"
#include "platform/Sockets.h"
#include <cerrno>
#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <utility>

// Makes a buffer small, so that few data are on their way between the two ends.
inline void SetBuffer(uint32_t connection, SocketOption which, int32_t size = 4096)
{
    int32_t fd = -1;
    EXPECT_EQ(NCGetRawNetObject(connection, &fd), kNoErr);
    EXPECT_EQ(SocketSetOption(fd, which, size), 0);
}

// Returns whether the system notices when the peer vanishes.
inline bool IsWatched(uint32_t connection)
{
    int32_t fd = -1, on = 0, patience = 0;
    socklen_t size = sizeof on;
    EXPECT_EQ(NCGetRawNetObject(connection, &fd), kNoErr);
    EXPECT_EQ(getsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &on, &size), 0);
    EXPECT_EQ(getsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &patience, &size), 0);
    return on && patience > 0;
}

// Returns whether data have arrived or the other end is closed. Needs no memory, so it can be used while memory is short.
inline bool HasNews(uint32_t connection)
{
    int32_t fd = -1;
    EXPECT_EQ(NCGetRawNetObject(connection, &fd), kNoErr);
    pollfd wait{fd, POLLIN, 0};
    return poll(&wait, 1, 0) > 0;
}

// A connection that is closed with the object. `runUntil` runs the main loop until a condition is true.
class SocketClient {
public:
    using RunUntil = std::function<void(const std::function<bool()>& done)>;

    SocketClient(uint16_t port, RunUntil runUntil) : m_runUntil(std::move(runUntil))
    {
        NCAddr addr{};
        addr.ip = 0x7F000001;
        addr.port = port;
        EXPECT_EQ(Await(NCConnectLow(nullptr, &addr, Done, reinterpret_cast<uint32_t>(this), -1, &m_socket, 0, nullptr, false)), kNoErr);
    }
    // Connects from another of this machine's addresses, such as 127.0.0.2, to play another machine.
    SocketClient(uint16_t port, RunUntil runUntil, uint32_t from) : m_runUntil(std::move(runUntil))
    {
        auto socket = std::make_unique<JQSocket>(SocketOpen(false));
        EXPECT_EQ(SocketBind(socket->GetFd(), {from, 0}), 0);
        EXPECT_EQ(socket->Connect({0x7F000001, port}), 0);
        EXPECT_EQ(NCAdoptSocket(std::move(socket), &m_socket), kNoErr);
    }
    ~SocketClient() { NCClose(m_socket); }
    SocketClient(const SocketClient&) = delete;

    uint32_t Socket() const { return m_socket; }
    MgErr Send(const void* data, int32_t size)
    {
        return Await(NCWriteTimed(m_socket, data, &size, -1, Done, reinterpret_cast<uint32_t>(this)));
    }
    bool HasNews() const { return ::HasNews(m_socket); }
    // Ends its own side, and waits until the server has read everything and closed the connection.
    void Leave()
    {
        int32_t fd = -1;
        EXPECT_EQ(NCGetRawNetObject(m_socket, &fd), kNoErr);
        EXPECT_EQ(shutdown(fd, SHUT_WR), 0);
        m_runUntil([=] {
            char rest[4096];
            ssize_t got = 0;
            while ((got = recv(fd, rest, sizeof rest, MSG_DONTWAIT)) > 0) {}
            return !got || errno != EAGAIN;
        });
    }
    MgErr Receive(void* data, int32_t size)  // returns when all bytes have arrived
    {
        return Await(NCReadTimed(m_socket, data, &size, -1, Done, reinterpret_cast<uint32_t>(this), kReadAll));
    }

private:
    static void Done(NCEvt* event, uint32_t)
    {
        auto* const client = reinterpret_cast<SocketClient*>(event->refcon);
        client->m_result = event->err;
        client->m_done = true;
    }
    MgErr Await(MgErr err)
    {
        if (err != kInProgressErr)
            return err;
        m_runUntil([this] { return std::exchange(m_done, false); });
        return m_result;
    }

    const RunUntil m_runUntil;
    uint32_t m_socket = 0;
    bool m_done = false;
    MgErr m_result = kNoErr;
};
