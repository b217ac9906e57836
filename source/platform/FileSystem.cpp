#include "platform/FileSystem.h"
#include "platform/FileFaults.h"
#include "platform/FolderNames.h"
#include "platform/Kernel.h"
#include "platform/TextConversion.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <functional>
#include <new>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>
#include <vector>

static constexpr int32_t kFileError = 0x8000;
static constexpr char kStartVolume[] = "/c";
static constexpr std::string_view kHere = ".", kUp = "..";  // comparing string views checks their sizes first
static constexpr int kMostLinks = 16;

class Descriptor {
public:
    explicit Descriptor(int number = -1) : m_number(number) {}
    Descriptor(Descriptor&& other) : m_number(std::exchange(other.m_number, -1)) {}
    Descriptor& operator=(Descriptor&& other)
    {
        std::swap(m_number, other.m_number);
        return *this;
    }
    ~Descriptor()
    {
        if (m_number >= 0)
            ::close(m_number);
    }
    operator int() const { return m_number; }
    int Release() { return std::exchange(m_number, -1); }

private:
    int m_number;
};

static Descriptor gRoot;
static Descriptor gStartFolder;  // folder of the start volume, where nearly all paths begin. If it isn't open, each walk looks it up.
static std::string gRootFolder;

int32_t FailWith(int hostError)
{
    // The host has error codes that the target lacks: for too many links, and for a full quota (here a full
    // disk).
    int error = hostError == ELOOP ? EACCES : hostError == EDQUOT ? ENOSPC : hostError;
    return Fail(kFileError + error);
}
template <class Result> static Result Checked(Result result)
{
    if (result == Result(-1))
        FailWith(errno);
    return result;
}
template <class Object> static Object* Checked(Object* object)
{
    if (!object)
        FailWith(errno);
    return object;
}

static DIR* OpenFolder(int parent, const char* name)
{
    Descriptor folder(IsFileStepRefused(FileStep::kList) ? -1 : openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    DIR* entries = folder < 0 ? nullptr : fdopendir(folder);
    if (entries)
        folder.Release();
    return entries;
}

static bool IsAscii(uint8_t byte) { return byte < 0x80; }

// Programs have names in Windows-1252. Files that were copied from a PC have them in UTF-8.
static std::string InUtf8(const std::string& name)
{
    std::string text;
    for (const char& byte : name) {
        char16_t character = 0;
        if (IsAscii(byte)) {
            text += byte;
            continue;
        }
        MultiByteToWideChar(0, 0, &byte, 1, &character, 1);
        char bytes[3];
        text.append(bytes, PutUtf8(character, bytes));
    }
    return text;
}

// `error` tells why the exact name wasn't found. Some disks, such as those with NTFS, take only names in UTF-8.
static std::string NameWhateverItsCase(int folder, const std::string& name, int error)
{
    const std::string utf8 = InUtf8(name);
    struct stat status;
    if (utf8 != name && fstatat(folder, utf8.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
        return utf8;
    std::string found = error == ENOENT ? name : utf8;
    const bool mayExist = MayHoldName(folder, name) || (utf8 != name && MayHoldName(folder, utf8));
    DIR* entries = mayExist ? OpenFolder(folder, ".") : nullptr;
    if (!entries)
        return found;
    while (const dirent* entry = ::readdir(entries))
        if (!strcasecmp(entry->d_name, name.c_str()) || !strcasecmp(entry->d_name, utf8.c_str())) {
            found = entry->d_name;
            break;
        }
    ::closedir(entries);
    return found;
}

static bool IsStartVolume(std::string_view name) { return name == std::string_view(kStartVolume + 1); }

// A path that has been looked up: the open folder that contains its last name, and what that name stands for.
struct Place {
    Descriptor kept;
    int folder = -1;    // `kept`, the root or the start volume
    std::string name;   // the last name as it is spelt on the disk
    std::string asked;  // the last name as it is spelt in the path
    bool exists = false;
    struct stat status {};

    bool IsInUtf8() const { return name.size() > asked.size(); }  // though the path isn't
    // The last name with the letters of the path, but the capitals of the disk.
    std::string Spelling() const
    {
        if (!IsInUtf8())
            return name;
        std::string spelling = asked, letters = name;
        std::erase_if(letters, std::not_fn(IsAscii));
        for (size_t next = 0; char& letter : spelling)
            if (IsAscii(letter))
                letter = letters[next++];
        return spelling;
    }
};

// Returns whether the place is the start volume. That can't be moved or deleted, since its folder is always
// open.
static bool IsInUse(const Place& place) { return place.folder == gRoot && IsStartVolume(place.name); }

// Walks the path name by name with open folders, so that changes made meanwhile can't lead it out of the
// root: ".." returns to the folder from which it came, and a link is read and its names are walked in its
// place.
enum LastLink { kFollowLastLink, kKeepLastLink };  // kKeepLastLink: a link at the end of the path is not followed

class PathWalk {
public:
    // Stores in `spelling` the given path as it is spelt on the disk.
    PathWalk(const char* path, LastLink lastLink, OrNull<std::string*> spelling = nullptr) : m_spelling(spelling), m_lastLink(lastLink)
    {
        m_names.reserve(8);
        Add(path);
        if (*path != '/')
            Add(kStartVolume);
    }

    // Returns 0 or the host's error. It is no error if the last name doesn't exist.
    int Find(Place* place)
    {
        place->name = place->asked = ".";
        while (!m_names.empty()) {
            place->name = place->asked = std::move(m_names.back());
            m_names.pop_back();
            m_isNameOfLink = m_namesOfLinks > 0;
            m_namesOfLinks -= m_isNameOfLink;
            if (int error = Step(place))
                return error;
        }
        place->folder = Here();
        if (!m_folders.empty())
            place->kept = std::move(m_folders.back());
        if (place->name == kHere)
            place->exists = fstat(place->folder, &place->status) == 0;
        return 0;
    }

    // Call KeepFolderNames before the walk, and TakeFolderNames after it. The result has the names of the
    // folders that the walk has entered, and then the names that it hasn't reached, the next one last.
    void KeepFolderNames() { m_keepsFolderNames = true; }
    std::vector<std::string> TakeFolderNames() { return std::move(m_folderNames); }
    const std::vector<std::string>& NamesLeft() const { return m_names; }

private:
    int Here() const { return !m_folders.empty() ? m_folders.back() : m_isOnStartVolume ? gStartFolder : gRoot; }

    void Add(const char* path)  // puts the path's names in front of the remaining ones
    {
        for (std::string_view left = path; !left.empty();) {
            const size_t start = left.rfind('/') + 1;
            if (const std::string_view name = left.substr(start); !name.empty() && name != kHere)
                m_names.emplace_back(name);
            left = left.substr(0, start ? start - 1 : 0);
        }
    }

    int Step(Place* place)
    {
        if (place->name == kUp) {
            AddToSpelling("..");
            if (!m_folders.empty())
                m_folders.pop_back();
            else
                m_isOnStartVolume = false;
            if (!m_folderNames.empty())
                m_folderNames.pop_back();
            place->name = ".";
            return 0;
        }
        const bool isOnTheWay = !m_names.empty();
        if (isOnTheWay && !Enter(place)) {  // the usual case
            AddToSpelling(place->name);
            return 0;
        }
        if (!Look(place)) {
            place->name = NameWhateverItsCase(Here(), place->name, errno);
            if (!Look(place))
                return !isOnTheWay && errno == ENOENT ? 0 : errno;
        }
        AddToSpelling(place->Spelling());
        if (S_ISLNK(place->status.st_mode) && (isOnTheWay || m_lastLink == kFollowLastLink))
            return Follow(place);
        return isOnTheWay ? Enter(place) : 0;
    }

    void AddToSpelling(const std::string& name)
    {
        if (m_spelling && !m_isNameOfLink)
            m_spelling->append("/").append(name);
    }

    bool Look(Place* place)
    {
        place->exists = fstatat(Here(), place->name.c_str(), &place->status, AT_SYMLINK_NOFOLLOW) == 0;
        return place->exists;
    }

    int Enter(Place* place)
    {
        if (Here() == gRoot && gStartFolder >= 0 && IsStartVolume(place->name)) {
            m_isOnStartVolume = true;
        } else {
            Descriptor folder(openat(Here(), place->name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            if (folder < 0)
                return errno;
            m_folders.push_back(std::move(folder));
        }
        if (m_keepsFolderNames)
            m_folderNames.push_back(place->name);
        return 0;
    }

    int Follow(Place* place)
    {
        char target[PATH_MAX];
        ssize_t length = readlinkat(Here(), place->name.c_str(), target, sizeof target - 1);
        if (length < 0)
            return errno;
        if (++m_links > kMostLinks)
            return ELOOP;
        target[length] = 0;
        if (*target == '/') {
            m_folders.clear();
            m_folderNames.clear();
            m_isOnStartVolume = false;
        }
        const size_t left = m_names.size();
        Add(target);
        m_namesOfLinks += m_names.size() - left;
        place->name = ".";
        return 0;
    }

    bool m_isOnStartVolume = false;
    std::vector<Descriptor> m_folders;  // from the first folder below the root, or the start volume, to the current folder
    std::vector<std::string> m_names;   // remaining names, the next one last
    int m_links = 0;
    size_t m_namesOfLinks = 0;     // how many of the remaining names came from links
    bool m_isNameOfLink = false;   // whether the current name came from a link
    bool m_keepsFolderNames = false;
    std::vector<std::string> m_folderNames;
    std::string* m_spelling;
    LastLink m_lastLink;
};

static int FindPlace(const char* path, Place* place, LastLink lastLink = kFollowLastLink)
try {
    return gRoot < 0 || !*path ? ENOENT : PathWalk(path, lastLink).Find(place);
} catch (const std::bad_alloc&) {
    return ENOMEM;  // callers of system functions catch no exceptions
}
static int FindExisting(const char* path, Place* place, LastLink lastLink = kFollowLastLink)
{
    int error = FindPlace(path, place, lastLink);
    return error ? error : place->exists ? 0 : ENOENT;
}

std::string target::spelling(const char* path)
try {
    Place place;
    std::string spelling;
    return gRoot < 0 || PathWalk(path, kFollowLastLink, &spelling).Find(&place) || !place.exists ? "" : spelling;
} catch (const std::bad_alloc&) {
    return "";
}

std::string target::location(const char* path)
try {
    Place place;
    PathWalk walk(path, kFollowLastLink);
    walk.KeepFolderNames();
    (void)walk.Find(&place);
    std::vector<std::string> names = walk.TakeFolderNames(), left = walk.NamesLeft();
    left.push_back(place.name);
    for (; !left.empty(); left.pop_back())
        if (left.back() != "..")
            names.push_back(left.back());
        else if (!names.empty())
            names.pop_back();
    std::string location;
    for (const std::string& name : names)
        if (name != kHere)
            location.append("/").append(name);
    return location.empty() ? "/" : location;
} catch (const std::bad_alloc&) {
    return "";
}

static std::string HostPathOf(int folder)
{
    char path[PATH_MAX];
    const ssize_t length = readlink(("/proc/self/fd/" + std::to_string(folder)).c_str(), path, sizeof path);
    return {path, size_t(std::max<ssize_t>(length, 0))};
}

std::string target::hostPath(const char* path)
{
    Place place;
    if (FindPlace(path, &place))  // the path doesn't exist, so the host can't open the result either
        return HostPathOf(gRoot) + "/" + path;
    const std::string folder = HostPathOf(place.folder);
    return place.name == "." ? folder : folder + "/" + place.name;
}

std::string target::pathOfHost(const char* hostPath)
{
    const std::string root = HostPathOf(gRoot);
    const bool isBelow = !strncmp(hostPath, root.c_str(), root.size()) && hostPath[root.size()] == '/';
    return isBelow ? hostPath + root.size() : "";
}

int32_t SetRootFolder(const std::string& hostFolder)
{
    ::mkdir(hostFolder.c_str(), 0777);
    Descriptor root(::open(hostFolder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (root < 0)
        return FailWith(errno);
    for (const char* folder : {"c", "c/tmp", "c/fq-rt", "c/fq-rt/system"})
        if (mkdirat(root, folder, 0777) != 0 && errno != EEXIST)
            return FailWith(errno);
    const bool isLinked = !IsFileStepRefused(FileStep::kMakeLink) && symlinkat("c/tmp", root, "tmp") == 0;
    if (!isLinked && errno != EEXIST && mkdirat(root, "tmp", 0777) != 0)  // some disks have no links
        return FailWith(errno);
    gStartFolder = Descriptor(openat(root, kStartVolume + 1, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    gRoot = std::move(root);
    gRootFolder = hostFolder;
    return 0;
}

std::string RootFolder() { return gRootFolder; }

static int OpenPlace(const Place& place, int flags, int32_t permissions)
{
    bool writes = (flags & O_ACCMODE) != O_RDONLY;
    if (writes && place.exists && !(place.status.st_mode & S_IWUSR))
        return FailWith(EACCES);
    if (IsFileStepRefused(FileStep::kOpen))
        return FailWith(errno);
    const auto open = [&] { return Checked(openat(place.folder, place.name.c_str(), flags | O_NOFOLLOW | O_NOCTTY | O_CLOEXEC, permissions)); };
    if (place.exists || !(flags & O_CREAT))
        return open();
    const FolderChange change(place.folder);
    const int descriptor = open();
    if (descriptor >= 0)
        change.Added(place.name);
    return descriptor;
}

static int OpenPath(const char* path, int flags, int32_t permissions, LastLink lastLink = kFollowLastLink, bool onlyRegular = false)
{
    Place place;
    int error = FindPlace(path, &place, lastLink);
    if (!error && onlyRegular && place.exists && !S_ISREG(place.status.st_mode))
        error = EIO;
    return error ? FailWith(error) : OpenPlace(place, flags, permissions);
}

int32_t target::open(const char* path, int32_t flags, int32_t permissions)
{
    int hostFlags = flags & kReadWrite ? O_RDWR : flags & kWriteOnly ? O_WRONLY : O_RDONLY;
    hostFlags |= (flags & kCreate ? O_CREAT : 0) | (flags & kTruncate ? O_TRUNC : 0) | (flags & kExclusive ? O_EXCL : 0);
    return OpenPath(path, hostFlags, permissions, kFollowLastLink, flags & kOnlyRegular);
}

int32_t target::close(int32_t descriptor)
{
    const int result = ::close(descriptor);
    return Checked(IsFileStepRefused(FileStep::kClose) ? -1 : result);
}
FILE* target::fdopen(int32_t descriptor, const char* mode) { return Checked(::fdopen(descriptor, mode)); }

static FILE* OpenStream(const char* path, const char* mode, int32_t permissions, LastLink lastLink)
{
    int flags = *mode == 'r' ? 0 : *mode == 'w' ? O_CREAT | O_TRUNC : O_CREAT | O_APPEND;
    flags |= strchr(mode, '+') ? O_RDWR : *mode == 'r' ? O_RDONLY : O_WRONLY;
    flags |= lastLink == kKeepLastLink ? O_APPEND : 0;  // for logs: text that a crash handler appends is not overwritten
    Descriptor descriptor(OpenPath(path, flags, permissions, lastLink));
    if (descriptor < 0)
        return nullptr;
    FILE* stream = target::fdopen(descriptor, mode);
    if (stream)
        descriptor.Release();
    return stream;
}

FILE* target::fopen(const char* path, const char* mode) { return OpenStream(path, mode, 0777, kFollowLastLink); }
FILE* target::fopenPrivate(const char* path, const char* mode) { return OpenStream(path, mode, 0600, kKeepLastLink); }

int32_t target::fclose(FILE* stream) { return Checked(::fclose(stream)); }
int32_t target::fflush(FILE* stream) { return Checked(::fflush(stream)); }
int32_t target::ftruncate(int32_t descriptor, int64_t size)
{
    return Checked(IsFileStepRefused(FileStep::kCut) ? -1 : ::ftruncate(descriptor, size));
}

int32_t target::lock(int32_t descriptor)
{
    while (flock(descriptor, LOCK_EX) != 0)
        if (errno != EINTR)
            return FailWith(errno);
    return 0;
}

bool target::tryLock(int32_t descriptor) { return flock(descriptor, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; }

int32_t target::ioctl(int32_t descriptor, int32_t request, int32_t)
{
    if (request != kSyncRequest)
        return FailWith(EINVAL);
    // fsync also saves a new name of the file, which fdatasync leaves out
    return Checked(IsFileStepRefused(FileStep::kSync) ? -1 : gFilesAreSynced ? fsync(descriptor) : 0);
}

static void CopyStatus(const struct stat& from, target::FileStatus* to)
{
    *to = {uint32_t(from.st_mode), from.st_size, uint32_t(from.st_mtim.tv_sec), uint32_t(from.st_mtim.tv_nsec),
           from.st_ino, from.st_dev, uint32_t(from.st_nlink)};
}

int32_t target::stat(const char* path, FileStatus* status)
{
    Place place;
    if (int error = IsFileStepRefused(FileStep::kStatus) ? errno : FindExisting(path, &place))
        return FailWith(error);
    CopyStatus(place.status, status);
    return 0;
}

int32_t target::fstat(int32_t descriptor, FileStatus* status)
{
    struct stat found;
    if (IsFileStepRefused(FileStep::kStatus) || ::fstat(descriptor, &found) != 0)
        return FailWith(errno);
    CopyStatus(found, status);
    return 0;
}

int32_t target::statfs(const char* path, VolumeStatus* status)
{
    Place place;
    if (int error = FindExisting(path, &place))
        return FailWith(error);
    // The folder around it can be on another disk.
    const Descriptor itself(openat(place.folder, place.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct statfs found;
    if (itself < 0 || fstatfs(itself, &found) != 0)
        return FailWith(errno);
    *status = {int32_t(found.f_bsize), found.f_blocks, found.f_bfree, found.f_bavail,
               {uint32_t(found.f_fsid.__val[0]), uint32_t(found.f_fsid.__val[1])}};
    return 0;
}

int32_t target::mkdir(const char* path)
{
    Place place;
    int error = FindPlace(path, &place);
    if (!error && IsFileStepRefused(FileStep::kMakeFolder))
        error = errno;
    if (error)
        return FailWith(error);
    const FolderChange change(place.folder);
    const int32_t result = Checked(mkdirat(place.folder, place.name.c_str(), 0777));
    if (!result)
        change.Added(place.name);
    return result;
}

static int32_t UnlinkPlace(const Place& place, int flags)
{
    if (IsInUse(place))
        return FailWith(EBUSY);
    const FolderChange change(place.folder);
    const int32_t result = Checked(IsFileStepRefused(FileStep::kRemove) ? -1 : unlinkat(place.folder, place.name.c_str(), flags));
    if (!result)
        change.Removed(place.name);
    return result;
}

static int32_t Unlink(const char* path, int flags)
{
    Place place;
    int error = FindExisting(path, &place, kKeepLastLink);
    return error ? FailWith(error) : UnlinkPlace(place, flags);
}

int32_t target::rmdir(const char* path) { return Unlink(path, AT_REMOVEDIR); }
int32_t target::unlink(const char* path) { return Unlink(path, 0); }

int32_t target::remove(const char* path)
{
    Place place;
    int error = FindExisting(path, &place, kKeepLastLink);
    return error ? FailWith(error) : UnlinkPlace(place, S_ISDIR(place.status.st_mode) ? AT_REMOVEDIR : 0);
}

static bool SameEntry(const Place& one, const Place& other)
{
    struct stat a, b;
    return other.exists && one.name == other.name && fstat(one.folder, &a) == 0 && fstat(other.folder, &b) == 0 &&
           a.st_ino == b.st_ino && a.st_dev == b.st_dev;
}

// Gives a new file the old one's owner, group and mode. If that is refused, the file keeps its own.
static void KeepRights(const Place& file, const struct stat& old)
{
    const auto give = [&](uid_t owner) { return fchownat(file.folder, file.name.c_str(), owner, old.st_gid, AT_SYMLINK_NOFOLLOW); };
    if (give(old.st_uid) != 0)
        (void)give(uid_t(-1));  // only root may change the owner, but other users can choose among their groups
    (void)fchmodat(file.folder, file.name.c_str(), old.st_mode & target::kModePermissions, 0);
}

// Fails with EEXIST if the new name is taken.
static int RenameIfFree(const Place& from, const Place& to)
{
    const auto rename = [&](uint32_t flags) { return renameat2(from.folder, from.name.c_str(), to.folder, to.name.c_str(), flags); };
    const int result = IsFileStepRefused(FileStep::kRenameIfFree) ? -1 : rename(RENAME_NOREPLACE);
    if (!result || errno != EINVAL)
        return result;
    // Network disks and sticks with NTFS don't know that flag.
    struct stat other;
    if (fstatat(to.folder, to.name.c_str(), &other, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT ? rename(0) : -1;
    errno = EEXIST;
    return -1;
}

static int32_t Rename(const char* path, const char* newPath, bool mayReplace)
{
    Place from, to;
    int error = IsFileStepRefused(FileStep::kRename) ? errno : FindExisting(path, &from, kKeepLastLink);
    if (!error && IsInUse(from))
        error = EBUSY;
    if (!error)
        error = FindPlace(newPath, &to, kKeepLastLink);
    if (error)
        return FailWith(error);
    const bool isOnlyCase = SameEntry(from, to) && to.asked != to.Spelling();
    if (isOnlyCase) {
        to.name = to.IsInUtf8() ? InUtf8(to.asked) : to.asked;
        mayReplace = true;
    }
    if (mayReplace && to.exists && S_ISREG(to.status.st_mode))
        KeepRights(from, to.status);
    const FolderChange left(from.folder), joined(to.folder, left);
    const int32_t result = Checked(mayReplace ? renameat(from.folder, from.name.c_str(), to.folder, to.name.c_str()) : RenameIfFree(from, to));
    if (!result) {
        left.Removed(from.name);
        if (!to.exists || isOnlyCase)
            joined.Added(to.name);
    }
    return result;
}

int32_t target::rename(const char* path, const char* newPath) { return Rename(path, newPath, false); }
int32_t target::replace(const char* path, const char* newPath) { return Rename(path, newPath, true); }

bool target::isLink(const char* path)
{
    Place place;
    return !FindExisting(path, &place, kKeepLastLink) && S_ISLNK(place.status.st_mode);
}

int32_t target::utime(const char* path, uint32_t accessedSeconds, uint32_t modifiedSeconds)
{
    Place place;
    if (int error = FindExisting(path, &place))
        return FailWith(error);
    if (IsFileStepRefused(FileStep::kTimes))
        return FailWith(errno);
    const timespec times[2] = {{time_t(accessedSeconds), 0}, {time_t(modifiedSeconds), 0}};
    return Checked(utimensat(place.folder, place.name.c_str(), times, AT_SYMLINK_NOFOLLOW));
}

struct target::Folder {
    DIR* entries;
};

target::Folder* target::opendir(const char* path)
{
    Place place;
    if (int error = FindExisting(path, &place)) {
        FailWith(error);
        return nullptr;
    }
    DIR* entries = Checked(OpenFolder(place.folder, place.name.c_str()));
    Folder* folder = entries ? new (std::nothrow) Folder{entries} : nullptr;
    if (entries && !folder) {
        ::closedir(entries);
        FailWith(ENOMEM);
    }
    return folder;
}

int32_t target::readdir(Folder* folder, const char** name)
{
    const dirent* entry = nullptr;
    do {
        errno = 0;
        entry = IsFileStepRefused(FileStep::kList) ? nullptr : ::readdir(folder->entries);
        if (!entry && errno)
            return FailWith(errno);
    } while (entry && (!strcmp(entry->d_name, ".") || !strcmp(entry->d_name, "..")));
    *name = entry ? entry->d_name : nullptr;
    return 0;
}

int32_t target::closedir(Folder* folder)
{
    int32_t result = Checked(::closedir(folder->entries));
    delete folder;
    return result;
}

void target::ioDefPathGet(char* buffer) { strcpy(buffer, kStartVolume); }

char* target::getcwd(char* buffer, uint32_t size)
{
    if (size < sizeof kStartVolume) {
        FailWith(ERANGE);
        return nullptr;
    }
    return strcpy(buffer, kStartVolume);
}

const char* target::strerror(int32_t error) { return ::strerror(error & kFileError ? error - kFileError : error); }
