// The base of everything that can be loaded and linked: units, their data spaces, libraries, classes, outside
// libraries, files. A link object holds references to what it needs (it is their refer), and knows those that point
// at it (it is their refee).
//
// Only the linker's thread, the main loop's, touches link objects; other threads post to it, with a LinkObjWatcher,
// which may be made and dropped anywhere. The link table lists all objects; they end by RemoveRecurse or
// RemoveNoRecurse inside a close operation, never by delete. Walks that bind, load or close meanwhile hold watchers,
// for bindings delete references, and closes delete objects.
#pragma once
#include "core/Types.h"
#include "core/lists/GenericList.h"
#include "linker/graph/LinkFlags.h"
#include "linker/graph/LinkIdentity.h"
#include "linker/graph/LinkListIterator.h"
#include "linker/graph/LinkWatcher.h"
#include "linker/state/ErrorReport.h"
#include <set>

class AbstractNonKQNonHeapTypedefReferHelper;
class AliasLinkObj;
class JQDataOptions;
class JQLibrary;
class LinkObjQueue;
class LinkRef;
class LoadState;
class PackedLibraryFile;
class ProjectLinkRef;
class RecalcLinkObjDeferMgr;
class TMTypeList;

using LinkRefList = GenericList<LinkRef*>;

class LinkObjWatcher : public LinkWatcher<LinkObj> {
public:
    using LinkWatcher::LinkWatcher;
};

class LinkObj {
public:
    // How references follow when their refee gets another name. 0: they wait for one of the old name.
    enum ReferAction : int32_t { kRefsDoNotFollow = 0, kRefsFollowFlagged = 1, kRefsFollow = 2 };
    enum ContainingLibraryType : int32_t { kNearestLibrary = 0, kAccessLibrary = 1 };
    // What CheckContainingLibrary answers; other numbers belong to the kinds.
    enum ContainingLibraryResult : int32_t {
        kInNoLibrary = 0,
        kInLibrary = 1,
        kInUnloadedLibrary = 2,
        kLibraryNotKnownYet = 3,
        kNoLibraryAnswer = 4,
    };
    enum WhichBadObjs : int32_t { kAllBadObjs = 2 };
    class CloseOperation;
    class LeakProofer;
    struct NameLink;  // the link table's chain of objects of one name

    // Told of each library that would have to befriend an accessor.
    class FriendingLibFunctor {
    public:
        virtual void operator()(JQLibrary* library) = 0;

    protected:
        ~FriendingLibFunctor() = default;
    };
    class CountingFriendingLibsNeededForAccess final : public FriendingLibFunctor {
    public:
        void operator()(JQLibrary*) override { count++; }
        uint32_t count = 0;
    };

    LinkObj(const LinkObj&) = delete;
    LinkObj& operator=(const LinkObj&) = delete;

    // -- Kind and name. A kind's InheritsFrom tests its own code, then asks its base class.
    virtual bool InheritsFrom(KindCode type) const { return type == kLinkBaseType; }
    virtual bool Is(KindCode type) const { return GetType() == type; }
    virtual QuadChar GetType() const = 0;
    virtual ConstPStr Name() const { return m_identity.GetDelimitedNamePStr(); }
    virtual ConstPath GetPath() const { return m_identity.GetPath(); }
    virtual const LinkIdentity& Identity() const { return m_identity; }
    virtual bool IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const;  // by path, else by file name
    virtual LinkObj* GetRealLinkObj() = 0;  // what an alias stands for; null: it is gone
    virtual LinkObj* GetRealLinkObjForErrReport() { return this; }

    // -- Flags
    uint64_t Flags() const { return m_flags; }
    bool HasFlags(LinkObjFlags anyOf) const { return m_flags & anyOf; }
    void SetFlags(LinkObjFlags flags)
    {
        m_flags |= flags;
        if (flags & kObjStartOpClearFlags_MASK && !m_flagged)
            ListAsFlagged();
    }
    void SetFlagsForGood(LinkObjFlags flags) { SetFlags(flags), m_permanentFlags |= flags; }
    void ClearFlags(LinkObjFlags flags) { m_flags = (m_flags & ~flags) | m_permanentFlags; }
    static void ClearFlagsOnAllLinkObjs(LinkObjFlags flags);
    static uint64_t AllocDynFlag(AutoLinkObjFlags::Kind kind);  // AutoLinkObjFlags does this, and gives it back
    static void ReleaseDynFlags(LinkObjFlags flags);

    // -- References. Only references themselves link and unlink.
    virtual LinkRefList& GetRefs() { return m_refs; }
    virtual LinkRefList& GetRefdBy() { return m_refdBy; }
    virtual void LinkMyRef(LinkRef* ref);
    virtual void UnlinkMyRef(LinkRef* ref);
    virtual void LinkRefdBy(LinkRef* ref);
    virtual void UnlinkRefdBy(LinkRef* ref);
    virtual int32_t CheckLinkErrs();  // 1: a reference leads nowhere, or to such an object
    // Reads a block of saved references, of which this is the refer. kCorruptErr, or the first error of a reader.
    MgErr UnFlattenRefs(JQDataOptions* options, UHandle block, LoadState* load);

    // -- Libraries. Either output may be null.
    virtual ContainingLibraryResult CheckContainingLibrary(ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                           OrNull<const LinkIdentity**> identity) = 0;
    JQLibrary* GetContainingLibrary(ContainingLibraryType type);
    virtual bool DiscoverFriendingLibsNeededForAccess(OrNull<LinkObj*> accessor, FriendingLibFunctor& functor);
    virtual bool IsJQLibp() const { return false; }
    virtual PackedLibraryFile* GetPackedFile() { return nullptr; }  // of a packed library
    virtual void PasswordCacheHasChanged() {}
    virtual AbstractNonKQNonHeapTypedefReferHelper* GetNonKQNonHeapTypedefReferHelper() { return nullptr; }

    // -- What an editor would ask about saving and showing.
    virtual void* GetSaver() { return nullptr; }
    virtual void SwitchSavedObjForObjOwner() {}
    virtual int32_t GetObjectTypeStringIdx() const { return 11; }
    virtual bool ShouldAlwaysAnswerDontSaveForSaveChangesDlg() const { return false; }
    virtual int32_t GetSaveChangesIcon() { return GetLinkerIcon(); }
    virtual int32_t GetLinkerIcon() { return 0; }
    virtual bool ShouldAlwaysSave() const { return false; }
    virtual void* AllocateEditor() { return nullptr; }
    virtual int32_t UpdatePrivDataCtrlImg(uint32_t unused, uint32_t unused2, TMTypeList* types, int32_t* unused3) { return 1; }
    virtual bool HasWarningsCore() { return false; }

    // -- Creation: the constructor, then the references, then this, once. kMemErr for null.
    static MgErr CompleteCreation(LinkObj* object, OrNull<LoadState*> load);
    virtual MgErr CompleteCreationHead(OrNull<LoadState*> load);
    virtual MgErr CompleteCreationTail(OrNull<LoadState*> load);
    virtual MgErr Resolve(OrNull<LoadState*> load);  // binds the references that wait for this object
    virtual int32_t AllLinkRefsUnflattened();
    virtual int32_t FinishPartialLoad(LoadState* load) { return 0; }  // not 0: something changed
    virtual MgErr ProjectLinkAdded(ProjectLinkRef* link, LoadState* load) { return kNoErr; }
    // Loads what the references name and is not there. References of the kind to skip (0: none) are left alone.
    MgErr LoadRefees(LoadState* load, bool withUnit, KindCode refKindToSkipOrNone);
    virtual bool TryFixRecursion();  // true: a unit was told

    // -- Renaming (linker/rename)
    MgErr UpdateName(const LinkIdentity& newIdentity, ReferAction action);
    bool UpdateNamePreflight(LoadState* load);
    bool UpdateNamePreflightOne(LoadState* load);
    virtual void UpdateNamePreamble(bool nested) {}
    virtual void UpdateNamePreamblePart2(bool nested, const LinkIdentity& newIdentity) {}
    virtual void MarkRenameFollowers() {}
    virtual bool UpdateNamePreflight_MainLoop(LoadState* load);  // true: a reference changed
    virtual void ClearMarksForUpdateNamePreflight();
    virtual MgErr UpdateNameSelf(const LinkIdentity& newIdentity, ReferAction action);
    virtual MgErr UpdateNameSelfHead(const LinkIdentity& newIdentity, ReferAction action);
    virtual MgErr UpdateNameSelfTail(const LinkIdentity& newIdentity, ReferAction action);
    virtual MgErr TellRefersIChanged();
    virtual MgErr TellRefersMyAccessScopeChanged();
    static bool m_gUpdateNameInProgress;
    static bool m_gUpdateNamePreflightInProgress;

    // -- Purge and removal (linker/close). The flags of Purge go to the close operation.
    void AdjustPurgeability(bool take);  // false: one hold more
    virtual bool CanBeRemovedAlone();
    bool CanBePurged();                  // nobody else needs it
    virtual bool CanBePurged_Recurse();
    virtual bool HasConsentToPurge();
    virtual bool Purge(Bool32 direct, int32_t unused);  // true: it is gone; otherwise it may go later
    bool MarkAndPurge(Bool32 direct, int32_t unused);
    virtual bool SpecialCloseHelper() { return Purge(0, 1); }
    virtual MgErr RemoveRecurse();         // with what only it needed; the object is deleted
    virtual MgErr RemoveNoRecurse();
    virtual uint32_t QueuePriority();
    virtual bool CloseOpCompare(LinkObj* object) { return QueuePriority() < object->QueuePriority(); }
    virtual bool ShouldDodgeRemoval() { return false; }
    virtual void HasDodgedRemoval() {}
    virtual void GeneologyUnload() {}
    virtual void PrepareToLeaveMemory() {}
    virtual int32_t LeakProofAdd() { return 0; }
    virtual int32_t LeakProofRemove() { return 0; }
    virtual MgErr ClosePrincipalWindow_FOR_CLOSE_OP(bool unused) { return kNoErr; }
    // Each stops where it has been before, and answers 1 there.
    virtual int32_t BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone);
    virtual int32_t BroadcastNeedsRemoveTestClear();
    virtual int32_t BroadcastNeedsRemoveClear();
    virtual MgErr EnqueueRefees(LinkObjQueue* queue);
    MgErr AddToRemoveQueue(LinkObjQueue* queue, bool closeWindow);
    MgErr ProcessRemoveMarks(LinkObjQueue* queue);
    bool IsInCloseOperation() const { return m_onRemoveQueue || HasFlags(kObjOnPurgeList | kObjOnCloseList); }
    static uint64_t gPurgeScratchCallCounter;

    // -- What an application consists of. Each gives the number of objects that it marked. Without a visited mask
    // the walk reserves one.
    virtual bool ShouldMarkForDownload() { return false; }
    uint32_t MarkApp(LinkObjFlags mark, LinkObjFlags visitedOrOwn);
    static uint32_t MarkAppRefers(OrNull<LinkObj*> object, LinkObjFlags mark, LinkObjFlags visitedOrOwn);
    virtual uint32_t MarkApp_(LinkObjFlags mark, LinkObjFlags visited);
    virtual uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited);

    // -- Good and bad (linker/state). The disregarded object, if any, doesn't count among the causes.
    bool IsInert() const { return HasFlags(kObjIncomplete | kObjFrozen); }
    bool HasOwnErrors(OrNull<LinkObj*> disregarded = nullptr) const;
    bool IsSelfBad(OrNull<LinkObj*> disregarded = nullptr) const;  // own errors, or the secondary flag
    bool HasBadSubObjs(OrNull<LinkObj*> disregarded = nullptr) const;
    bool IsBadByErrors(OrNull<LinkObj*> disregarded = nullptr) const;  // own errors, or a bad object below
    bool IsBad(OrNull<LinkObj*> disregarded = nullptr) const;
    const LinkObjErrorReport& ErrorReport() const { return m_errorReport; }
    void FreezeGoodBadStateIfGood();

    // Kinds override these: they call the base first, then find their own errors, and react to what changed.
    virtual int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const;
    virtual MgErr ReactInternallyToPossibleSelfStateChange(LinkObjBadEnum before) { return kNoErr; }
    virtual MgErr ReactInternallyToPossibleSubObjStateChange(OrNull<LinkObj*> subObj, LinkObjBadEnum before, LinkObjBadEnum now)
    {
        return kNoErr;
    }
    // A kind that has refers calls RealLinkObj's body, then TellRefersThroughRefdBy.
    virtual MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) { return kNoErr; }
    virtual void SetGoodBadPassCount(uint32_t pass, LinkObjBadEnum state) { m_goodBadPass = pass; }

    MgErr TellRefersIAmGood();
    MgErr TellRefersIAmBad();
    MgErr TellRefersThroughRefdBy(LinkObj* subObj, LinkObjBadEnum state);
    MgErr HandleSubObjStateChange(LinkObj* subObj, LinkObjBadEnum state);  // this is the refer that gets the news
    // Takes this bad object out of the sets above the refer or the reference (either may be null), and leaves it with
    // all who still reach it another way.
    MgErr RedoTellRefersThatIAmBad(OrNull<LinkObj*> refer, OrNull<LinkRef*> ref);
    static MgErr RedoTellRefersForEach(const LinkObjSet& objects, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref);

    // Recalculation, for real error objects (GetRealLinkObjForErrReport gives the object itself).
    MgErr RecalculateGoodBadState();                                     // all of the following at once
    MgErr TestIfSelfChangedGoodBadState(OrNull<LinkObj*> disregarded = nullptr); // own errors only
    MgErr StartLinkObjErrRecalculation(RecalcLinkObjDeferMgr* manager, OrNull<bool*> wasBad);
    virtual MgErr RecalculateSetOfBadSubObjs() { return RecalculateSetOfBadSubObjsCore(nullptr); }
    MgErr RecalculateSetOfBadSubObjsCore(OrNull<LinkObjSet*> needToRedo);
    virtual MgErr RecalculateSetOfBadSubObjsCoreCore(WhichBadObjs which, OrNull<LinkObjSet*> needToRedo);
    MgErr FinishLinkObjErrRecalculation(RecalcLinkObjDeferMgr* manager, bool wasBad);
    virtual MgErr AddRefeesSubObjsToNeedToRedoSet(WhichBadObjs which, LinkObjSet* needToRedo);
    virtual MgErr AllowAliasesToExtendNeedToRedoSet(WhichBadObjs which, LinkObjSet* needToRedo) { return kNoErr; }
    MgErr AddBadSubObjsAndSelfToSet(LinkObjSet* needToRedo) const;
    MgErr RecomputeSelfErrors(OrNull<LinkObj*> disregarded);
    // The sets may be null, but not the output of the first.
    static MgErr ConstructSetOfBadSubObjs(OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra, LinkObjSet* out);
    static MgErr ConstructAndRedoTell(OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra,
                                      OrNull<const LinkObjSet*> alreadyHandled, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref,
                                      OrNull<LinkObjSet*> out);
    static MgErr ConstructAndTellReferBad(LinkObj* refer, OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra,
                                          OrNull<LinkObjSet*> out);

protected:
    // Not listed: the object stays out of the link table, and nobody finds it.
    LinkObj(const LinkIdentity& identity, bool listed);
    virtual ~LinkObj();

    void ListAsFlagged();
    void UnlistAsFlagged();
    void AddToLinkTable();
    void RemoveFromLinkTable();
    void MoveInLinkTable(const LinkIdentity& newIdentity);
    void MergeWaitingRefs();
    MgErr Remove(bool recurse);  // deletes the object. kFailureErr: the close operation has not let it go
    void MarkRemoved();
    MgErr DodgeRemoval(bool closeWindow);

private:
    friend LinkWatcher<LinkObj>;
    friend LinkObjQueue;

    uint64_t m_flags = kObjIncomplete;
    uint64_t m_permanentFlags = 0;  // set again whenever bits are cleared
    uint64_t m_purgeStamp = 0;      // the purge test that m_purgeAnswer belongs to
    bool m_purgeAnswer = false;
    bool m_onRemoveQueue = false;
    uint16_t m_purgeHolds = 0;
    uint32_t m_goodBadPass = 0;     // the last broadcast that came by
    const uint32_t m_number;        // in the order in which all were made
    LinkIdentity m_identity;
    LinkObj* m_nextOfName = nullptr;
    // All that may have flags which close operations clear: these are few, and thousands of objects may be loaded.
    LinkObj* m_nextFlagged = nullptr;
    LinkObj** m_flagged = nullptr;  // what points to this one in that list; null: it isn't there
    static LinkObj* s_firstFlagged;
    LinkRefList m_refs;
    LinkRefList m_refdBy;
    GenericList<LinkObj*> m_refers;  // of the references in m_refdBy: news looks at all refers, but at few references
    LinkObjErrorReport m_errorReport{this};
    LinkWatcher<LinkObj>* m_watchers = nullptr;

    static uint64_t m_usedDynFlags;
    static uint64_t m_persistentDynFlags;
    static uint64_t m_transientDynFlags;
};

extern uint32_t gGoodBadPassCount;  // of the broadcasts about good and bad

// Withdraws the bad state that goes through a reference, before the reference stops carrying it.
MgErr RetractBadStateAcrossLinkRef(LinkRef* ref);
