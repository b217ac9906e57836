// The stages of KQNormalCRoutine: what a clump wants when it enters the engine's side of a unit's run. Compiled code knows them by number.
#pragma once
#include <cstdint>

// Behind "->" stand those that the engine lets follow. Otherwise who starts the clump or its next call sets the stage anew, and so does
// compiled code where a star stands.
enum RunStage : uint32_t {
    // The go element of a unit that was started by itself, and the element of its invariant code
    kStageStart = 0,             // -> EnterCode, Finish, TellOfEnd
    kStageEnterCode = 28,        // as a caller would; again while it waits -> ReleaseAndFinish, Finish, TellOfEnd
    kStageReleaseAndFinish = 5,  // set while the unit's code runs -> Finish, TellOfEnd
    kStageFinish = 6,            // set while the unit's code runs -> TellOfEnd
    kStageTellOfEnd = 29,        // once more, because there was no memory for it

    // The go element of a unit that runs for a caller from outside compiled code. The call may change the system before 8 and 9
    kStageCalleeDone = 2,        // where it starts -> EnterCaller, CallerDone, EndOfCall, TellOfEnd
    kStageEnterCaller = 8,       // -> CallerDone
    kStageCallerDone = 7,        // set while the caller's code runs -> EndOfCall, TellOfEnd
    kStageEndOfCall = 9,         // -> TellOfEnd

    // The go element of a probe that is a unit
    kStageProbeCall = 26,        // where it starts -> ProbeDone
    kStageProbeDone = 27,        // set while the probe's code runs

    // The callee element of a unit that compiled code calls, which hears a RunStatus. Where the call waits, the panel's side lets it go on
    kStageCheckPanel = 10,       // * -> TakeInputs
    kStageTakeInputs = 11,       // the panel has caught up -> AfterPanel, Failed
    kStageTakeInputsOnly = 23,   // * -> Failed
    kStagePanelNotice = 12,      // * -> AfterPanel
    kStageAfterPanel = 13,       // it is open
    kStageStopNotice = 14,       // * -> AfterStop
    kStageAfterStop = 15,        // the panel is closed
    kStageShowOutputs = 16,      // * -> Failed
    kStageEndOfCallee = 17,      // * -> AfterFinish, Failed
    kStageAfterFinish = 18,      // who wanted to hear of the end has heard
    kStageFailed = 19,           // a value could not be copied, and the run ends -> AfterFinish

    // Any clump of a unit with debugging support
    kStageBeforeNode = 20,       // * also behind one -> AfterProbe, AfterPause, InCode
    kStageErrorStop = 22,        // *
    kStageAfterProbe = 24,       // probes have seen the values -> BeforeNode while one is busy, AfterPause, InCode
    kStageAfterBreak = 25,       // * -> AfterPause, InCode
    kStageAfterPause = 21,       // somebody lets it go on -> InCode

    // Nobody enters with these
    kStageOfAnother = 1,         // the clump belongs to another data space
    kStageRunning = 3,
    kStageInCode = 4,
    kStageInLibrary = ~0u,       // while the clump's code is in an outside function
};
