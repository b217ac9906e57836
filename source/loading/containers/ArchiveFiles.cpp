/*
 * Opens archives by path, shares the one opened last among its users, lists and finds files in
 * archives, and extracts them to a file, a temporary file or memory. OpenArchive and CloseArchive
 * count users in gCachedArc; an archive that is displaced while in use moves to gArchivesInUse
 * until its last user closes it. While caching is on, the cached archive stays open even without
 * users. Extraction finds an entry's number, gets its data and chooses the target by destination
 * and size. The caches and temporary files are global state without locks.
 */
#include "loading/containers/ArchiveFiles.h"
#include "config/ConfigManager.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/memory/AutoDeletor.h"
#include "exec/cleanup/CleanupTable.h"
#include "files/manager/FileBufs.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/BoundApp.h"
#include "loading/containers/Containers.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

// An open archive and the number of OpenArchive calls that are not closed yet. The file
// information is read when a date is first needed.
struct CachedArchive {
    int32_t refnum = 0;
    PathRef path;
    int32_t users = 0;
    bool hasInfo = false;
    FileInfoRec info;
};
CachedArchive gCachedArc;                   // no refnum: none
std::vector<CachedArchive> gArchivesInUse;  // when another took their place
// Counts nested starts; caching is on while it is above 0.
int32_t gCachingLevel;

// The pointer is valid only until the cached archive or the vector changes.
CachedArchive* FindOpenArchive(int32_t refnum)
{
    // An empty cache has refnum 0, so without the first test a refnum of 0 would match it.
    if (refnum && gCachedArc.refnum == refnum)
        return &gCachedArc;
    const auto found = std::ranges::find(gArchivesInUse, refnum, &CachedArchive::refnum);
    return found == gArchivesInUse.end() ? nullptr : &*found;
}

// Empties the cache. An archive without users is closed; one in use stays open under its refnum
// and is closed by CloseArchive later.
MgErr FlushCachedArchive()
{
    if (!gCachedArc.refnum)
        return kNoErr;
    const CachedArchive archive = std::exchange(gCachedArc, {});
    if (archive.users == 0)
        return RCloseFile(archive.refnum);
    if (archive.users > 1)
        DBG_REPORT(kDWarn, "Multiple people are referencing an archive being flushed.");
    return CodeOf([&] { gArchivesInUse.push_back(archive); });
}

MgErr CheckDirectory(int32_t refnum)
{
    ArchiveDirectory directory;
    const MgErr err = directory.Read(refnum);
    // A corrupt directory is examined further, because a newer format should be reported as newer
    // and not as corrupt.
    if (err && err != kCorruptErr)
        return err;
    const bool isEmpty = DSGetHandleSize(directory.Handle()) == 0;
    // The size is tested first, since a shorter handle has no complete header to read the version
    // from.
    const bool isNewer = DSGetHandleSize(directory.Handle()) >= sizeof(ArchiveHeader) && directory.Header()->version > kArchiveVersion;
    RRelease(directory.Handle());
    return isEmpty ? kArgErr : isNewer ? kNewerArchiveErr : err;
}

MgErr OpenArchiveFile(const PathRef& path, int32_t* refnum)
{
    // Opening from a container doesn't set the type, so the initial value lets such a file pass
    // the test below.
    QuadChar type = kArchiveFileType;
    const FilePlace place = FindPlace(path, nullptr);
    MgErr err = place.container ? place.Open(refnum) : ROpenFile(&path, kFMReadOnly, refnum, &type, nullptr);
    if (err && place.exists == kFolderThere)
        err = kNotFoundErr;
    if (!err)
        err = type == kArchiveFileType ? CheckDirectory(*refnum) : kArgErr;
    // The cached archive gives way only after the new one is open and checked. A failed attempt to
    // open leaves the cache as it was.
    if (!err)
        err = FlushCachedArchive();
    if (err && *refnum)
        RCloseFile(std::exchange(*refnum, 0));
    return err;
}

// Finds only archives opened by OpenArchive, and returns null for others.
const FileInfoRec* InfoOfArchive(int32_t refnum)
{
    CachedArchive* const archive = FindOpenArchive(refnum);
    if (!archive) {
        DBG_REPORT(kDPrintf, "GetCachedArchive returning NULL");
        return nullptr;
    }
    // After a failure the information is all 0, which means unknown dates. It is marked as read,
    // so the disk isn't asked again for each entry.
    if (!archive->hasInfo && FGetInfo(&archive->path, &archive->info))
        archive->info = {};
    archive->hasInfo = true;
    return &archive->info;
}

void ArchiveCacheCleanup(void*) { StopArcCaching(); }

}  // namespace

MgErr OpenArchive(const PathRef& path, int32_t* refnum, ReadOnlyMode mode)
{
    if (mode != kFMReadOnly)
        return kNotSupportedErr;
    *refnum = 0;
    // Only the cached archive is compared. One that moved to gArchivesInUse is opened again and
    // gets another refnum.
    if (gCachedArc.refnum && gCachedArc.path.IsEqual(path, kExactCase)) {
        *refnum = gCachedArc.refnum;
        gCachedArc.users++;
        return kNoErr;
    }
    if (const MgErr err = OpenArchiveFile(path, refnum))
        return err;
    // OpenArchiveFile has emptied the cache, so the other fields have their initial values and no
    // information of the previous archive remains.
    gCachedArc.refnum = *refnum;
    gCachedArc.path = path;
    gCachedArc.users = 1;
    return kNoErr;
}

MgErr CloseArchive(int32_t refnum, bool force)
{
    CachedArchive* const archive = FindOpenArchive(refnum);
    // An archive that wasn't opened by OpenArchive has no count of users and is closed directly.
    if (!archive)
        return RCloseFile(refnum);
    if (archive->users > 0)
        archive->users--;
    if (archive->users > 0)
        return kNoErr;
    // There are no users left here, so flushing really closes the file.
    if (archive == &gCachedArc)
        return IsArcCaching() && !force ? kNoErr : FlushCachedArchive();
    // The distance from the start of the vector gives the position to erase. The pointer must not
    // be used afterwards.
    gArchivesInUse.erase(gArchivesInUse.begin() + (archive - gArchivesInUse.data()));
    return RCloseFile(refnum);
}

bool IsArcCaching() { return gCachingLevel > 0; }
void StartArcCaching() { gCachingLevel++; }

void StopArcCaching()
{
    // After two starts, the first stop goes from 2 to 1 and returns, and the second reaches 0 and
    // closes the archive.
    if (--gCachingLevel < 0)
        DBG_REPORT(kDWarn, "stop arc caching?");
    if (gCachingLevel > 0)
        return;
    ReleaseContainers();
    // An archive still in use stays open. Its last CloseArchive closes it, because caching is off
    // by then.
    if (gCachedArc.users == 0)
        FlushCachedArchive();
}

int32_t RTSetArchiveCache(bool on)
{
    // The level changes only if the cleanup was registered or removed, so a start from here is
    // matched by a stop from the caller or from the cleanup.
    const int32_t done = RTSetCleanupProc(ArchiveCacheCleanup, nullptr, on ? kCleanupOnIdle : kCleanupRemove);
    if (done)
        on ? StartArcCaching() : StopArcCaching();
    return done;
}

uint32_t ArcEntryModDate(const ADEntry* entry, int32_t refnum)
{
    if (entry->modified)
        return entry->modified;
    const FileInfoRec* const info = InfoOfArchive(refnum);
    return info ? info->modified : 0;
}

uint32_t ArcEntryCreateDate(const ADEntry* entry, int32_t refnum)
{
    if (entry->created)
        return entry->created;
    const FileInfoRec* const info = InfoOfArchive(refnum);
    return info ? info->created : 0;
}

// -- Asking

// Asks an archive. A bound application's own file is an archive that is open already.
template <class Ask> static MgErr AskArchive(const PathRef& archive, Ask ask)
{
    // Only kNotFoundErr from the bound application leads to a second attempt by path; success and
    // other errors are final.
    if (const BoundApp* const app = GetBoundApp(); app && app->path.IsEqual(archive, kIgnoreCase))
        if (const MgErr err = ask(app->refnum); err != kNotFoundErr)
            return err;
    int32_t refnum = 0;
    MgErr err = OpenArchive(archive, &refnum, kFMReadOnly);
    if (!err)
        err = ask(refnum);
    if (refnum)
        CloseArchive(refnum);
    return err;
}

MgErr FileInArchive(const PathRef& archive, ConstPStr name, OrNull<QuadChar*> type)
{
    return AskArchive(archive, [&](int32_t refnum) { return FileInArcRefNum(refnum, name, type, nullptr, nullptr); });
}

MgErr ArchiveDirListPat(const PathRef& archive, CPStrHandle names, OrNull<ListedTypesHandle> details, ListingOrder order, int32_t options,
                        OrNull<ConstPStr> pattern)
{
    return AskArchive(archive, [&](int32_t refnum) { return ArchiveDirList(refnum, names, nullptr, details, order, options, pattern); });
}

// -- Extracting

static MgErr SetDatesOfEntry(int32_t archive, int32_t id, ConstPath file)
{
    const ADEntry* const entry = GetADEntryForID(archive, id);
    // Without an entry there are no dates to copy, and the extracted file keeps its own.
    if (!entry)
        return kNoErr;
    CFInfoRec info;
    if (const MgErr err = FGetInfo64(file, &info))
        return err;
    info.created = ArcEntryCreateDate(entry, archive);
    info.modified = ArcEntryModDate(entry, archive);
    (void)FSetInfo64(file, &info);  // the file is usable with another date, too
    return kNoErr;
}

static MgErr ExtractToFile(int32_t archive, int32_t id, ArchiveData* data, ConstPath destination, OrNull<int32_t*> refnum)
{
    FileOutputBuf buffer(destination);
    MgErr err = CodeOf([&] { return data->WriteToOutput(&buffer); });
    // The buffer is closed before the dates are set, since writing the rest of it later would
    // change the modification date again. Closing can also report a failed write.
    if (!err)
        err = buffer.Close();
    if (!err)
        err = SetDatesOfEntry(archive, id, destination);
    return err || !refnum ? err : ROpenFile(destination, kFMReadOnly, refnum, nullptr, nullptr);
}

static MgErr ExtractToMemory(ArchiveData* data, int32_t* refnum)
{
    AutoDSHandle<UHandle> contents;
    const MgErr err = ReadArchiveData(data, contents.Slot());
    return err ? err : OpenInMemory(&contents, refnum);
}

// Two temporary files keep large data out of memory. A file that is still read as a resource file isn't touched. While both are
// read, and if the disk is full, large data is opened from memory, too.
namespace {
struct TemporaryFile {
    const char* format;
    Path path;
    int32_t refnum;

    bool IsBusy() const
    {
        // The attributes aren't used: the call succeeds only while the resource file is still
        // open.
        ResAttribute attributes = kResNoAttributes;
        return refnum && !RGetFileAttrs(refnum, &attributes);
    }
};
TemporaryFile gTemporaryFiles[] = {{"uarc%ld.tmp", nullptr, 0}, {"uarc2%ld.tmp", nullptr, 0}};
}  // namespace

static MgErr CreateTemporaryFile(TemporaryFile** out, File* file)
{
    // Takes the first file that isn't busy. Its path is made once and used again later. If both
    // are busy, the result is kIOErr, and the caller falls back to memory.
    for (TemporaryFile& temporary : gTemporaryFiles) {
        if (temporary.IsBusy())
            continue;
        if (!temporary.path)
            temporary.path = FTmpFilePath(temporary.format, nullptr);
        *out = &temporary;
        if (!temporary.path)
            return kMemErr;
        const MgErr err = FCreateAlways(file, temporary.path, FGetDefPerm(0666), kFMReadWrite, kFMDenyNone, nullptr);
        if (!err)
            // The file lasts as long as it is open, and ends with the engine at the latest.
            (void)FRemove(temporary.path);
        return err;
    }
    return kIOErr;
}

static MgErr ExtractToTemporaryFile(ArchiveData* data, int32_t* refnum)
{
    TemporaryFile* temporary = nullptr;
    File file = nullptr;
    if (const MgErr err = CreateTemporaryFile(&temporary, &file))
        return err;
    FileOutputBuf buffer(file);
    MgErr err = CodeOf([&] { return data->WriteToOutput(&buffer); });
    // Closing the buffer leaves the file itself open, which is needed to open it as a resource
    // file next. The first error is the one returned.
    const MgErr closeErr = buffer.Close();
    err = err ? err : closeErr;
    if (!err)
        err = ROpenFMFile(file, kFMReadOnly, refnum, nullptr, nullptr);
    if (!err) {
        // IsBusy uses this number to see when the file can be used again.
        temporary->refnum = *refnum;
        return kNoErr;
    }
    (void)FSetEOF(file, 0);
    // No resource file took over the open file, so it is closed here after it was emptied.
    FMClose(file);
    return err;
}

// The setting is read once, at the first call. A missing or negative value gives kMaxSizeInMemory,
// and 0 sends data of every size to a temporary file first.
static uint32_t MaxSizeInMemory()
{
    static const int32_t size = [] {
        int32_t configured = kMaxSizeInMemory;
        return !CfgGetDefault(kCfgI32, "maxKQSizeForMemoryUncompress", &configured) && configured >= 0 ? configured : kMaxSizeInMemory;
    }();
    return uint32_t(size);
}

static bool IsDestination(OrNull<ConstPath> path) { return path && path->IsValid() && path->Depth() > 0; }

MgErr ArchiveExtractResource(int32_t archiveRef, int32_t id, OrNull<ConstPath> destination, OrNull<int32_t*> refnum)
{
    const bool toFile = IsDestination(destination);
    if (refnum)
        *refnum = 0;
    else if (!toFile)
        return kArgErr;
    std::unique_ptr<ArchiveData> data;
    if (const MgErr err = GetArchiveData(archiveRef, id, &data))
        return err;
    if (toFile)
        return ExtractToFile(archiveRef, id, data.get(), destination, refnum);
    // With the default limit, 4194303 bytes go to memory and 4194304 to a temporary file. If that
    // fails, the data is still opened from memory.
    if (data->GetSize() >= MaxSizeInMemory() && !ExtractToTemporaryFile(data.get(), refnum))
        return kNoErr;
    return ExtractToMemory(data.get(), refnum);
}

MgErr ArchiveExtractResource(int32_t archiveRef, ConstPStr name, OrNull<ConstPath> destination, OrNull<int32_t*> refnum)
{
    int32_t id = 0;
    const MgErr err = FileInArcRefNum(archiveRef, name, nullptr, &id, nullptr);
    return err ? err : ArchiveExtractResource(archiveRef, id, destination, refnum);
}

MgErr ArchiveExtractFile(const PathRef& file, OrNull<ConstPath> destination, OrNull<int32_t*> refnum, OrNull<QuadChar*> type)
{
    if (refnum)
        *refnum = 0;
    if (type)
        *type = 0;
    uint8_t name[256];
    if (const MgErr err = FNamePtr(&file, name))
        return err;
    int32_t archive = 0;
    // Apart from a lack of memory, every failure to open the parent as an archive means that there
    // is no such file.
    if (const MgErr err = OpenArchive(file.Parent(), &archive, kFMReadOnly))
        return err == kMemErr ? err : kNotFoundErr;
    MgErr err = FileInArcRefNum(archive, name, type, nullptr, nullptr);
    if (!err)
        err = ArchiveExtractResource(archive, name, destination, refnum);
    // The extracted file has its own contents, so the archive can be closed while it is open.
    const MgErr closeErr = CloseArchive(archive);
    return err ? err : closeErr;
}

void CloseArchiveFiles()
{
    ReleaseContainers();
    if (gCachedArc.refnum)
        DBG_REPORT(kDWarn, "CleanUpCache: gCachedArc.path non-NULL");
    // Without users, the flush below closes the archive instead of keeping it in gArchivesInUse.
    gCachedArc.users = 0;
    gCachingLevel = 0;
    FlushCachedArchive();
    for (TemporaryFile& temporary : gTemporaryFiles) {
        if (!temporary.path)
            continue;
        // The file is usually gone already, because it was removed right after its creation, so
        // kNotFoundErr isn't reported.
        if (const MgErr err = FRemove(temporary.path); err && err != kNotFoundErr)
            DBG_REPORT(kDWarnInternal, "error removing archive.kq: " << err);
        FDestroyPath(&temporary.path);
    }
}
