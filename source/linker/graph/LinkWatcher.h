// Knows whether a link object or a reference still lives. Its owner makes and drops it, on any thread; what is watched
// clears it at its end, on the linker's.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include <utility>

ThMutex LinkWatcherLock();  // of all chains: unlinking without it could touch a watcher that another thread frees

template <class Watched> class LinkWatcher {
public:
    explicit LinkWatcher(OrNull<Watched*> object) { Watch(object); }
    LinkWatcher(const LinkWatcher& other) { Watch(other.m_object); }
    LinkWatcher& operator=(const LinkWatcher& other)
    {
        Watch(other.m_object);
        return *this;
    }
    ~LinkWatcher() { Watch(nullptr); }

    Watched* Get() const { return m_object; }  // null: it is gone, or there never was one

    void Watch(OrNull<Watched*> object)  // instead of the present one
    {
        if (object == m_object)
            return;
        ThMutexHolder hold(LinkWatcherLock());
        if (m_object)
            Unlink();
        m_object = object;
        if (object)
            Link();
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
    void Link()
    {
        m_link = &m_object->m_watchers;
        m_next = std::exchange(*m_link, this);
        if (m_next)
            m_next->m_link = &m_next;
    }
    void Unlink()
    {
        *m_link = m_next;
        if (m_next)
            m_next->m_link = m_link;
    }

    Watched* m_object = nullptr;
    LinkWatcher* m_next = nullptr;
    LinkWatcher** m_link = nullptr;  // what points here: many messages may watch one unit, and the oldest go first
};
