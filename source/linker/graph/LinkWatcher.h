// A pointer to a link object or a reference that becomes null when its target is deleted. Any thread may make and
// delete watchers. The target is deleted only on the linker's thread.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include <utility>

// Guards the watcher lists of all targets. Without it, removing a watcher from its list could access a neighbour that
// another thread is freeing.
ThMutex LinkWatcherLock();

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

    Watched* Get() const { return m_object; }  // null: the target was deleted, or was never set

    void Watch(OrNull<Watched*> object)  // replaces the present target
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

    // Called by the destructor of the target.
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
    // The pointer that points to this watcher. It makes removal fast: many messages may watch one unit, and the
    // oldest watchers are removed first.
    LinkWatcher** m_link = nullptr;
};
