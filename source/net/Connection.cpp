#include "net/Connection.h"
#include "core/memory/MemoryManager.h"
#include "net/NConn.h"
#include <utility>

Connection::~Connection()
{
    (void)CloseSocket();
    DSDisposeHandle(m_receiveHandle);
}

MgErr Connection::CloseSocket()
{
    const uint32_t socket = std::exchange(m_socket, 0);
    return socket ? NCClose(socket) : kNoErr;
}
