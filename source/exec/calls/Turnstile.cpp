#include "exec/calls/Turnstile.h"
#include <algorithm>

static void SetMarks(DSHeader* header, bool mark)
{
    header->entry.callee.isBeingStopped = mark;
    std::for_each_n(header->clumps, header->clumpCount, [mark](QElement& clump) { clump.isBeingStopped = mark; });
}

bool Turnstile::HasToWait(QElement* caller) const
{
    return !IsInside(nullptr) || !TryEnter(caller) || !RemQUnprotected(m_header->entry.waitQueue, caller);
}

// Returns whether the caller belongs to the next run. Elements that start a unit are marked only after they have
// entered; subroutines don't mark theirs. A unit's callee element can call others, too, if it runs the unit's code itself.
bool Turnstile::WorksForNext(const QElement* caller)
{
    std::atomic_thread_fence(std::memory_order_acquire);  // a caller's old mark was cleared before it entered
    return caller->index >= kQECallee && !caller->isBeingStopped && !caller->dataSpace->isSubroutine;
}

bool Turnstile::Stop(OrNull<QElement*> caller) const
{
    QElement* const before = m_header->stoppedCaller;
    __atomic_store_n(&m_header->stoppedCaller, caller ? caller : Anybody(), __ATOMIC_RELAXED);
    if (caller && (!IsInside(caller) || WorksForNext(caller))) {
        m_header->stoppedCaller = before;
        return false;
    }
    SetMarks(m_header, true);
    return true;
}

bool Turnstile::IsStopping(OrNull<const QElement*> caller) const
{
    return m_header->entry.callee.isBeingStopped && (!caller || !m_header->stoppedCaller || IsMeant(caller));
}

void Turnstile::TakeOffMarks() const
{
    if (m_header->entry.callee.isBeingStopped)
        SetMarks(m_header, false);
    m_header->stoppedCaller = nullptr;
}
