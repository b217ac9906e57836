#include "core/signals/OccurrenceState.h"
#include "core/threads/ThEvent.h"
#include "core/threads/TimerImports.h"

static ThThread gTimerThread;
static ThTmoEvent gTimerDeadline;
static std::atomic<bool> gStopTimer, gTimerRuns;

static uint32_t Deadline(uint32_t time) { return time ? time : 1; }  // 0 means no deadline

static uint32_t NextWakeUp()
{
    const TimerNode* next = nullptr;
    for (TimerQueue* queue : {&gOccState.timedOccurrences, &gOccState.handlerTimeouts})
        if (!queue->empty() && (!next || *queue->begin() < *next))
            next = &*queue->begin();
    return next ? Deadline(NextLookAt(next->time)) : 0;
}

static TimerNode* TakeDue(TimerQueue& queue, Moment now)
{
    if (queue.empty() || queue.begin()->time > now)
        return nullptr;
    TimerNode* node = &*queue.begin();
    queue.erase(queue.begin());
    return node;
}

void OccurrenceTimerPass()
{
    (void)Firing([] {  // can't fail
        const Moment now = Now();
        while (TimerNode* node = TakeDue(gOccState.timedOccurrences, now))
            SetOccurrence(static_cast<Occ*>(node));
        while (TimerNode* node = TakeDue(gOccState.handlerTimeouts, now))
            FireHandler(static_cast<occh*>(node), true);
        ThTmoEventSetTime(gTimerDeadline, NextWakeUp());
        return kNoErr;
    });
}

static int32_t OccTimerThread(void*)
{
    (void)ThThreadSetPriority(ThThreadGetCurrent(), TimerThreadPriority());  // failure does no harm: the thread works at any priority
    while (!gStopTimer) {
        ThTmoEventWait(gTimerDeadline);
        if (!gStopTimer)
            OccurrenceTimerPass();
    }
    gTimerRuns = false;
    return 0;
}

MgErr StartOccurrenceTimer()
{
    if (MgErr err = ThTmoEventCreate(&gTimerDeadline))
        return err;
    gStopTimer = false;
    gTimerRuns = true;
    MgErr err = ThThreadCreate(&gTimerThread, OccTimerThread, nullptr, "Quormex Occurrence Thread");
    if (err)
        gTimerRuns = false;
    return err;
}

void StopOccurrenceTimer()
{
    gStopTimer = true;
    ThTmoEventSetTime(gTimerDeadline, Deadline(MilliSecs()));
    while (gTimerRuns)
        ThSleep(1);
    if (gTimerThread)
        ThThreadDestroy(gTimerThread);
    ThTmoEventDestroy(gTimerDeadline);
    gTimerThread = nullptr;
    gTimerDeadline = nullptr;
}
