// How objects of shared variables count who refers to them. Whoever drops the last reference, on whatever thread, deletes.
#pragma once
#include "hyx/RefCounted.h"
#include <atomic>

namespace fq::variable {

using hyx::SmartPtr;

class ReferenceCount {
public:
    void Add() { m_count.fetch_add(1, std::memory_order_relaxed); }
    // True: that was the last one, and what all others have done with the object is seen.
    bool Remove()
    {
        if (m_count.fetch_sub(1, std::memory_order_release) != 1)
            return false;
        std::atomic_thread_fence(std::memory_order_acquire);
        return true;
    }

private:
    std::atomic<int32_t> m_count = 0;
};

// The interface has a virtual destructor, addRef and release; an object of several interfaces has one count.
template <class Interface> class VirtualRefCountedImplementation : public virtual Interface {
public:
    void addRef() override { m_references.Add(); }
    void release() override
    {
        if (m_references.Remove())
            delete this;
    }

private:
    ReferenceCount m_references;
};

// The same for classes without an interface.
class Counted {
public:
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;
    void addRef() const { m_references.Add(); }
    void release() const
    {
        if (m_references.Remove())
            delete this;
    }

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    mutable ReferenceCount m_references;
};

}  // namespace fq::variable
