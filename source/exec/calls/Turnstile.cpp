#include "exec/calls/Turnstile.h"
#include <algorithm>

static void SetMarks(DSHeader* header, uint8_t mark)
{
    header->entry.callee.eventWait = mark;
    std::for_each_n(header->clumps, header->clumpCount, [mark](QElement& clump) { clump.eventWait = mark; });
}

bool Turnstile::HasToWait(QElement* caller) const
{
    return !IsInside(nullptr) || !TryEnter(caller) || !RemQUnprotected(m_header->entry.waitQueue, caller);
}

bool Turnstile::Stop(QElement* caller) const
{
    QElement* const before = m_header->stoppedCaller;
    __atomic_store_n(&m_header->stoppedCaller, caller ? caller : Anybody(), __ATOMIC_RELAXED);
    if (caller && !IsInside(caller)) {
        m_header->stoppedCaller = before;
        return false;
    }
    SetMarks(m_header, 1);
    return true;
}

bool Turnstile::IsStopping(const QElement* caller) const
{
    return m_header->entry.callee.eventWait == 1 && (!caller || !m_header->stoppedCaller || IsMeant(caller));
}

void Turnstile::TakeOffMarks() const
{
    if (m_header->entry.callee.eventWait == 1)
        SetMarks(m_header, 0);
    m_header->stoppedCaller = nullptr;
}
