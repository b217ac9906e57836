// An open file, which callers know as a File. Its one buffer holds either bytes read ahead or bytes still to be
// written. Several threads may use a stream; lock it with Lock() for several steps that belong together.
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

// A recursive lock: each call of the file manager takes it, also inside a service that already holds it. The check
// of the locks' order ignores it, because code that holds it may decode data of a program, and that can read
// resource files by other streams.
using FileStreamLock = RecursiveWordLock;

class FileStream {
public:
    explicit FileStream(int32_t descriptor, bool reads = true, bool writes = true) : m_descriptor(descriptor), m_reads(reads), m_writes(writes) {}
    ~FileStream() { (void)Close(); }
    FileStream(const FileStream&) = delete;
    FileStream& operator=(const FileStream&) = delete;

    // Returns an error if buffered bytes couldn't be written; they are lost.
    [[nodiscard]] MgErr Close();

    // Returns kEndOfFileErr if there were fewer bytes.
    [[nodiscard]] MgErr Read(void* to, uint32_t count, uint32_t* read);
    // After an error *written tells how many bytes were accepted. Bytes accepted earlier remain buffered until the
    // disk has room, at the latest until Close.
    [[nodiscard]] MgErr Write(const void* from, uint32_t count, uint32_t* written);
    // Fast forms of Read and Write for a few bytes, as most programs use them. They return false, and do nothing,
    // if the buffer alone isn't enough.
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
    // Gives the next bytes, at least one, without taking them; Skip takes them. Returns kEndOfFileErr at the end.
    [[nodiscard]] MgErr Peek(std::span<const uint8_t>* bytes);
    void Skip(size_t peekedCount) { m_next += uint32_t(peekedCount); }

    int64_t Position() const { return m_place + m_next; }
    [[nodiscard]] MgErr GoTo(int64_t place);  // drops bytes read ahead, since the file may have changed
    bool StepTo(int64_t place);               // returns false, and does nothing, if the place isn't in the buffer of bytes read ahead
    [[nodiscard]] MgErr Status(target::FileStatus* status);
    [[nodiscard]] MgErr Size(int64_t* size);
    bool EndsAt(int64_t place) const;          // true if the file ends there and nothing waits to be written
    [[nodiscard]] MgErr SetSize(int64_t size);  // added bytes are zero
    [[nodiscard]] MgErr WriteOut();             // writes the buffer to the file
    [[nodiscard]] MgErr Sync();                 // writes everything to the disk itself
    // Forgets the bytes that wait to be written. Returns false, and does nothing, if some lie before the place.
    bool DropUnwritten(int64_t place);

    // Read or write elsewhere without moving the position. ReadAt returns kCorruptErr if the file ends too early.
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
    bool m_waits = false;      // the buffer holds bytes that must be written
    bool m_isRefused = false;  // the disk accepted fewer bytes than are waiting
    bool m_isListed = false;
    int64_t m_place = 0;  // position in the file where the buffer begins
    uint32_t m_next = 0;  // current position, counted from m_place
    uint32_t m_held = 0;
    FileStreamLock m_lock;
    FileStream *m_nextListed = nullptr, *m_formerListed = nullptr;
    uint8_t m_bytes[kRoom];
};

void WriteOutAllStreams();  // For code that ends the process at once. Skips streams that other threads are using.

using FileHolder = std::lock_guard<FileStreamLock>;
