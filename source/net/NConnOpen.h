// Functions for opening streams and datagram endpoints. Call all but OpenWith with gNCRights held.
#pragma once
#include "net/NConnInfo.h"

inline SocketAddress AddressOf(const NCAddr& addr) { return {addr.ip, addr.port}; }

MgErr LastErr(const NConnInfo& conn);  // error of the connection's socket; never 0
[[nodiscard]] MgErr Bind(const NConnInfo& conn, const SocketAddress& address);
[[nodiscard]] MgErr GetPort(const NConnInfo& conn, OrNull<uint16_t*> port);  // the local port
[[nodiscard]] MgErr OpenDatagrams(NConnInfo& conn, OrNull<const NCAddr*> local, OrNull<uint16_t*> port);

// Opens a connection by calling `open`, which returns 0, or kInProgressErr if its callback will follow. After any
// other error the connection is closed.
template <class Open> MgErr OpenWith(uint32_t* cookie, NCKind kind, bool monitorThread, Open open)  // open(NConnInfo&)
{
    if (!cookie)
        return kArgErr;
    *cookie = 0;
    if (MgErr err = NCInit())
        return err;
    MgErr err = kMemErr;
    {
        ThMutexHolder lock(gNCRights);
        NConnInfo* conn = nullptr;
        try {
            conn = NewConn(kind, monitorThread);
            if (conn)
                err = open(*conn);
        } catch (const std::bad_alloc&) {
        }
        if (conn) {
            if (err && err != kInProgressErr)
                CloseConn(conn->cookie);
            else
                *cookie = conn->cookie;
        }
    }
    NCProcessCallbacks(monitorThread);
    return err;
}
