/*
 * Provides the lock of all feeds and the wait that limits one operation in time. A wait consists
 * of a cookie, an occurrence and a handler; Begin creates them in this order and End frees them.
 * The handler carries the cookie instead of a pointer, so a late time-out can be told from the
 * current wait.
 */
#include "variables/feeds/FeedWaits.h"
#include "core/DebugStream.h"
#include "core/ProcArguments.h"
#include "core/signals/Occurrence.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"

static constinit ThMutex gDiagramFLMutex = nullptr;
constinit CookieJar<uint32_t> gOccCookieJar;

MgErr InitFeedLock() { return ThMutexCreate(&gDiagramFLMutex, "data feeds"); }
void DisposeFeedLock() { ThMutexDestroy(std::exchange(gDiagramFLMutex, nullptr)); }

void FeedLock::Take() { ThMutexAcquire(gDiagramFLMutex); }

void FeedLock::Give()
{
    // Taken out under the lock but queued after the release, because the clump may run at once and
    // need the lock itself.
    QElement* const woken = std::exchange(m_woken, nullptr);
    ThMutexRelease(gDiagramFLMutex);
    if (woken)
        EnQRunQ(woken);
}

void FeedLock::WakeAfterwards(OrNull<QElement*> clump)
{
    if (!clump)
        return;
    if (m_woken)
        DBG_REPORT(kDWarn, "Two operations of data feeds end at once");
    m_woken = clump;
}

static void FireHandler(void* handler) { (void)FireOccurHdlr(uint32_t(uintptr_t(handler))); }

MgErr FeedWait::Begin(uint32_t refnum, OrNull<QElement*> clump)
{
    LeaveWakingToWait(clump);
    m_hasLimit = false;
    // Each step needs the one before. After a failure the rest stay 0, and End frees just what
    // exists.
    m_cookie = gOccCookieJar.NewCookie(refnum);
    m_occurrence = m_cookie ? AllocOccur() : 0;
    m_handler = m_occurrence ? AllocOccurHdlr(m_occurrence, OccCallback, AsArgument(m_cookie)) : 0;
    MgErr err = m_handler ? OnOccurrence(m_handler, 1) : kMemErr;
    // Stopping the program fires the same handler as the time-out does. m_clump is set only on
    // success, so End removes no cleanup that wasn't registered here.
    if (!err && clump && !(err = SetElementCleanup(clump, FireHandler, AsArgument(m_handler))))
        m_clump = clump;
    if (err)
        End();
    return err;
}

void FeedWait::End()
{
    if (m_clump)
        (void)SetElementCleanup(m_clump, nullptr, nullptr);  // if a reset is under way, it queues the clump's element anyhow
    if (m_handler)
        (void)DeallocOccurHdlr(m_handler);
    if (m_occurrence)
        (void)DeallocOccur(m_occurrence);
    if (m_cookie)
        (void)gOccCookieJar.DisposeCookie(m_cookie);
    *this = {};
}

void FeedWait::SetTime(int32_t timeoutMsOrNoLimit)
{
    m_hasLimit = timeoutMsOrNoLimit > 0;
    m_end = MilliSecs() + uint32_t(timeoutMsOrNoLimit);
    if (m_hasLimit)
        (void)OccurAtTime(m_occurrence, m_end);
    else
        (void)CancelOccurAtTime(m_occurrence);
}

bool FeedWait::GoesOn()
{
    if (IsStopped() || (m_hasLimit && MillisecCmp(MilliSecs(), m_end) >= 0))
        return false;
    (void)OnOccurrence(m_handler, 1);
    if (m_hasLimit)
        (void)OccurAtTime(m_occurrence, m_end);
    return !IsStopped();  // the wait may have been stopped while the handler wasn't armed
}
