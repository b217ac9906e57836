// The stages of KQNormalCRoutine. A clump's stage tells what it needs when it enters the engine's
// part of a unit's run. Compiled code uses their numbers.
#pragma once
#include <cstdint>

// The stages behind "->" are those that the engine may set next. Otherwise the stage is set by the
// code that starts the clump, or before the clump's next call; * marks stages that compiled code
// sets.
enum RunStage : uint32_t {
    // Stages of the go element of a unit that was started by itself, and of the element of its
    // invariant code
    kStageStart = 0,             // -> EnterCode, Finish, TellOfEnd
    kStageEnterCode = 28,        // takes the data space as a caller would; repeated while it waits -> ReleaseAndFinish, Finish, TellOfEnd
    kStageReleaseAndFinish = 5,  // set while the unit's code runs -> Finish, TellOfEnd
    kStageFinish = 6,            // set while the unit's code runs -> TellOfEnd
    kStageTellOfEnd = 29,        // notifies the main thread again, after memory was exhausted at the first attempt

    // Stages of the go element of a unit that runs for a caller outside compiled code. The call may
    // change to another execution system before stages 8 and 9
    kStageCalleeDone = 2,   // first stage -> EnterCaller, CallerDone, EndOfCall, TellOfEnd
    kStageEnterCaller = 8,  // -> CallerDone
    kStageCallerDone = 7,   // set while the caller's code runs -> EndOfCall, TellOfEnd
    kStageEndOfCall = 9,    // -> TellOfEnd

    // Stages of the go element of a unit that serves as a probe
    kStageProbeCall = 26,  // first stage -> ProbeDone
    kStageProbeDone = 27,  // set while the probe's code runs

    // Stages of the callee element of a unit that compiled code calls. The compiled code receives a
    // RunStatus. If the call waits for the panel, the panel's code lets it continue
    kStageCheckPanel = 10,      // * -> TakeInputs
    kStageTakeInputs = 11,      // the panel is up to date -> AfterPanel, Failed
    kStageTakeInputsOnly = 23,  // * -> Failed
    kStagePanelNotice = 12,     // * -> AfterPanel
    kStageAfterPanel = 13,      // the panel is open
    kStageStopNotice = 14,      // * -> AfterStop
    kStageAfterStop = 15,       // the panel is closed
    kStageShowOutputs = 16,     // * -> Failed
    kStageEndOfCallee = 17,     // * -> AfterFinish, Failed
    kStageAfterFinish = 18,     // all parts of the engine that follow the run were notified of its end
    kStageFailed = 19,          // a value couldn't be copied, and the run ends -> AfterFinish

    // Stages of any clump of a unit with debugging support
    kStageBeforeNode = 20,  // * also used behind a node -> AfterProbe, AfterPause, InCode
    kStageErrorStop = 22,   // *
    kStageAfterProbe = 24,  // probes have received the values -> BeforeNode while a probe is busy, AfterPause, InCode
    kStageAfterBreak = 25,  // * -> AfterPause, InCode
    kStageAfterPause = 21,  // the debugger has let the clump continue -> InCode

    // Clumps never enter KQNormalCRoutine with these stages
    kStageOfAnother = 1,         // the clump belongs to another data space
    kStageRunning = 3,
    kStageInCode = 4,
    kStageInLibrary = ~0u,  // while the clump's code runs an external function
};
