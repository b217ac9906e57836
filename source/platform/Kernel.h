// Internals shared by tasks, semaphores and clocks.
//
// The kernel lock protects the state of all tasks and all queues of waiting tasks. It is only taken when a task
// must wait or be woken: a free semaphore is taken and given by one atomic operation on its own state.
//
// Don't use operator new while holding the lock, because the engine's own version of it takes a semaphore.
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
    int32_t id;  // 0 if the record is free
    bool spawned;
    // Deleted or finished, so FindTask ignores it. Changed with the kernel lock held; the task itself reads it
    // without the lock.
    std::atomic<bool> ending;
    std::atomic<bool> blocked;  // changed and read like `ending`
    bool mustGet;  // waits for a mutex that other tasks took first too often: it will be the next owner
    int32_t deleteSafe;  // number of mutexes with kSemDeleteSafe that it owns
    int32_t priority;
    int32_t urgency;  // the priority, or a more urgent one inherited from a waiting task
    int32_t outcome;  // result of the last wait: 0 or an error
    int32_t taskLocks;  // number of task locks released during a wait
    uint64_t deadline;  // end of the wait, in target time
    Semaphore* waitsFor;
    Task* nextWaiter;
    Task* nextTask;
    jmp_buf* end;  // set in the first frame of a task made by taskSpawn
    sem_t wake;  // posted when the task must check whether it is still blocked
    int32_t hostThread;
    uint32_t stackSize;  // size asked for
    uint32_t stackRoom;  // real size
    char name[sizeof TaskInfo::name];
    TaskVariable variables[16];
};

extern constinit thread_local Task* gCurrentTask;
Task* AdoptCurrentThread();
// The thread's first call makes its task record; don't make that call with the kernel lock held.
inline Task* CurrentTask() { return gCurrentTask ? gCurrentTask : AdoptCurrentThread(); }

struct KernelLock : std::unique_lock<std::mutex> {
    KernelLock() : unique_lock(s_mutex) {}
    static std::mutex s_mutex;
};

// Call these functions with the kernel lock held.
Task* FindTask(int32_t taskIdOrNone);  // null if there is none
// Waits until EndWait is called or the deadline has come. Returns the result, and holds the lock again. Doesn't
// return if the task is deleted. deadline is in nanoseconds, as TargetTime; kNever waits without limit.
int32_t Wait(KernelLock& lock, Task* self, uint64_t deadline);
void EndIfDeleted(Task* self);  // for a deleted task: releases the lock and doesn't return
void EndWait(Task* task, int32_t err);  // call Rouse afterwards, preferably without the lock
void LeaveQueue(Task* task);
void UpdateUrgency(OrNull<Task*> task);  // call after its priority has changed, or a task has stopped waiting for it
void PassUrgencyToHost(const Task* task);
void GiveUpTaskLock(Task* self);

// May be called with or without the kernel lock.
inline void Rouse(Task* task) { sem_post(&task->wake); }

// Call after each wait, without the kernel lock.
inline void RegainTaskLock(Task* self)
{
    for (int32_t count = std::exchange(self->taskLocks, 0); count; --count)
        taskLock();
}

int32_t Fail(int32_t error);  // stores the error for errnoGet, and returns -1

// Time since the start in nanoseconds, on the target's clock.
uint64_t TargetTime();
uint64_t DeadlineAfter(int32_t ticks);
// Returns when the task is roused, or possibly when the deadline has come.
void SleepUntil(Task* self, uint64_t deadline);

extern Task* gTasks;  // all existing tasks, linked by nextTask
template <class Visit> void ForEachTask(Visit visit)  // visit(Task*)
{
    for (Task* task = gTasks; task; task = task->nextTask)
        visit(task);
}
