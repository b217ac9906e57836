// The functions that actually change a unit's execution state. The unit's execution interface and
// the unit's mirrors call them.
#pragma once
#include "context/IKQExecutionState.h"
#include "exec/mirror/RemoteKQObj.h"

// Every change of a unit's run state is a pure virtual function here, so a derived class can be
// instantiated only when all of them are implemented. Code that holds just a RemoteKQObj can ask
// InheritsFrom for this interface's tag before it casts and calls them.
class ISetKQRunState : public RemoteKQObj {
public:
    using RemoteKQObj::RemoteKQObj;
    // Tests the own tag first and leaves others to the base class, so tags that the base accepts
    // still match. An override in a derived class must pass on unknown tags likewise.
    bool InheritsFrom(QuadChar type) const override { return type == MakeQuadChar("KQRS") || RemoteKQObj::InheritsFrom(type); }
    virtual bool GetKQFreeRun() const = 0;

    virtual void SetKQExecStatePrivate(KQExecState state, bool notify) = 0;
    virtual void SetKQFreeRunPrivate(bool on) = 0;
    virtual void SetSubKQNotReservablePrivate(bool notReservable) = 0;
    virtual void SetDSRunningFlagPrivate(uint8_t isRunning) = 0;
    // Takes a signed change, not a new total.
    virtual void IncDecReservedCountPrivate(int16_t delta) = 0;
    virtual void SetSuspendOnCallPrivate(bool on) = 0;
    virtual MgErr GoPrivate() = 0;
    virtual void SetDSFPHeapStatusPrivate(bool panelPresent, bool record) = 0;
    virtual void SetDSWindowStatusPrivate(bool open) = 0;
    virtual void FPDCOOpFlagsSetPrivate(int32_t element, uint32_t noticeFlagsToSet, uint32_t noticeFlagsToClear) = 0;
    virtual void OpValueUpdatePrivate(int32_t elementOrAll, Bool32 force) = 0;
    virtual void UpdateRunningStatePrivate() = 0;
    virtual void SetDefaultValPrivate(int32_t elementOrAll, Bool32 toDefault) = 0;
    virtual void KQIsReservedPrivate(bool running, KQExecState oldState) = 0;
    virtual void KQIsReservedClearPrivate() = 0;
    virtual void ResumePrivate() = 0;
    virtual void RetryPrivate() = 0;
    virtual void CallCleanupProcsPrivate() = 0;
    virtual void CallResetCleanupProcsPrivate() = 0;
    virtual void SignalFPActivityPrivate() = 0;
};
