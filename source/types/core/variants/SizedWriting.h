// Data whose length stands before them. It is filled in behind: measuring first would double the work with each level of data
// in data.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataWriter.h"

// The bytes that a function writes, with the same writer, whose own way of writing counts, too.
template <class Write> uint32_t MeasureWriting(JQDataWriter* writer, Write write)
{
    PreflightOutputBuf counter;
    const std::list<int32_t> indices = writer->GetDataOptions()->collectedIndices;  // writing uses them up
    OutputBuf* const buffer = writer->SetBuffer(&counter);
    write();
    writer->SetBuffer(buffer);
    writer->GetDataOptions()->collectedIndices = indices;
    return counter.GetBytesWritten();
}

// The length counts so many bytes more.
template <class Write> void WriteBehindLength(JQDataWriter* writer, uint32_t more, Write write)
{
    HandleOutputBuf data(0);
    OutputBuf* const buffer = writer->SetBuffer(&data);
    write();
    writer->SetBuffer(buffer);
    const UHandle flat = writer->GetError() ? nullptr : data.GetHandle(false);
    if (!flat)
        return writer->SetError(kMemErr);
    writer->WriteU32(more + data.GetBytesWritten());
    writer->WriteBytes(*flat, data.GetBytesWritten());
}
