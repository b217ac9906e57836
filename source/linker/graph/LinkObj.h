// The base class of everything that can be loaded and linked: units, their data spaces, libraries, classes, outside
// libraries, files. Link objects form a graph. A link object owns references (LinkRef) to the objects that it needs:
// it is the refer of these references, and each object that it needs is the refee of one. It also knows the
// references that point to it.
//
// Only the linker's thread, which runs the main loop, uses link objects. Other threads post work to it with a
// LinkObjWatcher, which any thread may make and delete. The link table lists all link objects. Delete them only by
// RemoveRecurse or RemoveNoRecurse inside a close operation. Loops that bind, load or close objects must hold
// watchers instead of pointers, because binding deletes references and closing deletes objects.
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
    // How references to an object react when it is renamed. 0: they keep the old name and wait for another object
    // with that name.
    enum ReferAction : int32_t { kRefsDoNotFollow = 0, kRefsFollowFlagged = 1, kRefsFollow = 2 };
    enum ContainingLibraryType : int32_t { kNearestLibrary = 0, kAccessLibrary = 1 };
    // Results of CheckContainingLibrary. Other values are defined by the kinds of link objects.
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
    struct NameLink;  // links the objects of one name in the link table

    // Called for each library that must declare an accessor its friend.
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

    // -- Kind and name. InheritsFrom of each kind compares its own code, then calls its base class.
    virtual bool InheritsFrom(KindCode type) const { return type == kLinkBaseType; }
    virtual bool Is(KindCode type) const { return GetType() == type; }
    virtual QuadChar GetType() const = 0;
    virtual ConstPStr Name() const { return m_identity.GetDelimitedNamePStr(); }
    virtual ConstPath GetPath() const { return m_identity.GetPath(); }
    virtual const LinkIdentity& Identity() const { return m_identity; }
    virtual bool IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const;  // compares paths, or file names if there is no path
    virtual LinkObj* GetRealLinkObj() = 0;  // for an alias, the object that it stands for; null if that was deleted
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
    static uint64_t AllocDynFlag(AutoLinkObjFlags::Kind kind);  // called by AutoLinkObjFlags, which also releases the flag
    static void ReleaseDynFlags(LinkObjFlags flags);

    // -- References. Only references call the functions that link and unlink.
    virtual LinkRefList& GetRefs() { return m_refs; }
    virtual LinkRefList& GetRefdBy() { return m_refdBy; }
    virtual void LinkMyRef(LinkRef* ref);
    virtual void UnlinkMyRef(LinkRef* ref);
    virtual void LinkRefdBy(LinkRef* ref);
    virtual void UnlinkRefdBy(LinkRef* ref);
    virtual int32_t CheckLinkErrs();  // 1: a reference has no refee, or its refee has link errors
    // Reads a block of saved references whose refer is this object. Returns kCorruptErr, or the first error of a
    // reader.
    MgErr UnFlattenRefs(JQDataOptions* options, UHandle block, LoadState* load);

    // -- Libraries. Either output may be null.
    virtual ContainingLibraryResult CheckContainingLibrary(ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                           OrNull<const LinkIdentity**> identity) = 0;
    JQLibrary* GetContainingLibrary(ContainingLibraryType type);
    virtual bool DiscoverFriendingLibsNeededForAccess(OrNull<LinkObj*> accessor, FriendingLibFunctor& functor);
    virtual bool IsJQLibp() const { return false; }
    virtual PackedLibraryFile* GetPackedFile() { return nullptr; }  // for a packed library
    virtual void PasswordCacheHasChanged() {}
    virtual AbstractNonKQNonHeapTypedefReferHelper* GetNonKQNonHeapTypedefReferHelper() { return nullptr; }

    // -- Questions of an editor about saving and displaying the object.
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

    // -- Creation: call the constructor, add the references, then call CompleteCreation once. It returns kMemErr for
    // a null object.
    static MgErr CompleteCreation(LinkObj* object, OrNull<LoadState*> load);
    virtual MgErr CompleteCreationHead(OrNull<LoadState*> load);
    virtual MgErr CompleteCreationTail(OrNull<LoadState*> load);
    virtual MgErr Resolve(OrNull<LoadState*> load);  // binds the references that wait for this object
    virtual int32_t AllLinkRefsUnflattened();
    virtual int32_t FinishPartialLoad(LoadState* load) { return 0; }  // not 0: something changed
    virtual MgErr ProjectLinkAdded(ProjectLinkRef* link, LoadState* load) { return kNoErr; }
    // Loads missing refees of this object's references, except for references of the kind refKindToSkipOrNone (0:
    // none).
    MgErr LoadRefees(LoadState* load, bool withUnit, KindCode refKindToSkipOrNone);
    virtual bool TryFixRecursion();  // true: a unit was notified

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

    // -- Purge and removal (linker/close). The arguments of Purge are passed to the close operation.
    void AdjustPurgeability(bool take);  // false adds a hold, which prevents the object's purge; true removes one
    virtual bool CanBeRemovedAlone();
    bool CanBePurged();                  // true if no other object needs it
    virtual bool CanBePurged_Recurse();
    virtual bool HasConsentToPurge();
    virtual bool Purge(Bool32 direct, int32_t unused);  // true: the object was purged; otherwise it may be purged later
    bool MarkAndPurge(Bool32 direct, int32_t unused);
    virtual bool SpecialCloseHelper() { return Purge(0, 1); }
    virtual MgErr RemoveRecurse();         // deletes the object, and refees that no other object needs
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
    // These functions follow the references to refees. Each returns 1 if it has already visited the object.
    virtual int32_t BroadcastNeedsRemoveMark(OrNull<std::set<JQContext*>*> contexts, LinkObjFlags markOrNone);
    virtual int32_t BroadcastNeedsRemoveTestClear();
    virtual int32_t BroadcastNeedsRemoveClear();
    virtual MgErr EnqueueRefees(LinkObjQueue* queue);
    MgErr AddToRemoveQueue(LinkObjQueue* queue, bool closeWindow);
    MgErr ProcessRemoveMarks(LinkObjQueue* queue);
    bool IsInCloseOperation() const { return m_onRemoveQueue || HasFlags(kObjOnPurgeList | kObjOnCloseList); }
    static uint64_t gPurgeScratchCallCounter;

    // -- The objects that an application consists of. MarkApp and MarkAppRefers return the number of objects that
    // they marked. If visitedOrOwn is 0, they reserve a flag for visited objects themselves.
    virtual bool ShouldMarkForDownload() { return false; }
    uint32_t MarkApp(LinkObjFlags mark, LinkObjFlags visitedOrOwn);
    static uint32_t MarkAppRefers(OrNull<LinkObj*> object, LinkObjFlags mark, LinkObjFlags visitedOrOwn);
    virtual uint32_t MarkApp_(LinkObjFlags mark, LinkObjFlags visited);
    virtual uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited);

    // -- Good and bad state (linker/state). A bad object can't run. The object passed as disregarded, if any, isn't
    // counted as a cause.
    bool IsInert() const { return HasFlags(kObjIncomplete | kObjFrozen); }
    bool HasOwnErrors(OrNull<LinkObj*> disregarded = nullptr) const;
    bool IsSelfBad(OrNull<LinkObj*> disregarded = nullptr) const;  // has own errors or the secondary flag
    bool HasBadSubObjs(OrNull<LinkObj*> disregarded = nullptr) const;
    bool IsBadByErrors(OrNull<LinkObj*> disregarded = nullptr) const;  // has own errors, or depends on a bad object
    bool IsBad(OrNull<LinkObj*> disregarded = nullptr) const;
    const LinkObjErrorReport& ErrorReport() const { return m_errorReport; }
    void FreezeGoodBadStateIfGood();

    // Kinds override these functions: an override first calls the base class, then finds its own errors and reacts to
    // changes.
    virtual int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const;
    virtual MgErr ReactInternallyToPossibleSelfStateChange(LinkObjBadEnum before) { return kNoErr; }
    virtual MgErr ReactInternallyToPossibleSubObjStateChange(OrNull<LinkObj*> subObj, LinkObjBadEnum before, LinkObjBadEnum now)
    {
        return kNoErr;
    }
    // Kinds whose objects have refers call the function of RealLinkObj, then TellRefersThroughRefdBy.
    virtual MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) { return kNoErr; }
    virtual void SetGoodBadPassCount(uint32_t pass, LinkObjBadEnum state) { m_goodBadPass = pass; }

    MgErr TellRefersIAmGood();
    MgErr TellRefersIAmBad();
    MgErr TellRefersThroughRefdBy(LinkObj* subObj, LinkObjBadEnum state);
    MgErr HandleSubObjStateChange(LinkObj* subObj, LinkObjBadEnum state);  // called on the refer that is notified
    // Removes this bad object from the set of bad objects of each refer that reaches it, directly or indirectly, only
    // through the given refer or reference. Either may be null.
    MgErr RedoTellRefersThatIAmBad(OrNull<LinkObj*> refer, OrNull<LinkRef*> ref);
    static MgErr RedoTellRefersForEach(const LinkObjSet& objects, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref);

    // Recalculation of the state. Call only for objects that GetRealLinkObjForErrReport returns unchanged.
    MgErr RecalculateGoodBadState();                                     // recalculates everything
    MgErr TestIfSelfChangedGoodBadState(OrNull<LinkObj*> disregarded = nullptr); // recalculates only own errors
    MgErr StartLinkObjErrRecalculation(RecalcLinkObjDeferMgr* manager, OrNull<bool*> wasBad);
    virtual MgErr RecalculateSetOfBadSubObjs() { return RecalculateSetOfBadSubObjsCore(nullptr); }
    MgErr RecalculateSetOfBadSubObjsCore(OrNull<LinkObjSet*> needToRedo);
    virtual MgErr RecalculateSetOfBadSubObjsCoreCore(WhichBadObjs which, OrNull<LinkObjSet*> needToRedo);
    MgErr FinishLinkObjErrRecalculation(RecalcLinkObjDeferMgr* manager, bool wasBad);
    virtual MgErr AddRefeesSubObjsToNeedToRedoSet(WhichBadObjs which, LinkObjSet* needToRedo);
    virtual MgErr AllowAliasesToExtendNeedToRedoSet(WhichBadObjs which, LinkObjSet* needToRedo) { return kNoErr; }
    MgErr AddBadSubObjsAndSelfToSet(LinkObjSet* needToRedo) const;
    MgErr RecomputeSelfErrors(OrNull<LinkObj*> disregarded);
    // The sets may be null, except for `out`.
    static MgErr ConstructSetOfBadSubObjs(OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra, LinkObjSet* out);
    static MgErr ConstructAndRedoTell(OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra,
                                      OrNull<const LinkObjSet*> alreadyHandled, OrNull<LinkObj*> refer, OrNull<LinkRef*> ref,
                                      OrNull<LinkObjSet*> out);
    static MgErr ConstructAndTellReferBad(LinkObj* refer, OrNull<LinkObj*> object, bool withSubObjs, OrNull<const LinkObjSet*> extra,
                                          OrNull<LinkObjSet*> out);

protected:
    // If `listed` is false, the object isn't entered in the link table, so searches don't find it.
    LinkObj(const LinkIdentity& identity, bool listed);
    virtual ~LinkObj();

    void ListAsFlagged();
    void UnlistAsFlagged();
    void AddToLinkTable();
    void RemoveFromLinkTable();
    void MoveInLinkTable(const LinkIdentity& newIdentity);
    void MergeWaitingRefs();
    MgErr Remove(bool recurse);  // Deletes the object. Returns kFailureErr if the close operation hasn't released it.
    void MarkRemoved();
    MgErr DodgeRemoval(bool closeWindow);

private:
    friend LinkWatcher<LinkObj>;
    friend LinkObjQueue;

    uint64_t m_flags = kObjIncomplete;
    uint64_t m_permanentFlags = 0;  // flags that remain set when flags are cleared
    uint64_t m_purgeStamp = 0;      // the number of the purge test that gave m_purgeAnswer
    bool m_purgeAnswer = false;
    bool m_onRemoveQueue = false;
    uint16_t m_purgeHolds = 0;
    uint32_t m_goodBadPass = 0;     // the last broadcast that reached this object
    const uint32_t m_number;        // numbered in the order of creation
    LinkIdentity m_identity;
    LinkObj* m_nextOfName = nullptr;
    // List of all objects that may have flags that close operations clear. There are few of these, while thousands of
    // objects may be loaded.
    LinkObj* m_nextFlagged = nullptr;
    LinkObj** m_flagged = nullptr;  // the pointer that points to this object in the list; null: not in the list
    static LinkObj* s_firstFlagged;
    LinkRefList m_refs;
    LinkRefList m_refdBy;
    // The refers of the references in m_refdBy. State changes are passed to every refer, but concern few references.
    GenericList<LinkObj*> m_refers;
    LinkObjErrorReport m_errorReport{this};
    LinkWatcher<LinkObj>* m_watchers = nullptr;

    static uint64_t m_usedDynFlags;
    static uint64_t m_persistentDynFlags;
    static uint64_t m_transientDynFlags;
};

extern uint32_t gGoodBadPassCount;  // counts the broadcasts about good and bad states

// Withdraws the bad state that was passed on through a reference. Call before the reference stops passing it on.
MgErr RetractBadStateAcrossLinkRef(LinkRef* ref);
