// The reasons why a link object is bad: its own errors, and every bad object on which it depends directly or
// indirectly. Each change of state updates this information, so a repaired object doesn't require a search through
// the whole graph.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <algorithm>
#include <functional>
#include <vector>

class LinkObj;

// A set of link objects, ordered by address. It is a vector because the sets are mostly small, and are filled and
// emptied very often: a vector keeps its memory.
class LinkObjSet {
public:
    using const_iterator = std::vector<LinkObj*>::const_iterator;

    LinkObjSet() = default;
    LinkObjSet(std::initializer_list<LinkObj*> objects) { insert(objects.begin(), objects.end()); }

    bool insert(LinkObj* object)  // true: the object is new in the set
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

// The bad objects on which the owner depends. The set never contains the owner, nor the object whose change of state
// the owner is passing on. The pointers aren't counted: an object is removed from all sets before it is deleted.
class LinkObjBadExternSet {
public:
    explicit LinkObjBadExternSet(LinkObj* owner) : m_owner(owner) {}

    bool Add(LinkObj* object) { return MayChange(object) && m_members.insert(object); }  // true: the object is new in the set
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

// Use the functions of the owner (such as LinkObj::IsBad) to ask for its state: an object that takes no part in good
// and bad states is never bad.
struct LinkObjErrorReport {
    explicit LinkObjErrorReport(LinkObj* owner) : badSubObjs(owner) {}

    bool ownError = false;           // result of SetSelfErrorsCORE
    bool secondaryError = false;     // the value that SetSelfErrorsCORE wrote to *secondary
    LinkObjSet ownErrorObjs;         // other objects that cause the owner's own errors
    LinkObjBadExternSet badSubObjs;
    LinkObjSet snapshot;             // the bad objects before the current recalculation
};
