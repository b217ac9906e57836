// Peers take an engine for dead if it sends nothing for long. So the monitor stands in for the main thread while that is busy: it reads
// ahead, answers messages that need no other code, and finishes sending what the main thread has begun, so that no other message gets in
// between.
#include "core/Guarded.h"
#include "core/times/Clock.h"
#include "net/MainWait.h"
#include "net/NConnInfo.h"
#include "net/SocketMonitor.h"
#include <algorithm>
#include <vector>

// -- How far a message has come

bool MessageTrack::IsBetween() const { return !m_headerSize || (m_headerSize == NCMessageKind::kHeader && !m_bodyLeft); }

uint32_t MessageTrack::Left() const
{
    return IsBetween() ? NCMessageKind::kHeader : m_bodyLeft ? m_bodyLeft : NCMessageKind::kHeader - m_headerSize;
}

void MessageTrack::Follow(std::span<const uint8_t> bytes, const NCMessageKind& kind)
{
    while (!bytes.empty()) {
        const size_t part = std::min<size_t>(bytes.size(), Left());
        if (IsBetween())
            m_headerSize = 0;
        if (m_bodyLeft) {
            m_bodyLeft -= uint32_t(part);
        } else {
            std::copy_n(bytes.begin(), part, m_header.begin() + m_headerSize);
            m_headerSize += uint32_t(part);
            m_bodyLeft = m_headerSize == NCMessageKind::kHeader ? kind.bodySize(m_header.data()) : 0;
        }
        bytes = bytes.subspan(part);
    }
}

// -- Messages that arrive meanwhile

static bool HasMore(const NCParamBlock& write) { return write.event.transfer.actCount < write.event.transfer.reqCount; }
static bool HasMoreToSay(const NConnInfo& conn) { return (conn.write && HasMore(*conn.write)) || HasMore(conn.talk->next); }

static bool Says(NConnInfo& conn, std::span<const uint8_t> answer)
{
    std::vector<SocketWait> socket{{.fd = conn.sock->GetFd(), .read = false, .write = true}};
    if (HasMoreToSay(conn) || !conn.talk->out.IsBetween() || SocketsWait(socket, 0) <= 0 || !socket[0].canWrite)
        return false;
    const int32_t sent = conn.sock->Send(answer.data(), int32_t(answer.size()));
    if (sent > 0)
        conn.talk->out.Follow(answer.first(size_t(sent)), conn.talk->kind);
    // The socket has room for far more than an answer; if part is missing, the connection is broken, and the main thread notices.
    return sent == int32_t(answer.size());
}

// Answers the latest message if it is a simple one, and removes it, so that the main thread doesn't see it. If the answer can't be sent
// now, it is sent later, and the main thread answers the message once more.
static void AnswerIfSimple(NConnInfo& conn)
{
    Conversation::Header header = conn.talk->in.Header();
    if (!conn.talk->in.IsBetween() || !conn.talk->kind.answers(header.data()))
        return;
    if (Says(conn, header))
        (void)conn.readAhead.DropLast(header.size());
    else
        conn.talk->owed.push_back(header);
}

static MgErr ReadAheadOf(NConnInfo& conn)
{
    constexpr size_t kMost = 1 << 20;
    uint8_t bytes[4096];
    size_t come = 0;  // counts answered messages, too, so that a peer that sends pings without end doesn't keep the lock
    while (come < kMost && conn.readAhead.Rest().size() < kMost) {
        conn.readAhead.MakeRoom(conn.readAhead.Size() + sizeof bytes);
        const int32_t received = ReceiveBytes(conn, bytes, int32_t(std::min<size_t>(conn.talk->in.Left(), sizeof bytes)));
        if (received <= 0)
            break;
        come += size_t(received);
        conn.readAhead.Append({reinterpret_cast<const char*>(bytes), size_t(received)});
        AnswerIfSimple(conn);
    }
    if (come) {
        conn.keepsBytes = true;
        LeaveToMainLoop(conn);
    }
    return kNoErr;
}

static void StandIn(uint32_t cookie, NotifyEvents);

// Continues to send what the main thread has begun, then the answers that are still owed. The main thread handles the results of its own
// messages.
static MgErr GoOnSaying(NConnInfo& conn)
{
    for (NCParamBlock* const write : {conn.write.get(), &conn.talk->next})
        if (write && HasMore(*write))
            if (const MgErr err = WriteSome(conn, *write))
                return err == kInProgressErr ? ChangeNotify(StandIn, conn.cookie, kWatchWrite) : err;
    std::vector<Conversation::Header>& owed = conn.talk->owed;
    owed.erase(owed.begin(), std::ranges::find_if(owed, [&](const Conversation::Header& answer) { return !Says(conn, answer); }));
    return kNoErr;
}

static MgErr TalkFor(NConnInfo& conn)
{
    const MgErr err = GoOnSaying(conn);
    const MgErr readErr = ReadAheadOf(conn);
    return err ? err : readErr;
}

static void StandIn(uint32_t cookie, NotifyEvents)
{
    constexpr uint32_t kEveryMs = 1000;
    ThMutexHolder lock(gNCRights);
    NConnInfo* const conn = FindConn(cookie);
    if (!conn)
        return;
    const uint32_t turn = NCMainTurn(), before = std::exchange(conn->talk->mainTurn, turn);
    if (turn && turn == before)
        (void)Guarded<&TalkFor, kErrorCode>(*conn);  // if memory is short, the main thread does the work later
    else
        conn->talk->owed.clear();  // the main thread answers these messages itself
    (void)NotifyAt(StandIn, cookie, MilliSecs() + kEveryMs);
}

void StopStandingIn(const NConnInfo& conn)
{
    if (conn.talk)
        StopNotify(StandIn, conn.cookie);
}

static MgErr BeginToStandIn(uint32_t cookie, const NCMessageKind& kind)
{
    ThMutexHolder lock(gNCRights);
    NConnInfo* const conn = FindConn(cookie);
    if (!conn || conn->talk)
        return kArgErr;
    conn->talk = std::make_unique<Conversation>(kind);
    const MgErr err = StartNotify(conn->sock->GetFd(), StandIn, cookie);
    return err ? err : NotifyAt(StandIn, cookie, MilliSecs());
}

MgErr NCStandIn(uint32_t conn, const NCMessageKind& kindToKeep) { return Guarded<&BeginToStandIn, kErrorCode>(conn, kindToKeep); }

bool NCLeaveRest(uint32_t cookie, std::span<const uint8_t> restToKeep)
{
    ThMutexHolder lock(gNCRights);
    NConnInfo* const conn = FindConn(cookie);
    if (!conn || !conn->talk)
        return false;
    conn->talk->next.event.transfer = {int32_t(restToKeep.size()), 0, const_cast<uint8_t*>(restToKeep.data())};
    return true;
}

uint32_t NCTakeRest(uint32_t cookie)
{
    ThMutexHolder lock(gNCRights);
    NConnInfo* const conn = FindConn(cookie);
    return conn && conn->talk ? uint32_t(std::exchange(conn->talk->next.event.transfer, {}).actCount) : 0;
}
