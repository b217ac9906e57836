// Owns an object that whoever needs it first makes, on any thread: if several do at once, the first one counts, and the others
// are deleted.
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
    T* Publish(OrNull<std::unique_ptr<T>> made)  // the one that counts
    {
        T* first = nullptr;
        if (made && m_object.compare_exchange_strong(first, made.get(), std::memory_order_acq_rel))
            return made.release();
        return first;
    }
    void Replace(std::unique_ptr<T> made) { delete m_object.exchange(made.release()); }  // nobody uses the old one

private:
    std::atomic<T*> m_object = nullptr;
};
