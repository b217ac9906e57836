// Where link objects are found: all that are listed, of every context, and all references, each under the identity of
// its refee, whether that is there or not. Only the linker's thread comes here.
#pragma once
#include "linker/graph/LinkRef.h"
#include <deque>

class DataSpace;

using LinkObjList = GenericList<LinkObj*>;

struct LinkBucket {
    LinkObjList objects;
    LinkRefList refs;
};
extern LinkBucket* gBuckets;  // kLinkBuckets of them, from InitLinker on

// Before the first link object. Reads the linker's settings; running out of memory stops the engine.
void InitLinker();
extern bool gReportMovingKQs;
extern bool gReportMovingKQLibKQs;
extern bool gRelaxQualifiedNameMatching;

// Each gives the first object of the kind, null when there is none.
LinkObj* LinkObjFindByName(const LinkIdentity& identity, QuadChar type);       // without case or path, in its context
LinkObj* LinkObjFindByExactName(const LinkIdentity& identity, QuadChar type);  // with case, in any context
LinkObj* LinkObjFindByNameEx(const LinkIdentity& identity, QuadChar type);     // by LinkObj::IsMyIdentity
LinkObj* LinkObjFindByIdentityAnyContext(const LinkIdentity& identity, QuadChar type);
// As the last two, in one list. With out, gives null and appends all to that; *err (may be null then) is 0 or kMemErr.
LinkObj* FindLinkObjsByIdentity(LinkObjList& list, const LinkIdentity& identity, QuadChar type, int32_t anyContext, LinkObjList* out,
                                MgErr* err);
LinkObj* FindDSLinkObjForKQ(DataSpace* dataSpace);
// From *next (may be null: the first) on; *next then stands behind it.
LinkRef* FindFirstRefOfType(LinkRefList& list, int32_t* next);  // of kind 'KQLB', the owning library

// Walks link objects of a kind, of one list or of the whole table. What joins a list meanwhile is not seen; what leaves
// one spoils the walk: for that there is LinkObjWatcherList.
class LinkObjIterator {
public:
    explicit LinkObjIterator(QuadChar type);
    LinkObjIterator(LinkObjList& list, QuadChar type);  // LinkObjIteratorBucket
    virtual ~LinkObjIterator() = default;
    LinkObjIterator(const LinkObjIterator&) = delete;
    LinkObjIterator& operator=(const LinkObjIterator&) = delete;

    bool More() const { return m_index < m_count; }
    LinkObj* Current() const { return More() ? m_list->At(m_index) : nullptr; }
    LinkObjIterator& Next();

private:
    void Enter(LinkObjList& list);

    int32_t m_bucket = -1;  // -1: one list only
    LinkObjList* m_list = nullptr;
    int32_t m_count = 0;
    int32_t m_index = -1;
    QuadChar m_type;
};

// The objects and references that are there now, for walks on which some may go. A null object or reference has gone.
using LinkObjWatcherList = std::deque<LinkObjWatcher>;
using LinkRefWatcherList = std::deque<LinkRefWatcher>;
LinkRefWatcherList WatchRefs(LinkRefList& list, QuadChar type = kLinkBaseType);
