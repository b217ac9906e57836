// The state of one load, including everything loaded along with it: its options, and the files that it searched for,
// missed and found. Loads can be nested. gLoadState is the state of the innermost load. LoadStates live on the stack
// of the main loop's thread; don't store pointers to them.
#pragma once
#include "core/lists/GenericList.h"
#include "linker/graph/LinkIdentity.h"
#include <list>
#include <map>
#include <memory>
#include <set>

class Gexon;
class LoadInstrumentSource;
class TMTypeList;
struct PathArrayRec;
using PathArrayHandle = PathArrayRec**;  // context/IPaths.h

struct LoadStateFlags {
    enum : uint64_t {
        kNone = 0,
        kOpenFP = 1ull << 0,
        kPrint = 1ull << 1,
        kNoDialog = 1ull << 2,
        kForceRun = 1ull << 3,
        kIdleClose = 1ull << 4,
        kForceIdle = 1ull << 5,
        kForceNoFP = 1ull << 6,
        kNoProg = 1ull << 7,
        kTopLevelNoQual = 1ull << 8,
        kNoCleanupProc = 1ull << 9,
        kNoWarnings = 1ull << 10,
        kOpenHidden = 1ull << 11,
        kLoadingDialog = 1ull << 12,
        kLoadingDialogForEdit = 1ull << 13,
        kLoadingRemotePanel = 1ull << 14,
        kNoErrorDialog = 1ull << 15,
        kDoNotCloseKQRF = 1ull << 16,
        kLoadFromMemory = 1ull << 17,
        kRemoteDbgKQ = 1ull << 18,
        kLoadFrontPanel = 1ull << 19,
        kLoadUDClassPrivData = 1ull << 20,
        kDoNotLoadRefees = 1ull << 21,
        kApplyChangesInMem = 1ull << 22,
        kInstantiateTemplate = 1ull << 23,
        kAlreadyInTemplateContext = 1ull << 24,
        kLoadKQCloneMapFromKQRsrc = 1ull << 25,
        kSuppressDocMods = 1ull << 26,
        kNoSearch = 1ull << 27,
        kLoading_ForceReadOnlySetting = 1ull << 28,
        kLoading_MarkReadOnly = 1ull << 29,
        kLoadAsMergeKQ = 1ull << 30,
        kLoadBlockDiagram = 1ull << 31,
        kUNUSED_LoadStateFlag_1 = 1ull << 32,
        kIsATopLevelLoad = 1ull << 33,
        kLoadingForKQMerge = 1ull << 34,
        kProvidersRequired = 1ull << 35,
        kNoConflictDlg = 1ull << 36,
        kNoDlgForPolyKQInAppLibs = 1ull << 37,
        kOnlyEmbeddedRefees = 1ull << 38,
        kIsSmartProbe = 1ull << 39,

        // Options that apply only to the requested unit, not to units loaded along with it.
        kTopLevelOnly = kOpenFP | kPrint | kForceRun | kIdleClose | kForceIdle | kTopLevelNoQual | kDoNotCloseKQRF |
                        kLoadFrontPanel | kApplyChangesInMem | kInstantiateTemplate | kSuppressDocMods |
                        kLoading_ForceReadOnlySetting | kLoading_MarkReadOnly | kLoadAsMergeKQ | kLoadBlockDiagram |
                        kProvidersRequired | kNoDlgForPolyKQInAppLibs,
    };

    // flags is a combination of the names in LoadStateFlags.
    constexpr LoadStateFlags(uint64_t flags = kNone) : bits(flags) {}
    constexpr bool Has(uint64_t anyOf) const { return bits & anyOf; }
    constexpr void Set(uint64_t flags) { bits |= flags; }
    constexpr void Clear(uint64_t flags) { bits &= ~flags; }
    constexpr bool operator==(const LoadStateFlags&) const = default;

    uint64_t bits;
};

// These lists ignore new entries if memory is exhausted.

class MissingFileList {
public:
    void AddName(const QualifiedName& name);  // does nothing if the setting "loadAlwaysSearches" is off
    bool Contains(const QualifiedName& name) const { return m_names.contains(name); }

private:
    struct Less {
        bool operator()(const QualifiedName& a, const QualifiedName& b) const { return a.Compare(b) < 0; }
    };
    bool IsOn();

    std::set<QualifiedName, Less> m_names;
    int32_t m_switch = -1;  // value of the setting; -1: not read yet
};

class FailedFileList {
public:
    void AddPath(OrNull<ConstPath> path);  // does nothing for null
    bool Contains(OrNull<ConstPath> path) const;
    void Clear() { m_paths.clear(); }

protected:
    struct Less {
        bool operator()(const PathRef& a, const PathRef& b) const;
    };
    std::set<PathRef, Less> m_paths;
};

// Also available as a path array, which is created on request.
class SearchPathList : private FailedFileList {
public:
    SearchPathList() = default;
    ~SearchPathList();
    SearchPathList(const SearchPathList&) = delete;
    SearchPathList& operator=(const SearchPathList&) = delete;

    void AddPathAndMarkDirty(OrNull<ConstPath> path);
    void ClearAndMarkDirty();
    void SetFromPathArray(OrNull<PathArrayHandle> paths);  // null empties the list
    PathArrayHandle GetPathArray();                // the array belongs to the list; null: the list is empty

private:
    PathArrayHandle m_array = nullptr;
    bool m_stale = false;
};

// Identities under which nothing was found, with the identities of the objects found instead.
class LoadReplaceList {
public:
    void AddFile(const LinkIdentity& oldIdentityOrNone, const LinkIdentity& newIdentity);  // an existing entry isn't replaced
    bool Map(LinkIdentity& identityOrNone) const;  // If identityOrNone is an old identity, replaces it by the new one and returns true.
    // Appends the buckets in which references may wait for the identity under one of its old identities. Each bucket
    // is added only once.
    void AddOldBucketsOf(const LinkIdentity& identity, std::vector<int16_t>& buckets) const;

private:
    struct Less {
        bool operator()(const LinkIdentity& a, const LinkIdentity& b) const { return a.LessIgnoringPath(b); }
    };
    std::map<LinkIdentity, LinkIdentity, Less> m_replaced;
};

class LoadState {
public:
    // Results of searching for the file.
    enum LocaterResult : int32_t {
        kLocaterCleared = 0,
        kFoundBySearching = 1,
        kFoundWhereExpected = 2,
        kSearchCancelled = 5,
        kLoadCancelled = 6,
        kLocaterNotRun = 7,
    };

    LoadState(const LinkIdentity& topLevelIdentity, LoadStateFlags flags);  // topLevelIdentity may be the null identity
    ~LoadState();
    LoadState(const LoadState&) = delete;
    LoadState& operator=(const LoadState&) = delete;

    JQContext* Context() const { return topLevelIdentity.GetContext(); }

    LoadStateFlags flags;
    int32_t cancelled = 0;         // not 0: stop the load before the next reference
    LocaterResult locaterResult = kLocaterNotRun;
    const LinkIdentity topLevelIdentity;
    PathRef topLevelFolder;        // with pseudo paths resolved
    MissingFileList missingFiles;
    FailedFileList failedFiles;    // further attempts to load these fail at once
    SearchPathList searchPaths;
    LoadReplaceList replaceList;
    std::list<PathRef> foundFolders;  // newest first; nearly always empty

    // The errors, for the user who requested the unit, such as "/c/a.kq: there is no such file". May be incomplete if
    // memory is exhausted.
    std::vector<std::string> problems;
    void NoteProblem(const LinkIdentity& unit, const std::string& what);
    // An object in memory is used for every request of its name. If the request meant another file, this adds a
    // problem and writes it to the log.
    void NoteOtherFile(const LinkIdentity& wanted, const LinkIdentity& found);

    // These belong to the unit that is being read. The unit loader sets them and restores them afterwards.
    LoadInstrumentSource* currentSource = nullptr;
    TMTypeList* typeListOverride = nullptr;
    ConstPath currentPath = nullptr;
    GenericList<Gexon*>* currentUnitList = nullptr;

private:
    LoadState* const m_parent;
    int32_t m_progress = 0;
    bool m_startedArcCaching = false;
};

extern LoadState* gLoadState;  // the innermost load; null: no load is in progress

void ClearTopLevelLoadStateFlags(LoadState* load);

// Restores the load's flags at the end of the scope, also if a loader throws.
class LoadStateFlagsScope {
public:
    explicit LoadStateFlagsScope(LoadState* load) : m_load(load), m_saved(load->flags) {}
    ~LoadStateFlagsScope() { m_load->flags = m_saved; }
    LoadStateFlagsScope(const LoadStateFlagsScope&) = delete;
    LoadStateFlagsScope& operator=(const LoadStateFlagsScope&) = delete;

private:
    LoadState* m_load;
    LoadStateFlags m_saved;
};

// Uses the caller's load state. If create is set, makes a new one if the caller has none or forceNew is set.
class ScopedLoadState {
public:
    // topLevelIdentity may be the null identity.
    ScopedLoadState(const LinkIdentity& topLevelIdentity, LoadStateFlags flags, bool create, bool forceNew, OrNull<LoadState*> caller);
    ~ScopedLoadState();
    ScopedLoadState(const ScopedLoadState&) = delete;
    ScopedLoadState& operator=(const ScopedLoadState&) = delete;

    LoadState* Get() const { return m_created ? m_created.get() : m_caller; }  // null: the caller has none, and none was created
    // Sets the load's flags until the end of the scope. With takesOwn 1, the load uses the scope's own flags instead,
    // and flags receives them.
    void SetFlags(LoadStateFlags& flags, TrueIfOne takesOwn = 0);

private:
    std::unique_ptr<LoadState> m_created;
    LoadState* m_caller;
    LoadStateFlags m_savedFlags;
    bool m_restore = false;
};
