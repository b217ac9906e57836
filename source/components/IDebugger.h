// The debugger of one unit: breakpoints, single steps, and highlighting of nodes. The unit owns it.
//
// A clump that reaches a marked node is held there until the node is fired. Node numbers start at 1, which stands
// for the whole unit. kAllNodes means each node, and numbers without a node are ignored.
//
// Observers are notified of each change. While there are observers, changes requested inside a transaction take
// effect at its end. Any thread may call the methods, unless their comment says otherwise.
#pragma once
#include "components/Forward.h"
#include <set>
#include <vector>

class BinDataReader;
class BinDataWriter;
struct SStepArgs;
namespace fq::jq::remoteobject { class RChannel; }

// Reports that an element has reached a node that is being watched.
struct SingleNodeExecRec {
    Gexon* unit;
    uint32_t element;        // index of the element
    int32_t step;            // 1 while stepping, else the node's break flags
    int32_t nodeFlags;       // flags of the node when the element reached it
    int32_t node;            // node to report, or 0
    const SStepArgs* args;   // lies in the unit's data space
    uint32_t callerID;       // server's number of the calling unit, or 0
    int32_t callerNode;
    int32_t stops;           // 1 if a step or break stops the element
    int32_t breaks;          // the flags that caused the stop
};
static_assert(sizeof(SingleNodeExecRec) == 40);

constexpr int32_t kAllNodes = -1;

class IDebugger {
public:
    virtual ~IDebugger() = default;

    // -- State of the unit
    virtual bool IsHiliting() const { return false; }
    virtual bool IsPaused() const { return false; }
    virtual bool IsSingleStepping() const { return false; }
    bool isBeingDebugged() const { return IsHiliting() || IsPaused() || IsSingleStepping(); }
    virtual void SetKQPaused() {}                          // pauses the unit, which can then run in single steps
    virtual void SetKQOn() {}                              // ends the pause, also for elements that are held at nodes
    virtual void KQUpdateSStepMask(bool on) {}             // turns stopping at each node on or off
    virtual void HiliteOn() {}
    virtual void HiliteOff() {}                            // fires all held nodes, unless the unit is stepping

    // -- Marks of nodes. Clones share the unit's breakpoints.
    virtual void ChangeBreakPoint(int32_t nodeOrAll, bool on, bool isNode) {}  // isNode false: the breakpoint is on a wire behind the node
    virtual void ChangeTempBreakPoint(int32_t nodeOrAll, bool on) {}      // such a breakpoint stops only once
    virtual void ChangeHiliting(int32_t nodeOrAll, bool on) {}
    virtual void ChangeSingleStepping(int32_t nodeOrAll, bool on) {}
    virtual void ChgDSNodeDBGFlagsFlags(int32_t nodeOrAll, int32_t nodeDebugFlags, bool on) {}  // flags: NodeDebugFlags
    virtual int32_t RemoveBreakPoints() { return 0; }                     // returns the number of nodes that had one
    virtual bool HasNodeBreakPoint(int32_t node) const { return false; }
    virtual bool HasSigBreakPoint(int32_t node) const { return false; }   // on a wire behind the node
    virtual bool HasBreakPoint(int32_t node) const { return false; }      // on the node or on a wire behind it
    virtual bool HasBreakPoints() const { return false; }
    virtual void CopyHiliteTableInfo(DSHeader* clone) const {}            // copies the breakpoints to the clone
    virtual void SetTmpBreakPtAtCallerNIdx() {}                           // stops in the calling unit when this one has ended
    virtual void SetOpenFPWhenSteppedIn(int32_t node) {}                  // makes the unit that this node calls stop when it begins

    // -- Held nodes
    virtual void Fire(int32_t nodeOrAll) {}                // fires the first held element that reports this node
    virtual void StopStep() {}                             // fires all held elements
    // Return false, and leave the outputs unchanged, if no node is held or no unit has called. GetPendingNodeIdx
    // gives the held node that is shown first.
    virtual bool GetPendingNodeIdx(OrNull<int32_t*> nodeToReport, OrNull<int32_t*> nodeToShow) const { return false; }
    virtual bool GetCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const { return false; }
    // Appends the callers to both lists, the direct caller first. A caller that has been deleted is null.
    virtual void GetKQCallStack(std::vector<Gexon*>& callers, std::vector<int32_t>& nodes) const {}
    // The caller from which a step led into this unit.
    virtual bool LastReportedCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const { return false; }

    // -- Highlighting: held nodes that haven't been shown yet
    virtual bool GetExecHiliteNode(int32_t* node) const { return false; }  // gives the latest one
    virtual bool DoneHiliting(int32_t node) { return false; }              // call when the node has been shown; false if it wasn't waiting
    virtual void ClearHiliteQueue() {}
    virtual bool IsHiliteQueueEmpty() const { return true; }
    virtual void PrimeNodes(int32_t firstNodeOrAll, int32_t count) {}  // marks count nodes; the first may be -1
    virtual void PrimeQElements(const std::set<int32_t>& clumpIndexes) {}

    // -- Observers. The owner of a channel must remove it before deleting it. Removing the last observer also
    // removes all marks, and lets held elements run on. Main thread only.
    virtual MgErr AddObserver(fq::jq::remoteobject::RChannel* channel) { return kNoErr; }  // returns kMemErr if memory runs out
    virtual MgErr RemoveObserver(fq::jq::remoteobject::RChannel* channel) { return kArgErr; }  // returns kArgErr if it wasn't an observer
    virtual uint32_t GetServerRef() const { return 0; }    // number by which observers name the debugger, or 0
    virtual void SetServerRef(uint32_t refOrNone) {}
    virtual void ServerClientTransition(bool toServer) {}
    virtual void Flatten(BinDataWriter& writer) const {}          // writes the state for an observer
    // Reads a state that Flatten has written. With `merge`, breakpoints are only added. *changed tells whether
    // marks of nodes have changed. Returns kCorruptErr, and changes nothing, if the data are damaged.
    virtual MgErr Sync(BinDataReader& reader, bool merge, OrNull<bool*> changed) { return kNoErr; }

    // -- Change only the displayed state, not how the unit runs. Observers aren't notified.
    virtual void UNSAFE_SetPauseState() {}
    virtual void UNSAFE_SetHiliteState() {}
    virtual void UNSAFE_SetPauseHiliteState() {}
    virtual void UNSAFE_ResetPauseState() {}
    virtual void UNSAFE_ResetHiliteState() {}
    virtual void UNSAFE_ResetPauseHiliteState() {}

    // -- Called by threads that run the unit
    // Call for a new data space: nothing is marked in it. Returns kMemErr if memory runs out.
    virtual MgErr KQInitProcStage(int32_t nodeCount) { return kNoErr; }
    virtual void SingleNodeExecEvent(const SingleNodeExecRec& event) {}    // the receiver must fire the record's element, at once or later
    // Main thread. callerNodeOrNone and callerServerKQIDOrNone, the server's number of the caller, are both 0 if
    // there is no caller.
    virtual void SubKQCall(bool entering, int32_t callerNodeOrNone, uint32_t callerServerKQIDOrNone) {}
    virtual void SStepComplete() {}                                  // main thread
};
