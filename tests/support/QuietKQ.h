// An idle unit that accepts every order and does nothing. Tests override the functions that matter to them.
#pragma once
#include "context/IKQExecutionState.h"
#include "context/KQTypes.h"
#include "core/MgErr.h"

// Gives the execution-state interface fixed answers: most queries return false or null, the state
// is idle and the kind is standard, while the setters have empty bodies. The class has no fields,
// so an order such as SetKQActive or SetCompiledBad doesn't change what GetKQExecState or
// IsCompileBad answers next. A test that needs an order to stick must override both the setter and
// its query, as TestKQ does for the compile flag.
class QuietKQ : public IKQExecutionState {
public:
    bool IsReentrantKQ() const override { return false; }
    bool IsFullReentrantKQ() const override { return false; }
    bool IsSubroutineKQ() const override { return false; }
    bool IsPooledReentrantKQ() const override { return false; }
    bool IsCompileBad() const override { return false; }
    bool CloneListInstances() override { return false; }
    KQExecState GetKQExecState() const override { return kKQIdle; }
    bool CanReset() const override { return false; }
    void SetCompiledBad() override {}
    bool HasBadSubKQLink() const override { return false; }
    // There is no code, data space or owner behind this unit. Code that follows one of these three
    // pointers needs a subclass that supplies it.
    AlignedBlock* CodeBlock() const override { return nullptr; }
    DataSpace* DataBlock() const override { return nullptr; }
    Gexon* OwnerKQ() const override { return nullptr; }
    void Resume() override {}
    void Retry() override {}
    void SetKQRetrying() override {}
    void SetKQResuming() override {}
    KQTypes KQType() const override { return kStandardKQ; }
    bool GetKQFreeRun() const override { return false; }
    void SetKQFreeRun(bool) override {}
    void SetKQActive() override {}
    bool IsKQPaused() const override { return false; }
    void SetKQExecState(KQExecState, bool) override {}
    void SetKQIdle() override {}
    void SetKQSuspended() override {}
    // Reports success without starting anything, so a caller that checks only the error goes on as
    // if the order had worked.
    MgErr Go() override { return kNoErr; }
    void SetDSFPHeapStatus(bool, Recording) override {}
    void FPDCOOpFlagsSet(int32_t, uint32_t, uint32_t) override {}
    void SetDSWindowStatus(bool) override {}
    void OpValueUpdate(int32_t, int32_t) override {}
    void UpdateRunningState() override {}
    void SetDefaultVal(int32_t, int32_t) override {}
    void CallCleanupProcs() override {}
    void CallResetCleanupProcs() override {}
    void SignalFPActivity() override {}
    void AdjustPriority() override {}
    bool IsKQCompiledForDifferentCodeID() const override { return false; }
    void SetKQCompiledForDifferentCodeID() override {}
};
