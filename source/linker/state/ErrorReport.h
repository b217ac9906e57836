// What a link object knows about why it is bad: its own errors, and every bad object that it depends on, however
// far below. Kept up to date message by message, so that a repair needs no look at the whole graph.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <algorithm>
#include <functional>
#include <vector>

class LinkObj;

// Ordered by address. Mostly small, and filled and emptied all the time: a row of pointers keeps its room for that.
class LinkObjSet {
public:
    using const_iterator = std::vector<LinkObj*>::const_iterator;

    LinkObjSet() = default;
    LinkObjSet(std::initializer_list<LinkObj*> objects) { insert(objects.begin(), objects.end()); }

    bool insert(LinkObj* object)  // true: it is new
    {
        const const_iterator place = PlaceOf(object);
        const bool isNew = !IsAt(place, object);
        if (isNew)
            m_objects.insert(place, object);
        return isNew;
    }
    template <class Iterator> void insert(Iterator first, Iterator last)
    {
        for (; first != last; ++first)
            insert(*first);
    }
    size_t erase(OrNull<LinkObj*> object)
    {
        const const_iterator place = PlaceOf(object);
        const bool isMember = IsAt(place, object);
        if (isMember)
            m_objects.erase(place);
        return isMember;
    }
    bool contains(OrNull<LinkObj*> object) const { return IsAt(PlaceOf(object), object); }
    const_iterator begin() const { return m_objects.begin(); }
    const_iterator end() const { return m_objects.end(); }
    size_t size() const { return m_objects.size(); }
    bool empty() const { return m_objects.empty(); }
    void clear() { m_objects.clear(); }
    void swap(LinkObjSet& other) { m_objects.swap(other.m_objects); }
    bool operator==(const LinkObjSet&) const = default;

private:
    const_iterator PlaceOf(OrNull<LinkObj*> object) const { return std::lower_bound(begin(), end(), object, std::less<>()); }
    bool IsAt(const_iterator place, OrNull<LinkObj*> object) const { return place != end() && *place == object; }

    std::vector<LinkObj*> m_objects;
};

enum LinkObjBadEnum : int32_t { kLinkObjGood = 0, kLinkObjBad = 1 };

// The bad objects below the owner. Neither the owner nor the object whose news it is passing on is ever a member.
// The pointers are not counted: who dies is taken out first.
class LinkObjBadExternSet {
public:
    explicit LinkObjBadExternSet(LinkObj* owner) : m_owner(owner) {}

    bool Add(LinkObj* object) { return MayChange(object) && m_members.insert(object); }  // true: it is new
    bool Remove(LinkObj* object) { return MayChange(object) && m_members.erase(object) > 0; }
    LinkObj* Owner() const { return m_owner; }
    const LinkObjSet& Members() const { return m_members; }
    void Clear() { m_members.clear(); }
    void SetInFlight(OrNull<LinkObj*> object) { m_inFlight = object; }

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
