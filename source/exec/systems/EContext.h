// The execution context: what one thread of an execution system is running at present. Variables
// that hold a context are called runner.
#pragma once
#include "core/Types.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "exec/systems/QElement.h"
#include "exec/systems/Shared.h"
#include <cstddef>

// Index of an execution system: kUISystem, 1 to 25 for the standard ones, or kExtraESystem | 26 to
// 153 (see ESystem.h).
using ESystemIndex = int32_t;

struct PrEQ;

constexpr QuadChar kEContextTag = MakeQuadChar("ECTX");

enum InCodeState : uint32_t { kOutsideCode, kInCode, kInCodeAwareOfReset };

// A context is only written by its own thread, except for the shared fields. Contexts live until
// the execution system shuts down, since queued clumps refer to the context that ran them last.
struct alignas(64) EContext {
    QuadChar tag = kEContextTag;
    PrEQ* system = nullptr;
    int32_t index = 0;  // index of the system
    int32_t systemClass = 0;
    Shared<QElement*> running = nullptr;
    QElement* subroutineCaller = nullptr;  // the outermost caller, while the thread runs a subroutine unit
    Shared<int32_t> slice = 0;             // compiled code returns to the scheduler when this is 0
    Shared<ThThread> thread = nullptr;
    Shared<int32_t> started = 0;     // the thread has entered its scheduler loop
    Shared<int32_t> alive = 1;       // to end the scheduler loop, clear this and call Interrupt
    Shared<uint32_t> profiling = 0;  // bit 0: an observer profiles it
    ThPriority threadLevel = kThBackground;
    int32_t occurrenceGroup = 0;
    void** information = nullptr;     // the words that GetSetJQInfo reads and writes
    QElement* synchronous = nullptr;  // the loop ends when this clump has finished
    int32_t stopError = 0;            // written by compiled code: the error of a stop whose record names none
    Shared<int32_t> breakOutAll = 0;  // only in a system's first context: every tick ends the time slices of all the system's threads
    QElement* nested = nullptr;       // the clump that the start-up thread was running when it entered a nested run
    int32_t task = 0;                 // task number of the thread
    int32_t pauseWord = 1;
    ThEvent event = nullptr;  // the thread waits for this event when there is nothing to run
    uint32_t filter = 0;      // if not 0: the thread takes only clumps of data spaces that match this value
    Shared<uint32_t> inCode = kOutsideCode;
    Shared<int32_t> resetAware = 0;
    // The clump that the running clump has just made ready; most such clumps never enter the queue.
    // Only the context's own thread stores a clump here, but any thread may take it out.
    Shared<QElement*> ready = nullptr;
    int32_t keepsReady = 0;        // whether the present scheduler loop takes clumps from `ready`
    EContext* nextIdle = nullptr;  // this field and the next two belong to the run queue, and are protected by its lock
    bool isIdle = false;
    bool isComing = false;     // the thread was woken, but hasn't looked into the queue yet
    bool ownsThread = false;   // the execution system created or registered the thread
    bool isAwaited = false;    // the start-up thread runs units that it waits for while it handles an event
    bool othersFirst = false;  // a subroutine has just run, so other clumps are taken first
    bool isReplaced = false;   // the thread is occupied by a call inside a clump, and another thread does its other work
    // Set when the running clump has called a unit, so that the scheduler loop looks for the called
    // clump, or for the caller to return to.
    bool hasCalled = false;
    bool isObserved = false;    // observers were notified of the clump that the loop entered last
    void* loopFrame = nullptr;  // stack frame of the innermost loop that enters clumps
    // If not 0, this thread replaces one that is occupied by a call inside a clump. It runs only
    // while PrEQ::calling is at least this number.
    int32_t standIn = 0;

    ~EContext()
    {
        if (event)
            ThEventDestroy(event);
    }
    bool OnUISystem() const { return index == 0; }
    // Makes the thread notice a change that the caller has just made, at the latest at its next
    // yield point.
    void Interrupt()
    {
        std::atomic_thread_fence(std::memory_order_seq_cst);
        slice = 0;
    }
};
static_assert(sizeof(EContext) == 128);
// The machine code of the scheduler loop and CompiledCode.h rely on these offsets.
static_assert(offsetof(EContext, running) == 16 && offsetof(EContext, slice) == 24 && offsetof(EContext, hasCalled) == 24 + 90);
static_assert(offsetof(EContext, stopError) == 24 + 36);
static_assert(offsetof(EContext, isObserved) == 24 + 91 && offsetof(EContext, loopFrame) == 24 + 92);

inline EContext* GetCurrentECTX()  // null if the thread belongs to no execution system
{
    return static_cast<EContext*>(ThThreadOwnData(kEContextTag));
}
// Whether the context belongs to the calling thread; false for null. Faster than GetCurrentECTX,
// for calls of units.
inline bool IsOfThisThread(OrNull<const EContext*> runner) { return runner && runner->thread == gCurrentThread; }
QElement* GetCurrentQElement();  // the clump that the calling thread runs, or null
// Check this while waiting inside a call that a clump has made: the main thread may be waiting for
// that clump to end.
bool IsCurrentClumpStopped();
// Returns the clump whose isBeingStopped tells this clump to end. Usually it is the clump itself;
// for a clump of a subroutine it is the clump that called the subroutine. Call before the clump
// starts to wait, since afterwards it may no longer have a caller.
QElement& StoppedFor(QElement& clump);
bool IsStopped(const QElement& clump);

// Whether the clump of a synchronous run has finished. False for null.
inline bool QEFinished(OrNull<const QElement*> clump)
{
    return clump && !__atomic_load_n(&clump->state, __ATOMIC_RELAXED) && !__atomic_load_n(&clump->isBeingStopped, __ATOMIC_RELAXED);
}

inline int32_t GetPauseWord(const EContext* runner) { return runner->pauseWord; }
inline void SetPauseWord(EContext* runner, Bool32 value) { runner->pauseWord = value; }
int32_t TakePauseWord(EContext* runner, Bool32 keep);  // returns the pause word, and clears it if `keep` is 0
