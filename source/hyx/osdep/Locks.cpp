/*
 * Builds locks and events on the target's semaphores. In ReadWriteLock a reader counts itself
 * before it looks for writers, and a writer counts itself before it looks for readers. So at least
 * one of them notices the other, and the reader is the one to step back.
 */
#include "hyx/osdep/Locks.h"
#include "core/Types.h"
#include "platform/Semaphores.h"
#include "platform/Tasks.h"
#include <mutex>
#include <new>

namespace fq::hyx::osdep {

static SEM_ID Checked(OrNull<SEM_ID> semaphore)
{
    if (!semaphore)
        throw std::bad_alloc();
    return semaphore;
}

int32_t WaitSemaphore(OrNull<Semaphore*> semaphore, int32_t timeoutTicks) { return semTake(semaphore, timeoutTicks); }

CriticalSection::CriticalSection()
    : m_semaphore(Checked(semMCreate(kSemQueuePriority | kSemDeleteSafe | kSemInversionSafe)))
{
}
CriticalSection::~CriticalSection() { semDelete(m_semaphore); }
void CriticalSection::enter() { WaitSemaphore(m_semaphore, kWaitForever); }
bool CriticalSection::tryEnter() { return !WaitSemaphore(m_semaphore, kNoWait); }
void CriticalSection::leave() { semGive(m_semaphore); }

// The semaphore of a manual event stays empty: set() just flushes the waiting tasks, and
// m_signalled lets later ones pass.
Event::Event(bool manualReset, bool signalled)
    : m_semaphore(Checked(semBCreate(kSemQueuePriority, signalled && !manualReset ? kSemFull : kSemEmpty))),
      m_manualReset(manualReset), m_signalled(signalled)
{
}
Event::~Event() { semDelete(m_semaphore); }

void Event::set()
{
    if (!m_manualReset) {
        semGive(m_semaphore);
        return;
    }
    taskLock();
    m_signalled = true;
    semFlush(m_semaphore);
    taskUnlock();
}

void Event::wait()
{
    if (!m_manualReset) {
        WaitSemaphore(m_semaphore, kWaitForever);
        return;
    }
    // Without the task lock, set() could run between the test and the wait. Its flush would then
    // come too early, and this task would wait forever.
    taskLock();
    if (!m_signalled)
        WaitSemaphore(m_semaphore, kWaitForever);
    taskUnlock();
}

void ReadWriteLock::lockShared()
{
    for (;;) {
        m_readers.increment();
        if (!m_writers.isGreaterThan(0))
            return;
        unlockShared();
        // Waits until the writer leaves, releases the lock at once and tries again.
        std::lock_guard untilTheWriterIsOut(m_writer);
    }
}

void ReadWriteLock::unlockShared()
{
    if (!m_readers.decrement() && m_writers.isGreaterThan(0))
        m_readersGone.set();
}

void ReadWriteLock::lockExclusive()
{
    m_writer.enter();
    m_writers.increment();
    // Tests the count again after waking, since the event may still be set from an earlier reader.
    while (m_readers.get())
        m_readersGone.wait();
}

void ReadWriteLock::unlockExclusive()
{
    // Counted down before the lock is released, so that a reader waiting for it doesn't find this
    // writer still counted.
    m_writers.decrement();
    m_writer.leave();
}

}  // namespace fq::hyx::osdep
