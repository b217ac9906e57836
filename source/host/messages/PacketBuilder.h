// One message on its way into a packet. Steps that fail throw JQExcept or std::bad_alloc: only an answer is sent then, with the error.
#pragma once
#include "core/JQExcept.h"
#include "host/connection/RTEmbConnection.h"
#include "host/connection/RTProtocol.h"
#include "text/streams/BinDataWriter.h"

class PacketBuilder {
public:
    static constexpr uint32_t kHeaderSize = sizeof(RTCommandHeader);

    // The packet has room for a header at least.
    PacketBuilder(RTEmbConnection* connection, MsgInfo* message, UHandle packetWithHeader);

    UHandle Packet() const { return m_packet; }
    MsgInfo& Message() { return m_message; }
    RTEmbConnection& Connection() { return m_connection; }
    RTProtocol& Protocol() const;  // throws: the connection has ended
    RTCommandHeader& Header() { return *reinterpret_cast<RTCommandHeader*>(*m_packet); }

    // What the message is about. The second ones throw for a message without.
    DownLoadableLinkObj* Object() const { return m_message.linkObj.Get(); }
    Gexon* UnitIfAny() const { return m_unit; }
    DataSpace* DataSpaceIfAny() const;
    Gexon& Unit() const;
    DSHeader& DataHeader() const;

    // Room for data behind the header, zeros. The header may move.
    uint8_t* MakeTail(uint32_t size);
    // What was written there: the buffer begins with room for a header.
    void TakeTail(HandleOutputBuf* outputWithHeader);
    template <class Write> void WriteTail(Write write);  // write(BinDataWriter&)
    void SetTailLength(uint32_t size) { Header().tailLength = size; }

    void Drop() { m_isDropped = true; }  // there is nothing to tell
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
    void (*build)(PacketBuilder& packet);  // what comes beside the header's common words; null: nothing
};

void BuildCfgInfoPacket(PacketBuilder& packet);
void BuildTagList(PacketBuilder& packet);
void BuildEmbeddedPath(PacketBuilder& packet);

// Each file has the kinds of one subject.
std::span<const PacketKind> PacketsAboutUnits();
std::span<const PacketKind> PacketsAboutPanels();
std::span<const PacketKind> PacketsOfProbes();
std::span<const PacketKind> PacketsForTheUser();
std::span<const PacketKind> PacketsOfRemoteObjects();
std::span<const PacketKind> PacketsAboutDownloads();
