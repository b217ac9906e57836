#include "platform/MutexWords.h"
#include "platform/Recorder.h"
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <sched.h>

// The state says whether a task may continue without the kernel lock. It is kSemEmpty or kSemFull for a
// binary semaphore, and 0 or the owner's id for a mutex. While the lowest bit is set, a task that gives the
// semaphore has to wake a waiter, and needs the lock for that. The bit is set while tasks are queued, with
// one exception: after a mutex has woken a waiter, no second one needs to be woken until the first has run
// and checked. Until then running tasks take and give the mutex without the lock.
constexpr uint32_t kQueued = 1;
constexpr uint32_t kFull = 2;

enum SemaphoreKind : int32_t { kDeleted, kBinary, kMutex };
constexpr int32_t kTryAgain = -1;  // result of a wait: the mutex was released, but not handed to this task

struct Semaphore : MutexWords {
    SemaphoreKind kind;
    int32_t options;
    Task* waiters;  // in the order of arrival
    Semaphore* nextFree;
    LockWord* word;  // if not null, the waiters wait for this one-word lock, and its word is the state

    std::atomic<uint32_t>& State() { return word ? *word : state; }
    uint32_t State() const { return word ? *word : state; }
};

// Deleted semaphores keep their memory for new ones, so a stale pointer finds kDeleted there.
static Semaphore* gFreeSemaphores;

static Semaphore gTaskLock{{0, 0}, kMutex, kSemQueuePriority | kSemInversionSafe, nullptr, nullptr, nullptr};

MutexWords& WordsOf(SEM_ID mutex) { return *mutex; }

static SEM_ID NewSemaphore(SemaphoreKind kind, int32_t options, uint32_t state)
{
    KernelLock lock;
    Semaphore* semaphore = gFreeSemaphores;
    if (semaphore)
        gFreeSemaphores = semaphore->nextFree;
    else if (!(semaphore = static_cast<Semaphore*>(calloc(1, sizeof(Semaphore))))) {
        errno = 0x8000 + ENOMEM;
        return nullptr;
    }
    semaphore->options = options;
    semaphore->state = state;
    semaphore->depth = 0;
    semaphore->kind = kind;
    return semaphore;
}

SEM_ID semBCreate(int32_t options, int32_t state) { return NewSemaphore(kBinary, options, state == kSemFull ? kFull : 0); }
SEM_ID semMCreate(int32_t options) { return NewSemaphore(kMutex, options, 0); }

static void WakeAll(Semaphore* semaphore, int32_t outcome)
{
    while (Task* waiter = semaphore->waiters) {
        EndWait(waiter, outcome);
        Rouse(waiter);
    }
}

int32_t semDelete(SEM_ID semaphore)
{
    KernelLock lock;
    if (!semaphore || semaphore->kind == kDeleted)
        return Fail(kObjIdError);
    WakeAll(semaphore, kObjDeleted);
    semaphore->kind = kDeleted;
    semaphore->state = 0;  // from now on no task can take it without the lock
    semaphore->nextFree = gFreeSemaphores;
    gFreeSemaphores = semaphore;
    return 0;
}

// Returns the owner that inherits the priority of the waiters. Null if the owner doesn't know of them, since
// it would then never give that priority back.
static Task* OwnerOf(const Semaphore* semaphore, uint32_t state)
{
    return semaphore->kind == kMutex && state & kQueued ? FindTask(state & ~kQueued) : nullptr;
}
static Task* OwnerOf(const Semaphore* semaphore) { return OwnerOf(semaphore, semaphore->State()); }

// Raises the owner to at least the urgency of its most urgent waiter, and likewise the owner of any mutex for
// which that owner waits.
static void Inherit(OrNull<Task*> owner, const Semaphore* mutex, int32_t urgency)
{
    while (owner && mutex->options & kSemInversionSafe && urgency < owner->urgency) {
        owner->urgency = urgency;
        PassUrgencyToHost(owner);
        mutex = owner->waitsFor;
        owner = mutex ? OwnerOf(mutex) : nullptr;
    }
}

static void InheritFromWaiters(OrNull<Task*> owner, const Semaphore* mutex)
{
    for (Task* waiter = mutex->waiters; waiter; waiter = waiter->nextWaiter)
        Inherit(owner, mutex, waiter->urgency);
}

void UpdateUrgency(OrNull<Task*> task)
{
    while (task) {
        int32_t urgency = task->priority;
        ForEachTask([&](Task* waiter) {
            const Semaphore* mutex = waiter->waitsFor;
            if (mutex && mutex->options & kSemInversionSafe && waiter->urgency < urgency && OwnerOf(mutex) == task)
                urgency = waiter->urgency;
        });
        if (urgency == task->urgency)
            return;
        task->urgency = urgency;
        PassUrgencyToHost(task);
        task = task->waitsFor ? OwnerOf(task->waitsFor) : nullptr;
    }
}

static void StopInheriting(OrNull<Task*> owner)
{
    if (owner && owner->urgency != owner->priority)
        UpdateUrgency(owner);
}

static void RecordUse(EventId event, const Semaphore* semaphore)
{
    if (Records(kObjectEvents))
        RecordEvent(event, {uint32_t(uintptr_t(semaphore)), 0, 0});
}

static void JoinQueue(Task* task, Semaphore* semaphore)
{
    RecordUse(kEventSemaphoreTaken, semaphore);
    Task** link = &semaphore->waiters;
    while (*link)
        link = &(*link)->nextWaiter;
    *link = task;
    task->nextWaiter = nullptr;
    task->waitsFor = semaphore;
    InheritFromWaiters(OwnerOf(semaphore), semaphore);
}

void LeaveQueue(Task* task)
{
    Semaphore* semaphore = task->waitsFor;
    if (!semaphore)
        return;
    Task** link = &semaphore->waiters;
    while (*link != task)
        link = &(*link)->nextWaiter;
    *link = task->nextWaiter;
    task->waitsFor = nullptr;
    uint32_t state = semaphore->waiters ? semaphore->State().load() : semaphore->State().fetch_and(~kQueued);
    StopInheriting(OwnerOf(semaphore, state));
}

static Task* NextWaiter(const Semaphore* semaphore)
{
    Task* next = semaphore->waiters;
    for (Task* waiter = next; waiter; waiter = waiter->nextWaiter) {
        if (waiter->mustGet)
            return waiter;
        if (semaphore->options & kSemQueuePriority && waiter->urgency < next->urgency)
            next = waiter;
    }
    return next;
}

static bool IsFree(const Semaphore* semaphore, uint32_t state)
{
    return state == (semaphore->kind == kMutex ? 0 : kFull);
}

static void NoteOwner(Semaphore* mutex, Task* owner)
{
    if (mutex->options & kSemDeleteSafe)
        ++owner->deleteSafe;
}

static bool TakeIfFree(Semaphore* semaphore, Task* self)
{
    uint32_t state = semaphore->State();
    while (IsFree(semaphore, state)) {
        uint32_t taken = semaphore->kind == kMutex ? self->id | (semaphore->waiters ? kQueued : 0) : 0;
        if (!semaphore->State().compare_exchange_weak(state, taken))
            continue;
        if (semaphore->kind == kMutex) {
            NoteOwner(semaphore, self);
            InheritFromWaiters(self, semaphore);
        }
        return true;
    }
    return false;
}

// Sets the bit that makes tasks take the kernel lock to give the semaphore. Returns false if it became free
// meanwhile.
static bool AnnounceWaiter(Semaphore* semaphore)
{
    uint32_t state = semaphore->State();
    while (!IsFree(semaphore, state))
        if (semaphore->State().compare_exchange_weak(state, state | kQueued))
            return true;
    return false;
}

// How often other tasks may take the mutex after a waiter was woken for it.
constexpr int kPatience = 8;

static int32_t TakeOrWait(Semaphore* semaphore, Task* self, int32_t ticks)
{
    uint64_t deadline = ticks == kNoWait ? 0 : DeadlineAfter(ticks);
    for (int losses = 0;; ++losses) {
        KernelLock lock;
        if (!semaphore || semaphore->kind == kDeleted)
            return losses ? kObjDeleted : kObjIdError;
        if (semaphore->kind == kBinary)
            EndIfDeleted(self);
        if (TakeIfFree(semaphore, self))
            return 0;
        if (ticks == kNoWait)
            return kObjUnavailable;
        if (!AnnounceWaiter(semaphore))
            continue;
        self->mustGet = losses > kPatience;
        JoinQueue(self, semaphore);
        int32_t outcome = Wait(lock, self, deadline);
        if (outcome != kTryAgain)
            return outcome;
    }
}

static int32_t TakeSlowly(Semaphore* semaphore, Task* self, int32_t ticks)
{
    int32_t error = TakeOrWait(semaphore, self, ticks);
    RegainTaskLock(self);
    return error ? Fail(error) : 0;
}

// How often a task checks the mutex before it waits. Most mutexes are held only for a moment, so checking
// costs less than a thread switch. If another task is already waiting, checking has failed before.
constexpr int kLooks = 500;

static bool TakeMutexAtOnce(Semaphore* mutex, Task* self, int looks)
{
    uint32_t state;
    do {
        state = mutex->state.load(std::memory_order_relaxed);
        if (!state && mutex->state.compare_exchange_strong(state, self->id, std::memory_order_relaxed)) {
            std::atomic_thread_fence(std::memory_order_acquire);  // far cheaper than an acquiring exchange
            NoteOwner(mutex, self);
            return true;
        }
        if ((state & ~kQueued) == uint32_t(self->id)) {
            ++mutex->depth;
            return true;
        }
    } while (!(state & kQueued) && --looks > 0);
    return false;
}

static int32_t GiveSignal(Semaphore* semaphore);

static bool TakeSignalAtOnce(Semaphore* semaphore)
{
    uint32_t state = kFull;
    const bool taken = semaphore->state.compare_exchange_strong(state, 0, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
    return taken;
}

// Passes the signal on if this task was deleted while it waited: a signal given after the deletion was meant
// for other tasks. The task notices its deletion once it has taken the signal.
static void PassOnIfDeleted(Semaphore* semaphore, Task* self)
{
    if (!self->ending.load(std::memory_order_relaxed) || !self->spawned || self->deleteSafe) [[likely]]
        return;
    (void)GiveSignal(semaphore);
    KernelLock lock;
    EndIfDeleted(self);
}

int32_t semTake(SEM_ID semaphore, int32_t ticks)
{
    Task* self = CurrentTask();
    if (!semaphore)
        return Fail(kObjIdError);
    if (semaphore->kind == kMutex)
        return TakeMutexAtOnce(semaphore, self, ticks == kNoWait ? 1 : kLooks) ? 0 : TakeSlowly(semaphore, self, ticks);
    if (!TakeSignalAtOnce(semaphore))
        return TakeSlowly(semaphore, self, ticks);
    PassOnIfDeleted(semaphore, self);
    return 0;
}

// Releases the mutex and wakes the next owner while any task may take it: handing it over would make every
// other task wait for a thread switch. A waiter that was woken in vain too often does get it handed over.
// Returns the task to wake, or null.
static Task* ReleaseMutex(Semaphore* mutex, OrNull<Task*> self)
{
    Task* next = NextWaiter(mutex);
    if (next && next->mustGet) {
        mutex->State() = next->id | kQueued;
        NoteOwner(mutex, next);
        EndWait(next, 0);
        InheritFromWaiters(next, mutex);
    } else {
        mutex->State() = 0;
        if (next)
            EndWait(next, kTryAgain);
    }
    StopInheriting(self);
    return next;
}

static int32_t GiveMutex(Semaphore* mutex, Task* self)
{
    uint32_t state = mutex->state.load(std::memory_order_relaxed);
    if ((state & ~kQueued) != uint32_t(self->id))
        return Fail(kObjIdError);
    if (mutex->depth) {
        --mutex->depth;
        return 0;
    }
    if (mutex->options & kSemDeleteSafe)
        --self->deleteSafe;
    state = self->id;
    if (!mutex->state.compare_exchange_strong(state, 0, std::memory_order_release)) {
        KernelLock lock;
        RecordUse(kEventSemaphoreGiven, mutex);
        Task* next = ReleaseMutex(mutex, self);
        lock.unlock();
        if (next)
            Rouse(next);
    }
    return 0;
}

static int32_t GiveSignal(Semaphore* semaphore)
{
    uint32_t state = semaphore->state.load(std::memory_order_relaxed);
    while (!(state & kQueued))
        // Store even if the semaphore is full: the task that takes it must see all writes made before this
        // call.
        if (semaphore->state.compare_exchange_weak(state, kFull, std::memory_order_release))
            return 0;
    KernelLock lock;
    RecordUse(kEventSemaphoreGiven, semaphore);
    Task* next = NextWaiter(semaphore);
    if (!next) {
        semaphore->state = kFull;
        return 0;
    }
    EndWait(next, 0);
    lock.unlock();
    Rouse(next);
    return 0;
}

int32_t semGive(SEM_ID semaphore)
{
    Task* self = CurrentTask();
    if (!semaphore || semaphore->kind == kDeleted)
        return Fail(kObjIdError);
    return semaphore->kind == kMutex ? GiveMutex(semaphore, self) : GiveSignal(semaphore);
}

int32_t semFlush(SEM_ID binarySemaphore)
{
    KernelLock lock;
    if (!binarySemaphore || binarySemaphore->kind != kBinary)
        return Fail(kObjIdError);
    WakeAll(binarySemaphore, 0);
    return 0;
}

void taskLock() { semTake(&gTaskLock, kWaitForever); }
void taskUnlock() { semGive(&gTaskLock); }

void GiveUpTaskLock(Task* self)
{
    if ((gTaskLock.state & ~kQueued) != uint32_t(self->id))
        return;
    self->taskLocks = std::exchange(gTaskLock.depth, 0) + 1;
    if (Task* next = ReleaseMutex(&gTaskLock, self))
        Rouse(next);
}

// Records for the waiters of one-word locks. A lock has a record only while tasks wait for it. They are
// linked by nextFree.
static Semaphore* gWordQueues;

template <class Test> static Semaphore* FindWordQueue(Test test)
{
    Semaphore* queue = gWordQueues;
    while (queue && !test(queue))
        queue = queue->nextFree;
    return queue;
}

static Semaphore* QueueOf(const LockWord& word)
{
    return FindWordQueue([&](const Semaphore* queue) { return queue->waiters && queue->word == &word; });
}

static Semaphore* NewQueueOf(LockWord& word)
{
    Semaphore* queue = FindWordQueue([](const Semaphore* queue) { return !queue->waiters; });
    if (!queue) {
        queue = static_cast<Semaphore*>(calloc(1, sizeof(Semaphore)));
        if (!queue)
            return nullptr;
        queue->kind = kMutex;
        queue->options = kSemQueuePriority | kSemInversionSafe;
        queue->nextFree = std::exchange(gWordQueues, queue);
    }
    queue->word = &word;
    return queue;
}

static bool TakeWordAtOnce(LockWord& word, const Task* self)
{
    for (int looks = kLooks; looks > 0; --looks) {
        uint32_t state = word.load(std::memory_order_relaxed);
        if (!state && word.compare_exchange_strong(state, uint32_t(self->id), std::memory_order_acquire))
            return true;
        if (state & kQueued)
            return false;
    }
    return false;
}

// Takes the lock or waits for it. Returns false if the caller has to try again.
static bool TakeWordOrWait(LockWord& word, Task* self, bool mustGet)
{
    KernelLock lock;
    Semaphore* queue = QueueOf(word);
    if (!queue && !(queue = NewQueueOf(word))) {
        lock.unlock();
        sched_yield();
        return false;
    }
    if (TakeIfFree(queue, self))
        return true;
    if (!AnnounceWaiter(queue))
        return false;
    self->mustGet = mustGet;
    ++self->deleteSafe;
    JoinQueue(self, queue);
    const int32_t outcome = Wait(lock, self, kNever);
    --self->deleteSafe;
    return outcome != kTryAgain;
}

void TakeWordSlowly(LockWord& word)
{
    const int error = errno;
    Task* const self = CurrentTask();
    if (!TakeWordAtOnce(word, self)) {
        for (int losses = 0; !TakeWordOrWait(word, self, losses > kPatience);)
            ++losses;
        RegainTaskLock(self);
    }
    errno = error;
}

// Doesn't touch the word after the last waiter was released, since that task may delete it.
void GiveWordSlowly(LockWord& word)
{
    KernelLock lock;
    Semaphore* const queue = QueueOf(word);
    Task* const next = queue ? ReleaseMutex(queue, gCurrentTask) : nullptr;
    if (!queue)
        word = 0;
    lock.unlock();
    if (next)
        Rouse(next);
}
