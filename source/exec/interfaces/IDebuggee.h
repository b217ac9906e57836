// The side of the debugger that lies in running units: break points, steps and probes of their nodes. One object serves
// all data spaces.
#pragma once
#include "headless/interfaces/Component.h"
#include "headless/interfaces/Forward.h"

struct DSInit;

// What compiled code with debugging support hands over before and after each node.
struct SStepArgs {
    uint32_t reserved;
    int32_t goOnCode, abortCode;  // offsets in the code block
    uint32_t stage;               // 0 and 1: before the node; 2: after it
    int32_t probes[2];
    int32_t node;
    uint32_t reservedToo[2];
    int32_t nodeToReport;
    int32_t nextCall;             // the node of the next call of a unit
    int32_t callOffset;           // of that call's record
};

class IDebuggee {
public:
    constexpr virtual ~IDebuggee() = default;

    virtual int32_t KQInitProcStage(DSHeader*, DSInit*) { return 0; }  // the data space is being initialised
    virtual void KQDisposeProcStage(DSHeader*) {}
    virtual void CodeResetStage(DSHeader*) {}
    virtual void CallerOptionsStage(DSHeader*) {}                      // a caller's wishes were taken over
    virtual void SubKQFinishStage(DSHeader*) {}                        // a sub-unit has run
    virtual void ChangeTempBreakPoint(DSHeader*, int32_t node, bool on) {}
    virtual uint8_t ProbeFlag(DSHeader*, const SStepArgs*) { return 0; }
    // Whether the element has to pause. Then it is queued again later, perhaps before this returns.
    virtual bool SingleNodeExec(QElement*, const SStepArgs*) { return false; }
    virtual void SStepCallStage(DSHeader*, const SStepArgs*) {}
    virtual void SStepProbesCompleteStage(DSHeader*, QElement*) {}
    virtual void SStepCompleteStage(DSHeader*, const SStepArgs*) {}
    virtual bool HighlightsAllKQs() { return false; }                  // a person watches the execution of every unit
};
