// What debugs one unit: breakpoints, steps, and the highlighting of its nodes. The unit owns it.
#pragma once
#include "headless/interfaces/Forward.h"

struct SStepArgs;

// An element stands at a node that somebody watches.
struct SingleNodeExecRec {
    Gexon* unit;
    uint32_t element;        // its index
    int32_t step;            // 1: stepping; else the break flags that the node has
    int32_t nodeFlags;       // as they were found
    int32_t node;            // to report; 0: none
    const SStepArgs* args;   // in the unit's data space
    uint32_t callerID;       // the server's, of the calling unit; 0: none
    int32_t callerNode;
    int32_t stops;           // 1: a step or break was taken
    int32_t breaks;          // the flags that took it
};
static_assert(sizeof(SingleNodeExecRec) == 40);

class IDebugger {
public:
    virtual ~IDebugger() = default;

    virtual bool IsPaused() const { return false; }
    virtual bool IsSingleStepping() const { return false; }
    virtual bool IsHiliting() const { return false; }
    virtual void SetKQPaused() {}
    virtual void SetKQOn() {}                 // it goes on
    virtual void ChgDSNodeDBGFlagsFlags(int32_t node, int32_t flags, bool on) {}  // NodeDebugFlags; node -1: all
    virtual void KQWasReset(int32_t node) {}  // -1: the unit as a whole
    virtual bool GetCallerNIdx(Gexon** unit, int32_t* node) { return false; }  // who called it when it last paused

    // From threads that run the unit. Who gets a record fires its element, then or later.
    virtual MgErr KQInitProcStage(int32_t nodes) { return kNoErr; }
    virtual void ClearHiliteQueue() {}
    virtual void SingleNodeExecEvent(const SingleNodeExecRec&) {}

    // On the main thread.
    virtual void SubKQCall(bool entering, int32_t callerNode, DSHeader* caller) {}
    virtual void SStepComplete() {}
};
