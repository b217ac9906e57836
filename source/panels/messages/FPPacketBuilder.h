// A message to a panel client when its turn comes: what it tells as of now is put into words of its header, and into data behind it.
// Steps that fail throw JQExcept or std::bad_alloc, and nothing is sent.
#pragma once
#include "core/JQExcept.h"
#include "panels/serving/FPServerConnection.h"
#include "text/streams/BinDataWriter.h"

class FPPacketBuilder {
public:
    FPPacketBuilder(FPServerConnection& connection, FPMsgInfo& message) : m_connection(connection), m_message(message) {}

    FPServerConnection& Connection() { return m_connection; }
    FPMsgInfo& Message() { return m_message; }

    // What the message is about: where its unit runs, which may be a clone. The second ones throw when it has gone.
    DataSpace* SpaceIfAny() const;
    Gexon* UnitIfAny() const;
    DataSpace& Space() const;
    Gexon& Unit() const;

    uint8_t* MakeData(uint32_t size);     // zeros. Their place is valid until the next call
    void TakeData(HandleOutputBuf* output);
    template <class Write> void WriteData(Write write)  // write(BinDataWriter&)
    {
        constexpr uint32_t kRoom = 1024;
        HandleOutputBuf output(kRoom);
        BinDataWriter writer(&output, GetNonSwappingEndianizer());
        write(writer);
        OrThrow(writer.GetError());
        TakeData(&output);
    }

private:
    FPServerConnection& m_connection;
    FPMsgInfo& m_message;
};

struct FPPacketKind {
    FPOpCode opCode;
    void (*build)(FPPacketBuilder& packet);
};
const FPPacketKind* FindFPPacketKind(FPOpCode opCode);  // null: the message has all that it needs

// Each file has the kinds of one subject.
std::span<const FPPacketKind> PacketsOfValues();
std::span<const FPPacketKind> PacketsOfUnits();
std::span<const FPPacketKind> PacketsOfChanges();
