// The changes of a unit's execution state, as the object does them that has the state. They come from the unit's
// execution interface, and from the mirrors of the unit.
#pragma once
#include "context/IKQExecutionState.h"
#include "exec/mirror/RemoteKQObj.h"

class ISetKQRunState : public RemoteKQObj {
public:
    using RemoteKQObj::RemoteKQObj;
    bool InheritsFrom(uint32_t id) const override { return id == MakeQuadChar("KQRS") || RemoteKQObj::InheritsFrom(id); }
    virtual bool GetKQFreeRun() const = 0;

    virtual void SetKQExecStatePrivate(KQExecState state, bool notify) = 0;
    virtual void SetKQFreeRunPrivate(bool on) = 0;
    virtual void SetSubKQNotReservablePrivate(bool notReservable) = 0;
    virtual void SetDSRunningFlagPrivate(uint8_t running) = 0;
    virtual void IncDecReservedCountPrivate(int16_t delta) = 0;
    virtual void SetSuspendOnCallPrivate(bool on) = 0;
    virtual MgErr GoPrivate() = 0;
    virtual void SetDSFPHeapStatusPrivate(bool panelPresent, bool record) = 0;
    virtual void SetDSWindowStatusPrivate(bool open) = 0;
    virtual void FPDCOOpFlagsSetPrivate(int32_t element, uint32_t set, uint32_t clear) = 0;
    virtual void OpValueUpdatePrivate(int32_t element, int32_t value) = 0;
    virtual void UpdateRunningStatePrivate() = 0;
    virtual void SetDefaultValPrivate(int32_t element, Bool32 toDefault) = 0;
    virtual void KQIsReservedPrivate(bool running, KQExecState oldState) = 0;
    virtual void KQIsReservedClearPrivate() = 0;
    virtual void ResumePrivate() = 0;
    virtual void RetryPrivate() = 0;
    virtual void CallCleanupProcsPrivate() = 0;
    virtual void CallResetCleanupProcsPrivate() = 0;
    virtual void SignalFPActivityPrivate() = 0;
};
