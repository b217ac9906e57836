// Listeners and connects.
#include "core/Guarded.h"
#include "core/memory/LettingGo.h"
#include "net/NConnInfo.h"
#include "net/SocketMonitor.h"

static SocketAddress AddressOf(const NCAddr& addr) { return {addr.ip, addr.port}; }

static MgErr LastErr(const NConnInfo& conn)
{
    const MgErr err = SockToMgErr(conn.sock->GetSockError());
    return err ? err : kFailureErr;
}

static MgErr Bind(const NConnInfo& conn, const SocketAddress& address)
{
    return SocketBind(conn.sock->GetFd(), address) ? LastErr(conn) : kNoErr;
}

static MgErr GetPort(const NConnInfo& conn, uint16_t* port)
{
    SocketAddress own;
    const bool failed = SocketGetAddress(conn.sock->GetFd(), &own);
    if (port)
        *port = own.port;
    return port && failed ? LastErr(conn) : kNoErr;
}

// Opens a connection with a procedure that gives 0, or kInProgressErr when its callback will follow. After any other error the
// connection is gone.
template <class Open> static MgErr OpenWith(uint32_t* cookie, NCKind kind, int32_t monitorThread, Open open)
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

static MgErr Listen(NConnInfo& conn, const NCAddr& addr, uint16_t* port)
{
    if (addr.kind != kIPAddr)
        return kProtocolErr;
    if (MgErr err = OpenSocket(conn))
        return err;
    if (MgErr err = Bind(conn, AddressOf(addr)))
        return err;
    if (MgErr err = GetPort(conn, port))
        return err;
    if (Persist(*conn.sock, [&] { return SocketListen(conn.sock->GetFd(), gNCSettings.listenBacklog); }))
        return LastErr(conn);
    return ChangeNotify(NetLoopEvent, conn.cookie, kWatchRead);
}

MgErr NCCreateListenerLow(const NCAddr* addr, uint32_t* cookie, int32_t monitorThread, uint16_t* port)
{
    return OpenWith(cookie, kListener, monitorThread, [&](NConnInfo& conn) { return Listen(conn, *addr, port); });
}

static MgErr WaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint32_t refcon, uint32_t* newConn, NCAddr* peer)
{
    *newConn = 0;
    *peer = {};
    if (!callback || timeoutMs < -1)
        return kArgErr;
    ThMutexHolder lock(gNCRights);
    NConnInfo* conn = FindConn(listener);
    if (!conn || conn->kind != kListener)
        return kArgErr;
    if (conn->read)
        return kAddressInUseErr;
    if (!conn->clients.empty()) {
        *newConn = conn->clients.front().conn;
        *peer = conn->clients.front().peer;
        conn->clients.pop_front();
        return kNoErr;
    }
    if (conn->acceptErr)
        return std::exchange(conn->acceptErr, kNoErr);
    if (!timeoutMs) {
        const MgErr err = WatchForClients(*conn);
        return err ? err : kNetTimeoutErr;
    }
    const LettingGo reserve;  // nobody could connect any more
    return WaitFor(*conn, conn->read, NewOperation(*conn, callback, refcon, timeoutMs));
}

MgErr NCWaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint32_t refcon, uint32_t* newConn, NCAddr* peer)
{
    return Guarded<&WaitOnListen, kErrorCode>(listener, timeoutMs, callback, refcon, newConn, peer);
}

static MgErr Connect(NConnInfo& conn, const NCAddr* local, const NCAddr& remote, Operation operation)
{
    if (remote.kind != kIPAddr)
        return kProtocolErr;
    if (MgErr err = OpenSocket(conn))
        return err;
    if (local && local->port) {
        if (MgErr err = Bind(conn, {0, local->port}))
            return err;
    }
    if (!Persist(*conn.sock, [&] { return conn.sock->Connect(AddressOf(remote)); }))
        return kNoErr;
    const MgErr err = LastErr(conn);
    if (err != kInProgressErr) {
        DBG_REPORT(kDPrintf, "NCConnectLow: connect returned err =" << err);
        return err;
    }
    if (!operation->timeoutMs)
        return kNetTimeoutErr;
    conn.kind = kConnecting;
    return WaitFor(conn, conn.write, std::move(operation));
}

static MgErr OpenDatagrams(NConnInfo& conn, const NCAddr* local, uint16_t* port)
{
    if (MgErr err = OpenSocket(conn))
        return err;
    if (MgErr err = Bind(conn, local ? AddressOf(*local) : SocketAddress{}))
        return err;
    if (SocketSetOption(conn.sock->GetFd(), SocketOption::kBroadcast, 1))
        return LastErr(conn);
    return GetPort(conn, port);
}

MgErr NCConnectLow(const NCAddr* local, const NCAddr* remote, NCCallback callback, uint32_t refcon, int32_t timeoutMs, uint32_t* cookie,
                   uint32_t, uint16_t* port, int32_t monitorThread)
{
    if (timeoutMs < -1 || (remote && timeoutMs && !callback))
        return kArgErr;
    return OpenWith(cookie, remote ? kStream : kDatagram, monitorThread, [&](NConnInfo& conn) {
        return remote ? Connect(conn, local, *remote, NewOperation(conn, callback, refcon, timeoutMs)) : OpenDatagrams(conn, local, port);
    });
}

static bool IsGroup(uint32_t ip) { return ip >> 28 == 14; }

static MgErr OpenMulticast(NConnInfo& conn, const NCAddr& local, const uint32_t* group, const uint16_t* ttl)
{
    conn.receivesMulticast = group;
    conn.sendsMulticast = ttl || !group;
    if (MgErr err = OpenSocket(conn))
        return err;
    if (MgErr err = Bind(conn, AddressOf(local)))
        return err;
    int32_t systemError = ttl ? conn.sock->SetMulticastTTL(uint8_t(*ttl)) : 0;
    if (!systemError && (group || ttl))
        systemError = conn.sock->SetMulticast(group ? *group : 0, local.ip, group, ttl);
    const MgErr err = SockToMgErr(systemError);
    return err == kInProgressErr ? kFailureErr : err;
}

MgErr NCMulticastConnect(const NCAddr* local, const uint32_t* group, const uint16_t* ttl, uint32_t* cookie, int32_t monitorThread)
{
    if (!cookie || !local) {
        DBG_REPORT(kDWarnInternal, "NCMulticastConnect: nc and srcAddr must both be non-null");
        if (cookie)
            *cookie = 0;
        return kNotConnectedErr;
    }
    if (group && !IsGroup(*group)) {
        *cookie = 0;
        return kNoMulticastGroupErr;
    }
    return OpenWith(cookie, kDatagram, monitorThread, [&](NConnInfo& conn) { return OpenMulticast(conn, *local, group, ttl); });
}

static MgErr CheckSend(const NConnInfo& conn, uint32_t ip)
{
    if (!conn.receivesMulticast && !conn.sendsMulticast)
        return IsGroup(ip) ? kMulticastOnPlainErr : kNoErr;
    if (!conn.sendsMulticast)
        return kReceiveOnlyErr;
    return IsGroup(ip) ? kNoErr : kPlainOnMulticastErr;
}

MgErr NCWriteTo(uint32_t cookie, const void* buf, int32_t count, int32_t timeoutMs, NCCallback, uint32_t, const NCAddr* to)
{
    if (timeoutMs < -1 || count < 0)
        return kArgErr;
    ThMutexHolder lock(gNCRights);
    const NConnInfo* conn = FindConn(cookie);
    if (!conn || conn->kind != kDatagram)
        return kArgErr;
    if (MgErr err = CheckSend(*conn, to->ip))
        return err;
    const SocketAddress address = AddressOf(*to);
    if (Persist(*conn->sock, [&] { return SocketSend(conn->sock->GetFd(), buf, count, &address); }) >= 0)
        return kNoErr;
    const MgErr err = LastErr(*conn);
    DBG_REPORT(kDPrintf, "NCWriteTo: err = " << err << ", syserr = " << conn->sock->GetSockError());
    return err;
}

MgErr ReceiveDatagram(NConnInfo& conn, NCParamBlock& block)
{
    SocketAddress from;
    const int32_t received = Persist(*conn.sock, [&] {
        return SocketReceive(conn.sock->GetFd(), block.datagram.buf, block.datagram.reqCount, &from);
    });
    if (received < 0) {
        const MgErr err = LastErr(conn);
        if (err != kInProgressErr)
            DBG_REPORT(kDPrintf, "NCReadFromLow: err = " << err << ", syserr = " << conn.sock->GetSockError());
        return err;
    }
    NCEvt::Peer& peer = block.event.peer;
    peer.addr = {};
    peer.addr.ip = from.ip;
    peer.addr.port = from.port;
    peer.actCount = received;
    return kNoErr;
}

static MgErr ReadFrom(uint32_t cookie, void* buf, int32_t* count, int32_t timeoutMs, NCCallback callback, uint32_t refcon, NCAddr* from)
{
    const int32_t wanted = std::exchange(*count, 0);
    if (timeoutMs < -1 || wanted < 0 || (timeoutMs && !callback))
        return kArgErr;
    ThMutexHolder lock(gNCRights);
    NConnInfo* conn = FindConn(cookie);
    if (!conn || conn->kind != kDatagram)
        return kArgErr;
    if (conn->sendsMulticast && !conn->receivesMulticast)
        return kSendOnlyErr;
    if (conn->read)
        return kConnBusyErr;
    Operation operation = NewOperation(*conn, callback, refcon, timeoutMs);
    NCParamBlock& block = *operation;
    block.datagram = {wanted, 0, buf};
    const MgErr err = ReceiveDatagram(*conn, block);
    if (err == kInProgressErr && timeoutMs)
        return WaitFor(*conn, conn->read, std::move(operation));
    if (!err) {
        *count = block.event.peer.actCount;
        *from = block.event.peer.addr;
    }
    KeepSpare(std::move(operation));
    return err == kInProgressErr ? kNetTimeoutErr : err;
}

MgErr NCReadFrom(uint32_t conn, void* buf, int32_t* count, int32_t timeoutMs, NCCallback callback, uint32_t refcon, NCAddr* from)
{
    return Guarded<&ReadFrom, kErrorCode>(conn, buf, count, timeoutMs, callback, refcon, from);
}

#define REFUSED(name, text)                     \
    extern "C" MgErr name()                     \
    {                                           \
        DBG_REPORT(kDPrintf, text);             \
        return kNotSupportedErr;                \
    }
// Older outside code finds these by name; their connections are gone.
REFUSED(NCCreateListener, "Illegal entry into NCCreateListener")
REFUSED(NCAbortListener, "Illegal entry in NCAbortListener")
REFUSED(NCConnect, "Illegal entry attempt in NCConnect")
REFUSED(NCRead, "Illegal entry attempt in NCRead")
REFUSED(NCWrite, "Illegal entry attempt in NCWrite")
REFUSED(NCStrToIP, "Illegal entry attempt in NCStrToIP")
REFUSED(NCIPToStr, "Illegal entry attempt in NCIPToStr")
extern "C" MgErr NCConnectTo() { return NCConnect(); }
extern "C" int32_t NCMTU() { return 1; }
