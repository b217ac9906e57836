/*
 * Measures a time limit against MilliSecs.
 */
#include "core/times/SplitTimer.h"
#include "core/DebugStream.h"
#include "core/times/Clock.h"
#include <algorithm>

void SplitTimer::Start(uint32_t timeoutMs)
{
    m_isRunning = true;
    m_start = MilliSecs();
    m_duration = timeoutMs;
}

int32_t SplitTimer::TimeLeft() const
{
    if (!m_isRunning) {
        DBG_REPORT(kDWarnInternal, "SplitTimer::TimeLeft : not running");
        return 0;
    }
    if (m_duration == kEndless)
        return -1;
    // The unsigned difference stays right when the clock wraps. The result is capped at INT32_MAX,
    // because a larger one would turn negative, like the -1 for no limit.
    const uint32_t elapsed = MilliSecs() - m_start;
    return elapsed < m_duration ? int32_t(std::min<uint32_t>(m_duration - elapsed, INT32_MAX)) : 0;
}
