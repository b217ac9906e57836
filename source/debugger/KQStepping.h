// Pauses, continues and steps units: the part of a unit's debugger that controls its running code. Observers receive each
// operation as one transaction.
#pragma once
#include "debugger/ISetDebuggerState.h"
#include "exec/interfaces/IDebuggee.h"

class KQStepping : public IDebugger {
public:
    explicit KQStepping(Gexon* unit) : m_unit(unit) {}

    void SetKQPaused() override;
    void SetKQUnPaused();
    void SetKQOn() override;
    void KQUpdateSStepMask(bool on) override;
    void ChgDSNodeDBGFlagsFlags(int32_t nodeOrAll, int32_t nodeDebugFlags, bool on) override;

protected:
    // These change the debugger's state, which observers see.
    virtual void ChangeDebugState(DebugStateBits bits, bool on) = 0;
    virtual void ChangeUserBreakPoints(int32_t nodeOrAll, NodeDebugFlags flags, bool on) = 0;
    virtual fq::jq::remoteobject::TxBuilder& Transactions() = 0;

    Gexon* const m_unit;
};
