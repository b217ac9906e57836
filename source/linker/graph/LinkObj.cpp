/*
 * Connects link objects to the graph and walks it. The constructor numbers an object and lists it,
 * and references then register with their refer and their refee. The marking walks follow m_refs
 * to refees or m_refdBy to refers, and a visited flag ends them at objects already reached. The
 * library functions climb outwards through CheckContainingLibrary, which the kinds implement.
 */
#include "linker/graph/LinkObj.h"
#include "files/paths/PathFunctions.h"
#include "linker/LinkerImports.h"
#include "linker/graph/LinkTable.h"

ThMutex LinkWatcherLock()
{
    // Threads that arrive during the first call wait until the lock exists. If its creation
    // throws, the next call tries again.
    static const ThMutex lock = [] {
        ThMutex made;
        OrThrow(ThMutexCreate(&made, "LinkWatchers"));
        return made;
    }();
    return lock;
}

// -- Life

static uint32_t NextNumber()
{
    static uint32_t last = 0;
    return ++last;
}

LinkObj::LinkObj(const LinkIdentity& identity, bool listed) : m_number(NextNumber()), m_identity(identity)
{
    (void)LinkWatcherLock();  // creates the lock early, so that watchers need no memory for it
    if (listed)
        AddToLinkTable();
    else
        SetFlagsForGood(kObjUnlisted);
}

LinkObj::~LinkObj()
{
    if (HasFlags(kObjIncomplete))
        DBG_REPORT(kDWarn, "never called complete for " << m_identity);
    if (HasFlags(kObjIncomplete) && !HasFlags(kObjUnlisted))
        RemoveFromLinkTable();  // needed if a derived class's constructor has failed
    LinkWatcher<LinkObj>::ClearAll(m_watchers);
    UnlistAsFlagged();
}

// -- Identity

bool LinkObj::IsMyIdentity(const LinkIdentity& identity, Bool32 anyContext) const
{
    if (!anyContext && identity.GetContext() != Identity().GetContext())
        return false;
    const ConstPath own = GetPath();
    // If the given identity has a path, only the paths decide. Otherwise this object must have no
    // path either, and the file names are compared.
    if (!identity.HasEmptyPath())
        return FPathEqual(identity.GetPath(), own);
    return (!own || FIsEmptyPath(own)) && PathRef::StringsEqual(identity.FileName(), Identity().FileName(), kIgnoreCase);
}

// -- References

void LinkObj::LinkMyRef(LinkRef* ref) { OrThrow(m_refs.Insert(ref, kListEnd)); }
void LinkObj::UnlinkMyRef(LinkRef* ref) { m_refs.Remove(ref); }

void LinkObj::LinkRefdBy(LinkRef* ref)
{
    // m_refers and m_refdBy must stay parallel: entry i of one belongs to entry i of the other. So
    // if the second insertion fails, the first is undone before the error is thrown.
    OrThrow(m_refers.Insert(ref->GetRefer(), kListEnd));
    if (const MgErr err = m_refdBy.Insert(ref, kListEnd)) {
        m_refers.Delete(m_refers.Count() - 1);
        OrThrow(err);
    }
}

void LinkObj::UnlinkRefdBy(LinkRef* ref)
{
    // The search uses the reference, not the refer: a refer with two references to this object is
    // in m_refers twice.
    const int32_t i = m_refdBy.PlaceOf(ref);
    if (i < 0)
        return;
    m_refdBy.Delete(i);
    m_refers.Delete(i);
}

int32_t LinkObj::CheckLinkErrs()
{
    // Reads only the flags that LinkRef::CheckLinkErrs has stored and doesn't descend to refees,
    // so cycles do no harm.
    ClearFlags(kObjHasLinkErrors);
    for (AllRefsIterator refs(GetRefs()); refs.More(); refs.Next())
        if (!refs.Current()->GetRefee() || refs.Current()->HasFlags(kRefLinkError))
            SetFlags(kObjHasLinkErrors);
    return HasFlags(kObjHasLinkErrors);
}

// -- Holds

void LinkObj::AdjustPurgeability(bool take)
{
    if (!take)
        m_purgeHolds++;
    else if (m_purgeHolds > 0)
        m_purgeHolds--;
    else
        DBG_REPORT(kDWarn, "Someone tried to take LinkObj purgeability count negative!");
}

bool LinkObj::CanBeRemovedAlone() { return m_purgeHolds == 0 && !HasFlags(kObjIncomplete); }

bool LinkObj::MarkAndPurge(Bool32 direct, int32_t unused)
{
    // The mark must be set before the call, because Purge may delete the object. If it doesn't,
    // the mark remains.
    SetFlags(kObjMarkedForPurge);
    return Purge(direct, unused);
}

// -- Application marks

// Returns the mask of a walk: the caller's, or one bit that is reserved for this walk.
static uint64_t VisitedMask(uint64_t given, AutoLinkObjFlags& own)
{
    if (!given)
        own.Reserve(1, 1, 0);
    return given | own.Mask();
}

uint32_t LinkObj::MarkApp(LinkObjFlags mark, LinkObjFlags visitedOrOwn)
{
    if (HasFlags(mark | visitedOrOwn))
        return 0;
    const uint32_t self = ShouldMarkForDownload();
    if (self)
        SetFlags(mark);
    // Reserved at most once per walk, since nested calls receive a mask that isn't 0. The
    // outermost call holds the flag until the walk ends.
    AutoLinkObjFlags own;
    visitedOrOwn = VisitedMask(visitedOrOwn, own);
    // Set before the descent, so that cycles end and shared refees count once. If A needs B and C,
    // and both need D, the result is 4 when all four are to be marked: D adds 1 through B and 0
    // through C.
    SetFlags(visitedOrOwn);
    return self + MarkApp_(mark, visitedOrOwn);
}

uint32_t LinkObj::MarkApp_(LinkObjFlags mark, LinkObjFlags visited)
{
    uint32_t count = 0;
    for (AllRefsIterator refs(GetRefs()); refs.More(); refs.Next())
        if (refs.Current()->IsDependencyForDownload())
            if (LinkObj* refee = refs.Current()->GetRefee(); refee && !refee->HasFlags(visited))
                count += refee->MarkApp(mark, visited);
    return count;
}

uint32_t LinkObj::MarkAppRefers(OrNull<LinkObj*> object, LinkObjFlags mark, LinkObjFlags visitedOrOwn)
{
    if (!object) {
        DBG_REPORT(kDWarn, "MarkAppRefers(): NULL linkobj - nothing marked");
        return 0;
    }
    if (object->HasFlags(visitedOrOwn))
        return 0;
    AutoLinkObjFlags own;
    visitedOrOwn = VisitedMask(visitedOrOwn, own);
    object->SetFlags(visitedOrOwn);
    return object->MarkAppRefers_(mark, visitedOrOwn);
}

uint32_t LinkObj::MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited)
{
    uint32_t count = 0;
    // References that consent to the purge of their refee don't keep it in memory, so their refers
    // are skipped. Only the visited flag is set here; marking and counting are left to overrides.
    for (AllRefsIterator refs(GetRefdBy()); refs.More(); refs.Next())
        if (LinkObj* refer = refs.Current()->GetRefer(); !refer->HasFlags(visited) && !refs.Current()->ConsentsToPurgeRefee())
            count += MarkAppRefers(refer, mark, visited);
    return count;
}

// -- Libraries

JQLibrary* LinkObj::GetContainingLibrary(ContainingLibraryType type)
{
    JQLibrary* library = nullptr;
    CheckContainingLibrary(type, &library, nullptr);
    return library;
}

bool LinkObj::DiscoverFriendingLibsNeededForAccess(OrNull<LinkObj*> accessor, FriendingLibFunctor& functor)
{
    JQLibrary* library = nullptr;
    const int32_t answer = CheckContainingLibrary(kAccessLibrary, &library, nullptr);
    bool accessible = answer == kInNoLibrary || answer == kInLibrary;
    if (!library)
        return accessible;
    IJQLibrary& libraries = Component<IJQLibrary>::Get();
    const IJQLibrary::Scope scope = libraries.GetScopeOfAccessControlledItem(library, this);
    if (scope == IJQLibrary::kCommunity && (!accessor || libraries.NeedsFriendedToReachCommunityScope(library, accessor)))
        functor(library);
    if (scope == IJQLibrary::kNoAccess)
        accessible = false;
    LinkObj* outer = libraries.LinkObjOf(library);
    // The recursion comes before `accessible`, so that the functor also receives outer libraries
    // when an inner one already denies access.
    return (!outer || outer->DiscoverFriendingLibsNeededForAccess(accessor, functor)) && accessible;
}
