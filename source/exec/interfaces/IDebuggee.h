// The side of the debugger that lies in running units: break points, steps and probes of their nodes. One object serves
// all data spaces.
#pragma once
#include "headless/interfaces/Component.h"
#include "headless/interfaces/Forward.h"

struct DSInit;

class IDebuggee {
public:
    constexpr virtual ~IDebuggee() = default;

    virtual int32_t KQInitProcStage(DSHeader*, DSInit*) { return 0; }  // the data space is being initialised
    virtual void KQDisposeProcStage(DSHeader*) {}
    virtual void CodeResetStage(DSHeader*) {}
    virtual void CallerOptionsStage(DSHeader*) {}                      // a caller's wishes were taken over
    virtual void SubKQFinishStage(DSHeader*) {}                        // a sub-unit has run
    virtual bool HighlightsAllKQs() { return false; }                  // a person watches the execution of every unit
};
