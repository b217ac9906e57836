// Network access of compiled programs. Each call has a record in the unit's data space, which the program's code lays
// out.
//
// If a call returns kInProgressErr, the clump waits. When the operation is over, its results are in the record and
// the clump returns to its run queue. Until then only the thread that finishes the operation may touch the record.
// When a program ends, the connections and listeners that it opened are closed.
#pragma once
#include "core/times/SplitTimer.h"
#include "exec/systems/QElement.h"
#include "net/NCAddr.h"
#include "net/NConn.h"
#include "text/strings/LString.h"

// Any mode but kReadAhead, which returns kArgErr.
using TCPReadMode = NCReadMode;

struct WaitRecord {
    QElement* clump;
    MgErr err;
    uint32_t conn;
};
struct TCPRecord {
    WaitRecord wait;
    union {
        LStrHandle* text;  // read
        int32_t* count;    // write
    };
};
struct TCPLookupRecord {
    WaitRecord wait;
    SplitTimer timer{0};
    const uint16_t* localPort;
    uint32_t* conn;
    LStrHandle address;
    uint16_t port, reserved;
};
struct ListenRecord {  // also used for datagram endpoints
    WaitRecord wait;
    uint32_t reserved;
    LStrHandle service;
};
struct TCPWaitRecord {
    WaitRecord wait;  // wait.conn is the new connection
    uint32_t* conn;  // may be null, like port and address
    uint16_t* port;
    LStrHandle* address;
    uint32_t listener;
    const int32_t* timeoutMs;  // null: no limit
    int32_t wantsName;
};
struct UDPOpenRecord {
    ListenRecord listen;
    SplitTimer timer{0};
    NCAddr local;
};
struct UDPMulticastRecord {
    NCAddr local;
    const uint32_t* group;  // group to join; null: the endpoint doesn't receive
    const uint16_t* ttl;  // null: the system's default
};
struct UDPReadRecord {
    LStrHandle* text;  // may be null, like port
    uint32_t* ip;  // may be null, like port
    uint16_t* port;
    MgErr err;
    QElement* clump;
};
struct UDPWriteRecord {
    WaitRecord wait;
    uint32_t host;
    uint32_t reserved;
    SplitTimer timer{0};
    NCAddr to;
    LStrHandle text;
    uint16_t port, reservedToo;
};

// A clump that is being stopped gets an error at once, as its record may be gone before the connection is open. If it waits nevertheless, and keeps
// its record, it adds its limit to kThoughStopped.
constexpr int32_t kThoughStopped = INT32_MIN, kLongestThoughStopped = 60'000;
MgErr TCPOpenConCover(WaitRecord* record, int32_t timeoutMs, OrNull<const uint16_t*> localPortOrAny, uint32_t port, uint32_t* conn,
                      OrNull<LStrHandle> address);
MgErr TCPOpenConCoverWithLookup(TCPLookupRecord* record, int32_t timeoutMs, OrNull<const uint16_t*> localPortOrAny, LStrHandle service,
                                uint32_t* conn, OrNull<LStrHandle> address);
MgErr TCPReadCover(uint32_t conn, int32_t size, int32_t timeoutMs, TCPRecord* record, TCPReadMode mode);
enum TCPWriteMode : int32_t { kWriteTextAlone = 0, kWriteLengthToo = 1 };
MgErr TCPWriteCover(uint32_t conn, OrNull<LStrHandle> text, int32_t timeoutMs, TCPRecord* record, TCPWriteMode mode);
MgErr TCPCreateListenCover(ListenRecord* record, int32_t timeoutMs, uint32_t portOrAny, OrNull<LStrHandle> service, OrNull<const uint32_t*> ip,
                           OrNull<uint32_t*> listener, OrNull<uint16_t*> boundPort);
MgErr TCPWaitListenCover(TCPWaitRecord* record);
MgErr TCPFinishWait(TCPWaitRecord* record);  // call when the clump continues
MgErr TCPCloseConCover(uint32_t conn);
MgErr UDPOpenCover(UDPOpenRecord* record, int32_t timeoutMs, OrNull<LStrHandle> service, uint32_t portOrAny, uint32_t* conn, OrNull<uint16_t*> boundPort);
MgErr UDPMOpenCover(UDPMulticastRecord* record, uint32_t* conn);
MgErr UDPReadCover(UDPReadRecord* record, uint32_t conn, int32_t size, int32_t timeoutMs);
MgErr UDPWriteCover(UDPWriteRecord* record, int32_t timeoutMs, OrNull<LStrHandle> text, uint32_t conn, uint32_t ip, uint32_t port);
MgErr UDPWriteCoverWithLookup(UDPWriteRecord* record, int32_t timeoutMs, OrNull<LStrHandle> text, uint32_t conn, uint32_t ip,
                              LStrHandle service);
