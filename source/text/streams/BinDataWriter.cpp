/*
 * Encodes numbers, strings, paths and padding into an OutputBuf. Except for paths, a function
 * works out its size and hands Put a lambda, which fills the bytes unless the buffer only
 * measures. The writer and the buffer each have an error: NextOfBuffer copies the buffer's into
 * the writer, and LookAhead then takes the room away from the inline writes.
 */
#include "text/streams/BinDataWriter.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/streams/BinDataPaths.h"
#include "text/strings/StringUtils.h"
#include <utility>

// The outer remainder turns a whole align into 0: size 5 with align 4 gives 8, while size 8 stays
// 8 instead of becoming 12.
static uint32_t RoundedUp(uint32_t size, uint32_t align) { return size + (align - size % align) % align; }

BinDataWriter::~BinDataWriter()
{
    if (m_error)
        DBG_REPORT(kDPrintf, "BinDataWriter finished with " << m_error << " error");
}

void BinDataWriter::SetError(MgErr error)
{
    if (m_error || !error)
        return;
    m_error = error;
    // Must come after the assignment, because LookAhead tests m_error.
    LookAhead();
}

uint8_t* BinDataWriter::NextOfBuffer(uint32_t n)
{
    if (m_error)
        return nullptr;
    MgErr err;
    uint8_t* const data = m_buffer->GetDataPointer(n, err);
    SetError(err);
    // `err` decides, not the pointer: null without an error is normal for n = 0 and for a buffer
    // that only measures.
    return err ? nullptr : data;
}

MgErr BinDataWriter::GetErrorOfBuffer()
{
    (void)NextOfBuffer(0);
    return m_error;
}

OutputBuf* BinDataWriter::SetBuffer(OrNull<OutputBuf*> buffer)
{
    OutputBuf* const previous = std::exchange(m_buffer, buffer);
    // Without this, the inline writes would go on filling the previous buffer.
    LookAhead();
    return previous;
}

uint32_t BinDataWriter::Align(uint32_t align)
{
    uint32_t position = m_buffer->GetBytesWritten();
    uint32_t padding = RoundedUp(position, align) - position;
    return Put(padding, [=](uint8_t* data) { ClearMem(data, padding); });
}

uint32_t BinDataWriter::Write4Char(QuadChar code)
{
    return Put(4, [=](uint8_t* data) { WriteBE32(data, code); });
}

uint32_t BinDataWriter::WriteFX(double value)
{
    return Put(m_endianizer->SizeOfExt(), [=, this](uint8_t* data) { m_endianizer->WriteExtVal(&value, data); });
}

uint32_t BinDataWriter::WritePath(OrNull<PathRef*> path)
{
    // Put isn't used here, so the kept error must be tested before the buffer is passed on.
    if (m_error)
        return 0;
    uint32_t size = GetBinDataPathProcs().flatten(path, m_buffer, m_endianizer);
    if (size == 0)
        SetError(kArgErr);
    return size;
}

uint32_t BinDataWriter::WritePStr(OrNull<ConstPStr> p, uint32_t align)
{
    // A text of 5 characters with align 4 has size 6 and total 8, so two zeros follow it.
    uint32_t size = p ? p[0] + 1 : 0;
    uint32_t total = RoundedUp(size, align);
    return Put(total, [=](uint8_t* data) {
        MoveBlock(p, data, size);
        ClearMem(data + size, total - size);
    });
}

uint32_t BinDataWriter::WritePStrFromNarrow(const std::string& s, uint32_t align)
{
    uint8_t text[256];
    return WritePStr(StdStringToPStr(s, text), align);
}

uint32_t BinDataWriter::WriteText(const void* text, uint32_t length)
{
    // Count and text are reserved together, so a full buffer never gets a count without its text.
    // Three characters take 7 bytes, with no padding.
    return Put(length + sizeof length, [=, this](uint8_t* data) {
        m_endianizer->Write(length, data);
        MoveBlock(text, data + sizeof length, length);
    });
}

uint32_t BinDataWriter::WriteLStrFromNarrow(const std::string& s) { return WriteText(s.data(), uint32_t(s.size())); }
uint32_t BinDataWriter::WriteLStr(OrNull<const LStr*> s) { return s ? WriteText(s->str, uint32_t(s->cnt)) : WriteText("", 0); }

uint32_t BinDataWriter::WriteBytes(const void* bytes, uint32_t n)
{
    return Put(n, [=](uint8_t* data) { MoveBlock(bytes, data, n); });
}
