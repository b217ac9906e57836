// The part of the debugger that works inside running units: break points, single steps and probes.
// One object serves all data spaces. It keeps its state in the data spaces, in a separate byte for
// each purpose, so requests from the main thread need no lock.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/Flags.h"
#include <set>
#include <utility>
#include <vector>

struct DSInit;

// Passed by compiled code with debugging support before and after each node.
struct SStepArgs {
    uint32_t reserved;
    int32_t goOnCode, abortCode;  // offsets in the code block
    uint32_t stage;               // 0 and 1: before the node; 2: after it
    int32_t probes[2];
    int32_t node;
    int32_t reservedToo;
    int32_t nodeToShow;  // the node to highlight
    int32_t nodeToReport;
    int32_t nextCall;    // node of the next call of a unit
    int32_t callOffset;  // offset of that call's record
};

enum NodeDebugFlags : uint8_t {
    kNodeUnmarked = 0,
    kNodeStep = 0x01,
    kNodeHilite = 0x02,
    kNodeTempBreak = 0x04,
    kNodeSignalBreak = 0x08,  // break point on a wire
    kNodeBreak = 0x10,
    kNodePause = 0x20,
    kNodePauseLater = 0x40,  // pause at the node's next start
};
FLAGS(NodeDebugFlags)

class IDebuggee {
public:
    // Requests of the debugger. Nodes are numbered from 1; -1 stands for all nodes. Numbers without
    // a node are ignored.
    virtual void ChangeNodeDebugSettings(DSHeader* header, int32_t nodeOrAll, NodeDebugFlags flags, bool on) {}
    virtual void ChangeTempBreakPoint(DSHeader* header, int32_t nodeOrAll, bool on) {}
    // Flags of a node's probes: 1 if it has probes, 2 if it keeps its values for probes that are
    // added later.
    virtual void ChangeProbeFlag(DSHeader* header, int32_t node, uint8_t probeFlags, bool on) {}
    virtual uint8_t ProbeFlag(DSHeader* header, const SStepArgs* args) { return 0; }
    virtual NodeDebugFlags SStepFlag(DSHeader* header, int32_t node) { return kNodeUnmarked; }
    virtual void SetNodeHState(DSHeader* header, int32_t node, uint8_t isHilited) {}
    // Takes the NodeDebugFlags of each node. The count must be that of all nodes; otherwise nothing
    // changes.
    virtual int32_t LoadSStepFlags(DSHeader* header, int32_t count, const uint8_t* flags) { return 0; }
    virtual int32_t RemoveBreakPoints(DSHeader* header) { return 0; }             // only returns the number of nodes with break points
    virtual void CopyHiliteTableInfo(DSHeader* clone, const DSHeader* source) {}  // copies the break points only
    // Highlights nodes from firstNodeOrAll on. count is their number, even if firstNodeOrAll is -1.
    virtual void PrimeNodes(DSHeader* header, int32_t firstNodeOrAll, int32_t count) {}
    virtual void PrimeQElements(DSHeader* header, const std::set<int32_t>& clumpIndexes) {}
    virtual void SetOpenFPWhenSteppedIn(DSHeader* header, int32_t node) {}  // makes the unit that this node calls pause at its start
    virtual void ForgetStepsInto(DSHeader* header) {}                       // cancels all requests to pause in called units
    virtual void SetTmpBreakPtAtCallerNIdx(DSHeader* header) {}
    virtual int32_t Fire(DSHeader* header, uint32_t clumpIndex) { return 0; }  // lets a paused element continue; returns 1 if there is none
    // GetCallerNIdx stores which unit and node called the running unit; each output may be null.
    // GetKQCallStack stores the server IDs and nodes of all callers, the direct caller first.
    virtual bool GetCallerNIdx(DSHeader* header, OrNull<Gexon**> unit, OrNull<int32_t*> node) { return false; }
    virtual void GetKQCallStack(DSHeader* header, std::vector<std::pair<uint32_t, int32_t>>& callers) {}

    // Stages in the life of a unit, reported by the threads that run it.
    virtual MgErr KQInitProcStage(DSHeader* header, DSInit* init) { return kNoErr; }
    virtual void KQDisposeProcStage(DSHeader* header) {}
    virtual void CodeResetStage(DSHeader* header) {}
    virtual void SubKQStartUpStage(DSHeader* header) {}  // in a called unit, once the options of the call are known
    virtual void SubKQFinishStage(DSHeader* header) {}
    // Returns whether the element has to pause. It will be queued again later, perhaps even before
    // this function returns.
    virtual bool SingleNodeExec(QElement* clump, const SStepArgs* args) { return false; }
    virtual void SStepCallStage(DSHeader* header, const SStepArgs* args) {}
    virtual void SStepProbesCompleteStage(DSHeader* header, QElement* clump) {}
    virtual void SStepCompleteStage(DSHeader* header, const SStepArgs* args) {}
    virtual bool HighlightsAllKQs() { return false; }  // whether a person watches the execution of every unit
};

inline IDebuggee& TheDebuggee() { return Component<IDebuggee>::Get(); }
