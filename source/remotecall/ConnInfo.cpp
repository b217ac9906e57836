#include "remotecall/ConnInfo.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThThread.h"
#include "headless/interfaces/IJQMain.h"
#include "net/NConn.h"
#include "remotecall/ServerLog.h"
#include <algorithm>

ConnInfo::ConnInfo(const std::string& peerName, const NCAddr& peer, int32_t greetingTimeoutMs)
    : PollingConnection(peer), m_peerName(peerName), m_greetingTimer(greetingTimeoutMs < 0 ? SplitTimer::kEndless : uint32_t(greetingTimeoutMs))
{
}

ConnInfo::~ConnInfo() = default;

int32_t ConnInfo::TimeLeft() const { return m_established ? -1 : m_greetingTimer.TimeLeft(); }

MgErr ConnInfo::Close(MgErr how)
{
    if (m_state == kNotConnected)
        return kArgErr;
    if (m_state == kClosed || (!how && m_saysGoodbye))
        return kNoErr;
    StopPingTimers();
    if (!how && m_state == kOpen) {
        m_saysGoodbye = true;
        if (!SendClose())
            return kNoErr;
    }
    const ConnInfoPtr held = shared_from_this();
    m_state = kClosed;
    CloseSelf(how);
    Forget();
    return CloseSocket();
}

static int32_t StateNumber(const ConnInfo& connection)
{
    if (connection.GetState() != ConnInfo::kOpen)
        return connection.GetState();
    constexpr int32_t kOpenStates[2][2] = {{1, 5}, {4, 6}};
    return kOpenStates[connection.IsReading()][connection.IsWriting()];
}

void ConnInfo::DBPrint(const char* title, LogLevel) const
{
    DBG_REPORT(kDPrintf, "======= " << title << ": @" << static_cast<const void*>(this) << " (ConnInfo)\n\t\tconn=" << DbgFmtHex(m_cookie)
                                    << ";nc=" << DbgFmtHex(m_socket) << "; ipAddr=" << DbgFmtHex(Peer().ip) << "; \"" << m_peerName.c_str()
                                    << "\";\n\t\tport=" << Peer().port << "; state=" << StateNumber(*this) << "\n\t\tgreetingDone="
                                    << int32_t(m_established) << ";\n\t\thdr={err=" << DbgFmtNum(m_header.err, "%2d") << "; uID="
                                    << DbgFmtHex(m_header.uniqueID) << "; len=" << DbgFmtNum(int32_t(m_header.length), "%3d") << "; msg=\""
                                    << TSMessageName(m_header.msg) << "\"}");
}

void PrintConnection(const ConnInfo* connection, ConnInfo::LogLevel level, const char* title)
{
    if (connection)
        connection->DBPrint(title, level);
    else
        DBG_REPORT(kDPrintf, title << ": NULL");
}

// On the main loop, if the connection still exists by then.
template <auto kStep> MgErr ConnInfo::Post() const
{
    PostedCall call{[](void* cookie, void*, void*, void*) {
                        if (const ConnInfoPtr connection = FindConnection(uint32_t(reinterpret_cast<uintptr_t>(cookie))))
                            (void)(connection.get()->*kStep)();
                    },
                    {reinterpret_cast<void*>(m_cookie)}};
    call.loopKind = 0;
    call.level = PostLevel::kAny;
    return Component<IJQMain>::Get().WPostUserProc(call);
}

// -- Messages to send

namespace {

struct TSConnWriteQueElm final : ConnWriteQueElm {
    TSConnWriteQueElm(TCPServerPacket& packet, ConnInfo::WriteAction action) : data(packet.ReleasePacket()), size(packet.GetSize()), afterwards(action) {}
    int32_t CurrentOpCode() const override { return int32_t(reinterpret_cast<const TSMessageHeader*>(data.Get())->msg); }

    const AutoDSPtr<uint8_t*> data;
    const uint32_t size;
    const ConnInfo::WriteAction afterwards;
};

}  // namespace

MgErr ConnInfo::SendSimpleMessage(TSMessage msg, uint32_t uniqueID, WriteAction afterwards)
{
    TCPServerPacket packet;
    const MgErr err = packet.Build([&] { WriteMessageHeader(packet, kNoErr, msg, uniqueID); });
    return err ? err : SendPacket(packet, afterwards);
}

MgErr ConnInfo::SendErrorReply(TSMessage msg, uint32_t uniqueID, MgErr error, ConstPStr text)
{
    TCPServerPacket packet;
    const MgErr err = packet.Build([&] {
        WriteMessageHeader(packet, error, msg, uniqueID);
        packet.PutPStr(text);
    });
    return err ? err : SendPacket(packet);
}

MgErr ConnInfo::SendPacket(TCPServerPacket& packet, WriteAction afterwards)
{
    if (m_state != kOpen || m_cantWrite)
        return kConnClosedErr;
    std::unique_ptr<TSConnWriteQueElm> element(new (std::nothrow) TSConnWriteQueElm(packet, afterwards));
    if (!element)
        return kMemErr;
    const MgErr err = Queue().Enqueue(std::move(element), {false, false});
    if (err || m_writing)  // else the write's end does it
        return err;
    return ThIsStartUpThread() ? WriteOn() : Post<&ConnInfo::WriteAndReadOn>();
}

MgErr ConnInfo::WriteOn()
{
    const ConnInfoPtr held = shared_from_this();
    MgErr err = kNoErr;
    while (!err && m_state == kOpen && !m_writing && !m_cantWrite && (m_current = Queue().Dequeue())) {
        constexpr int32_t kGoodbyeMs = 10000;
        const auto& element = static_cast<const TSConnWriteQueElm&>(*m_current);
        m_writing = true;
        auto count = int32_t(element.size);
        err = NCWriteTimed(m_socket, element.data, &count, m_saysGoodbye ? kGoodbyeMs : TimeLeft(), WriteCallback, m_cookie);
        if (err == kInProgressErr)
            return kNoErr;
        err = WriteDone(err);
    }
    return err;
}

// After an error the read will fail, too, and may have something to deliver before.
MgErr ConnInfo::WriteDone(MgErr err)
{
    const auto written = std::move(m_current);
    m_cantWrite = err;
    m_writing = false;
    if (err && m_saysGoodbye)
        (void)Close(err);
    const WriteAction afterwards = static_cast<const TSConnWriteQueElm&>(*written).afterwards;
    if (!err && afterwards)
        afterwards(*this);
    return err;
}

// Reading may have been held back. After a failed write it goes on, too: it finds the end, and closes.
MgErr ConnInfo::WriteAndReadOn()
{
    const MgErr err = WriteOn();
    ReadOn();
    return err;
}

void ConnInfo::WriteCallback(NCEvt* event, uint32_t)
{
    if (const ConnInfoPtr connection = FindConnection(event->refcon)) {
        (void)connection->WriteDone(event->err);
        connection->WriteAndReadOn();
    }
}

// -- Reading. Each step says what is to come next; the loop in ReadOn fetches it, so that many messages at once need no deep stack.

MgErr ConnInfo::StartHeaderRead()
{
    if (m_state != kOpen || m_reading) {
        DBG_REPORT(kDWarn, "TSStartHeaderRead: bad state");
        return kArgErr;
    }
    ExpectHeader();
    ReadOn();
    return kNoErr;
}

void ConnInfo::Expect(void* to, uint32_t size, Step next)
{
    m_expected = to;
    m_expectedSize = size;
    m_next = next;
}

void ConnInfo::ExpectHeader() { Expect(&m_header, sizeof m_header, &ConnInfo::TakeHeader); }

// A client who reads no answers is not listened to while so many wait for him. Two engines that both did so could wait for each
// other: the client always reads.
bool ConnInfo::IsHeldBack()
{
    constexpr int32_t kManyAnswers = 256;
    return IsServer() && !m_cantWrite && Queue().Count() > kManyAnswers;
}

void ConnInfo::ReadOn()
{
    constexpr int32_t kReadsInARow = 64;  // a client who sends much doesn't keep other events waiting
    const ConnInfoPtr held = shared_from_this();
    for (int32_t reads = 0; m_next && !m_reading && m_state == kOpen && !IsHeldBack(); reads++) {
        if (reads == kReadsInARow && !Post<&ConnInfo::ReadOn>())
            return;
        m_reading = true;
        auto count = int32_t(m_expectedSize);
        const MgErr err = NCReadTimed(m_socket, m_expected, &count, TimeLeft(), ReadCallback, m_cookie, kReadAll);
        if (err == kInProgressErr)
            return;
        ReadDone(err);
    }
}

void ConnInfo::ReadCallback(NCEvt* event, uint32_t)
{
    if (const ConnInfoPtr connection = FindConnection(event->refcon)) {
        connection->ReadDone(event->err);
        connection->ReadOn();
    }
}

void ConnInfo::ReadDone(MgErr err)
{
    m_reading = false;
    const Step step = std::exchange(m_next, nullptr);
    NoteActivity(err);
    if (err || m_saysGoodbye)  // who still talks then is not listened to
        (void)Close(err ? err : MgErr(kArgErr));
    else if (m_state == kOpen)
        (this->*step)();
}

void ConnInfo::TakeHeader()
{
    static constexpr const char* kRefusals[] = {"", "Should have been greeting", "Message out of range", "Message in wrong direction"};
    if (const MessageValidity validity = CheckMessageValidity(m_header.msg)) {
        LogHeader(kImportant, kRefusals[validity]);
        (void)Close(kArgErr);
        return;
    }
    if (!m_header.length)
        return HandleCompletedMessage();
    constexpr uint32_t kLongestGreeting = 0x10000;  // nobody knows yet whether he may use this engine's memory
    const uint32_t longest = m_established ? INT32_MAX : kLongestGreeting;
    if (m_header.length <= longest)
        m_receiveHandle = DSNewHandle(m_header.length);
    if (m_receiveHandle)
        Expect(*m_receiveHandle, m_header.length, &ConnInfo::HandleCompletedMessage);
    else
        RefuseBody();
}

// The message is answered before its body is thrown away: then the next header takes the place of this one.
void ConnInfo::RefuseBody()
{
    LogHeader(kImportant, "TSStartDataRead:could not allocate buffer");
    HandleReadWithError(kMemErr, "reading data");
    if (m_state == kOpen)
        Drain();
}

void ConnInfo::Drain()
{
    static uint8_t gDataDrainBuf[512];
    if (!m_header.length)
        return ExpectHeader();
    const uint32_t part = std::min<uint32_t>(m_header.length, sizeof gDataDrainBuf);
    m_header.length -= part;
    Expect(gDataDrainBuf, part, &ConnInfo::Drain);
}

// A Pascal string, as long as the body has it.
std::string ConnInfo::ErrorText() const
{
    if (!m_receiveHandle)
        return {};
    const uint8_t* const text = *m_receiveHandle;
    return std::string(text + 1, text + 1 + std::min<uint32_t>(text[0], m_header.length - 1));
}

void ConnInfo::HandleCompletedMessage()
{
    LogHeader(kImportant, "Receiving message");
    if (m_header.err)
        HandleReadWithError(m_header.err, ErrorText());
    else if (const MgErr err = CodeOf([&] { return HandleCompletedMessageSelf(), kNoErr; }))
        HandleReadWithError(err, "");
    DSDisposeHandle(std::exchange(m_receiveHandle, nullptr));
    if (m_state == kOpen)
        ExpectHeader();
}
