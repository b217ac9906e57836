#include "net/MessageConnection.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/threads/Lock.h"
#include "core/threads/ThThread.h"
#include "core/times/Clock.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/MemoryFullInfo.h"
#include "exec/interfaces/IJQManager.h"
#include "net/DbgFmtAddr.h"
#include "net/NConn.h"
#include <algorithm>

// -- Calls of the main loop. Each connection has a link for the list of calls, so that a call needs no memory

static constinit Lock<"gCallsLock"> gCallsLock;
static constinit MessageConnection *gFirstCall = nullptr, *gLastCall = nullptr;
static constinit std::atomic<int32_t> gCalls = 0;  // changed only with the lock held
static constinit int32_t gPosts = 0;               // number of posted ListenNow calls; used only on the main loop's thread

// Reads the count without the lock: a thread that adds a call triggers the main loop afterwards, which then checks again.
static int32_t Calls() { return gCalls.load(std::memory_order_relaxed); }

void MessageConnection::Call()
{
    {
        const std::lock_guard lock(gCallsLock);
        if (m_heldByCall)
            return;
        m_heldByCall = shared_from_this();
        (gFirstCall ? gLastCall->m_nextCall : gFirstCall) = this;
        gLastCall = this;
        ++gCalls;
    }
    if (!ThIsStartUpThread())  // on its own thread the main loop checks for calls before it waits
        Component<IJQManager>::Get().TriggerBGAppTasks();
}

bool MessageConnection::AnyCalls() { return Calls() || gPosts; }

// Serves the connections that have calls. Calls that are added meanwhile wait for the next turn. A message may run event loops of its own,
// which serve the remaining connections.
void MessageConnection::ServeCalls()
{
    const auto takeFirst = [](int32_t* left) {
        const std::lock_guard lock(gCallsLock);
        *left = std::min(*left, Calls());
        if (!*left)
            return std::shared_ptr<MessageConnection>();
        --*left, --gCalls;
        MessageConnection* const first = gFirstCall;
        gFirstCall = std::exchange(first->m_nextCall, nullptr);
        return std::move(first->m_heldByCall);
    };
    if (!Calls())
        return;
    int32_t left = INT32_MAX;
    while (const auto connection = takeFirst(&left))
        connection->Serve();
}

void MessageConnection::Serve()
{
    const MgErr why = m_endsWith.exchange(kNoErr);
    if (why && IsOpen())
        return End(why);
    WriteOn();
    ReadOn();
}

bool MessageConnection::GoOnTo(Stage stage)
{
    Stage now = m_stage;
    while (now < stage)
        if (m_stage.compare_exchange_weak(now, stage))
            return true;
    return false;
}

void MessageConnection::OpenWith(uint32_t socketOrNone)
{
    m_socket = socketOrNone;
    if (!socketOrNone)
        return;
    (void)GoOnTo(kTalks);
    const AlwaysLogged event;
    DBG_REPORT(kDPrintf, DbgFmtAddr(Peer()) << " is connected");
}

void MessageConnection::EndSoon(MgErr why)
{
    m_endsWith = why;
    Call();
}

// Ends the connection if a step fails: the peer might wait for the result, and no further event would continue reading or writing.
template <class Work> void MessageConnection::OrEnd(Work work)
{
    if (const MgErr err = CodeOf(work))
        EndSoon(err);
}

MgErr MessageConnection::CloseSocket()
{
    (void)GoOnTo(kIsClosed);
    if (m_heldByPost)
        gPosts -= PurgeWork<ListenNow>(this);
    m_heldByPost = nullptr;
    if (m_socket) {
        const AlwaysLogged event;
        DBG_REPORT(kDPrintf, DbgFmtAddr(Peer()) << " is disconnected");
    }
    return Connection::CloseSocket();
}

void MessageConnection::WatchPeer() const
{
    constexpr int32_t kPatienceMs = 120000;
    if (const MgErr err = NCSetOption(m_socket, kNCPeerTimeout, &kPatienceMs))
        DBG_REPORT(kDPrintf, "The engine won't notice if this connection breaks, err=" << err);
}

void MessageConnection::SendLatestValues() const
{
    constexpr int32_t kSentSoon = 4 << 10;
    if (const MgErr err = NCSetOption(m_socket, kNCMostUnsent, &kSentSoon))
        DBG_REPORT(kDPrintf, DbgFmtAddr(Peer()) << " will get old values if its line is slow, err=" << err);
}

// -- Writing. A long message is sent in parts, each of which shows that the peer still reads

MgErr MessageConnection::Send(std::unique_ptr<ConnWriteQueElm> message, ConnWriteQueue::Options options, OrNull<bool*> added)
{
    constexpr int32_t kMostMessages = 65536;  // running units produce messages faster than the peer reads them
    if (m_stage >= kIsMute)
        return kConnClosedErr;
    if (Queue().Count() >= kMostMessages) {
        EndSoon(kMemErr);
        return kMemErr;
    }
    Queue().Enqueue(std::move(message), options, added);
    // Pairs with the fence in HasMoreToWrite: either this thread sees that writing has ended, or the writer sees the new message.
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (!IsWriting())  // otherwise the message is sent when the current write ends
        Call();
    return kNoErr;
}

constexpr uint32_t kPartSize = 64 << 10;

bool MessageConnection::HasMoreToWrite()
{
    std::atomic_thread_fence(std::memory_order_seq_cst);
    while (!m_current && !Queue().IsEmpty() && CanSend() && (m_current = Queue().Dequeue(!TakesAll()))) {
        if (const MgErr err = CodeOf([&] { m_unsent = PacketOf(*m_current); }))
            EndSoon(err);  // the peer might wait for this message for ever
        if (m_unsent.empty() || !IsOpen()) {
            m_unsent = {};
            m_current = nullptr;
        }
    }
    return !m_unsent.empty() && CanSend() && !IsWriting();
}

void MessageConnection::WriteOn()
{
    constexpr size_t kBytesInARow = 1 << 20;  // limits the time for a peer that reads fast, so that other events don't wait
    if (!m_isRestLeft && !HasMoreToWrite())
        return;
    auto held = shared_from_this();
    if (m_isRestLeft && !m_writing) {
        TakeRest();
        if (m_unsent.empty())
            MessageDone(kNoErr);
    }
    for (size_t bytes = 0; HasMoreToWrite();) {
        if (bytes >= kBytesInARow) {
            LeaveRest(m_unsent);
            return Call();
        }
        const auto part = m_unsent.first(std::min<size_t>(m_unsent.size(), kPartSize));
        bytes += part.size();
        m_writing = true;
        auto count = int32_t(part.size());
        const MgErr err = NCWriteTimed(m_socket, part.data(), &count, TimeLeftToWrite(), Callback<&MessageConnection::WriteDone>,
                                       reinterpret_cast<uint32_t>(this));
        if (err == kInProgressErr) {
            LeaveRest(m_unsent.subspan(part.size()));
            m_heldByWrite = std::move(held);
            return;
        }
        WriteDone(err);
    }
}

void MessageConnection::LeaveRest(std::span<const uint8_t> restToKeep) { m_isRestLeft = !restToKeep.empty() && NCLeaveRest(m_socket, restToKeep); }

void MessageConnection::TakeRest()
{
    if (std::exchange(m_isRestLeft, false))
        m_unsent = m_unsent.subspan(NCTakeRest(m_socket));
}

// Called when a write ends. An error doesn't close the connection at once: the next read will fail as well, and may deliver data before.
// Only if memory or time was short does the read not notice, so the connection is ended.
void MessageConnection::WriteDone(MgErr err)
{
    const auto held = std::move(m_heldByWrite);
    m_writing = false;
    m_unsent = m_unsent.subspan(std::min<size_t>(m_unsent.size(), kPartSize));
    TakeRest();
    if (err)
        m_unsent = {};
    if (!err && IsOpen())
        OrEnd([&] { HasWritten(); });
    if (m_unsent.empty() || !IsOpen())
        MessageDone(err);
}

void MessageConnection::MessageDone(MgErr err)
{
    const auto written = std::move(m_current);
    if (!IsOpen())
        return;
    if (!err)
        return OrEnd([&] { HasSent(*written); });
    (void)GoOnTo(kIsMute);
    Queue().RemoveIf([](const ConnWriteQueElm&) { return true; });
    MMShowMemFullInfo(kMemFullGeneral);  // shown only if the write failed for lack of memory
    if (err == kMemErr || err == kNetTimeoutErr)
        End(err);
}

template <auto kDone> void MessageConnection::Callback(NCEvt* event, uint32_t)
{
    const auto connection = reinterpret_cast<MessageConnection*>(event->refcon)->shared_from_this();
    (connection.get()->*kDone)(event->err);
    connection->WriteOn();
    connection->ReadOn();  // reading may have been held back while answers waited
}

// -- Reading. Each step sets what is to be read next, and the loop in ReadOn reads it, so that many messages at once need no deep stack

void MessageConnection::Listen()
{
    ExpectHeader();
    ReadOn();
}

void MessageConnection::ListenNow(MessageConnection* waiting)
{
    --gPosts;
    const auto connection = std::move(waiting->m_heldByPost);
    connection->Listen();
}

void MessageConnection::ListenLater()
{
    if (!IsOpen() || m_heldByPost)
        return;
    m_heldByPost = shared_from_this();
    ++gPosts;
    if (const MgErr err = PostWork<ListenNow>({}, this)) {
        m_heldByPost = nullptr;
        --gPosts;
        EndSoon(err);
    }
}

void MessageConnection::Expect(std::span<uint8_t> placeToKeep, Step next)
{
    m_expected = placeToKeep;
    m_next = next;
}

void MessageConnection::ExpectHeader()
{
    if (IsOpen() && !m_next)
        Expect(HeaderPlace(), &MessageConnection::TakeHeader);
}

// Returns whether reading has to pause because many or large answers wait for a client that doesn't read them. Only servers pause: if both
// sides did, two engines could wait for each other. The limits leave room for clients that read nothing until they have asked for all.
bool MessageConnection::IsHeldBack()
{
    constexpr int32_t kManyMessages = 256;
    constexpr uint32_t kManyBytes = 64 << 20;
    return IsServer() && (IsWriting() || !m_unsent.empty()) && (Queue().Count() > kManyMessages || Queue().Bytes() > kManyBytes);
}

void MessageConnection::ReadOn()
{
    // Limits for one turn, so that a peer that sends much, or asks for slow work, doesn't keep others waiting.
    constexpr int32_t kReadsInARow = 64;
    constexpr uint32_t kMsInARow = 5;
    if (!m_next || m_reading)
        return;
    auto held = shared_from_this();
    const uint32_t begin = MilliSecs();
    size_t bytes = 0;
    for (int32_t reads = 0; m_next && !m_reading && IsOpen(); reads++) {
        if (IsHeldBack())
            return HasToRead();
        if (reads == kReadsInARow || bytes >= kPartSize || (reads && !IsInMessage() && MilliSecs() - begin >= kMsInARow))
            return Call();
        bytes += m_expected.size();
        m_reading = true;
        auto count = int32_t(m_expected.size());
        const MgErr err = NCReadTimed(m_socket, m_expected.data(), &count, TimeLeft(), Callback<&MessageConnection::ReadDone>,
                                      reinterpret_cast<uint32_t>(this), kReadAhead);
        if (err == kInProgressErr) {
            m_heldByRead = std::move(held);
            return;
        }
        ReadDone(err);
        if (!Queue().IsEmpty())  // once the peer has its answer, its next question may follow at once
            WriteOn();
    }
}

void MessageConnection::ReadDone(MgErr err)
{
    const auto held = std::move(m_heldByRead);
    m_reading = false;
    const Step step = std::exchange(m_next, nullptr);
    if (!IsOpen())
        return;
    if (err)
        return End(err);
    OrEnd([&] {
        HasRead();
        if (IsOpen())
            (this->*step)();
    });
}

void MessageConnection::TakeHeader()
{
    m_bodyLeft = BodySize();
    if (!IsOpen())
        return;
    if (m_bodyLeft <= LongestBody())
        return ReadBody();
    RefuseBody();
    SkipBody();
}

// Makes room for the next part of the body. The buffer grows with the data that arrives, so a peer can't take memory by just announcing a
// long body. In the end the handle has the size of the body.
bool MessageConnection::MakeRoom(uint32_t partSize)
{
    const uint32_t room = m_body ? DSGetHandleSize(m_body) : 0;
    if (m_bodySize + partSize <= room)
        return true;
    const uint32_t size = std::min(m_bodySize + m_bodyLeft, std::max(2 * room, kPartSize));
    if (!m_body)
        m_body.Reset(DSNewHandle(size));
    else if (DSSetHandleSize(m_body, size))
        m_body.Reset();
    return m_body;
}

void MessageConnection::ReadBody()
{
    if (!m_bodyLeft)
        return HandleWhole();
    const uint32_t part = std::min(m_bodyLeft, kPartSize);
    if (!MakeRoom(part)) {
        m_bodySize = 0;
        RefuseBody();
        return SkipBody();
    }
    Expect({*m_body.Get() + m_bodySize, part}, &MessageConnection::ReadBody);
    m_bodySize += part;
    m_bodyLeft -= part;
}

void MessageConnection::SkipBody()
{
    static uint8_t gSkipped[4096];
    if (!m_bodyLeft)
        return ExpectHeader();
    const uint32_t part = std::min<uint32_t>(m_bodyLeft, sizeof gSkipped);
    m_bodyLeft -= part;
    Expect({gSkipped, part}, &MessageConnection::SkipBody);
}

void MessageConnection::HandleWhole()
{
    const AutoDSHandle<UHandle> body(m_body.Detach());
    m_bodySize = 0;
    const Handling message{this, s_latest};
    const Temporarily isLatest(&s_latest, &message);
    if (HandleMessage(body))
        ExpectHeader();
}

void MessageConnection::ListenDuringWait()
{
    for (const Handling* each = s_latest; each; each = each->outer)
        if (each->connection->ListensDuringWaits())
            each->connection->Listen();
}
