// The part of a unit's debugger state that other machines can observe. Each change is a method of DebugMethods.h. Committing
// the method carries it out here and sends it to all observers.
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

    // `isServer` is set in the engine where the unit runs. Throws std::bad_alloc.
    ISetDebuggerState(RDomain rDomain, bool isServer);
    ~ISetDebuggerState() override;

    uint32_t GetType() const { return kType; }
    bool InheritsFrom(QuadChar type) const override { return type == kType; }
    void SetServerRef(uint32_t refOrNone) override;
    MgErr AddRChannel(OrNull<fq::jq::remoteobject::RChannel*> channel) override;
    MgErr RemoveRChannel(OrNull<fq::jq::remoteobject::RChannel*> channel) override;

    bool IsObserved() const { return m_isObserved; }
    bool WasObserved() const { return m_wasObserved; }  // whether it has ever been observed
    // Makes WasObserved return true, so that marked nodes no longer hold clumps for an observer that is still to come.
    void ExpectNobody() { m_wasObserved = true; }
    fq::jq::remoteobject::TxBuilder& Transactions() { return m_builder; }
    // Carries out the method at once if there are no observers. Otherwise adds it to the open transaction, or to a new one.
    void CommitMethod(const fq::jq::remoteobject::AsyncMethod& method);

    // -- The functions that the methods call. Node numbers are those of IDebugger
    virtual void ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on) = 0;
    virtual void ChangeDebugState(DebugStateBits bits, bool on) = 0;
    virtual void Fire(const std::vector<int32_t>& clumpIndexes) = 0;  // lets these clumps continue
    virtual void EnQPendingNode(const CountedPtr<PendingNode>& node) = 0;
    virtual void ShowBreakNodeIdx(int32_t node, Bool32 isNode) = 0;
    virtual void StartHiliting(int32_t lastNodeOrNone) = 0;
    virtual void SetTmpBreakPtAtCallerNIdx() = 0;
    virtual void SubKQCall(Bool32 entering, int32_t callerNodeOrNone, int32_t callerRefOrNone) = 0;
    virtual void SetOpenFPWhenSteppedIn(int32_t node) = 0;

private:
    void LookForObservers();

    fq::jq::remoteobject::LocalChannel m_toItself{this};  // the first channel: a change takes effect here before observers are told
    fq::jq::remoteobject::TxBuilder m_builder;
    Lock<"debugger observer"> m_observerLock;
    std::atomic<bool> m_isObserved = false, m_wasObserved = false;
};
