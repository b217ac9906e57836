// How a unit runs, as those see it who command it: contexts, execution behaviours, data spaces, servers.
#pragma once
#include "components/Forward.h"
#include "context/KQTypes.h"
#include "core/Flags.h"

// When an element of the panel tells of new values, added up. 1: not for as long as the panel is open. 4: also while nobody sees it.
using ElementNotices = uint32_t;

struct AlignedBlock;

// The low four bits of a unit's execution state. Bit 2 says that it has a run of its own, bit 4 that callers hold it, bit 8 that one is
// inside. Suspended and retrying calls have numbers that say nothing by their bits.
enum KQExecState : uint32_t {
    kKQBad = 0,  // cannot run: its code is missing or bad
    kKQIdle = 1,
    kKQActive = 2,
    kKQReserved = 4,
    kKQIdleReserved = 5,
    kKQActiveReserved = 6,
    kKQSuspended = 7,  // a call that somebody looks at before it goes on
    kKQRunning = 8,
    kKQRetrying = 9,   // such a call once more
    kKQResuming = 12,  // or it goes on; then it is like any call: reserved and running
    kKQIdleReservedRunning = 13,
    kKQActiveReservedRunning = 14,
};
FLAGS(KQExecState)

// Whether a clone keeps the values that its code writes while nobody sees its panel, too. Others know that by themselves.
enum class Recording : bool { kOff, kOn };

// What people want to know of such a state. Only who changes it (KQExecutionInterface) looks at its bits.
constexpr bool HasOwnRun(KQExecState state) { return state == kKQActive || state == kKQActiveReserved || state == kKQActiveReservedRunning; }
// No run of its own: one may begin. A reentrant unit's callers have clones.
constexpr bool IsAtRest(KQExecState state) { return state == kKQIdle || state == kKQIdleReserved || state == kKQIdleReservedRunning; }
constexpr bool IsInUse(KQExecState state) { return state > kKQIdle; }  // by itself, by callers, or by clones
constexpr bool IsTaken(KQExecState state) { return IsInUse(state) && !IsAtRest(state); }

// Which states follow which. Any unit can turn out bad, and any call can be suspended; a new unit has that of the one that it is made from.
//
// | from | by | to |
// | idle ones | a run of its own begins | the active ones with the same callers |
// | active ones | it ends | back |
// | any | a caller takes or releases it | with or without "reserved"; a unit with one instance isn't idle meanwhile |
// | reserved ones | a caller's run comes in or leaves | with or without "running" |
// | suspended | somebody tries again, or lets it go on | retrying, resuming |
constexpr bool MayFollow(uint32_t state, uint32_t next)
{
    constexpr auto kAmong = [](auto... states) { return ((1u << states) | ... | 0u); };
    constexpr uint32_t kAlways = kAmong(kKQBad, kKQIdle, kKQSuspended);  // idle: whoever had it has let go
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
    virtual bool IsFullReentrantKQ() const = 0;    // each call has a clone of its own
    virtual bool IsSubroutineKQ() const = 0;
    virtual bool IsPooledReentrantKQ() const = 0;  // calls share a pool of clones
    virtual bool IsCompileBad() const = 0;
    virtual bool CloneListInstances() = 0;
    virtual KQExecState GetKQExecState() const = 0;
    virtual bool CanReset() const = 0;
    virtual void SetCompiledBad() = 0;
    virtual bool HasBadSubKQLink() const = 0;
    virtual AlignedBlock* CodeBlock() const = 0;  // null: it has no code
    virtual DataSpace* DataBlock() const = 0;      // the first of the unit's chain of data spaces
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
    // 0 when the run has been queued; else nothing runs, and the unit's state is what it was.
    [[nodiscard]] virtual MgErr Go() = 0;
    virtual void SetDSFPHeapStatus(bool panelPresent, Recording recording) = 0;
    virtual void FPDCOOpFlagsSet(int32_t element, ElementNotices noticeFlagsToSet, ElementNotices noticeFlagsToClear) = 0;
    virtual void SetDSWindowStatus(bool open) = 0;
    virtual void OpValueUpdate(int32_t elementOrAll, Bool32 force) = 0;
    virtual void UpdateRunningState() = 0;
    virtual void SetDefaultVal(int32_t elementOrAll, Bool32 toDefault) = 0;  // -1: all
    virtual void CallCleanupProcs() = 0;
    virtual void CallResetCleanupProcs() = 0;
    virtual void SignalFPActivity() = 0;
    virtual void AdjustPriority() = 0;
    virtual void AdjustPriorityFor(Gexon* caller) { AdjustPriority(); }  // who calls it from now on, or has become more urgent
    virtual bool IsKQCompiledForDifferentCodeID() const = 0;
    virtual void SetKQCompiledForDifferentCodeID() = 0;
};
