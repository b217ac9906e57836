// What debugs one unit: breakpoints, steps, and the highlighting of its nodes. The unit owns it.
//
// A clump that comes to a marked node is held there until it is fired. Nodes count from 1, which stands for the unit as a whole;
// kAllNodes means each of them, and numbers that name no node do nothing.
//
// Who observes the debugger hears of each change. While somebody does, what is asked for inside a transaction happens at its end.
// Any thread may call, unless a line says otherwise.
#pragma once
#include "components/Forward.h"
#include <set>
#include <vector>

class BinDataReader;
class BinDataWriter;
struct SStepArgs;
namespace fq::jq::remoteobject { class RChannel; }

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

constexpr int32_t kAllNodes = -1;

class IDebugger {
public:
    virtual ~IDebugger() = default;

    // -- What the unit does
    virtual bool IsHiliting() const { return false; }
    virtual bool IsPaused() const { return false; }
    virtual bool IsSingleStepping() const { return false; }
    bool isBeingDebugged() const { return IsHiliting() || IsPaused() || IsSingleStepping(); }
    virtual void SetKQPaused() {}                          // a paused unit steps
    virtual void SetKQOn() {}                              // and goes on, whatever is held at a node
    virtual void KQUpdateSStepMask(bool on) {}             // it stops at each node, or no longer
    virtual void HiliteOn() {}
    virtual void HiliteOff() {}                            // held nodes are fired, unless it steps

    // -- Marks of nodes. Clones share the breakpoints
    virtual void ChangeBreakPoint(int32_t nodeOrAll, bool on, bool isNode) {}  // else on a wire behind that node
    virtual void ChangeTempBreakPoint(int32_t nodeOrAll, bool on) {}      // taken once
    virtual void ChangeHiliting(int32_t nodeOrAll, bool on) {}
    virtual void ChangeSingleStepping(int32_t nodeOrAll, bool on) {}
    virtual void ChgDSNodeDBGFlagsFlags(int32_t nodeOrAll, int32_t nodeDebugFlags, bool on) {}  // NodeDebugFlags
    virtual int32_t RemoveBreakPoints() { return 0; }                     // how many nodes had one
    virtual bool HasNodeBreakPoint(int32_t node) const { return false; }
    virtual bool HasSigBreakPoint(int32_t node) const { return false; }   // on a wire behind it
    virtual bool HasBreakPoint(int32_t node) const { return false; }      // either
    virtual bool HasBreakPoints() const { return false; }
    virtual void CopyHiliteTableInfo(DSHeader* clone) const {}            // gives it the breakpoints
    virtual void SetTmpBreakPtAtCallerNIdx() {}                           // it stops in its caller, once it is over
    virtual void SetOpenFPWhenSteppedIn(int32_t node) {}                  // the unit that is called there stops as it begins

    // -- Held nodes
    virtual void Fire(int32_t nodeOrAll) {}                // the first one that reports this node goes on
    virtual void StopStep() {}                             // all go on
    // Of the node that is shown first. False: none is held, or nobody called; the outputs, which may be null, stay as they are.
    virtual bool GetPendingNodeIdx(OrNull<int32_t*> nodeToReport, OrNull<int32_t*> nodeToShow) const { return false; }
    virtual bool GetCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const { return false; }
    virtual void GetKQCallStack(std::vector<Gexon*>& callers, std::vector<int32_t>& nodes) const {}  // appended, the direct caller first; null: it is gone
    virtual bool LastReportedCallerNIdx(OrNull<Gexon**> unit, OrNull<int32_t*> node) const { return false; }  // who has stepped into the unit

    // -- Highlighting: held nodes that nobody has shown yet
    virtual bool GetExecHiliteNode(int32_t* node) const { return false; }  // the latest one
    virtual bool DoneHiliting(int32_t node) { return false; }              // it has been shown; false: it wasn't waiting
    virtual void ClearHiliteQueue() {}
    virtual bool IsHiliteQueueEmpty() const { return true; }
    virtual void PrimeNodes(int32_t firstNodeOrAll, int32_t count) {}  // count nodes, also from -1 on
    virtual void PrimeQElements(const std::set<int32_t>& clumpIndexes) {}

    // -- Who observes it. A channel's owner removes it before it ends; when the last one goes, so do all marks, and what is held
    // goes on. Main thread
    virtual MgErr AddObserver(fq::jq::remoteobject::RChannel* channel) { return kNoErr; }  // kMemErr
    virtual MgErr RemoveObserver(fq::jq::remoteobject::RChannel* channel) { return kArgErr; }  // kArgErr: it didn't observe
    virtual uint32_t GetServerRef() const { return 0; }    // the number by which observers name it; 0: it has none
    virtual void SetServerRef(uint32_t refOrNone) {}
    virtual void ServerClientTransition(bool toServer) {}
    virtual void Flatten(BinDataWriter& writer) const {}          // its state, for an observer
    // Takes such a state over; with merge breakpoints are only added. *changed, which may be null: whether marks of nodes did.
    // kCorruptErr: nothing has changed.
    virtual MgErr Sync(BinDataReader& reader, bool merge, OrNull<bool*> changed) { return kNoErr; }

    // -- What it shows, and nothing that runs. Nobody hears of it
    virtual void UNSAFE_SetPauseState() {}
    virtual void UNSAFE_SetHiliteState() {}
    virtual void UNSAFE_SetPauseHiliteState() {}
    virtual void UNSAFE_ResetPauseState() {}
    virtual void UNSAFE_ResetHiliteState() {}
    virtual void UNSAFE_ResetPauseHiliteState() {}

    // -- From threads that run the unit
    virtual MgErr KQInitProcStage(int32_t nodeCount) { return kNoErr; }  // its data space is new, and nothing is marked. kMemErr
    virtual void SingleNodeExecEvent(const SingleNodeExecRec& event) {}    // who gets a record fires its element, then or later
    virtual void SubKQCall(bool entering, int32_t callerNodeOrNone, uint32_t callerServerKQIDOrNone) {}  // 0 and 0: no caller; the server's number of it. Main thread
    virtual void SStepComplete() {}                                  // main thread
};
