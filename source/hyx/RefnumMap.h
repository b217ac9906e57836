// Assigns small numbers (refnums) to shared objects. A refnum is the index of a slot plus 1. The slot freed
// last is reused first, so an old refnum may later refer to another object.
#pragma once
#include "hyx/Exception.h"
#include "hyx/SafeInteger.h"

namespace fq::hyx {

// T must have addRef and release. The map has no lock: its callers must synchronise access.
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

    // Adds a reference to the object, which may be null, and returns its refnum. Throws
    // exception::OutOfRange2 if no refnum is left.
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

    // Returns null if the refnum isn't in use. A caller that keeps the object must call addRef before it
    // releases the lock that guards the map.
    T* find(uint32_t refnum) const { return isLive(refnum) ? m_objects[refnum - 1] : nullptr; }

    // Returns false if the refnum isn't in use. Releases the object last, because its destructor may call the
    // map again.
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

    // Call only if no slot is free. The new slots become the chain of free slots.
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
    // A slot in use links to itself. A free slot links to the next free one, and the last free slot to 0.
    uint32_t* m_links = nullptr;
};

}  // namespace fq::hyx
