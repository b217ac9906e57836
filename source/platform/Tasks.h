// The target's tasks: named threads with a priority from 0 (most urgent) to 255.
//
// Every thread that calls these functions is a task; a thread that taskSpawn didn't make becomes one with its
// first call. Ids are never used twice: a stale id is refused and can't affect another task. Task id 0 means the
// calling task. Functions return 0, or -1 with the reason in errnoGet().
#pragma once
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"
#include <cfenv>
#include <cstdint>
#include <functional>

// From 0, the most urgent, to 255.
using TaskPriority = int32_t;

constexpr int32_t kTaskFloatingPoint = 0x01000000;  // option that every task of the engine asks for

// Starts `entry` on a new task. Returns the task's id, or -1 on failure. Stacks have at least 256 KB, even if
// stackSize is smaller. The new task may run before this function returns.
int32_t taskSpawn(OrNull<const char*> name, TaskPriority priority, int32_t unused, uint32_t stackSize,
                  std::function<int32_t()> entry);

// Ends a task. A waiting task ends at once; a running one ends at its next wait, and until then goes on using its
// data. Its stack isn't unwound: locks and memory that the task holds are never released, as on the target. A task
// isn't ended while it owns a semaphore made with kSemDeleteSafe. A task that deletes itself doesn't return from
// the call. Fails for threads that taskSpawn didn't make.
int32_t taskDelete(int32_t task);

// True if a thread other than the caller's has called these functions and wasn't made by taskSpawn: for example a
// thread of an outside library.
bool OutsideThreadsRun();

int32_t taskIdSelf();
int32_t taskNameToId(const char* name);  // returns -1 if no task has that name
// In these functions, task 0 is the calling one.
bool taskIsReady(int32_t task);           // false while the task waits or sleeps, and after its end
int32_t taskPriorityGet(int32_t task, TaskPriority* priority);  // includes a priority that the task inherits at the moment
int32_t taskPrioritySet(int32_t task, TaskPriority priority);
int32_t objNameSet(int32_t task, const char* name);

struct TaskInfo {
    char name[64];
    int32_t priority;
    uint32_t stackSize;
};
int32_t taskInfoGet(int32_t task, TaskInfo* info);

// Sleeps for that many ticks. 0 lets other tasks run.
int32_t taskDelay(int32_t delayMs);

// One lock for all tasks: while a task holds it, taskLock blocks the others. A task that waits gives up the lock, and
// holds it again when the wait returns. So a task can test a flag and then wait for a semaphore without missing it,
// if the code that sets the flag and gives the semaphore also holds the lock.
void taskLock();
void taskUnlock();

// Task variables: cells with a separate value for each task. The cell's address only serves as a name: use
// taskVarGet and taskVarSet, and never read or write the cell directly.
CPP_API int32_t taskVarAdd(void** cell);               // adds the variable to the calling task, with the value null
CPP_API int32_t taskVarSet(void** cell, void* value);  // returns -1 if the calling task doesn't have the variable
CPP_API void* taskVarGet(void** cell);                 // returns null if the calling task doesn't have the variable

// Last error of the calling task, with the target's numbers: for example 0x8002 after a file was not found.
int32_t errnoGet();
void errnoSet(int32_t errorOrNone);

// Floating-point environment of the calling task: the machine state, and the floating-point status and control
// register.
uint32_t vxMsrGet();
void vxMsrSet(uint32_t value);  // bits 0x900 make floating-point exceptions trap
uint32_t vxFpscrGet();
void vxFpscrSet(uint32_t value);

// Makes the calling thread use the plain C locale for numbers and dates for good. The locale is otherwise a
// setting of the process, which any outside library may change. Tasks made by taskSpawn call this by themselves.
// An OutsideCall suspends it.
void UsePlainLocale();

// Put one around each call of an outside library. When it ends, it restores what the library has changed for the
// thread, such as how numbers are rounded, or that a division by zero ends the process.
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
// Call when the process is about to end. Threads inside an OutsideCall never return from it afterwards, except the
// calling thread.
void LeaveOutsideCalls();
