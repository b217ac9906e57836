// Opens listeners and outgoing connections.
#include "net/NConnOpen.h"
#include "core/Guarded.h"
#include "core/memory/LettingGo.h"
#include "net/SocketMonitor.h"

// Opens sockets for listeners and outgoing streams, and hands clients that have come to a listener
// to whoever asks for them. Listen and Connect run inside OpenWith, which makes the connection,
// holds gNCRights and closes the connection if they fail, so their steps return an error without
// cleaning up. A connect or a wait that can't finish at once becomes an Operation in conn.write or
// conn.read, and the caller gets kInProgressErr. Socket errors pass through LastErr, whose
// fallback kFailureErr keeps a failed call from looking like a success.
MgErr LastErr(const NConnInfo& conn)
{
    const MgErr err = SockToMgErr(conn.sock->GetSockError());
    return err ? err : kFailureErr;
}

MgErr Bind(const NConnInfo& conn, const SocketAddress& address)
{
    return SocketBind(conn.sock->GetFd(), address) ? LastErr(conn) : kNoErr;
}

// Without a port to fill in, a failure to read the address doesn't count, and the result is
// kNoErr.
MgErr GetPort(const NConnInfo& conn, OrNull<uint16_t*> port)
{
    SocketAddress own;
    const bool failed = SocketGetAddress(conn.sock->GetFd(), &own);
    if (port)
        *port = own.port;
    return port && failed ? LastErr(conn) : kNoErr;
}

static MgErr Listen(NConnInfo& conn, const NCAddr& addr, OrNull<uint16_t*> port)
{
    if (addr.kind != kIPAddr)
        return kProtocolErr;
    if (MgErr err = OpenSocket(conn))
        return err;
    if (MgErr err = Bind(conn, AddressOf(addr)))
        return err;
    // This has to follow Bind: if the caller asked for port 0, the system chooses the number while
    // binding.
    if (MgErr err = GetPort(conn, port))
        return err;
    if (Persist(*conn.sock, [&] { return SocketListen(conn.sock->GetFd(), gNCSettings.listenBacklog); }))
        return LastErr(conn);
    // Comes last, once the socket listens. Its error is the result of the whole opening, so a
    // listener that can't be watched is closed again.
    return ChangeNotify(NetLoopEvent, conn.cookie, kWatchRead);
}

MgErr NCCreateListenerLow(const NCAddr* addr, uint32_t* cookie, bool monitorThread, OrNull<uint16_t*> port)
{
    return OpenWith(cookie, kListener, monitorThread, [&](NConnInfo& conn) { return Listen(conn, *addr, port); });
}

// Returns kNoErr with a client that is already queued, and then no callback follows. Only
// kInProgressErr means that the callback will report the outcome.
static MgErr WaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint32_t refcon, uint32_t* newConn, NCAddr* peer,
                          const uint8_t* stopMark)
{
    *newConn = 0;
    *peer = {};
    if (!callback || timeoutMs < -1)
        return kArgErr;
    ThMutexHolder lock(gNCRights);
    NConnInfo* conn = FindConn(listener);
    if (!conn || conn->kind != kListener)
        return kArgErr;
    // A listener uses its read place for the wait, so there can be one waiting caller at a time.
    if (conn->read)
        return kAddressInUseErr;
    // Clients are handed out oldest first, and before a stored error, since they were accepted in
    // spite of it.
    if (!conn->clients.empty()) {
        *newConn = conn->clients.front().conn;
        *peer = conn->clients.front().peer;
        conn->clients.pop_front();
        return kNoErr;
    }
    // The error is cleared as it is reported, so the next call can wait again.
    if (conn->acceptErr)
        return std::exchange(conn->acceptErr, kNoErr);
    // With timeout 0 the caller only polls: no operation is made, and an empty queue counts as a
    // timeout.
    if (!timeoutMs) {
        const MgErr err = WatchForClients(*conn);
        return err ? err : kNetTimeoutErr;
    }
    const LettingGo reserve;  // if the listener failed for lack of memory, no client could connect any more
    Operation operation = NewOperation(*conn, callback, refcon, timeoutMs);
    operation->stopMark = stopMark;
    return WaitFor(*conn, conn->read, std::move(operation));
}

MgErr NCWaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint32_t refcon, uint32_t* newConn, NCAddr* peer,
                     OrNull<const uint8_t*> stopMarkToKeep)
{
    return Guarded<&WaitOnListen, kErrorCode>(listener, timeoutMs, callback, refcon, newConn, peer, stopMarkToKeep);
}

static MgErr Connect(NConnInfo& conn, OrNull<const NCAddr*> local, const NCAddr& remote, Operation operation)
{
    if (remote.kind != kIPAddr)
        return kProtocolErr;
    if (MgErr err = OpenSocket(conn))
        return err;
    if (local && local->port) {
        // Only the port of the local address is used; IP 0 stands for every local interface. With
        // port 0 the binding is skipped and the system picks a port.
        if (MgErr err = Bind(conn, {0, local->port}))
            return err;
    }
    // Kept in the connection because connecting may go on after this call, when the caller's
    // address may be gone.
    conn.wanted = AddressOf(remote);
    if (!Persist(*conn.sock, [&] { return conn.sock->Connect(conn.wanted); }))
        return kNoErr;
    const MgErr err = LastErr(conn);
    if (err != kInProgressErr) {
        DBG_REPORT(kDPrintf, "NCConnectLow: connect returned err =" << err);
        return err;
    }
    // OpenWith closes the connection after this error, so a connect with timeout 0 only succeeds
    // if it completes at once.
    if (!operation->timeoutMs)
        return kNetTimeoutErr;
    // Until the kind changes back, TakeTurn refuses reads and writes with kConnBusyErr.
    conn.kind = kConnecting;
    return WaitFor(conn, conn.write, std::move(operation));
}

MgErr NCConnectLow(OrNull<const NCAddr*> local, OrNull<const NCAddr*> remote, OrNull<WaitCallback> callback, uint32_t refcon, int32_t timeoutMs,
                   uint32_t* cookie, uint32_t, OrNull<uint16_t*> port, bool monitorThread)
{
    // A null remote asks for a datagram endpoint, which opens without waiting and so needs no
    // callback.
    if (timeoutMs < -1 || (remote && timeoutMs && !callback))
        return kArgErr;
    return OpenWith(cookie, remote ? kStream : kDatagram, monitorThread, [&](NConnInfo& conn) {
        // The operation is allocated before Connect opens the socket. If that throws, OpenWith
        // catches it and returns kMemErr.
        return remote ? Connect(conn, local, *remote, NewOperation(conn, callback, refcon, timeoutMs)) : OpenDatagrams(conn, local, port);
    });
}

#define REFUSED(name, text)                     \
    extern "C" MgErr name()                     \
    {                                           \
        DBG_REPORT(kDPrintf, text);             \
        return kNotSupportedErr;                \
    }
// Functions that older outside code finds by name. They only report an error, because their kind of connection no longer exists.
REFUSED(NCCreateListener, "Illegal entry into NCCreateListener")
REFUSED(NCAbortListener, "Illegal entry in NCAbortListener")
REFUSED(NCConnect, "Illegal entry attempt in NCConnect")
REFUSED(NCRead, "Illegal entry attempt in NCRead")
REFUSED(NCWrite, "Illegal entry attempt in NCWrite")
REFUSED(NCStrToIP, "Illegal entry attempt in NCStrToIP")
REFUSED(NCIPToStr, "Illegal entry attempt in NCIPToStr")
extern "C" MgErr NCConnectTo() { return NCConnect(); }
extern "C" int32_t NCMTU() { return 1; }
