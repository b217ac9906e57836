/*
 * Reads numbers, strings and paths from a flattened data buffer. Problems are collected in m_error
 * instead of being returned by each read, and reads that get no data give zeros or null. The
 * strings build on ReadBytes, and long ones get their length from ReadCount first.
 */
#include "text/streams/BinDataReader.h"
#include "core/ByteOrder.h"
#include "core/memory/MemoryManager.h"
#include "text/streams/BinDataPaths.h"
#include "text/strings/LString.h"

// Longest text for which memory is allocated before checking that the data are long enough.
static constexpr int32_t kUncheckedCount = 0x200000;

static uint32_t Padding(uint32_t position, uint32_t align)
{
    // Position 5 with align 4 is 1 over, so 3 bytes are missing. align must not be 0.
    const uint32_t over = position % align;
    return over ? align - over : 0;
}

MgErr BinDataReader::GetErrorOfBuffer()
{
    m_buffer->GetDataPointer(0, m_error);
    return m_error;
}

void BinDataReader::Align(uint32_t align)
{
    if (const uint32_t padding = Padding(m_buffer->GetBytesRead(), align))
        Skip(padding);
}

QuadChar BinDataReader::Read4Char()
{
    const uint8_t* data = Next(4);
    // The order is big-endian here, whatever m_endianizer says.
    return data ? ReadBE32(data) : 0;
}

double BinDataReader::ReadFX()
{
    double value = 0;
    if (const uint8_t* data = Take(m_endianizer->SizeOfExt()))
        m_endianizer->ReadExtVal(data, &value);
    return value;
}

PathRef* BinDataReader::ReadPath()
{
    PathRef* path = nullptr;
    if (!m_error)
        SetError(GetBinDataPathProcs().unflatten(m_buffer, &path, m_endianizer));
    return path;
}

void BinDataReader::ReadPStr(PStr to, uint32_t align)
{
    // The length byte can be 255, so the target may need 256 bytes.
    to[0] = ReadU8();
    ReadBytes(to + 1, to[0]);
    // The padding counts from the string's length byte, not from the start of the data as in
    // Align().
    Skip(Padding(to[0] + 1u, align));
}

void BinDataReader::ReadPStrAsNarrow(std::string* out, uint32_t align)
{
    const uint32_t length = ReadU8();
    // If the whole text is at hand, it is copied without filling the string with zeros first.
    if (m_ahead->Has(length)) {
        out->assign(reinterpret_cast<const char*>(m_ahead->Take(length)), length);
    } else {
        out->assign(length, '\0');
        ReadBytes(out->data(), length);
    }
    Skip(Padding(length + 1, align));
}

// Reads the length of a long string. Returns 0 and sets kFlattenedDataErr if it is negative or the data are too short.
int32_t BinDataReader::ReadCount()
{
    int32_t count = ReadI32();
    // Smaller counts pass here, and missing data show up when the bytes are read. The sum is made
    // in 64 bits so that it can't wrap.
    if (count < 0 || (count > kUncheckedCount && uint64_t(m_buffer->GetBytesRead()) + count > m_buffer->GetSize()))
        SetError(kFlattenedDataErr);
    return m_error ? 0 : count;
}

LStrHandle BinDataReader::ReadLStr()
{
    LStrHandle h = nullptr;
    int32_t count = ReadCount();
    SetError(SetLStrHandleSize(&h, count));
    // If the data end early, ReadBytes() clears the text, but the handle keeps its full length.
    if (h)
        ReadBytes((*h)->str, uint32_t(count));
    return h;
}

void BinDataReader::ReadLStrAsNarrow(std::string* out)
{
    try {
        out->assign(uint32_t(ReadCount()), '\0');
        ReadBytes(out->data(), uint32_t(out->size()));
    } catch (const std::exception&) {
        SetError(kMemErr);
    }
}

// With a null target the bytes are still consumed. If they can't be read, the target is cleared so
// that it never stays uninitialized.
void BinDataReader::ReadBytes(OrNull<void*> to, uint32_t n)
{
    const uint8_t* data = n ? Next(n) : nullptr;
    if (!to)
        return;
    if (data)
        MoveBlock(data, to, n);
    else
        ClearMem(to, n);
}
