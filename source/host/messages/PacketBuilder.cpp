#include "host/messages/PacketBuilder.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "host/connection/Channels.h"
#include "net/PacketBlocks.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include <cstring>

TailBuf::TailBuf(uint32_t size) : HandleOutputBuf(PacketBuilder::kHeaderSize + size)
{
    MgErr err = kNoErr;
    if (uint8_t* const header = GetDataPointer(PacketBuilder::kHeaderSize, err))
        std::memset(header, 0, PacketBuilder::kHeaderSize);
    OrThrow(err);
}

PacketBuilder::PacketBuilder(RTEmbConnection* connection, MsgInfo* message, UHandle packetWithHeader)
    : m_connection(*connection), m_message(*message), m_packet(packetWithHeader)
{
    if (Object() && Object()->InheritsFrom(kAnyKQLinkObjType))
        m_unit = GetKQFromLinkObj(Object());
    Header() = {};
    Header().sequence = m_message.sequence;
    Header().opCode = m_message.opCode;
    Header().hostChannel = m_message.hostChannel;
    Header().targetChannel = Object() ? uint32_t(Object()->GetEjqChannel()) : m_message.targetChannel;
    Header().answers = m_message.answers;
    Header().error = m_message.error;
    Header().dataWord = m_message.dataWord;
}

RTProtocol& PacketBuilder::Protocol() const { return *OrThrow(m_connection.Protocol()); }

DataSpace* PacketBuilder::DataSpaceIfAny() const { return m_unit ? m_unit->m_execution.dataBlock : nullptr; }

Gexon& PacketBuilder::Unit() const
{
    if (!m_unit)
        OrThrow(kArgErr);
    return *m_unit;
}

DSHeader& PacketBuilder::DataHeader() const
{
    if (!DataSpaceIfAny())
        OrThrow(kArgErr);
    return *DataSpaceIfAny()->Header();
}

uint8_t* PacketBuilder::MakeTail(uint32_t size)
{
    uint32_t made = 0;
    OrThrow(size > INT32_MAX ? kMemErr : SetPacketSize(m_packet, kHeaderSize + size, &made));
    std::memset(*m_packet + kHeaderSize, 0, size);
    SetTailLength(size);
    return *m_packet + kHeaderSize;
}

void PacketBuilder::TakeTail(HandleOutputBuf* outputWithHeader)
{
    const uint32_t size = outputWithHeader->GetBytesWritten();
    const UHandle made = OrThrow(outputWithHeader->GetHandle(false));
    if (size <= DSGetHandleSize(m_packet)) {
        std::memcpy(*m_packet + kHeaderSize, *made + kHeaderSize, size - kHeaderSize);
    } else {
        std::memcpy(*made, *m_packet, kHeaderSize);
        OrThrow(DSSwapHandles(m_packet, made));
    }
    SetTailLength(size - kHeaderSize);
}
