#include "loading/KQFiles.h"
#include "context/JQContext.h"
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

static std::string WhyNot(MgErr err)
{
    if (err == kNotFoundErr)
        return "there is no such file";
    return "this is no program unit, or it is damaged (error " + std::to_string(err) + ")";
}

LoadState::LocaterResult LocateKQSource(LinkIdentity* identity, LoadInstrumentSource** source, LoadState* load)
{
    if (const auto found = OpenInstanceKQSource(identity, source, load); found != LoadState::kLocaterNotRun)
        return found;
    KQSourceLocator locator(*identity, kAnyKQFileType, load);
    if (const MgErr err = locator.LocateFile()) {
        load->NoteProblem(*identity, WhyNot(err));
        return load->cancelled ? LoadState::kSearchCancelled : LoadState::kLocaterCleared;
    }
    *source = locator.GetKQSource();
    *identity = locator.GetIdentity();
    return locator.LocaterResults();
}

// -- Units in the file that an application was started from

struct BoundPlace {
    int32_t file;  // open; 0: the unit lies elsewhere
    PathRef inside;
    QuadChar kind;
};

static BoundPlace PlaceInBoundFile(const LinkIdentity& identity)
{
    const JQContext* const context = identity.GetContext();
    Path bound = nullptr;
    if (!context || !context->GetBoundFile() || !identity.GetPath() || context->GetBoundFilePath(&bound) || !bound)
        return {};
    const QuadChar kind = identity.IsInContainerFile() ? kInArchive : kInZip;
    const PathRef inside = ContainerRelativePath(*bound, *identity.GetPath(), kind);
    FDestroyPath(&bound);
    return inside.IsValid() && inside.Depth() > 0 ? BoundPlace{context->GetBoundFile(), inside, kind} : BoundPlace{};
}

bool IsKQInContainer(const LinkIdentity& identity) { return PlaceInBoundFile(identity).file != 0; }

static MgErr GetContainedInfo(const LinkIdentity& identity, CFInfoRec* info)
{
    BoundPlace place = PlaceInBoundFile(identity);
    if (place.file && !ContainerGetInfoInResFile(place.file, place.inside, &place.kind, info))
        return kNoErr;
    return ContainerGetInfoForIdentity(identity, info, nullptr);
}

MgErr GetKQFileDate(const LinkIdentity& identity, LoadInstrumentSource* source, uint32_t* date, int32_t* readOnly)
{
    CFInfoRec info;
    if (GetContainedInfo(identity, &info))
        return source->GetModDate(date, readOnly);
    *date = info.modified;
    *readOnly = 1;
    return kNoErr;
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

static bool IsClassLibrary(const PathRef& folder)
{
    return PathRef::GetTypeFromExtension(folder.Name()) == MakeQuadChar("CLIB") && folder.IsFile();
}

static MgErr OpenWhereItLies(const LinkIdentity& identity, LoadInstrumentSource** source)
{
    const PathRef folder = identity.GetPath()->Parent();
    const BoundPlace place = PlaceInBoundFile(identity);
    ContainedData file;
    if (place.file && !CheckFileInContainer(place.file, place.inside, nullptr, place.kind, false, &file) && file.refnum == 0)
        DSDisposeHandle(file.contents);  // it is no resource file
    else if (!place.file && IsClassLibrary(folder))
        (void)Component<IClassLinker>::Get().ExtractFromUDClassLibrary(identity, folder, &file.refnum);
    const MgErr err = OpenKQFileSource(source, identity, file.refnum, true);
    if (err && file.refnum)
        RCloseFile(file.refnum);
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
    return err ? LoadState::kLocaterCleared : result;
}

// -- Types

static MgErr TypeOfFile(const LinkIdentity& identity, QuadChar* type)
{
    QuadChar creator = 0;
    const MgErr err = RGetFileTypeAndCreator(identity.GetPath(), type, &creator);
    if (!err)
        identity.SetFileStateIfUnchecked(kFilePlain);
    return err;
}

MgErr GetKQFileType(const LinkIdentity& identity, QuadChar wanted, QuadChar* typeOut)
{
    CFInfoRec info;
    QuadChar type = 0;
    if (!GetContainedInfo(identity, &info))
        type = info.type;
    else if (const MgErr err = TypeOfFile(identity, &type))
        return err;
    if (typeOut)
        *typeOut = type;
    return IsAcceptableFileType(type, wanted, true) ? kNoErr : kNotResourceFileErr;
}

// -- Names in another case

// The entry that the name means: one of just that name, or the only one that differs by its case. Null: none, or several.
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

// Of a folder, or of an archive that stands for one.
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

bool FindPathCaseInsensitive(Path path)
{
    if (!path || !path->IsOfType(PathRef::kAbsolute) || path->Depth() == 0)
        return false;
    PathRef real(PathRef::kAbsolute);
    const MgErr err = CodeOf([&]() -> MgErr {
        for (int32_t i = 0; i < path->Depth(); i++) {
            PathRef next = real;
            next.Append(path->ItemAt(i));
            if (!next.Exists()) {
                std::vector<FolderEntry> entries;
                if (const MgErr listErr = ListPlace(real, &entries))
                    return listErr;
                const FolderEntry* const entry = FindEntry(entries, path->ItemAt(i));
                if (!entry)
                    return kNotFoundErr;
                next = real;
                next.Append(entry->name);
            }
            real = next;
        }
        return kNoErr;
    });
    if (err || real.IsEqual(*path, kExactCase))
        return false;
    DBG_REPORT(kDPrintf, "case insensitive match! " << *path << " : " << real);
    *path = real;
    return true;
}
