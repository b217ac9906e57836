// One call of KQNormalCRoutine, with which a clump enters the engine's part of a unit's run. Only
// for this folder.
#pragma once
#include "components/CodeEvents.h"
#include "components/Forward.h"
#include "exec/systems/EContext.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/running/RunStage.h"

// Runs the unit's own code on the context's thread until it has to wait for the first time.
void* EnterEntryOf(DSHeader* header, EContext* runner);

// Result for compiled code that has called the engine instead of jumping to it.
enum RunStatus : uintptr_t { kRunWaits = 0, kRunGoesOn = 1, kRunIsReset = 2, kRunAfterStop = 3, kRunIsOver = 4 };

struct SStepArgs;

class UnitRun {
public:
    UnitRun(DSHeader* header, QElement* clump) : m_header(header), m_clump(clump) {}

    void* Do(RunStage stage);

private:
    bool IsGo() const { return m_clump == &m_header->goElement; }
    DSHeader* Caller() const;
    void* Refuse(const char* report) const;

    // For a unit that was started by itself
    void* Start();
    MgErr CopyInTopLevelData();
    void* EnterCode();
    void* EnterAcquired();
    void* Finish();
    void* TellOfEnd();
    void* ReleaseAndFinish();

    // For a unit that runs for a caller outside compiled code
    void* CalleeDone();
    void DeliverOutputs();
    bool HasToHopTo(ESystemIndex systemIndex) const;            // whether the call asks for this system and runs on another one
    void* HopTo(ESystemIndex systemIndex, RunStage nextStage);  // continues on that system
    void* EnterCaller();
    void* CallerDone();
    void* EndOfCall();
    void EndSynchronousCall();

    // For a unit that compiled code calls
    static void* Status(RunStatus status) { return reinterpret_cast<void*>(status); }
    QElement& Callee() const { return m_header->entry.callee; }
    bool IsCalleeReset() const { return Callee().isBeingStopped && !m_header->resetWithoutElement; }
    void* CheckPanel();
    bool PanelHasToCatchUp() const;
    void* TakeInputs();
    MgErr CopyInputs(bool alsoForPanel);
    MgErr CopyToPanel(int32_t panelElement);
    RunStatus SuspendAndTell(QElementState state, CodeEvent code, uint32_t panelFlags);  // DSPanelFlags
    void* PanelNotice(bool isAsked);
    void* AfterPanel();
    void* StopNotice();
    void* ShowOutputs();
    void* EndOfCallee();
    void* TakeInputsOnly();

    // For debugging
    const SStepArgs* StopRecord() const { return static_cast<const SStepArgs*>(m_clump->savedResumePoint); }
    bool IsAtUnwatchedNode() const;
    void* GoOn();
    void* Resume();
    void* Leave();
    void* BeforeNode();
    void* ErrorStop();
    void* AfterProbe();
    void* ProbeCall();
    void* ProbeDone();

    DSHeader* const m_header;
    QElement* const m_clump;
};
