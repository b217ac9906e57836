// Reads and writes INI files.
#include "config/IniData.h"
#include "core/JQExcept.h"
#include "files/manager/FileStream.h"
#include "files/manager/ReplaceFile.h"
#include "files/paths/UnixPath.h"
#include "platform/FileBytes.h"

static IniStatus StatusOf(MgErr err, IniStatus otherwise)
{
    switch (err) {
    case kNoErr: return kIniOk;
    case kNotFoundErr: return kIniNotFoundErr;
    case kPermissionErr: return kIniPermissionErr;
    case kTooManyFilesErr: return kIniTooManyFilesErr;
    case kDiskFullErr: return kIniDiskFullErr;
    case kMemErr: return kIniMemErr;
    default: return otherwise;
    }
}
static IniStatus StatusOfLastError(IniStatus otherwise) { return StatusOf(ErrnoToMgErr(-1), otherwise); }

static IniFileStamp StampOf(const target::FileStatus& status)
{
    return {status.modified, status.modifiedNanoseconds, status.size, status.id};
}

IniStatus IniFileChanged(const IniFile* ini)
{
    if (ini->path.empty())
        return kIniNoPathErr;
    target::FileStatus status;
    if (target::stat(ini->path.c_str(), &status) != 0)
        return kIniPathErr;
    return StampOf(status) == ini->stamp ? kIniOk : kIniIsChanged;
}

// -- Loading

// Opens only regular files, since reading a pipe might never end. `size` is a first guess: the file may have grown meanwhile.
static IniStatus ReadAll(const char* path, int64_t size, std::string* text)
{
    const int32_t descriptor = target::open(path, target::kReadOnly | target::kOnlyRegular, 0);
    if (descriptor < 0)
        return StatusOfLastError(kIniReadErr);
    size_t length = 0;
    int32_t count = 0;
    text->resize(size_t(std::clamp<int64_t>(size + 1, 1024, 1 << 20)));
    do {
        length += size_t(count);
        if (length == text->size())
            text->resize(2 * length);
        count = target::pread(descriptor, text->data() + length, uint32_t(text->size() - length), int64_t(length));
    } while (count > 0);
    text->resize(length);
    target::close(descriptor);
    return count ? kIniReadErr : kIniOk;
}

IniStatus IniLoadFile(IniFile* ini, const char* path)
{
    return WithIniMemory(kIniMemErr, [&] {
        // The time stamp is read before the contents, so that changes during the reading are noticed later.
        target::FileStatus fileStatus{};
        if (target::stat(path, &fileStatus) != 0)
            return StatusOfLastError(kIniReadErr);
        std::string text, newPath(path);
        IniStatus status = ReadAll(path, fileStatus.size, &text);
        if (!status)
            status = IniParse(ini, std::move(text));
        if (status)
            return status;
        ini->path = std::move(newPath);
        ini->stamp = StampOf(fileStatus);
        return kIniOk;
    });
}

// -- Saving

// Replaces the file only if it is still the version that the object has read. Otherwise another program has changed it, and kExistsErr is
// returned. The new file must be on the disk already: that takes long, and a change that another program makes after the
// comparison is lost.
static MgErr PutInPlace(const IniFile* ini, const std::string& path, FileReplacement* file)
{
    const bool isKnown = ini->path == path && IniFileChanged(ini) == kIniOk;
    return isKnown ? file->FinishSynced() : file->FinishAsNew();
}

static IniStatus Save(IniFile* ini, std::string path)
{
    std::string text(ini->writeFlags & kIniWriteBOM ? "\xEF\xBB\xBF" : "");
    if (const IniStatus status = IniWriteBody(ini, &text))
        return status;
    FileReplacement file(path);
    target::FileStatus written;
    uint32_t count = 0;
    MgErr err = file.Error();
    if (!err)
        err = file.Stream()->Write(text.data(), uint32_t(text.size()), &count);
    if (!err)
        err = file.Stream()->Sync();
    if (!err)
        err = CheckedFileCall(target::fstat(file.Stream()->Descriptor(), &written));
    if (!err)
        err = PutInPlace(ini, path, &file);
    if (err)
        return err == kExistsErr ? kIniChangedErr : StatusOf(err, kIniWriteErr);
    ini->path = std::move(path);
    ini->stamp = StampOf(written);
    return kIniOk;
}

IniStatus IniSaveFile(IniFile* ini, const char* path)
{
    if (!path || !*path)
        return kIniPathErr;
    return WithIniMemory(kIniMemErr, [&] { return Save(ini, path); });
}
