// How objects of shared variables count who refers to them. Whoever drops the last reference, on whatever thread, deletes.
#pragma once
#include "hyx/RefCounted.h"

namespace fq::variable {

using hyx::SmartPtr;

// The interface has a virtual destructor, addRef and release; an object of several interfaces has one count.
template <class Interface> class VirtualRefCountedImplementation : public virtual Interface {
public:
    void addRef() override { m_references.increment(); }
    void release() override
    {
        if (!m_references.decrement())
            delete this;
    }

private:
    hyx::osdep::AtomicInt32 m_references{0};
};

// The same for classes without an interface.
class Counted {
public:
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;
    void addRef() const { m_references.increment(); }
    void release() const
    {
        if (!m_references.decrement())
            delete this;
    }

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    mutable hyx::osdep::AtomicInt32 m_references{0};
};

}  // namespace fq::variable
