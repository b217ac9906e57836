// Finds link objects and references. The table contains all listed objects of all contexts, and all references, each
// under the identity of its refee, whether or not the refee is loaded. Only the linker's thread uses the table.
#pragma once
#include "linker/graph/LinkRef.h"
#include "platform/OutsideApi.h"
#include <vector>

using LinkObjList = GenericList<LinkObj*>;

struct LinkBucket {
    LinkObjList objects;
    LinkRefList refs;
};
extern LinkBucket* gBuckets;  // an array of kLinkBuckets elements, valid after InitLinker

// Returns the first reference of one refer that has this identity and for which test(const LinkRef*) returns true. A
// unit may have thousands of references; then it is faster to search the references to the same name.
template <class Test> LinkRef* FindRefTo(LinkRefList& refsOfRefer, const LinkIdentity& identity, Test test)
{
    const LinkRefList& toName = gBuckets[identity.GetBucket()].refs;
    const bool byName = toName.Count() < refsOfRefer.Count();
    for (LinkRef* ref : byName ? toName : refsOfRefer)
        if (ref->Identity() == identity && test(ref) && (!byName || &ref->GetRefer()->GetRefs() == &refsOfRefer))
            return ref;
    return nullptr;
}

// Call before the first link object is created. Reads the linker's settings. Stops the engine if memory is exhausted.
void InitLinker();
void UninitLinker();  // doesn't delete remaining link objects
extern bool gReportMovingKQs;
extern bool gReportMovingKQLibKQs;
extern bool gRelaxQualifiedNameMatching;

// These functions return the first object of the kind, or null if there is none.
LinkObj* LinkObjFindByName(const LinkIdentity& identity, KindCode type);       // ignores case and path; searches in the identity's context
LinkObj* LinkObjFindByName(const QualifiedName& name, OrNull<const JQContext*> context, KindCode type);
CPP_API LinkObj* LinkObjFindByExactName(const LinkIdentity& identity, KindCode type);  // case-sensitive; searches in all contexts
LinkObj* LinkObjFindByNameEx(const LinkIdentity& identity, KindCode type);     // compares with LinkObj::IsMyIdentity
CPP_API LinkObj* LinkObjFindByIdentityAnyContext(const LinkIdentity& identity, KindCode type);
// Searches one list, comparing with LinkObj::IsMyIdentity. If `out` is null, returns the first matching object.
// Otherwise appends all matching objects to *out and returns null. *err, unless `err` is null, receives 0 or kMemErr.
LinkObj* FindLinkObjsByIdentity(LinkObjList& list, const LinkIdentity& identity, KindCode type, bool anyContext, OrNull<LinkObjList*> out,
                                OrNull<MgErr*> err);
// Returns whether a link object has the name, or a reference waits for an object of that name. With byFileName,
// compares only the last part of the name.
bool IsLinkNameInUse(const LinkIdentity& identityWithoutPath, bool byFileName);
// Returns the first reference to an owning library (kind 'KQLB'), starting at index *nextInOut, or at 0 if nextInOut
// is null. Sets *nextInOut to the index after the returned reference.
LinkRef* FindFirstRefOfType(LinkRefList& list, OrNull<int32_t*> nextInOut);

using LinkObjIterator = LinkListIterator<LinkObj>;  // with a list as argument, it visits only that list

// Return watchers of all present objects or references, for loops that may delete some of them. The watcher of a
// deleted one returns null.
std::vector<LinkObjWatcher> WatchLinkObjs(KindCode type);
std::vector<LinkRefWatcher> WatchRefs(LinkRefList& list, KindCode type = kLinkBaseType);
