/*
 * Builds archives in memory, adds or replaces their files, changes entry flags, looks up and
 * renames names in the menus, and copies files out by path. An archive is a resource file: a
 * directory resource lists the entries, and an entry's number is the id under which its own
 * resources are stored. Adding reads what menus show of a unit from the data, looks up the name,
 * and then either swaps the resources of the existing entry or adds new resources first and the
 * directory entry last. Moving and removing by path check the paths and then rely on the functions
 * that open and extract archives.
 */
#include "loading/containers/ArchiveEdit.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/PaletteInfo.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/JQDataOptions.h"
#include <array>
#include <cstring>
#include <vector>

// A new archive gets both types once for each menu, under the ids that MenuID returns.
constexpr QuadChar kMenuRecords = MakeQuadChar("PLM2"), kMenuNames = MakeQuadChar("CPST");

// Any type but kUnitFileType gives the id of the control menu, so the type has to be checked with
// IsUnitType first, as FindMenuName does.
static int32_t MenuID(QuadChar fileType) { return fileType == kUnitFileType ? -1 : -2; }
static bool IsUnitType(QuadChar type) { return type == kUnitFileType || type == kControlFileType; }

// -- Making archives

// Adds a handle as a resource. On success the resource owns the handle, otherwise the caller does. A null handle adds nothing.
static MgErr AddHandle(int32_t refnum, QuadChar type, int32_t id, OrNull<ConstPStr> name, AutoDSHandle<UHandle>* handle)
{
    const MgErr err = *handle ? RAdd(*handle, refnum, type, id, name) : kNoErr;
    // The archive holds the handle from here on. Without Detach, the AutoDSHandle would free
    // memory that the archive still uses.
    if (!err)
        handle->Detach();
    return err;
}

// Adds a copy of the bytes as a resource.
static MgErr AddResource(int32_t refnum, QuadChar type, int32_t id, const char* name, const void* data, uint32_t size)
{
    // A Pascal string keeps its length in the first byte, so 256 bytes hold the longest one, with
    // 255 characters.
    uint8_t text[256];
    CToPStr(name, text);
    AutoDSHandle<UHandle> handle;
    const MgErr err = DSCopyBlockToHandle(handle.Slot(), data, size);
    // An empty name is passed on as null, so the resource gets no name.
    return err ? err : AddHandle(refnum, type, id, *name ? text : nullptr, &handle);
}

// Adds five resources: the directory, and records and names for each of the two menus. The first
// failure skips the rest, and ArchiveCreateInMemory then closes the file.
static MgErr FillNewArchive(int32_t refnum)
{
    // In a list of names, these four bytes are the leading count that RecountStringList compares,
    // here 0 strings.
    constexpr int32_t kNone = 0;
    // Bytes behind the copied header stay 0, and so does the header's count of entries.
    std::array<uint8_t, 60> directory{};
    const ArchiveHeader header{0, MakeQuadChar("adir"), kArchiveVersion, {0, 0}, 0};
    std::memcpy(directory.data(), &header, sizeof(header));
    MgErr err = AddResource(refnum, kArchiveDirectory, 0, "", directory.data(), directory.size());
    for (const auto& [id, name] : {std::pair(-2, "ctlMenu"), std::pair(-1, "paletteMenu")})
        for (const QuadChar type : {kMenuRecords, kMenuNames})
            err = err ? err : AddResource(refnum, type, id, name, &kNone, sizeof(kNone));
    return err;
}

// On success the caller gets an open archive without entries. On failure *refnum is 0 and nothing
// stays open.
MgErr ArchiveCreateInMemory(int32_t* refnum)
{
    ResFile* file = nullptr;
    *refnum = 0;
    if (const MgErr err = ResFileFactory::RCreateMemFile(&file, kArchiveCreator, kArchiveFileType))
        return err;
    *refnum = RMapResFile(file);
    const MgErr err = *refnum ? FillNewArchive(*refnum) : kMemErr;
    // The exchange clears *refnum, so that the caller can't use or close a file that is already
    // closed.
    if (err && *refnum)
        RCloseFile(std::exchange(*refnum, 0));
    return err;
}

// -- Files of an archive

static constexpr QuadChar kEntryResources[] = {
    MakeQuadChar("STR#"), MakeQuadChar("STRG"), MakeQuadChar("ICON"), MakeQuadChar("icl8"), MakeQuadChar("CONP"), MakeQuadChar("CPC2"),
    MakeQuadChar("CPD2"), MakeQuadChar("CPTM"), MakeQuadChar("CPCT"), MakeQuadChar("CPDI"), MakeQuadChar("HLPP"), MakeQuadChar("HLPT"),
    MakeQuadChar("TITL"), kZlibData,            kZeroPackedData,      kPlainData,           MakeQuadChar("HLPX"),
};

namespace {

// The resources of one entry. They stay out of the archive until it is certain that the entry can be removed.
class TakenResources {
public:
    // With room for one handle of each type, push_back in Take never allocates. It therefore can't
    // throw between removing a resource and recording its handle, which would lose the handle.
    TakenResources(int32_t refnum, int32_t id) : m_refnum(refnum), m_id(id) { m_taken.reserve(std::size(kEntryResources)); }
    // Frees what is still held: after a successful replacement the old resources, after PutBack
    // only those that could not be added again.
    ~TakenResources()
    {
        for (const Taken& taken : m_taken)
            DSDisposeHandle(taken.handle);
    }

    // Moves the resources of the entry from the archive into m_taken, in the order of
    // kEntryResources. The first error ends it, and the resources taken until then stay in
    // m_taken.
    [[nodiscard]] MgErr Take()
    {
        for (const QuadChar type : kEntryResources) {
            UHandle handle = nullptr;
            MgErr err = RGet(m_refnum, type, m_id, &handle);
            // An entry has only some of these types, so a missing one is no error.
            if (err == kResourceNotFoundErr)
                continue;
            if (!err)
                err = RRemove(handle, m_refnum);
            if (err)
                return err;
            m_taken.push_back({type, handle});
        }
        return kNoErr;
    }
    // The resources must have been taken by Take, and new ones with the same types and id must be
    // gone before.
    void PutBack(OrNull<ConstPStr> name)
    {
        // A handle that was added belongs to the archive again. Setting it to null here keeps the
        // destructor from freeing it.
        for (Taken& taken : m_taken)
            if (!RAdd(taken.handle, m_refnum, taken.type, m_id, name))
                taken.handle = nullptr;
    }

private:
    struct Taken {
        QuadChar type;
        UHandle handle;
    };
    int32_t m_refnum, m_id;
    std::vector<Taken> m_taken;
};

}  // namespace

// The temporary object frees the removed resources at the end of the statement. CodeOf is needed
// because reserving memory in the constructor can throw.
MgErr RemoveEntryResources(int32_t refnum, int32_t id)
{
    return CodeOf([&] { return TakenResources(refnum, id).Take(); });
}

// Flattens the type descriptor in the format of the given version. Without a descriptor, flat
// stays null and AddHandle adds nothing, which is a success.
static MgErr AddType(int32_t refnum, QuadChar type, int32_t id, OrNull<ConstPStr> name, uint32_t version, const TDR& td)
{
    JQDataOptions options(version);
    AutoDSHandle<UHandle> flat;
    const MgErr err = td ? FlattenSingleTD(&options, td, flat.Slot(), nullptr) : kNoErr;
    return err ? err : AddHandle(refnum, type, id, name, &flat);
}

// Adds what menus show of a unit. The unit works without it, so the first failure only ends the function.
static MgErr AddPaletteResources(int32_t refnum, int32_t id, OrNull<ConstPStr> name, uint32_t version, PaletteInfo* info)
{
    MgErr err = AddHandle(refnum, MakeQuadChar("ICON"), id, name, &info->icon);
    if (!err)
        err = AddHandle(refnum, MakeQuadChar("icl8"), id, name, &info->icon8);
    // A unit without a connector pane shows its control pane instead. If there is neither, only
    // the icons are added.
    const TDR& pane = info->connectorPane ? info->connectorPane : info->controlPane;
    if (err || !pane)
        return err;
    // The casts give the three pairs the same type, which the braced list needs in a range-based
    // for loop.
    for (const auto& [type, td] : {std::pair(MakeQuadChar("CONP"), &pane), std::pair(MakeQuadChar("CPC2"), static_cast<const TDR*>(&info->controlPane)),
                                   std::pair(MakeQuadChar("CPD2"), static_cast<const TDR*>(&info->indicatorPane))})
        err = err ? err : AddType(refnum, type, id, name, version, *td);
    for (const auto& [type, handle] : {std::pair(MakeQuadChar("STRG"), &info->strings), std::pair(MakeQuadChar("HLPP"), &info->helpPath),
                                       std::pair(MakeQuadChar("HLPT"), &info->helpTag), std::pair(MakeQuadChar("TITL"), &info->title)})
        err = err ? err : AddHandle(refnum, type, id, name, handle);
    return err;
}

// Stores the name as a list with a single string.
static MgErr AddNameList(int32_t refnum, int32_t id, ConstPStr name)
{
    // The list starts with a two-byte count, high byte first, so 0, 1 means one string.
    uint8_t list[2 + 256] = {0, 1};
    PStrCpy(list + 2, name);
    AutoDSHandle<UHandle> handle;
    // The size is 2 bytes of count, 1 length byte and the characters. The name "Sum" gives 3 + 3 =
    // 6 bytes: 0, 1, 3, 'S', 'u', 'm'. The longest name needs 3 + 255 = 258 bytes, exactly the
    // size of the array.
    const MgErr err = DSCopyBlockToHandle(handle.Slot(), list, 3u + name[0]);
    return err ? err : AddHandle(refnum, MakeQuadChar("STR#"), id, name, &handle);
}

// Translates the two add flags into flags of a directory entry. Other bits are dropped, so callers
// can't set further entry flags this way.
static uint32_t EntryFlags(ArchiveAddFlags addFlags)
{
    return (addFlags & kAddTopLevel ? uint32_t(ADEntry::kTopLevel) : 0) | (addFlags & kAddToPalette ? uint32_t(ADEntry::kInPalette) : 0);
}

// This only reports. FillEntry stores the type in any case.
static void ReportOldLibraryType(QuadChar type)
{
    if (type == 0x974C4942)
        DBG_REPORT(kDWarn, "Why are we trying to set this to a bogus type");
}

// Leaves id, name and creation date alone: a replaced entry keeps them, and AppendEntry sets them
// for a new one.
static void FillEntry(ADEntry* entry, const ArchiveNewFile& file, uint32_t flags)
{
    ReportOldLibraryType(file.type);
    entry->type = file.type;
    entry->version = file.version;
    entry->flags = flags;
    entry->reserved[0] = entry->reserved[1] = 0;
    entry->modified = file.modified;
}

// Swaps the resources of an entry and then updates the entry in place. The new data goes in under
// the old id, and missing palette resources don't stop the replacement.
static MgErr ReplaceEntry(int32_t refnum, UHandle directory, ADEntry* entry, AutoDSHandle<UHandle>* data, const ArchiveNewFile& file, PaletteInfo* info)
{
    uint8_t name[256];
    PStrCpy(name, entry->Name());
    // Whether the data is an instance decides about kAddToPalette, and the caller's own choice of
    // that flag is ignored.
    const uint32_t added = EntryFlags(info->isInstance ? file.flags | kAddToPalette : file.flags & ~kAddToPalette);
    TakenResources old(refnum, entry->id);
    MgErr err = old.Take();
    if (!err) {
        (void)AddPaletteResources(refnum, entry->id, name, file.version, info);
        // The old data was taken whether it was compressed or plain, so the new plain data is the
        // only data under this id.
        err = AddHandle(refnum, kPlainData, entry->id, name, data);
    }
    // If adding the data failed, the order matters: new resources have the same types and id as
    // the old ones, so removing them after PutBack would delete the old ones, too.
    if (err) {
        (void)RemoveEntryResources(refnum, entry->id);  // removes the resources added so far
        old.PutBack(name);
        return err;
    }
    // Only kInPalette can be switched off here. An entry with kTopLevel and kInPalette that gets
    // data without an instance, and no add flags, has added = 0 and keeps just kTopLevel.
    FillEntry(entry, file, (entry->flags & ~ADEntry::kInPalette) | added);
    return RChanged(directory);
}

// Numbers in gaps are not used again: entries 1, 2 and 7 give 8. An empty directory gives 1, so
// the result never meets the negative ids of the menus or the directory's id 0.
static int32_t UnusedID(const ArchiveDirectory& directory)
{
    int32_t highest = 0;
    for (const ADEntry& entry : directory)
        highest = std::max(highest, entry.id);
    return highest + 1;
}

static MgErr AppendEntry(const ArchiveDirectory& directory, ConstPStr name, const ArchiveNewFile& file, int32_t id)
{
    const uint32_t used = directory.UsedSize();
    // Shrinks the handle first, because bytes behind the last entry must not become part of the new one.
    MgErr err = DSSetHandleSize(directory.Handle(), used);
    if (!err)
        err = DSSetHSzClr(directory.Handle(), used + ADEntrySize(name));
    if (err)
        return err;
    // The address is taken after the handle has its final size, because resizing can move the
    // memory.
    ADEntry* const entry = reinterpret_cast<ADEntry*>(*directory.Handle() + used);
    FillEntry(entry, file, EntryFlags(file.flags));
    entry->id = id;
    entry->created = file.created;
    PStrCpy(const_cast<PStr>(entry->Name()), name);
    // The entry is counted once it is filled in.
    directory.Header()->count++;
    return RChanged(directory.Handle());
}

// Writes the directory last, so that it doesn't list an entry whose data could not be added. The
// id must be unused, because a failure removes all entry resources under it.
static MgErr AddEntry(int32_t refnum, const ArchiveDirectory& directory, AutoDSHandle<UHandle>* data, ConstPStr name, const ArchiveNewFile& file,
                      int32_t id, PaletteInfo* info)
{
    if (IsUnitType(file.type)) {
        (void)AddNameList(refnum, id, name);
        (void)AddPaletteResources(refnum, id, name, file.version, info);
    }
    MgErr err = AddHandle(refnum, kPlainData, id, name, data);
    if (!err)
        err = AppendEntry(directory, name, file, id);
    if (err)
        (void)RemoveEntryResources(refnum, id);
    return err;
}

static MgErr AddArchiveEntry(int32_t refnum, AutoDSHandle<UHandle>* data, ConstPStr name, const ArchiveNewFile& file, OrNull<int32_t*> idOut,
                             PaletteInfo* info)
{
    ArchiveDirectory directory;
    if (const MgErr err = directory.Read(refnum))
        return err;
    ADEntry* const entry = GetADEntryForName(refnum, name);
    // An existing entry only accepts a unit or control as its replacement. A new unit or control
    // is accepted only with noPalette, and a new file of another type always.
    const bool changesMenu = entry ? !IsUnitType(file.type) : IsUnitType(file.type) && !file.noPalette;
    if (changesMenu)
        return kNotSupportedErr;
    const int32_t id = entry ? entry->id : UnusedID(directory);
    const MgErr err = entry ? ReplaceEntry(refnum, directory.Handle(), entry, data, file, info) : AddEntry(refnum, directory, data, name, file, id, info);
    if (!err && idOut)
        *idOut = id;
    return err;
}

MgErr ArchiveAddMemoryFile(int32_t refnum, UHandle dataGivenAway, ConstPStr name, const ArchiveNewFile& file, OrNull<int32_t*> id,
                           OrNull<TMTypeList*> types)
{
    // Takes ownership before anything can fail, so the data is freed on every path that doesn't
    // hand it to the archive.
    AutoDSHandle<UHandle> owned(dataGivenAway);
    return CodeOf([&] {
        PaletteInfo info;
        if (IsUnitType(file.type)) {
            // The information is read from a copy, so the original handle remains for the archive.
            UHandle copy = nullptr;
            OrThrow(DSCopyHandle(&copy, dataGivenAway));
            if (const MgErr err = ReadKQInfoForPalette(&info, file.version, copy, types))
                return err;
        }
        return AddArchiveEntry(refnum, &owned, name, file, id, &info);
    });
}

// Removes an entry from the archive and from its menu; it can't be removed from only one of them.
MgErr ArchiveRemoveFile(int32_t refnum, ConstPStr name)
{
    ArchiveDirectory directory;
    const MgErr err = directory.Read(refnum);
    return err ? err : GetADEntryForName(refnum, name) ? kNotSupportedErr : kResourceNotFoundErr;
}

// Sets before it clears, so a bit in both arguments ends up cleared: flags 1, set 6 and clear 3
// give 7 and then 4.
MgErr ArcSetEntryFlags(int32_t refnum, ConstPStr name, uint32_t entryFlagsToSet, uint32_t entryFlagsToClear)
{
    ArchiveDirectory directory;
    ADEntry* const entry = GetADEntryForName(refnum, name);
    if (!entry || directory.Read(refnum))
        return kNotFoundErr;
    entry->flags = (entry->flags | entryFlagsToSet) & ~entryFlagsToClear;
    return RChanged(directory.Handle());
}

// -- The archive's menus

// Corrects the list's own count, which may be wrong.
static void RecountStringList(CPStrHandle list)
{
    // The list must have at least the four bytes of its count, which FindMenuName makes sure of.
    const uint32_t size = DSGetHandleSize(list);
    int32_t count = 0;
    // Each string takes a length byte and its characters, and one that would reach beyond the end
    // isn't counted. With 12 bytes, "Add" at 4 ends at 8. If the length there is 9, 8 + 1 + 9 = 18
    // exceeds 12, and the count is 1.
    for (uint32_t at = sizeof(int32_t); at < size && at + 1 + reinterpret_cast<uint8_t*>(*list)[at] <= size; count++)
        at += 1 + reinterpret_cast<uint8_t*>(*list)[at];
    if ((*list)->count == count)
        return;
    (*list)->count = count;
    (void)RChanged(UHandle(list));  // a read-only file keeps its old count
}

// Looks up a name for both menu functions. A missing name is no error here: it gives a negative
// index, and the callers decide what that means. The caller's name is only used in the report.
static MgErr FindMenuName(int32_t refnum, QuadChar type, ConstPStr name, const char* caller, CPStrHandle* list, int32_t* index)
{
    if (!IsUnitType(type)) {
        DBG_REPORT(kDWarnInternal, "invalid fileType: " << type << " passed to " << caller);
        return kArgErr;
    }
    if (const MgErr err = RGet(refnum, kMenuNames, MenuID(type), reinterpret_cast<UHandle*>(list)))
        return err;
    if (DSGetHandleSize(*list) < sizeof(int32_t))
        return kCorruptErr;
    // The count is corrected before the search, which gets the same list.
    RecountStringList(*list);
    *index = CPStrSearch(*list, name, [](const void* key, ConstPStr string) { return int32_t(!PStrEqual(static_cast<ConstPStr>(key), string)); });
    return kNoErr;
}

MgErr RenamePALMEntry(int32_t refnum, QuadChar type, ConstPStr oldName, ConstPStr newName)
{
    CPStrHandle list = nullptr;
    int32_t index = 0;
    MgErr err = FindMenuName(refnum, type, oldName, "RenamePALMEntry", &list, &index);
    if (!err)
        err = index < 0 ? kArgErr : CPStrReplace(list, newName, index);
    return err ? err : RChanged(UHandle(list));
}

// A missing name returns kNoErr with *exists false. After an error *exists is false as well, so
// the return value tells the two apart.
MgErr ExistsPALMEntry(int32_t refnum, ConstPStr name, QuadChar type, bool* exists)
{
    if (!exists) {
        DBG_REPORT(kDWarn, "null return pointer rexists passed into ExistsPALMEntry!");
        return kArgErr;
    }
    CPStrHandle list = nullptr;
    int32_t index = 0;
    const MgErr err = FindMenuName(refnum, type, name, "ExistsPALMEntry", &list, &index);
    *exists = !err && index >= 0;
    return err;
}

// -- Copying out of an archive

namespace {
// The values are also the positions of the error texts that ArchiveMoveFile loads, so changing a
// number would select another text.
enum MoveStep : int32_t {
    kNoStep = 0, kSourceName = 1, kExtract = 3, kOpenSource = 5, kRemoveSource = 6,
    kDestinationIsFolder = 22, kBadMode = 23, kPathNotAbsolute = 24, kDestinationIsArchive = 25,
};
}  // namespace

// Returns the first objection to the arguments, or kNoStep. Removing needs no destination, so that
// mode returns before the destination is used.
static MoveStep CheckMove(const PathRef& source, OrNull<const PathRef*> destination, ArchiveMoveMode mode)
{
    if (mode < kArchiveRemove || mode > kArchiveCopy)
        return kBadMode;
    if (!FIsAbsPath(&source))
        return kPathNotAbsolute;
    if (mode == kArchiveRemove)
        return kNoStep;
    if (!FIsAbsPath(destination))
        return kPathNotAbsolute;
    if (destination->IsDirectory())
        return kDestinationIsFolder;
    QuadChar type = 0, creator = 0;
    // A destination whose type can't be read counts as no archive.
    return !RGetFileTypeAndCreator(destination, &type, &creator) && type == kArchiveFileType ? kDestinationIsArchive : kNoStep;
}

// Sets the step before each call, so after an early return it names the call that failed.
// OpenArchive accepts only reading and refuses the mode used here, so the error is reported for
// kOpenSource.
static MgErr RemoveFromArchive(const PathRef& source, ConstPStr name, MoveStep* step)
{
    int32_t archive = 0;
    *step = kOpenSource;
    if (const MgErr err = OpenArchive(source.Parent(), &archive, kFMReadWrite))
        return err;
    *step = kRemoveSource;
    const MgErr err = ArchiveRemoveFile(archive, name);
    const MgErr closeErr = CloseArchive(archive);
    *step = err ? kRemoveSource : kNoStep;
    // An error from closing alone is returned without a step, and so without a text.
    return err ? err : closeErr;
}

// *type is written only after the arguments are accepted and the name is read, so callers should
// initialize it.
static MgErr MoveFile(const PathRef& source, OrNull<const PathRef*> destination, ArchiveMoveMode mode, QuadChar* type, MoveStep* step)
{
    uint8_t name[256];
    *step = CheckMove(source, destination, mode);
    if (*step)
        return kArgErr;
    *step = kSourceName;
    if (const MgErr err = FNamePtr(&source, name))
        return err;
    *type = 0;
    // Entries can't be removed from their archive, so nothing is moved, and the file at the destination stays.
    if (mode != kArchiveCopy)
        return RemoveFromArchive(source, name, step);
    const MgErr err = ArchiveExtractFile(source, destination, nullptr, type);
    *step = err ? kExtract : kNoStep;
    return err;
}

MgErr ArchiveMoveFile(const PathRef& absoluteSource, OrNull<const PathRef*> absoluteDestination, OrNull<PStr> errorText, ArchiveMoveMode mode, QuadChar* type)
{
    constexpr int32_t kStepTexts = 14551;
    MoveStep step = kNoStep;
    const MgErr err = MoveFile(absoluteSource, absoluteDestination, mode, type, &step);
    if (errorText) {
        // The text is empty after a success, and also if there is no application to load it from.
        errorText[0] = 0;
        if (step && gMGApp)
            (void)RGetIndString(gMGApp->GetJQRsrcFileRefNum(), errorText, kStepTexts, step);
    }
    return err;
}

MgErr FRemoveUseArc(const PathRef& path)
{
    uint8_t name[256];
    QuadChar type = 0;
    // The disk is tried first. If the path isn't in an archive either, the error from the disk is
    // returned, because it describes the real problem better than a failed search.
    const MgErr err = FRemove(&path);
    if (!err || FNamePtr(&path, name) || FileInArchive(path.Parent(), name, nullptr))
        return err;
    return ArchiveMoveFile(path, nullptr, nullptr, kArchiveRemove, &type);
}
