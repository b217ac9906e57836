// Open files of the file manager.
#include "files/manager/FilePlaces.h"
#include "files/paths/UnixPath.h"
#include "text/strings/FormattedText.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <new>

static constexpr int32_t kAccess[] = {  // ORDER FileOpenMode
    target::kReadWrite, target::kReadOnly, target::kWriteOnly, target::kWriteOnly | target::kTruncate};

static MgErr Open(File* file, OrNull<ConstPath> path, FileOpenMode openMode, FileDenyMode denyMode, int32_t flags)
{
    if (!file)
        return kArgErr;
    *file = nullptr;
    if (!IsOpenMode(openMode) || denyMode < kFMDenyAll || denyMode > kFMDenyNone)
        return kArgErr;
    const UnixPath text = UnixPath::Fresh(path);
    if (text.Error())
        return text.Error();
    const int32_t access = kAccess[PlainMode(openMode)];
    // Allocate first, so that the file is unchanged if there is no memory.
    void* const memory = operator new(sizeof(FileStream), std::nothrow);
    const int32_t descriptor = memory ? target::open(text, access | flags, 0777) : -1;
    if (descriptor < 0) {
        operator delete(memory);
        return memory ? CheckedFileCall(descriptor) : kMemErr;
    }
    *file = new (memory) FileStream(descriptor, !(access & target::kWriteOnly), access != target::kReadOnly);
    return kNoErr;
}

static int64_t SaturatingAdd(int64_t a, int64_t b)
{
    int64_t sum;
    return __builtin_add_overflow(a, b, &sum) ? (b < 0 ? INT64_MIN : INT64_MAX) : sum;
}

MgErr FMOpen(File* file, DiskPath path, FileOpenMode openMode, FileDenyMode denyMode) { return Open(file, path, openMode,
    denyMode, 0); }
MgErr FMOpenRegularFile(File* file, DiskPath path, FileOpenMode openMode) { return Open(file, path, openMode, kFMDenyNone,
    target::kOnlyRegular); }

MgErr FCreate(File* file, DiskPath path, int32_t, FileOpenMode openMode, FileDenyMode denyMode, OrNull<ConstPStr>)
{
    return Open(file, path, openMode, denyMode, target::kCreate | target::kTruncate | target::kExclusive);
}

MgErr FCreateAlways(File* file, DiskPath path, int32_t, FileOpenMode openMode, FileDenyMode denyMode, OrNull<ConstPStr>)
{
    return Open(file, path, openMode, denyMode, target::kCreate | target::kTruncate);
}

MgErr FMClose(File file)
{
    if (!file)
        return kArgErr;
    const MgErr err = file->Close();
    delete file;
    return err ? kIOErr : kNoErr;
}

MgErr FMRead(File file, int32_t count, OrNull<int32_t*> actual, void* buffer)
{
    uint32_t read = 0;
    MgErr err = kArgErr;
    if (file && count >= 0) {
        const FileHolder holder(file->Lock());
        err = file->Read(buffer, uint32_t(count), &read);
        err = err && err != kEndOfFileErr ? kIOErr : err;
    }
    if (actual)
        *actual = int32_t(read);
    return err;
}

MgErr FMWrite(File file, int32_t count, OrNull<int32_t*> actual, const void* buffer)
{
    uint32_t written = 0;
    MgErr err = kArgErr;
    if (file && count >= 0) {
        const FileHolder holder(file->Lock());
        err = file->Write(buffer, uint32_t(count), &written) ? kIOErr : kNoErr;
    }
    if (actual)
        *actual = int32_t(written);
    return err;
}

MgErr FWriteNewline(File file) { return FMWrite(file, 1, nullptr, "\n"); }

int32_t FPrintf(File file, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    return !text.Error() && !FMWrite(file, text.Length(), nullptr, text.Text()) ? text.Length() : -1;
}

MgErr FFlush(File file)
{
    if (!file)
        return kArgErr;
    const FileHolder holder(file->Lock());
    return file->Sync() ? kIOErr : kNoErr;
}

MgErr FMSeek(File file, int32_t distance, FileSeekMode mode) { return FMSeek64(file, distance, mode); }

MgErr FMSeek64(File file, int64_t distance, FileSeekMode mode)
{
    if (!file)
        return kArgErr;
    if (mode == kFMFromCurrent && distance == 0)
        return kNoErr;
    const FileHolder holder(file->Lock());
    if (mode == kFMFromStart && distance == 0)  // valid in any file, whatever its size
        return file->GoTo(0);
    if (mode == kFMFromCurrent && file->StepTo(SaturatingAdd(file->Position(), distance)))
        return kNoErr;
    int64_t size;
    if (const MgErr err = file->Size(&size))
        return err;
    const int64_t goal = SaturatingAdd(mode == kFMFromStart ? 0 : mode == kFMFromCurrent ? file->Position() : size, distance);
    const MgErr err = file->GoTo(std::clamp<int64_t>(goal, 0, size));
    return err ? err : goal < 0 || goal > size ? kEndOfFileErr : kNoErr;
}

// Converts positions and sizes for older calls, which have only 32 bits for them. Returns kIOErr if the value
// is too large.
static MgErr Narrow(int64_t wide, int32_t* narrow)
{
    if (wide > INT32_MAX)
        return kIOErr;
    *narrow = int32_t(wide);
    return kNoErr;
}

MgErr FMTell(File file, int32_t* position)
{
    if (!position)
        return kArgErr;
    int64_t wide = 0;
    *position = -1;
    const MgErr err = FMTell64(file, &wide);
    return err ? err : Narrow(wide, position);
}

MgErr FMTell64(File file, int64_t* position)
{
    if (!file || !position)
        return kArgErr;
    const FileHolder holder(file->Lock());
    *position = file->Position();
    return kNoErr;
}

MgErr FGetEOF(File file, int32_t* size)
{
    int64_t wide = 0;
    const MgErr err = size ? FGetEOF64(file, &wide) : kArgErr;
    return err ? err : Narrow(wide, size);
}

MgErr FGetEOF64(File file, int64_t* size)
{
    if (!file || !size)
        return kArgErr;
    int64_t end = 0;
    const FileHolder holder(file->Lock());
    if (MgErr err = file->Size(&end))
        return err;
    *size = end;
    return kNoErr;
}

MgErr FSetEOF(File file, int32_t size) { return FSetEOF64(file, size); }

MgErr FSetEOF64(File file, int64_t size)
{
    if (!file || size < 0)
        return kArgErr;
    const FileHolder holder(file->Lock());
    MgErr err = file->Sync();
    if (err == kDiskFullErr && file->DropUnwritten(size))  // the new size makes room
        err = file->Sync();
    return err ? err : file->SetSize(size);
}

MgErr FLockOrUnlockRange(File file, ...) { return file ? kNoErr : kArgErr; }

MgErr FGetModDate(OrNull<DiskPath> path, OrNull<File> file, uint32_t* date, OrNull<Bool32*> locked)
{
    if (!date)
        return kArgErr;
    target::FileStatus status;
    if (!file || target::fstat(file->Descriptor(), &status) < 0)
        if (MgErr err = UnixPath(path).Stat(&status))
            return err;
    GetModDateOf(status, date, locked);
    return kNoErr;
}

void GetModDateOf(const target::FileStatus& status, uint32_t* date, OrNull<Bool32*> locked)
{
    *date = TToStd(status.modified);
    if (locked)
        *locked = !(status.mode & target::kModeOwnerWrite);
}
