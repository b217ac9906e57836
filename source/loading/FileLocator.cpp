#include "loading/FileLocator.h"
#include "config/Settings.h"
#include "context/DirChain.h"
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/FListDir.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "linker/LinkerImports.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkObj.h"
#include "loading/KQFiles.h"
#include "loading/LoadProgress.h"
#include "loading/LoadSources.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"
#include <algorithm>
#include <utility>

// -- Where the path says

MgErr FileLocator::TryPath(const PathRef& path, bool isExpectedPlace, int32_t setPathMode)
{
    if (const MgErr err = m_identity.SetPath(&path, setPathMode))
        return err;
    return CheckFile(isExpectedPlace);
}

// With the folders of each chain of the identity's target in turn, until the work answers something else than "not found".
template <class Work> static MgErr ForEachMeaning(const PathRef& path, JQContext* context, Work work)
{
    IPaths& paths = Component<IPaths>::Get();
    if (!paths.PathIsPseudoPath(&path, false))
        return work(path);
    const DirChain* chain = context ? context->TargetLibChain() : nullptr;
    for (;;) {
        PathRef real = path;
        paths.PseudoPathToPath(&real, chain);
        const MgErr err = real.IsValid() ? work(real) : kNotFoundErr;
        if (err != kNotFoundErr || !chain || chain->IsRoot())
            return err;
        chain = chain->GetParentChain();
    }
}

// Applications may carry their units in the file that they were started from, all in one place.
MgErr FileLocator::LookInBoundFile()
{
    constexpr uint32_t kFilesByNameOnly = 0x20;  // of a context's state
    JQContext* const context = m_original.GetContext();
    if (!context || !context->GetBoundFile() || !(context->StateFlags() & kFilesByNameOnly))
        return kNotFoundErr;
    Path bound = nullptr;
    if (const MgErr err = context->GetBoundFilePath(&bound))
        return err;
    const PathRef folder = bound ? *bound : PathRef();
    FDestroyPath(&bound);
    return folder.IsValid() ? TryIn(folder) : kNotFoundErr;
}

MgErr FileLocator::LookForFile()
{
    if (LookInBoundFile() == kNoErr)
        return kNoErr;
    return ForEachMeaning(*m_original.GetRawPath(), m_original.GetContext(), [this](const PathRef& path) { return TryPath(path, true); });
}

// -- Elsewhere

MgErr FileLocator::TryIn(const PathRef& folder)
{
    PathRef path = folder;
    path.Append(m_original.FileName());
    return TryPath(path, false);
}

// A link that leads back would be followed for ever.
static bool EntryLeadsToAncestor(const PathRef& folder, const PathRef& entry)
{
    Path real = nullptr, realFolder = nullptr;
    bool leadsBack = false;
    if (!FGetCanonicalPath(&entry, &real) && !FGetCanonicalPath(&folder, &realFolder))
        leadsBack = real->IsEqual(*realFolder, kExactCase) || realFolder->IsWithin(*real, kExactCase);
    FDestroyPath(&real);
    FDestroyPath(&realFolder);
    return leadsBack;
}

MgErr FileLocator::SearchDirectoryTree(const PathRef& folder)
{
    if (folder.Depth() == 0)
        return kNotFoundErr;  // all that the target has
    std::vector<FolderEntry> entries;
    if (const MgErr err = ListFolder(&folder, 0, &entries))
        return err == kPermissionErr ? kNotFoundErr : err;
    const auto isTheFile = [&](const FolderEntry& entry) { return entry.flags & kListedFile && entry.name == m_original.FileName(); };
    if (std::any_of(entries.begin(), entries.end(), isTheFile))
        if (const MgErr err = TryIn(folder); err != kNotFoundErr)
            return err;
    for (const FolderEntry& entry : entries) {
        PathRef below = folder;
        below.Append(entry.name);
        if (entry.flags & kListedFile)
            if (const MgErr err = SearchInside(below); err != kNotFoundErr)
                return err;
        if (entry.flags & (kListedFile | kListedUnknown) || IsSkippedSourceControlFolder(entry.name))
            continue;
        if (EntryLeadsToAncestor(folder, below)) {
            DBG_REPORT(kDPrintf, "not following ancestor dir link " << below);
            continue;
        }
        if (const MgErr err = SearchDirectoryTree(below); err != kNotFoundErr)
            return err;
    }
    return kNotFoundErr;
}

MgErr FileLocator::TryCaseCorrectedPath()
{
    constexpr int32_t kWithFileName = 1;
    PathRef path = *m_identity.GetRawPath();  // a real one, where the original has a folder's symbol
    return FindPathCaseInsensitive(&path) ? TryPath(path, true, kWithFileName) : kNotFoundErr;
}

MgErr FileLocator::TryMemberOf(const PathRef& packedLibrary)
{
    Path member = nullptr;
    const MgErr err = JQLibpFindQualifiedName(packedLibrary, m_original.GetName(), &member);
    const PathRef path = !err && member ? *member : PathRef();
    FDestroyPath(&member);
    return path.IsValid() ? TryPath(path, false) : kNotFoundErr;
}

MgErr FileLocator::SearchInside(const PathRef& container)
{
    if (IsJQLibpPath(container))
        return TryMemberOf(container);
    return PathRef::HasExtensionOfType(container.Name(), kInArchive) ? TryIn(container) : kNotFoundErr;
}

// Units of a library mostly lie around its file, those of a packed one in it and nowhere else.
MgErr FileLocator::SearchOwner()
{
    QualifiedName owner = m_original.GetName();
    if (owner.GetNumParts() < 2)
        return kNotFoundErr;
    owner.RemovePart(owner.GetNumParts() - 1);
    LinkObj* const library =
        LinkObjFindByName(LinkIdentity::LinkIdentityOrEmptyPath(owner, m_original.GetContext(), nullptr), MakeQuadChar("LIBR"));
    if (!library || !library->GetPath())
        return kNotFoundErr;
    if (!library->IsJQLibp() && !library->Identity().IsInPackedLibrary())
        return SearchDirectoryTree(library->GetPath()->Parent());
    m_load->flags.Set(LoadStateFlags::kNoSearch);  // the rest of the load doesn't look further, either
    return TryMemberOf(library->IsJQLibp() ? *library->GetPath() : library->Identity().GetPackedLibraryPath());
}

MgErr FileLocator::SearchFolder(const PathRef& entry)
{
    if (entry.Depth() == 0 || entry.Name() != "*")
        return FExists(&entry) == kFolderThere ? TryIn(entry) : kNotFoundErr;
    const PathRef folder = entry.Parent();
    return FExists(&folder) == kFolderThere ? SearchDirectoryTree(folder) : kNotFoundErr;
}

MgErr FileLocator::SearchPath(const PathRef& entry)
{
    if (entry.Depth() == 0 || !PathRef::StringsEqual(entry.ItemAt(0), "<foundkq>", kIgnoreCase))
        return ForEachMeaning(entry, m_original.GetContext(), [this](const PathRef& path) { return SearchFolder(path); });
    const std::deque<PathRef> found = m_load->foundFolders;
    for (const PathRef& folder : found)
        if (const MgErr err = SearchFolder(folder); err != kNotFoundErr)
            return err;
    return kNotFoundErr;
}

MgErr FileLocator::SearchForFile()
{
    MgErr err = TryCaseCorrectedPath();
    if (err != kNotFoundErr || m_load->flags.Has(LoadStateFlags::kNoSearch))
        return err;
    err = SearchOwner();
    for (const PathRef& entry : Component<IPaths>::Get().KQSearchPaths()) {
        if (err != kNotFoundErr || m_load->flags.Has(LoadStateFlags::kNoSearch))
            break;
        err = SearchPath(entry);
    }
    return err;
}

// -- All of it

// The rest of the load finds the file at once, or doesn't look for it again.
void FileLocator::NoteResult(MgErr err)
{
    if (err) {
        if (!m_load->flags.Has(LoadStateFlags::kNoSearch))
            m_load->missingFiles.AddName(m_original.GetName());
        return;
    }
    const bool hasOtherName = !m_identity.GetName().Equals(m_original.GetName());
    if (m_results == LoadState::kFoundBySearching || (hasOtherName && !m_load->flags.Has(LoadStateFlags::kTopLevelNoQual)))
        m_load->replaceList.AddFile(m_original, m_identity);
    if (m_results == LoadState::kFoundBySearching)
        AddLoadSearchDir(m_identity.GetPath());
}

MgErr FileLocator::LocateFile()
{
    return CodeOf([&]() -> MgErr {
        MgErr err = LookForFile();
        m_results = err ? LoadState::kLocaterCleared : LoadState::kFoundWhereExpected;
        if (err && !m_load->flags.Has(LoadStateFlags::kTopLevelNoQual) && m_load->missingFiles.Contains(m_original.GetName()))
            return kNotFoundErr;
        if (err == kNotFoundErr) {
            err = SearchForFile();
            err = err == kNotFoundErr ? FindByNameAlone() : err;
            m_results = err ? LoadState::kLocaterCleared : LoadState::kFoundBySearching;
        }
        NoteResult(err);
        return err;
    });
}

// -- Resource files

MgErr FileLocator::TakeNameInFile(LinkIdentity named, bool mayHaveOtherName)
{
    if (named.GetName().GetNumParts() > 1)
        if (const MgErr err = JQLibpFixIdentityName(&named))
            return err;
    if (!(named == m_identity)) {
        const bool accepted = named.GetName().GetNumParts() == 1 || m_load->flags.Has(LoadStateFlags::kTopLevelNoQual) || gRelaxQualifiedNameMatching;
        if (!mayHaveOtherName || !accepted)
            return kNotFoundErr;
        DBG_REPORT(kDPrintf, "Using " << named.GetDelimitedName().c_str() << " instead of " << m_identity.GetDelimitedName().c_str());
    }
    m_identity = named;
    return kNoErr;
}

static MgErr OpenResFile(const LinkIdentity& identity, int32_t* file)
{
    QuadChar container = 0;
    if (Component<IPaths>::Get().FExistsUseContainer(identity.GetPath(), &container, identity.GetContext()) != kFileThere)
        return kNotFoundErr;
    if (!container)
        return ROpenFile(identity.GetPath(), kFMReadOnly, file, nullptr, nullptr);
    AutoDSHandle<UHandle> contents;
    if (const MgErr err = Component<IContainedFiles>::Get().Read(container, identity, contents.Slot()))
        return err;
    return OpenInMemory(&contents, file);
}

ResFileLocator::~ResFileLocator()
{
    if (m_file)
        RCloseFile(m_file);
}

MgErr ResFileLocator::CheckFile(bool isExpectedPlace)
{
    if (const MgErr err = OpenResFile(m_identity, &m_file)) {
        m_file = 0;
        return isExpectedPlace || err == kMemErr ? err : kNotFoundErr;
    }
    LinkIdentity named = m_identity;
    (void)QualifyKQIdentityFromResFile(m_file, &named);
    const MgErr err = TakeNameInFile(named, isExpectedPlace);
    if (err)
        RCloseFile(GetFile());
    return err;
}

// -- Program units

KQSourceLocator::~KQSourceLocator() { CloseSource(); }
LoadInstrumentSource* KQSourceLocator::GetKQSource() { return std::exchange(m_source, nullptr); }

void KQSourceLocator::CloseSource()
{
    if (m_source)
        (void)GetKQSource()->Close(nullptr);  // it was only read
}

MgErr KQSourceLocator::CheckFile(bool isExpectedPlace)
{
    CloseSource();
    if (Component<IPaths>::Get().FExistsUseContainer(m_identity.GetPath(), nullptr, m_identity.GetContext()) != kFileThere)
        return kNotFoundErr;
    if (const MgErr err = OpenKQFileSource(&m_source, m_identity, 0, true))
        return isExpectedPlace || err == kMemErr ? err : kNotFoundErr;
    LinkIdentity named = m_identity;
    (void)m_source->GetKQQualifiedName(&named);
    const MgErr err = TakeNameInFile(named, isExpectedPlace);
    if (err)
        CloseSource();
    return err;
}
