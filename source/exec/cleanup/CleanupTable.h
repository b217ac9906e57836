// What services hold for a program, such as a file or a queue, is given back by a procedure of theirs when the program
// has ended, also when it forgot to. Services register that procedure here; it is called without any lock.
#pragma once
#include "components/Forward.h"

enum CleanupMode : int32_t;
using PlainCleanupMode = CleanupMode;   // any but kCleanOnIdleWithKQ, whose procedures get the unit, too
using CleanupModeWithKQ = CleanupMode;  // kCleanOnIdleWithKQ or kCleanupRemove
using ClumpCleanupMode = CleanupMode;   // kCleanupAtExit to kCleanupOnResetOfCaller
using KeyCleanupMode = CleanupMode;     // any but kCleanupOfElement

using CleanupProc = void (*)(void* argument);

enum CleanupMode : int32_t {
    kCleanupRemove,         // takes the registration back
    kCleanupAtExit,         // when the engine stops
    kCleanupOnIdle,         // when the top-level unit of the calling clump has ended
    kCleanupOnReset,        // when that unit is stopped
    kCleanupOnIdleOfCaller, // as the two before, but nothing for a clump of the top-level unit itself
    kCleanupOnResetOfCaller,
    kCleanupOfElement,      // when a reset takes the calling clump out of its run
    kCleanupForHeldUnit,    // calls, at once, what holds the unit
    kCleanOnIdleWithKQ,     // as kCleanupOnIdle; the procedure gets the unit, too
};

extern "C" {

// For the clump that the calling thread runs. 1: done. 0: there is nothing to do, or no memory. The registrations of a library
// go when it is unloaded, without a call.
int32_t RTSetCleanupProc(OrNull<CleanupProc> proc, OrNull<void*> argument, PlainCleanupMode mode);  // proc null: takes one of kCleanupOfElement back

}
using CleanupProcWithKQ = void (*)(void* argument, Gexon* unit);
int32_t RTSetCleanupProcWithKQ(CleanupProcWithKQ proc, OrNull<void*> argument, CleanupModeWithKQ mode);  // modes 0 and 8
// For a clump that waits, whose work another thread finishes. Modes 1 to 5.
int32_t RTSetCleanupProcForElement(const QElement* clump, CleanupProc proc, OrNull<void*> argument, ClumpCleanupMode mode);
int32_t RTSetCleanupProcForKey(OrNull<Gexon*> key, CleanupProc proc, OrNull<void*> argument, KeyCleanupMode mode);  // for any unit
// When that unit is idle, whoever was to call it before. 0: no memory; then it is as before.
int32_t HandOverCleanupProc(Gexon* key, CleanupProc proc, void* argument);

// The held unit stays loaded while it is registered. The key decides when the procedure runs; the data space narrows it
// to one instance, null to none. Any thread.
int32_t CleanupTableUpdate(OrNull<Gexon*> key, OrNull<DataSpace*> dataSpace, OrNull<CleanupProc> proc, OrNull<void*> argument, CleanupMode mode,
                           OrNull<Gexon*> heldUnit, OrNull<DataSpace*> registering);  // proc null: only with kCleanupForHeldUnit, which needs only heldUnit

// While a reset calls them, the clump's data space is locked: who is called then waits for no other thread.
inline constinit thread_local bool tCallsElementCleanups = false;
// One for each clump; null takes it back. kArgErr: no element. kMemErr. kElementResetErr: it is being reset.
MgErr SetElementCleanup(QElement* clump, OrNull<CleanupProc> proc, OrNull<void*> argument);

// The unit of the data space has ended, or was stopped. Through its execution state, so that mirrors follow.
void CallCleanupProcs(OrNull<DataSpace*> dataSpace);  // null: all that are left, when the engine stops
void CallResetCleanupProcs(DataSpace* dataSpace);
void CallCleanupProcsNow(OrNull<DataSpace*> dataSpace);
void CallResetCleanupProcsNow(DataSpace* dataSpace);
// The unit leaves memory. What waited for the end of a run of its would else be called for the next unit in that place. Main thread.
void CallCleanupProcsOfLeaving(const Gexon* unit);

// Is told of every registration, to find what programs leave behind.
class ICleanupLeakReporter {
public:
    virtual uint32_t Register(Gexon* unit, uint32_t callCounter) = 0;  // a token; 0: none
    virtual void Unregister(uint32_t token) = 0;
    virtual bool Report(DataSpace* dataSpace, CleanupProc proc, uint32_t tokenOrNone, OrNull<void*> argument, uint32_t callCounter, OrNull<Gexon*> heldUnit,
                        const char* label, bool first) = 0;              // whether it did
    virtual void Summary(int32_t reportedCount, int32_t matchingCount, int32_t count) = 0;
    virtual void Finish() = 0;

protected:
    ~ICleanupLeakReporter() = default;
};

[[nodiscard]] MgErr InitCleanupTable(OrNull<ICleanupLeakReporter*> reporterToKeep);  // null: nobody looks for leaks
void DisposeCleanupTable();
