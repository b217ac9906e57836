// An execution observer that does nothing. Tests override the functions that they need.
#pragma once
#include "exec/systems/ExecObserver.h"

// Gives the callbacks of the execution observer empty bodies, so that a derived observer contains
// only the events it wants to record. It keeps no state.
struct SilentObserver : IExecutionObserver {
    void SubKQEntrance(EContext*, QElement*, QElement*, int32_t) override {}
    void SubKQEntranceFromExit(EContext*, KQEntryRec*, QElement*, QElement*, QElement*) override {}
    void EnqueuedElement(QElement*) override {}
    void SuspendElement(int32_t) override {}
    // The number behind the pointer stays as the caller set it, so a caller that reads it
    // afterwards must have given it a value.
    void PrepareToSuspendElement(QElement*, int32_t*) override {}
    // SuspendExecution and ResumeExecution have two overloads each. A subclass that overrides one
    // hides the other for calls through the subclass type, but calls through IExecutionObserver
    // still reach both.
    void SuspendExecution(QElement*) override {}
    void SuspendExecution(EContext*, QElement*) override {}
    void SuspendExecutionAndSync(EContext*, QElement*) override {}
    void ResumeExecution(QElement*) override {}
    void ResumeExecution(EContext*, QElement*) override {}
    void KQExit(EContext*, QElement*, KQEntryRec*, DSHeader*) override {}
    void SyncronizeState(SyncronizeExtent, EContext*, QElement*) override {}
    void NormalKQInit(DSHeader*) override {}
    void NormalKQDispose(DSHeader*) override {}
    void ErrorIO(DSHeader*, int32_t, int32_t) override {}
    void TraceGo(QElement*, DSHeader*) override {}
    void TraceFinish(QElement*, DSHeader*) override {}
    void CallChainIDUpdate(EContext*, QElement*, DSHeader*, int32_t) override {}
    void StartGlobalAccess(QElement*, GlobProfRec*) override {}
    void StopGlobalAccess(QElement*, GlobProfRec*) override {}
    void StartGlobalAccessWithData(QElement*, GlobProfRec*, DSHeader*, const uint8_t*, FPDCOInfoTableEntry*) override {}
    void TurnOffProfiling(EContext*) override {}
    void SuspendProfiling(QElement*) override {}
    void ResumeProfiling(QElement*) override {}
};
