// Execution systems: worker threads that share one run queue, and the table of all of them.
//
// An execution system is known by its index. 0 is the user-interface system, whose one context belongs to the start-up
// thread; 1 to 25 are classes 1 to 5 with priorities 0 to 4 each; kExtraESystem | 26 to 153 are the extra systems, for
// threads from outside and for single runs.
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
constexpr int32_t kSubroutinePriority = 5;  // of units, not of systems
constexpr int32_t kUISystem = 0, kStandardNormalSystem = 2;

// Lives until the execution system shuts down. Its contexts change under gExtraESystemRights; any thread reads them.
struct alignas(64) PrEQ {
    QuadChar tag = kPrEQTag;
    uint32_t index = 0;
    void (*wakeHook)() = nullptr;        // the user-interface system's: calls the start-up thread
    Lock<"run queue"> lock;              // of the queue and the next five
    EContext* idle = nullptr;            // threads that wait, the latest first: its data are still in the cache
    int32_t coming = 0;                  // threads that were woken for the queue, and haven't looked into it yet
    bool isUIAway = false;               // the start-up thread is outside the scheduler
    Shared<int32_t> calling = 0;         // threads that run a unit for outside code, inside of a clump
    int32_t standIns = 0;                // threads that were made for their time
    ExecQ queue;

    std::span<EContext* const> Contexts() const
    {
        const int32_t count = m_count;
        std::atomic_thread_fence(std::memory_order_acquire);  // the count may be older than the table, never newer
        return {m_contexts.Get(), size_t(count)};
    }
    void GrowTo(int32_t count, ThPriority level);  // throws without memory, and has changed nothing then
    void ShrinkTo(int32_t count) { m_count = count; }

private:
    Shared<int32_t> m_count = 0;
    Shared<EContext**> m_contexts = nullptr;
    // All that were ever made: others may still be reading a table that was outgrown.
    std::vector<std::unique_ptr<EContext>> m_made;
    std::vector<std::unique_ptr<EContext*[]>> m_tables;
};

constexpr bool IsExtraESystem(ESystemIndex index)
{
    return (index & ~0xFFFF) == kExtraESystem && uint32_t((index & 0xFFFF) - kStandardESystems) < uint32_t(kExtraESystems);
}
constexpr bool IsESystem(ESystemIndex index) { return uint32_t(index) < uint32_t(kStandardESystems) || IsExtraESystem(index); }

// Start and end, on the start-up thread.
[[nodiscard]] MgErr InitExec();
void UninitExec();

// Systems. A system without threads of its own is served by another, which these find; an index must be valid.
PrEQ* GetESystem(ESystemIndex index);
int32_t ESystemClass(ESystemIndex index);
// systemClass: which class of them: 0 is the main thread's, 1 to 5 are those that units choose. -1: no choice.
int32_t ESystemIndexFor(UnitPriority priority, int32_t systemClass);  // class -1, "same as caller", counts as 1
const int32_t* ESystemIndexEntry(UnitPriority priority);         // the systems of that priority by class
PrEQ* ESystemOf(const QElement* clump);                        // where its data space wants it to run

// Threads start when the first unit needs their system. On the start-up thread.
void MarkExecSystem(Gexon* unit);                                // notes which one a unit will run on
void MarkESystemUsed(UnitPriority priority, int32_t systemClass);
MgErr StartThreadsForUsedPriorities(UnitPriority priority);      // 5 and above mark nothing
[[nodiscard]] MgErr StartESystemThreads(ESystemIndex index);     // kArgErr: no such system
// More threads for a context's system, never fewer; 0 and below: the usual number.
[[nodiscard]] MgErr SpecifyNumOfThreadsForExecSystem(EContext* runner, int32_t countOrDefault);

// Around a run that a clump waits for, of a unit that outside code has called there. The thread runs only what that needs: another one takes its
// place. Else two such clumps on one thread could end in reverse order only.
void BeginRunInsideOfClump(EContext* runner);
void EndRunInsideOfClump(EContext* runner);

// Threads from outside. GetEntryPointEC finds or makes the calling thread's context, and waits while all extra systems
// are taken; null: no memory. The caller gives it back with ReleaseEntryPointEC when its call has returned.
EContext* GetEntryPointEC();
void ReleaseEntryPointEC(Bool32 force);
// An extra system with a thread of its own; -1: none is free.
extern "C" int32_t StartNewExtraESystem() noexcept;
// index: kExtraESystem | 26 to 153. A standard system is never stopped.
extern "C" int32_t StopExtraESystem(int32_t index) noexcept;  // 1: no extra system that is in use

// The thread counts that the settings give, as a handle of 28 words: the number 27, those of systems 1 to 25 (-2: the
// built-in rule), the parallel count (-2: the default), the number of processors.
enum ConfigExecMode : int32_t { kConfigExecCurrent, kConfigExecSettings, kConfigExecWrite };
// handle is valid, and resized for what is read. To be written it has 28 words, the first of which is 27.
OUTSIDE_API extern "C" MgErr ConfigExec(int32_t** handle, ConfigExecMode mode);  // kArgErr. kFailureErr: there are no settings

// Occurrences that clumps wait for run their callbacks on threads of the clumps' system.
void ExecSignalProc(void* system);                               // the procedure of a system's thread group; system: its PrEQ
void FireESystemOccurrences(EContext* runner);                  // on the context's thread
// As the functions without "ForExec", for the clump that is about to wait. Occurrence 0: none is set at the time.
MgErr OnOccurrenceWithTimeoutForExec(uint32_t handler, Bool32 reset, int32_t timeoutMs, QElement* clump);
MgErr OnOccurrenceAndOccurAtTimeForExec(uint32_t handler, Bool32 reset, uint32_t occurrenceOrNone, ClockTime time, QElement* clump);

// Time slices and resets.
void ExecBreakOutRoutine();                                      // at every tick: long clumps give way to waiting ones
void RequestResetBreakOut();                                     // the next tick ends every slice
void SetAllEContextsResetAware(bool on);
int32_t TurnOnResetAware();                                      // whether it was on
int32_t TurnOffResetAware();
void SetExecSlice(bool important);                               // how soon the start-up thread looks for events
int32_t GetExecSlice();
void WaitForDataSpaceIdle(DSHeader* dataSpace);                  // until no thread runs a clump of it

// About the calling thread.
int32_t IsUIExecSystemThread();
int32_t IsInExec();                                              // it is inside a scheduler run
int32_t SetInExec(bool inExec);                                  // the start-up thread's; the value before
extern int32_t gExecFiltering;                                   // synchronous runs on it take fitting clumps only
int32_t AnyEContextObserved();
// selector: what outside code asks about the words that its thread has. 0: the first one. 1: the same, which becomes the value. 2: they lie where the value says. 3: where the second one lies. 4: the engine's own record.
extern "C" void* GetSetJQInfo(int32_t selector, OrNull<void*> value) noexcept;
