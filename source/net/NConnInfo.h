// Shared by the files of the connection layer; no other file includes it.
//
// One lock, gNCRights, guards everything here. No thread blocks while it holds the lock: sockets never block, and
// callbacks run without it.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/threads/ThMutex.h"
#include "net/JQSocket.h"
#include "net/NConn.h"
#include "net/SocketMonitor.h"
#include <array>
#include <cerrno>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// An operation that is under way. Its connection owns it, and when it is over it moves to the list of events. So no
// memory has to be allocated to report a result.
struct NCParamBlock {
    NCEvt event{};
    uint32_t conn = 0;
    NCCallback callback = nullptr;
    bool monitorThread = false;
    NCReadMode mode = kReadAll;
    NCEvt::Transfer datagram{};  // a datagram's event has no room for the buffer
    int32_t timeoutMs = -1;
    uint32_t deadline = 0;  // on the MilliSecs clock, if timeoutMs is above 0
    // Mark of the waiting caller, valid until the operation is over. Null: the caller can't be stopped.
    const uint8_t* stopMark = nullptr;
    bool isCutShort = false;  // this operation's turn is over, though more bytes may be ready
    NCParamBlock* next = nullptr;  // in the list of events, or of spares
};
using Operation = std::unique_ptr<NCParamBlock>;  // null if no operation is under way

struct NCNewClient {
    uint32_t conn;
    NCAddr peer;
};

// Bytes that were received and not yet delivered. Delivered bytes are only erased once they are half of the buffer:
// so many short lines cost no more than one long one.
class ReadAhead {
public:
    std::string_view Rest() const { return std::string_view(m_bytes).substr(m_taken); }
    void Take(size_t count)
    {
        m_taken += count;
        if (m_taken * 2 >= m_bytes.size())
            m_bytes.erase(0, std::exchange(m_taken, 0));
        if (m_bytes.empty() && m_bytes.capacity() > kMostKept)
            std::string().swap(m_bytes);
    }
    void PutBack(std::string_view bytes) { m_bytes.replace(0, std::exchange(m_taken, 0), bytes); }
    void MakeRoom(size_t size) { m_bytes.reserve(size); }  // call before PutBack when Rest is empty, and before Append
    size_t Size() const { return m_bytes.size(); }
    void Append(std::string_view bytes) { m_bytes += bytes; }
    bool DropLast(size_t count)  // returns false if they have been taken already
    {
        if (Rest().size() < count)
            return false;
        m_bytes.erase(m_bytes.size() - count);
        return true;
    }

private:
    static constexpr size_t kMostKept = 64 << 10;  // bytes of capacity
    std::string m_bytes;
    size_t m_taken = 0;
};

enum NCKind : uint8_t { kStream, kConnecting, kListener, kDatagram };

// Follows the message that is being read or written.
class MessageTrack {
public:
    void Follow(std::span<const uint8_t> bytes, const NCMessageKind& kind);
    bool IsBetween() const;  // true between two messages
    uint32_t Left() const;   // bytes left of the header or the body; never 0
    const std::array<uint8_t, NCMessageKind::kHeader>& Header() const { return m_header; }  // of the last message

private:
    std::array<uint8_t, NCMessageKind::kHeader> m_header = {};
    uint32_t m_headerSize = 0, m_bodyLeft = 0;
};

struct Conversation {
    using Header = std::array<uint8_t, NCMessageKind::kHeader>;
    explicit Conversation(const NCMessageKind& itsKind) : kind(itsKind) {}
    const NCMessageKind& kind;
    MessageTrack in, out;
    NCParamBlock next;         // sent after the current write: the rest of its message
    std::vector<Header> owed;  // answers that couldn't be sent at once
    uint32_t mainTurn = 0;  // the main thread's NCMainTurn when the monitor last looked
};

struct NConnInfo {
    uint32_t cookie = 0;
    NCKind kind = kStream;
    bool monitorThread = false;
    bool receivesMulticast = false, sendsMulticast = false;
    bool isClosing = false;
    bool canRead = false, canWrite = false, hasNews = false;  // set by the monitor
    bool isDrained = false;  // a read ahead has emptied the socket: no need to try again before the next event
    bool keepsBytes = false;  // the socket's object may hold received bytes that the system doesn't know of
    NConnInfo* nextWithNews = nullptr;
    SocketAddress wanted;  // address to connect to
    std::unique_ptr<JQSocket> sock;
    ReadAhead readAhead;
    Operation read;         // or the wait for a client
    Operation write;        // or the connect
    std::deque<NCNewClient> clients;
    MgErr acceptErr = kNoErr;
    std::unique_ptr<Conversation> talk;  // null unless NCStandIn was called
    std::optional<uint32_t> acceptAgain;  // when to accept again, after an error that would recur at once
    NCCleanUpProc cleanUpProc = nullptr;
    uint32_t cleanUpArg = 0;
};

struct NCSettings {  // ORDER NCTOKENS
    int32_t looksUpNames = 1, reuseAddress = 0, listenBacklog = 512, sendBuffer = -1, receiveBuffer = -1, sendChunk = -1;
};

extern constinit ThMutex gNCRights;
extern constinit CookieJar<NConnInfo*> gNCJar;
extern constinit NCSettings gNCSettings;

// Call with gNCRights held, but NCProcessCallbacks, NCOthersAreDue and AwaitCallbacksOf without it.

NConnInfo* FindConn(uint32_t conn);  // null if there is none
// Makes a connection that has no socket yet. Returns null if there is no memory.
NConnInfo* NewConn(NCKind kind, bool monitorThread);
[[nodiscard]] MgErr OpenSocket(NConnInfo& conn);  // also registers it with the monitor
[[nodiscard]] MgErr TakeSocket(NConnInfo& conn, std::unique_ptr<JQSocket> socket);  // for an open socket
MgErr CloseConn(uint32_t conn);  // its operations end with kConnClosedErr

// Makes an operation with its own NCParamBlock. Throws std::bad_alloc.
Operation NewOperation(const NConnInfo& conn, OrNull<NCCallback> callback, uint32_t refcon, int32_t timeoutMs);
void KeepSpare(OrNull<Operation> over);
void DropSpares();
// Puts an operation that couldn't finish at once into its place, where it waits, and returns kInProgressErr. After
// any other error the operation is deleted.
MgErr WaitFor(NConnInfo& conn, Operation& place, Operation operation);
// Queues the operation's callback. Does nothing if no operation is under way.
void EndOperation(OrNull<Operation>& place, NCEventKind what, MgErr err);

[[nodiscard]] MgErr WatchForClients(const NConnInfo& listener);
void HandleNetEvent(NConnInfo& conn);  // may close the connection
void LeaveToMainLoop(NConnInfo& conn);  // lets the main loop's thread handle the connection's events
int32_t ReceiveBytes(NConnInfo& conn, uint8_t* to, int32_t size);  // returns what JQSocket::Recv returns
void StopStandingIn(const NConnInfo& conn);
// These three do what is possible without waiting, and return kInProgressErr if the operation isn't complete.
MgErr ReadSome(NConnInfo& conn, NCParamBlock& block);
MgErr WriteSome(NConnInfo& conn, NCParamBlock& block);
MgErr ReceiveDatagram(NConnInfo& conn, NCParamBlock& block);
// Ends a read whose time is up. Bytes that it may not deliver are kept for the next read. Returns kNetTimeoutErr, or
// kMemErr if bytes were lost.
MgErr GiveUpReading(NConnInfo& conn, NCParamBlock& block);

void NetLoopEvent(uint32_t conn, NotifyEvents events);  // called by the monitor

// Watches a stream of the main loop, and reports once when it can be read. Returns kMemErr or kFailureErr.
[[nodiscard]] MgErr WatchForMain(const NConnInfo& conn);
void IgnoreForMain(uint32_t conn);
void NoteSeen(uint32_t conn);  // the main loop's wait has seen that it can be read

void NCProcessCallbacks(bool onlyMonitorThread);
bool NCOthersAreDue();  // call from a callback: returns true if other callbacks are due
// Waits until no other thread runs a callback of this connection on the monitor's behalf. Doesn't wait if it is
// called from a callback, or during a reset: the callback may need the data space that the reset has locked, and the
// clump that has to release it only continues afterwards.
void AwaitCallbacksOf(uint32_t conn);

// Repeats a system call that was interrupted, at most 25 times.
template <class Call> int32_t Persist(const JQSocket& socket, Call call)  // call() returns -1 after an error
{
    int32_t result = call();
    for (int tries = 25; result < 0 && socket.GetSockError() == EINTR && tries; --tries)
        result = call();
    return result;
}
