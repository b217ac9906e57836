// Data whose length stands before them. It is filled in behind: measuring first would double the work with each level of data
// in data.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataWriter.h"

// What is written goes there, until the end of the scope, whatever is thrown in it.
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

// The bytes that a function writes, with the same writer, whose own way of writing counts, too.
template <class Write> uint32_t MeasureWriting(JQDataWriter* writer, Write write)  // calls write()
{
    PreflightOutputBuf counter;
    const std::list<int32_t> indices = writer->GetDataOptions()->collectedIndices;  // writing uses them up
    {
        const OtherBuffer measuring(writer, &counter);
        write();
    }
    writer->GetDataOptions()->collectedIndices = indices;
    return counter.GetBytesWritten();
}

// Room for what mostly comes, so that no handle grows or shrinks for it.
class ApartBuf : public HandleOutputBuf {
public:
    ApartBuf() : HandleOutputBuf(256) {}
    const uint8_t* Written() { return m_next - GetBytesWritten(); }
};

// The length counts so many bytes more.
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
