// Sends and receives datagrams, including those of multicast groups.
#include "core/Guarded.h"
#include "net/NConnOpen.h"

// The order matters: the socket must exist before it is bound, and a port left as 0 is chosen by
// the system while binding, so the port can be asked for only afterwards.
MgErr OpenDatagrams(NConnInfo& conn, OrNull<const NCAddr*> local, OrNull<uint16_t*> port)
{
    if (MgErr err = OpenSocket(conn))
        return err;
    if (MgErr err = Bind(conn, local ? AddressOf(*local) : SocketAddress{}))
        return err;
    // Without this option the system refuses to send to a broadcast address.
    if (SocketSetOption(conn.sock->GetFd(), SocketOption::kBroadcast, 1))
        return LastErr(conn);
    return GetPort(conn, port);
}

static bool IsGroup(uint32_t ip) { return ip >> 28 == 14; }

static MgErr OpenMulticast(NConnInfo& conn, const NCAddr& local, OrNull<const uint32_t*> group, OrNull<const uint16_t*> ttl)
{
    // Both flags must be set before OpenSocket, which reads them to decide whether the address may
    // be shared. CheckSend and ReadFrom later rely on them, too.
    conn.receivesMulticast = group;
    conn.sendsMulticast = ttl || !group;
    if (MgErr err = OpenSocket(conn))
        return err;
    // A socket with the address of an interface would get nothing that is sent to a group.
    if (MgErr err = Bind(conn, {group ? 0 : local.ip, local.port}))
        return err;
    int32_t systemError = ttl ? conn.sock->SetMulticastTTL(uint8_t(*ttl)) : 0;
    if (!systemError && (group || ttl))
        systemError = conn.sock->SetMulticast(group ? *group : 0, local.ip, group, ttl);
    const MgErr err = SockToMgErr(systemError);
    // kInProgressErr would promise a callback, but no operation is pending here.
    return err == kInProgressErr ? kFailureErr : err;
}

MgErr NCMulticastConnect(const NCAddr* local, OrNull<const uint32_t*> group, OrNull<const uint16_t*> ttl, uint32_t* cookie,
                         bool monitorThread)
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

// The send is tried at once and its result returned directly. So the callback is never called, and
// timeoutMs is only checked for its range.
MgErr NCWriteTo(uint32_t cookie, const void* buf, int32_t count, int32_t timeoutMs, OrNull<NCCallback>, uint32_t, const NCAddr* to)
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

// Shared by ReadFrom, for the first try, and ContinueRead, once the socket is ready or the time is
// up. The result goes into the block's event, where a callback finds it.
MgErr ReceiveDatagram(NConnInfo& conn, NCParamBlock& block)
{
    SocketAddress from;
    const int32_t received = Persist(*conn.sock, [&] {
        return SocketReceive(conn.sock->GetFd(), block.datagram.buf, block.datagram.reqCount, &from);
    });
    if (received < 0) {
        const MgErr err = LastErr(conn);
        // That no datagram has arrived yet is normal while waiting, so it isn't logged.
        if (err != kInProgressErr)
            DBG_REPORT(kDPrintf, "NCReadFromLow: err = " << err << ", syserr = " << conn.sock->GetSockError());
        return err;
    }
    NCEvt::Peer& peer = block.event.peer;
    // Clearing the record also sets its kind to kIPAddr, which is 0.
    peer.addr = {};
    peer.addr.ip = from.ip;
    peer.addr.port = from.port;
    peer.actCount = received;
    return kNoErr;
}

static MgErr ReadFrom(uint32_t cookie, void* buf, int32_t* count, int32_t timeoutMs, OrNull<NCCallback> callback, uint32_t refcon, NCAddr* from,
                      const uint8_t* stopMark)
{
    // Zeroed first, so that the caller sees 0 bytes after an error and while the read is still
    // under way.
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
    block.stopMark = stopMark;
    // Tried before waiting: a datagram that is already there is returned directly, without a
    // callback.
    const MgErr err = ReceiveDatagram(*conn, block);
    if (err == kInProgressErr && timeoutMs)
        return WaitFor(*conn, conn->read, std::move(operation));
    // Only an immediate result is copied to the caller's variables. After a wait, count and sender
    // are found in the event alone.
    if (!err) {
        *count = block.event.peer.actCount;
        *from = block.event.peer.addr;
    }
    // Must follow the copying above, since `block` belongs to the operation, and needs the lock,
    // which guards the spares.
    KeepSpare(std::move(operation));
    // Reached with kInProgressErr only if timeoutMs is 0: nothing was there, and no callback will
    // follow.
    return err == kInProgressErr ? kNetTimeoutErr : err;
}

MgErr NCReadFrom(uint32_t conn, void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon, NCAddr* from,
                 OrNull<const uint8_t*> stopMarkToKeep)
{
    return Guarded<&ReadFrom, kErrorCode>(conn, bufToKeep, countInOut, timeoutMs, callback, refcon, from, stopMarkToKeep);
}
