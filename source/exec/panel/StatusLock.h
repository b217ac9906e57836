// Holds a panel element's status record and transfer value until the end of the scope. What runs meanwhile only copies.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/WordLock.h"

class StatusLock {
public:
    explicit StatusLock(FPDCOStatus* status) : m_word(status->lock) { WordLock::Lock(m_word); }
    ~StatusLock() { WordLock::Unlock(m_word); }
    StatusLock(const StatusLock&) = delete;
    StatusLock& operator=(const StatusLock&) = delete;

private:
    int32_t& m_word;
};
