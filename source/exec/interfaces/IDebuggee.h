// The side of the debugger that lies in running units: break points, steps and probes of their nodes. One object serves
// all data spaces. Its state is in them, a byte for each purpose, so requests from the main thread need no lock.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/Flags.h"
#include <set>
#include <utility>
#include <vector>

struct DSInit;

// What compiled code with debugging support hands over before and after each node.
struct SStepArgs {
    uint32_t reserved;
    int32_t goOnCode, abortCode;  // offsets in the code block
    uint32_t stage;               // 0 and 1: before the node; 2: after it
    int32_t probes[2];
    int32_t node;
    int32_t reservedToo;
    int32_t nodeToShow;           // by highlighting
    int32_t nodeToReport;
    int32_t nextCall;             // the node of the next call of a unit
    int32_t callOffset;           // of that call's record
};

enum NodeDebugFlags : uint8_t {
    kNodeUnmarked = 0,
    kNodeStep = 0x01,
    kNodeHilite = 0x02,
    kNodeTempBreak = 0x04,
    kNodeSignalBreak = 0x08,      // on a wire
    kNodeBreak = 0x10,
    kNodePause = 0x20,
    kNodePauseLater = 0x40,       // at its next beginning
};
FLAGS(NodeDebugFlags)

class IDebuggee {
public:
    // The debugger's requests. Nodes count from 1; -1 stands for all of them. Numbers that name no node do nothing.
    virtual void ChangeNodeDebugSettings(DSHeader* header, int32_t nodeOrAll, NodeDebugFlags flags, bool on) {}
    virtual void ChangeTempBreakPoint(DSHeader* header, int32_t nodeOrAll, bool on) {}
    // probeFlags of a node: 1 if it has probes, 2 if it keeps its values for later ones.
    virtual void ChangeProbeFlag(DSHeader* header, int32_t node, uint8_t probeFlags, bool on) {}
    virtual uint8_t ProbeFlag(DSHeader* header, const SStepArgs* args) { return 0; }
    virtual NodeDebugFlags SStepFlag(DSHeader* header, int32_t node) { return kNodeUnmarked; }
    virtual void SetNodeHState(DSHeader* header, int32_t node, uint8_t isHilited) {}
    // flags: the NodeDebugFlags of one node, added up.
    virtual int32_t LoadSStepFlags(DSHeader* header, int32_t count, const uint8_t* flags) { return 0; }  // of all nodes, or nothing changes
    virtual int32_t RemoveBreakPoints(DSHeader* header) { return 0; }                // only counts the nodes that have one
    virtual void CopyHiliteTableInfo(DSHeader* clone, const DSHeader* source) {}  // break points, and nothing else
    virtual void PrimeNodes(DSHeader* header, int32_t firstNodeOrAll, int32_t count) {}  // count nodes, also from -1 on
    virtual void PrimeQElements(DSHeader* header, const std::set<int32_t>& clumpIndexes) {}
    virtual void SetOpenFPWhenSteppedIn(DSHeader* header, int32_t node) {}           // the unit called there pauses as it begins
    virtual void ForgetStepsInto(DSHeader* header) {}                                // no called unit does so any more
    virtual void SetTmpBreakPtAtCallerNIdx(DSHeader* header) {}
    virtual int32_t Fire(DSHeader* header, uint32_t clumpIndex) { return 0; }        // a held element runs on. 1: there is none
    // Who called the running unit; each output may be null. And all levels, the direct caller first: server ids and nodes.
    virtual bool GetCallerNIdx(DSHeader* header, OrNull<Gexon**> unit, OrNull<int32_t*> node) { return false; }
    virtual void GetKQCallStack(DSHeader* header, std::vector<std::pair<uint32_t, int32_t>>& callers) {}

    // Stages of a unit's life, from the threads that run it.
    virtual MgErr KQInitProcStage(DSHeader* header, DSInit* init) { return kNoErr; }
    virtual void KQDisposeProcStage(DSHeader* header) {}
    virtual void CodeResetStage(DSHeader* header) {}
    virtual void SubKQStartUpStage(DSHeader* header) {}                              // of a callee, when its caller's wishes are known
    virtual void SubKQFinishStage(DSHeader* header) {}
    // Whether the element has to pause. Then it is queued again later, perhaps before this returns.
    virtual bool SingleNodeExec(QElement* clump, const SStepArgs* args) { return false; }
    virtual void SStepCallStage(DSHeader* header, const SStepArgs* args) {}
    virtual void SStepProbesCompleteStage(DSHeader* header, QElement* clump) {}
    virtual void SStepCompleteStage(DSHeader* header, const SStepArgs* args) {}
    virtual bool HighlightsAllKQs() { return false; }                         // a person watches the execution of every unit
};

inline IDebuggee& TheDebuggee() { return Component<IDebuggee>::Get(); }
