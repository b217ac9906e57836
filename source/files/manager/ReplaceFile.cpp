#include "files/manager/ReplaceFile.h"
#include "files/paths/UnixPath.h"

static MgErr WriteAll(int32_t descriptor, std::span<const uint8_t> content)
{
    FILE* const stream = target::fdopen(descriptor, "wb");
    if (!stream) {
        const MgErr err = CheckedFileCall(-1);
        target::close(descriptor);
        return err;
    }
    MgErr err = fwrite(content.data(), 1, content.size(), stream) == content.size() ? kNoErr : kDiskFullErr;
    err = err ? err : CheckedFileCall(target::fflush(stream));
    err = err ? err : CheckedFileCall(target::ioctl(descriptor, target::kSyncRequest, 0));
    const MgErr closed = CheckedFileCall(target::fclose(stream));
    return err ? err : closed;
}

static MgErr OpenBeside(const std::string& path, uint32_t permissions, std::string* temporary, int32_t* descriptor)
{
    MgErr err = kExistsErr;
    for (int32_t number = 0; err == kExistsErr && number < 1000; number++) {
        *temporary = path.substr(0, path.rfind('/') + 1) + "jqp" + std::to_string(number) + ".tmp";
        *descriptor = target::open(temporary->c_str(), target::kReadWrite | target::kCreate | target::kExclusive, int32_t(permissions));
        err = *descriptor < 0 ? CheckedFileCall(-1) : kNoErr;
    }
    return err;
}

MgErr ReplaceFile(ConstPath path, std::span<const uint8_t> content)
{
    const UnixPath place = UnixPath::Fresh(path);
    target::FileStatus old;
    if (place.Error())
        return place.Error();
    const bool isThere = place.Stat(&old) == kNoErr;
    if (isThere && !(old.IsFile() && old.mode & target::kModeOwnerWrite))
        return kPermissionErr;
    std::string temporary;
    int32_t descriptor = -1;
    if (const MgErr err = OpenBeside(std::string(place), isThere ? old.mode & target::kModePermissions : 0666, &temporary, &descriptor))
        return err;
    MgErr err = WriteAll(descriptor, content);
    err = err ? err : CheckedFileCall(target::replace(temporary.c_str(), place));
    if (err)
        target::unlink(temporary.c_str());
    return err;
}
