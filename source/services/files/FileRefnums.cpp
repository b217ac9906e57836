#include "services/files/FileRefnums.h"
#include "core/JQExcept.h"
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Atomic.h"
#include "core/threads/Lock.h"
#include "files/manager/FileStream.h"
#include "files/paths/PathFunctions.h"
#include "objects/IsARefnum.h"
#include "platform/FileSystem.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <memory>

static constinit CookieJar<FileRefNumInfo*> gFileRefNumJar;
// Held while changing what a refnum stands for. Only the jar's own lock may be taken under it.
static constinit Lock<"file refnums"> gTableLock;
static constinit int32_t gNumFilesOpen = 0;
static constinit UHandle gFileIOBufHandle = nullptr;
static constinit int32_t gFileIOBufUsed = 0;  // the thread that changes it from 0 to 1 owns the handle

static void DisposeIdleFlattenBuffer()
{
    if (AtomicExchangeSet(&gFileIOBufUsed))
        return;
    DSDisposeHandle(std::exchange(gFileIOBufHandle, nullptr));
    AtomicExchangeClear(&gFileIOBufUsed);
}

FlattenBuffer::FlattenBuffer() : m_isShared(!AtomicExchangeSet(&gFileIOBufUsed)), m_handle(m_isShared ? gFileIOBufHandle : nullptr) {}

FlattenBuffer::~FlattenBuffer()
{
    if (!m_isShared) {
        DSDisposeHandle(m_handle);
        return;
    }
    gFileIOBufHandle = m_handle;
    AtomicExchangeClear(&gFileIOBufUsed);
    if (!AtomicIsNonZero(&gNumFilesOpen))  // the last file was closed while the buffer was in use
        DisposeIdleFlattenBuffer();
}

// Records of open files. A thread that looks up a file becomes a user of its record without taking a lock, perhaps just after another
// thread has closed the file. So the memory of a record is only reused for other files, and the thread checks, once it is counted as a
// user, that the record still stands for the file it wanted.
class FileRecords {
public:
    static FileRefNumInfo* Make(OrNull<ConstPath> path, File file, FileOpenMode access, const RecordFormat& records, uint32_t currentRecord)
    {
        FileRefNumInfo* const info = Take();
        if (!info)
            return nullptr;
        if (CodeOf([&] { info->path = PathRef(path); })) {
            GiveBack(info);
            return nullptr;
        }
        info->file = file;
        info->access = access;
        info->records = records;
        info->currentRecord = currentRecord;
        info->id = {};
        if (target::FileStatus status; records.type && target::fstat(file->Descriptor(), &status) == 0)
            info->id = {status.disk, status.id};
        info->m_users.store(1, std::memory_order_release);
        return info;
    }
    static void StandFor(FileRefNumInfo* info, uint32_t refnum) { info->m_refnum.store(refnum, std::memory_order_release); }

    static bool Join(FileRefNumInfo* info, uint32_t refnum)
    {
        int32_t users = info->m_users.load(std::memory_order_relaxed);
        do
            if (!users)
                return false;
        while (!info->m_users.compare_exchange_weak(users, users + 1, std::memory_order_relaxed));
        std::atomic_thread_fence(std::memory_order_acquire);
        if (info->m_refnum.load(std::memory_order_relaxed) == refnum)
            return true;
        (void)Leave(info);
        return false;
    }
    // Closes the file if this was its last user, and returns the stream's error. Returns kNoErr while the file has other users.
    static MgErr Leave(FileRefNumInfo* info)
    {
        if (info->m_users.fetch_sub(1, std::memory_order_release) != 1)
            return kNoErr;
        std::atomic_thread_fence(std::memory_order_acquire);
        const MgErr err = info->file ? FMClose(info->file) : kNoErr;
        GiveBack(info);
        return err;
    }
    // Ends the use by the table of refnums, which counts as a user, too.
    static MgErr LeaveTable(FileRefNumInfo* info)
    {
        StandFor(info, 0);
        return Leave(info);
    }
    static void DeleteFree()
    {
        while (FileRefNumInfo* const info = s_free) {
            s_free = info->m_nextFree;
            delete info;
        }
    }

private:
    static FileRefNumInfo* Take()
    {
        std::lock_guard lock(s_lock);
        FileRefNumInfo* const info = s_free;
        if (!info)
            return new (std::nothrow) FileRefNumInfo;
        s_free = info->m_nextFree;
        return info;
    }
    static void GiveBack(FileRefNumInfo* info)
    {
        info->path = PathRef();
        info->records = {};
        std::lock_guard lock(s_lock);
        info->m_nextFree = std::exchange(s_free, info);
    }

    static constinit inline Lock<"free file records"> s_lock;
    static constinit inline FileRefNumInfo* s_free = nullptr;
};

// If the record no longer stands for the refnum, the refnum is about to get another record or to be deleted: look it up again.
UsedFile::UsedFile(uint32_t refnum)
{
    for (FileRefNumInfo* info; !m_info && !gFileRefNumJar.GetCookieInfo(refnum, &info);)
        if (FileRecords::Join(info, refnum))
            m_info = info;
}

UsedFile::~UsedFile()
{
    if (m_info)
        (void)FileRecords::Leave(m_info);  // errors were reported to whoever closed the refnum
}

MgErr NewFileRefNum(OrNull<ConstPath> path, File fileGivenAway, uint32_t* refnum, FileOpenMode access, const RecordFormat& records)
{
    *refnum = 0;
    FileRefNumInfo* const info = FileRecords::Make(path, fileGivenAway, access, records, 0);
    if (!info)
        return kMemErr;
    const uint32_t made = gFileRefNumJar.NewCookie(info);
    if (!made) {
        info->file = nullptr;  // the file still belongs to the caller
        (void)FileRecords::Leave(info);
        return kMemErr;
    }
    FileRecords::StandFor(info, made);
    AtomicIncrement(&gNumFilesOpen);
    *refnum = made;  // set last: other threads may use the refnum as soon as they see it
    return kNoErr;
}

// Removes the refnum. If no other thread uses the file, the caller is then the only owner of its record.
static MgErr TakeOut(uint32_t refnum, FileRefNumInfo** info)
{
    {
        std::lock_guard lock(gTableLock);
        if (const MgErr err = gFileRefNumJar.DisposeCookie(refnum, info))
            return err;
    }
    if (!AtomicDecrement(&gNumFilesOpen))
        DisposeIdleFlattenBuffer();
    return kNoErr;
}

MgErr CloseFileRefNum(uint32_t refnum)
{
    FileRefNumInfo* info;
    const MgErr err = TakeOut(refnum, &info);
    return err ? err : FileRecords::LeaveTable(info);
}

MgErr ExchangeFile(uint32_t refnum, File fileGivenAway, const RecordFormat& records, uint32_t currentRecord)
{
    FileRefNumInfo* old;
    {
        std::lock_guard lock(gTableLock);
        if (const MgErr err = gFileRefNumJar.GetCookieInfo(refnum, &old))
            return err;
        FileRefNumInfo* const info = FileRecords::Make(&old->path, fileGivenAway, old->access, records, currentRecord);
        if (!info)
            return kMemErr;
        FileRecords::StandFor(info, refnum);
        gFileRefNumJar.SetCookieInfo(refnum, info);
    }
    (void)FileRecords::LeaveTable(old);  // its data were flushed, or are in the new file
    return kNoErr;
}

MgErr FNewRefNum(OrNull<ConstPath> path, File fileGivenAway, uint32_t* refnum) { return refnum ? NewFileRefNum(path, fileGivenAway, refnum,
    kFMReadWrite, {}) : kArgErr; }

MgErr FDisposeRefNum(uint32_t refnum)
{
    FileRefNumInfo* info;
    if (const MgErr err = TakeOut(refnum, &info))
        return err;
    info->file = nullptr;
    return FileRecords::LeaveTable(info);
}

MgErr FRefNumToPath(uint32_t refnum, Path path)
{
    if (!path)
        return kArgErr;
    const UsedFile file(refnum);
    path->AssignFromPath(file ? &file->path : nullptr);
    return file.Error();
}

MgErr FRefNumToFD(uint32_t refnum, File* out)
{
    if (!out)
        return kArgErr;
    const UsedFile file(refnum);
    *out = file ? file->file : nullptr;
    return file.Error();
}

int32_t FIsARefNum(uint32_t refnum) { return gFileRefNumJar.IsACookie(refnum); }

static int32_t IsDataLogOrByteStreamRefNum(JQContext*, int32_t refnum, int32_t) { return FIsARefNum(refnum); }

MgErr InitFileRefnums()
{
    MgErr err = gFileRefNumJar.Create();
    for (const RefnumKind kind : {kRefDataLog, kRefByteStream})
        err = err ? err : RegisterIsARefnumFunction(kind, IsDataLogOrByteStreamRefNum);
    return err;
}

void UninitFileRefnums()
{
    gFileRefNumJar.Dispose();
    FileRecords::DeleteFree();
}
