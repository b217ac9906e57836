/*
 * Keeps the linker's table, through which objects and references are found by identity. An object
 * is listed twice, in the bucket of its identity and in a chain hashed by its name without the
 * path; a reference is listed in a bucket only. Both places are computed from the present
 * identity, so the identity of a listed element has to change through MoveInLinkTable or
 * ChangeIdentity. InitLinker has to run before anything is added or looked up. A separate linked
 * list of flagged objects allows certain flags to be cleared without a walk of all buckets.
 */
#include "linker/graph/LinkTable.h"
#include "linker/graph/FlaggedObjects.h"
#include "config/ConfigTypes.h"
#include "config/Settings.h"
#include "core/lists/HashChains.h"
#include <algorithm>
#include <iterator>

// Lets HashChains run its chains through the objects themselves. Hash reads the present identity,
// so an object has to leave its chain before the identity changes; otherwise Remove would search
// under the new name.
struct LinkObj::NameLink {
    static LinkObj*& Next(LinkObj* object) { return object->m_nextOfName; }
    static uint32_t Hash(const LinkObj* object) { return object->m_identity.HashIgnoringPath(); }
};

namespace {
struct LinkTable {
    LinkBucket buckets[kLinkBuckets];
    // A bucket holds all objects with the same last name, such as all clones of one number. By the whole name, only a few are left.
    HashChains<LinkObj, LinkObj::NameLink> objectsByName;
};
}
static constinit LinkTable* gLinkTable = nullptr;
// Points into gLinkTable, which owns the array. Null before InitLinker and after UninitLinker.
LinkBucket* gBuckets = nullptr;
bool gReportMovingKQs = true;
bool gReportMovingKQLibKQs = false;
bool gRelaxQualifiedNameMatching = false;

void InitLinker()
{
    try {
        gLinkTable = new LinkTable;
    } catch (const std::bad_alloc&) {
        DBG_REPORT(kDAbort, "InitLinker: failed to create gBuckets");
        return;
    }
    gBuckets = gLinkTable->buckets;
    gReportMovingKQs = ReadSetting("ReportMovingKQs");
    gReportMovingKQLibKQs = ReadSetting("ReportMovingKQLibKQs");
    gRelaxQualifiedNameMatching = ReadSetting("RelaxQualifiedNameMatching");
}

void UninitLinker()
{
    // Cleared first, so that the walks that test gBuckets find nothing instead of reading a
    // deleted table.
    gBuckets = nullptr;
    delete std::exchange(gLinkTable, nullptr);
    LinkIdentity::Shutdown();
}

// -- Listing

static LinkObjList& ObjectsInBucketOf(const LinkIdentity& identity) { return gBuckets[identity.GetBucket()].objects; }

void LinkObj::AddToLinkTable()
{
    // This step can fail and throw, so it comes first: the name chain is then still untouched.
    OrThrow(ObjectsInBucketOf(m_identity).Insert(this, kListEnd));
    gLinkTable->objectsByName.Add(this);
}

void LinkObj::RemoveFromLinkTable()
{
    ObjectsInBucketOf(m_identity).Remove(this);
    gLinkTable->objectsByName.Remove(this);
}

void LinkObj::MoveInLinkTable(const LinkIdentity& newIdentity)
{
    // An unlisted object is in no bucket and no chain, so there is nothing to move.
    if (HasFlags(kObjUnlisted)) {
        m_identity = newIdentity;
        return;
    }
    OrThrow(ObjectsInBucketOf(newIdentity).Insert(this, kListEnd));  // first, because if this fails nothing has changed yet
    // Works out the bucket and the chain from the old identity, so it has to come before the
    // assignment. Add has to come after it, to hash the new name.
    RemoveFromLinkTable();
    m_identity = newIdentity;
    gLinkTable->objectsByName.Add(this);
}

LinkObj* LinkObj::s_firstFlagged;

// Puts the object at the head of the list. m_flagged holds the address of the pointer that leads
// to this object, which is s_firstFlagged or the predecessor's m_nextFlagged, so unlisting needs
// no search. The object must not be in the list yet: listing the head again would make it its own
// successor.
void LinkObj::ListAsFlagged()
{
    m_nextFlagged = s_firstFlagged;
    m_flagged = &s_firstFlagged;
    if (m_nextFlagged)
        m_nextFlagged->m_flagged = &m_nextFlagged;
    s_firstFlagged = this;
}

void LinkObj::UnlistAsFlagged()
{
    // Null means that the object isn't in the list, so a repeated call does nothing.
    if (!m_flagged)
        return;
    *m_flagged = m_nextFlagged;
    if (m_nextFlagged)
        m_nextFlagged->m_flagged = m_flagged;
    m_flagged = nullptr;
}

void LinkObj::ClearFlagsOnAllLinkObjs(uint64_t flags)
{
    // The short way is taken if no flag lies outside the mask. With a mask of 0110, the flags 0010
    // qualify, but 1010 leave 1000 over and need the walk of all buckets. The short way relies on
    // every listed object with a flag of the mask being in the flagged list.
    if (!(flags & ~kObjStartOpClearFlags_MASK)) {
        for (LinkObj *object = s_firstFlagged, *next; object; object = next) {
            // Read before the body, which may take the object out of the list.
            next = object->m_nextFlagged;
            // The walk of the buckets doesn't meet unlisted objects, so they keep their flags here
            // too, and stay in the flagged list while they have one of the mask.
            if (!object->HasFlags(kObjUnlisted))
                object->ClearFlags(flags);
            if (!object->HasFlags(kObjStartOpClearFlags_MASK))
                object->UnlistAsFlagged();
        }
        return;
    }
    for (int32_t i = 0; gBuckets && i < kLinkBuckets; i++)
        for (LinkObj* object : gBuckets[i].objects)
            object->ClearFlags(flags);
}

void LinkRef::AddToLinkTable()
{
    if (m_inLinkTable) {
        DBG_REPORT(kDWarn, "linker reference " << m_identity << " is already in bucket");
        return;
    }
    OrThrow(gBuckets[m_identity.GetBucket()].refs.Insert(this, kListEnd));
    // Set after the insertion, so that a failed one leaves the reference marked as not listed.
    m_inLinkTable = true;
}

void LinkRef::RemoveFromLinkTable()
{
    m_inLinkTable = false;
    if (!gBuckets[m_identity.GetBucket()].refs.Remove(this))
        DBG_REPORT(kDWarn, "linker reference " << m_identity << " not found in bucket");
}

void LinkRef::ChangeIdentity(const LinkIdentity& identity)
{
    // Within one bucket, the list stays as it is. Otherwise the insertion comes first, so that a
    // failure leaves the reference in its old bucket with its old identity.
    if (identity.GetBucket() != m_identity.GetBucket()) {
        OrThrow(gBuckets[identity.GetBucket()].refs.Insert(this, kListEnd));
        gBuckets[m_identity.GetBucket()].refs.Remove(this);
    }
    m_identity = identity;
}

void LinkRef::ClearFlagsOnAllRefs(LinkRefFlag flags)
{
    if (gBuckets)
        for (LinkRefIterator refs(kLinkBaseType); refs.More(); refs.Next())
            refs.Current()->ClearFlags(flags);
}

// -- Walks

LinkObjList& ListOfBucket(int32_t bucketIndex, const LinkObj* unused) { return gBuckets[bucketIndex].objects; }
// The pointer is never read. Its type selects the overload, so that a template can ask for the
// list of its element type.
LinkRefList& ListOfBucket(int32_t bucketIndex, const LinkRef*) { return gBuckets[bucketIndex].refs; }

// Watches all elements. The watchers are made in place, because each takes a lock, also when it is moved.
template <class Watcher, class Iterator> static std::vector<Watcher> WatchAll(Iterator elements)
{
    // Plain pointers are collected first, so that the number is known: the result then allocates
    // once and builds its watchers in their final place.
    std::vector<decltype(elements.Current())> found;
    for (; elements.More(); elements.Next())
        found.push_back(elements.Current());
    return std::vector<Watcher>(found.begin(), found.end());
}

// Returns an empty list if there is no linker.
std::vector<LinkObjWatcher> WatchLinkObjs(QuadChar type)
{
    return gBuckets ? WatchAll<LinkObjWatcher>(LinkObjIterator(type)) : std::vector<LinkObjWatcher>();
}

// Searches the buckets, not the flagged list, so it doesn't return unlisted objects.
std::vector<LinkObjWatcher> WatchFlagged(LinkObjFlags anyOf)
{
    std::vector<LinkObj*> found;
    for (int32_t i = 0; gBuckets && i < kLinkBuckets; i++)
        std::ranges::copy_if(gBuckets[i].objects, std::back_inserter(found), [=](const LinkObj* object) { return object->HasFlags(anyOf); });
    return std::vector<LinkObjWatcher>(found.begin(), found.end());
}

std::vector<LinkRefWatcher> WatchRefs(LinkRefList& list, QuadChar type) { return WatchAll<LinkRefWatcher>(LinkRefIterator(list, type)); }

// -- Finding

template <class Matches> static LinkObj* FirstOfType(LinkObjList& list, QuadChar type, Matches matches)
{
    // Stops at the first object for which matches returns true. FindLinkObjsByIdentity uses this
    // to visit all objects, by returning false after a match.
    for (LinkObjIterator objects(list, type); objects.More(); objects.Next())
        if (matches(objects.Current()))
            return objects.Current();
    return nullptr;
}

LinkObj* LinkObjFindByName(const LinkIdentity& identity, QuadChar type)
{
    // The hash only selects candidates. Different names may share it, so the identity is still
    // compared.
    return gLinkTable->objectsByName.Find(identity.HashIgnoringPath(),
                                          [&](const LinkObj* object) { return object->Identity() == identity && object->InheritsFrom(type); });
}

LinkObj* LinkObjFindByName(const QualifiedName& name, OrNull<const JQContext*> context, QuadChar type)
{
    // The hash has to equal the one NameLink::Hash gives for the same name and context, or a
    // listed object would not be found.
    return gLinkTable->objectsByName.Find(LinkIdentity::HashIgnoringPath(name, context), [&](const LinkObj* object) {
        return object->Identity().IsNamed(name, context) && object->InheritsFrom(type);
    });
}

LinkObj* LinkObjFindByExactName(const LinkIdentity& identity, QuadChar type)
{
    return FirstOfType(ObjectsInBucketOf(identity), type,
                       [&](const LinkObj* object) { return object->Identity().GetName().EqualsExact(identity.GetName()); });
}

LinkObj* FindLinkObjsByIdentity(LinkObjList& list, const LinkIdentity& identity, QuadChar type, bool anyContext, OrNull<LinkObjList*> out,
                                OrNull<MgErr*> err)
{
    MgErr result = kNoErr;
    LinkObj* found = FirstOfType(list, type, [&](LinkObj* object) {
        if (!object->IsMyIdentity(identity, anyContext))
            return false;
        if (out)
            result = out->Insert(object, kListEnd);
        // Without out, the first match ends the search. With out, kNoErr is 0 and the search goes
        // on, while an error ends it: if the second of three insertions fails, *out has gained one
        // object and *err receives the error.
        return !out || result;
    });
    if (err)
        *err = result;
    return out ? nullptr : found;
}

LinkObj* LinkObjFindByNameEx(const LinkIdentity& identity, QuadChar type)
{
    return FindLinkObjsByIdentity(ObjectsInBucketOf(identity), identity, type, false, nullptr, nullptr);
}

LinkObj* LinkObjFindByIdentityAnyContext(const LinkIdentity& identity, QuadChar type)
{
    return FindLinkObjsByIdentity(ObjectsInBucketOf(identity), identity, type, true, nullptr, nullptr);
}

LinkRef* FindLinkRefInList(LinkRefList& list, const LinkIdentity& identity, QuadChar type, bool exactType)
{
    return FindRefTo(list, identity, [&](const LinkRef* ref) { return ref->GetType() == type || (!exactType && ref->InheritsFrom(type)); });
}

LinkRef* FindFirstRefOfType(LinkRefList& list, OrNull<int32_t*> nextInOut)
{
    // To visit all, call again with the same index until null is returned. With matches at 2 and 5
    // in a list of 8, an index of 0 becomes 3, then 6, then 8 along with null.
    for (int32_t i = nextInOut ? *nextInOut : 0; i < list.Count(); i++)
        if (list.At(i)->Is(kOwningLibraryRef)) {
            if (nextInOut)
                *nextInOut = i + 1;
            return list.At(i);
        }
    if (nextInOut)
        *nextInOut = list.Count();
    return nullptr;
}

static bool NamesTheSame(const LinkIdentity& a, const LinkIdentity& b, bool byFileName)
{
    if (byFileName)
        return PathRef::StringsEqual(a.FileName(), b.FileName(), kIgnoreCase);
    return a.SameLastPartAndPath(b) || a.GetName().EqualsExact(b.GetName());
}

bool IsLinkNameInUse(const LinkIdentity& identityWithoutPath, bool byFileName)
{
    if (!identityWithoutPath.HasEmptyPath())
        DBG_REPORT(kDWarn, "Why was this called with a path");
    // Used only with byFileName, hence the fixed true.
    const auto hasName = [&](const LinkObj* object) { return NamesTheSame(object->Identity(), identityWithoutPath, true); };
    const LinkObj* object = byFileName ? FirstOfType(ObjectsInBucketOf(identityWithoutPath), kLinkBaseType, hasName)
                                       : LinkObjFindByNameEx(identityWithoutPath, kLinkBaseType);
    if (object || (!byFileName && LinkObjFindByName(identityWithoutPath, kLinkBaseType)))
        return true;
    // References with a refee are passed over, because the objects were searched above. One
    // without a refee keeps its name in use for an object that isn't there yet.
    for (AllRefsIterator refs(gBuckets[identityWithoutPath.GetBucket()].refs); refs.More(); refs.Next())
        if (!refs.Current()->GetRefee() && NamesTheSame(refs.Current()->Identity(), identityWithoutPath, byFileName))
            return true;
    return false;
}
