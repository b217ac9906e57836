#include "panels/connection/FPConnection.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Uptime.h"
#include "net/NConn.h"
#include "net/PacketBlocks.h"
#include "panels/connection/FPConnWriteQueElm.h"
#include <algorithm>
#include <cstring>

// Each side may send this many messages more than the other has acknowledged. Each side acknowledges after every half of that number.
static constexpr uint32_t gMsgWindowSize = 10;

constexpr int32_t kStrangerMs = 60000;

FPConnection::FPConnection(ProtocolGlobals& globals, uint32_t conn, const NCAddr& peer, bool debugs)
    : MessageConnection(peer), m_number(conn), m_globals(globals), m_debugs(debugs), m_lastProgress(UptimeInSecs()), m_timeToAskIn(kStrangerMs),
      m_packet(OrThrow(DSNewHandle(4096)))
{
}

FPConnection::~FPConnection() { DSDisposeHandle(m_packet); }

// Returns how long the system keeps trying to reach the client: no less than the settings say.
static int32_t PatienceWith(const ProtocolGlobals& globals)
{
    constexpr uint64_t kLeastMs = 120000;
    const uint64_t wanted = std::max({kLeastMs, globals.stallLimit * uint64_t(1000), uint64_t(gFP.inactivityLimit)});
    return int32_t(std::min<uint64_t>(wanted, INT32_MAX));
}

void FPConnection::Accept(uint32_t socket)
{
    OpenWith(socket);
    const int32_t patience = PatienceWith(m_globals);
    if (const MgErr err = NCSetOption(socket, kNCPeerTimeout, &patience))
        DBG_REPORT(kDPrintf, "The engine won't notice if the connection to a panel client breaks, err=" << err);
    SendLatestValues();
}

constexpr int32_t kMessageMs = 600'000;  // time to wait for the next part of a message that has begun

int32_t FPConnection::Patience() const
{
    constexpr int32_t kGoodbyeMs = 10000;
    return StageNow() >= kSaysGoodbye ? kGoodbyeMs : m_established ? -1 : m_timeToAskIn.TimeLeft();
}

int32_t FPConnection::TimeLeft() const
{
    const int32_t left = Patience();
    return left < 0 && IsInMessage() ? kMessageMs : left;
}

int32_t FPConnection::TimeLeftToWrite() const
{
    const int32_t left = Patience();
    return left >= 0 ? left : m_debugs ? kMessageMs : int32_t(std::min<uint64_t>(m_globals.stallLimit * uint64_t(1000), INT32_MAX));
}

void FPConnection::Close(MgErr whyOrNone)
{
    if (!IsOpen())
        return;
    if (!whyOrNone && StageNow() < kSaysGoodbye && !SendPacket(FPMsgInfo(kFPDisconnect))) {
        (void)GoOnTo(kSaysGoodbye);
        WriteOn();  // the main loop no longer does it while the engine ends
        return;
    }
    End(whyOrNone ? whyOrNone : kConnClosedErr);
}

// -- Sending

void FPConnection::NoteProgress()
{
    m_lastProgress = UptimeInSecs();
    m_overdueSince = 0;
}

// Notes progress, except after messages that are sent ahead of others: these are written even if the client no longer acknowledges
// anything.
void FPConnection::HasWritten()
{
    if (!m_sendsPassing)
        NoteProgress();
}

bool FPConnection::IsStalled()
{
    constexpr int32_t kToReadSecs = 2;
    if (!Queue().Count() && !IsWriting())
        NoteProgress();
    const uint32_t now = UptimeInSecs();
    const auto since = int32_t(now - m_lastProgress);  // below 0 if there was progress meanwhile
    if (m_debugs || since <= 0 || uint32_t(since) <= m_globals.stallLimit)
        return false;
    // The engine itself may have been paused. Then it first has to read what the client has acknowledged meanwhile.
    uint32_t overdueSince = 0;
    return !m_overdueSince.compare_exchange_strong(overdueSince, now) && int32_t(now - overdueSince) >= kToReadSecs;
}

MgErr FPConnection::Enqueue(FPMsgInfo&& message, bool atHead)
{
    std::unique_ptr<ConnWriteQueElm> element;
    if (const MgErr err = CodeOf([&] { element = std::make_unique<FPConnWriteQueElm>(std::move(message)); })) {
        EndSoon(err);
        return err;
    }
    return Send(std::move(element), {true, atHead});
}

MgErr FPConnection::SendPacket(FPMsgInfo&& message, bool atHead)
{
    if (IsStalled()) {
        EndSoon(kNetTimeoutErr);
        return kNoErr;
    }
    if (StageNow() == kHasSaidAll || StageNow() == kSaysGoodbye)
        return kNoErr;
    if (message.opCode == kFPKQClosed)
        Queue().RemoveForChannel(message.serverRef);
    constexpr int32_t kMostForDebuggers = 32768;
    const MgErr err = Enqueue(std::move(message), atHead);
    if (err || Queue().Count() < (m_debugs ? kMostForDebuggers : m_globals.queueLimit + m_valueCount) || !GoOnTo(kHasSaidAll))
        return err;
    FPMsgInfo farewell(kFPDisconnect);
    farewell.error = m_debugs ? kMemErr : kNoErr;  // a debugger was promised every message, so it is told that some are lost
    return Enqueue(std::move(farewell), false);
}

// Returns false while the client has too many messages to acknowledge.
bool FPConnection::TakesAll() const { return int32_t(m_nextSequence - m_clientAcknowledged) <= int32_t(gMsgWindowSize) + 1; }

std::span<const uint8_t> FPConnection::PacketOf(ConnWriteQueElm& element)
{
    FPMsgInfo& message = static_cast<FPConnWriteQueElm&>(element).Message();
    m_sendsPassing = element.PassesOthers();
    uint32_t size = 0;
    const MgErr err = CodeOf([&] {
        FillMessage(message);
        const uint32_t length = message.data ? DSGetHandleSize(message.data) : 0;
        OrThrow(SetPacketSize(m_packet, sizeof(FPHeader) + length, &size));
        const FPHeader header{message.serverRef, m_nextSequence, message.opCode, message.answers, message.error, message.args, length};
        memcpy(*m_packet, &header, sizeof header);
        if (length)
            memcpy(*m_packet + sizeof header, *message.data, length);
    });
    if (err == kMemErr)
        EndSoon(err);
    if (err)
        return {};
    m_nextSequence++;
    return {*m_packet, size};
}

// Returns whether the client's last unit is closed. While messages about closed units still wait in the queue it isn't, because the client
// is told of each.
bool FPConnection::HasClosedLastKQ(FPOpCode opCode)
{
    if (!ClosesKQ(opCode) || GetOpenKQRefCount())
        return false;
    bool moreWait = false;
    Queue().RemoveIf([&](const ConnWriteQueElm& waiting) {
        moreWait |= ClosesKQ(waiting.CurrentOpCode());
        return false;
    });
    return !moreWait;
}

void FPConnection::HasSent(const ConnWriteQueElm& message)
{
    const auto opCode = FPOpCode(message.CurrentOpCode());
    const FPMsgInfo& sent = static_cast<const FPConnWriteQueElm&>(message).Message();
    LogNetTraffic({opCode, sent.serverRef, sizeof(FPHeader) + (sent.data ? DSGetHandleSize(sent.data) : 0), true});
    if (opCode == kFPClose || opCode == kFPDisconnect || HasClosedLastKQ(opCode))
        End(kConnClosedErr);
}

void FPConnection::AcknowledgedUpTo(uint32_t sequence)
{
    m_clientAcknowledged = sequence;
    NoteProgress();
    WriteOn();
}

// -- Receiving

uint32_t FPConnection::BodySize()
{
    const FPCommandInfo* const command = FindFPCommand(m_header.opCode);
    if (!m_established && (!command || command->rights)) {
        DBG_REPORT(kDPrintf, "A panel client that hasn't been accepted has sent the message " << m_header.opCode);
        End(kArgErr);
    }
    return m_header.length;
}

// Refuses a message whose body can't be read. A message that is longer than the client may send is only ignored. If memory was short the
// connection ends, because the client would believe that its message had been handled.
void FPConnection::RefuseBody()
{
    if (!m_established || m_header.length <= LongestBody())
        return End(kMemErr);
    DBG_REPORT(kDPrintf, "A panel client may not send " << m_header.length << " bytes with message " << m_header.opCode);
    HasRefused();
    Acknowledge(m_header.sequence);
}

void FPConnection::CommandEnded(FPOpCode opCode, MgErr err)
{
    if (err)
        DBG_REPORT(kDWarn, "FPServerConnection::CommandAction: opCode " << opCode << " ends with error " << err);
    if (err == kMemErr)
        End(err);
}

bool FPConnection::HandleMessage(OrNull<UHandle> body)
{
    const uint32_t sequence = m_header.sequence;
    const FPOpCode opCode = m_header.opCode;
    LogNetTraffic({opCode, m_header.serverRef, sizeof(FPHeader) + m_header.length, false});
    const MgErr err = CodeOf([&] {
        const Temporarily data(&m_data, body ? std::span<const uint8_t>(*body, DSGetHandleSize(body)) : std::span<const uint8_t>());
        CommandAction();
    });
    CommandEnded(opCode, err);
    if (!IsOpen())
        return false;
    Acknowledge(sequence);
    if (HasClosedLastKQ(opCode))
        End(kConnClosedErr);
    else
        ListenLater();
    return false;
}

void FPConnection::Acknowledge(uint32_t sequence)
{
    constexpr uint32_t kEach = gMsgWindowSize / 2;
    if (sequence < m_acknowledged + kEach)
        return;
    if (sequence != m_acknowledged + kEach)
        DBG_REPORT(kDWarnInternal, "seqNo greater than window size!? msgSeqNo= " << sequence << " lastMsgSeqNoAck= " << m_acknowledged);
    m_acknowledged = sequence;
    AcknowledgeAgain();
}

void FPConnection::AcknowledgeAgain()
{
    FPMsgInfo acknowledgement(kFPAck);
    acknowledgement.answers = m_acknowledged;
    (void)SendPacket(std::move(acknowledgement), true);
}
