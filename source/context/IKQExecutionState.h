// How a unit runs, as seen by code that controls it: contexts, execution behaviours, data spaces and servers.
#pragma once
#include "components/Forward.h"
#include "context/KQTypes.h"
#include "core/Flags.h"

struct AlignedBlock;

// The low four bits of a unit's execution state. Bit 2 means that the unit has a run of its own, bit 4 that
// callers have reserved it, and bit 8 that one of them is running it. The bits of kKQSuspended and kKQRetrying
// have no such meaning.
enum KQExecState : uint32_t {
    kKQBad = 0,  // can't run: its code is missing or bad
    kKQIdle = 1,
    kKQActive = 2,
    kKQReserved = 4,
    kKQIdleReserved = 5,
    kKQActiveReserved = 6,
    kKQSuspended = 7,  // a call that stopped, and waits until a person decides how to go on
    kKQRunning = 8,
    kKQRetrying = 9,   // a suspended call is being tried again
    kKQResuming = 12,  // a suspended call continues; the unit is then reserved and running, as in any call
    kKQIdleReservedRunning = 13,
    kKQActiveReservedRunning = 14,
};
FLAGS(KQExecState)

// Whether a clone also keeps the values that its code writes while its panel isn't displayed. Units that aren't
// clones decide that themselves.
enum class Recording : bool { kOff, kOn };

// Questions about an execution state. Only KQExecutionInterface, which changes the state, tests its bits directly.
constexpr bool HasOwnRun(KQExecState state) { return state == kKQActive || state == kKQActiveReserved || state == kKQActiveReservedRunning; }
// True if the unit has no run of its own, so that one may begin. Calls of a reentrant unit don't matter, since
// they use clones.
constexpr bool IsAtRest(KQExecState state) { return state == kKQIdle || state == kKQIdleReserved || state == kKQIdleReservedRunning; }
constexpr bool IsInUse(KQExecState state) { return state > kKQIdle; }  // true if the unit runs by itself, or callers or clones use it
constexpr bool IsTaken(KQExecState state) { return IsInUse(state) && !IsAtRest(state); }

// Says which states may follow each other. Any unit can become bad, and any call can be suspended. A new unit has
// the state of the unit that it is copied from.
//
// | from | event | to |
// | idle states | the unit's own run begins | active state with the same callers |
// | active states | its own run ends | idle state with the same callers |
// | any | a caller reserves or releases the unit | with or without "reserved"; a unit with one instance isn't idle meanwhile |
// | reserved states | a caller begins or ends running the unit | with or without "running" |
// | suspended | a person retries or continues the call | retrying, resuming |
constexpr bool MayFollow(KQExecState state, KQExecState next)
{
    constexpr auto kAmong = [](auto... states) { return ((1u << states) | ... | 0u); };
    constexpr uint32_t kAlways = kAmong(kKQBad, kKQIdle, kKQSuspended);  // idle: everything that used the unit has released it
    constexpr uint32_t kCalled = kAmong(kKQReserved, kKQIdleReserved, kKQResuming, kKQIdleReservedRunning);
    constexpr uint32_t kOwn = kAmong(kKQActive, kKQActiveReserved, kKQActiveReservedRunning);
    constexpr uint32_t kNext[] = {
        UINT16_MAX, kCalled | kOwn, kCalled | kOwn, 0, kCalled | kOwn, kCalled | kOwn, kCalled | kOwn, kCalled | kAmong(kKQRetrying),
        kCalled, kCalled, 0, 0, kCalled | kOwn, kCalled | kOwn, kCalled | kOwn, 0,
    };
    return (kAlways | kNext[state & 15]) >> (next & 15) & 1;
}

class IKQExecutionState {
public:
    virtual ~IKQExecutionState() = default;

    virtual bool IsReentrantKQ() const = 0;
    virtual bool IsFullReentrantKQ() const = 0;    // each call has its own clone
    virtual bool IsSubroutineKQ() const = 0;
    virtual bool IsPooledReentrantKQ() const = 0;  // calls share a pool of clones
    virtual bool IsCompileBad() const = 0;
    virtual bool CloneListInstances() = 0;
    virtual KQExecState GetKQExecState() const = 0;
    virtual bool CanReset() const = 0;
    virtual void SetCompiledBad() = 0;
    virtual bool HasBadSubKQLink() const = 0;
    virtual AlignedBlock* CodeBlock() const = 0;  // null if it has no code
    virtual DataSpace* DataBlock() const = 0;      // first in the unit's chain of data spaces
    virtual Gexon* OwnerKQ() const = 0;
    virtual void Resume() = 0;
    virtual void Retry() = 0;
    virtual void SetKQRetrying() = 0;
    virtual void SetKQResuming() = 0;
    virtual KQTypes KQType() const = 0;
    virtual bool GetKQFreeRun() const = 0;
    virtual void SetKQFreeRun(bool on) = 0;
    virtual void SetKQActive() = 0;
    virtual bool IsKQPaused() const = 0;
    virtual void SetKQExecState(KQExecState state, bool notify) = 0;
    virtual void SetKQIdle() = 0;
    virtual void SetKQSuspended() = 0;
    // Returns 0 if the run was queued. After an error nothing runs, and the unit's state is unchanged.
    [[nodiscard]] virtual MgErr Go() = 0;
    virtual void SetDSFPHeapStatus(bool panelPresent, Recording recording) = 0;
    // The flags say when the element reports new values. 1: not while the panel is open. 4: also while the panel isn't
    // displayed.
    virtual void FPDCOOpFlagsSet(int32_t element, uint32_t noticeFlagsToSet, uint32_t noticeFlagsToClear) = 0;
    virtual void SetDSWindowStatus(bool open) = 0;
    virtual void OpValueUpdate(int32_t elementOrAll, Bool32 force) = 0;
    virtual void UpdateRunningState() = 0;
    virtual void SetDefaultVal(int32_t elementOrAll, Bool32 toDefault) = 0;  // elementOrAll: -1 for all elements
    virtual void CallCleanupProcs() = 0;
    virtual void CallResetCleanupProcs() = 0;
    virtual void SignalFPActivity() = 0;
    virtual void AdjustPriority() = 0;
    virtual void AdjustPriorityFor(Gexon* caller) { AdjustPriority(); }  // the caller begins to call this unit, or has become more urgent
    virtual bool IsKQCompiledForDifferentCodeID() const = 0;
    virtual void SetKQCompiledForDifferentCodeID() = 0;
};
