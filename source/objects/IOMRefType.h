// Base of the reference-counted objects of the object manager: classes, links to parents, members and managers.
#pragma once
#include "core/memory/Counted.h"

class IOMRefType {
public:
    IOMRefType() = default;  // the code that makes the object has the first reference
    IOMRefType(const IOMRefType&) = delete;
    IOMRefType& operator=(const IOMRefType&) = delete;

    // Any thread may call these. The last Release deletes the object.
    virtual void AddRef() { m_references.Add(); }
    virtual void Release()
    {
        if (m_references.Drop() == 0)
            delete this;
    }
    int32_t GetRefCount() const { return m_references.Get(); }  // may be outdated at once, since other threads can change it

protected:
    virtual ~IOMRefType() = default;

private:
    ReferenceCount m_references{1};
};
