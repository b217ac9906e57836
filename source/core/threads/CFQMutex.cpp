#include "core/threads/CFQMutex.h"
#include "core/DebugStream.h"
#include "platform/Tasks.h"

CFQMutex g_InterLockedIncDec;

CFQMutex::CFQMutex() : m_semaphore(semMCreate(kSemQueuePriority | kSemDeleteSafe | kSemInversionSafe)) {}
CFQMutex::~CFQMutex() { semDelete(m_semaphore); }

void CFQMutex::Lock()
{
    semTake(m_semaphore, kWaitForever);
    if (m_isHeld)
        DBG_REPORT(kDAbort, "CFQMutex: locked again by its owner, task " << m_holder);
    m_holder = taskIdSelf();
    m_isHeld = true;
}

void CFQMutex::Unlock()
{
    m_isHeld = false;
    m_holder = 0;
    semGive(m_semaphore);
}

static uint32_t AddLocked(uint32_t* count, int32_t difference)
{
    g_InterLockedIncDec.Lock();
    const uint32_t sum = *count += uint32_t(difference);
    g_InterLockedIncDec.Unlock();
    return sum;
}

uint32_t InterlockedIncrementLocked(uint32_t* count) { return AddLocked(count, 1); }
uint32_t InterlockedDecrementLocked(uint32_t* count) { return AddLocked(count, -1); }
