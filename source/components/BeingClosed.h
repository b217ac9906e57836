// Remembers what is being closed, by programs or on behalf of the main loop (see SlowCalls.h). Code that opens the
// same thing again waits for that, since some devices and servers accept only one connection at a time.
#pragma once
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include <algorithm>
#include <memory>
#include <vector>

template <class Key> class BeingClosed {
public:
    using Mark = std::shared_ptr<const Key>;

    // The key counts as being closed until the last copy of the mark is deleted. Throws std::bad_alloc.
    Mark Begin(const Key& key)
    {
        Mark mark = std::make_shared<const Key>(key);
        const std::lock_guard hold(m_lock);
        std::erase_if(m_marks, [](const std::weak_ptr<const Key>& each) { return each.expired(); });
        m_marks.push_back(mark);
        return mark;
    }
    // Waits until the key isn't being closed any more, but at most a second: closing a device or server that
    // doesn't answer may never end.
    void Await(const Key& key)
    {
        constexpr uint32_t kPatienceMs = 1000;
        for (const uint32_t begin = MilliSecs(); Has(key) && MilliSecs() - begin < kPatienceMs;)
            ThSleep(1);
    }

private:
    bool Has(const Key& key)
    {
        const std::lock_guard hold(m_lock);
        return std::ranges::any_of(m_marks, [&](const std::weak_ptr<const Key>& each) {
            const Mark mark = each.lock();
            return mark && *mark == key;
        });
    }

    Lock<"being closed"> m_lock;
    std::vector<std::weak_ptr<const Key>> m_marks;
};
