// Walks the link objects or the references of a kind, in one list or in the whole link table. What joins a list
// meanwhile is not seen; what leaves one makes the walk skip another: who binds, loads or closes on the way walks over
// watchers instead (LinkTable.h).
#pragma once
#include "core/lists/GenericList.h"
#include "linker/graph/KindNames.h"
#include <algorithm>

class LinkObj;
class LinkRef;

constexpr int32_t kLinkBuckets = 751;
GenericList<LinkObj*>& ListOfBucket(int32_t bucketIndex, const LinkObj* unused);
GenericList<LinkRef*>& ListOfBucket(int32_t bucketIndex, const LinkRef* unused);

template <class Element> class LinkListIterator {
public:
    explicit LinkListIterator(KindCode type) : m_bucket(0), m_type(type) { Enter(ListOfBucket(0, m_noElement)); }
    LinkListIterator(GenericList<Element*>& list, KindCode type) : m_type(type) { Enter(list); }
    void Reset(GenericList<Element*>& list, KindCode type) { *this = LinkListIterator(list, type); }

    bool More() const { return m_index < std::min(m_count, m_list->Count()); }
    Element* Current() const { return More() ? m_list->At(m_index) : nullptr; }

    LinkListIterator& Next()
    {
        m_index++;
        while (m_type != kLinkBaseType && More() && !Current()->InheritsFrom(m_type))
            m_index++;
        if (!More() && m_bucket >= 0 && m_bucket < kLinkBuckets - 1)
            Enter(ListOfBucket(++m_bucket, m_noElement));
        return *this;
    }

private:
    void Enter(GenericList<Element*>& list)
    {
        m_list = &list;
        m_count = list.Count();
        m_index = -1;
        Next();
    }

    static constexpr const Element* m_noElement = nullptr;  // chooses between the two lists of a bucket

    int32_t m_bucket = -1;  // -1: one list only
    GenericList<Element*>* m_list = nullptr;
    int32_t m_count = 0;
    int32_t m_index = -1;
    QuadChar m_type;
};
