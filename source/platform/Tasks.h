// The target's tasks: named threads with a priority from 0 (most urgent) to 255.
//
// Every thread that calls in here is a task; one that taskSpawn did not make is adopted at its first
// call. Ids are never used twice, so a stale id is refused and hits nobody else. Where a call takes a
// task id, 0 means the caller. Results are 0, or -1 with the reason in errnoGet().
#pragma once
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"
#include <cfenv>
#include <cstdint>
#include <functional>

// From 0, the most urgent, to 255.
using TaskPriority = int32_t;
// Of taskSpawn and taskIdSelf; 0: the caller.
using TaskId = int32_t;

constexpr int32_t kTaskFloatingPoint = 0x01000000;  // the option that every task of the engine asks for

// Starts entry on a new task and returns its id, -1 without one. Stacks have at least 256 KB, whatever
// size is asked for. The new task may run before this returns.
int32_t taskSpawn(OrNull<const char*> name, TaskPriority priority, int32_t unused, uint32_t stackSize,
                  std::function<int32_t()> entry);

// Ends a task. One that waits ends there and then; one that runs ends at its next wait, and until then
// it still uses what it used before. Nothing is unwound: what the task holds stays held, as on the
// target. It is spared while it owns a semaphore made with kSemDeleteSafe. Deleting oneself does not return.
// An adopted thread is refused.
int32_t taskDelete(TaskId task);

// Whether another thread than the caller's has called in here that taskSpawn did not make, such as one of an outside library.
bool OutsideThreadsRun();

int32_t taskIdSelf();
int32_t taskNameToId(const char* name);  // -1: nobody has that name
bool taskIsReady(TaskId task);           // false while it waits or sleeps, and when it has ended
int32_t taskPriorityGet(TaskId task, TaskPriority* priority);  // with what it inherits at the moment
int32_t taskPrioritySet(TaskId task, TaskPriority priority);
int32_t objNameSet(TaskId task, const char* name);

struct TaskInfo {
    char name[64];
    int32_t priority;
    uint32_t stackSize;
};
int32_t taskInfoGet(TaskId task, TaskInfo* info);

// Sleeps until the tick counter has moved on by that many ticks; 0 lets others run.
int32_t taskDelay(int32_t delayMs);

// Between the two no other task gets past its own taskLock. A wait gives the lock up and has it again
// when it returns, without a gap in which a semaphore could be given unseen: so a task may test a flag
// and take a semaphore in one step, if whoever sets the flag and gives the semaphore locks as well.
void taskLock();
void taskUnlock();

// Task variables: cells that hold another word in each task. The cell's address is only their name:
// read it with taskVarGet and write it with taskVarSet, never directly.
OUTSIDE_API int32_t taskVarAdd(void** cell);               // to the calling task, with the value null
OUTSIDE_API int32_t taskVarSet(void** cell, void* value);  // -1: the calling task doesn't have it
OUTSIDE_API void* taskVarGet(void** cell);                 // null without it

// The calling task's last error: the target's numbers, for example 0x8002 after a file was not found.
int32_t errnoGet();
void errnoSet(int32_t errorOrNone);

// The calling task's floating-point environment: machine state (bits 0x900 make exceptions trap) and
// the floating-point status and control register.
uint32_t vxMsrGet();
void vxMsrSet(uint32_t value);  // with bits 0x900 exceptions trap
uint32_t vxFpscrGet();
void vxFpscrSet(uint32_t value);

// How numbers and dates look to the C library is a setting of the process, which any outside library may change. A task that
// taskSpawn made, and a thread that calls this, goes by the plain ones for good, but for the scope of an OutsideCall.
void UsePlainLocale();

// Around calls of outside libraries. What they set for the thread ends with the call, such as how numbers are rounded, or that a
// division by zero ends the process.
class OutsideCall {
public:
    OutsideCall();
    ~OutsideCall();
    OutsideCall(const OutsideCall&) = delete;
    OutsideCall& operator=(const OutsideCall&) = delete;

private:
    void* const m_locale;
    fenv_t m_floats;
};
// The process ends soon, and who is inside such a call doesn't come back from it any more. Only the calling thread does.
void LeaveOutsideCalls();
