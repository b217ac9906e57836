/*
 * Turns a unit's identity into an open source, or into an explanation of why there is none.
 * LocateKQSource serves loads: it asks OpenInstanceKQSource first, then lets a KQSourceLocator
 * look for the file, and notes a failure in the LoadState. OpenKQSourceForIdentity serves callers
 * that don't want a search, and tries the instance, a piece of an amalgamation and the place that
 * the identity names, in that order. In both, kLocaterNotRun means that a step doesn't apply and
 * the next one may try. The remaining functions read a file's type and correct the case of a path.
 */
#include "loading/KQFiles.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/FListDir.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/Containers.h"
#include "loading/InstanceLoading.h"
#include "loading/LoadProgress.h"
#include "loading/LoadSources.h"
#include "loading/ResFileLocator.h"
#include "loading/TypeResources.h"
#include "text/strings/StringUtils.h"
#include "units/PieceNames.h"

std::string WhyNoUnit(MgErr err)
{
    if (err == kNotFoundErr)
        return "there is no such file";
    if (err == kPermissionErr)
        return "the user who runs the engine has no permission to read the file";
    return "this is no program unit, or it is damaged (error " + std::to_string(err) + ")";
}

LoadState::LocaterResult LocateKQSource(LinkIdentity* identityInOut, LoadInstrumentSource** source, LoadState* load)
{
    // Any answer but kLocaterNotRun is final, even a failure, so the locator runs only for units
    // that OpenInstanceKQSource doesn't handle.
    if (const auto found = OpenInstanceKQSource(identityInOut, source, load); found != LoadState::kLocaterNotRun)
        return found;
    KQSourceLocator locator(*identityInOut, kAnyKQFileType, load);
    if (const MgErr err = locator.LocateFile()) {
        // KQRF::Open answers kWrongFileKindErr for an existing file outside a container that it
        // can't open. Reading the type again shows whether permission was the cause, so that the
        // person isn't told that the file is damaged.
        const bool isHidden = err == kWrongFileKindErr && GetKQFileType(*identityInOut, kAnyKQFileType, nullptr) == kPermissionErr;
        load->NoteProblem(*identityInOut, WhyNoUnit(isHidden ? kPermissionErr : err));
        return load->cancelled ? LoadState::kSearchCancelled : LoadState::kLocaterCleared;
    }
    *source = locator.GetKQSource();
    *identityInOut = locator.GetIdentity();
    return locator.LocaterResults();
}

// -- Without a search

LoadState::LocaterResult LocateKQSourceWithoutSearch(const LinkIdentity& identity, LoadInstrumentSource** source)
{
    if (!IsAmalgamationPieceIdentity(identity))
        return LoadState::kLocaterNotRun;
    LoadState load(identity, LoadStateFlags::kNoSearch | LoadStateFlags::kNoDialog | LoadStateFlags::kNoProg);
    KQSourceLocator locator(identity, kAnyKQFileType, &load);
    if (locator.LocateFile())
        return LoadState::kLocaterCleared;
    *source = locator.GetKQSource();
    return locator.LocaterResults();
}

// Tells whether the "folder" is a class library, which may lie on the disk, in a container, or only in memory.
static bool IsClassLibrary(const PathRef& folder)
{
    return PathRef::GetTypeFromExtension(folder.Name()) == MakeQuadChar("CLIB") && !folder.IsDirectory();
}

static MgErr OpenWhereItLies(const LinkIdentity& identity, LoadInstrumentSource** source)
{
    const FilePlace place = FindPlaceToOpen(identity);
    const PathRef folder = identity.GetPath()->Parent();
    int32_t refnum = 0;
    // A refnum of 0 afterwards means that nothing was extracted, whatever the call returned. The
    // ordinary opening below then supplies the error.
    if (!place.exists && IsClassLibrary(folder))
        (void)Component<IClassLinker>::Get().ExtractFromUDClassLibrary(identity, folder, &refnum);
    if (!refnum)
        return OpenKQFileSource(source, identity, place, true);
    const MgErr err = OpenKQFileSource(source, identity, refnum, true);
    // The source takes the file over only when it opens without an error, so after a failure it
    // must be closed here.
    if (err)
        RCloseFile(refnum);
    return err;
}

LoadState::LocaterResult OpenKQSourceForIdentity(const LinkIdentity& identity, LoadInstrumentSource** source)
{
    LoadState::LocaterResult result = LoadState::kLocaterCleared;
    const MgErr err = CodeOf([&] {
        LinkIdentity found = identity;
        LoadState load(identity, LoadStateFlags::kNoSearch | LoadStateFlags::kNoDialog | LoadStateFlags::kNoProg);
        result = OpenInstanceKQSource(&found, source, &load);
        if (result == LoadState::kLocaterNotRun)
            result = LocateKQSourceWithoutSearch(identity, source);
        if (result == LoadState::kLocaterNotRun)
            result = identity.GetPath() && !OpenWhereItLies(identity, source) ? LoadState::kFoundWhereExpected : LoadState::kLocaterCleared;
    });
    // After an exception, result may still hold the answer of an earlier step, so it isn't used.
    return err ? LoadState::kLocaterCleared : result;
}

// -- Types

MgErr GetKQFileType(const LinkIdentity& identity, QuadChar wantedOrAny, OrNull<QuadChar*> typeOut)
{
    const FilePlace place = FindPlace(identity);
    // For a unit in a container the type is already known from FindPlace; for others it is read
    // from the file, and overwrites this one.
    QuadChar type = place.info.type, creator = 0;
    if (!place.container)
        if (const MgErr err = RGetFileTypeAndCreator(identity.GetPath(), &type, &creator))
            return err;
    // Stored before the check, so the caller learns the type even when it gets
    // kNotResourceFileErr, but not after a read error.
    if (typeOut)
        *typeOut = type;
    return IsAcceptableFileType(type, wantedOrAny, true) ? kNoErr : kNotResourceFileErr;
}

// -- Names that differ in case

// Returns the entry with exactly that name, or else the only one that differs in case. Returns null if there is none, or several.
static const FolderEntry* FindEntry(const std::vector<FolderEntry>& entries, const std::string& name)
{
    const FolderEntry* found = nullptr;
    for (const FolderEntry& entry : entries) {
        if (entry.name == name)
            return &entry;
        if (PathRef::StringsEqual(entry.name, name, kIgnoreCase)) {
            if (found)
                return nullptr;
            found = &entry;
        }
    }
    return found;
}

// Lists a folder, or an archive that stands for one.
static MgErr ListPlace(const PathRef& place, std::vector<FolderEntry>* entries)
{
    if (!place.IsFile())
        return ListFolder(&place, 0, entries);
    AutoDSHandle<CPStrHandle> names(NewHandleOf<CPStr>());
    if (!names)
        return kMemErr;
    if (const MgErr err = ArchiveDirListPat(place, names, nullptr, kOrderAsStored, 0, nullptr))
        return err;
    for (int32_t i = 0; i < (*names.Get())->count; i++)
        entries->push_back({StdStringFromPStr(CPStrIndex(names, i)), kListedFile, 0});
    return kNoErr;
}

// Rebuilds the path from the root, one name at a time. With /lib/Foo.kq on a disk that
// distinguishes case, /Lib/foo.kq fails first at Lib, which the listing of the root corrects to
// /lib, and then at foo.kq, which becomes /lib/Foo.kq. The caller's path is overwritten only at
// the end, so a failure halfway leaves it alone.
bool FindPathCaseInsensitive(Path absolutePathInOut)
{
    if (!absolutePathInOut || !absolutePathInOut->IsOfType(PathRef::kAbsolute) || absolutePathInOut->Depth() == 0)
        return false;
    PathRef real(PathRef::kAbsolute);
    const MgErr err = CodeOf([&]() -> MgErr {
        for (int32_t i = 0; i < absolutePathInOut->Depth(); i++) {
            PathRef next = real;
            next.Append(absolutePathInOut->ItemAt(i));
            if (!next.Exists()) {
                std::vector<FolderEntry> entries;
                if (const MgErr listErr = ListPlace(real, &entries))
                    return listErr;
                const FolderEntry* const entry = FindEntry(entries, absolutePathInOut->ItemAt(i));
                if (!entry)
                    return kNotFoundErr;
                // Start again from the parent, since next already ends in the wrong name.
                next = real;
                next.Append(entry->name);
            }
            real = next;
        }
        return kNoErr;
    });
    if (err || real.IsEqual(*absolutePathInOut, kExactCase))
        return false;
    DBG_REPORT(kDPrintf, "case insensitive match! " << *absolutePathInOut << " : " << real);
    *absolutePathInOut = real;
    return true;
}
