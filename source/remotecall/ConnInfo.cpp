#include "remotecall/ConnInfo.h"
#include "core/DebugStream.h"
#include "core/Surely.h"
#include "diagnostics/AlwaysLogged.h"
#include "net/DbgFmtAddr.h"
#include "net/NetErrors.h"
#include "remotecall/ServerLog.h"
#include <algorithm>

ConnInfo::ConnInfo(const std::string& peerName, const NCAddr& peer, int32_t greetingTimeoutMs)
    : PollingConnection(peer), m_peerName(peerName), m_greetingTimer(greetingTimeoutMs < 0 ? SplitTimer::kEndless : uint32_t(greetingTimeoutMs))
{
}

ConnInfo::~ConnInfo() = default;

int32_t ConnInfo::TimeLeft() const
{
    constexpr int32_t kGoodbyeMs = 10000;
    return LoadFirst(m_saysGoodbye) ? kGoodbyeMs : m_established ? -1 : m_greetingTimer.TimeLeft();
}

MgErr ConnInfo::Close(MgErr whyOrNone)
{
    if (m_state == kNotConnected)
        return kArgErr;
    if (m_state == kClosed || (!whyOrNone && m_saysGoodbye))
        return kNoErr;
    StopPingTimers();
    const auto held = shared_from_this();
    if (!whyOrNone && m_state == kOpen) {
        m_saysGoodbye = true;
        if (!SendClose()) {
            WriteOn();  // the main loop no longer does it while the engine ends
            return kNoErr;
        }
    }
    m_state = kClosed;
    Surely([&] { (void)EndPings(kConnClosedErr); });
    Surely([&] { CloseSelf(whyOrNone); });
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

void PrintConnection(OrNull<const ConnInfo*> connection, ConnInfo::LogLevel level, const char* title)
{
    if (connection)
        connection->DBPrint(title, level);
    else
        DBG_REPORT(kDPrintf, title << ": NULL");
}

// -- Messages to send

namespace {

struct TSConnWriteQueElm final : ConnWriteQueElm {
    TSConnWriteQueElm(TCPServerPacket& packet, ConnInfo::WriteAction action) : data(packet.ReleasePacket()), size(packet.GetSize()), afterwards(action) {}
    int32_t CurrentOpCode() const override { return int32_t(reinterpret_cast<const TSMessageHeader*>(data.Get())->msg); }
    uint32_t PacketSize() const override { return size; }

    const AutoDSPtr<uint8_t*> data;
    const uint32_t size;
    const ConnInfo::WriteAction afterwards;
};

}  // namespace

// Sends a packet. A server ends the connection if that fails, because the client would wait for the answer for ever. A goodbye is no
// answer, so it may fail.
MgErr ConnInfo::SendOrEnd(MgErr err, TCPServerPacket& packet, OrNull<WriteAction> afterwards)
{
    err = err ? err : SendPacket(packet, afterwards);
    if (err && err != kConnClosedErr && IsServer() && !m_saysGoodbye)
        EndSoon(err);
    return err;
}

MgErr ConnInfo::SendSimpleMessage(TSMessage msg, uint32_t uniqueIDRefOrVersion, OrNull<WriteAction> afterwards)
{
    TCPServerPacket packet;
    const MgErr err = packet.Build([&] { WriteMessageHeader(packet, kNoErr, msg, uniqueIDRefOrVersion); });
    return SendOrEnd(err, packet, afterwards);
}

MgErr ConnInfo::SendErrorReply(TSMessage msg, uint32_t uniqueIDOrVersion, MgErr error, OrNull<ConstPStr> text)
{
    TCPServerPacket packet;
    const MgErr err = packet.Build([&] {
        WriteMessageHeader(packet, error, msg, uniqueIDOrVersion);
        packet.PutPStr(text);
    });
    return SendOrEnd(err, packet, nullptr);
}

MgErr ConnInfo::SendPacket(TCPServerPacket& packet, OrNull<WriteAction> afterwards)
{
    if (LoadFirst(m_state) != kOpen)
        return kConnClosedErr;
    std::unique_ptr<TSConnWriteQueElm> element(new (std::nothrow) TSConnWriteQueElm(packet, afterwards));
    return element ? Send(std::move(element), {.checkDuplicates = false}) : kMemErr;
}

std::span<const uint8_t> ConnInfo::PacketOf(ConnWriteQueElm& message)
{
    const auto& element = static_cast<const TSConnWriteQueElm&>(message);
    return {element.data.Get(), element.size};
}

void ConnInfo::HasSent(const ConnWriteQueElm& message)
{
    if (const WriteAction afterwards = static_cast<const TSConnWriteQueElm&>(message).afterwards)
        afterwards(*this);
}

// -- Received messages

void ConnInfo::HasRead()
{
    if (!IsServer())  // a server never checks whether its client is still there
        NoteActivity();
    if (LoadFirst(m_saysGoodbye))  // messages that arrive after the goodbye are not handled
        (void)Close(kArgErr);
}

uint32_t ConnInfo::BodySize()
{
    static constexpr const char* kRefusals[] = {"", "Should have been greeting", "Message out of range", "Message in wrong direction", "Only one greeting"};
    const MessageValidity validity = CheckMessageValidity(m_header.msg);
    if (!m_established && (validity || m_header.length > LongestBody())) {  // in the other byte order, a greeting seems to be very long
        const AlwaysLogged event;
        DBG_REPORT(kDPrintf, DbgFmtAddr(Peer()) << " doesn't begin with a greeting, and is disconnected. Are its numbers big-endian?");
    }
    if (validity) {
        LogHeader(kImportant, kRefusals[validity]);
        (void)Close(kArgErr);
    }
    return m_header.length;
}

uint32_t ConnInfo::LongestBody() const
{
    // Before the greeting it isn't known whether the peer may use this engine's memory.
    constexpr uint32_t kLongest = 256 << 20, kLongestGreeting = 64 << 10;
    return m_established ? kLongest : kLongestGreeting;
}

void ConnInfo::RefuseBody()
{
    LogHeader(kImportant, "TSStartDataRead:could not allocate buffer");
    HandleReadWithError(kMemErr, "reading data");
}

// Returns the text of an error, which is a Pascal string and ends with the body at the latest.
std::string ConnInfo::ErrorText() const
{
    if (!m_body)
        return {};
    const uint8_t* const text = *m_body;
    return std::string(text + 1, text + 1 + std::min<uint32_t>(text[0], m_header.length - 1));
}

bool ConnInfo::HandleMessage(OrNull<UHandle> body)
{
    m_body = body;
    LogHeader(kImportant, "Receiving message");
    if (m_header.err)
        HandleReadWithError(m_header.err, ErrorText());
    else if (const MgErr err = CodeOf([&] { return HandleCompletedMessageSelf(), kNoErr; }))
        HandleReadWithError(err, "");
    m_body = nullptr;
    return true;
}
