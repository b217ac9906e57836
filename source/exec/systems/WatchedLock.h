// A lock in one word, for what is held as short as that of a run queue. Its name says which locks may be taken under it.
#pragma once
#include "core/threads/LockOrder.h"
#include "exec/systems/WordLock.h"

class WatchedLock {
public:
    explicit WatchedLock(const char* name) : m_class(LockOrderClass(name)) {}
    void lock()
    {
        if (m_class) [[unlikely]]
            NoteLockTaken(m_class);
        WordLock::Lock(m_state);
    }
    void unlock()
    {
        if (m_class) [[unlikely]]
            NoteLockGiven(m_class);
        WordLock::Unlock(m_state);
    }

private:
    int32_t m_state = WordLock::kFree;
    const uint8_t m_class;
};
