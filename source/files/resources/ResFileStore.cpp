/*
 * Gives access to the bytes of a resource file through one interface, whether they lie in an open
 * file, a handle or a fixed image in memory. The file store keeps up to 16384 bytes read ahead,
 * and the inherited Get tries these before it turns to Read. Its writes and size changes drop
 * them, so later reads see the new bytes. The two memory stores leave the read-ahead fields at
 * zero and copy straight from their data. Destroying a store also closes it, unless Abandon has
 * returned the file or handle first.
 */
#include "files/resources/ResFileStore.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/FilePlaces.h"
#include "platform/FileSystem.h"
#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace {

// Subtracting instead of adding keeps large offsets from wrapping. For size 100, offset 90 and
// count 20, only 10 bytes remain, so the result is false.
bool Holds(uint32_t size, uint32_t offset, uint32_t count) { return offset <= size && count <= size - offset; }

class OpenFile : public ResFileStore {
public:
    OpenFile(File file, bool readOnly) : m_file(file) { isReadOnly = readOnly; }
    ~OpenFile() override { (void)Close(); }

    uint32_t Size() override
    {
        // A writable file is looked at anew for each size, because writes can change it. A failed
        // look gives 0, as for an empty file.
        if (!IsKnown() && Look())
            return 0;
        return m_status.IsFile() && m_status.size <= UINT32_MAX ? uint32_t(m_status.size) : 0;
    }

    MgErr Read(uint32_t offset, void* to, uint32_t size) override
    {
        if (size > kAhead / 2)
            return ReadFile(offset, size, nullptr, to);
        // The buffer is made at the first small read. Once the size is known it can be smaller: a
        // file of 600 bytes needs only 600, since ReadAhead never fetches more than the file
        // holds.
        if (!m_room)
            m_ahead = (m_room = std::unique_ptr<uint8_t[]>(new (std::nothrow) uint8_t[IsKnown() ? std::min(kAhead, Size()) : kAhead])).get();
        if (!m_room)
            return ReadFile(offset, size, nullptr, to);
        // With the whole file at hand, a miss can only mean a range beyond the end, so nothing is
        // read.
        if (!AtHand(offset, size))
            if (MgErr err = HasAll() ? kNotResourceFileErr : ReadAhead(offset))
                return err;
        // ReadAhead starts its block at offset, but near the end of the file the block can be
        // shorter than the request.
        if (!Holds(m_aheadSize, 0, size))
            return kNotResourceFileErr;
        std::memcpy(to, AtHand(offset, size), size);
        return kNoErr;
    }

    MgErr Write(uint32_t offset, const void* from, uint32_t size) override
    {
        m_aheadSize = 0;
        // A gap between the old end and the new bytes is closed first: at size 100, a write at 150
        // sets the size to 150 before writing.
        if (offset > Size())
            if (MgErr err = SetSize(offset))
                return err;
        if (MgErr err = FMSeek64(m_file, offset, kFMFromStart))
            return err;
        return FMWrite(m_file, int32_t(size), nullptr, from);
    }

    MgErr SetSize(uint32_t size) override
    {
        m_aheadSize = 0;
        return FSetEOF64(m_file, size);
    }
    MgErr Flush() override { return FFlush(m_file); }
    // The exchange clears m_file before closing, so a second call from the destructor, or one
    // after Abandon, does nothing.
    MgErr Close() override { return m_file ? FMClose(std::exchange(m_file, nullptr)) : kNoErr; }
    MgErr GetModDate(uint32_t* date, OrNull<Bool32*> readOnly) override
    {
        if (!IsKnown())
            return FGetModDate(nullptr, m_file, date, readOnly);
        GetModDateOf(m_status, date, readOnly);
        return kNoErr;
    }
    void Abandon() override { m_file = nullptr; }
    const uint8_t* Image() override { return HasAll() ? m_ahead : nullptr; }

private:
    // True if all bytes have been read ahead. No more are read then, and they don't move.
    bool HasAll() const { return IsKnown() && m_aheadSize && m_aheadOffset == 0 && m_aheadSize == m_status.size; }

    // A file opened for reading counts as unchanged from its first read on, so its size and date are read
    // only once.
    bool IsKnown() const { return isReadOnly && m_status.IsFile(); }
    MgErr Look()
    {
        if (!m_file)
            return kArgErr;
        const FileHolder holder(m_file->Lock());
        return m_file->Status(&m_status);
    }

    // Loading a file reads many small blocks in a row, so they are read ahead together.
    static constexpr uint32_t kAhead = 16384;

    MgErr ReadFile(uint32_t offset, uint32_t count, OrNull<int32_t*> actual, void* to)
    {
        if (count > INT32_MAX)
            return kNotResourceFileErr;
        MgErr err = m_file ? SeekPlace(m_file, offset) : kArgErr;  // bytes behind the end can't be read
        if (!err)
            err = FMRead(m_file, int32_t(count), actual, to);
        return err == kEndOfFileErr ? kNotResourceFileErr : err;
    }

    MgErr ReadPast(uint32_t offset, uint32_t count)  // without the stream's own buffer
    {
        const FileHolder holder(m_file->Lock());
        return m_file->ReadAt(offset, m_room.get(), count);
    }

    MgErr ReadAhead(uint32_t offset)
    {
        int32_t actual = 0;
        // Emptied first, so a failed read can't leave old bytes marked as usable.
        m_aheadSize = 0;
        const uint32_t size = Size();
        if (offset >= size)
            return kNotResourceFileErr;
        const uint32_t count = std::min(kAhead, size - offset);
        // Reading past the stream's buffer needs a file that isn't written, as bytes still waiting
        // there would be missed. kEndOfFileErr merely leads on to ReadFile, which also gets a try
        // when ReadPast fails.
        MgErr err = m_file && IsKnown() ? ReadPast(offset, count) : kEndOfFileErr;
        if (err)
            err = ReadFile(offset, count, &actual, m_room.get());
        else
            actual = int32_t(count);
        // A read that ends early still counts if some bytes arrived: 300 of 2000 become a block of
        // 300, and Read then checks whether they suffice.
        if (err && !(err == kNotResourceFileErr && actual > 0))
            return err;
        m_aheadOffset = offset;
        m_aheadSize = uint32_t(actual);
        return kNoErr;
    }

    File m_file;
    target::FileStatus m_status{};  // as of the last look
    std::unique_ptr<uint8_t[]> m_room;
};

class Memory : public ResFileStore {
public:
    explicit Memory(OrNull<UHandle> data, bool readOnly) : m_handle(data), m_wasGiven(data)
    {
        isReadOnly = readOnly;
        isMemory = true;
    }
    ~Memory() override { (void)Close(); }

    uint32_t Size() override { return m_handle ? DSGetHandleSize(m_handle) : 0; }

    MgErr Read(uint32_t offset, void* to, uint32_t size) override
    {
        if (!Holds(Size(), offset, size))
            return kNotResourceFileErr;
        // A store without a handle has size 0 and allows an empty read, which must not follow the
        // null handle.
        if (size)
            std::memcpy(to, *m_handle + offset, size);
        return kNoErr;
    }

    MgErr Write(uint32_t offset, const void* from, uint32_t size) override
    {
        if (size > UINT32_MAX - offset)
            return kMemErr;
        if (offset + size > Size())
            if (MgErr err = SetSize(offset + size))
                return err;
        // *m_handle is read only now, because resizing can move the data.
        std::memcpy(*m_handle + offset, from, size);
        return kNoErr;
    }

    MgErr SetSize(uint32_t size) override { return isReadOnly ? kPermissionErr : DSResizeHandleClr(&m_handle, size); }
    MgErr Flush() override { return kNoErr; }
    MgErr Close() override
    {
        UHandle data = std::exchange(m_handle, nullptr);
        return m_isOwn ? DSDisposeHandle(data) : kNoErr;
    }
    // Only a handle that is never resized keeps its data in place.
    const uint8_t* Image() override { return isReadOnly && m_handle ? *m_handle : nullptr; }
    // Only the first call on a given handle returns it. Clearing m_isOwn leaves disposal to the
    // caller, while reads go on through m_handle, so the caller must keep the handle until the
    // store is closed.
    UHandle TakeHandle() override { return m_wasGiven && std::exchange(m_isOwn, false) ? m_handle : nullptr; }
    void Abandon() override { m_handle = nullptr; }

    MgErr GetModDate(uint32_t* date, OrNull<Bool32*> readOnly) override
    {
        *date = 0;
        if (readOnly)
            *readOnly = isReadOnly;
        return kNoErr;
    }

private:
    UHandle m_handle;
    bool m_wasGiven;
    bool m_isOwn = true;  // whether this store has to dispose of the handle
};

// Reads bytes that it doesn't own: they must stay in place as long as the store is used, and
// nothing here frees them.
class ForeignImage : public ResFileStore {
public:
    ForeignImage(const uint8_t* data, uint32_t size) : m_data(data), m_size(size) { isReadOnly = true; }
    uint32_t Size() override { return m_size; }
    MgErr Read(uint32_t offset, void* to, uint32_t size) override
    {
        if (!Holds(m_size, offset, size))
            return kNotResourceFileErr;
        std::memcpy(to, m_data + offset, size);
        return kNoErr;
    }
    MgErr Write(uint32_t, const void*, uint32_t) override { return kPermissionErr; }
    MgErr SetSize(uint32_t) override { return kPermissionErr; }
    MgErr Flush() override { return kNoErr; }
    MgErr Close() override { return kNoErr; }
    const uint8_t* Image() override { return m_data; }
    MgErr GetModDate(uint32_t* date, OrNull<Bool32*> readOnly) override
    {
        *date = 0;
        if (readOnly)
            *readOnly = 1;
        return kNoErr;
    }

private:
    const uint8_t* m_data;
    uint32_t m_size;
};

}  // namespace

std::unique_ptr<ResFileStore> FileStore(File fileGivenAway, bool readOnly) { return std::make_unique<OpenFile>(fileGivenAway, readOnly); }

MgErr OpenFileStore(ConstPath path, ResOpenMode mode, std::unique_ptr<ResFileStore>* store)
{
    File file = nullptr;
    if (MgErr err = FMOpenRegularFile(&file, path, mode))
        return err;
    store->reset(new (std::nothrow) OpenFile(file, mode == kFMReadOnly));
    if (*store)
        return kNoErr;
    // No store owns the file yet, so it must be closed here.
    FMClose(file);
    return kMemErr;
}

std::unique_ptr<ResFileStore> HandleStore(OrNull<UHandle> dataGivenAway, bool readOnly) { return std::make_unique<Memory>(dataGivenAway, readOnly); }
std::unique_ptr<ResFileStore> ImageStore(const uint8_t* dataToKeep, uint32_t size) { return std::make_unique<ForeignImage>(dataToKeep, size); }
