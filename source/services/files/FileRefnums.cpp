#include "services/files/FileRefnums.h"
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Atomic.h"
#include "files/paths/PathFunctions.h"
#include "objects/IsARefnum.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <memory>
#include <mutex>

static constinit CookieJar<FileRefNumInfo*> gFileRefNumJar;
// A look-up makes its caller a user before anybody can take the file out. Only the jar's own lock is taken under it.
static constinit std::mutex gUsersLock;
static constinit int32_t gNumFilesOpen = 0;
static constinit UHandle gFileIOBufHandle = nullptr;
static constinit int32_t gFileIOBufUsed = 0;  // who changes it from 0 to 1 has the handle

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
    if (!AtomicIsNonZero(&gNumFilesOpen))  // the last file was closed meanwhile
        DisposeIdleFlattenBuffer();
}

// The stream's own error; none while somebody else still works with it.
static MgErr CloseUnlessUsed(FileRefNumInfo* info)
{
    if (AtomicDecrement(&info->users))
        return kNoErr;
    const MgErr err = info->file ? FMClose(info->file) : kNoErr;
    delete info;
    return err;
}

UsedFile::UsedFile(uint32_t refnum)
{
    std::lock_guard lock(gUsersLock);
    if (gFileRefNumJar.GetCookieInfo(refnum, &m_info))
        m_info = nullptr;
    else
        AtomicIncrement(&m_info->users);
}

UsedFile::~UsedFile()
{
    if (m_info)
        (void)CloseUnlessUsed(m_info);  // who closed the refnum has had his answer
}

static std::unique_ptr<FileRefNumInfo> NewInfo(ConstPath path, File file, int32_t access, const RecordFormat& records, uint32_t currentRecord)
{
    return std::unique_ptr<FileRefNumInfo>(new (std::nothrow) FileRefNumInfo{PathRef(path), file, access, records, currentRecord, 1});
}

MgErr NewFileRefNum(ConstPath path, File file, uint32_t* refnum, int32_t access, const RecordFormat& records)
{
    std::unique_ptr<FileRefNumInfo> info = NewInfo(path, file, access, records, 0);
    *refnum = info ? gFileRefNumJar.NewCookie(info.get()) : 0;
    if (!*refnum)
        return kMemErr;
    (void)info.release();
    AtomicIncrement(&gNumFilesOpen);
    return kNoErr;
}

// The caller is its only owner when nobody works with the file.
static MgErr TakeOut(uint32_t refnum, FileRefNumInfo** info)
{
    {
        std::lock_guard lock(gUsersLock);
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
    return err ? err : CloseUnlessUsed(info);
}

MgErr ExchangeFile(uint32_t refnum, File file, const RecordFormat& records, uint32_t currentRecord)
{
    FileRefNumInfo* old;
    {
        std::lock_guard lock(gUsersLock);
        if (const MgErr err = gFileRefNumJar.GetCookieInfo(refnum, &old))
            return err;
        std::unique_ptr<FileRefNumInfo> info = NewInfo(&old->path, file, old->access, records, currentRecord);
        if (!info)
            return kMemErr;
        gFileRefNumJar.SetCookieInfo(refnum, info.release());
    }
    (void)CloseUnlessUsed(old);  // its data were flushed, or are in the new file
    return kNoErr;
}

MgErr FNewRefNum(ConstPath path, File file, uint32_t* refnum) { return refnum ? NewFileRefNum(path, file, refnum, 0, {}) : kArgErr; }

MgErr FDisposeRefNum(uint32_t refnum)
{
    FileRefNumInfo* info;
    if (const MgErr err = TakeOut(refnum, &info))
        return err;
    info->file = nullptr;
    return CloseUnlessUsed(info);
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

void UninitFileRefnums() { gFileRefNumJar.Dispose(); }
