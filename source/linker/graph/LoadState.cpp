/*
 * Records what is learned during a load: names and files that were not found, search paths,
 * identities that were replaced, and problems to report. Load states nest: gLoadState points to
 * the innermost one, and each remembers the one before it. ScopedLoadState either makes a load
 * state for its scope or uses the caller's, whose flags it can change for a while. The records are
 * mostly aids, so many of them ignore exhausted memory instead of failing the load.
 */
#include "linker/graph/LoadState.h"
#include "config/ConfigTypes.h"
#include "config/Settings.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryWatch.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "headless/Unattended.h"
#include "linker/LinkerImports.h"
#include <algorithm>

LoadState* gLoadState = nullptr;

// -- Missing names

bool MissingFileList::IsOn()
{
    // A negative value means that the setting hasn't been read yet. Afterwards the stored value is
    // used, without reading the setting again.
    if (m_switch < 0)
        m_switch = ReadSetting("loadAlwaysSearches");
    return m_switch;
}

void MissingFileList::AddName(const QualifiedName& name)
{
    const DispensableMemory memory;  // without memory, the search is repeated next time
    if (IsOn())
        (void)CodeOf([&] { m_names.insert(name); });
}

// -- Paths

bool FailedFileList::Less::operator()(const PathRef& a, const PathRef& b) const { return FPathCmpLexical(&a, &b) < 0; }

void FailedFileList::AddPath(OrNull<ConstPath> path)
{
    const DispensableMemory memory;  // without memory, the file is tried again next time
    if (path)
        (void)CodeOf([&] { m_paths.insert(*path); });
}

bool FailedFileList::Contains(OrNull<ConstPath> path) const { return path && m_paths.contains(*path); }

SearchPathList::~SearchPathList() { Component<IPaths>::Get().DisposePathArray(&m_array); }

void SearchPathList::AddPathAndMarkDirty(OrNull<ConstPath> path)
{
    AddPath(path);
    m_stale = true;
}

void SearchPathList::ClearAndMarkDirty()
{
    Clear();
    m_stale = true;
}

// Replaces the present paths. Null leaves the list empty.
void SearchPathList::SetFromPathArray(OrNull<PathArrayHandle> paths)
{
    ClearAndMarkDirty();
    for (int32_t i = 0; paths && i < (*paths)->count; i++)
        AddPathAndMarkDirty((*paths)->paths[i]);
}

// m_array is a copy of m_paths in another form, rebuilt here if the paths have changed, so a
// series of changes costs one rebuild. The list owns the array: a caller must not dispose of it,
// nor use it after a later rebuild or after the list is gone.
PathArrayHandle SearchPathList::GetPathArray()
{
    if (m_stale) {
        Component<IPaths>::Get().DisposePathArray(&m_array);
        for (const PathRef& path : m_paths)
            (void)Component<IPaths>::Get().InsertIntoPathArray(&m_array, &path, kListEnd);  // without memory, the path is left out
        m_stale = false;
    }
    return m_array;
}

// -- Replaced identities

void LoadReplaceList::AddFile(const LinkIdentity& oldIdentityOrNone, const LinkIdentity& newIdentity)
{
    (void)CodeOf([&] {
        // The first replacement of an identity stays. A later one for the same old identity is
        // dropped, as is one without an old identity.
        if (oldIdentityOrNone && m_replaced.try_emplace(oldIdentityOrNone, newIdentity).second)
            DBG_REPORT(kDPrintf, "LoadReplaceList::AddFile: added " << oldIdentityOrNone << " -> " << newIdentity);
    });
}

// Follows a single step: if A was replaced by B, and B by C, then A becomes B, not C. Without a
// replacement, the identity stays as it is.
bool LoadReplaceList::Map(LinkIdentity& identityOrNone) const
{
    const auto replaced = identityOrNone ? m_replaced.find(identityOrNone) : m_replaced.end();
    if (replaced == m_replaced.end())
        return false;
    identityOrNone = replaced->second;
    return true;
}

// Appends the buckets of all identities that were replaced by this one, without its own bucket and
// without repeats. If the identity is in bucket 7 and the old ones are in 3, 7 and 3, an empty
// list receives just 3.
void LoadReplaceList::AddOldBucketsOf(const LinkIdentity& identity, std::vector<int16_t>& buckets) const
{
    for (const auto& [oldIdentity, newIdentity] : m_replaced) {
        // The cast requires that bucket indexes fit into 16 signed bits.
        const int16_t bucket = int16_t(oldIdentity.GetBucket());
        if (newIdentity == identity && bucket != identity.GetBucket() && std::find(buckets.begin(), buckets.end(), bucket) == buckets.end())
            buckets.push_back(bucket);
    }
}

// -- The load

static PathRef FolderOf(const LinkIdentity& identity)
{
    Path folder = FEmptyPath(nullptr);
    PathRef result(PathRef::kAbsolute);
    // Without memory, without a path or if FDirName fails, the result stays the empty path made
    // above.
    if (folder && identity.GetPath() && !FDirName(identity.GetPath(), folder)) {
        (void)Component<IPaths>::Get().ResolvePseudoPath(identity.GetContext(), &folder);  // if this fails, the folder stays as it is
        result = PathRef(ConstPath(folder));
    }
    FDestroyPath(&folder);
    return result;
}

// m_parent takes the old gLoadState before the body replaces it, so nested loads form a stack.
LoadState::LoadState(const LinkIdentity& identity, LoadStateFlags itsFlags)
    : flags(itsFlags), topLevelIdentity(identity), topLevelFolder(FolderOf(identity)), m_parent(gLoadState)
{
    gLoadState = this;
    constexpr int32_t kProgressDelay = 3500;
    if (!flags.Has(LoadStateFlags::kNoProg))
        m_progress = Component<IProgressProc>::Get().InstallLoadProgressProc(flags.Has(LoadStateFlags::kNoDialog) ? -1 : kProgressDelay);
    if (IsUnattended())
        flags.Set(LoadStateFlags::kNoDialog);
    IArcCaching& archives = Component<IArcCaching>::Get();
    // A nested load finds the caching already running and leaves it alone, so that the load that
    // started it also stops it.
    m_startedArcCaching = !archives.IsArcCaching();
    if (m_startedArcCaching)
        archives.StartArcCaching();
}

LoadState::~LoadState()
{
    // Load states have to be deleted in the reverse order of their creation; otherwise gLoadState
    // would lead to one that is gone.
    gLoadState = m_parent;
    Component<IProgressProc>::Get().UninstallLoadProgressProc(m_progress);
    if (m_startedArcCaching)
        Component<IArcCaching>::Get().StopArcCaching();
}

void LoadState::NoteProblem(const LinkIdentity& unit, const std::string& what)
{
    (void)CodeOf([&] {
        const std::string name = unit.GetPath() ? unit.GetPath()->ToString(PathRef::kStringDisplay) : unit.GetDelimitedName();
        const std::string line = name + ": " + what;
        if (std::ranges::find(problems, line) == problems.end())  // several units may miss the same one
            problems.push_back(line);
    });
}

void LoadState::NoteOtherFile(const LinkIdentity& wanted, const LinkIdentity& found)
{
    const ConstPath path = wanted.GetPath(), other = found.GetPath();
    // There is something to note only if the wanted file exists and is really another one. Equal
    // file ids mean that two paths lead to the same file.
    if (!path || !other || FPathEqual(path, other) || FExists(path) != kFileThere || FGetFileId(path) == FGetFileId(other))
        return;
    (void)CodeOf([&] {
        const std::string what = "not loaded, because " + other->ToString(PathRef::kStringDisplay) + " has its name, and is in memory";
        // NoteProblem drops repeated lines and returns no error, so a longer list is the sign that
        // the line is new and should be reported.
        const size_t known = problems.size();
        NoteProblem(wanted, what);
        if (problems.size() > known)
            DBG_REPORT(kDWarn, problems.back().c_str());
    });
}

void ClearTopLevelLoadStateFlags(LoadState* load) { load->flags.Clear(LoadStateFlags::kTopLevelOnly); }

ScopedLoadState::ScopedLoadState(const LinkIdentity& identity, LoadStateFlags flags, bool create, bool forceNew, OrNull<LoadState*> caller)
    : m_caller(caller), m_savedFlags(flags)
{
    // A caller's load state is used unless forceNew asks for a separate one. Without create, none
    // is made, even if there is no caller.
    if (create && (!caller || forceNew > 0))
        m_created = std::make_unique<LoadState>(identity, flags);
}

// m_savedFlags changes its role here. It first holds the flags given to the constructor, which
// takesOwn copies to the argument, and then the former flags of the load state. If the caller's
// are A and the constructor got B, takesOwn 1 sets both flags and the caller's to B and saves A
// for the destructor. A second call would save B instead, so call it once per scope.
void ScopedLoadState::SetFlags(LoadStateFlags& flags, TrueIfOne takesOwn)
{
    if (!Get())
        return;
    if (takesOwn == 1)
        flags = m_savedFlags;
    m_savedFlags = std::exchange(Get()->flags, flags);
    m_restore = !m_created;  // a load state made here is deleted with the scope
}

ScopedLoadState::~ScopedLoadState()
{
    // m_restore is set only when the caller's load state is in use, so m_caller isn't null here,
    // but it has to outlive the scope.
    if (m_restore)
        m_caller->flags = m_savedFlags;
}
