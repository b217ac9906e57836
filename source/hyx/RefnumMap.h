// Hands out small numbers for shared objects. A number is its slot's index plus 1, and the slot that was
// freed last is the next one used, so an old number may come to name another object.
#pragma once
#include "hyx/Exception.h"
#include "hyx/SafeInteger.h"

namespace fq::hyx {

// T has addRef and release. The map has no lock; its users bring their own.
template <class T>
class RefnumMap {
public:
    explicit RefnumMap(uint32_t capacity = 0)
    {
        if (capacity)
            GrowTo(capacity);
    }
    RefnumMap(const RefnumMap&) = delete;
    RefnumMap& operator=(const RefnumMap&) = delete;
    ~RefnumMap()
    {
        for (uint32_t refnum = 1; refnum <= m_capacity; ++refnum)
            remove(refnum);
        Free(m_objects);
        Free(m_links);
    }

    uint32_t capacity() const { return m_capacity; }

    // Takes a reference to the object, which may be null. exception::OutOfRange2: no number is left.
    uint32_t add(T* object)
    {
        if (!m_firstFree)
            GrowTo(NextCapacity(m_capacity));
        uint32_t refnum = m_firstFree;
        m_firstFree = Link(refnum);
        Link(refnum) = refnum;
        m_objects[refnum - 1] = object;
        if (object)
            object->addRef();
        return refnum;
    }

    bool isLive(uint32_t refnum) const { return refnum - 1 < m_capacity && m_links[refnum - 1] == refnum; }

    // Null without such a number. Whoever keeps the object takes a reference of his own, under the same lock.
    T* find(uint32_t refnum) const { return isLive(refnum) ? m_objects[refnum - 1] : nullptr; }

    // False without such a number. The object's end may come back to the map, so its reference goes last.
    bool remove(uint32_t refnum)
    {
        if (!isLive(refnum))
            return false;
        Link(refnum) = m_firstFree;
        m_firstFree = refnum;
        if (T* object = m_objects[refnum - 1])
            object->release();
        return true;
    }

    static uint32_t NextCapacity(uint32_t capacity)
    {
        if (capacity == UINT32_MAX)
            throw exception::OutOfRange2("No more refnums are available", "fq/hyx/RefnumMap", __LINE__);
        return capacity > UINT32_MAX / 2 ? UINT32_MAX : 2 * capacity + 1;
    }

private:
    uint32_t& Link(uint32_t refnum) { return m_links[refnum - 1]; }

    // For a map without a free slot: the new ones become the chain of free slots.
    void GrowTo(uint32_t capacity)
    {
        uint32_t bytes = (SafeInteger(capacity) * sizeof(uint32_t)).value();
        m_objects = static_cast<T**>(Reallocate(m_objects, bytes));
        m_links = static_cast<uint32_t*>(Reallocate(m_links, bytes));
        for (uint32_t slot = m_capacity; slot < capacity; ++slot)
            m_links[slot] = slot + 2;
        m_links[capacity - 1] = 0;
        m_firstFree = m_capacity + 1;
        m_capacity = capacity;
    }

    uint32_t m_capacity = 0;
    uint32_t m_firstFree = 0;
    T** m_objects = nullptr;
    uint32_t* m_links = nullptr;  // a slot in use links to itself, a free one to the next free one, the last to 0
};

}  // namespace fq::hyx
