#include "platform/Console.h"
#include "platform/Recorder.h"
#include "platform/ThreadOwn.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <locale.h>
#include <memory>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

constexpr int32_t kUsualPriority = 100;
#ifdef __SANITIZE_ADDRESS__
constexpr uint32_t kSmallestStack = 512 << 10;  // builds with sanitizers have larger frames
#else
constexpr uint32_t kSmallestStack = 256 << 10;
#endif

static constexpr int32_t kMaxTasks = 4096;
static Task gTaskRecords[kMaxTasks];
Task* gTasks;
constinit thread_local Task* gCurrentTask = nullptr;
constinit thread_local uint32_t gCurrentTaskId = 0;
constinit std::mutex KernelLock::s_mutex;

int32_t Fail(int32_t error)
{
    errno = error;
    return -1;
}

int32_t errnoGet() { return errno; }
void errnoSet(int32_t errorOrNone) { errno = errorOrNone; }

// An id consists of the number of its record and how often that record was used. The lowest bit is free for
// the state word of mutexes.
constexpr int32_t SlotOf(int32_t id) { return id >> 1 & (kMaxTasks - 1); }

Task* FindTask(int32_t taskIdOrNone)
{
    Task* task = &gTaskRecords[SlotOf(taskIdOrNone)];
    return taskIdOrNone && task->id == taskIdOrNone && !task->ending ? task : nullptr;
}

static Task* NewTask(OrNull<const char*> name, int32_t priority, uint32_t stackSize)
{
    static int32_t serial = kMaxTasks;
    KernelLock lock;
    for (int32_t tried = 0; tried < kMaxTasks; ++tried) {
        serial = serial == INT32_MAX >> 1 ? kMaxTasks : serial + 1;
        Task* task = &gTaskRecords[serial & (kMaxTasks - 1)];
        if (task->id)
            continue;
        memset(static_cast<void*>(task), 0, sizeof *task);
        task->id = serial << 1;
        task->priority = task->urgency = priority;
        task->stackSize = stackSize;
        sem_init(&task->wake, 0, 0);
        snprintf(task->name, sizeof task->name, "%s", name ? name : "");
        task->nextTask = gTasks;
        gTasks = task;
        return task;
    }
    return nullptr;
}

static void FreeTask(Task* task)
{
    KernelLock lock;
    Task** link = &gTasks;
    while (*link != task)
        link = &(*link)->nextTask;
    *link = task->nextTask;
    task->id = 0;
}

static constinit thread_local ThreadEnd* gLatestEnd = nullptr;

// Ends the task when its thread ends. Other destructors of the thread may still wait, so it remains a task
// until they are done.
static void EndThread(void*)
{
    while (ThreadEnd* const end = gLatestEnd) {
        gLatestEnd = end->earlier;
        end->proc();
        end->proc = nullptr;
    }
    if (Task* const task = gCurrentTask)
        FreeTask(task);
    gCurrentTask = nullptr;
    gCurrentTaskId = 0;
}

static void CallEndThread()
{
    static const pthread_key_t ending = [] {
        pthread_key_t key;
        pthread_key_create(&key, EndThread);
        return key;
    }();
    pthread_setspecific(ending, &gLatestEnd);  // any value but null
}

void AtThreadEnd(ThreadEnd* endToKeep, void (*proc)())
{
    *endToKeep = {proc, gLatestEnd};
    gLatestEnd = endToKeep;
    CallEndThread();
}

static void BecomeCurrent(Task* task)
{
    (void)ThreadOwn<RoomForCrash>();
    gCurrentTask = task;
    gCurrentTaskId = uint32_t(task->id);
    CallEndThread();
    KernelLock lock;
    task->hostThread = gettid();
    if (task->spawned)
        PassUrgencyToHost(task);
}

static void RecordBirth(const Task* task)
{
    RecordTaskInfo(task);
    if (Records(kStateEvents))
        RecordEvent(kEventTaskCreated, {0, 0, 0, uint32_t(task->priority), uint32_t(task->id)});
}

Task* AdoptCurrentThread()
{
    Task* task = NewTask("tAdopted", kUsualPriority, kSmallestStack);
    if (!task)
        abort();
    BecomeCurrent(task);
    RecordBirth(task);
    return task;
}

struct TaskStart {
    Task* task;
    std::function<int32_t()> entry;
};

static void* RunTask(void* argument)
{
    std::unique_ptr<TaskStart> start(static_cast<TaskStart*>(argument));
    Task* self = start->task;
    jmp_buf end;
    self->end = &end;
    BecomeCurrent(self);
    UsePlainLocale();
    if (!setjmp(end))
        start->entry();
    if (Records(kStateEvents))
        RecordEvent(kEventTaskDestroyed, {0, uint32_t(self->id)});
    KernelLock lock;
    self->ending = true;
    ++self->deleteSafe;  // destructors of the thread may still wait, and the task can't be deleted from here on
    return nullptr;
}

// Returns the size of the stack. It is as large as in the machine's other programs, since outside libraries
// rely on that. With hundreds of tasks there is no room for it, and later tasks get only what the engine
// itself needs.
static uint32_t RoomForStack(uint32_t wanted)
{
    static constexpr uint32_t kMost = 8 << 20, kAll = 768 << 20;
    static const uint32_t usual = [] {
        pthread_attr_t attributes;
        size_t size = 0;
        pthread_attr_init(&attributes);
        pthread_attr_getstacksize(&attributes, &size);
        pthread_attr_destroy(&attributes);
        return uint32_t(std::min(size, size_t(kMost)));
    }();
    uint64_t taken = 0;
    KernelLock lock;
    ForEachTask([&](const Task* task) { taken += task->stackRoom; });
    return std::max({wanted, kSmallestStack, taken + usual <= kAll ? usual : 0});
}

int32_t taskSpawn(OrNull<const char*> name, TaskPriority priority, int32_t, uint32_t stackSize, std::function<int32_t()> entry)
{
    const uint32_t room = RoomForStack(stackSize);
    Task* task = NewTask(name, priority, stackSize);
    if (!task)
        return Fail(0x8000 + EAGAIN);
    task->spawned = true;
    task->stackRoom = room;
    const int32_t id = task->id;
    RecordBirth(task);
    auto start = std::make_unique<TaskStart>(task, std::move(entry));
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    pthread_attr_setstacksize(&attributes, room);
    pthread_t thread;
    int error = pthread_create(&thread, &attributes, RunTask, start.get());
    pthread_attr_destroy(&attributes);
    if (error) {
        FreeTask(task);
        return Fail(0x8000 + error);
    }
    start.release();
    return id;
}

// Call with the kernel lock held; it is released.
[[noreturn]] static void EndCurrentTask(Task* self)
{
    LeaveQueue(self);
    self->blocked = false;
    KernelLock::s_mutex.unlock();
    longjmp(*self->end, 1);
}

void EndIfDeleted(Task* self)
{
    if (self->ending && self->spawned && !self->deleteSafe)
        EndCurrentTask(self);
}

// Looks up a task id given by a caller, and holds the kernel lock while the task is used.
struct LockedTask {
    int32_t self = CurrentTask()->id;  // before the lock: the caller may have to be adopted
    KernelLock lock;
    Task* task;
    explicit LockedTask(int32_t id) : task(FindTask(id ? id : self)) {}
};

int32_t taskDelete(int32_t id)
{
    LockedTask locked(id);
    Task* task = locked.task;
    if (!task || !task->spawned)
        return Fail(kObjIdError);
    task->ending = true;
    if (task == gCurrentTask)
        EndCurrentTask(task);
    if (task->blocked && !task->deleteSafe) {
        LeaveQueue(task);  // at once, so that signals given from now on reach other tasks
        task->deadline = kNever;
        Rouse(task);
    }
    return 0;
}

int32_t Wait(KernelLock& lock, Task* self, uint64_t deadline)
{
    if (Records(kStateEvents))
        RecordEvent(kEventTaskSleeps, {0});
    self->deadline = deadline;
    self->blocked = true;
    GiveUpTaskLock(self);
    while (self->blocked) {
        EndIfDeleted(self);
        if (deadline != kNever && TargetTime() >= deadline) {
            EndWait(self, kObjTimeout);
            break;
        }
        lock.unlock();
        SleepUntil(self, deadline);
        if (self->blocked)
            lock.lock();
    }
    if (lock.owns_lock())
        lock.unlock();
    if (Records(kSwitchEvents))
        RecordSwitch();
    return self->outcome;
}

void EndWait(Task* task, int32_t err)
{
    LeaveQueue(task);
    task->outcome = err;
    task->blocked = false;
}

int32_t taskDelay(int32_t delayMs)
{
    Task* self = CurrentTask();
    if (delayMs <= 0) {
        sched_yield();
        KernelLock lock;
        EndIfDeleted(self);
        return 0;
    }
    uint64_t deadline = DeadlineAfter(delayMs);
    KernelLock lock;
    Wait(lock, self, deadline);
    RegainTaskLock(self);
    return 0;
}

int32_t taskIdSelf() { return CurrentTask()->id; }

bool OutsideThreadsRun()
{
    const Task* const self = CurrentTask();
    KernelLock lock;
    bool found = false;
    ForEachTask([&](const Task* task) { found |= !task->spawned && task != self; });
    return found;
}

int32_t taskNameToId(const char* name)
{
    KernelLock lock;
    int32_t id = 0;
    ForEachTask([&](Task* task) {
        if (!id && !task->ending && !strcmp(task->name, name))
            id = task->id;
    });
    return id ? id : Fail(kObjIdError);
}

bool taskIsReady(int32_t id)
{
    LockedTask locked(id);
    Task* task = locked.task;
    return task && !task->blocked;
}

int32_t taskPriorityGet(int32_t id, TaskPriority* priority)
{
    LockedTask locked(id);
    Task* task = locked.task;
    if (!task)
        return Fail(kObjIdError);
    *priority = task->urgency;
    return 0;
}

int32_t taskPrioritySet(int32_t id, TaskPriority priority)
{
    LockedTask locked(id);
    Task* task = locked.task;
    if (!task)
        return Fail(kObjIdError);
    if (priority < 0 || priority > 255)
        return Fail(0x8000 + EINVAL);
    if (Records(kStateEvents))
        RecordEvent(kEventPrioritySet, {uint32_t(task->priority), uint32_t(priority), uint32_t(task->id)});
    task->priority = priority;
    UpdateUrgency(task);
    return 0;
}

int32_t objNameSet(int32_t id, const char* name)
{
    LockedTask locked(id);
    Task* task = locked.task;
    if (!task)
        return Fail(kObjIdError);
    snprintf(task->name, sizeof task->name, "%s", name);
    RecordTaskInfo(task);
    if (Records(kStateEvents))
        RecordTaskRenamed(task);
    return 0;
}

int32_t taskInfoGet(int32_t id, TaskInfo* info)
{
    LockedTask locked(id);
    Task* task = locked.task;
    if (!task)
        return Fail(kObjIdError);
    memcpy(info->name, task->name, sizeof info->name);
    info->priority = task->urgency;
    info->stackSize = task->stackSize;
    return 0;
}

// Task priorities are nice values, not real-time scheduling: a program that never waits must not block a
// development machine. If threads may be slowed down but not sped up again, all priorities stay unchanged.
struct HostPriorities {
    id_t self = id_t(gettid());
    int usual = getpriority(PRIO_PROCESS, self);
    bool taken = setpriority(PRIO_PROCESS, self, usual - 1) == 0 && setpriority(PRIO_PROCESS, self, usual) == 0;
};

void PassUrgencyToHost(const Task* task)
{
    static constexpr int32_t kPrioritiesPerNiceValue = 8;
    int error = errno;
    static const HostPriorities host;
    if (host.taken && task->hostThread)
        setpriority(PRIO_PROCESS, task->hostThread,
                    host.usual + (task->urgency - kUsualPriority) / kPrioritiesPerNiceValue);
    errno = error;
}

static TaskVariable* FindVariable(OrNull<void**> cell)
{
    for (TaskVariable& variable : CurrentTask()->variables)
        if (variable.cell == cell)
            return &variable;
    return nullptr;
}

int32_t taskVarAdd(void** cell)
{
    if (FindVariable(cell))
        return 0;
    TaskVariable* free = FindVariable(nullptr);
    if (!free)
        return Fail(0x8000 + ENOMEM);
    *free = {cell, nullptr};
    return 0;
}

int32_t taskVarSet(void** cell, void* value)
{
    TaskVariable* variable = FindVariable(cell);
    if (!variable)
        return Fail(0x8000 + EINVAL);
    variable->value = value;
    return 0;
}

void* taskVarGet(void** cell)
{
    TaskVariable* variable = FindVariable(cell);
    return variable ? variable->value : nullptr;
}

// Programs may change only these two bits of the machine state. The host keeps them as one mode.
constexpr uint32_t kTrapBit0 = 0x800, kTrapBit1 = 0x100;

uint32_t vxMsrGet()
{
    unsigned mode = 0;  // 0 if the system can't tell: exceptions never trap
    int error = errno;
    if (prctl(PR_GET_FPEXC, &mode) != 0)
        mode = 0;
    errno = error;
    return (mode & PR_FP_EXC_ASYNC ? kTrapBit0 : 0) | (mode & PR_FP_EXC_NONRECOV ? kTrapBit1 : 0);
}

void vxMsrSet(uint32_t value)
{
    int error = errno;
    prctl(PR_SET_FPEXC, (value & kTrapBit0 ? PR_FP_EXC_ASYNC : 0) | (value & kTrapBit1 ? PR_FP_EXC_NONRECOV : 0));
    errno = error;
}

union FpscrImage {
    double asDouble;
    uint32_t words[2];
};

uint32_t vxFpscrGet()
{
    FpscrImage image;
    asm volatile("mffs %0" : "=f"(image.asDouble));
    return image.words[1];
}

void vxFpscrSet(uint32_t value)
{
    FpscrImage image;
    image.words[0] = 0;
    image.words[1] = value;
    asm volatile("mtfsf 0xff, %0" : : "f"(image.asDouble));
}

void UsePlainLocale()
{
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    uselocale(plain);
}

// Clears the floating-point exceptions that programs have raised, such as a division by zero. They would
// otherwise end the process as soon as a library lets them trap.
OutsideCall::OutsideCall() : m_locale(uselocale(LC_GLOBAL_LOCALE)) { feholdexcept(&m_floats); }
static constinit std::atomic<int32_t> gOnlyReturning = 0;  // id of the only task that may return from outside calls; 0 if all may
void LeaveOutsideCalls() { gOnlyReturning = taskIdSelf(); }

OutsideCall::~OutsideCall()
{
    fesetenv(&m_floats);
    uselocale(static_cast<locale_t>(m_locale));
    if (const int32_t only = gOnlyReturning.load(std::memory_order_relaxed)) [[unlikely]]
        while (only != taskIdSelf())
            taskDelay(INT32_MAX);
}
