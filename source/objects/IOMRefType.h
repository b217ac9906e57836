// The base of what the object manager counts: its classes, their parent links, members and managers.
#pragma once
#include <atomic>
#include <cstdint>

class IOMRefType {
public:
    IOMRefType() = default;  // with the reference of its maker
    IOMRefType(const IOMRefType&) = delete;
    IOMRefType& operator=(const IOMRefType&) = delete;

    // Any thread. The last Release deletes the object.
    virtual void AddRef() { m_references.fetch_add(1, std::memory_order_relaxed); }
    virtual void Release()
    {
        // What every thread did with the object has to be done before the last one deletes it.
        if (m_references.fetch_sub(1, std::memory_order_release) != 1)
            return;
        std::atomic_thread_fence(std::memory_order_acquire);
        delete this;
    }
    int32_t GetRefCount() const { return m_references; }  // other threads may change it at once

protected:
    virtual ~IOMRefType() = default;

private:
    std::atomic<int32_t> m_references = 1;
};
