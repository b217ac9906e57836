// How a unit runs, as those see it who command it: contexts, execution behaviours, data spaces, servers.
#pragma once
#include "components/Forward.h"

struct AlignedBlock;

// The low four bits of a unit's execution state. Bit 4 says reserved, bit 8 running.
enum KQExecState : uint32_t {
    kKQBad = 0,  // cannot run: its code is missing or bad
    kKQIdle = 1,
    kKQActive = 2,
    kKQReserved = 4,
    kKQIdleReserved = 5,
    kKQActiveReserved = 6,
    kKQSuspended = 7,
    kKQRunning = 8,
    kKQRetrying = 9,
    kKQResuming = 12,
    kKQIdleReservedRunning = 13,
    kKQActiveReservedRunning = 14,

    kKQInUse = 14,  // a mask: active, reserved or running
};

class IKQExecutionState {
public:
    virtual ~IKQExecutionState() = default;

    virtual bool IsReentrantKQ() const = 0;
    virtual bool IsFullReentrantKQ() const = 0;    // each call has a clone of its own
    virtual bool IsSubroutineKQ() const = 0;
    virtual bool IsPooledReentrantKQ() const = 0;  // calls share a pool of clones
    virtual bool IsCompileBad() const = 0;
    virtual bool CloneListInstances() = 0;
    virtual uint32_t GetKQExecState() const = 0;   // a KQExecState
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
    virtual int16_t KQType() const = 0;
    virtual bool GetKQFreeRun() const = 0;
    virtual void SetKQFreeRun(bool on) = 0;
    virtual void SetKQActive() = 0;
    virtual bool IsKQPaused() const = 0;
    virtual void SetKQExecState(uint32_t state, bool notify) = 0;
    virtual void SetKQIdle() = 0;
    virtual void SetKQSuspended() = 0;
    // 0 when the run has been queued; else nothing runs, and the unit's state is what it was.
    [[nodiscard]] virtual MgErr Go() = 0;
    virtual void SetDSFPHeapStatus(bool panelPresent, bool record) = 0;
    virtual void FPDCOOpFlagsSet(int32_t element, uint32_t set, uint32_t clear) = 0;
    virtual void SetDSWindowStatus(bool open) = 0;
    virtual void OpValueUpdate(int32_t element, int32_t value) = 0;
    virtual void UpdateRunningState() = 0;
    virtual void SetDefaultVal(int32_t element, int32_t direction) = 0;  // element -1: all
    virtual void CallCleanupProcs() = 0;
    virtual void CallResetCleanupProcs() = 0;
    virtual void SignalFPActivity() = 0;
    virtual void AdjustPriority() = 0;
    virtual void AdjustPriorityFor(Gexon* caller) { AdjustPriority(); }  // who calls it from now on, or has become more urgent
    virtual bool IsKQCompiledForDifferentCodeID() const = 0;
    virtual void SetKQCompiledForDifferentCodeID() = 0;
};
