// Sends messages to the host.
#include "components/IJQMain.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "host/connection/RTProtocol.h"
#include "host/messages/Endianize.h"
#include "host/messages/PrintMessage.h"
#include "host/messages/RTConnWriteQueElm.h"
#include <algorithm>
#include <cstring>

static bool ClosesItsObject(RTOpCode opCode)
{
    constexpr RTOpCode kClosing[] = {kOpCloseInstrument, kOpCloseJQLib, kOpJQLibClosed, kOpInstrumentClosed};
    return std::ranges::count(kClosing, opCode);
}

MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, OrNull<RTConnection*> wanted)
{
    const auto connection = HeldConnection(protocol);
    if (!connection || protocol->state < RTProtocol::kEstablished || (wanted && wanted != connection.get())) {
        message.DisposeBlock();
        return kNoErr;
    }
    constexpr int32_t kMostMessages = 16384;
    if (connection->Queue().Count() >= kMostMessages) {  // messages for a host that reads nothing would fill the memory
        message.DisposeBlock();
        connection->EndSoon(kMemErr);
        return kMemErr;
    }
    if (ClosesItsObject(message.opCode))
        connection->Queue().RemoveForChannel(message.targetChannel);
    std::unique_ptr<ConnWriteQueElm> element;
    try {
        element = std::make_unique<RTConnWriteQueElm>(message);
    } catch (const std::bad_alloc&) {  // the host would wait for the message
        message.DisposeBlock();
        connection->EndSoon(kMemErr);
        return kMemErr;
    }
    const MgErr err = connection->Send(std::move(element));
    return err == kConnClosedErr ? kNoErr : err;
}

void AnswerHost(RTConnection& connection, const RTAnswer& answer)
{
    RTProtocol* const protocol = connection.Protocol();
    if (!protocol || !protocol->HasHost())
        return;
    MsgInfo message;
    RTMsgInfoInit(protocol->Context(), &message, answer.opCode, answer.object.Get(), protocol, &connection);
    message.hostChannel = answer.hostChannel;
    message.answers = answer.answers;
    message.error = answer.error;
    message.dataWord = answer.dataWord;
    if (UHandle data = nullptr; !answer.data.empty()) {
        if (const MgErr err = DSCopyBlockToHandle(&data, answer.data.data(), answer.data.size()))
            message.error = err;
        else
            message.SetData(data, true);
    }
    (void)RTProtocolQueueMessage(protocol, message, &connection);  // if queueing fails, it disconnects the host itself
}

void PingHost(RTConnection& connection)
{
    RTProtocol* const protocol = connection.Protocol();
    if (!protocol || !protocol->HasHost())  // a peer that hasn't identified itself as a host would never answer
        return;
    MsgInfo ping;
    RTMsgInfoInit(connection.Context(), &ping, kOpPingFromEJQ, nullptr, protocol, &connection);
    ping.args[0] = 1;  // not sent: marks a ping that a later one may replace, because no caller awaits its answer
    connection.toldValues.PingFollows(ping.sequence);
    (void)RTProtocolQueueMessage(protocol, ping, &connection);  // if queueing fails, it disconnects the host itself
}

void PingHostForValues(RTConnection& connection)
{
    if (!connection.toldValues.NeedPing())
        return;
    if (const uint32_t ms = connection.toldValues.TimeToNextPing())
        Component<IJQMain>::Get().StartTimer(kHostPingTimer, ms);
    else
        PingHost(connection);
}

void PingHostsForValues()
{
    for (RTConnection* const connection : gRTConnectionList)
        PingHostForValues(*connection);
}

void RTProtocolWriteQueuedMessages(RTProtocol* protocol)
{
    if (const auto connection = HeldConnection(protocol))
        connection->WriteOn();
}

namespace {

struct EstablishReply final : ConnWriteQueElm {
    static constexpr int32_t kCode = -1;
    explicit EstablishReply(const RTEstablishHeader& reply) : header(reply) {}
    int32_t CurrentOpCode() const override { return kCode; }
    const RTEstablishHeader header;
};

}  // namespace

void RTConnection::SendEstablishReply(const RTEstablishHeader& reply)
{
    m_established = !reply.result;
    (void)Send(std::make_unique<EstablishReply>(reply));
    WriteOn();  // a refused host is disconnected at once
}

// Builds the packet of a message. This is done when the message's turn comes, one at a time.
std::span<const uint8_t> RTConnection::PacketOf(ConnWriteQueElm& message)
{
    if (message.CurrentOpCode() == EstablishReply::kCode)
        return {reinterpret_cast<const uint8_t*>(&static_cast<EstablishReply&>(message).header), sizeof(RTEstablishHeader)};
    uint32_t size = 0;
    if (const MgErr err = BuildPacket(&static_cast<RTConnWriteQueElm&>(message).Message(), m_sendHandle, &size)) {
        if (err == kMemErr)
            EndSoon(err);
        return {};
    }
    PingHostForValues(*this);
    const std::span packet(*m_sendHandle, std::min(size, DSGetHandleSize(m_sendHandle)));
    if (size)
        PrintMessage(false, this, packet);
    if (m_hostIsLittleEndian)
        EndianizePacket(packet);
    return packet;
}

static bool EndsConnection(RTOpCode opCode) { return opCode == kOpDisconnect || opCode == kOpQuit || opCode == kOpDisconnectAck; }

// Makes the buffer smaller after a long message, which would otherwise keep its memory for the rest of the connection.
static void ShrinkPacket(UHandle packet)
{
    static const bool isAnxious = ReadSetting("AnxiousDisposeRTWriteHandle");
    if (isAnxious)
        (void)DSSetHandleSize(packet, RTConnection::kFirstSize);
}

void RTConnection::HasSent(const ConnWriteQueElm& message)
{
    ShrinkPacket(m_sendHandle);
    if (!EndsConnection(RTOpCode(message.CurrentOpCode())))
        return;
    constexpr uint32_t kToArriveMs = 55;
    ThSleep(kToArriveMs);
    if (m_protocol)
        (void)m_protocol->CleanUpConnection(false);
}
