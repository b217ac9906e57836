// Visits the link objects or the references of one kind, in one list or in the whole link table. Elements added
// during the loop aren't visited; if an element is removed, another one is skipped. Loops that bind, load or close
// objects must use watchers instead (LinkTable.h).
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

    static constexpr const Element* m_noElement = nullptr;  // its type selects one of the two lists of a bucket

    int32_t m_bucket = -1;  // -1: visits only one list
    GenericList<Element*>* m_list = nullptr;
    int32_t m_count = 0;
    int32_t m_index = -1;
    QuadChar m_type;
};
