// Where link objects are found: all that are listed, of every context, and all references, each under the identity of
// its refee, whether that is there or not. Only the linker's thread comes here.
#pragma once
#include "linker/graph/LinkRef.h"
#include "platform/OutsideApi.h"
#include <vector>

using LinkObjList = GenericList<LinkObj*>;

struct LinkBucket {
    LinkObjList objects;
    LinkRefList refs;
};
extern LinkBucket* gBuckets;  // kLinkBuckets of them, from InitLinker on

// The first reference of that identity that passes the test, among all of one refer. Units may have thousands; then those
// to the name are fewer.
template <class Test> LinkRef* FindRefTo(LinkRefList& refsOfRefer, const LinkIdentity& identity, Test test)  // test(const LinkRef*)
{
    const LinkRefList& toName = gBuckets[identity.GetBucket()].refs;
    const bool byName = toName.Count() < refsOfRefer.Count();
    for (LinkRef* ref : byName ? toName : refsOfRefer)
        if (ref->Identity() == identity && test(ref) && (!byName || &ref->GetRefer()->GetRefs() == &refsOfRefer))
            return ref;
    return nullptr;
}

// Before the first link object. Reads the linker's settings; running out of memory stops the engine.
void InitLinker();
void UninitLinker();  // link objects that are left are not destroyed
extern bool gReportMovingKQs;
extern bool gReportMovingKQLibKQs;
extern bool gRelaxQualifiedNameMatching;

// Each gives the first object of the kind, null when there is none.
LinkObj* LinkObjFindByName(const LinkIdentity& identity, KindCode type);       // without case or path, in its context
LinkObj* LinkObjFindByName(const QualifiedName& name, OrNull<const JQContext*> context, KindCode type);
OUTSIDE_API LinkObj* LinkObjFindByExactName(const LinkIdentity& identity, KindCode type);  // with case, in any context
LinkObj* LinkObjFindByNameEx(const LinkIdentity& identity, KindCode type);     // by LinkObj::IsMyIdentity
OUTSIDE_API LinkObj* LinkObjFindByIdentityAnyContext(const LinkIdentity& identity, KindCode type);
// As the last two, in one list. With out, gives null and appends all to that; *err (may be null then) is 0 or kMemErr.
LinkObj* FindLinkObjsByIdentity(LinkObjList& list, const LinkIdentity& identity, KindCode type, bool anyContext, OrNull<LinkObjList*> out,
                                OrNull<MgErr*> err);
// Whether an object has the name, or a reference waits for it: by its last part only, or whole.
bool IsLinkNameInUse(const LinkIdentity& identityWithoutPath, bool byFileName);
// From *next (may be null: the first) on; *nextInOut then stands behind it.
LinkRef* FindFirstRefOfType(LinkRefList& list, OrNull<int32_t*> nextInOut);  // of kind 'KQLB', the owning library

using LinkObjIterator = LinkListIterator<LinkObj>;  // LinkObjIteratorBucket: made with a list, too

// What is there now, for walks on which some may go; a watcher of what has gone gives null.
std::vector<LinkObjWatcher> WatchLinkObjs(KindCode type);
std::vector<LinkRefWatcher> WatchRefs(LinkRefList& list, KindCode type = kLinkBaseType);
