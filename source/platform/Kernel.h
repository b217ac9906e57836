// What tasks, semaphores and clocks share behind their headers.
//
// One lock guards every task's state and every queue of waiters. It is taken only where a task has to wait
// or is woken: what is free is taken and given by one atomic operation on the semaphore's own state.
//
// Nobody uses operator new while holding it: the engine replaces that by one that takes a semaphore.
#pragma once
#include "platform/Semaphores.h"
#include "platform/Tasks.h"
#include <atomic>
#include <csetjmp>
#include <mutex>
#include <semaphore.h>
#include <utility>

struct TaskVariable {
    void** cell;
    void* value;
};

constexpr uint64_t kNever = UINT64_MAX;

struct Task {
    int32_t id;  // 0: the record is free
    bool spawned;
    std::atomic<bool> ending;  // deleted or past its entry: nobody finds it any more. As the next one
    std::atomic<bool> blocked;  // cleared with the kernel lock held; the task itself looks without it
    bool mustGet;  // waits for a mutex that it has lost to passers-by often enough: it is the next owner
    int32_t deleteSafe;  // how many mutexes with kSemDeleteSafe it owns
    int32_t priority;
    int32_t urgency;  // the priority, or a more urgent one that it inherits
    int32_t outcome;  // of the last wait: 0 or the error
    int32_t taskLocks;  // given up for the time of a wait
    uint64_t deadline;  // of the wait, in target time
    Semaphore* waitsFor;
    Task* nextWaiter;
    Task* nextTask;
    jmp_buf* end;  // in the first frame of a spawned task
    sem_t wake;  // posted when the task is to look whether it is still blocked
    int32_t hostThread;
    uint32_t stackSize;  // as asked for
    uint32_t stackRoom;  // as it has
    char name[sizeof TaskInfo::name];
    TaskVariable variables[16];
};

extern constinit thread_local Task* gCurrentTask;
Task* AdoptCurrentThread();
// Not for the first time with the kernel lock held.
inline Task* CurrentTask() { return gCurrentTask ? gCurrentTask : AdoptCurrentThread(); }

struct KernelLock : std::unique_lock<std::mutex> {
    KernelLock() : unique_lock(s_mutex) {}
    static std::mutex s_mutex;
};

// All of these want the kernel lock held.
Task* FindTask(int32_t taskIdOrNone);  // null: there is none (any more)
// Waits until EndWait, or until the deadline. Gives the outcome, and the lock back. Does not return in a
// deleted task.
// deadline: in nanoseconds, as TargetTime; kNever: without a limit.
int32_t Wait(KernelLock& lock, Task* self, uint64_t deadline);
void EndIfDeleted(Task* self);  // then it gives the lock back and does not return
void EndWait(Task* task, int32_t err);  // Rouse it afterwards, best without the lock
void LeaveQueue(Task* task);
void UpdateUrgency(OrNull<Task*> task);  // after its priority has changed, or somebody no longer waits for it
void PassUrgencyToHost(const Task* task);
void GiveUpTaskLock(Task* self);

// With or without the kernel lock.
inline void Rouse(Task* task) { sem_post(&task->wake); }

// Without the kernel lock, after every wait.
inline void RegainTaskLock(Task* self)
{
    for (int32_t count = std::exchange(self->taskLocks, 0); count; --count)
        taskLock();
}

int32_t Fail(int32_t error);  // -1, with the error as the task's last one

// Time since the start, in nanoseconds, as the target sees it.
uint64_t TargetTime();
uint64_t DeadlineAfter(int32_t ticks);
// Until the task is roused, or until the deadline may have come.
void SleepUntil(Task* self, uint64_t deadline);

extern Task* gTasks;  // all that live, linked by nextTask
template <class Visit> void ForEachTask(Visit visit)  // visit(Task*)
{
    for (Task* task = gTasks; task; task = task->nextTask)
        visit(task);
}
