// What a link object knows about why it is bad: its own errors, and every bad object that it depends on, however
// far below. Kept up to date message by message, so that a repair needs no look at the whole graph.
#pragma once
#include "core/MgErr.h"
#include <set>

class LinkObj;

using LinkObjSet = std::set<LinkObj*>;

enum LinkObjBadEnum : int32_t { kLinkObjGood = 0, kLinkObjBad = 1 };

// The bad objects below the owner. Neither the owner nor the object whose news it is passing on is ever a member.
// The pointers are not counted: who dies is taken out first.
class LinkObjBadExternSet {
public:
    explicit LinkObjBadExternSet(LinkObj* owner) : m_owner(owner) {}

    bool Add(LinkObj* object) { return MayChange(object) && m_members.insert(object).second; }  // true: it is new
    bool Remove(LinkObj* object) { return MayChange(object) && m_members.erase(object) > 0; }
    LinkObj* Owner() const { return m_owner; }
    const LinkObjSet& Members() const { return m_members; }
    void Clear() { m_members.clear(); }
    void SetInFlight(LinkObj* object) { m_inFlight = object; }

private:
    bool MayChange(LinkObj* object) const { return object != m_owner && object != m_inFlight; }

    LinkObj* m_owner;
    LinkObjSet m_members;
    LinkObj* m_inFlight = nullptr;
};

// Its owner answers the questions (LinkObj::IsBad and others): an object that takes no part is never bad.
struct LinkObjErrorReport {
    explicit LinkObjErrorReport(LinkObj* owner) : badSubObjs(owner) {}

    bool ownError = false;           // what SetSelfErrorsCORE gave
    bool secondaryError = false;     // what it wrote through its pointer
    LinkObjSet ownErrorObjs;         // others to which the owner attributes its own errors
    LinkObjBadExternSet badSubObjs;
    LinkObjSet snapshot;             // the bad objects from before a recalculation that is under way
};
