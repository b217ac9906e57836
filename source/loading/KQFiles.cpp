#include "loading/KQFiles.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/manager/FListDir.h"
#include "files/resources/ResourceManager.h"
#include "loading/FileLocator.h"
#include "loading/InstanceLoading.h"
#include "loading/TypeResources.h"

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
    KQSourceLocator locator(*identity, load);
    if (const MgErr err = locator.LocateFile()) {
        load->NoteProblem(*identity, WhyNot(err));
        return load->cancelled ? LoadState::kSearchCancelled : LoadState::kLocaterCleared;
    }
    *source = locator.GetKQSource();
    *identity = locator.GetIdentity();
    return locator.LocaterResults();
}

MgErr GetKQFileType(const LinkIdentity& identity, QuadChar wanted, QuadChar* typeOut)
{
    QuadChar type = 0, creator = 0;
    if (const MgErr err = RGetFileTypeAndCreator(identity.GetPath(), &type, &creator))
        return err;
    identity.SetFileStateIfUnchecked(kFilePlain);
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
                if (const MgErr listErr = ListFolder(&real, 0, &entries))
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
