#include "hyx/osdep/Thread.h"
#include "core/Types.h"
#include "hyx/osdep/AtomicInt32.h"
#include "hyx/osdep/Locks.h"
#include "hyx/osdep/OSException.h"
#include "platform/Semaphores.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <cstdio>
#include <utility>

namespace fq::hyx::osdep {

namespace {

constexpr char kThreadFile[] = "fq/hyx/osdep/Thread";

uint32_t CallersStackSize()
{
    TaskInfo info;
    if (taskInfoGet(taskIdSelf(), &info))
        throw PosixError(kThreadFile, 443);
    return info.stackSize;
}

struct TaskName {
    char text[24];
};

TaskName NextTaskName()
{
    static AtomicInt32 counter(-1);
    TaskName name;
    do
        std::snprintf(name.text, sizeof name.text, "tFqHyx%d", counter.increment());
    while (taskNameToId(name.text) != -1);
    return name;
}

// Deletes the semaphore at the end of the scope, unless it was detached.
struct SemaphoreHolder {
    explicit SemaphoreHolder(int32_t line) : semaphore(semBCreate(kSemQueuePriority, kSemEmpty))
    {
        if (!semaphore)
            throw PosixError(kThreadFile, line);
    }
    ~SemaphoreHolder()
    {
        if (semaphore)
            semDelete(semaphore);
    }
    SEM_ID Detach() { return std::exchange(semaphore, nullptr); }

    SEM_ID semaphore;
};

}  // namespace

void Thread::start(uint32_t stackSizeOrOwn)
{
    SemaphoreHolder done(432), start(437);
    constexpr uint32_t kMinimumStack = 32768;
    stackSizeOrOwn = std::max(stackSizeOrOwn ? stackSizeOrOwn : CallersStackSize(), kMinimumStack);

    constexpr int32_t kPriority = 100;
    int32_t task = taskSpawn(NextTaskName().text, kPriority, kTaskFloatingPoint, stackSizeOrOwn,
                             [this, begin = start.semaphore] { return thread_func(this, begin); });
    if (task == -1)
        throw PosixError(kThreadFile, 478);
    m_task = task;
    m_done = done.Detach();
    m_joined = false;
    semGive(start.Detach());  // as the last step, because proc may ask for its task
}

int32_t Thread::thread_func(Thread* thread, Semaphore* start)
{
    WaitSemaphore(start, kWaitForever);
    semDelete(start);
    int32_t result = thread->proc();
    semGive(thread->m_done);
    return result;
}

void Thread::waitForExit()
{
    taskLock();
    if (!m_joined) {
        WaitSemaphore(m_done, kWaitForever);
        m_joined = true;
        semFlush(m_done);  // wakes all other waiting threads
    }
    taskUnlock();
}

void Thread::release()
{
    waitForExit();
    if (m_done)
        semDelete(std::exchange(m_done, nullptr));
    m_task = 0;
}

void Thread::setName(const char* name)
{
    if (m_task)
        objNameSet(m_task, name);
}

void Yield() { taskDelay(0); }

}  // namespace fq::hyx::osdep
