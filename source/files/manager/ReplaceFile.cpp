#include "files/manager/ReplaceFile.h"
#include "files/manager/AutoFile.h"
#include "files/manager/FileStream.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/UnixPath.h"
#include "platform/Tasks.h"
#include <memory>
#include <new>
#include <utility>

static constexpr char kPrefix[] = "jqp", kSuffix[] = ".tmp";

static std::string FolderOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

// -- Temporary files. The engine that writes one keeps it locked, so files left by an engine that has ended
// can be recognised.

static bool IsStillAt(const char* name, int32_t descriptor)
{
    target::FileStatus open, there;
    return target::fstat(descriptor, &open) == 0 && target::stat(name, &there) == 0 && open.id == there.id && open.disk == there.disk;
}

static bool RemoveLeft(const char* name)
{
    // Network disks refuse the lock if the file is opened only for reading. Another engine's file would then seem to be left.
    const int32_t descriptor = target::open(name, target::kReadWrite | target::kOnlyRegular, 0);
    const bool isRemoved = descriptor >= 0 && target::tryLock(descriptor) && IsStillAt(name, descriptor) && target::unlink(name) == 0;
    if (descriptor >= 0)
        target::close(descriptor);
    return isRemoved;
}

void RemoveLeftReplacements()
{
    const AutoFolder folder(target::opendir(kTempFolder));
    if (!folder)
        return;
    for (const char* name; target::readdir(folder, &name) == 0 && name;)
        if (const std::string_view text = name; text.starts_with(kPrefix) && text.ends_with(kSuffix))
            (void)RemoveLeft((std::string(kTempFolder) + "/" + name).c_str());
}

// -- Writing one

FileReplacement::FileReplacement(DiskPath path)
{
    const UnixPath text = UnixPath::Fresh(path);
    m_error = text.Error();
    m_path = text;
    Begin();
}

FileReplacement::FileReplacement(std::string path) : m_error(kNoErr), m_path(std::move(path)) { Begin(); }

// Creates the temporary file in the folder for temporary files, which is emptied at the start, or beside the
// target file if that is on another disk.
void FileReplacement::Begin()
{
    target::FileStatus place, temporary;
    if (!m_error && target::isLink(m_path.c_str()))
        m_path = target::location(m_path.c_str());  // replaces the file to which a link leads, not the link
    if (!m_error && target::stat(m_path.c_str(), &place) == 0) {
        m_error = place.IsFile() && place.mode & target::kModeOwnerWrite ? kNoErr : kPermissionErr;
        m_permissions = place.mode & target::kModePermissions;
    } else if (!m_error) {
        m_error = CheckedFileCall(target::stat(FolderOf(m_path).c_str(), &place));
    }
    if (m_error)
        return;
    const bool isSameDisk = target::stat(kTempFolder, &temporary) == 0 && temporary.disk == place.disk;
    m_error = CreateIn(isSameDisk ? std::string(kTempFolder) + "/" : FolderOf(m_path));
}

MgErr FileReplacement::CreateIn(const std::string& folderWithSlash)
{
    constexpr int32_t kMostAtATime = 1000;
    MgErr err = kExistsErr;
    for (int32_t number = 0; err == kExistsErr && number < kMostAtATime; number++)
        err = Create(folderWithSlash + kPrefix + std::to_string(number) + kSuffix);
    return err;
}

// Returns kExistsErr if the name is already in use.
MgErr FileReplacement::Create(const std::string& path)
{
    m_temporary = path;  // stored first, since it may run out of memory
    void* const memory = operator new(sizeof(FileStream), std::nothrow);
    if (!memory)
        return kMemErr;
    const auto create = [&] {
        return target::open(path.c_str(), target::kReadWrite | target::kCreate | target::kExclusive, int32_t(m_permissions));
    };
    int32_t descriptor = create();
    MgErr err = CheckedFileCall(descriptor);
    if (err == kExistsErr && RemoveLeft(path.c_str()))
        err = CheckedFileCall(descriptor = create());
    if (!err && !(target::tryLock(descriptor) && IsStillAt(path.c_str(), descriptor))) {
        target::close(descriptor);
        err = kExistsErr;
    }
    if (err) {
        operator delete(memory);
        return err;
    }
    m_file = new (memory) FileStream(descriptor);
    return kNoErr;
}

void FileReplacement::Drop()
{
    if (!m_file)
        return;
    target::unlink(m_temporary.c_str());
    FMClose(std::exchange(m_file, nullptr));
}

MgErr FileReplacement::Finish()
{
    if (!m_error)
        m_error = m_file->Sync();
    return FinishSynced();
}

MgErr FileReplacement::FinishSynced() { return PutInPlace(true); }

MgErr FileReplacement::FinishAsNew()
{
    if (!m_error)
        m_error = m_file->WriteOut();
    return PutInPlace(false);
}

MgErr FileReplacement::PutInPlace(bool overOld)
{
    const auto put = [&] {
        if (m_modified)
            target::utime(m_temporary.c_str(), *m_modified, *m_modified);
        return CheckedFileCall((overOld ? target::replace : target::rename)(m_temporary.c_str(), m_path.c_str()));
    };
    if (!m_error) {
        m_error = put();
        if (m_error && errnoGet() == target::kOtherDisk && !CopyBeside())
            m_error = put();
    }
    if (m_error)
        Drop();
    else
        FMClose(std::exchange(m_file, nullptr));  // all data has been written to the file
    return m_error;
}

// Copies the temporary file to the target's folder, for when it can't be moved there: two folders that seem
// to be on one disk may not be.
MgErr FileReplacement::CopyBeside()
{
    const std::string former = m_temporary;
    const std::unique_ptr<FileStream> from(std::exchange(m_file, nullptr));
    target::unlink(former.c_str());
    MgErr err = CreateIn(FolderOf(m_path));
    if (!err)
        err = from->GoTo(0);
    if (!err)
        err = CopyRest(from.get(), m_file);
    return err ? err : m_file->Sync();
}

MgErr CopyRest(File from, File to)
{
    uint8_t block[16384];
    for (;;) {
        uint32_t count = 0, written = 0;
        const MgErr err = from->Read(block, sizeof block, &count);
        if (err && err != kEndOfFileErr)
            return err;
        if (const MgErr writeErr = to->Write(block, count, &written))
            return writeErr;
        if (err)
            return kNoErr;
    }
}

MgErr ReplaceFile(DiskPath path, std::span<const uint8_t> content)
{
    FileReplacement file(path);
    uint32_t written = 0;
    MgErr err = file.Error();
    if (!err)
        err = file.Stream()->Write(content.data(), uint32_t(content.size()), &written);
    return err ? err : file.Finish();
}
