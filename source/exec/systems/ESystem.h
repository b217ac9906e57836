// Execution systems: worker threads that share one run queue, and the table of all of them.
//
// An execution system is identified by its index. 0 is the user-interface system, whose only
// context belongs to the start-up thread. 1 to 25 are classes 1 to 5 with priorities 0 to 4 each.
// kExtraESystem | 26 to 153 are the extra systems, for threads that the engine didn't create and
// for single runs.
#pragma once
#include "core/threads/Lock.h"
#include "core/times/Clock.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ExecQ.h"
#include "platform/OutsideApi.h"
#include <memory>
#include <span>
#include <vector>

class Gexon;

constexpr QuadChar kPrEQTag = MakeQuadChar("PREQ");
constexpr int32_t kStandardESystems = 26, kExtraESystems = 128, kESystems = kStandardESystems + kExtraESystems;
constexpr int32_t kExtraESystem = 0x12480000;
constexpr int32_t kExtraESystemClass = 128000;
constexpr int32_t kESystemClasses = 6, kESystemPriorities = 5;
constexpr int32_t kTimeCriticalPriority = kESystemPriorities - 1;
constexpr int32_t kSubroutinePriority = 5;  // a priority of units; no execution system has it
constexpr int32_t kUISystem = 0, kStandardNormalSystem = 2;

// A PrEQ lives until the execution system shuts down. Its contexts change under
// gExtraESystemRights; any thread may read them.
struct alignas(64) PrEQ {
    QuadChar tag = kPrEQTag;
    uint32_t index = 0;
    void (*wakeHook)() = nullptr;  // calls the start-up thread; only set for the user-interface system
    Lock<"run queue"> lock;        // protects the queue and the next five fields
    EContext* idle = nullptr;      // idle threads, the latest first, since its data are probably still in the cache
    int32_t coming = 0;            // number of threads that were woken for the queue but haven't looked into it yet
    bool isUIAway = false;         // the start-up thread is outside its scheduler loop
    Shared<int32_t> calling = 0;   // number of threads whose clump has called outside code that runs a unit in turn
    int32_t standIns = 0;          // number of threads that were started to replace the calling ones
    Shared<bool> lacksThreads = false;  // the last attempt to start one of these has failed
    ExecQ queue;

    std::span<EContext* const> Contexts() const
    {
        const int32_t count = m_count;
        std::atomic_thread_fence(std::memory_order_acquire);  // the count may be older than the table, but never newer
        return {m_contexts.Get(), size_t(count)};
    }
    void GrowTo(int32_t count, ThPriority level);  // throws std::bad_alloc and changes nothing when memory is exhausted
    void ShrinkTo(int32_t count) { m_count = count; }

private:
    Shared<int32_t> m_count = 0;
    Shared<EContext**> m_contexts = nullptr;
    // All contexts and tables ever made: other threads may still be reading a table that was
    // replaced.
    std::vector<std::unique_ptr<EContext>> m_made;
    std::vector<std::unique_ptr<EContext*[]>> m_tables;
};

constexpr bool IsExtraESystem(ESystemIndex index)
{
    return (index & ~0xFFFF) == kExtraESystem && uint32_t((index & 0xFFFF) - kStandardESystems) < uint32_t(kExtraESystems);
}
constexpr bool IsESystem(ESystemIndex index) { return uint32_t(index) < uint32_t(kStandardESystems) || IsExtraESystem(index); }

// Call on the start-up thread.
[[nodiscard]] MgErr InitExec();
void UninitExec();

// Finding execution systems. If a system has no threads of its own, these functions find the one
// that serves it. The index must be valid.
PrEQ* GetESystem(ESystemIndex index);
int32_t ESystemClass(ESystemIndex index);
// systemClass is 0 for the main thread's, 1 to 5 for those that units can choose, or -1 for "same
// as caller", which is treated as 1. A unit's priority is 0 (background) to 4 (time-critical), or 5
// for a subroutine, which runs where its caller does.
int32_t ESystemIndexFor(int32_t priority, int32_t systemClass);
const int32_t* ESystemIndexEntry(int32_t priority);  // the systems of this priority, indexed by class
PrEQ* ESystemOf(const QElement* clump);              // the system that the clump's data space is to run on

// An execution system's threads are started when the first unit needs them. Call on the start-up
// thread.
void MarkExecSystem(Gexon* unit);  // notes which system the unit will run on
void MarkESystemUsed(int32_t priority, int32_t systemClass);
MgErr StartThreadsForUsedPriorities(int32_t priority);        // priorities from 5 on mark no system
[[nodiscard]] MgErr StartESystemThreads(ESystemIndex index);  // returns kArgErr if there is no such system
// Raises the number of threads of the context's system, but never lowers it. A count of 0 or below
// stands for the default.
[[nodiscard]] MgErr SpecifyNumOfThreadsForExecSystem(EContext* runner, int32_t countOrDefault);

// Call before and after running a unit that outside code called from inside a clump, while that
// clump waits. In between, the thread runs only the clumps that this run needs, and another thread
// does its other work. Otherwise two such runs on one thread could only end in reverse order.
void BeginRunInsideOfClump(EContext* runner);
void EndRunInsideOfClump(EContext* runner);
// Lets another thread do the work of one that waits, as long as the object exists. A null context stands for a
// thread that needs no replacement; nor does a synchronous run's, which is replaced already.
class ReplacedThread {
public:
    explicit ReplacedThread(OrNull<EContext*> waiting) : m_waiting(waiting && !waiting->synchronous ? waiting : nullptr)
    {
        if (m_waiting)
            BeginRunInsideOfClump(m_waiting);
    }
    ~ReplacedThread()
    {
        if (m_waiting)
            EndRunInsideOfClump(m_waiting);
    }
    ReplacedThread(const ReplacedThread&) = delete;
    ReplacedThread& operator=(const ReplacedThread&) = delete;

private:
    EContext* const m_waiting;
};

// For threads that the engine didn't create. GetEntryPointEC finds or creates the calling thread's
// context. It waits while all extra systems are in use, and returns null when memory is exhausted.
// Call ReleaseEntryPointEC when the thread's call into the engine has returned.
EContext* GetEntryPointEC();
void ReleaseEntryPointEC(Bool32 force);
// Starts an extra system with a thread of its own. Returns its index, or -1 if none is free.
extern "C" int32_t StartNewExtraESystem() noexcept;
// Stops the extra system with this index (kExtraESystem | 26 to 153). Returns 1 if no such system
// is in use; standard systems are never stopped.
extern "C" int32_t StopExtraESystem(int32_t index) noexcept;

// Reads or writes the numbers of threads in the settings, as a handle of 28 words: the number 27,
// the thread counts of systems 1 to 25 (-2: the built-in rule), the parallel count (-2: the
// default), and the number of processors.
enum ConfigExecMode : int32_t { kConfigExecCurrent, kConfigExecSettings, kConfigExecWrite };
// The handle must be valid. Reading resizes it; for writing it must have 28 words, the first of
// which is 27. Returns kArgErr for a wrong handle or mode, and kFailureErr if there are no
// settings.
OUTSIDE_API extern "C" MgErr ConfigExec(int32_t** handle, ConfigExecMode mode);

// Callbacks of occurrences that clumps wait for run on the threads of the clumps' execution system.
void ExecSignalProc(void* system);              // procedure of a system's thread group; system is its PrEQ
void FireESystemOccurrences(EContext* runner);  // call on the context's thread
// Work like the functions without "ForExec", for a clump that is about to wait. If occurrenceOrNone
// is 0, no occurrence is set at the given time. A stopped clump passes null for itself; otherwise its wait would end at
// once.
MgErr OnOccurrenceWithTimeoutForExec(uint32_t handler, Bool32 reset, int32_t timeoutMs, OrNull<QElement*> clump);
MgErr OnOccurrenceAndOccurAtTimeForExec(uint32_t handler, Bool32 reset, uint32_t occurrenceOrNone, ClockTime time, QElement* clump);
// Whether a stopped clump pauses between its last steps, or has done so in the last second. Pauses of 1 ms don't count:
// with these, the clump that ends a run waits for the others.
bool HaveStoppedLastSteps();

// Time slices and resets.
void ExecBreakOutRoutine();   // called at every tick: makes long-running clumps give way to waiting ones
void RequestResetBreakOut();  // ends all time slices at the next tick
void SetAllEContextsResetAware(bool on);
int32_t TurnOnResetAware();  // returns whether it was on
int32_t TurnOffResetAware();
void SetExecSlice(bool important);  // sets how soon the start-up thread looks for events
int32_t GetExecSlice();
void WaitForDataSpaceIdle(DSHeader* dataSpace);  // returns when no thread runs a clump of the data space, nor will

// About the calling thread.
int32_t IsUIExecSystemThread();
int32_t IsInExec();              // whether it is inside the scheduler loop
int32_t SetInExec(bool inExec);  // for the start-up thread only; returns the previous value
extern int32_t gExecFiltering;   // other than 0: synchronous runs on the start-up thread take only clumps that pass the filter
int32_t AnyEContextObserved();
// Lets outside code read and write two words that belong to its thread.
// selector 0: returns the first word. 1: sets it to value and returns the old one. 2: makes value
// the address of the words. 3: returns the address of the second word. 4: returns the engine's
// internal record.
extern "C" void* GetSetJQInfo(int32_t selector, OrNull<void*> value) noexcept;
