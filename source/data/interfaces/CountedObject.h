// An interface with a reference count, which starts with the creator's. The destructor stands behind the operations of the
// interface, where no outside caller looks.
#pragma once
#include "core/threads/Atomic.h"

template <class I> class CountedObject : public I {
public:
    CountedObject(const CountedObject&) = delete;
    CountedObject& operator=(const CountedObject&) = delete;

    uint32_t AddRef() override { return AtomicIncrement(&m_refCount); }
    uint32_t Release() override
    {
        const uint32_t left = AtomicDecrement(&m_refCount);
        if (!left)
            delete this;
        return left;
    }

protected:
    CountedObject() = default;
    virtual ~CountedObject() = default;

    uint32_t m_refCount = 1;
};
