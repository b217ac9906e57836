// Holds a panel element's status record and transfer value until the end of the scope. What runs meanwhile only copies.
#pragma once
#include "core/threads/Lock.h"
#include "exec/dataspace/DSHeader.h"

class StatusLock {
public:
    explicit StatusLock(FPDCOStatus* status) : m_holder(reinterpret_cast<Word&>(status->lock)) {}

private:
    using Word = Lock<"panel element">;
    static_assert(sizeof(Word) == sizeof FPDCOStatus::lock);
    const std::lock_guard<Word> m_holder;
};
