#include "loading/KQFiles.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/FListDir.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/Containers.h"
#include "loading/InstanceLoading.h"
#include "loading/ResFileLocator.h"
#include "loading/TypeResources.h"
#include "text/strings/StringUtils.h"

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

static MgErr TypeInContainer(const LinkIdentity& identity, QuadChar* type)
{
    CFInfoRec info;
    const MgErr err = ContainerGetInfoForIdentity(identity, &info, nullptr);
    *type = err ? 0 : info.type;
    return err;
}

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
    QuadChar type = 0;
    if (const MgErr err = IdentityIsInContainer(identity) ? TypeInContainer(identity, &type) : TypeOfFile(identity, &type))
        return err;
    if (typeOut)
        *typeOut = type;
    return IsAcceptableFileType(type, wanted, true) ? kNoErr : kNotResourceFileErr;
}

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
