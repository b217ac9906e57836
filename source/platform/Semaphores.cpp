#include "platform/MutexWords.h"
#include "platform/Recorder.h"
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <sched.h>

// The state says who may go on without the kernel lock. A binary semaphore is kSemEmpty or kSemFull, a mutex
// is 0 or its owner's id. While the lowest bit is set, whoever gives has to wake a task, and needs the lock.
// That is so while tasks are queued, except that nobody needs to wake a second one for a mutex until the first
// has come and looked: meanwhile those that run take and give it without the lock.
constexpr uint32_t kQueued = 1;
constexpr uint32_t kFull = 2;

enum SemaphoreKind : int32_t { kDeleted, kBinary, kMutex };
constexpr int32_t kTryAgain = -1;  // outcome of a wait: the mutex was given, but to nobody in particular

struct Semaphore : MutexWords {
    SemaphoreKind kind;
    int32_t options;
    Task* waiters;  // in the order of their arrival
    Semaphore* nextFree;
    LockWord* word;  // not null: these are the waiters for a lock of one word, and its word is the state

    std::atomic<uint32_t>& State() { return word ? *word : state; }
    uint32_t State() const { return word ? *word : state; }
};

// Deleted semaphores keep their memory for new ones, so that a stale pointer finds kDeleted.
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
    semaphore->state = 0;  // nobody can take it without the lock
    semaphore->nextFree = gFreeSemaphores;
    gFreeSemaphores = semaphore;
    return 0;
}

// The owner that inherits from those who wait. One that doesn't know of them would keep what it inherits.
static Task* OwnerOf(const Semaphore* semaphore, uint32_t state)
{
    return semaphore->kind == kMutex && state & kQueued ? FindTask(state & ~kQueued) : nullptr;
}
static Task* OwnerOf(const Semaphore* semaphore) { return OwnerOf(semaphore, semaphore->State()); }

// An owner is at least as urgent as whoever waits for it, and so is the one that it waits for itself.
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

// From then on whoever gives needs the kernel lock. False when it became free meanwhile.
static bool AnnounceWaiter(Semaphore* semaphore)
{
    uint32_t state = semaphore->State();
    while (!IsFree(semaphore, state))
        if (semaphore->State().compare_exchange_weak(state, state | kQueued))
            return true;
    return false;
}

// So often a mutex may go to a passer-by after somebody was woken for it.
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

// Most mutexes are held for a moment only: looking again so often costs less than a thread switch. Once
// somebody waits, he has looked in vain already.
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

// Whoever gives a signal after he has deleted a task means others. The task sees the deletion once it has taken the signal.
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

// The next owner is woken while the mutex is already free for all: handing it over would make every
// passer-by wait for a thread switch. Whoever was woken in vain too often does get it handed over.
// Returns whom to rouse, or null.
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
        // Stored even when it is full: who takes it must see all that happened before this call.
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

// The waiters for a lock of one word stand in a record that is its own as long as there are any. It is linked by nextFree.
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

// False: look again.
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

// The word isn't touched after the last one who waits for it has been let go: he may delete it.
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
