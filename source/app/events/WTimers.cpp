#include "app/events/WTimers.h"
#include "app/events/WEventQueue.h"
#include "app/events/Window.h"
#include "core/DebugStream.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "core/times/Moment.h"
#include "text/times/TimeManager.h"
#include <algorithm>
#include <vector>

namespace {

struct WTimer {
    Wind window;
    Moment fireTime;
    int32_t id;
    LoopKind loopKind;
};

std::vector<WTimer> gWTimerQ;  // latest first, so that the next timer to fire is at the end
ThMutex gWTimerMutex;
uint32_t gWTimerOccurrence;
uint32_t gWTimerOH;

void ArmForNext()
{
    if (!gWTimerQ.empty())
        OccurAtTime(gWTimerOccurrence, NextLookAt(gWTimerQ.back().fireTime));
}

auto Find(Wind window, int32_t id)
{
    return std::find_if(gWTimerQ.rbegin(), gWTimerQ.rend(),
                        [&](const WTimer& timer) { return timer.window == window && (id == -1 || timer.id == id); });
}

MgErr PostTimerEvent(const WTimer& timer)
{
    if (timer.id == -2)
        return kNoErr;
    if (timer.id < 0) {
        DBG_REPORT(kDWarn, "timerId= " << timer.id);
        return kNoErr;
    }
    WEvent event;
    event.what = kWEventTimer;
    event.window = timer.window;
    event.flag = 1;
    event.timerId = timer.id;
    return WQueueEvent(event, false, timer.loopKind);
}

}  // namespace

// Returns 0 if the timer is already running.
static int32_t Start(const WTimer& timer)
{
    ThMutexHolder lock(gWTimerMutex);
    if (std::any_of(gWTimerQ.begin(), gWTimerQ.end(), [&](const WTimer& t) { return t.window == timer.window && t.id == timer.id; }))
        return 0;
    // Insert after all timers that fire later, and before those with an equal time: they were started earlier
    // and fire first.
    auto place = std::find_if(gWTimerQ.begin(), gWTimerQ.end(), [&](const WTimer& t) { return t.fireTime <= timer.fireTime; });
    bool next = place == gWTimerQ.end();
    try {
        gWTimerQ.insert(place, timer);
    } catch (const std::bad_alloc&) {
        DBG_REPORT(kDWarn, "");
        return 1;
    }
    if (next)
        ArmForNext();
    return 1;
}

int32_t WStartTimer(Wind window, uint32_t delayMs, int32_t timerId) { return WStartTimerEx(window, delayMs, timerId, kAnyLoop); }

int32_t WStartTimerEx(Wind window, uint32_t delayMs, int32_t timerId, LoopKind loopKind)
{
    if (!window) {
        DBG_REPORT(kDWarnInternal, "Passing NULL window is bad mojo!");
        return 1;
    }
    if (window != wAPPWIND && !ThIsStartUpThread())
        DBG_REPORT(kDWarn, "");
    return Start({WRealWind(window, 1), Now() + delayMs, timerId, loopKind});
}

int32_t WKillTimer(Wind window, int32_t timerIdOrAny)
{
    Wind real = WRealWind(window, 1);
    ThMutexHolder lock(gWTimerMutex);
    auto found = Find(real, timerIdOrAny);
    if (found == gWTimerQ.rend())
        return 0;
    gWTimerQ.erase(std::next(found).base());
    ArmForNext();
    return 1;
}

static bool TakeDueTimer(Moment now, WTimer* timer)
{
    ThMutexHolder lock(gWTimerMutex);
    if (gWTimerQ.empty() || gWTimerQ.back().fireTime > now)
        return false;
    *timer = gWTimerQ.back();
    gWTimerQ.pop_back();
    return true;
}

int32_t WCheckTimers()
{
    constexpr Moment kRetryMs = 20;
    const Moment now = Now();
    int32_t taken = 0;
    for (WTimer timer; TakeDueTimer(now, &timer); taken++)
        if (PostTimerEvent(timer)) {  // retried if memory ran out: the code that started the timer would wait for ever
            timer.fireTime = now + kRetryMs;
            Start(timer);
        }
    OnOccurrence(gWTimerOH, 1);
    ThMutexHolder lock(gWTimerMutex);
    ArmForNext();
    return taken;
}

MgErr WInitTimers()
{
    if (gWTimerMutex || gWTimerOccurrence || gWTimerOH)
        DBG_REPORT(kDWarn, "");
    gWTimerOccurrence = AllocOccur();
    if (!gWTimerOccurrence)
        return kMemErr;
    if (MgErr err = ThMutexCreate(&gWTimerMutex, "WTimerMutex"))
        return err;
    gWTimerOH = AllocOccurHdlr(gWTimerOccurrence, [](void*) { WCheckTimers(); }, nullptr);
    return gWTimerOH ? OnOccurrence(gWTimerOH, 0) : kMemErr;
}

MgErr WUninitTimers()
{
    DeallocOccurHdlr(gWTimerOH);
    DeallocOccur(gWTimerOccurrence);
    ThMutexDestroy(gWTimerMutex);
    gWTimerQ.clear();
    gWTimerOH = gWTimerOccurrence = 0;
    gWTimerMutex = nullptr;
    return kNoErr;
}
