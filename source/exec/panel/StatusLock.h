// Locks a panel element's status record and transfer value until the end of the scope. Do nothing
// but copy values meanwhile.
#pragma once
#include "core/threads/Lock.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/WordLocks.h"

class StatusLock {
public:
    explicit StatusLock(FPDCOStatus* status) : m_holder(reinterpret_cast<Word&>(status->lock)) {}

private:
    using Word = Lock<"panel element">;
    static_assert(sizeof(Word) == sizeof FPDCOStatus::lock);
    const std::lock_guard<Word> m_holder;
};

// The same lock for code that does nothing but copy bytes while it holds the lock. Such code can't take another lock
// meanwhile, so the check of lock orders doesn't concern it.
inline WordLock& PlainStatusLock(FPDCOStatus* status)
{
    static_assert(sizeof(WordLock) == sizeof status->lock);
    return reinterpret_cast<WordLock&>(status->lock);
}
