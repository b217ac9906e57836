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
    void* userData;          // of the thread's owner, as is its tag
    QuadChar userDataKind;
    int32_t foreign;         // 1: not created here, so its task is never deleted
    ThThreadProc proc;
    void* arg;
};
static_assert(sizeof(ThThreadRec) == 32);
using ThThread = ThThreadRec*;

constexpr int32_t kMaxThreads = 2048;
constexpr QuadChar kThreadVerifier = MakeQuadChar("Thrd");
// The registry, whose first is the start-up thread, and the calling thread's record. Ask ThThreadGetCurrent.
extern constinit ThThread gJQThIds[kMaxThreads];
extern constinit thread_local ThThread gCurrentThread;

enum ThPriority : int32_t { kThBackground, kThNormal, kThHigh, kThVeryHigh, kThCritical };

// kMemErr: no memory, no task, or the registry is full; *thread is null then. The record lives on
// after the thread has ended, until ThThreadDestroy.
[[nodiscard]] MgErr ThThreadCreate(ThThread* thread, OrNull<ThThreadProc> proc, OrNull<void*> argument, OrNull<const char*> name);
void ThThreadDestroy(OrNull<ThThread> thread);
[[nodiscard]] MgErr ThThreadRegisterCurrent(ThThread* thread);  // adopts the calling task
void ThInitStartUpThread();
ThThread ThThreadGetCurrent();  // null on a task that is neither ours nor adopted
bool ThIsStartUpThread();
int32_t ThThreadGetIndex(OrNull<ThThread> thread);  // null: the calling thread's; 2048: none

MgErr ThThreadSetPriority(ThThread thread, ThPriority level);
ThPriority ThThreadGetPriority(ThThread thread);
MgErr ThSetSystemPriority(ThPriority level, OrNull<const int32_t*> newPriority, OrNull<int32_t*> oldPriority);  // the system's: from 0, the most urgent, to 255
void ThThreadSetUserData(OrNull<ThThread> thread, OrNull<void*> userData, QuadChar kindOrNone);
OUTSIDE_API QuadChar ThThreadGetUserData(OrNull<ThThread> thread, void** data);
// The calling thread's, if it is of that kind; else null. Inline, because each call of a sub-unit asks.
inline void* ThThreadOwnData(QuadChar kind)
{
    const ThThread thread = gCurrentThread;
    const bool isThread = gJQThIds[0] && thread && thread->verifier == kThreadVerifier;
    return isThread && thread->userDataKind == kind ? thread->userData : nullptr;
}
void ThThreadGetSysHandle(OrNull<ThThread> thread, void** handle, int32_t* extra);
OUTSIDE_API bool ThThreadIsReady(OrNull<ThThread> thread);
OUTSIDE_API MgErr ThGetSystemTime(uint32_t secondsAndNanoseconds[2]);
int32_t ThNumLogicalProcessors();
OUTSIDE_API void ThGetThreadPrioInfo(int32_t info[2]);
void SysThreadDestroy(int32_t sysThread);  // a task's id, as taskSpawn gives it; 0: the caller
bool SysThreadHasEnded(int32_t sysThread);  // needs no record, which its owner may have freed

// Writes a task as "0x" and its number in hexadecimal.
class DbgFmtSysThreadID : public DbgFmtHex {
public:
    explicit DbgFmtSysThreadID(int32_t sysThread) : DbgFmtHex(sysThread, "0x%x") {}
};

// It must start after the configuration, which the start-up code hands over with StartAfter.
BasicService* ThThreadService();
