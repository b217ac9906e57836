// A unit's debugger state as an object that others observe: what may change in it, and how they hear of it. Each change is a
// method of DebugMethods.h, which is committed: it runs here, and goes to everybody who observes.
#pragma once
#include "core/Flags.h"
#include "core/threads/Lock.h"
#include "debugger/PendingNode.h"
#include "exec/interfaces/IDebuggee.h"
#include "objects/remote/RemoteObj.h"

enum DebugStateBits : uint32_t { kDebugOff = 0, kDebugPaused = 1, kDebugStepping = 2, kDebugHiliting = 4 };
FLAGS(DebugStateBits)

class ISetDebuggerState : public fq::jq::remoteobject::RemoteObj {
public:
    static constexpr uint32_t kType = 0x44424753;  // "DBGS"

    // The server is the object of the engine where the unit runs. Throws std::bad_alloc.
    ISetDebuggerState(RDomain rDomain, bool isServer);
    ~ISetDebuggerState() override;

    uint32_t GetType() const { return kType; }
    bool InheritsFrom(QuadChar type) const override { return type == kType; }
    void SetServerRef(uint32_t refOrNone) override;
    MgErr AddRChannel(OrNull<fq::jq::remoteobject::RChannel*> channel) override;
    MgErr RemoveRChannel(OrNull<fq::jq::remoteobject::RChannel*> channel) override;

    bool IsObserved() const { return m_isObserved; }
    bool WasObserved() const { return m_wasObserved; }  // at any time
    void ExpectNobody() { m_wasObserved = true; }       // who marks the unit waits for no observer any more
    fq::jq::remoteobject::TxBuilder& Transactions() { return m_builder; }
    // At once when nobody observes; else with the transaction that is open, or in one of its own.
    void CommitMethod(const fq::jq::remoteobject::AsyncMethod& method);

    // -- What the methods do. Numbers of nodes are those of IDebugger
    virtual void ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on) = 0;
    virtual void ChangeDebugState(DebugStateBits bits, bool on) = 0;
    virtual void Fire(const std::vector<int32_t>& clumpIndexes) = 0;  // they run on
    virtual void EnQPendingNode(const CountedPtr<PendingNode>& node) = 0;
    virtual void ShowBreakNodeIdx(int32_t node, Bool32 isNode) = 0;
    virtual void StartHiliting(int32_t lastNodeOrNone) = 0;
    virtual void SetTmpBreakPtAtCallerNIdx() = 0;
    virtual void SubKQCall(Bool32 entering, int32_t callerNodeOrNone, int32_t callerRefOrNone) = 0;
    virtual void SetOpenFPWhenSteppedIn(int32_t node) = 0;

private:
    void LookForObservers();

    fq::jq::remoteobject::LocalChannel m_toItself{this};  // the first one: a change takes effect here before others hear of it
    fq::jq::remoteobject::TxBuilder m_builder;
    Lock<"debugger observer"> m_observerLock;
    std::atomic<bool> m_isObserved = false, m_wasObserved = false;
};
