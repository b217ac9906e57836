#include "variables/feeds/SocketThreads.h"
#include "core/threads/ThEvent.h"
#include <utility>

namespace {
struct Work {
    ThThreadProc function;
    void* argument;
    OccurProc wakeUp;
    void* wakeUpArgument;
};
}

// Sets the wake-up procedure before it runs the thread's function, so that no wake-up can come too early.
static int32_t RunThread(void* argument)
{
    const Work work = *std::unique_ptr<Work>(static_cast<Work*>(argument));
    const int32_t index = ThThreadGetIndex(nullptr);
    if (work.wakeUp)
        (void)SetThreadGroupProc(index, work.wakeUp, work.wakeUpArgument);
    const int32_t result = work.function(work.argument);
    if (work.wakeUp)
        (void)RemoveThreadGroupProc(index, work.wakeUpArgument);
    return result;
}

int32_t CFQAsyncSocketThreadProviderImp::CreateJQThread(ThThreadProc function, void* argument, OrNull<OccurProc> wakeUp, OrNull<void*> wakeUpArgument)
{
    std::unique_ptr<Work> work(new (std::nothrow) Work{function, argument, wakeUp, wakeUpArgument});
    if (!work || ThThreadCreate(&m_thread, RunThread, work.get(), "Feedlink Asynchronous Socket Thread"))
        return kFailedResult;
    work.release();
    return 0;
}

int32_t CFQAsyncSocketThreadProviderImp::DestroyJQThread(OrNull<ThThread*> thread)
{
    const ThThread ended = std::exchange(thread ? *thread : m_thread, nullptr);
    if (!ended)
        return 0;
    (void)SetThreadGroupProc(ThThreadGetIndex(ended), nullptr, nullptr);
    // Waits until a thread that is about to end has done so: its code may be unloaded right afterwards.
    constexpr int32_t kMostMs = 1000;
    for (int32_t ms = 0; ms < kMostMs && ended != ThThreadGetCurrent() && !SysThreadHasEnded(ended->sysThread); ms++)
        ThSleep(1);
    ThThreadDestroy(ended);
    return 0;
}
