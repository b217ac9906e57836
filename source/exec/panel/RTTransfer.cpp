/*
 * Sends a value through the same kind of writer for both jobs: into a counting buffer to learn the
 * size, or into the caller's memory to store it. Both calls need the same type, value, mode and
 * header, otherwise the size needn't fit what is written.
 */
#include "exec/panel/RTTransfer.h"
#include "core/DebugStream.h"
#include "data/space/FlatString.h"

RTTransferDataWriter::RTTransferDataWriter(OrNull<OutputBuf*> buffer, int32_t mode, DSHeader* header)
    : JQDataWriter(buffer, kFlatDataVersion, GetNonSwappingEndianizer()), m_header(header), m_mode(mode)
{
}

RTTransferDataWriter::~RTTransferDataWriter()
{
    if (KeptError())
        DBG_REPORT(kDPrintf, "RTTransferDataWriter finished with " << KeptError() << " error");
}

uint32_t RTTransferFlatSize(const TDR& type, OrNull<const void*> datum, int32_t mode, DSHeader* header)
{
    PreflightOutputBuf counter;
    RTTransferDataWriter writer(&counter, mode, header);
    return type.FlatDataSize(&writer, datum);
}

uint8_t* RTTransferFlattenToBuffer(void* buffer, uint32_t capacity, const TDR& type, OrNull<const void*> datum, int32_t mode, DSHeader* header)
{
    StaticOutputBuf output(buffer, capacity);
    RTTransferDataWriter writer(&output, mode, header);
    writer.WriteData(type, datum, 1);
    // A value that takes no bytes gives the buffer's own address, not null.
    return writer.GetError() ? nullptr : static_cast<uint8_t*>(buffer) + output.GetBytesWritten();
}
