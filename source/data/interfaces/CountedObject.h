// An interface with a reference count, which starts with the creator's. The destructor stands behind the operations of the
// interface, where no outside caller looks.
#pragma once
#include <atomic>
#include <cstdint>

template <class I> class CountedObject : public I {
public:
    CountedObject(const CountedObject&) = delete;
    CountedObject& operator=(const CountedObject&) = delete;

    uint32_t AddRef() override { return m_refCount.fetch_add(1, std::memory_order_relaxed) + 1; }
    uint32_t Release() override
    {
        const uint32_t left = m_refCount.fetch_sub(1, std::memory_order_release) - 1;
        if (left)
            return left;
        std::atomic_thread_fence(std::memory_order_acquire);  // the last one sees what all others did
        delete this;
        return 0;
    }

protected:
    CountedObject() = default;
    virtual ~CountedObject() = default;

    std::atomic<uint32_t> m_refCount = 1;
};
