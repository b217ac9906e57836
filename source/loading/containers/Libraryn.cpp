/*
 * Carries out one archive operation for a calling program. Libraryn empties the caller's list, if
 * there is one, turns on arc caching and lets Perform choose the work; error codes and exceptions
 * both end up in *error. Queries, changes of an entry and listings run inside WithArchive, which
 * opens and closes the archive. Copying, moving and removing go through ArchiveMoveFile, and files
 * are only copied or moved out of an archive, not into one.
 */
#include "loading/containers/Libraryn.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ArchiveEdit.h"
#include "loading/containers/ArchiveFiles.h"
#include <bit>

static MgErr SetFourChars(OrNull<LStrHandle*> text, QuadChar code) { return LStrFromPtr(text, sizeof(code), &code); }

// The high byte is 1 to 16, and the stage 2, 4, 6 or 8. Some archives have the bytes in reverse order.
static bool IsVersion(uint32_t word)
{
    // 0x08508002 passes: its high byte is 8 and its stage, bits 12 to 15, is 8.
    const uint32_t stage = word >> 12 & 15;
    return word >> 24 >= 1 && word >> 24 <= 16 && stage >= 2 && stage <= 8 && stage % 2 == 0;
}
static uint32_t NormalVersion(uint32_t word)
{
    const uint32_t swapped = __builtin_bswap32(word);
    // A word that is valid as it stands is kept, even if its reverse would be valid too.
    // 0x02805008 has stage 5, so it is swapped to 0x08508002. A word that is valid in neither
    // order is returned unchanged.
    return !IsVersion(word) && IsVersion(swapped) ? swapped : word;
}

// -- One entry

static MgErr DataSize(int32_t archive, int32_t id, uint32_t* size)
{
    std::unique_ptr<ArchiveData> data;
    const MgErr err = GetArchiveData(archive, id, &data);
    *size = err ? 0 : data->GetSize();
    return err;
}

// The result points into the directory, so it must not outlive it.
static ADEntry* FindEntryIgnoringCase(const ArchiveDirectory& directory, ConstPStr name)
{
    for (ADEntry& entry : directory)
        if (PStrCaseEqual(entry.Name(), name))
            return &entry;
    return nullptr;
}

static MgErr DescribeEntry(int32_t archive, const ADEntry& entry, LibrarynInfo* info)
{
    info->version = NormalVersion(entry.version);
    MgErr err = DataSize(archive, entry.id, &info->size);
    if (!err)
        err = SetFourChars(&info->type, ADEntryType(entry));
    if (!err)
        err = SetFourChars(&info->creator, kArchiveCreator);
    // Both texts are emptied on failure, so the caller doesn't get the type of an entry that was
    // only partly described.
    if (err) {
        (void)LStrFromPtr(&info->type, 0, nullptr);
        (void)LStrFromPtr(&info->creator, 0, nullptr);
    }
    return err;
}

static MgErr GetOrSetInfo(int32_t archive, ConstPStr name, LibrarynInfo* info, bool set)
{
    ArchiveDirectory directory;
    if (const MgErr err = directory.Read(archive))
        return err;
    ADEntry* const entry = FindEntryIgnoringCase(directory, name);
    if (!entry)
        return kNotFoundErr;
    // This also runs before a change, so the caller's type, creator, version and size are
    // overwritten with those of the entry. Only the dates and the top-level flag are taken from
    // the caller.
    if (const MgErr err = DescribeEntry(archive, *entry, info))
        return err;
    if (!set) {
        info->created = ArcEntryCreateDate(entry, archive);
        info->modified = ArcEntryModDate(entry, archive);
        info->isTopLevel = (entry->flags & ADEntry::kTopLevel) != 0;
        return kNoErr;
    }
    entry->created = info->created;
    entry->modified = info->modified;
    // Replaces the one flag and keeps all others.
    entry->flags = (entry->flags & ~ADEntry::kTopLevel) | (info->isTopLevel ? uint32_t(ADEntry::kTopLevel) : 0);
    return RChanged(directory.Handle());
}

template <class Work> static MgErr WithArchive(const PathRef& path, FileOpenMode mode, Work work)
{
    int32_t archive = 0;
    if (const MgErr err = OpenArchive(path, &archive, mode))
        return err;
    const MgErr err = work(archive);
    const MgErr closeErr = CloseArchive(archive);
    // The archive is closed even if the work returned an error. If both fail, the work's error is
    // the one returned.
    return err ? err : closeErr;
}

static MgErr Info(const PathRef& path, LibrarynInfo* info, bool set)
{
    uint8_t name[256];
    if (!info)
        return kArgErr;
    if (const MgErr err = FNamePtr(&path, name))
        return err;
    // A query asks for read access only, so it doesn't need an archive that can be written.
    return WithArchive(path.Parent(), set ? kFMReadWrite : kFMReadOnly, [&](int32_t archive) { return GetOrSetInfo(archive, name, info, set); });
}

// -- Copying and moving

static bool IsArchiveName(const PathRef& path) { return PathRef::HasExtensionOfType(path.Name(), kArchiveFileType); }

// Copies or moves a file out of an archive. Creates the destination's folder if needed, and deletes it again on failure.
static MgErr TakeOut(const PathRef& source, const PathRef& destination, bool move, OrNull<PStr> errorText)
{
    const PathRef folder = destination.Parent();
    QuadChar type = 0;
    // Noted before the folder is made, so that a failure removes only a folder created here.
    const bool makesFolder = !folder.Exists();
    if (makesFolder)
        if (const MgErr err = FNewDir(&folder, FGetDefPerm(0777)))
            return err;
    const MgErr err = ArchiveMoveFile(source, &destination, errorText, move ? kArchiveMove : kArchiveCopy, &type);
    if (err && makesFolder)
        (void)FRemove(&folder);
    return err;
}

static MgErr CopyOrMove(const PathRef& source, const PathRef& destination, bool move, OrNull<PStr> errorText)
{
    const PathRef from = source.Parent(), to = destination.Parent();
    // A file in an archive is recognized by its parent being a file on the disk, while the path
    // itself isn't one.
    const bool fromArchive = from.IsFile() && !source.IsFile();
    // A parent that doesn't exist yet counts as an archive if it is named like one.
    const bool toArchive = to.IsFile() || (!to.Exists() && IsArchiveName(to));
    // The source must be a file in an archive or a plain file in a folder. A folder or a missing
    // file is refused.
    if (!fromArchive && !(from.IsDirectory() && source.IsFile()))
        return kArgErr;
    if (!toArchive && to.IsDirectory() && destination.IsDirectory())
        return kArgErr;
    if (fromArchive && !toArchive)
        return TakeOut(source, destination, move, errorText);
    // Adding a plain file to an archive, or moving a file within the same archive, gives
    // kNotSupportedErr. Everything else that gets here, such as copying between two archives or
    // between two folders, gives kArgErr.
    const bool writesArchive = !fromArchive ? toArchive : move && from.IsEqual(to, kIgnoreCase);  // adds to the archive, or renames in it
    return writesArchive ? kNotSupportedErr : kArgErr;
}

// -- Listing

// Empties the list. A new list may have no bytes yet, not even for its count.
static MgErr EmptyList(LibrarynList** list)
{
    const uint32_t size = DSGetHandleSize(list);
    // The count is limited to what the handle has room for: 52 bytes hold (52 - 4) / 24 = 2
    // entries, even if the count says more.
    const int32_t count = size < sizeof(int32_t) ? 0 : std::min<int32_t>((*list)->count, (size - sizeof(int32_t)) / sizeof(LibrarynEntry));
    for (int32_t i = 0; i < count; i++)
        for (LStrHandle text : {(*list)->entries[i].name, (*list)->entries[i].type, (*list)->entries[i].creator})
            DSDisposeHandle(text);
    if (const MgErr err = DSSetHSzClr(list, sizeof(int32_t)))
        return err;
    (*list)->count = 0;
    return kNoErr;
}

static MgErr DescribeForList(int32_t archive, const ADEntry& entry, LibrarynEntry* out)
{
    out->created = ArcEntryCreateDate(&entry, archive);
    out->modified = ArcEntryModDate(&entry, archive);
    out->version = NormalVersion(entry.version);
    MgErr err = PToLHStr(entry.Name(), &out->name);
    if (!err)
        err = SetFourChars(&out->type, ADEntryType(entry));
    return err ? err : SetFourChars(&out->creator, kArchiveCreator);
}

static MgErr List(const PathRef& path, LibrarynList** list)
{
    if (!list)
        return kArgErr;
    const MgErr err = WithArchive(path, kFMReadOnly, [list](int32_t archive) -> MgErr {
        ArchiveDirectory directory;
        if (const MgErr readErr = directory.Read(archive))
            return readErr;
        for (const ADEntry& entry : directory) {
            // Entries are added behind those already counted, so the list must have been emptied
            // before. Libraryn does that.
            const int32_t index = (*list)->count;
            if (const MgErr growErr = DSSetHSzClr(list, sizeof(int32_t) + uint32_t(index + 1) * sizeof(LibrarynEntry)))
                return growErr;
            (*list)->count++;
            // The entry is counted before it is filled in. If this fails halfway, EmptyList
            // therefore also disposes of the texts that this entry already has. The address is
            // taken after the resize, which may move the block.
            if (const MgErr entryErr = DescribeForList(archive, entry, &(*list)->entries[index]))
                return entryErr;
        }
        return kNoErr;
    });
    if (err)
        (void)EmptyList(list);  // can't fail, because the list only shrinks
    return err;
}

static MgErr Perform(LibrarynOperation operation, ConstPath path, ConstPath path2, LibrarynInfo* info, LibrarynList** list,
                     OrNull<PStr> errorText)
{
    if (!FIsAbsPath(path))
        return kArgErr;
    QuadChar type = 0;
    switch (operation) {
    case kLibrarynGetInfo: return Info(*path, info, false);
    case kLibrarynSetInfo: return Info(*path, info, true);
    case kLibrarynCopy:
    case kLibrarynMove: return FIsAbsPath(path2) ? CopyOrMove(*path, *path2, operation == kLibrarynMove, errorText) : kArgErr;
    case kLibrarynRemove: return ArchiveMoveFile(*path, nullptr, errorText, kArchiveRemove, &type);
    case kLibrarynList: return List(*path, list);
    default: return kArgErr;
    }
}

int32_t Libraryn(LibrarynOperation operation, Path path, OrNull<Path> path2, OrNull<LibrarynInfo*> info, OrNull<LibrarynListHandle> list,
                 uint8_t* failed, int32_t* error, OrNull<LStrHandle> errorText)
{
    // Starts as an empty string, so errorText is emptied if the operation has nothing to say.
    uint8_t text[256] = {0};
    *error = list ? EmptyList(list) : kNoErr;
    StartArcCaching();
    // CodeOf turns exceptions into codes, so the caching is stopped even if the operation throws.
    // If the list couldn't be emptied, nothing is performed.
    if (!*error)
        *error = CodeOf([&] { return Perform(operation, path, path2, info, list, text); });
    StopArcCaching();
    // If there is no memory for the text, it is left out and *error keeps the operation's own
    // result.
    if (errorText && !DSSetHandleSize(errorText, kLStrHeader + text[0]))
        PToLStr(text, *errorText);
    *failed = *error > 0;
    return *error == kMemErr ? kMemErr : kNoErr;
}
