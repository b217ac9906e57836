/*
 * Tracks in gmInProgress the one manager in charge: Defer claims the place if it is free, and
 * Resume gives it back to the manager that the constructor suspended, or to none.
 */
#include "linker/state/RecalcLinkObjDeferMgr.h"
#include "core/DebugStream.h"
#include <utility>

RecalcLinkObjDeferMgr* RecalcLinkObjDeferMgr::gmInProgress = nullptr;

RecalcLinkObjDeferMgr::RecalcLinkObjDeferMgr(bool defer, bool suspendOuter)
{
    if (suspendOuter)
        m_suspended = std::exchange(gmInProgress, nullptr);
    if (defer)
        Defer();
}

void RecalcLinkObjDeferMgr::Defer()
{
    if (m_resumed) {
        DBG_REPORT(kDWarn, "RecalcLinkObjDeferMgr doesn't support resuming and then defering again.");
        return;
    }
    if (m_deferring || gmInProgress)
        return;
    gmInProgress = this;
    m_deferring = true;
}

void RecalcLinkObjDeferMgr::Resume()
{
    if (!m_deferring && !m_suspended)
        return;
    // A manager that never deferred isn't used up by this call and may still defer later.
    if (m_deferring)
        m_resumed = true;
    m_deferring = false;
    gmInProgress = std::exchange(m_suspended, nullptr);
}
