// Knows whether a link object or a reference still lives. Its owner makes and drops it, on any thread; what is watched
// clears it at its end, on the linker's.
#pragma once
#include "core/threads/ThMutex.h"
#include <utility>

ThMutex LinkWatcherLock();  // of all chains: unlinking without it could touch a watcher that another thread frees

template <class Watched> class LinkWatcher {
public:
    explicit LinkWatcher(Watched* object) { Watch(object); }
    LinkWatcher(const LinkWatcher& other) { Watch(other.m_object); }
    LinkWatcher& operator=(const LinkWatcher& other)
    {
        Watch(other.m_object);
        return *this;
    }
    ~LinkWatcher() { Watch(nullptr); }

    Watched* Get() const { return m_object; }  // null: it is gone, or there never was one

    void Watch(Watched* object)  // instead of the present one
    {
        if (object == m_object)
            return;
        ThMutexHolder hold(LinkWatcherLock());
        if (m_object)
            Unlink();
        m_object = object;
        if (object)
            m_next = std::exchange(object->m_watchers, this);
    }

    // For the destructor of what is watched.
    static void ClearAll(LinkWatcher*& first)
    {
        if (!first)
            return;
        ThMutexHolder hold(LinkWatcherLock());
        while (LinkWatcher* watcher = first) {
            first = std::exchange(watcher->m_next, nullptr);
            watcher->m_object = nullptr;
        }
    }

private:
    void Unlink()
    {
        LinkWatcher** link = &m_object->m_watchers;
        while (*link && *link != this)
            link = &(*link)->m_next;
        if (*link)
            *link = m_next;
    }

    Watched* m_object = nullptr;
    LinkWatcher* m_next = nullptr;
};
