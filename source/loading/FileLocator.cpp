/*
 * Finds the file for a link identity during a load. LocateFile asks for progress and lets
 * LookForFile try the expected places; if the file isn't there and wasn't missed earlier,
 * SearchForFile goes through other folders and FindByNameAlone has the last try. TryPath puts a
 * candidate into m_identity and checks it, while m_original keeps what was asked for. In the
 * folder search, kNotFoundErr means to go on with the next place, and any other result ends it. A
 * piece of an amalgamation needs a second locator, which finds the whole first. NoteResult records
 * the outcome in the load.
 */
#include "loading/FileLocator.h"
#include "config/Settings.h"
#include "context/DirChain.h"
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryWatch.h"
#include "files/manager/FListDir.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceNames.h"
#include "linker/LinkerImports.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkObj.h"
#include "loading/KQFiles.h"
#include "loading/LoadProgress.h"
#include "loading/XMLFileLocator.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "units/PieceNames.h"
#include "units/instances/InstanceNames.h"
#include <algorithm>

FileLocator::FileLocator(const LinkIdentity& identity, QuadChar fileTypeOrAny, LoadState* load)
    : m_identity(identity), m_original(identity), m_fileType(fileTypeOrAny), m_load(load)
{
    if (!IsAmalgamationPieceIdentity(identity))
        return;
    LinkIdentity whole = ComputeAmalgamatorIdentity(identity);
    // The identity of a loaded library is preferred to the computed one, because it may know the
    // path.
    if (const LinkObj* const loaded = LinkObjFindByName(whole, kLibraryLinkObjType))
        whole = loaded->Identity();
    m_amalgamation = std::make_unique<XMLFileLocator>(whole, PathRef::GetTypeFromExtension(whole.FileName()), load);
}

// Defined here, where XMLFileLocator is a complete type, as the unique_ptr needs that to delete
// it.
FileLocator::~FileLocator() = default;

// -- Pieces of an amalgamation, which lie in its file

MgErr FileLocator::FollowAmalgamation(const PathRef& path)
{
    // Set before the piece is looked up. If the whole is known but the piece isn't in it,
    // SearchForAmalgamation then gives up at once and doesn't look for another whole.
    m_amalgamationDone = true;
    m_identity = ComputePieceIdentity(path, m_original);
    return m_identity.HasEmptyPath() ? kNotFoundErr : kNoErr;
}

MgErr FileLocator::LookForAmalgamation()
{
    const LinkIdentity& whole = m_amalgamation->m_original;
    // A loaded library with a path settles where the whole is, so the disk isn't searched for it.
    if (const LinkObj* const loaded = LinkObjFindByName(whole, kLibraryLinkObjType); loaded && loaded->GetPath())
        return FollowAmalgamation(*loaded->GetPath());
    if (LinkObjFindByNameEx(whole, kLibraryLinkObjType)) {  // another loaded library of this name blocks the amalgamation
        m_amalgamationDone = true;
        return kNotFoundErr;
    }
    const MgErr err = m_amalgamation->LookForFile();
    return err ? err : FollowAmalgamation(*m_amalgamation->GetIdentity().GetRawPath());
}

MgErr FileLocator::SearchForAmalgamation()
{
    if (m_amalgamationDone)
        return kNotFoundErr;
    MgErr err = m_amalgamation->SearchForFile();
    if (!err)
        err = FollowAmalgamation(*m_amalgamation->GetIdentity().GetRawPath());
    return err ? err : CheckFile(false);
}

// -- At the path of the identity

MgErr FileLocator::TryPath(const PathRef& path, bool isExpectedPlace, NameOfPath name)
{
    // The path stays in m_identity even if the check fails, and TryCaseCorrectedPath starts from
    // what is left there.
    if (const MgErr err = m_identity.SetPath(&path, name))
        return err;
    return CheckFile(isExpectedPlace);
}

// Calls `work` with the folders of each chain of the identity's target in turn, until it returns something other than "not found".
template <class Work> static MgErr ForEachMeaning(const PathRef& path, OrNull<JQContext*> context, Work work)
{
    IPaths& paths = Component<IPaths>::Get();
    // A real path has one meaning, so the work runs once.
    if (!paths.PathIsPseudoPath(&path, false))
        return work(path);
    const DirChain* chain = context ? context->TargetLibChain() : nullptr;
    for (;;) {
        // Starts from the pseudo path each time, because the conversion overwrites it. With a
        // chain whose parent is the root, the work runs at most twice: for the chain itself and
        // then for the root. Without a context there is one round, with a null chain.
        PathRef real = path;
        paths.PseudoPathToPath(&real, chain);
        const MgErr err = real.IsValid() ? work(real) : kNotFoundErr;
        if (err != kNotFoundErr || !chain || chain->IsRoot())
            return err;
        chain = chain->GetParentChain();
    }
}

// Applications that end by themselves carry all their units in the file that they were started from.
MgErr FileLocator::LookInBoundFile()
{
    JQContext* const context = m_original.GetContext();
    if (!context || !context->GetBoundFile() || !(context->Flags() & kCloseWhenNothingRuns))
        return kNotFoundErr;
    Path bound = nullptr;
    if (const MgErr err = context->GetBoundFilePath(&bound))
        return err;
    // Copied before the Path is destroyed. The file then serves as a folder: if it is /opt/app and
    // the unit's file name is Main, the candidate is /opt/app/Main.
    const PathRef folder = bound ? *bound : PathRef();
    FDestroyPath(&bound);
    return folder.IsValid() ? TryIn(folder, m_load->flags.Has(LoadStateFlags::kTopLevelNoQual)) : kNotFoundErr;
}

MgErr FileLocator::LookForFile()
{
    if (m_amalgamation)
        if (const MgErr err = LookForAmalgamation())
            return err;
    // Any failure in the bound file, not just kNotFoundErr, leads on to the expected path.
    if (LookInBoundFile() == kNoErr)
        return kNoErr;
    // For a piece, LookForAmalgamation has just put the path inside the whole into m_identity.
    const PathRef expected = m_amalgamation ? *m_identity.GetRawPath() : *m_original.GetRawPath();
    return ForEachMeaning(expected, m_original.GetContext(), [this](const PathRef& path) { return TryPath(path, true); });
}

// -- In other folders

MgErr FileLocator::TryIn(const PathRef& folder, bool isExpectedPlace)
{
    PathRef path = folder;
    path.Append(m_original.FileName());
    return TryPath(path, isExpectedPlace);
}

MgErr FileLocator::AskSearchProgress(const PathRef& folder)
{
    if (m_load->flags.Has(LoadStateFlags::kNoProg))
        return kNoErr;
    const int32_t answer = Component<IProgressProc>::Get().SearchProgress(&folder, m_fileType);
    // Relies on the order of the constants: answers from kEndSearch to kEndLoad stop the search.
    // The load counts as cancelled just for kCancelLoad, though kCancelledErr is returned for each
    // of them.
    if (answer < IProgressProc::kEndSearch || answer > IProgressProc::kEndLoad)
        return kNoErr;
    m_load->cancelled = answer == IProgressProc::kCancelLoad;
    return kCancelledErr;
}

MgErr FileLocator::SearchDirectoryTree(const PathRef& folder)
{
    if (folder.Depth() == 0)
        return kNotFoundErr;  // the target has no other units
    if (const MgErr err = AskSearchProgress(folder))
        return err;
    const FileId id = FGetFileId(&folder);
    // The list holds the folders from the start of the search down to this one. If /a/b/link leads
    // back to /a, the id of /a is found here and the walk stops, where it would otherwise go round
    // for ever. Folders leave the list when they are done, so one that is reached by two separate
    // routes is searched twice.
    if (std::find(m_searching.begin(), m_searching.end(), id) != m_searching.end()) {
        DBG_REPORT(kDPrintf, "not following ancestor dir link " << folder);
        return kNotFoundErr;
    }
    m_searching.push_back(id);
    const MgErr err = SearchEntries(folder);
    m_searching.pop_back();
    return err;
}

MgErr FileLocator::SearchEntries(const PathRef& folder)
{
    std::vector<FolderEntry> entries;
    // A folder that may not be read counts as one without the file, so it doesn't end the whole
    // search.
    if (const MgErr err = ListFolder(&folder, 0, &entries))
        return err == kPermissionErr ? kNotFoundErr : err;
    const auto isTheFile = [&](const FolderEntry& entry) { return entry.flags & kListedFile && entry.name == m_original.FileName(); };
    // The folder's own file comes before anything deeper. The listing is checked first, which
    // saves a try in folders that don't have the file.
    if (std::any_of(entries.begin(), entries.end(), isTheFile))
        if (const MgErr err = TryIn(folder); err != kNotFoundErr)
            return err;
    for (const FolderEntry& entry : entries) {
        PathRef below = folder;
        below.Append(entry.name);
        // Files can be containers, so they are looked into before they are passed over as folders
        // below.
        if (entry.flags & kListedFile)
            if (const MgErr err = SearchInside(below); err != kNotFoundErr)
                return err;
        if (entry.flags & (kListedFile | kListedUnknown) || IsSkippedSourceControlFolder(entry.name))
            continue;
        if (const MgErr err = SearchDirectoryTree(below); err != kNotFoundErr)
            return err;
    }
    return kNotFoundErr;
}

MgErr FileLocator::TryCaseCorrectedPath()
{
    PathRef path = *m_identity.GetRawPath();  // the real path; the original's may have a symbol in place of a folder
    return FindPathCaseInsensitive(&path) ? TryPath(path, true, kNameFollowsPath) : kNotFoundErr;
}

MgErr FileLocator::TryMemberOf(const PathRef& packedLibrary)
{
    PathRef member;
    // Any error of the lookup, even for a damaged library, counts as "not here", so that the
    // search goes on.
    return JQLibpFindQualifiedName(packedLibrary, m_original.GetName(), &member) ? kNotFoundErr : TryPath(member, false);
}

MgErr FileLocator::SearchInside(const PathRef& container)
{
    if (IsJQLibpPath(container))
        return TryMemberOf(container);
    return PathRef::HasExtensionOfType(container.Name(), kInArchive) ? TryIn(container) : kNotFoundErr;
}

// Searches where the unit's library is: mostly around the library's file, but for packed libraries only inside it.
MgErr FileLocator::SearchOwner()
{
    QualifiedName owner = m_original.GetName();
    if (owner.GetNumParts() < 2)
        return kNotFoundErr;
    // The owner of "Lib:Class:Unit" is "Lib:Class". A name with a single part has no owner and was
    // turned away above.
    owner.RemovePart(owner.GetNumParts() - 1);
    // The owner is looked up among the loaded libraries and isn't loaded for this.
    LinkObj* const library = LinkObjFindByName(owner, m_original.GetContext(), kLibraryLinkObjType);
    if (!library || !library->GetPath())
        return kNotFoundErr;
    if (!library->IsJQLibp() && !library->Identity().IsInPackedLibrary())
        return SearchDirectoryTree(library->GetPath()->Parent());
    m_load->flags.Set(LoadStateFlags::kNoSearch);  // the rest of this load doesn't search further either
    return TryMemberOf(library->IsJQLibp() ? *library->GetPath() : library->Identity().GetPackedLibraryPath());
}

// Searches one folder of the search path. Archives, and folders inside them, count as folders.
MgErr FileLocator::SearchFolder(const PathRef& entry)
{
    const bool withAllBelow = entry.Depth() > 0 && entry.Name() == "*";
    const PathRef folder = withAllBelow ? entry.Parent() : entry;
    return withAllBelow && folder.IsDirectory() ? SearchDirectoryTree(folder) : TryIn(folder);
}

MgErr FileLocator::SearchPath(const PathRef& entry)
{
    if (entry.Depth() == 0 || !PathRef::StringsEqual(entry.ItemAt(0), "<foundkq>", kIgnoreCase))
        return ForEachMeaning(entry, m_original.GetContext(), [this](const PathRef& path) { return SearchFolder(path); });
    // Walks over a copy, so changes to the load's list during the search can't disturb the loop.
    const std::list<PathRef> found = m_load->foundFolders;
    for (PathRef folder : found) {
        if (entry.Depth() > 1)
            folder.Append(entry.Name());  // "*": includes all subfolders
        if (const MgErr err = SearchFolder(folder); err != kNotFoundErr)
            return err;
    }
    return kNotFoundErr;
}

MgErr FileLocator::SearchForFile()
{
    if (m_amalgamation)
        return SearchForAmalgamation();
    // The cheapest guess comes first: the same path with other capitals. It is tried even when the
    // load must not search.
    MgErr err = TryCaseCorrectedPath();
    if (err != kNotFoundErr || m_load->flags.Has(LoadStateFlags::kNoSearch))
        return err;
    err = SearchOwner();
    for (const PathRef& entry : Component<IPaths>::Get().KQSearchPaths()) {
        // Tested before each entry, because SearchOwner may have found the file, failed, or
        // switched off further searching.
        if (err != kNotFoundErr || m_load->flags.Has(LoadStateFlags::kNoSearch))
            break;
        err = SearchPath(entry);
    }
    return err;
}

// -- The whole search

MgErr FileLocator::AskProgress()
{
    if (m_load->flags.Has(LoadStateFlags::kNoProg))
        return kNoErr;
    const int32_t answer = Component<IProgressProc>::Get().LoadProgress(m_original.FileName(), m_original.GetPath(), m_fileType);
    if (answer != IProgressProc::kCancelLoad && answer != IProgressProc::kEndLoad)
        return kNoErr;
    m_load->cancelled = answer == IProgressProc::kCancelLoad;
    return kCancelledErr;
}

bool FileLocator::WasMissedBefore() const
{
    // The unit that the user asked for is searched for again even if it was missed. For a piece, a
    // missing whole is reason enough to skip the search.
    return !m_load->flags.Has(LoadStateFlags::kTopLevelNoQual) &&
           (m_load->missingFiles.Contains(m_original.GetName()) ||
            (m_amalgamation && m_load->missingFiles.Contains(m_amalgamation->m_original.GetName())));
}

// Disks find a file whatever the case of its name. The path takes the spelling on the disk, because it may be shown or saved.
void FileLocator::CorrectCapitals()
{
    static const bool isOn = ReadSetting("CorrectLinkerPathCapitalization");
    PathRef path = *m_identity.GetRawPath();
    if (isOn && FCorrectCase(&path))
        (void)m_identity.SetPath(&path, kNameFollowsPath);  // on failure the path keeps its spelling
}

// Notes the result, so that the rest of the load finds the file at once, or doesn't search for it again.
void FileLocator::NoteResult(MgErr err)
{
    if (m_amalgamation)
        m_amalgamation->NoteResult(err);
    if (err) {
        // Without a full search the file may still exist elsewhere, so its name isn't noted as
        // missing.
        if (!m_load->flags.Has(LoadStateFlags::kNoSearch))
            m_load->missingFiles.AddName(m_original.GetName());
        return;
    }
    // The file may hold another name than the one asked for. The replacement is noted, so that the
    // load can turn later requests for the old name to this file; for a top-level load, a
    // different name alone isn't enough for that.
    const bool hasOtherName = !m_identity.GetName().Equals(m_original.GetName());
    if (m_results == LoadState::kFoundBySearching || (hasOtherName && !m_load->flags.Has(LoadStateFlags::kTopLevelNoQual)))
        m_load->replaceList.AddFile(m_original, m_identity);
    if (m_results == LoadState::kFoundBySearching)
        AddLoadSearchDir(m_identity.GetPath());
    CorrectCapitals();
}

// Many steps report a place as missing when they have no memory to look there. The search then proves nothing, even if it found another
// file.
MgErr FileLocator::LocateFile()
{
    // Has to start before the first step, so that a shortage in any of them is seen.
    const MemoryWatch memory;
    const MgErr result = CodeOf([&]() -> MgErr {
        if (const MgErr err = AskProgress())
            return err;
        MgErr err = LookForFile();
        m_results = err ? LoadState::kLocaterCleared : LoadState::kFoundWhereExpected;
        // The expected places are tried even for a file that was missed before, since that is
        // cheap; it is the wide search that isn't repeated.
        if (err && WasMissedBefore())
            return kNotFoundErr;
        // Errors other than kNotFoundErr, such as a cancelled load, don't start a search. Nor does
        // a shortage of memory, which could have hidden the file.
        if (err == kNotFoundErr && !memory.WasShort()) {
            err = SearchForFile();
            err = err == kNotFoundErr ? FindByNameAlone() : err;
            m_results = err ? LoadState::kLocaterCleared : LoadState::kFoundBySearching;
        }
        // A result that was reached without enough memory isn't noted, or the file might count as
        // missing for the rest of the load.
        if (!memory.WasShort())
            NoteResult(err);
        return err;
    });
    return memory.WasShort() ? kMemErr : result;
}

// -- The name in the file

MgErr FileLocator::TakeNameInFile(LinkIdentity named, bool mayHaveOtherName)
{
    const bool belongsToNobody = named.GetName().GetNumParts() == 1;
    if (belongsToNobody && m_identity.GetFileState() == kFileInPackedLibrary)  // its library would never be unloaded
        return mayHaveOtherName ? kCorruptErr : kNotFoundErr;
    // The three steps work on the same identity in turn, each on the result of the one before, and
    // must come before the comparison, or a file with an outdated owner name would be refused.
    if (!belongsToNobody)  // files keep the names that libraries and owners had when the file was saved
        for (const auto takeNameOfToday : {NormalizePieceIdentityForFile, NormalizeInstanceIdentityForFile, JQLibpFixIdentityName})
            if (const MgErr err = takeNameOfToday(&named))
                return err;
    if (!(named == m_identity)) {
        // Where another name is allowed at all, a name without an owner is accepted. If "Lib:A"
        // was wanted, a file that calls itself "B" passes, but "Other:A" needs a top-level load or
        // the relaxed setting.
        const bool accepted = named.GetName().GetNumParts() == 1 || m_load->flags.Has(LoadStateFlags::kTopLevelNoQual) || gRelaxQualifiedNameMatching;
        if (!mayHaveOtherName || !accepted)
            return kNotFoundErr;
        DBG_REPORT(kDPrintf, "Using " << named.GetDelimitedName().c_str() << " instead of " << m_identity.GetDelimitedName().c_str());
    }
    // Taken over after all the tests, so a refused file leaves m_identity as it was. NoteResult
    // compares this name with the original one.
    m_identity = named;
    return kNoErr;
}
