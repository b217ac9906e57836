#include "net/JQSocket.h"

JQSocket::~JQSocket()
{
    if (IsValid())
        SocketClose(m_fd);
}

DebugStream& JQSocket::ToDebugStream(DebugStream& stream) const
{
    return DbgFmtHex(uint32_t(m_fd), "0x%08.08x").ToDebugStream(stream);
}

int32_t JQSocket::CloseSock()
{
    const int32_t result = SocketClose(m_fd);
    m_fd = -1;
    return result;
}

std::unique_ptr<JQSocket> JQSocket::Open(bool isForDatagrams)
{
    auto opened = std::make_unique<JQSocket>(-1);  // allocated first: if memory is short, no descriptor is left open
    opened->m_fd = SocketOpen(isForDatagrams);
    return opened;
}

std::unique_ptr<JQSocket> JQSocket::Accept(SocketAddress* peer)
{
    auto accepted = std::make_unique<JQSocket>(-1);  // allocated first: if memory is short, no client is accepted
    accepted->m_fd = SocketAccept(m_fd, peer);
    return accepted;
}

int32_t JQSocket::SetMulticast(uint32_t groupOrNone, uint32_t interfaceIP, bool receive, bool send)
{
    if (receive && SocketJoinGroup(m_fd, groupOrNone, interfaceIP))
        return GetSockError();
    // Otherwise the socket would also hear the group from a network where another program listens to it.
    const bool usesOnlyThat = receive && interfaceIP && !SocketUseOnly(m_fd, interfaceIP);
    return send && interfaceIP && SocketSendThrough(m_fd, interfaceIP) && !usesOnlyThat ? GetSockError() : 0;
}
