// Owns an object that the first thread that needs it creates. If several threads create one at the same time, the
// first one published is kept and the others are deleted.
#pragma once
#include "core/threads/Atomic.h"
#include <memory>

template <class T> class PublishedOnce {
public:
    PublishedOnce() = default;
    ~PublishedOnce() { delete Get(); }
    PublishedOnce(const PublishedOnce&) = delete;
    PublishedOnce& operator=(const PublishedOnce&) = delete;

    T* Get() const { return LoadFirst(m_object); }
    T* Publish(OrNull<std::unique_ptr<T>> made)  // returns the object that is kept
    {
        T* first = nullptr;
        if (made && m_object.compare_exchange_strong(first, made.get(), std::memory_order_acq_rel))
            return made.release();
        return first;
    }
    void Replace(std::unique_ptr<T> made) { delete m_object.exchange(made.release()); }  // call only if no thread uses the old object

private:
    std::atomic<T*> m_object = nullptr;
};
