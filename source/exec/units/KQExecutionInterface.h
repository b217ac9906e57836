// Controls the execution of one program unit: its state, and everything that starts, resumes or
// changes a running instance of it. Every unit has one.
//
// It takes no lock. Only the main thread may start units and change their state. Any thread may
// call SignalFPActivity and the functions that return information.
#pragma once
#include "config/KQFlags.h"
#include "context/IKQExecutionState.h"
#include "context/KQTypes.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "exec/systems/EContext.h"
#include "exec/units/KQExecutionRecord.h"

class KQExecutionInterface final : public ISetKQRunState, public IKQExecutionState, public KQExecutionRecord {
public:
    // The unit's own fields that its execution uses.
    struct Settings {
        KQPersistFlags1& flags;
        const int16_t& priority;
        const int32_t& prefExecSystem;  // class of the execution system; -1: that of the caller
    };
    // runsHere tells whether units of this context run in this engine.
    KQExecutionInterface(Gexon* owner, KQTypes type, const Settings& settings, const JQContext* context, bool runsHere);

    bool InheritsFrom(QuadChar type) const override { return type == MakeQuadChar("KQEX") || ISetKQRunState::InheritsFrom(type); }

    // -- Information
    bool IsReentrantKQ() const override { return Has(kKQAnyReentrant); }
    bool IsFullReentrantKQ() const override { return IsReentrantKQ() && !Has(kKQSharedClones); }
    bool IsSubroutineKQ() const override { return Has(kKQSubroutine); }
    bool IsPooledReentrantKQ() const override { return IsReentrantKQ() && Has(kKQSharedClones); }
    bool IsCompileBad() const override { return Has(kKQCompileBad); }
    bool HasBadSubKQLink() const override { return Has(kKQBadSubKQLink); }
    bool IsSubKQNotReservable() const { return Has(kKQSubKQNotReservable); }
    bool IsSuspendOnCall() const { return Has(kKQSuspendOnCall); }
    bool CloneListInstances() override;
    KQExecState GetKQExecState() const override { return execState & (kKQRunning | kKQReserved | kKQActive | kKQIdle); }
    bool CanReset() const override;
    bool IsKQPaused() const override;
    AlignedBlock* CodeBlock() const override { return codeBlock; }
    DataSpace* DataBlock() const override { return dataBlock; }
    Gexon* OwnerKQ() const override { return ownerKQ; }
    KQTypes KQType() const override { return kqType; }
    bool GetKQFreeRun() const override { return freeRun; }
    bool IsKQCompiledForDifferentCodeID() const override { return compiledForDifferentCodeID; }

    // -- State
    void SetCompiledBad() override;
    void SetKQCompiledForDifferentCodeID() override { compiledForDifferentCodeID = true; }
    void SetKQExecState(KQExecState state, bool notify) override;
    void SetKQActive() override;
    void SetKQIdle() override;  // also ends free running
    void SetKQSuspended() override { SetKQExecState(kKQSuspended, true); }
    void SetKQRetrying() override { SetKQExecState(kKQRetrying, true); }
    void SetKQResuming() override { SetKQExecState(kKQResuming, true); }
    void SetKQFreeRun(bool on) override;
    void SetSubKQNotReservable(bool on);
    void IncDecReservedCount(int16_t delta);  // never below 0
    void KQIsReserved(bool running);          // call when a caller reserves the unit; `running` tells whether the caller's run has reached it
    void KQIsReservedClear();
    void UpdateRunningState() override;  // call when the unit's data space has started or stopped running
    void AdjustPriorityFor(Gexon* caller) override;
    void AdjustPriority() override;  // raises it to the highest priority of its callers; never lowers it
    // Adjusts the priority of a clone that one of the callers now has for itself.
    void AdjustPriorityOfNew(Gexon* clone);
    // Gives a clone of the unit's pool the unit's priority, and so all units that the clone calls.
    void ShareSystemWith(DSHeader* pooledClone);

    // -- Running
    [[nodiscard]] MgErr Go() override;  // returns kKQBadErr, kWrongStateErr or kNoExecBehaviorErr
    void Resume() override;
    void Retry() override;
    void CallCleanupProcs() override;
    void CallResetCleanupProcs() override;

    // -- Panel
    void SetDSFPHeapStatus(bool panelPresent, Recording recording) override;
    // Clears the flags in noticeFlagsToClear first.
    void FPDCOOpFlagsSet(int32_t element, uint32_t noticeFlagsToSet, uint32_t noticeFlagsToClear) override;
    void SetDSWindowStatus(bool open) override;
    void OpValueUpdate(int32_t elementOrAll, Bool32 force) override;
    void SetDefaultVal(int32_t elementOrAll, Bool32 toDefault) override;
    void SignalFPActivity() override;

private:
    void SetKQExecStatePrivate(KQExecState state, bool notify) override;
    void SetKQFreeRunPrivate(bool on) override;
    void SetSubKQNotReservablePrivate(bool notReservable) override { SetFlag(kKQSubKQNotReservable, notReservable); }
    void SetDSRunningFlagPrivate(uint8_t isRunning) override;
    void IncDecReservedCountPrivate(int16_t delta) override;
    void SetSuspendOnCallPrivate(bool on) override;
    MgErr GoPrivate() override;
    void SetDSFPHeapStatusPrivate(bool panelPresent, bool record) override;
    void SetDSWindowStatusPrivate(bool open) override;
    void FPDCOOpFlagsSetPrivate(int32_t element, uint32_t noticeFlagsToSet, uint32_t noticeFlagsToClear) override;
    void OpValueUpdatePrivate(int32_t elementOrAll, Bool32 value) override;
    void UpdateRunningStatePrivate() override;
    void SetDefaultValPrivate(int32_t elementOrAll, Bool32 toDefault) override;
    void KQIsReservedPrivate(bool running, KQExecState oldState) override;
    void KQIsReservedClearPrivate() override;
    void ResumePrivate() override;
    void RetryPrivate() override;
    void CallCleanupProcsPrivate() override;
    void CallResetCleanupProcsPrivate() override;
    void SignalFPActivityPrivate() override;

    // Every change that the unit's mirrors have to repeat goes through this function. Server-only
    // methods are carried out only by the object where the unit runs.
    template <class Result, class... Params, class... Args>
    Result Change(fq::jq::remoteobject::RemoteKQMethodID id, Result (ISetKQRunState::*change)(Params...), Args... args)
    {
        const MirroredChange mirrored(this, id, {int32_t(args)...});
        return IsServer() || !IsServerOnly(id) ? (this->*change)(args...) : Result();
    }

    bool Has(KQPersistFlags1 flag) const { return bool(m_settings.flags & flag); }
    void SetFlag(KQPersistFlags1 flag, bool on) { m_settings.flags = on ? m_settings.flags | flag : m_settings.flags & ~flag; }
    DSHeader* Header() const;     // null if the unit has no data space
    bool HasOneInstance() const;  // if so, its callers take turns
    MgErr CheckCanGo() const;
    MgErr LocalGoRights();
    void PrepareHierarchy();
    void GiveUpRun();
    bool EndSuspension();
    void Requeue(OrNull<QElement*> clump, const char* reportWithout);
    int32_t PriorityOfCallers(DSHeader* header, bool* refreshInOut) const;
    void AdjustPriorityOf(DSHeader* header);
    void AdjustPriorityOf(DSHeader* header, int32_t callersPriority, bool refresh);
    void AdjustCalleesOf(Gexon* caller);

    const Settings m_settings;
};
