#include "core/signals/CountDown.h"
#include "core/DebugStream.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "core/threads/TimerImports.h"
#include <atomic>

static constexpr int32_t kDefaultInterval = 55;  // milliseconds
static constexpr int32_t kLongestStop = 100 * kDefaultInterval;
static constexpr int32_t kHardWaitPriority = 14;

static uint32_t gCDReg;
static std::atomic<uint32_t*> gSecondReg;
static std::atomic<CountDownProc> gCDProc;
static int32_t gCDRIntervalTicks;
static ThThread gThCountDownThread;
static ThEvent gStopTicker, gTickerStopped;  // never destroyed, because a stalled ticker may still use them

void CDMgrSetRegister(uint32_t intervals) { std::atomic_ref(gCDReg).store(intervals); }
uint32_t CDMgrGetRegister() { return std::atomic_ref(gCDReg).load(); }
void CDMgrSetSecondRegister(OrNull<uint32_t*> wordToKeep) { gSecondReg = wordToKeep; }
void ResetCountDownRegCallback() { CDMgrSetRegister(0); }

MgErr CDMgrSetProc(OrNull<CountDownProc> proc)
{
    gCDProc = proc;
    return kNoErr;
}

static void CountDown(uint32_t* reg)
{
    // If another thread writes a value meanwhile, that value is kept.
    std::atomic_ref<uint32_t> word(*reg);
    uint32_t value = word;
    if (value > 0)
        word.compare_exchange_strong(value, value - 1);
}

static int32_t CountDownThread(void*)
{
    (void)ThThreadSetPriority(ThThreadGetCurrent(), TimerThreadPriority());  // failure does no harm: the thread works at any priority
    while (ThEventWaitWithTimeout(gStopTicker, gCDRIntervalTicks) == kTimeoutErr) {
        CountDown(&gCDReg);
        if (uint32_t* second = gSecondReg)
            CountDown(second);
        if (CountDownProc proc = gCDProc)
            proc();
    }
    ThEventSignal(gTickerStopped);
    return 0;
}

static void RaiseVeryHighPriority()
{
    int32_t old;
    if (ThSetSystemPriority(kThVeryHigh, &kHardWaitPriority, &old) == kNoErr)
        DBG_REPORT(kDPrintf, "change system priority " << old << " to " << kHardWaitPriority << " for HardWaitVeryHigh");
}

static int32_t IntervalSetting()
{
    static constexpr uint8_t kToken[] = "\017CDIntervalTicks";
    int32_t interval = kDefaultInterval;
    if (gTimerImports.getSetting)
        (void)gTimerImports.getSetting(MakeQuadChar("I32 "), kToken, &interval);  // without the setting the default remains valid
    return interval > 0 ? interval : kDefaultInterval;
}

static MgErr PrepareEvent(ThEvent* event)
{
    if (!*event)
        return ThEventCreate(event, 0, 0);
    ThEventReset(*event);
    return kNoErr;
}

MgErr CDMgrInit()
{
    SetResetCountDownRegCallback(ResetCountDownRegCallback);
    if (IsHardWaitVeryHigh())
        RaiseVeryHighPriority();
    if (gThCountDownThread)
        return kNoErr;
    gCDRIntervalTicks = IntervalSetting();
    for (ThEvent* event : {&gStopTicker, &gTickerStopped})
        if (MgErr err = PrepareEvent(event))
            return err;
    return ThThreadCreate(&gThCountDownThread, CountDownThread, nullptr, "Quormex Countdown Thread");
}

MgErr CDMgrFinish()
{
    if (!gThCountDownThread)
        return kNoErr;
    ThEventSignal(gStopTicker);
    if (ThEventWaitWithTimeout(gTickerStopped, kLongestStop))
        DBG_REPORT(kDPrintf, "CDMgrFinish: countdown thread stalled");
    ThThreadDestroy(gThCountDownThread);
    gThCountDownThread = nullptr;
    return kNoErr;
}
