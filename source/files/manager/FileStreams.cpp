// Open files of the file manager.
#include "files/manager/FileManager.h"
#include "files/manager/FilePlaces.h"
#include "files/paths/UnixPath.h"
#include "text/strings/FormattedText.h"
#include "text/times/TimeManager.h"
#include <algorithm>

namespace {

struct Access {
    int32_t flags;
    const char* mode;
};
constexpr Access kAccess[] = {  // ORDER FileOpenMode
    {target::kReadWrite, "r+"},
    {target::kReadOnly, "r"},
    {target::kWriteOnly, "w"},
    {target::kWriteOnly | target::kTruncate, "w"},
};

MgErr Open(File* file, ConstPath path, int32_t openMode, int32_t denyMode, int32_t flags)
{
    if (!file)
        return kArgErr;
    *file = nullptr;
    if (openMode < 0 || openMode > 7 || denyMode < 0 || denyMode > 2)
        return kArgErr;
    UnixPath text = UnixPath::Fresh(path);
    if (text.Error())
        return text.Error();
    const Access& access = kAccess[openMode & 3];
    int32_t descriptor = target::open(text, access.flags | flags, 0777);
    if (descriptor < 0)
        return CheckedFileCall(descriptor);
    *file = target::fdopen(descriptor, access.mode);
    if (*file)
        return kNoErr;
    MgErr err = CheckedFileCall(-1);
    target::close(descriptor);
    if (flags & target::kCreate)
        target::unlink(text);
    return err;
}

// Why less was moved than was asked for. The C library tells this only by the stream's indicators, which are cleared so that it
// can be used again. Another thread that uses it may have cleared them already: so nobody asks them whether all was moved.
MgErr TakeStreamError(File file)
{
    const MgErr err = ferror(file) ? kIOErr : kEndOfFileErr;
    clearerr(file);
    return err;
}

MgErr Size(File file, int64_t* size)
{
    *size = target::fsize(file);
    return CheckedFileCall(*size < 0 ? -1 : 0);
}

int64_t SaturatingAdd(int64_t a, int64_t b)
{
    int64_t sum;
    return __builtin_add_overflow(a, b, &sum) ? (b < 0 ? INT64_MIN : INT64_MAX) : sum;
}

MgErr Extend(File file, int64_t size)
{
    int64_t position = target::ftell(file);
    if (position < 0)
        return CheckedFileCall(-1);
    if (MgErr err = SeekPlace(file, size - 1))
        return err;
    const MgErr err = CheckedFileCall(target::fputc(0, file) < 0 ? -1 : 0);
    clearerr(file);
    const MgErr seekErr = SeekPlace(file, position);
    return err ? err : seekErr;
}

MgErr Shorten(File file, int64_t size)
{
    int64_t position = target::ftell(file);
    if (position < 0)
        return CheckedFileCall(-1);
    if (MgErr err = CheckedFileCall(target::ftruncate(fileno(file), size)))
        return err;
    return position > size ? SeekPlace(file, size) : kNoErr;
}

}  // namespace

MgErr FMOpen(File* file, ConstPath path, int32_t openMode, int32_t denyMode) { return Open(file, path, openMode, denyMode, 0); }
MgErr FMOpenRegularFile(File* file, ConstPath path, int32_t openMode) { return Open(file, path, openMode, kFMDenyNone, target::kOnlyRegular); }

MgErr FCreate(File* file, ConstPath path, int32_t, int32_t openMode, int32_t denyMode, ConstPStr)
{
    return Open(file, path, openMode, denyMode, target::kCreate | target::kTruncate | target::kExclusive);
}

MgErr FCreateAlways(File* file, ConstPath path, int32_t, int32_t openMode, int32_t denyMode, ConstPStr)
{
    return Open(file, path, openMode, denyMode, target::kCreate | target::kTruncate);
}

MgErr FMClose(File file)
{
    if (!file)
        return kArgErr;
    return target::fclose(file) < 0 ? kIOErr : kNoErr;
}

MgErr FMRead(File file, int32_t count, int32_t* actual, void* buffer)
{
    if (actual)
        *actual = 0;
    if (!file || count < 0)
        return kArgErr;
    int32_t read = int32_t(fread(buffer, 1, size_t(count), file));
    if (actual)
        *actual = read;
    return read == count ? MgErr(kNoErr) : TakeStreamError(file);
}

MgErr FMWrite(File file, int32_t count, int32_t* actual, const void* buffer)
{
    if (actual)
        *actual = 0;
    if (!file || count < 0)
        return kArgErr;
    if (count == 0)
        return kNoErr;
    int32_t written = int32_t(fwrite(buffer, 1, size_t(count), file));
    if (actual)
        *actual = written;
    const bool hasFailed = ferror(file) || written < count;  // what is still in the buffer counts as written
    clearerr(file);
    return hasFailed ? kIOErr : kNoErr;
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
    bool flushed = target::fflush(file) >= 0 && target::ioctl(fileno(file), target::kSyncRequest, 0) >= 0;
    return flushed ? kNoErr : kIOErr;
}

MgErr FMSeek(File file, int32_t offset, int32_t mode) { return FMSeek64(file, offset, mode); }

MgErr FMSeek64(File file, int64_t offset, int32_t mode)
{
    if (!file)
        return kArgErr;
    if (mode == kFMFromCurrent && offset == 0)
        return kNoErr;
    if (mode == kFMFromStart && offset == 0)  // inside any file, whatever its size
        return SeekPlace(file, 0);
    int64_t position = mode == kFMFromCurrent ? target::ftell(file) : 0, size = 0;
    if (MgErr err = position < 0 ? CheckedFileCall(-1) : Size(file, &size))
        return err;
    int64_t goal = SaturatingAdd(mode == kFMFromStart ? 0 : mode == kFMFromCurrent ? position : size, offset);
    MgErr err = SeekPlace(file, std::clamp<int64_t>(goal, 0, size));
    return err ? err : goal < 0 || goal > size ? kEndOfFileErr : kNoErr;
}

MgErr FMTell(File file, int32_t* position)
{
    int64_t wide = -1;
    MgErr err = position ? FMTell64(file, &wide) : kArgErr;
    if (position)
        *position = int32_t(wide);
    return err;
}

MgErr FMTell64(File file, int64_t* position)
{
    if (!file || !position)
        return kArgErr;
    *position = target::ftell(file);
    return CheckedFileCall(*position < 0 ? -1 : 0);
}

MgErr FGetEOF(File file, int32_t* size)
{
    int64_t wide = 0;
    if (!size)
        return kArgErr;
    MgErr err = FGetEOF64(file, &wide);
    if (!err)
        *size = int32_t(wide);
    return err;
}

MgErr FGetEOF64(File file, int64_t* size)
{
    if (!file || !size)
        return kArgErr;
    int64_t end = 0;
    if (MgErr err = Size(file, &end))
        return err;
    *size = end;
    return kNoErr;
}

MgErr FSetEOF(File file, int32_t size) { return FSetEOF64(file, size); }

MgErr FSetEOF64(File file, int64_t size)
{
    if (!file || size < 0)
        return kArgErr;
    int64_t current = 0;
    if (MgErr err = FFlush(file))
        return err;
    if (MgErr err = FGetEOF64(file, &current))
        return err;
    return size > current ? Extend(file, size) : Shorten(file, size);
}

MgErr FLockOrUnlockRange(File file, ...) { return file ? kNoErr : kArgErr; }

MgErr FGetModDate(ConstPath path, File file, uint32_t* date, int32_t* locked)
{
    if (!date)
        return kArgErr;
    target::FileStatus status;
    if (!file || target::fstat(fileno(file), &status) < 0)
        if (MgErr err = UnixPath(path).Stat(&status))
            return err;
    *date = TToStd(status.modified);
    if (locked)
        *locked = !(status.mode & target::kModeOwnerWrite);
    return kNoErr;
}
