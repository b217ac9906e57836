// The execution context: what one thread of an execution system runs at the moment. Variables that hold one are called runner.
#pragma once
#include "core/Types.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "exec/systems/QElement.h"
#include "exec/systems/Shared.h"
#include <cstddef>

// A unit's: from 0, in the background, to 4, time-critical; 5: a subroutine, which runs where its caller does.
using UnitPriority = int32_t;

// Which execution system: kUISystem, 1 to 25 for the standard ones, or kExtraESystem | 26 to 153 (ESystem.h).
using ESystemIndex = int32_t;

struct PrEQ;

constexpr QuadChar kEContextTag = MakeQuadChar("ECTX");

enum InCodeState : uint32_t { kOutsideCode, kInCode, kInCodeAwareOfReset };

// Its thread alone writes it, but for the shared fields. Contexts live until the execution system shuts down: queue
// clumps name the one that ran them last.
struct alignas(64) EContext {
    QuadChar tag = kEContextTag;
    PrEQ* system = nullptr;
    int32_t index = 0;                   // of the system
    int32_t systemClass = 0;
    Shared<QElement*> running = nullptr;
    QElement* subroutineCaller = nullptr;  // the outermost one while the thread runs a subroutine unit
    Shared<int32_t> slice = 0;           // compiled code returns when it reads 0
    Shared<ThThread> thread = nullptr;
    Shared<int32_t> started = 0;         // the thread is in its scheduler loop
    Shared<int32_t> alive = 1;           // cleared, with an Interrupt, to end that loop
    Shared<uint32_t> profiling = 0;      // bit 0: an observer profiles it
    ThPriority threadLevel = kThBackground;
    int32_t occurrenceGroup = 0;
    void** information = nullptr;        // GetSetJQInfo's
    QElement* synchronous = nullptr;     // the loop ends when this one has finished
    int32_t standIn = 0;                 // it runs only while so many threads of the system wait inside of clumps' calls
    Shared<int32_t> breakOutAll = 0;     // of a system's first context: every tick ends the slices of all its threads
    QElement* nested = nullptr;          // what the start-up thread ran when it entered a nested run
    int32_t task = 0;                    // of the thread
    int32_t pauseWord = 1;
    ThEvent event = nullptr;             // it waits here when there is nothing to run
    uint32_t filter = 0;                 // other than 0: it takes clumps of fitting data spaces only
    Shared<uint32_t> inCode = kOutsideCode;
    Shared<int32_t> resetAware = 0;
    // The clump that the running clump has just made ready: most never see the queue. Only the context's thread
    // puts one in, anybody may take it out.
    Shared<QElement*> ready = nullptr;
    int32_t keepsReady = 0;              // whether the loop that runs looks there
    EContext* nextIdle = nullptr;        // these three are the run queue's, under its lock
    bool isIdle = false;
    bool isComing = false;               // it was woken, and hasn't looked into the queue yet
    bool ownsThread = false;             // the execution system created or registered it
    bool isAwaited = false;              // the start-up thread runs units that it waits for, in the middle of an event
    bool othersFirst = false;            // a subroutine has had its turn, and gives way
    bool isReplaced = false;             // while it waits inside of a clump's call another thread does what it would do
    bool hasCalled = false;              // the clump that returns next has called a unit, whose clump goes on, or comes back to its caller
    bool isObserved = false;             // whether observers were told of the clump that the loop has entered last
    void* loopFrame = nullptr;           // of the innermost loop that enters clumps

    ~EContext()
    {
        if (event)
            ThEventDestroy(event);
    }
    bool OnUISystem() const { return index == 0; }
    // Makes the thread look at what the caller has just changed, at its next yield point at the latest.
    void Interrupt()
    {
        std::atomic_thread_fence(std::memory_order_seq_cst);
        slice = 0;
    }
};
static_assert(sizeof(EContext) == 128);
// The machine code of the loop and CompiledCode.h know these places.
static_assert(offsetof(EContext, running) == 16 && offsetof(EContext, slice) == 24 && offsetof(EContext, hasCalled) == 24 + 90);
static_assert(offsetof(EContext, isObserved) == 24 + 91 && offsetof(EContext, loopFrame) == 24 + 92);

inline EContext* GetCurrentECTX()  // null: the thread belongs to no execution system
{
    return static_cast<EContext*>(ThThreadOwnData(kEContextTag));
}
// Whether the context is the calling thread's: asks less than GetCurrentECTX, for calls of units. Null isn't.
inline bool IsOfThisThread(OrNull<const EContext*> runner) { return runner && runner->thread == gCurrentThread; }
QElement* GetCurrentQElement();  // what it runs, or null
// Whoever waits inside of a clump's call looks at this: the main thread may be waiting for the clump to end.
bool IsCurrentClumpStopped();
// Whose mark tells the clump that it has to end: its own, but a subroutine's ends with the clump that has called it. For who waits
// there: once he has gone on it may have no caller any more.
QElement& StoppedFor(QElement& clump);
bool IsStopped(const QElement& clump);

// Whether the clump of a synchronous run is done. Null isn't.
inline bool QEFinished(OrNull<const QElement*> clump)
{
    return clump && !__atomic_load_n(&clump->state, __ATOMIC_RELAXED) && !__atomic_load_n(&clump->isBeingStopped, __ATOMIC_RELAXED);
}

inline int32_t GetPauseWord(const EContext* runner) { return runner->pauseWord; }
inline void SetPauseWord(EContext* runner, Bool32 value) { runner->pauseWord = value; }
int32_t TakePauseWord(EContext* runner, Bool32 keep);  // clears it unless it is to be kept
