// The engine's threads and their registry. Every thread of the engine is created here.
#pragma once
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"

using ThThreadProc = int32_t (*)(void* arg);

struct ThThreadRec {
    QuadChar verifier;       // 'Thrd' while valid
    int32_t sysThread;       // the operating system's task
    int32_t index;           // slot in the registry, 0 to 2047
    void* userData;          // set by the thread's owner, like userDataKind
    QuadChar userDataKind;
    int32_t foreign;         // 1: not created here, so its task is never deleted
    ThThreadProc proc;
    void* arg;
};
static_assert(sizeof(ThThreadRec) == 32);
using ThThread = ThThreadRec*;

constexpr int32_t kMaxThreads = 2048;
constexpr QuadChar kThreadVerifier = MakeQuadChar("Thrd");
// The registry, whose first entry is the start-up thread, and the calling thread's record. Use ThThreadGetCurrent to
// get the record.
extern constinit ThThread gJQThIds[kMaxThreads];
extern constinit thread_local ThThread gCurrentThread;

enum ThPriority : int32_t { kThBackground, kThNormal, kThHigh, kThVeryHigh, kThCritical };

// Returns kMemErr and sets *thread to null if memory is exhausted, the task can't be created or the registry is full.
// The record remains valid after the thread has ended, until ThThreadDestroy.
[[nodiscard]] MgErr ThThreadCreate(ThThread* thread, OrNull<ThThreadProc> proc, OrNull<void*> argument, OrNull<const char*> name);
void ThThreadDestroy(OrNull<ThThread> thread);
[[nodiscard]] MgErr ThThreadRegisterCurrent(ThThread* thread);  // registers a task that wasn't created here
void ThInitStartUpThread();
ThThread ThThreadGetCurrent();  // returns null on a task that isn't registered
bool ThIsStartUpThread();
int32_t ThThreadGetIndex(OrNull<ThThread> thread);  // null means the calling thread; returns 2048 if it has none

MgErr ThThreadSetPriority(ThThread thread, ThPriority level);
ThPriority ThThreadGetPriority(ThThread thread);
// newPriority and oldPriority are priorities of the operating system: from 0, the most urgent, to 255.
MgErr ThSetSystemPriority(ThPriority level, OrNull<const int32_t*> newPriority, OrNull<int32_t*> oldPriority);
void ThThreadSetUserData(OrNull<ThThread> thread, OrNull<void*> userData, QuadChar kindOrNone);
CPP_API QuadChar ThThreadGetUserData(OrNull<ThThread> thread, void** data);
// Returns the calling thread's userData if it has this kind, otherwise null. Inline, because each call of a sub-unit
// uses it.
inline void* ThThreadOwnData(QuadChar kind)
{
    const ThThread thread = gCurrentThread;
    const bool isThread = gJQThIds[0] && thread && thread->verifier == kThreadVerifier;
    return isThread && thread->userDataKind == kind ? thread->userData : nullptr;
}
void ThThreadGetSysHandle(OrNull<ThThread> thread, void** handle, int32_t* extra);
CPP_API bool ThThreadIsReady(OrNull<ThThread> thread);
CPP_API MgErr ThGetSystemTime(uint32_t secondsAndNanoseconds[2]);
int32_t ThNumLogicalProcessors();
CPP_API void ThGetThreadPrioInfo(int32_t info[2]);
void SysThreadDestroy(int32_t sysThread);  // takes a task id from taskSpawn; 0: the calling task
bool SysThreadHasEnded(int32_t sysThread);  // needs no ThThread record, which may already be freed

// Writes a task id as "0x" and hexadecimal digits.
class DbgFmtSysThreadID : public DbgFmtHex {
public:
    explicit DbgFmtSysThreadID(int32_t sysThread) : DbgFmtHex(sysThread, "0x%x") {}
};

// Must start after the configuration: the start-up code adds this dependency with StartAfter.
BasicService* ThThreadService();
