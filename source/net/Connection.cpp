/*
 * Closes a connection's socket, at the latest on destruction, and zeroes m_socket first so that a
 * repeated call does nothing.
 */
#include "net/Connection.h"
#include "net/NConn.h"
#include <utility>

Connection::~Connection() { (void)CloseSocket(); }

MgErr Connection::CloseSocket()
{
    const uint32_t socket = std::exchange(m_socket, 0);
    return socket ? NCClose(socket) : kNoErr;
}
