// The execution of a program unit, from the outside: its state, and everything that starts, resumes or changes a running
// instance of it. Every unit has one.
//
// It takes no lock. The main thread starts units and changes their state; SignalFPActivity, and the questions, may come
// from any thread.
#pragma once
#include "config/KQFlags.h"
#include "context/IKQExecutionState.h"
#include "context/KQTypes.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "exec/systems/EContext.h"
#include "exec/units/KQExecutionRecord.h"

class KQExecutionInterface final : public ISetKQRunState, public IKQExecutionState, public KQExecutionRecord {
public:
    // Where the unit keeps what execution shares with it.
    struct Settings {
        KQPersistFlags1& flags;
        const int16_t& priority;
        const int32_t& prefExecSystem;  // a class; -1: the caller's
    };
    // RunsHere: units of the context run in this engine.
    KQExecutionInterface(Gexon* owner, KQTypes type, const Settings& settings, const JQContext* context, bool runsHere);

    bool InheritsFrom(QuadChar type) const override { return type == MakeQuadChar("KQEX") || ISetKQRunState::InheritsFrom(type); }

    // -- Questions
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
    void SetKQIdle() override;  // ends free running, too
    void SetKQSuspended() override { SetKQExecState(kKQSuspended, true); }
    void SetKQRetrying() override { SetKQExecState(kKQRetrying, true); }
    void SetKQResuming() override { SetKQExecState(kKQResuming, true); }
    void SetKQFreeRun(bool on) override;
    void SetSubKQNotReservable(bool on);
    void IncDecReservedCount(int16_t delta);  // never below 0
    void KQIsReserved(bool running);          // by a caller; running: the caller's run has come here
    void KQIsReservedClear();
    void UpdateRunningState() override;       // after its data space began or ended to run
    void AdjustPriorityFor(Gexon* caller) override;
    void AdjustPriority() override;           // to the highest of its callers; never lowers it
    void AdjustPriorityOfNew(Gexon* clone);   // which one of them has for itself from now on
    void ShareSystemWith(DSHeader* pooledClone);  // clones of the unit's pool are as urgent as the unit, and with them what they call

    // -- Running
    [[nodiscard]] MgErr Go() override;        // kKQBadErr, kWrongStateErr, kNoExecBehaviorErr
    void Resume() override;
    void Retry() override;
    void CallCleanupProcs() override;
    void CallResetCleanupProcs() override;

    // -- Panel
    void SetDSFPHeapStatus(bool panelPresent, Recording recording) override;
    void FPDCOOpFlagsSet(int32_t element, ElementNotices noticeFlagsToSet, ElementNotices noticeFlagsToClear) override;  // clears first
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
    void FPDCOOpFlagsSetPrivate(int32_t element, ElementNotices noticeFlagsToSet, ElementNotices noticeFlagsToClear) override;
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

    // Each change that mirrors have to follow comes through here. Orders only go to the object that can carry them out.
    template <class Result, class... Params, class... Args>
    Result Change(fq::jq::remoteobject::RemoteKQMethodID id, Result (ISetKQRunState::*change)(Params...), Args... args)
    {
        const MirroredChange mirrored(this, id, {int32_t(args)...});
        return IsServer() || !IsServerOnly(id) ? (this->*change)(args...) : Result();
    }

    bool Has(KQPersistFlags1 flag) const { return bool(m_settings.flags & flag); }
    void SetFlag(KQPersistFlags1 flag, bool on) { m_settings.flags = on ? m_settings.flags | flag : m_settings.flags & ~flag; }
    DSHeader* Header() const;  // null without a data space
    bool HasOneInstance() const;  // its callers take turns
    MgErr CheckCanGo() const;
    MgErr LocalGoRights();
    void PrepareHierarchy();
    void GiveUpRun();
    bool EndSuspension();
    void Requeue(OrNull<QElement*> clump, const char* reportWithout);
    int32_t PriorityOfCallers(DSHeader* header, bool* refreshInOut) const;
    void AdjustPriorityOf(DSHeader* header);
    void AdjustPriorityOf(DSHeader* header, UnitPriority callersPriority, bool refresh);
    void AdjustCalleesOf(Gexon* caller);

    const Settings m_settings;
};
