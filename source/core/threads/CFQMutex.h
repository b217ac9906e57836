// The lock of objects that outside components share with the engine. Its owner must not lock it again.
#pragma once
#include "platform/Semaphores.h"

class CFQMutex {
public:
    CFQMutex();
    ~CFQMutex();
    CFQMutex(const CFQMutex&) = delete;
    CFQMutex& operator=(const CFQMutex&) = delete;

    void Lock();
    void Unlock();

private:
    bool m_isHeld = false;
    int32_t m_holder = 0;
    SEM_ID m_semaphore;
};

// Guards the counts that the functions below change.
extern CFQMutex g_InterLockedIncDec;
uint32_t InterlockedIncrementLocked(uint32_t* count);  // returns the new count
uint32_t InterlockedDecrementLocked(uint32_t* count);
