#include "core/threads/ThThread.h"
#include "core/threads/Atomic.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "platform/Clock.h"
#include "platform/Host.h"
#include "platform/Tasks.h"
#include "platform/ThreadOwn.h"
#include <algorithm>
#include <cstdio>
#include <utility>

constinit ThThread gJQThIds[kMaxThreads] = {};
constinit thread_local ThThread gCurrentThread = nullptr;

namespace {

constexpr uint32_t kStackSize = 128 << 10;

constinit ThMutex gCreateThread = nullptr;  // guards the registry and changes of priorities
constinit int32_t gStartUpThreadID = 0;
constinit int32_t gThreadPrioInfo[2] = {1, 3};

struct Level {
    const char* name;
    int32_t priority;
};
constexpr Level kLevels[] = {{"Background", 200}, {"Normal", 100}, {"High", 90}, {"Very High", 80}, {"Critical", 6}};
constexpr int32_t kLevelCount = std::size(kLevels);
static_assert(kLevelCount == kThCritical + 1);
constinit int32_t gSystemPriorities[kLevelCount] = {};  // priorities of the operating system; smaller numbers are more urgent

// A deleted task runs on until it waits the next time, and may use its record until then. So the record has two users, its owner
// and its task, and the last of them frees it.
struct SharedThreadRec : ThThreadRec {
    int32_t users;
};
constinit SharedThreadRec gUIThr = {};  // record of the start-up thread

void LeaveThread(OrNull<ThThread> thread)
{
    if (thread && thread != &gUIThr && AtomicDecrement(&static_cast<SharedThreadRec*>(thread)->users) == 0)
        DSDisposePtr(thread);
}

// Sets the record of the current thread. Call once for each record: its task is counted as a user from the start.
void SetCurrentThread(OrNull<ThThread> thread)
{
    static constinit thread_local ThreadEnd leaves;
    if (!leaves.proc)
        AtThreadEnd(&leaves, [] { LeaveThread(std::exchange(gCurrentThread, nullptr)); });
    LeaveThread(std::exchange(gCurrentThread, thread));
}

bool IsThread(OrNull<ThThread> thread) { return thread && thread->verifier == kThreadVerifier; }

bool EnterRegistry(ThThread thread)
{
    ThMutexHolder lock(gCreateThread);
    auto free = std::ranges::find(gJQThIds, nullptr);
    if (free == std::end(gJQThIds))
        return false;
    *free = thread;
    thread->index = free - gJQThIds;
    return true;
}

// Removes a thread from the registry, clears its record and returns the old content. Returns an empty record if the thread isn't
// registered, since its record may have been freed.
ThThreadRec LeaveRegistry(ThThread thread)
{
    ThMutexHolder lock(gCreateThread);
    auto slot = std::ranges::find(gJQThIds, thread);
    if (slot == std::end(gJQThIds))
        return {};
    *slot = nullptr;
    return std::exchange(*thread, {});
}

ThThread NewThread(OrNull<ThThreadProc> proc, OrNull<void*> arg)
{
    auto thread = static_cast<SharedThreadRec*>(DSNewPClr(sizeof(SharedThreadRec)));
    if (!thread)
        return nullptr;
    thread->verifier = kThreadVerifier;
    thread->proc = proc;
    thread->arg = arg;
    thread->users = 2;
    if (EnterRegistry(thread))
        return thread;
    DBG_REPORT(kDPrintf, "Thread Array full!!");
    DSDisposePtr(thread);
    return nullptr;
}

// Turns off traps for floating-point errors, because compiled programs divide by zero and expect a result.
void ThInitFloatingPoint()
{
    vxMsrSet(vxMsrGet() & ~0x900u);
    vxFpscrSet(vxFpscrGet() & ~0x70u);
}

int32_t ThreadCoverProc(ThThread thread)
{
    SetCurrentThread(thread);
    bool wanted;
    {
        ThMutexHolder complete(gCreateThread);  // waits until Spawn has completed the record
        wanted = IsThread(thread);
    }
    ThInitFloatingPoint();
    int32_t result = wanted && thread->proc ? thread->proc(thread->arg) : 0;
    SetCurrentThread(nullptr);
    return result;
}

bool Spawn(ThThread thread, const char* name) try {
    char ownName[32];
    snprintf(ownName, sizeof ownName, "jq%p", static_cast<void*>(thread));
    ThMutexHolder lock(gCreateThread);
    thread->sysThread = taskSpawn(name ? name : ownName, gSystemPriorities[kThNormal], kTaskFloatingPoint, kStackSize,
                                  [thread] { return ThreadCoverProc(thread); });
    return thread->sysThread != -1;
} catch (const std::bad_alloc&) {
    return false;
}

}  // namespace

MgErr ThThreadCreate(ThThread* thread, OrNull<ThThreadProc> proc, OrNull<void*> argument, OrNull<const char*> name)
{
    *thread = NewThread(proc, argument);
    if (!*thread)
        return kMemErr;
    if (Spawn(*thread, name))
        return kNoErr;
    LeaveRegistry(*thread);
    DSDisposePtr(std::exchange(*thread, nullptr));
    return kMemErr;
}

MgErr ThThreadRegisterCurrent(ThThread* thread)
{
    *thread = NewThread(nullptr, nullptr);
    if (!*thread)
        return kMemErr;
    (*thread)->foreign = 1;
    (*thread)->sysThread = taskIdSelf();
    SetCurrentThread(*thread);
    return kNoErr;
}

void ThInitStartUpThread()
{
    gStartUpThreadID = taskIdSelf();
    gUIThr = {};
    gUIThr.verifier = kThreadVerifier;
    gUIThr.sysThread = gStartUpThreadID;
    gUIThr.foreign = 1;
    gJQThIds[0] = &gUIThr;
    SetCurrentThread(&gUIThr);
    ThInitFloatingPoint();
    UsePlainLocale();
}

void ThThreadDestroy(OrNull<ThThread> thread)
{
    if (!thread)
        return;
    ThThreadRec record = LeaveRegistry(thread);
    if (!IsThread(&record)) {
        DBG_REPORT(kDWarn, "threadp does not have correct verifier in ThThreadDestroy");
        return;
    }
    LeaveThread(thread);
    if (!record.foreign && !SysThreadHasEnded(record.sysThread))  // most threads have ended already
        SysThreadDestroy(record.sysThread);  // doesn't return if it deletes the calling thread
}

void SysThreadDestroy(int32_t sysThread)
{
    if (taskDelete(sysThread) && !SysThreadHasEnded(sysThread))  // it can end at any time
        DBG_REPORT(kDPrintf, "SysThreadDestroy: sysThread = " << DbgFmtSysThreadID(sysThread) << ", err = " << errnoGet());
}

bool SysThreadHasEnded(int32_t sysThread)
{
    TaskInfo info;
    return taskInfoGet(sysThread, &info) != 0;
}

ThThread ThThreadGetCurrent() { return gJQThIds[0] && IsThread(gCurrentThread) ? gCurrentThread : nullptr; }
bool ThIsStartUpThread() { return gStartUpThreadID && taskIdSelf() == gStartUpThreadID; }

int32_t ThThreadGetIndex(OrNull<ThThread> thread)
{
    if (!thread)
        thread = ThThreadGetCurrent();
    if (IsThread(thread))
        return thread->index;
    DBG_REPORT(kDWarn, "bad ThThread in ThThreadGetIndex()");
    return kMaxThreads;
}

MgErr ThThreadSetPriority(ThThread thread, ThPriority level)
{
    if (!IsThread(thread) || level < kThBackground || level >= kLevelCount) {
        DBG_REPORT(kDWarn, "bad argument to ThThreadSetPriority()");
        return kNoErr;
    }
    int32_t priority;
    bool failed;
    {
        ThMutexHolder lock(gCreateThread);
        priority = gSystemPriorities[level];
        failed = taskPrioritySet(thread->sysThread, priority);
    }
    if (failed)
        DBG_REPORT(kDWarn, "SettingPriority: id = " << thread->sysThread << ", system prio = " << priority
                                                    << ", syserr = " << errnoGet());
    return kNoErr;
}

ThPriority ThThreadGetPriority(ThThread thread)
{
    if (!IsThread(thread))
        return kThBackground;
    int32_t priority;
    if (taskPriorityGet(thread->sysThread, &priority)) {
        DBG_REPORT(kDWarn, "GettingPriority: id = " << thread->sysThread << ", syserr = " << errnoGet());
        return kThBackground;
    }
    auto level = std::ranges::find_if(gSystemPriorities, [priority](int32_t system) { return system <= priority; });
    if (level != std::end(gSystemPriorities))
        return ThPriority(level - gSystemPriorities);
    DBG_REPORT(kDWarn, "priority is too high");
    return kThBackground;
}

MgErr ThSetSystemPriority(ThPriority level, OrNull<const int32_t*> newPriority, OrNull<int32_t*> oldPriority)
{
    if (level < kThBackground || level >= kLevelCount)
        return kArgErr;
    if (oldPriority)
        *oldPriority = gSystemPriorities[level];
    if (newPriority)
        gSystemPriorities[level] = *newPriority;
    return kNoErr;
}

void ThThreadSetUserData(OrNull<ThThread> thread, OrNull<void*> userData, QuadChar kindOrNone)
{
    if (!thread)
        return;
    thread->userData = userData;
    thread->userDataKind = kindOrNone;
}

QuadChar ThThreadGetUserData(OrNull<ThThread> thread, void** data)
{
    *data = thread ? thread->userData : nullptr;
    return thread ? thread->userDataKind : 0;
}

void ThThreadGetSysHandle(OrNull<ThThread> thread, void** handle, int32_t* extra)
{
    *handle = thread && thread->sysThread ? &thread->sysThread : nullptr;
    *extra = 0;
}

bool ThThreadIsReady(OrNull<ThThread> thread) { return thread && taskIsReady(thread->sysThread); }

MgErr ThGetSystemTime(uint32_t secondsAndNanoseconds[2])
{
    target::TimeSpec time{};
    int32_t result = target::clock_gettime(target::kRealTimeClock, &time);
    secondsAndNanoseconds[0] = time.seconds;
    secondsAndNanoseconds[1] = time.nanoseconds;
    return result;
}

int32_t ThNumLogicalProcessors() { return NumLogicalProcessors(); }
void ThGetThreadPrioInfo(int32_t info[2]) { std::ranges::copy(gThreadPrioInfo, info); }

namespace {

class ThThread_Service : public BasicService {
public:
    ThThread_Service() : BasicService("ThThread", {ThMutexService(), ThEventService()}) {}
    MgErr Init() override;
    MgErr Uninit() override;
};

void ReportClockAndPriorities()
{
    target::TimeSpec resolution;
    if (target::clock_getres(target::kRealTimeClock, &resolution) == 0)
        DBG_REPORT(kDPrintf, "Real time clock resolution: sec = " << resolution.seconds << ", nsec = " << resolution.nanoseconds);
    DebugStream stream(_fileName_, __LINE__, _rcsid_, kDPrintf);
    stream << "Priorities:";
    for (const Level& level : kLevels)
        stream << "\n    " << level.name << " " << level.priority;
    stream.Emit();
}

MgErr ThThread_Service::Init()
{
    if (gCreateThread)
        return kNoErr;
    std::ranges::fill(gJQThIds, nullptr);
    std::ranges::transform(kLevels, gSystemPriorities, &Level::priority);
    ReportClockAndPriorities();
    return ThMutexCreate(&gCreateThread, "gCreateThread");
}

MgErr ThThread_Service::Uninit()
{
    ThMutexDestroy(std::exchange(gCreateThread, nullptr));
    return kNoErr;
}

}  // namespace

BasicService* ThThreadService()
{
    static ThThread_Service service;
    return &service;
}
