/*
 * Derives ticks, time stamps and the real time from the host's clocks plus the offsets that tests
 * set. Readings pass through MovedTime; TargetTime then counts from the program's start, and
 * HostDeadline turns such a time back into host time for SleepUntil. HoldClock and AdvanceClock
 * change the shared offsets under gMovedLock, then let RecheckTimedWaits apply the new time to
 * tasks that already wait.
 */
#include "platform/Clock.h"
#include "platform/Kernel.h"
#include <atomic>
#include <cerrno>
#include <ctime>
#include <sched.h>

// All in nanoseconds: a tick is 1 ms, and a time stamp counts units of 100 ns, thus 10,000,000 per
// second.
static constexpr uint64_t kSecond = 1000000000;
static constexpr uint64_t kTick = 1000000;
static constexpr uint64_t kStampUnit = 100;

static uint64_t HostTime(clockid_t clock)
{
    timespec time;
    ::clock_gettime(clock, &time);
    return time.tv_sec * kSecond + time.tv_nsec;
}

// Read before all other static objects are initialised, since some of them read the clock.
struct StartTime {
    uint64_t value = HostTime(CLOCK_MONOTONIC);
};
static StartTime gStart __attribute__((init_priority(101)));

// How far tests have moved the clocks. As long as gMoved is false, no caller needs the lock.
static std::atomic<bool> gMoved;
// Guards gAdvanced, gHeld and both held times. gSecondsSet is atomic and does without it.
static pthread_mutex_t gMovedLock = PTHREAD_MUTEX_INITIALIZER;
static uint64_t gAdvanced;
static std::atomic<int32_t> gSecondsSet;  // by SetTimeOfDay
static bool gHeld;
static uint64_t gHeldSteady, gHeldReal;

// heldTime is a reference so that the held value is read under the lock, not when the caller
// passes it.
static uint64_t MovedTime(clockid_t clock, const uint64_t& heldTime)
{
    if (!gMoved.load(std::memory_order_acquire))
        return HostTime(clock);
    pthread_mutex_lock(&gMovedLock);
    uint64_t time = (gHeld ? heldTime : HostTime(clock)) + gAdvanced;
    pthread_mutex_unlock(&gMovedLock);
    return time;
}

uint64_t TargetTime() { return MovedTime(CLOCK_MONOTONIC, gHeldSteady) - gStart.value; }

uint64_t DeadlineAfter(int32_t ticks)
{
    // Deadlines lie on whole ticks: 5 ticks from 12.7 ms give 17 ms, a wait of 4.3 ms. A negative
    // count means no time limit.
    return ticks < 0 ? kNever : (TargetTime() / kTick + ticks) * kTick;
}

// Returns the deadline in host time; kNever also while tests hold the clocks.
static uint64_t HostDeadline(uint64_t deadline)
{
    if (deadline == kNever)
        return kNever;
    pthread_mutex_lock(&gMovedLock);
    // Reverses TargetTime: after an advance of 50 ms, a deadline of 80 ms lies 30 ms after the
    // start in host time.
    uint64_t hostDeadline = gHeld ? kNever : deadline + gStart.value - gAdvanced;
    pthread_mutex_unlock(&gMovedLock);
    return hostDeadline;
}

// Doesn't tell whether a post or the deadline ended the wait, so the caller has to find out.
void SleepUntil(Task* self, uint64_t deadline)
{
    int error = errno;  // a wait that succeeds must not change the task's last error
    uint64_t hostDeadline = HostDeadline(deadline);
    if (hostDeadline == kNever) {
        sem_wait(&self->wake);
    } else {
        timespec limit{time_t(hostDeadline / kSecond), long(hostDeadline % kSecond)};
        sem_clockwait(&self->wake, CLOCK_MONOTONIC, &limit);
    }
    errno = error;
}

// Wraps around after 2^32 ms, about 49.7 days.
uint32_t tickGet() { return uint32_t(TargetTime() / kTick); }
int32_t sysClkRateGet() { return kSecond / kTick; }
uint64_t fqTimestamp64() { return TargetTime() / kStampUnit; }
uint64_t fqTimestampFreq() { return kSecond / kStampUnit; }

void GetHighResTimestamp(uint32_t* high, uint32_t* low)
{
    // Both halves come from one reading; with two, the low half could wrap in between.
    uint64_t stamp = fqTimestamp64();
    *high = uint32_t(stamp >> 32);
    *low = uint32_t(stamp);
}

static int32_t StoreTime(int32_t clock, target::TimeSpec* time, uint64_t value)
{
    if (clock != target::kRealTimeClock)
        return Fail(0x8000 + EINVAL);
    *time = {uint32_t(value / kSecond), uint32_t(value % kSecond)};
    return 0;
}

int32_t target::clock_gettime(int32_t clock, TimeSpec* time)
{
    // Also right for negative seconds: the unsigned sum wraps around, so -60 takes one minute off.
    return StoreTime(clock, time, MovedTime(CLOCK_REALTIME, gHeldReal) + gSecondsSet * int64_t(kSecond));
}

int32_t target::clock_getres(int32_t clock, TimeSpec* resolution) { return StoreTime(clock, resolution, 1); }

// Ends all waits whose time is over before it returns. All other waits read the clock again.
static void RecheckTimedWaits()
{
    KernelLock lock;
    uint64_t now = TargetTime();
    ForEachTask([now](Task* task) {
        if (!task->blocked || task->deadline == kNever)
            return;
        if (task->deadline <= now)
            EndWait(task, kObjTimeout);
        // A sleeper may still use a host deadline from before the clocks moved, so it has to work
        // out a new one.
        Rouse(task);
    });
}

void HoldClock(bool held)
{
    pthread_mutex_lock(&gMovedLock);
    // Holding clocks that are already held keeps the first times.
    if (held && !gHeld) {
        gHeldSteady = HostTime(CLOCK_MONOTONIC);
        gHeldReal = HostTime(CLOCK_REALTIME);
    }
    gHeld = held;
    gMoved = true;
    pthread_mutex_unlock(&gMovedLock);
    // gMovedLock must be free by now: TargetTime locks it again, and the mutex isn't recursive.
    RecheckTimedWaits();
}

void AdvanceClock(uint32_t periodMs)
{
    pthread_mutex_lock(&gMovedLock);
    gAdvanced += periodMs * kTick;
    gMoved = true;
    pthread_mutex_unlock(&gMovedLock);
    RecheckTimedWaits();
}

// Needs no recheck of waits, because deadlines follow the steady clock.
void SetTimeOfDay(int32_t secondsLater) { gSecondsSet += secondsLater; }

static uint32_t TimedWaits()
{
    KernelLock lock;
    uint32_t count = 0;
    ForEachTask([&count](Task* task) { count += task->blocked && task->deadline != kNever; });
    return count;
}

void AwaitTimedWaits(uint32_t count)
{
    // Each round takes the kernel lock anew, so that tasks can begin their waits in between.
    while (TimedWaits() < count)
        sched_yield();
}
