// Messages are built when their turn comes, one at a time.
#include "config/ConfigManager.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "exec/interfaces/IJQManager.h"
#include "host/connection/RTProtocol.h"
#include "host/messages/Endianize.h"
#include "host/messages/PrintMessage.h"
#include "host/messages/RTConnWriteQueElm.h"
#include "net/NConn.h"
#include <algorithm>
#include <cstring>

constexpr int32_t kMostMessages = 65536;

static bool ClosesItsObject(int32_t opCode)
{
    constexpr int32_t kClosing[] = {kOpCloseInstrument, kOpCloseJQLib, kOpJQLibClosed, kOpInstrumentClosed};
    return std::ranges::count(kClosing, opCode);
}

MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, RTConnection* wanted)
{
    const auto connection = HeldConnection(protocol);
    if (!connection || protocol->state < RTProtocol::kEstablished || (wanted && wanted != connection.get())) {
        message.DisposeBlock();
        return kNoErr;
    }
    if (ClosesItsObject(message.opCode))
        connection->Queue().RemoveForChannel(message.targetChannel);
    if (connection->Queue().Count() >= kMostMessages) {  // the units that run have more to tell than the host takes
        message.DisposeBlock();
        connection->m_lostMessage = true;
        Component<IJQManager>::Get().TriggerBGAppTasks();
        return kMemErr;
    }
    MgErr err = kMemErr;
    try {
        err = connection->Queue().Enqueue(std::make_unique<RTConnWriteQueElm>(message));
    } catch (const std::bad_alloc&) {
        message.DisposeBlock();
        connection->m_lostMessage = true;
    }
    if (!connection->IsWriting())  // else the write's end does it
        Component<IJQManager>::Get().TriggerBGAppTasks();
    return err;
}

MgErr RTProtocolWriteQueuedMessages(RTProtocol* protocol)
{
    const auto connection = HeldConnection(protocol);
    if (!connection)
        return kNotConnectedErr;
    if (connection->m_lostMessage) {
        (void)protocol->CleanUpConnection(true);
        return kMemErr;
    }
    return protocol->state >= RTProtocol::kEstablished ? connection->WriteQueued() : kNoErr;
}

MgErr RTConnection::WriteQueued()
{
    MgErr err = kNoErr;
    while (!err && m_protocol && !m_writing && !m_current && (m_current = Queue().Dequeue())) {
        if (const uint32_t size = BuildCurrent())
            err = SendPacket(size);
        else
            m_current = nullptr;
    }
    ReadOn();
    return err;
}

uint32_t RTConnection::BuildCurrent()
{
    uint32_t size = 0;
    if (const MgErr err = BuildPacket(&static_cast<RTConnWriteQueElm&>(*m_current).Message(), m_sendHandle, &size)) {
        m_lostMessage = m_lostMessage || err == kMemErr;
        return 0;
    }
    const std::span packet(*m_sendHandle, std::min(size, DSGetHandleSize(m_sendHandle)));
    if (size)
        PrintMessage(false, this, packet);
    if (m_hostIsLittleEndian)
        EndianizePacket(packet);
    return uint32_t(packet.size());
}

// It goes by the send handle like every message, so that the first one waits for its end.
MgErr RTConnection::SendEstablishReply(const RTEstablishHeader& reply)
{
    memcpy(*m_sendHandle, &reply, sizeof reply);
    m_established = !reply.result;
    const MgErr err = SendPacket(sizeof reply);
    return err == kInProgressErr ? kNoErr : err;
}

MgErr RTConnection::SendPacket(uint32_t size)
{
    m_writing = true;
    auto count = int32_t(size);
    const MgErr err = NCWriteTimed(m_socket, *m_sendHandle, &count, -1, WriteCallBack, 0);
    return err == kInProgressErr ? err : WriteComplete(err);
}

void RTConnection::WriteCallBack(NCEvt* event, uint32_t socket)
{
    const auto connection = FindRTConnection(socket);
    if (!connection)
        return;
    if (event->err)  // the read will fail, too, and may have something to deliver before
        return connection->m_readHeldBack ? void(connection->WriteComplete(event->err)) : void();
    (void)connection->WriteComplete(kNoErr);
    if (connection->Queue().Count())
        Component<IJQManager>::Get().TriggerBGAppTasks();
}

static bool EndsConnection(int32_t opCode) { return opCode == kOpDisconnect || opCode == kOpQuit || opCode == kOpDisconnectAck; }

// One long message would keep its memory for the rest of the connection.
static void ShrinkPacket(UHandle packet)
{
    static const bool isAnxious = [] {
        int32_t on = 0;
        (void)CfgGetDefault(kCfgBool, "AnxiousDisposeRTWriteHandle", &on);
        return on;
    }();
    if (isAnxious)
        (void)DSSetHandleSize(packet, RTConnection::kFirstSize);
}

MgErr RTConnection::WriteComplete(MgErr err)
{
    m_writing = false;
    ShrinkPacket(m_sendHandle);
    const auto written = std::move(m_current);
    if (err || (written && EndsConnection(written->CurrentOpCode()))) {
        constexpr uint32_t kToArriveMs = 55;
        ThSleep(kToArriveMs);
        if (m_protocol)
            (void)m_protocol->CleanUpConnection(err);
    }
    return err;
}

bool RJQAnyContextHasPendingMsgs()
{
    return std::ranges::any_of(gRTConnectionList, [](RTConnection* connection) {
        return connection->m_lostMessage || (connection->Queue().Count() && !connection->IsWriting() && connection->IsEstablished());
    });
}

void RJQProcessPendingMsgs()
{
    for (size_t i = 0; i < gRTProtocolList.size(); i++)
        (void)RTProtocolWriteQueuedMessages(gRTProtocolList[i]);
}
