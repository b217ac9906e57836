// One load with all that it brings along: its options, and what it searched, missed and found. Loads nest; each
// LoadState is the one in force, gLoadState, until it ends or a nested one begins. They live on the stack of the main
// loop's thread, and nobody keeps them.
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

        // What is to be done with the unit that was asked for, and not with those that come along.
        kTopLevelOnly = kOpenFP | kPrint | kForceRun | kIdleClose | kForceIdle | kTopLevelNoQual | kDoNotCloseKQRF |
                        kLoadFrontPanel | kApplyChangesInMem | kInstantiateTemplate | kSuppressDocMods |
                        kLoading_ForceReadOnlySetting | kLoading_MarkReadOnly | kLoadAsMergeKQ | kLoadBlockDiagram |
                        kProvidersRequired | kNoDlgForPolyKQInAppLibs,
    };

    // flags: of the names in LoadStateFlags, added up.
    constexpr LoadStateFlags(uint64_t flags = kNone) : bits(flags) {}
    constexpr bool Has(uint64_t anyOf) const { return bits & anyOf; }
    constexpr void Set(uint64_t flags) { bits |= flags; }
    constexpr void Clear(uint64_t flags) { bits &= ~flags; }
    constexpr bool operator==(const LoadStateFlags&) const = default;

    uint64_t bits;
};

// The lists drop what they have no memory for.

class MissingFileList {
public:
    void AddName(const QualifiedName& name);  // unless the setting "loadAlwaysSearches" is off
    bool Contains(const QualifiedName& name) const { return m_names.contains(name); }

private:
    struct Less {
        bool operator()(const QualifiedName& a, const QualifiedName& b) const { return a.Compare(b) < 0; }
    };
    bool IsOn();

    std::set<QualifiedName, Less> m_names;
    int32_t m_switch = -1;  // the setting, once it was asked for
};

class FailedFileList {
public:
    void AddPath(OrNull<ConstPath> path);  // null: nothing
    bool Contains(OrNull<ConstPath> path) const;
    void Clear() { m_paths.clear(); }

protected:
    struct Less {
        bool operator()(const PathRef& a, const PathRef& b) const;
    };
    std::set<PathRef, Less> m_paths;
};

// Also seen as a path array, made when somebody asks.
class SearchPathList : private FailedFileList {
public:
    SearchPathList() = default;
    ~SearchPathList();
    SearchPathList(const SearchPathList&) = delete;
    SearchPathList& operator=(const SearchPathList&) = delete;

    void AddPathAndMarkDirty(OrNull<ConstPath> path);
    void ClearAndMarkDirty();
    void SetFromPathArray(OrNull<PathArrayHandle> paths);  // null: none
    PathArrayHandle GetPathArray();                // the list keeps it; null: none

private:
    PathArrayHandle m_array = nullptr;
    bool m_stale = false;
};

// Identities that were found as another one.
class LoadReplaceList {
public:
    void AddFile(const LinkIdentity& oldIdentityOrNone, const LinkIdentity& newIdentity);  // the first one stays
    bool Map(LinkIdentity& identityOrNone) const;  // true: it was an old one, and is the new one now
    // The buckets in which references may wait for the identity under an old one, each once.
    void AddOldBucketsOf(const LinkIdentity& identity, std::vector<int16_t>& buckets) const;

private:
    struct Less {
        bool operator()(const LinkIdentity& a, const LinkIdentity& b) const { return a.LessIgnoringPath(b); }
    };
    std::map<LinkIdentity, LinkIdentity, Less> m_replaced;
};

class LoadState {
public:
    // What came of looking for the file.
    enum LocaterResult : int32_t {
        kLocaterCleared = 0,
        kFoundBySearching = 1,
        kFoundWhereExpected = 2,
        kSearchCancelled = 5,
        kLoadCancelled = 6,
        kLocaterNotRun = 7,
    };

    LoadState(const LinkIdentity& topLevelIdentity, LoadStateFlags flags);  // the null identity, too
    ~LoadState();
    LoadState(const LoadState&) = delete;
    LoadState& operator=(const LoadState&) = delete;

    JQContext* Context() const { return topLevelIdentity.GetContext(); }

    LoadStateFlags flags;
    int32_t cancelled = 0;         // not 0: the load is to stop between two references
    LocaterResult locaterResult = kLocaterNotRun;
    const LinkIdentity topLevelIdentity;
    PathRef topLevelFolder;        // pseudo paths resolved
    MissingFileList missingFiles;
    FailedFileList failedFiles;    // these fail again without a try
    SearchPathList searchPaths;
    LoadReplaceList replaceList;
    std::list<PathRef> foundFolders;  // newest first. Nearly always empty

    // What went wrong, for the person who wanted the unit: "/c/a.kq: there is no such file". Short of memory, it may lack.
    std::vector<std::string> problems;
    void NoteProblem(const LinkIdentity& unit, const std::string& what);
    // What is in memory serves all who ask for something of that name. Whoever had another file in mind is told, also by the log.
    void NoteOtherFile(const LinkIdentity& wanted, const LinkIdentity& found);

    // Of the unit that is being read now; the unit loader sets them and puts them back.
    LoadInstrumentSource* currentSource = nullptr;
    TMTypeList* typeListOverride = nullptr;
    ConstPath currentPath = nullptr;
    GenericList<Gexon*>* currentUnitList = nullptr;

private:
    LoadState* const m_parent;
    int32_t m_progress = 0;
    bool m_startedArcCaching = false;
};

extern LoadState* gLoadState;  // the innermost, null: no load is in progress

void ClearTopLevelLoadStateFlags(LoadState* load);

// Flags for a while, put back also when a loader throws.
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

// The caller's load state, or one of its own when create is set and the caller has none or forceNew is positive.
class ScopedLoadState {
public:
    ScopedLoadState(const LinkIdentity& topLevelIdentity, LoadStateFlags flags, bool create, bool forceNew, OrNull<LoadState*> caller);  // the null identity, too
    ~ScopedLoadState();
    ScopedLoadState(const ScopedLoadState&) = delete;
    ScopedLoadState& operator=(const ScopedLoadState&) = delete;

    LoadState* Get() const { return m_created ? m_created.get() : m_caller; }  // null: neither
    // Until the end of the scope. Mode 1 takes the scope's own flags, and returns them in the argument.
    void SetFlags(LoadStateFlags& flags, TrueIfOne takesOwn = 0);  // takesOwn: flags gets the scope's own, which hold from now on

private:
    std::unique_ptr<LoadState> m_created;
    LoadState* m_caller;
    LoadStateFlags m_savedFlags;
    bool m_restore = false;
};
