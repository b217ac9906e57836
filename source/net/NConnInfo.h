// What the files of the connection layer share; nobody else includes it.
//
// One lock, gNCRights, guards all of it. Nothing waits under it: sockets never block, and callbacks run without it.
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

// An operation that somebody waits for. It belongs to its connection, and moves to the events when it is over: a result never needs
// memory that might be missing.
struct NCParamBlock {
    NCEvt event{};
    uint32_t conn = 0;
    NCCallback callback = nullptr;
    bool monitorThread = false;
    NCReadMode mode = kReadAll;
    NCEvt::Transfer datagram{};  // its event has no room for the buffer
    int32_t timeoutMs = -1;
    uint32_t deadline = 0;  // on the MilliSecs clock, with a limit above 0
    const uint8_t* stopMark = nullptr;  // of who waits; he is there until it is over. Null: nobody stops him
    bool isCutShort = false;  // there may be more at once: others had their turn
    NCParamBlock* next = nullptr;  // among the events, or the spares
};
using Operation = std::unique_ptr<NCParamBlock>;  // null: none

struct NCNewClient {
    uint32_t conn;
    NCAddr peer;
};

// Received and not yet delivered. What has been taken stays until it is half of all: many short lines cost no more than one long.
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
    void MakeRoom(size_t size) { m_bytes.reserve(size); }  // for PutBack while there is no rest, and for Append
    size_t Size() const { return m_bytes.size(); }
    void Append(std::string_view bytes) { m_bytes += bytes; }
    bool DropLast(size_t count)  // false: they have been taken
    {
        if (Rest().size() < count)
            return false;
        m_bytes.erase(m_bytes.size() - count);
        return true;
    }

private:
    static constexpr size_t kMostKept = 64 << 10;  // of room
    std::string m_bytes;
    size_t m_taken = 0;
};

enum NCKind : uint8_t { kStream, kConnecting, kListener, kDatagram };

// The message that is under way in one direction.
class MessageTrack {
public:
    void Follow(std::span<const uint8_t> bytes, const NCMessageKind& kind);
    bool IsBetween() const;  // two messages
    uint32_t Left() const;   // of the header or the body; never 0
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
    NCParamBlock next;         // behind the write that is under way, the rest of its message
    std::vector<Header> owed;  // answers that couldn't go out at once
    uint32_t mainTurn = 0;  // of the main thread, when the monitor last looked
};

struct NConnInfo {
    uint32_t cookie = 0;
    NCKind kind = kStream;
    bool monitorThread = false;
    bool receivesMulticast = false, sendsMulticast = false;
    bool isClosing = false;
    bool canRead = false, canWrite = false, hasNews = false;  // the monitor says so
    bool isDrained = false;  // who reads ahead has seen that there is no more: until something happens he needn't ask again
    bool keepsBytes = false;  // the socket's object may have more for the read, of which the system knows nothing
    NConnInfo* nextWithNews = nullptr;
    SocketAddress wanted;  // of a connect
    std::unique_ptr<JQSocket> sock;
    ReadAhead readAhead;
    Operation read;         // also the wait for a client
    Operation write;        // also the connect
    std::deque<NCNewClient> clients;
    MgErr acceptErr = kNoErr;
    std::unique_ptr<Conversation> talk;  // null: nobody stands in for the main thread
    std::optional<uint32_t> acceptAgain;  // a time: at once would fail the same way
    NCCleanUpProc cleanUpProc = nullptr;
    uint32_t cleanUpArg = 0;
};

struct NCSettings {  // ORDER NCTOKENS
    int32_t looksUpNames = 1, reuseAddress = 0, listenBacklog = 512, sendBuffer = -1, receiveBuffer = -1, sendChunk = -1;
};

extern constinit ThMutex gNCRights;
extern constinit CookieJar<NConnInfo*> gNCJar;
extern constinit NCSettings gNCSettings;

// All of these want the lock held, but the last three, which must not have it.

NConnInfo* FindConn(uint32_t conn);  // null: there is none
// Without a socket yet; null: no memory.
NConnInfo* NewConn(NCKind kind, bool monitorThread);
[[nodiscard]] MgErr OpenSocket(NConnInfo& conn);  // and registers it with the monitor
[[nodiscard]] MgErr TakeSocket(NConnInfo& conn, std::unique_ptr<JQSocket> socket);  // the same for one that is open
MgErr CloseConn(uint32_t conn);  // its operations end with kConnClosedErr

// With one operation, which has its own block. std::bad_alloc.
Operation NewOperation(const NConnInfo& conn, OrNull<NCCallback> callback, uint32_t refcon, int32_t timeoutMs);
void KeepSpare(OrNull<Operation> over);
void DropSpares();
// Lets an operation that could not finish at once wait in its place: kInProgressErr. Else it is gone, as its error says.
MgErr WaitFor(NConnInfo& conn, Operation& place, Operation operation);
void EndOperation(OrNull<Operation>& place, NCEventKind what, MgErr err);  // its callback is due; without one nothing happens

[[nodiscard]] MgErr WatchForClients(const NConnInfo& listener);
void HandleNetEvent(NConnInfo& conn);  // may close it
void LeaveToMainLoop(NConnInfo& conn);  // the same, on its thread
int32_t ReceiveBytes(NConnInfo& conn, uint8_t* to, int32_t size);  // as JQSocket's Recv
void StopStandingIn(const NConnInfo& conn);
// Each does what can be done now; kInProgressErr: more is wanted.
MgErr ReadSome(NConnInfo& conn, NCParamBlock& block);
MgErr WriteSome(NConnInfo& conn, NCParamBlock& block);
MgErr ReceiveDatagram(NConnInfo& conn, NCParamBlock& block);
// What a read whose time is up may not deliver is the next one's. kNetTimeoutErr, or kMemErr: bytes are lost.
MgErr GiveUpReading(NConnInfo& conn, NCParamBlock& block);

void NetLoopEvent(uint32_t conn, NotifyEvents events);  // the monitor calls it

// A stream of the main loop wants to read: whoever looks after those tells once when it can. kMemErr, kFailureErr.
[[nodiscard]] MgErr WatchForMain(const NConnInfo& conn);
void IgnoreForMain(uint32_t conn);
void NoteSeen(uint32_t conn);  // it can read, as the main loop's wait has seen

void NCProcessCallbacks(bool onlyMonitorThread);
bool NCOthersAreDue();  // while one runs
// Until no other thread runs one on the monitor's behalf. A callback that closes a connection itself doesn't wait, nor does a reset: the
// callback may want the data space that it has locked, and its clump goes on only afterwards.
void AwaitCallbacksOf(uint32_t conn);

// Interrupted calls are made again, but not for ever.
template <class Call> int32_t Persist(const JQSocket& socket, Call call)  // call() gives -1 after an error
{
    int32_t result = call();
    for (int tries = 25; result < 0 && socket.GetSockError() == EINTR && tries; --tries)
        result = call();
    return result;
}
