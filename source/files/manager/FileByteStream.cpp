/*
 * Maps a byte stream's calls to an open file whose own position is the cursor, and counts in
 * m_remaining how many bytes lie between it and the end. Attach measures that number. From then
 * on, a method that moves the position must adjust it as well, because Move, ReadBytes and
 * MakeCharBuf take their limits from it. If other code moves the file's position, the number no
 * longer fits.
 */
#include "files/manager/FileByteStream.h"
#include "core/DebugStream.h"
#include "files/manager/FilePlaces.h"
#include "text/strings/FormattedText.h"
#include <algorithm>

MgErr FileByteStream::Attach(File file)
{
    int32_t size = 0, position = 0;
    if (MgErr err = FGetEOF(file, &size))
        return err;
    if (MgErr err = FMTell(file, &position))
        return err;
    m_file = file;
    m_remaining = std::max(size - position, 0);
    return kNoErr;
}

int32_t FileByteStream::GetPos()
{
    int32_t position = 0;
    return FMTell(m_file, &position) ? 0 : position;
}

MgErr FileByteStream::Move(int32_t distance)
{
    if (distance == 0)
        return kNoErr;
    // With 4 bytes before the position and 6 after it, 10 becomes 6 and -9 becomes -4. The last
    // line reports the shortfall.
    int32_t possible = std::clamp(distance, -GetPos(), m_remaining);
    if (MgErr err = FMSeek(m_file, possible, kFMFromCurrent))
        return err;
    m_remaining -= possible;
    return possible == distance ? kNoErr : kEndOfFileErr;
}

MgErr FileByteStream::PeekCh(uint8_t& c) const
{
    c = 0;
    if (MgErr err = FMRead(m_file, 1, nullptr, &c))
        return err;
    return StepBack(m_file, 1);
}

MgErr FileByteStream::GetCh(uint8_t& c)
{
    c = 0;
    MgErr err = FMRead(m_file, 1, nullptr, &c);
    if (!err)
        Pass(1);
    return err;
}

MgErr FileByteStream::ReadBytes(int32_t n, OrNull<int32_t*> actual, uint8_t* to)
{
    if (n <= 0)
        return n < 0 ? kArgErr : kNoErr;
    int32_t read = 0, possible = std::min(n, m_remaining);
    MgErr err = FMRead(m_file, possible, &read, to);
    if (actual)
        *actual = read;
    // Bytes that arrived before an error have moved the position too, so they count.
    Pass(read);
    return err ? err : possible < n ? kEndOfFileErr : kNoErr;
}

MgErr FileByteStream::WriteBytes(const uint8_t* from, int32_t n)
{
    MgErr err = FMWrite(m_file, n, nullptr, from);
    // Writing 5 bytes with 3 remaining leaves 0, because the file has grown.
    if (!err)
        Pass(n);
    return err;
}

MgErr FileByteStream::FillBytes(uint8_t c, int32_t n)
{
    if (n < 0)
        DBG_REPORT(kDWarnInternal, "invalid number of bytes: " << n);
    MgErr err = kNoErr;
    for (; n > 0 && !err; n--)
        err = PutCh(c);
    return err;
}

int32_t FileByteStream::Printf(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    return !text.Error() && !WriteBytes(text.Text(), text.Length()) ? text.Length() : -1;
}

uint8_t* FileByteStream::MakeCharBuf(int32_t n)
try {
    // Refuses a length beyond the rest before memory is allocated for it.
    if (n < 0 || n > m_remaining)
        return nullptr;
    m_characters.resize(size_t(n) + 1);  // one more, so that there is a valid pointer even for no bytes
    return ReadBytes(n, nullptr, m_characters.data()) ? nullptr : m_characters.data();
} catch (const std::bad_alloc&) {
    return nullptr;
}

void FileByteStream::KillCharBuf() { m_characters = {}; }
