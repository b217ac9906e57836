// Completes a message to a panel client when it is about to be sent: puts the current values into the words of its header, and into the
// data that follow. Functions that fail throw JQExcept or std::bad_alloc; the message isn't sent then.
#pragma once
#include "core/JQExcept.h"
#include "panels/serving/FPServerConnection.h"
#include "text/streams/BinDataWriter.h"

class FPPacketBuilder {
public:
    FPPacketBuilder(FPServerConnection& connection, FPMsgInfo& message) : m_connection(connection), m_message(message) {}

    FPServerConnection& Connection() { return m_connection; }
    FPMsgInfo& Message() { return m_message; }

    // The message's unit, which may be a clone, and its data space. Space and Unit throw if it has been deleted; the others return
    // null.
    DataSpace* SpaceIfAny() const;
    Gexon* UnitIfAny() const;
    DataSpace& Space() const;
    Gexon& Unit() const;

    uint8_t* MakeData(uint32_t size);     // filled with zeros. Valid until the next call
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
const FPPacketKind* FindFPPacketKind(FPOpCode opCode);  // null if the message is complete as it is

// The kinds of messages, by subject. Each function lies in a file of its own.
std::span<const FPPacketKind> PacketsOfValues();
std::span<const FPPacketKind> PacketsOfUnits();
std::span<const FPPacketKind> PacketsOfChanges();
