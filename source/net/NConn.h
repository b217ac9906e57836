// Connections whose operations never block. Each connection has a number. An operation either finishes at once and
// returns its result, or returns kInProgressErr: then its callback is called exactly once, with the matching event.
// If the connection is closed meanwhile, the event has kConnClosedErr.
//
// Any thread may call any function here, also from a callback: no lock is held while a callback runs. Callbacks run
// on the main loop's thread. For connections made with monitorThread they run on the socket monitor's thread, which
// all connections share, so they must be short. Callbacks caused by closing a connection run on the thread that
// closes it.
//
// Limits are in milliseconds: -1 waits without limit, 0 doesn't wait, and smaller numbers are refused. An operation
// returns kArgErr if the connection is closed or of the wrong kind, and kConnBusyErr if the same operation is under
// way already.
//
// A caller that waits can be stopped, as the clumps of a unit are. To stop it, set its stop mark to 1, then call
// NCEndStoppedWaits. If the mark is set before the wait begins, the wait ends at once. A null mark: the caller can't
// be stopped.
#pragma once
#include "core/ServiceRegistry.h"
#include "net/NCAddr.h"
#include "platform/OutsideApi.h"
#include <memory>
#include <span>

struct NCEvt;
// Has the type of an NCCallback. May be null only if timeoutMs is 0.
using WaitCallback = void (*)(NCEvt* event, uint32_t conn);

class JQSocket;

enum NCEventKind : uint32_t { kNCConnected = 1, kNCAccepted, kNCRead, kNCWritten, kNCReadFrom };

struct NCEvt {
    NCEventKind what;
    MgErr err;
    uint32_t refcon;  // passed through for the caller
    struct Transfer {  // kNCRead, kNCWritten
        int32_t reqCount, actCount;
        void* buf;
    };
    struct Peer {  // kNCAccepted, kNCReadFrom
        NCAddr addr;
        union {
            uint32_t newConn;
            int32_t actCount;
        };
    };
    union {
        Transfer transfer;
        Peer peer;
    };
};
using NCCallback = void (*)(NCEvt* event, uint32_t conn);

// What a read waits for. Bytes that it doesn't deliver are kept for the next read.
enum NCReadMode : uint32_t {
    kReadAll,        // all bytes; when the limit is over, those that have arrived
    kReadAllOrNone,  // all bytes; when the limit is over, none
    kReadLine,       // up to CR LF, or all bytes; when the limit is over, none
    kReadSome,       // what has arrived, at least one byte
    kReadAhead,      // as kReadAll, for callers that read everything: may fetch later bytes in the same system call
};

// The caller keeps the buffer, which must stay valid until the operation is over. *countInOut is the number of bytes
// wanted, and afterwards the number transferred.
MgErr NCReadTimed(uint32_t conn, void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon,
                  NCReadMode mode, OrNull<const uint8_t*> stopMarkToKeep = nullptr);
MgErr NCWriteTimed(uint32_t conn, const void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon,
                   OrNull<const uint8_t*> stopMarkToKeep = nullptr);

[[nodiscard]] MgErr NCCreateListenerLow(const NCAddr* addr, uint32_t* conn, bool monitorThread, OrNull<uint16_t*> port);
// Waits for the next client. Returns kAddressInUseErr if another call waits on this listener already. Callbacks of
// the new connection run on the same thread as the listener's.
[[nodiscard]] MgErr NCWaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint32_t refcon, uint32_t* newConn,
                                   NCAddr* peer, OrNull<const uint8_t*> stopMarkToKeep = nullptr);
// Opens a connection, or without a remote address a datagram endpoint at the local one. *conn is valid at once; if
// connecting fails, the connection is closed.
[[nodiscard]] MgErr NCConnectLow(OrNull<const NCAddr*> local, OrNull<const NCAddr*> remote, OrNull<WaitCallback> callback, uint32_t refcon,
                                 int32_t timeoutMs, uint32_t* conn, uint32_t reserved, OrNull<uint16_t*> port, bool monitorThread);
// Takes over an open socket.
[[nodiscard]] MgErr NCAdoptSocket(std::unique_ptr<JQSocket> socket, uint32_t* conn);
MgErr NCClose(uint32_t conn);
// Ends the waits on this connection whose stop mark is set, as if their time were up. Their callbacks run later on
// another thread, so the caller may hold any lock.
MgErr NCEndStoppedWaits(uint32_t conn);

// Opens a datagram endpoint: for receiving if a group to join is given, for sending if a time to live (ttl) is given,
// and for sending if neither is. Operations that don't suit the endpoint return an error such as kReceiveOnlyErr.
[[nodiscard]] MgErr NCMulticastConnect(const NCAddr* local, OrNull<const uint32_t*> group, OrNull<const uint16_t*> ttl,
                                       uint32_t* conn, bool monitorThread);  // group: 224.0.0.0 to 239.255.255.255
MgErr NCWriteTo(uint32_t conn, const void* buf, int32_t count, int32_t timeoutMs, OrNull<NCCallback> callback, uint32_t refcon, const NCAddr* to);
MgErr NCReadFrom(uint32_t conn, void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon, NCAddr* from,
                 OrNull<const uint8_t*> stopMarkToKeep = nullptr);

// A protocol whose messages have a header that tells how many bytes (the body) follow.
struct NCMessageKind {
    static constexpr uint32_t kHeader = 16;
    uint32_t (*bodySize)(const uint8_t* header);
    // Turns the header of a message without a body into its answer. Returns false if only the main thread can answer
    // it.
    bool (*answers)(uint8_t* header);
};
// While the main thread is busy for long, the socket monitor answers such messages in its place, within two seconds.
// Call before anything is read or written; `kindToKeep` must stay valid.
MgErr NCStandIn(uint32_t conn, const NCMessageKind& kindToKeep);
// Leaves the rest of a message, behind the write under way, to the socket monitor, which also sends it while it stands in for the main
// thread: answers can't be sent in the middle of a message. The bytes must stay valid until NCTakeRest or the end of the connection.
// Returns false if NCStandIn wasn't called.
bool NCLeaveRest(uint32_t conn, std::span<const uint8_t> restToKeep);
uint32_t NCTakeRest(uint32_t conn);  // takes the rest back; returns how many of its bytes have been sent

using NCCleanUpProc = void (*)(uint32_t arg);
// Sets a procedure that NCClose calls before the connection ends. Returns kFailureErr if the connection has one
// already.
[[nodiscard]] MgErr NCSetConnCleanUpCallBack(uint32_t conn, NCCleanUpProc proc, uint32_t refcon);
// kNCPeerTimeout: after so many milliseconds without a sign of life, or without taking any bytes, the peer counts as
// disconnected.
// kNCMostUnsent: the system's buffer takes at most so many bytes that haven't been sent yet.
enum NCOption : uint32_t { kNCNoDelay, kNCPeerTimeout, kNCMostUnsent, kNCOptions };
[[nodiscard]] MgErr NCSetOption(uint32_t conn, NCOption option, const int32_t* value);  // a truth value, milliseconds or bytes
CPP_API MgErr NCGetRawNetObject(uint32_t conn, int32_t* fd);
bool NCIsValidConnection(uint32_t conn);

// For the other files of this layer. The first call initialises the layer.
[[nodiscard]] MgErr NCInit();
bool NCLooksUpNames();

IServiceObject* ConnectionManagerService();
