// What a File is: an open file with one buffer at a known place, which holds either what was read ahead or what waits to be written.
// Several threads may use a stream. Whoever takes several steps holds its lock.
#pragma once
#include "core/MgErr.h"
#include "core/memory/MemoryManager.h"
#include "platform/WordLocks.h"
#include <cstdint>
#include <cstring>
#include <mutex>
#include <span>

namespace target {
struct FileStatus;
}

// Its owner may take it again: each call of the file manager takes it, also within a service that holds it for several. Nobody
// watches its order: under it a program's data are taken apart, which may read resource files by streams of their own.
using FileStreamLock = RecursiveWordLock;

class FileStream {
public:
    explicit FileStream(int32_t descriptor, bool reads = true, bool writes = true) : m_descriptor(descriptor), m_reads(reads), m_writes(writes) {}
    ~FileStream() { (void)Close(); }
    FileStream(const FileStream&) = delete;
    FileStream& operator=(const FileStream&) = delete;

    // After an error what waited could not be written, and is lost.
    [[nodiscard]] MgErr Close();

    // kEndOfFileErr: there were fewer.
    [[nodiscard]] MgErr Read(void* to, uint32_t count, uint32_t* read);
    // After an error only so many were taken. What was taken before waits until there is room on the disk, at the latest for the close.
    [[nodiscard]] MgErr Write(const void* from, uint32_t count, uint32_t* written);
    // The same for a few bytes, if that takes no more than the buffer: most programs read and write little at a time.
    bool ReadHeld(void* to, uint32_t count)
    {
        if (m_waits || count > m_held - m_next)
            return false;
        CopyFew(m_bytes + m_next, to, count);
        m_next += count;
        return true;
    }
    bool WriteHeld(const void* from, uint32_t count)
    {
        if (!m_waits || m_isRefused || count > kRoom - m_held)
            return false;
        CopyFew(from, m_bytes + m_held, count);
        m_next = m_held += count;
        return true;
    }
    // The next bytes, at least one; Skip takes them. kEndOfFileErr: there is none.
    [[nodiscard]] MgErr Peek(std::span<const uint8_t>* bytes);
    void Skip(size_t peekedCount) { m_next += uint32_t(peekedCount); }

    int64_t Position() const { return m_place + m_next; }
    [[nodiscard]] MgErr GoTo(int64_t place);  // what was read ahead is read anew: somebody else may have changed it
    bool StepTo(int64_t place);               // only if it lies in what was read ahead
    [[nodiscard]] MgErr Status(target::FileStatus* status);
    [[nodiscard]] MgErr Size(int64_t* size);
    bool EndsAt(int64_t place) const;          // with nothing that waits
    [[nodiscard]] MgErr SetSize(int64_t size);  // new bytes are zero
    [[nodiscard]] MgErr WriteOut();             // what waits
    [[nodiscard]] MgErr Sync();                 // all the way to the disk

    // Elsewhere; the position stays. kCorruptErr: the file ends before.
    [[nodiscard]] MgErr ReadAt(int64_t place, void* to, uint32_t count);
    [[nodiscard]] MgErr WriteAt(int64_t place, const void* from, uint32_t count);

    int32_t Descriptor() const { return m_descriptor; }
    FileStreamLock& Lock() { return m_lock; }

private:
    friend class WrittenStreams;
    static constexpr uint32_t kRoom = 4096;

    static void CopyFew(const void* from, void* to, uint32_t count)
    {
        if (count == 8)  // a number
            std::memcpy(to, from, 8);
        else
            MoveBlock(from, to, count);
    }
    void DropAhead();
    MgErr Fill();
    uint32_t TakeAhead(uint8_t* to, uint32_t count);
    MgErr ReadPast(uint8_t* to, uint32_t count, uint32_t* read);
    MgErr WriteBytes(const uint8_t* from, uint32_t count, uint32_t* writtenInOut);

    int32_t m_descriptor;  // below 0: closed
    const bool m_reads, m_writes;
    bool m_waits = false;      // all that is in the buffer is to be written
    bool m_isRefused = false;  // the disk took less than what waits
    bool m_isListed = false;
    int64_t m_place = 0;  // where the buffer begins in the file
    uint32_t m_next = 0;  // the position, from there
    uint32_t m_held = 0;
    FileStreamLock m_lock;
    FileStream *m_nextListed = nullptr, *m_formerListed = nullptr;
    uint8_t m_bytes[kRoom];
};

void WriteOutAllStreams();  // for who ends the process at once. Those that others just use are left out

using FileHolder = std::lock_guard<FileStreamLock>;
