/*
 * Carries a firing from the occurrence to the callback. Under the lock, a fired handler goes onto
 * the list of its thread group, and the group is noted for signalling; ReleaseAndSignal then drops
 * the lock and calls the signal procedures. A thread that dispatches for the group takes handlers
 * off the list one by one and calls them without the lock. Each running callback is recorded in an
 * OwnCall, which keeps its handler alive and lets other threads wait until the callback is over.
 */
#include "core/signals/OccurrenceState.h"
#include "core/DebugStream.h"
#include "core/threads/ThEvent.h"
#include "platform/Processor.h"
#include <utility>

static int32_t gMainThreadGroupIndex;

// A callback that is running. tOwnCalls lists those of the calling thread, innermost first. The
// destructor removes a callback from the list even if it throws.
class OwnCall {
public:
    explicit OwnCall(occh* handler);  // call with the lock held
    ~OwnCall();
    OwnCall(const OwnCall&) = delete;
    // The unsigned subtraction checks both ends at once. For code at 0x1000 with size 0x100, a
    // procedure at 0x10FF gives 0xFF and is inside; 0x1100 gives 0x100 and is outside; 0x0FFF
    // wraps to a huge value and is outside too.
    bool IsIn(const void* code, uint32_t size) const { return reinterpret_cast<uintptr_t>(proc) - reinterpret_cast<uintptr_t>(code) < size; }

    occh* const handler;
    const OccurProc proc;
    const OwnCall* const outer;
    const bool mayGo;  // true if the callback's code belongs to a program, and can be unloaded with it
    OwnCall* next = nullptr;
};
static thread_local const OwnCall* tOwnCalls;
static constinit OwnCall* gCallsOfPrograms;  // callbacks of programs on all threads; guarded by gOccMutex

OwnCall::OwnCall(occh* called) : handler(called), proc(called->proc), outer(tOwnCalls), mayGo(!IsOwnCode(reinterpret_cast<const void*>(proc)))
{
    // Keeps the handler alive if it is deallocated during its callback, even by the callback
    // itself.
    handler->references.fetch_add(1, std::memory_order_relaxed);
    tOwnCalls = this;
    if (mayGo)
        next = std::exchange(gCallsOfPrograms, this);
}

OwnCall::~OwnCall()
{
    tOwnCalls = outer;
    if (mayGo) {
        const ThMutexHolder lock(gOccMutex);
        OwnCall** place = &gCallsOfPrograms;
        while (*place != this)
            place = &(*place)->next;
        *place = next;
    }
    ReleaseHandler(handler);
}

static bool IsOwn(const OwnCall* wanted)
{
    const OwnCall* call = tOwnCalls;
    while (call && call != wanted)
        call = call->outer;
    return call;
}

// The thread's own callbacks are skipped, since a callback that waited for itself would never
// return.
static bool RunsElsewhereIn(const void* code, uint32_t size)
{
    const ThMutexHolder lock(gOccMutex);
    const OwnCall* call = gCallsOfPrograms;
    while (call && (!call->IsIn(code, size) || IsOwn(call)))
        call = call->next;
    return call;
}

void WaitForOccurCallbacksIn(const void* code, uint32_t size)
{
    while (RunsElsewhereIn(code, size))
        ThSleep(1);
}

// Skips kNeverSet, which is 2: 1 is followed by 3, and 0xFFFFFFFF by 0.
static uint32_t NextCount(uint32_t count) { return count + 1 == kNeverSet ? count + 2 : count + 1; }

Occ* FindOccurrence(uint32_t cookie)
{
    Occ* occurrence;
    return gOccurJar.GetCookieInfo(cookie, &occurrence) ? nullptr : occurrence;
}

occh* FindHandler(uint32_t cookie)
{
    occh* handler;
    return gOccHandlerJar.GetCookieInfo(cookie, &handler) ? nullptr : handler;
}

// Chains arise when a root is linked later: after 3 is linked to 5 and then 5 to 7, group 3 leads
// through 5 to 7. LinkThreadGroup stores only roots as parents, so no cycle forms.
static int32_t RootGroup(int32_t index)
{
    int32_t parent = gOccState.groups[index].parent.load(std::memory_order_relaxed);
    return parent == index ? index : RootGroup(parent);
}

int32_t CallersGroup()
{
    ThThread thread = ThThreadGetCurrent();
    return thread ? RootGroup(thread->index) : kNoThreadGroup;
}

void TakeOff(TimerQueue& queue, TimerNode* node)
{
    if (node->is_linked())
        queue.erase(queue.iterator_to(*node));
}

void TakeOffFiredList(occh* handler)
{
    if (!handler->firedLink.is_linked())
        return;
    // The group field must name the list that the handler is on. That is why Arm leaves a handler
    // alone while it is on a fired list.
    ThreadGroup& group = gOccState.groups[handler->group];
    group.fired.erase(group.fired.iterator_to(*handler));
    group.NoteFired();
}

// Firing. Callbacks and signal procedures may do anything, so they are called without the lock.

static void PutOnFiredList(occh* handler, int32_t index)
{
    ThreadGroup& group = gOccState.groups[index];
    handler->group = index;
    group.fired.push_front(*handler);
    group.NoteFired();
    // A group is entered once however many handlers fire, so one slot per group is enough. Three
    // firings make one entry with signalsDue at 3, and the procedure is called three times.
    if (group.signalProc && group.signalsDue++ == 0)
        gOccState.groupsToSignal[gOccState.groupsToSignalCount++] = index;
}

void FireHandler(occh* handler, bool timedOut)
{
    // A setting isn't lost on an unarmed handler: the count has risen, and Arm compares it with
    // seen.
    if (!handler->occurrence || !handler->armed)
        return;
    handler->armed = false;
    handler->timedOut = timedOut;
    TakeOff(gOccState.handlerTimeouts, handler);
    // The arming thread may have been linked to another group since, so the root is looked up
    // again.
    PutOnFiredList(handler, RootGroup(handler->group));
}

void SetOccurrence(Occ* occurrence)
{
    occurrence->count = NextCount(occurrence->count);
    for (occh& handler : occurrence->handlers)
        FireHandler(&handler, false);
}

void ReleaseAndSignal()
{
    while (gOccState.groupsToSignalCount > 0) {
        ThreadGroup& group = gOccState.groups[gOccState.groupsToSignal[--gOccState.groupsToSignalCount]];
        bool last = gOccState.groupsToSignalCount == 0;
        OccurProc proc = group.signalProc;
        void* arg = group.signalArg;
        int32_t times = std::exchange(group.signalsDue, 0);
        // Counted before the lock is released, so that WaitForSignals also waits for a procedure
        // that was copied here but hasn't been called yet.
        group.signalsRunning++;
        ThMutexRelease(gOccMutex);
        for (int32_t i = 0; proc && i < times; i++)
            proc(arg);
        group.signalsRunning--;
        if (last)  // this return avoids taking the lock again in the most common case
            return;
        ThMutexAcquire(gOccMutex);
    }
    ThMutexRelease(gOccMutex);
}

void ReleaseHandler(occh* handler)
{
    if (--handler->references == 0)
        delete handler;
}

// A time-out leaves seen unchanged. If the occurrence is set between the time-out and this call,
// arming again without a reset therefore calls back at once.
void CallHandler(occh* handler)
{
    // This call counts as the answer to everything that has happened to the occurrence so far.
    if (handler->occurrence && !handler->timedOut)
        handler->seen = handler->strict ? NextCount(handler->seen) : handler->occurrence->count;
    // The argument and the procedure are copied under the lock, because BindOccurHdlr may replace
    // both as soon as it is released.
    void* arg = handler->arg;
    const OwnCall call(handler);
    ThMutexRelease(gOccMutex);
    if (call.proc)
        call.proc(arg);
    else
        DBG_REPORT(kDWarn, "NULL callback for occurrence handler " << handler->cookie << "; skipped call");
}

void DispatchFiredHandlers(int32_t index)
{
    ThreadGroup& group = gOccState.groups[index];
    while (group.HasFired()) {
        ThMutexAcquire(gOccMutex);
        if (group.fired.empty()) {  // another thread of the group has called the handler
            ThMutexRelease(gOccMutex);
            return;
        }
        occh* handler = &group.fired.front();
        TakeOffFiredList(handler);
        CallHandler(handler);
    }
}

static bool RunsElsewhere(uint32_t cookie)
{
    ThMutexHolder lock(gOccMutex);
    occh* handler = FindHandler(cookie);
    if (!handler)
        return false;
    // Without the cookie's reference, the rest are running callbacks. If a callback waits for its
    // own handler, 2 references leave 1 call, and subtracting its own leaves 0, so it doesn't
    // wait.
    int32_t calls = handler->references - 1;
    for (const OwnCall* call = tOwnCalls; call; call = call->outer)
        calls -= call->handler == handler;
    return calls > 0;
}

void WaitForOccurCallback(uint32_t handler)
{
    while (RunsElsewhere(handler))
        ThSleep(1);
}

// Thread groups.

static bool IsThreadIndex(int32_t index) { return index >= 0 && index < kMaxThreads; }

MgErr LinkThreadGroup(int32_t threadIndex, int32_t targetIndex)
{
    if (!IsThreadIndex(threadIndex) || !IsThreadIndex(targetIndex))
        return kArgErr;
    return Firing([=] {
        const int32_t root = targetIndex == threadIndex ? threadIndex : RootGroup(targetIndex);
        gOccState.groups[threadIndex].parent = root;
        FiredList& fired = gOccState.groups[threadIndex].fired;  // no thread asks for this group's handlers any more
        // Moving from the back to the front keeps the newest firing first. If the target already
        // leads back to this thread, root equals threadIndex and nothing moves; otherwise the loop
        // would refill its own list forever.
        while (root != threadIndex && !fired.empty()) {
            occh* handler = &fired.back();
            TakeOffFiredList(handler);
            PutOnFiredList(handler, root);
        }
        return kNoErr;
    });
}

static void WaitForSignals(const ThreadGroup& group)
{
    while (group.signalsRunning > 0)
        ThSleep(1);
}

MgErr SetThreadGroupProc(int32_t threadIndex, OrNull<OccurProc> proc, OrNull<void*> argument)
{
    if (!IsThreadIndex(threadIndex))
        return kArgErr;
    ThMutexAcquire(gOccMutex);
    ThreadGroup& group = gOccState.groups[RootGroup(threadIndex)];
    group.signalProc = proc;
    group.signalArg = argument;
    ThMutexRelease(gOccMutex);
    // Wait without the lock, because a running signal procedure may need it to finish.
    WaitForSignals(group);
    return kNoErr;
}

MgErr RemoveThreadGroupProc(int32_t threadIndex, OrNull<const void*> argument)
{
    if (!IsThreadIndex(threadIndex))
        return kArgErr;
    ThreadGroup& group = gOccState.groups[threadIndex];
    {
        ThMutexHolder lock(gOccMutex);
        if (group.signalArg != argument)
            return kNoErr;
        group.signalProc = nullptr;
        group.signalArg = nullptr;
    }
    WaitForSignals(group);
    return kNoErr;
}

int32_t GetOccurrenceManagerMainThreadGroupIndex() { return gMainThreadGroupIndex; }
void SetOccurrenceManagerMainThreadGroupIndex(int32_t group) { gMainThreadGroupIndex = group; }
