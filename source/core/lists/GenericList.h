// Short ordered lists of 32-bit elements, mostly counted pointers. Every index is checked. They have no lock and
// never throw. For lists of records in a handle see core/lists/GnrcList.h.
//
// A list may hold thousands of units that are removed one by one, so elements near either end are found and removed
// quickly.
#pragma once
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Types.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

constexpr int32_t kListEnd = 0x7FFFFFFF;  // as a position: behind the last element

template <class T> class GenericList {
    static_assert(sizeof(T) == 4);

public:
    int32_t Count() const { return int32_t(m_elements.size()) - m_gone; }
    // For loops during which the list doesn't change.
    auto begin() const { return m_elements.begin() + m_gone; }
    auto end() const { return m_elements.end(); }

    // Returns the first slot for a bad index. If the list is empty, it returns a slot that belongs to no list.
    T& At(int32_t i)
    {
        if (Holds(i))
            return m_elements[m_gone + i];
        DBG_REPORT(kDWarnInternal, "GenericList indexed " << i << " but " << Count() << " elts");
        return Count() ? m_elements[m_gone] : NoSlot();
    }

    int32_t Delete(int32_t i)  // returns 1 if it was deleted
    {
        if (!Holds(i)) {
            DBG_REPORT(kDWarnInternal, "GenericList delete " << i << " but " << Count() << " elts");
            return 0;
        }
        const auto first = m_elements.begin() + m_gone;
        if (i < Count() / 2) {
            std::move_backward(first, first + i, first + i + 1);
            m_elements[m_gone++] = T();
        } else {
            m_elements.erase(first + i);
        }
        return 1;
    }

    // kListEnd appends. Returns 0, kArgErr for a position beyond the end, or kMemErr.
    MgErr Insert(const T& element, ListPosition positionOrEnd)
    {
        if (positionOrEnd == kListEnd)
            positionOrEnd = Count();
        if (positionOrEnd < 0 || positionOrEnd > Count()) {
            DBG_REPORT(kDWarn, "GenericList::Insert tried to insert at " << positionOrEnd << " but valid range is zero to "
                                                                         << Count() << " ");
            return kArgErr;
        }
        try {
            T added = element;  // element may be a reference into this list
            if (m_gone > Count())
                CloseGap();
            m_elements.insert(m_elements.begin() + m_gone + positionOrEnd, std::move(added));
            return kNoErr;
        } catch (...) {
            return GetExceptionInCatch(_fileName_, __LINE__).err();
        }
    }

    // Returns the index of the first element with this value, or -1.
    int32_t Find(const T& value) const
    {
        return IndexWhere([&](const T& slot) { return IsSame(slot, value); });
    }
    // Same as Find, for a value that the list holds at most once.
    int32_t PlaceOf(const T& value) const
    {
        const auto first = begin();
        for (int32_t i = 0, last = Count() - 1; i <= last; i++, last--) {
            if (IsSame(first[i], value))
                return i;
            if (IsSame(first[last], value))
                return last;
        }
        return -1;
    }
    // Returns the index of the first slot for which compare(slot, value, extra) returns 0.
    template <class Compare, class Extra> int32_t FindIf(const T& value, Compare compare, Extra extra) const
    {
        return IndexWhere([&](const T& slot) { return compare(slot, value, extra) == 0; });
    }

    // Searches a list that Sort has sorted in the order of compare(key, &slot, context). If the key is missing,
    // returns the complement (~) of the index at which it belongs.
    template <class Key, class Compare, class Context> int32_t BinarySearch(const Key& key, Compare compare, Context context) const
    {
        int32_t first = 0;
        int32_t last = Count() - 1;
        while (first <= last) {
            const int32_t middle = (first + last) >> 1;
            const int32_t order = compare(key, &m_elements[m_gone + middle], context);
            if (order == 0)
                return middle;
            (order < 0 ? last : first) = order < 0 ? middle - 1 : middle + 1;
        }
        return ~first;
    }
    template <class Compare, class Context> void Sort(Compare compare, Context context)  // compare(&slot, &slot, context)
    {
        std::stable_sort(m_elements.begin() + m_gone, m_elements.end(),
                         [&](const T& a, const T& b) { return compare(&a, &b, context) < 0; });
    }

    int32_t Remove(const T& value)  // returns 1 if the value was in the list
    {
        const int32_t i = PlaceOf(value);
        return i < 0 ? 0 : Delete(i);
    }
    void Clear()
    {
        m_elements.clear();
        m_gone = 0;
    }

private:
    bool Holds(int32_t i) const { return i >= 0 && i < Count(); }  // accepts any number
    static bool IsSame(const T& slot, const T& value) { return std::memcmp(&slot, &value, sizeof(T)) == 0; }

    void CloseGap()
    {
        m_elements.erase(m_elements.begin(), begin());
        m_gone = 0;
    }

    template <class Test> int32_t IndexWhere(Test testElement) const
    {
        const auto found = std::find_if(begin(), end(), testElement);
        return found == end() ? -1 : int32_t(found - begin());
    }

    static T& NoSlot()
    {
        thread_local T slot;
        return slot = T();
    }

    std::vector<T> m_elements;
    int32_t m_gone = 0;  // empty slots in front of the first element
};

// Owns one list. Call Create before any function except Size.
template <class T> class GenericListHolder {
public:
    void Create() { m_list = std::make_unique<GenericList<T>>(); }
    explicit operator bool() const { return m_list != nullptr; }
    int32_t Size() const { return m_list ? m_list->Count() : 0; }
    T& At(int32_t i) { return m_list->At(i); }
    int32_t Delete(int32_t i) { return m_list->Delete(i); }
    MgErr Insert(const T& element, ListPosition positionOrEnd) { return m_list->Insert(element, positionOrEnd); }

private:
    std::unique_ptr<GenericList<T>> m_list;
};
