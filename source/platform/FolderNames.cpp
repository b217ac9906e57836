#include "platform/FolderNames.h"
#include "platform/Kernel.h"
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_set>
#include <vector>

namespace {

// Some disks have dates in whole seconds. So another program can change a folder just after the engine has read or changed it, and the
// date remains the same. Therefore the names are read again when that second is over.
struct KnownFolder {
    dev_t disk;
    ino_t id;
    timespec changed;
    uint64_t unsureSince;  // time of the reading, or of the engine's first change after it; 0 if a later change would have another date
    bool hasOwnChanges;    // by the engine, since the names were read
    std::unordered_multiset<uint32_t> names;  // hashes of the names. Names with an equal hash are looked up on the disk.

    bool HasDateOf(const struct stat& status) const
    {
        return changed.tv_sec == status.st_mtim.tv_sec && changed.tv_nsec == status.st_mtim.tv_nsec;
    }
    bool IsCurrent(const struct stat& status) const
    {
        constexpr uint64_t kSecond = 1'100'000'000;   // a bit longer, because dates come from a clock that is some milliseconds late
        constexpr uint64_t kForEachName = 500'000;    // reading a large folder takes long, so that is done less often
        return HasDateOf(status) && (!unsureSince || TargetTime() - unsureSince <= kSecond + kForEachName * names.size());
    }
};

// A disk on a network can keep the engine waiting for long. So changes and readings of folders wait only for those on the same disk, or
// on one that happens to share its lock. The system numbers network disks consecutively, so these have different locks.
constinit WordLock gDiskLocks[61];
WordLock& LockOfDisk(const struct stat& folder) { return gDiskLocks[folder.st_dev % std::size(gDiskLocks)]; }

constexpr size_t kMostFolders = 4;
constinit WordLock gFoldersLock;  // for the list. No disk is asked while it is held.
std::vector<KnownFolder>& Folders()  // the most recently used folder comes first
{
    static std::vector<KnownFolder>& folders = *new std::vector<KnownFolder>;  // never destroyed: files are written until the process ends
    return folders;
}

uint32_t NumberOf(const char* name)
{
    uint32_t number = 2166136261;
    for (; *name; name++)
        number = (number ^ uint32_t(std::tolower(static_cast<unsigned char>(*name)))) * 16777619;
    return number;
}

KnownFolder* Find(const struct stat& status)
{
    std::vector<KnownFolder>& folders = Folders();
    const auto found = std::ranges::find_if(folders, [&](const KnownFolder& one) { return one.id == status.st_ino && one.disk == status.st_dev; });
    if (found == folders.end())
        return nullptr;
    std::rotate(folders.begin(), found, found + 1);
    return &folders.front();
}

void Keep(KnownFolder&& folder)
{
    std::vector<KnownFolder>& folders = Folders();
    std::erase_if(folders, [&](const KnownFolder& one) { return one.id == folder.id && one.disk == folder.disk; });
    folders.resize(std::min(folders.size(), kMostFolders - 1));
    folders.insert(folders.begin(), std::move(folder));
}

bool ReadNames(int folder, std::unordered_multiset<uint32_t>* names)
{
    const int descriptor = openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    DIR* const entries = descriptor < 0 ? nullptr : fdopendir(descriptor);
    if (!entries) {
        if (descriptor >= 0)
            ::close(descriptor);
        return false;
    }
    const struct Closer {
        DIR* entries;
        ~Closer() { ::closedir(entries); }
    } closer{entries};
    errno = 0;
    while (const dirent* entry = ::readdir(entries))
        names->insert(NumberOf(entry->d_name));
    return !errno;
}

}  // namespace

bool MayHoldName(int folderDescriptor, const std::string& name)
{
    struct stat status;
    if (fstat(folderDescriptor, &status) != 0)
        return true;
    const uint32_t number = NumberOf(name.c_str());
    const std::lock_guard turn(LockOfDisk(status));
    std::unique_lock lock(gFoldersLock);
    const KnownFolder* const known = Find(status);
    if (known && known->IsCurrent(status))
        return known->names.contains(number);
    const bool hasOldDate = known && known->HasDateOf(status) && !known->hasOwnChanges;
    lock.unlock();
    KnownFolder fresh{status.st_dev, status.st_ino, status.st_mtim, hasOldDate ? 0 : TargetTime(), false, {}};
    if (!ReadNames(folderDescriptor, &fresh.names))
        return true;
    const bool mayHold = fresh.names.contains(number);
    lock.lock();
    Keep(std::move(fresh));
    return mayHold;
}

static struct stat StatusOf(int folder)  // empty if the disk refuses
{
    struct stat status {};
    (void)fstat(folder, &status);
    return status;
}

static bool IsKnown(int folder)
{
    const struct stat status = StatusOf(folder);
    const std::lock_guard lock(gFoldersLock);
    const KnownFolder* const known = Find(status);
    return known && known->IsCurrent(status);
}

FolderChange::FolderChange(int folderDescriptor)
    : m_turn(LockOfDisk(StatusOf(folderDescriptor))), m_folder(folderDescriptor), m_isKnown(IsKnown(folderDescriptor)) {}
FolderChange::FolderChange(int folderDescriptor, const FolderChange&) : m_folder(folderDescriptor), m_isKnown(IsKnown(folderDescriptor)) {}

void FolderChange::Note(const std::string& name, bool isNew) const
{
    if (!m_isKnown)
        return;
    const struct stat status = StatusOf(m_folder);
    const std::lock_guard lock(gFoldersLock);
    KnownFolder* const known = Find(status);
    if (!known)
        return;
    const uint32_t number = NumberOf(name.c_str());
    try {
        if (isNew)
            known->names.insert(number);
        else if (const auto found = known->names.find(number); found != known->names.end())
            known->names.erase(found);
        known->changed = status.st_mtim;
        known->hasOwnChanges = true;
        if (!known->unsureSince)
            known->unsureSince = TargetTime();
    } catch (const std::bad_alloc&) {
        Folders().erase(Folders().begin());  // the folder will be read again
    }
}
