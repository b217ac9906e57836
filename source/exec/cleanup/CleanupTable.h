// Lets services free what they hold for a program, such as files or queues, when the program ends
// without doing so itself. A service registers a cleanup procedure here, which is later called
// without any lock held.
#pragma once
#include "components/Forward.h"

enum CleanupMode : int32_t;
using PlainCleanupMode = CleanupMode;   // any but kCleanOnIdleWithKQ, whose procedures also get the unit
using CleanupModeWithKQ = CleanupMode;  // kCleanOnIdleWithKQ or kCleanupRemove
using ClumpCleanupMode = CleanupMode;   // kCleanupAtExit to kCleanupOnResetOfCaller
using KeyCleanupMode = CleanupMode;     // any but kCleanupOfElement

using CleanupProc = void (*)(void* argument);

enum CleanupMode : int32_t {
    kCleanupRemove,           // removes the registration
    kCleanupAtExit,           // when the engine stops
    kCleanupOnIdle,           // when the top-level unit of the calling clump has ended
    kCleanupOnReset,          // when the top-level unit of the calling clump is stopped
    kCleanupOnIdleOfCaller,   // like kCleanupOnIdle, but has no effect for a clump of the top-level unit itself
    kCleanupOnResetOfCaller,  // like kCleanupOnReset, but has no effect for a clump of the top-level unit itself
    kCleanupOfElement,        // when a reset removes the calling clump from its run
    kCleanupForHeldUnit,      // calls the procedures registered for the held unit at once
    kCleanOnIdleWithKQ,       // like kCleanupOnIdle, but the procedure also gets the unit
};

extern "C" {

// Registers a procedure for the clump that the calling thread runs. Returns 1 on success; 0 if
// there is nothing to do or memory is exhausted. When a library is unloaded, its registrations are
// removed without a call. A null proc removes a registration of mode kCleanupOfElement.
int32_t RTSetCleanupProc(OrNull<CleanupProc> proc, OrNull<void*> argument, PlainCleanupMode mode);

}
using CleanupProcWithKQ = void (*)(void* argument, Gexon* unit);
int32_t RTSetCleanupProcWithKQ(CleanupProcWithKQ proc, OrNull<void*> argument, CleanupModeWithKQ mode);
// Registers a procedure for a waiting clump whose work another thread finishes.
int32_t RTSetCleanupProcForElement(const QElement* clump, CleanupProc proc, OrNull<void*> argument, ClumpCleanupMode mode);
// Registers a procedure for the unit `key`.
int32_t RTSetCleanupProcForKey(OrNull<Gexon*> key, CleanupProc proc, OrNull<void*> argument, KeyCleanupMode mode);
// Makes the registered procedure run when the unit `key` becomes idle, whichever unit it was
// registered for. Returns 0 and changes nothing when memory is exhausted.
int32_t HandOverCleanupProc(Gexon* key, CleanupProc proc, void* argument);

// Adds or removes a registration. The held unit remains loaded while it is registered. The
// procedure runs when the unit `key` ends; if dataSpace isn't null, only when that instance of it
// ends. `proc` may be null only with kCleanupForHeldUnit, which needs only heldUnit. May be called
// on any thread.
int32_t CleanupTableUpdate(OrNull<Gexon*> key, OrNull<DataSpace*> dataSpace, OrNull<CleanupProc> proc, OrNull<void*> argument, CleanupMode mode,
                           OrNull<Gexon*> heldUnit, OrNull<DataSpace*> registering);

// True while a reset calls the procedures of elements. The clump's data space is locked then, so
// these procedures must not wait for other threads.
inline constinit thread_local bool tCallsElementCleanups = false;
// Each clump has one such procedure; null removes it. Returns kArgErr if clump is null, kMemErr if
// memory is exhausted, and kElementResetErr if the clump is being reset.
MgErr SetElementCleanup(QElement* clump, OrNull<CleanupProc> proc, OrNull<void*> argument);

// Call when the unit of the data space has ended or was stopped. CallCleanupProcs and
// CallResetCleanupProcs go through the unit's execution state, so that its mirrors are informed,
// too.
void CallCleanupProcs(OrNull<DataSpace*> dataSpace);  // null calls all remaining procedures, when the engine stops
void CallResetCleanupProcs(DataSpace* dataSpace);
void CallCleanupProcsNow(OrNull<DataSpace*> dataSpace);
void CallResetCleanupProcsNow(DataSpace* dataSpace);
// Call on the main thread before a unit is removed from memory. Procedures that still wait for the
// end of its run would otherwise be called for the next unit at the same address.
void CallCleanupProcsOfLeaving(const Gexon* unit);

// Receives every registration, to find out what programs don't free.
class ICleanupLeakReporter {
public:
    virtual uint32_t Register(Gexon* unit, uint32_t callCounter) = 0;  // returns a token; 0: none
    virtual void Unregister(uint32_t token) = 0;
    virtual bool Report(DataSpace* dataSpace, CleanupProc proc, uint32_t tokenOrNone, OrNull<void*> argument, uint32_t callCounter, OrNull<Gexon*> heldUnit,
                        const char* label, bool first) = 0;  // returns whether it has reported a leak
    virtual void Summary(int32_t reportedCount, int32_t matchingCount, int32_t count) = 0;
    virtual void Finish() = 0;

protected:
    ~ICleanupLeakReporter() = default;
};

[[nodiscard]] MgErr InitCleanupTable(OrNull<ICleanupLeakReporter*> reporterToKeep);  // null: leaks aren't reported
void DisposeCleanupTable();
