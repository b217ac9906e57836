// Connections that never make their callers wait. Each has a number. An operation finishes at once and gives its result, or
// gives kInProgressErr: then its callback is called exactly once, with the matching event, also when the connection is closed
// meanwhile (kConnClosedErr).
//
// Any thread may call anything here, also out of a callback: no lock is held while one runs. Callbacks run on the main loop's
// thread, and for connections made with monitorThread on the socket monitor's, which all connections share: be short there. Those
// that a close brings about run on the thread that closes.
//
// A limit is in milliseconds: -1 for none, 0 for not to wait, and below -1 it is refused. Operations that are none of the
// connection's kind, or whose connection is gone, give kArgErr; one that is under way already, kConnBusyErr.
//
// Who waits may be stopped, as the clumps of a unit are. Who stops him sets his mark to 1, and then calls NCEndStoppedWaits; with a mark that was
// set before, a wait ends as soon as it has begun. Null: nobody does.
#pragma once
#include "core/ServiceRegistry.h"
#include "net/NCAddr.h"
#include "platform/OutsideApi.h"
#include <memory>
#include <span>

struct NCEvt;
// An NCCallback. Null only where timeoutMs is 0.
using WaitCallback = void (*)(NCEvt* event, uint32_t conn);

class JQSocket;

enum NCEventKind : uint32_t { kNCConnected = 1, kNCAccepted, kNCRead, kNCWritten, kNCReadFrom };

struct NCEvt {
    NCEventKind what;
    MgErr err;
    uint32_t refcon;  // the caller's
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

// What a read waits for. Bytes that it doesn't deliver are the next read's.
enum NCReadMode : uint32_t {
    kReadAll,        // all bytes; after the limit, those that have come
    kReadAllOrNone,  // all bytes; after the limit, none
    kReadLine,       // up to CR LF, or all bytes; after the limit, none
    kReadSome,       // what there is, at least one byte
    kReadAhead,      // as kReadAll, for who reads all that comes: the same call of the system may fetch what follows
};

// The bytes stay the caller's until the operation is over. *countInOut: how many are wanted; then, how many there were.
MgErr NCReadTimed(uint32_t conn, void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon,
                  NCReadMode mode, OrNull<const uint8_t*> stopMarkToKeep = nullptr);
MgErr NCWriteTimed(uint32_t conn, const void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon,
                   OrNull<const uint8_t*> stopMarkToKeep = nullptr);

[[nodiscard]] MgErr NCCreateListenerLow(const NCAddr* addr, uint32_t* conn, bool monitorThread, OrNull<uint16_t*> port);
// The next client. kAddressInUseErr: somebody waits for it already. A new connection is handled where its listener is.
[[nodiscard]] MgErr NCWaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint32_t refcon, uint32_t* newConn,
                                   NCAddr* peer, OrNull<const uint8_t*> stopMarkToKeep = nullptr);
// Without a remote address, a datagram endpoint on the local one. *conn is valid at once; a connect that fails closes it.
[[nodiscard]] MgErr NCConnectLow(OrNull<const NCAddr*> local, OrNull<const NCAddr*> remote, OrNull<WaitCallback> callback, uint32_t refcon,
                                 int32_t timeoutMs, uint32_t* conn, uint32_t reserved, OrNull<uint16_t*> port, bool monitorThread);
// For an open connection that somebody else made.
[[nodiscard]] MgErr NCAdoptSocket(std::unique_ptr<JQSocket> socket, uint32_t* conn);
MgErr NCClose(uint32_t conn);
// Whoever waits there and is being stopped goes on, as if his time were up. His callback is left to others, so any lock may be held.
MgErr NCEndStoppedWaits(uint32_t conn);

// Datagrams. A group to join makes an endpoint that receives, a time to live one that sends; without either it sends. The
// error codes say what such an endpoint refuses.
[[nodiscard]] MgErr NCMulticastConnect(const NCAddr* local, OrNull<const uint32_t*> group, OrNull<const uint16_t*> ttl,
                                       uint32_t* conn, bool monitorThread);  // group: 224.0.0.0 to 239.255.255.255
MgErr NCWriteTo(uint32_t conn, const void* buf, int32_t count, int32_t timeoutMs, OrNull<NCCallback> callback, uint32_t refcon, const NCAddr* to);
MgErr NCReadFrom(uint32_t conn, void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon, NCAddr* from,
                 OrNull<const uint8_t*> stopMarkToKeep = nullptr);

// A protocol whose messages are a header and as many bytes as that says.
struct NCMessageKind {
    static constexpr uint32_t kHeader = 16;
    uint32_t (*bodySize)(const uint8_t* header);
    bool (*answers)(uint8_t* header);  // a message without a body that anybody can answer: it becomes the answer
};
// While the main thread does something long, such messages are answered all the same, within two seconds. Before anything is read or
// written; the kind stays.
MgErr NCStandIn(uint32_t conn, const NCMessageKind& kindToKeep);
// They can't come in between: so who stands in also sends the rest of a message, which is behind the write under way. It stays where it is
// until NCTakeRest, or the connection's end. False: nobody stands in.
bool NCLeaveRest(uint32_t conn, std::span<const uint8_t> restToKeep);
uint32_t NCTakeRest(uint32_t conn);  // how much of it has gone

using NCCleanUpProc = void (*)(uint32_t arg);
// Called by NCClose before the connection ends. There is room for one: kFailureErr.
[[nodiscard]] MgErr NCSetConnCleanUpCallBack(uint32_t conn, NCCleanUpProc proc, uint32_t refcon);
// kNCPeerTimeout: the milliseconds after which a peer who gives no signs of life any more, or takes nothing, is gone.
// kNCMostUnsent: how many bytes at most the system takes before the line does.
enum NCOption : uint32_t { kNCNoDelay, kNCPeerTimeout, kNCMostUnsent, kNCOptions };
[[nodiscard]] MgErr NCSetOption(uint32_t conn, NCOption option, const int32_t* value);  // a truth value, milliseconds or bytes
OUTSIDE_API MgErr NCGetRawNetObject(uint32_t conn, int32_t* fd);
bool NCIsValidConnection(uint32_t conn);

// The rest of the layer asks these. The first call sets it up.
[[nodiscard]] MgErr NCInit();
bool NCLooksUpNames();

IServiceObject* ConnectionManagerService();
