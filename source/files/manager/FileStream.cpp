/*
 * Puts one buffer between an open file and its users, either for bytes read ahead or for data not
 * yet written, and m_waits tells which. The buffer's first byte belongs at m_place in the file,
 * m_held bytes are in it, and the stream's position is m_place + m_next. While data waits, m_next
 * equals m_held. Before the buffer changes its role, reading must call WriteOut and writing must
 * call DropAhead. Streams that have buffered data for writing stay listed until Close, so that the
 * end of the process can write them out.
 */
#include "files/manager/FileStream.h"
#include "core/threads/Lock.h"
#include "files/paths/UnixPath.h"
#include "platform/FileBytes.h"
#include <algorithm>
#include <cstring>
#include <utility>

// Streams whose buffers may hold unwritten data. They are written out if the process ends while files are
// open.
class WrittenStreams {
public:
    static void Add(FileStream* stream)
    {
        // Looks before locking, so that repeated writes to one stream don't compete for the shared
        // lock.
        if (stream->m_isListed)
            return;
        std::lock_guard lock(s_lock);
        stream->m_isListed = true;
        stream->m_nextListed = s_first;
        if (s_first)
            s_first->m_formerListed = stream;
        s_first = stream;
    }
    static void Remove(FileStream* stream)
    {
        if (!stream->m_isListed)
            return;
        std::lock_guard lock(s_lock);
        // Joins the neighbours. A stream without a former one is the first, so s_first moves on
        // instead.
        stream->m_isListed = false;
        (stream->m_formerListed ? stream->m_formerListed->m_nextListed : s_first) = stream->m_nextListed;
        if (stream->m_nextListed)
            stream->m_nextListed->m_formerListed = stream->m_formerListed;
    }
    ~WrittenStreams() { WriteOutAll(); }
    static void WriteOutAll()
    {
        // Waiting for a stream's lock while holding this one could deadlock: a thread that holds
        // its stream's lock may be waiting in Add.
        std::lock_guard lock(s_lock);
        for (FileStream* stream = s_first; stream; stream = stream->m_nextListed)
            // if the lock is taken, a running thread is using the stream
            if (const std::unique_lock own(stream->m_lock, std::try_to_lock); own)
                (void)stream->WriteOut();
    }

private:
    // Constant initialization makes the list usable before the constructors of other static
    // objects run.
    static constinit inline Lock<"written streams"> s_lock;
    static constinit inline FileStream* s_first = nullptr;
};
static WrittenStreams gAtEnd;
void WriteOutAllStreams() { WrittenStreams::WriteOutAll(); }

MgErr FileStream::Close()
{
    if (m_descriptor < 0)
        return kNoErr;
    // Writing needs the open descriptor, so it comes first. The descriptor is then given up even
    // if closing fails, and a second Close does nothing.
    const MgErr err = WriteOut();
    WrittenStreams::Remove(this);
    const MgErr closed = CheckedFileCall(target::close(std::exchange(m_descriptor, -1)));
    return err ? err : closed;
}

// -- Reading

void FileStream::DropAhead()
{
    // Keeps the position: with m_place 100 and m_next 20, the buffer is emptied and m_place
    // becomes 120. Waiting data would be lost here, so callers rule it out first.
    m_place += m_next;
    m_next = m_held = 0;
}

MgErr FileStream::Fill()
{
    DropAhead();
    const int32_t count = target::pread(m_descriptor, m_bytes, kRoom, m_place);
    m_held = uint32_t(std::max(count, 0));
    return count < 0 ? kIOErr : count ? kNoErr : kEndOfFileErr;
}

uint32_t FileStream::TakeAhead(uint8_t* to, uint32_t count)
{
    count = std::min(count, m_held - m_next);
    std::memcpy(to, m_bytes + m_next, count);
    m_next += count;
    return count;
}

// Reads large amounts directly, without the buffer.
MgErr FileStream::ReadPast(uint8_t* to, uint32_t count, uint32_t* read)
{
    DropAhead();
    const int32_t moved = target::pread(m_descriptor, to, count, m_place);
    *read = uint32_t(std::max(moved, 0));
    m_place += *read;
    return moved < 0 ? kIOErr : moved ? kNoErr : kEndOfFileErr;
}

MgErr FileStream::Read(void* to, uint32_t count, uint32_t* read)
{
    *read = 0;
    if (!count)
        return kNoErr;
    MgErr err = m_reads ? WriteOut() : kIOErr;
    auto* const bytes = static_cast<uint8_t*>(to);
    // Empties the buffer first, then refills it or reads directly, until count is reached or an
    // error ends the loop. Short reads just cause another round, and *read stays correct if the
    // file ends early.
    while (!err && (*read += TakeAhead(bytes + *read, count - *read)) < count) {
        const uint32_t left = count - *read;
        uint32_t moved = 0;
        err = left < kRoom ? Fill() : ReadPast(bytes + *read, left, &moved);
        *read += moved;
    }
    return err;
}

MgErr FileStream::Peek(std::span<const uint8_t>* bytes)
{
    *bytes = {};
    MgErr err = m_reads ? WriteOut() : kIOErr;
    if (!err && m_next == m_held)
        err = Fill();
    // The bytes stay in the buffer and the position doesn't move. The span is valid only until the
    // buffer changes.
    if (!err)
        *bytes = {m_bytes + m_next, m_held - m_next};
    return err;
}

// -- Writing

MgErr FileStream::WriteOut()
{
    if (!m_waits)
        return kNoErr;
    uint32_t written = 0;
    const MgErr err = WriteBytes(m_bytes, m_held, &written);
    // Keeps what the disk didn't accept. If 60 of 100 bytes were written, m_place has advanced by
    // 60 and the other 40 move to the front, so the position is unchanged. m_isRefused makes the
    // next Write try them again before it adds more.
    m_held -= written;
    m_next = m_held;
    std::memmove(m_bytes, m_bytes + written, m_held);
    m_waits = m_isRefused = m_held > 0;
    return err;
}

MgErr FileStream::WriteBytes(const uint8_t* from, uint32_t count, uint32_t* writtenInOut)
{
    while (*writtenInOut < count) {
        const int32_t moved = target::pwrite(m_descriptor, from + *writtenInOut, count - *writtenInOut, m_place);
        // No progress without an error counts as a full disk, since the loop would otherwise run
        // for ever.
        if (moved <= 0)
            return moved ? CheckedFileCall(moved) : kDiskFullErr;
        *writtenInOut += uint32_t(moved);
        m_place += moved;
    }
    return kNoErr;
}

MgErr FileStream::Write(const void* from, uint32_t count, uint32_t* written)
{
    *written = 0;
    if (!count)
        return kNoErr;
    if (!m_writes)
        return kIOErr;
    if (!m_waits)
        DropAhead();
    // Subtracting avoids the overflow that m_held + count could have.
    if (m_isRefused || count > kRoom - m_held)
        if (const MgErr err = WriteOut())
            return err;
    // Such an amount never fits behind waiting data, so the step above has written that out and
    // the order of the bytes is kept.
    if (count >= kRoom)
        return WriteBytes(static_cast<const uint8_t*>(from), count, written);
    std::memcpy(m_bytes + m_held, from, count);
    m_next = m_held += count;
    m_waits = true;
    *written = count;
    WrittenStreams::Add(this);
    return kNoErr;
}

MgErr FileStream::Sync()
{
    const MgErr err = WriteOut();
    return err ? err : CheckedFileCall(target::ioctl(m_descriptor, target::kSyncRequest, 0));
}

bool FileStream::DropUnwritten(int64_t place)
{
    if (!m_waits)  // the disk hasn't accepted what it got before, and that can lie anywhere
        return !place;
    // Data waiting from 500 on is dropped for place 400, but kept for 600, because it includes
    // bytes before that place.
    if (m_place < place)
        return false;
    m_next = m_held = 0;
    m_waits = m_isRefused = false;
    return true;
}

// -- Positions

bool FileStream::StepTo(int64_t place)
{
    // The end of the held bytes is allowed: with m_place 100 and 50 bytes held, 150 just means
    // that the buffer is used up.
    const bool isHeld = !m_waits && place >= m_place && place <= m_place + m_held;
    if (isHeld)
        m_next = uint32_t(place - m_place);
    return isHeld;
}

MgErr FileStream::GoTo(int64_t place)
{
    // Seeking to where the stream already is leaves the data waiting, so small writes in sequence
    // stay together.
    if (m_waits && place == Position())
        return kNoErr;
    if (const MgErr err = WriteOut())
        return err;
    m_place = place;
    m_next = m_held = 0;
    return kNoErr;
}

MgErr FileStream::Status(target::FileStatus* status)
{
    if (const MgErr err = CheckedFileCall(target::fstat(m_descriptor, status)))
        return err;
    // The disk doesn't know the waiting data yet: 100 bytes there and data waiting up to 130 give
    // 130. Data waiting inside the file changes nothing.
    if (m_waits)
        status->size = std::max(status->size, Position());
    return kNoErr;
}

MgErr FileStream::Size(int64_t* size)
{
    target::FileStatus status;
    if (const MgErr err = Status(&status))
        return err;
    *size = status.size;
    return status.IsFile() ? kNoErr : kIOErr;
}

bool FileStream::EndsAt(int64_t place) const { return !m_waits && target::sizeOf(m_descriptor) == place; }

MgErr FileStream::SetSize(int64_t size)
{
    MgErr err = WriteOut();
    if (!err)
        err = CheckedFileCall(target::ftruncate(m_descriptor, size));
    // A position behind the new end moves to it. GoTo also drops bytes read ahead, which may have
    // been cut off.
    return err ? err : GoTo(std::min(Position(), size));
}

MgErr FileStream::ReadAt(int64_t place, void* to, uint32_t count)
{
    if (const MgErr err = WriteOut())
        return err;
    // Neither the position nor bytes read ahead are touched.
    const int32_t read = target::pread(m_descriptor, to, count, place);
    return read < 0 ? kIOErr : uint32_t(read) == count ? kNoErr : kCorruptErr;
}

MgErr FileStream::WriteAt(int64_t place, const void* from, uint32_t count)
{
    if (const MgErr err = WriteOut())
        return err;
    // Bytes read ahead may overlap the range and would be outdated after the write.
    DropAhead();
    const int32_t written = target::pwrite(m_descriptor, from, count, place);
    return written >= 0 && uint32_t(written) == count ? kNoErr : kIOErr;
}
