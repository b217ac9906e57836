// The base of what the object manager counts: its classes, their parent links, members and managers.
#pragma once
#include "core/memory/Counted.h"

class IOMRefType {
public:
    IOMRefType() = default;  // with the reference of its maker
    IOMRefType(const IOMRefType&) = delete;
    IOMRefType& operator=(const IOMRefType&) = delete;

    // Any thread. The last Release deletes the object.
    virtual void AddRef() { m_references.Add(); }
    virtual void Release()
    {
        if (m_references.Drop() == 0)
            delete this;
    }
    int32_t GetRefCount() const { return m_references.Get(); }  // other threads may change it at once

protected:
    virtual ~IOMRefType() = default;

private:
    ReferenceCount m_references{1};
};
