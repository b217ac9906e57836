// Reference counts for the objects of shared variables, as hyx::SmartPtr needs them.
#pragma once
#include "core/memory/Counted.h"
#include "hyx/RefCounted.h"

namespace fq::variable {

using hyx::SmartPtr;

// For classes with an interface that has a virtual destructor, addRef and release. An object with
// several interfaces has one count.
template <class Interface> class VirtualRefCountedImplementation : public virtual Interface {
public:
    void addRef() override { m_references.Add(); }
    void release() override
    {
        if (m_references.Drop() == 0)
            delete this;
    }

private:
    ReferenceCount m_references;
};

// The reference count for classes without an interface.
class RefCountedObject {
public:
    RefCountedObject(const RefCountedObject&) = delete;
    RefCountedObject& operator=(const RefCountedObject&) = delete;
    void addRef() const { m_references.Add(); }
    void release() const
    {
        if (m_references.Drop() == 0)
            delete this;
    }

protected:
    RefCountedObject() = default;
    virtual ~RefCountedObject() = default;

private:
    mutable ReferenceCount m_references;
};

}  // namespace fq::variable
