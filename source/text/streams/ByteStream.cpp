/*
 * Reads and overwrites a text of fixed length in memory, and lets character scanners walk a
 * ByteStream through an iterator. Reading, writing and moving share one cursor. They limit the
 * distance first and then call Advance, which changes cursor and remaining count together, so that
 * position plus remaining bytes stays the text's length.
 */
#include "text/streams/ByteStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/LString.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <cstring>

StringByteStream::StringByteStream(OrNull<LStrHandle> h) { Attach(h); }

// The cast is needed because the class can also write. A text that is really constant must not be
// passed to the writing functions.
StringByteStream::StringByteStream(const void* textToKeep, int32_t length)
    : m_start(static_cast<uint8_t*>(const_cast<void*>(textToKeep))), m_cursor(m_start)
{
    m_remaining = length;
}

// Assigning a fresh stream replaces start, cursor and count together, so reading begins at
// position 0 again.
void StringByteStream::Attach(OrNull<LStrHandle> h) { *this = StringByteStream(LHStrBuf(h), LHStrLen(h)); }

int32_t StringByteStream::GetPos() { return int32_t(m_cursor - m_start); }

MgErr StringByteStream::Move(int32_t distance)
{
    if (!m_start)
        return kArgErr;
    // At position 3 with 5 bytes left, a distance of 9 moves by 5 and one of -7 moves by -3. Both
    // return kEndOfFileErr.
    int32_t moved = std::clamp(distance, -GetPos(), m_remaining);
    Advance(moved);
    return moved == distance ? kNoErr : kEndOfFileErr;
}

// Moves the cursor. Returns its old position.
uint8_t* StringByteStream::Advance(int32_t n)
{
    m_cursor += n;
    m_remaining -= n;
    return m_cursor - n;
}

MgErr StringByteStream::PeekCh(uint8_t& c) const
{
    // A stream without a text has 0 bytes remaining, so its null cursor isn't read.
    c = m_remaining ? *m_cursor : 0;
    return m_remaining ? kNoErr : kEndOfFileErr;
}

MgErr StringByteStream::GetCh(uint8_t& c)
{
    MgErr err = PeekCh(c);
    if (!err)
        Advance(1);
    return err;
}

MgErr StringByteStream::ReadBytes(int32_t n, OrNull<int32_t*> actual, uint8_t* to)
{
    // Comes before the test of m_start, so reading 0 bytes succeeds even without a text.
    if (n == 0)
        return kNoErr;
    if (!m_start || n < 0)
        return kArgErr;
    int32_t read = std::min(n, m_remaining);
    MoveBlock(Advance(read), to, uint32_t(read));
    if (actual)
        *actual = read;
    return read == n ? kNoErr : kEndOfFileErr;
}

MgErr StringByteStream::PutCh(uint8_t c) { return WriteBytes(&c, 1); }

MgErr StringByteStream::WriteBytes(const uint8_t* from, int32_t n)
{
    if (n < 0)
        return kArgErr;
    int32_t written = std::min(n, m_remaining);
    MoveBlock(from, Advance(written), uint32_t(written));
    return written == n ? kNoErr : kEndOfFileErr;
}

MgErr StringByteStream::FillBytes(uint8_t c, int32_t n)
{
    int32_t filled = std::clamp(n, 0, m_remaining);
    std::fill_n(Advance(filled), filled, c);
    // A negative n fills nothing and gives kNoErr, whereas WriteBytes returns kArgErr for it.
    return n <= filled ? kNoErr : kEndOfFileErr;
}

int32_t StringByteStream::Printf(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t length = m_remaining ? SPrintfv(m_cursor, m_remaining, format, StrLen(format), args) : 0;
    va_end(args);
    Advance(length);
    return length;
}

// The block lies in the text itself, so changes to it change the text, and KillCharBuf has nothing
// to free.
uint8_t* StringByteStream::MakeCharBuf(int32_t n) { return n < 0 || n > m_remaining ? nullptr : Advance(n); }

uint8_t ByteStreamIterator::operator*() const
{
    uint8_t c;
    (void)m_stream->PeekCh(c);  // `c` is 0 at the end
    return c;
}

// The operators ignore errors of Move: a scanner notices the end because it reads 0 there.
void ByteStreamIterator::operator++() { (void)m_stream->Move(1); }
// Steps beyond the end of a StringByteStream aren't counted: two ++ at the end and then two --
// leave the cursor two characters before the end.
void ByteStreamIterator::operator--() { (void)m_stream->Move(-1); }
void ByteStreamIterator::operator+=(int32_t n) { (void)m_stream->Move(n); }
void ByteStreamIterator::operator-=(int32_t n) { (void)m_stream->Move(-n); }
