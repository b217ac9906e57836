// Changes of units on their way to their mirrors at a client.
#include "core/JQExcept.h"
#include "net/RemoteChanges.h"
#include "panels/messages/FPPacketKinds.h"
#include "text/streams/BinDataWriter.h"

template <class Write> static void FillWith(FPMsgInfo& message, Write write)
{
    constexpr uint32_t kRoom = 1024;
    HandleOutputBuf output(kRoom);
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    write(writer);
    OrThrow(writer.GetError());
    const uint32_t size = output.GetBytesWritten();
    message.data.Reset(OrThrow(output.GetHandle(true)));
    OrThrow(DSSetHandleSize(message.data, size));
}

static void FillTransaction(FPServerConnection& connection, FPMsgInfo& message)
{
    FillWith(message, [&](BinDataWriter& writer) { WriteChange(writer, *OrThrow(message.transaction.Get()), &connection.GetRChannel()); });
}

static void FillMethod(FPServerConnection& connection, FPMsgInfo& message)
{
    FillWith(message, [&](BinDataWriter& writer) {
        WriteChange(writer, message.methodTarget, *OrThrow(message.method.Get()), connection.GetJQContext(), &connection.GetRChannel());
    });
}

std::span<const FPPacketKind> PacketsOfChanges()
{
    static constexpr FPPacketKind kKinds[] = {{kFPTransactionCommit, FillTransaction}, {kFPAsyncMethodCall, FillMethod}};
    return kKinds;
}
