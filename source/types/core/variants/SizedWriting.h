// Writes data with their length in front. The length is only known after the data have been written. Measuring the
// data first would double the work at each level of nested data.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataWriter.h"

// Redirects a writer to another buffer until the end of the scope, even if an exception is thrown.
class OtherBuffer {
public:
    OtherBuffer(JQDataWriter* writer, OrNull<OutputBuf*> buffer) : m_writer(writer), m_own(writer->SetBuffer(buffer)) {}
    ~OtherBuffer() { m_writer->SetBuffer(m_own); }
    OtherBuffer(const OtherBuffer&) = delete;
    OtherBuffer& operator=(const OtherBuffer&) = delete;

private:
    JQDataWriter* const m_writer;
    OutputBuf* const m_own;
};

// Returns the number of bytes that a function writes with this writer. It calls the function without keeping what it
// writes. The result includes everything that the writer's own class adds.
template <class Write> uint32_t MeasureWriting(JQDataWriter* writer, Write write)  // calls write()
{
    PreflightOutputBuf counter;
    const std::list<int32_t> indices = writer->GetDataOptions()->collectedIndices;  // writing removes them from the list
    {
        const OtherBuffer measuring(writer, &counter);
        write();
    }
    writer->GetDataOptions()->collectedIndices = indices;
    return counter.GetBytesWritten();
}

// A temporary buffer. It starts with enough room for most data, so that its handle rarely needs to be resized.
class ApartBuf : public HandleOutputBuf {
public:
    ApartBuf() : HandleOutputBuf(256) {}
    const uint8_t* Written() { return m_next - GetBytesWritten(); }
};

// Writes the length and then the data. The length is that of the data plus `extraSize`.
template <class Write> void WriteBehindLength(JQDataWriter* writer, uint32_t extraSize, Write write)  // calls write()
{
    ApartBuf data;
    {
        const OtherBuffer apart(writer, &data);
        write();
        if (writer->GetError())
            return;
    }
    writer->WriteU32(extraSize + data.GetBytesWritten());
    writer->WriteBytes(data.Written(), data.GetBytesWritten());
}
