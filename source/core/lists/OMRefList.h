// The list in which the object manager keeps counted references to its classes, parent links and events. It has no
// lock.
#pragma once
#include "core/Types.h"
#include "core/memory/CountedPtr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include <algorithm>
#include <type_traits>
#include <vector>

template <class T> class OMRefList {
public:
    static constexpr int32_t kEnd = 0x7FFFFFFF;

    OMRefList() = default;
    virtual ~OMRefList() = default;

    int32_t Count() const { return int32_t(m_entries.size()); }
    T At(int32_t i) const { return Holds(i) ? m_entries[i].Get() : nullptr; }  // returns null outside the list

    // Any index from the count on appends. Returns kArgErr for a negative index, or kMemErr.
    MgErr Insert(T element, ListPosition positionOrEnd)
    {
        if (positionOrEnd < 0)
            return kArgErr;
        try {
            m_entries.insert(m_entries.begin() + std::min(positionOrEnd, Count()), element);
            return kNoErr;
        } catch (...) {
            DBG_REPORT(kDPrintf, "Error in Insert into Param List ");
            return GetExceptionInCatch(_fileName_, __LINE__).err();
        }
    }
    MgErr Append(T element) { return Insert(element, kEnd); }

    // Returns kArgErr if the element isn't in the list.
    MgErr Remove(T element)
    {
        for (int32_t i = 0; i < Count(); i++)
            if (m_entries[i].Get() == element)
                return RemoveAt(i);
        return kArgErr;
    }
    MgErr RemoveAt(ListPosition indexOrEnd)  // kEnd removes the last element
    {
        if (indexOrEnd == kEnd)
            indexOrEnd = Count() - 1;
        if (!Holds(indexOrEnd))
            return kArgErr;
        m_entries.erase(m_entries.begin() + indexOrEnd);
        return kNoErr;
    }
    MgErr Clear()
    {
        m_entries.clear();
        return kNoErr;
    }

private:
    bool Holds(int32_t i) const { return i >= 0 && i < Count(); }  // accepts any number

    std::vector<CountedPtr<std::remove_pointer_t<T>>> m_entries;
};
