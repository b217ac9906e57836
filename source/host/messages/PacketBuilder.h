// Writes a message into a packet. Functions that fail throw JQExcept or std::bad_alloc. The message is then only sent if it is an
// answer, and with the error alone.
#pragma once
#include "core/JQExcept.h"
#include "host/connection/RTEmbConnection.h"
#include "host/connection/RTProtocol.h"
#include "text/streams/BinDataWriter.h"

class PacketBuilder {
public:
    static constexpr uint32_t kHeaderSize = sizeof(RTCommandHeader);

    // The packet must have room for at least a header.
    PacketBuilder(RTEmbConnection* connection, MsgInfo* message, UHandle packetWithHeader);

    UHandle Packet() const { return m_packet; }
    MsgInfo& Message() { return m_message; }
    RTEmbConnection& Connection() { return m_connection; }
    RTProtocol& Protocol() const;  // throws if the connection has ended
    RTCommandHeader& Header() { return *reinterpret_cast<RTCommandHeader*>(*m_packet); }

    // The object, unit and data space that the message is about. Unit and DataHeader throw if it has none; the others return null.
    DownLoadableLinkObj* Object() const { return m_message.linkObj.Get(); }
    Gexon* UnitIfAny() const { return m_unit; }
    DataSpace* DataSpaceIfAny() const;
    Gexon& Unit() const;
    DSHeader& DataHeader() const;

    // Returns room for data after the header, filled with zeros. The header may move.
    uint8_t* MakeTail(uint32_t size);
    // Takes the data in a buffer that begins with room for a header.
    void TakeTail(HandleOutputBuf* outputWithHeader);
    template <class Write> void WriteTail(Write write);  // write(BinDataWriter&)
    void SetTailLength(uint32_t size) { Header().tailLength = size; }

    void Drop() { m_isDropped = true; }  // nothing will be sent
    uint32_t Size() { return m_isDropped ? 0 : kHeaderSize + Header().tailLength; }

private:
    RTEmbConnection& m_connection;
    MsgInfo& m_message;
    const UHandle m_packet;
    Gexon* m_unit = nullptr;
    bool m_isDropped = false;
};

// A buffer for TakeTail.
class TailBuf : public HandleOutputBuf {
public:
    explicit TailBuf(uint32_t size = 1024);
};

template <class Write> void PacketBuilder::WriteTail(Write write)
{
    TailBuf output;
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    write(writer);
    OrThrow(writer.GetError());
    TakeTail(&output);
}

struct PacketKind {
    RTOpCode opCode;
    // Writes everything but the header's common words; null: there is nothing else.
    void (*build)(PacketBuilder& packet);
};

void BuildCfgInfoPacket(PacketBuilder& packet);
void BuildTagList(PacketBuilder& packet);
void BuildEmbeddedPath(PacketBuilder& packet);

// The kinds of messages, by subject. Each function lies in a file of its own.
std::span<const PacketKind> PacketsAboutUnits();
std::span<const PacketKind> PacketsAboutPanels();
std::span<const PacketKind> PacketsOfProbes();
std::span<const PacketKind> PacketsForTheUser();
std::span<const PacketKind> PacketsOfRemoteObjects();
std::span<const PacketKind> PacketsAboutDownloads();
