// INI files on the disk.
#include "config/IniData.h"
#include "core/JQExcept.h"
#include "platform/FileSystem.h"

static int32_t StatusOfLastError(int32_t otherwise)
{
    switch (ErrnoToMgErr(-1)) {
    case kNotFoundErr: return kIniNotFoundErr;
    case kPermissionErr: return kIniPermissionErr;
    case kTooManyFilesErr: return kIniTooManyFilesErr;
    case kDiskFullErr: return kIniDiskFullErr;
    case kMemErr: return kIniMemErr;
    default: return otherwise;
    }
}

static IniFileStamp StampOf(const target::FileStatus& status)
{
    return {status.modified, status.modifiedNanoseconds, status.size, status.id};
}

int32_t IniFileChanged(const IniFile* ini)
{
    if (ini->path.empty())
        return kIniNoPathErr;
    target::FileStatus status;
    if (target::stat(ini->path.c_str(), &status) != 0)
        return kIniPathErr;
    return StampOf(status) != ini->stamp;
}

// -- Loading

struct StreamCloser { void operator()(FILE* stream) const { target::fclose(stream); } };

static int32_t ReadAll(const char* path, std::string* text)
{
    std::unique_ptr<FILE, StreamCloser> stream(target::fopen(path, "rb"));
    if (!stream)
        return StatusOfLastError(kIniReadErr);
    char block[8192];
    while (size_t count = fread(block, 1, sizeof block, stream.get()))
        text->append(block, count);
    return ferror(stream.get()) ? kIniReadErr : kIniOk;
}

int32_t IniLoadFile(IniFile* ini, const char* path)
{
    return WithIniMemory<int32_t>(kIniMemErr, [&] {
        // Looked at before it is read: what is written meanwhile then counts as a change.
        target::FileStatus fileStatus{};
        if (target::stat(path, &fileStatus) != 0)
            return StatusOfLastError(kIniReadErr);
        std::string text, newPath(path);
        int32_t status = ReadAll(path, &text);
        if (!status)
            status = IniParse(ini, std::move(text));
        if (status)
            return status;
        ini->path = std::move(newPath);
        ini->stamp = StampOf(fileStatus);
        return int32_t(kIniOk);
    });
}

// -- Saving. The new text is complete, and on the disk, before it takes the place of the old one.

// A descriptor, or an IniStatus.
static int32_t OpenTempFile(const std::string& path, uint32_t permissions, std::string* tempPath)
{
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    for (int32_t number = 0; number < 1000; number++) {
        *tempPath = folder + "ini$$" + std::to_string(number) + ".TMP";
        const int32_t descriptor =
            target::open(tempPath->c_str(), target::kReadWrite | target::kCreate | target::kExclusive, permissions);
        if (descriptor >= 0)
            return descriptor;
        if (ErrnoToMgErr(-1) != kExistsErr)
            return StatusOfLastError(kIniWriteErr);
    }
    return kIniNoTempNameErr;
}

// Takes the descriptor over.
static int32_t WriteAll(int32_t descriptor, const std::string& text, IniFileStamp* stamp)
{
    FILE* stream = target::fdopen(descriptor, "wb");
    if (!stream) {
        const int32_t status = StatusOfLastError(kIniWriteErr);
        target::close(descriptor);
        return status;
    }
    target::FileStatus fileStatus{};
    const bool isWritten = fwrite(text.data(), 1, text.size(), stream) == text.size() && target::fflush(stream) == 0 &&
                           target::ioctl(descriptor, target::kSyncRequest, 0) == 0 &&
                           target::fstat(descriptor, &fileStatus) == 0;
    *stamp = StampOf(fileStatus);
    return target::fclose(stream) == 0 && isWritten ? kIniOk : kIniDiskFullErr;
}

// Only over the version of the file that the object knows: another one holds what somebody else has written.
static int32_t PutInPlace(const IniFile* ini, const std::string& tempPath, const std::string& path)
{
    const bool isKnown = ini->path == path && IniFileChanged(ini) == 0;
    const int32_t result = (isKnown ? target::replace : target::rename)(tempPath.c_str(), path.c_str());
    if (result == 0)
        return kIniOk;
    return ErrnoToMgErr(-1) == kExistsErr ? int32_t(kIniChangedErr) : StatusOfLastError(kIniWriteErr);
}

static uint32_t PermissionsOf(const std::string& path)  // or those of a new file
{
    target::FileStatus status;
    return target::stat(path.c_str(), &status) == 0 ? status.mode & target::kModePermissions : 0666;
}

static int32_t Save(IniFile* ini, std::string path)
{
    std::string text(ini->writeFlags & kIniWriteBOM ? "\xEF\xBB\xBF" : ""), tempPath;
    if (int32_t status = IniWriteBody(ini, &text))
        return status;
    const uint32_t permissions = PermissionsOf(path);
    if (!(permissions & target::kModeOwnerWrite))
        return kIniPermissionErr;
    const int32_t descriptor = OpenTempFile(path, permissions, &tempPath);
    if (descriptor < 0)
        return descriptor;
    IniFileStamp stamp;
    int32_t status = WriteAll(descriptor, text, &stamp);
    if (!status)
        status = PutInPlace(ini, tempPath, path);
    if (status) {
        target::unlink(tempPath.c_str());
        return status;
    }
    ini->path = std::move(path);
    ini->stamp = stamp;
    return kIniOk;
}

int32_t IniSaveFile(IniFile* ini, const char* path)
{
    if (!path || !*path)
        return kIniPathErr;
    return WithIniMemory<int32_t>(kIniMemErr, [&] { return Save(ini, path); });
}
