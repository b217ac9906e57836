#include "debugger/KQStepping.h"
#include "components/IEditor.h"
#include "debugger/DebuggerEvent.h"
#include "exec/interfaces/IDebuggee.h"
#include "units/Gexon.h"

using namespace fq::jq::remoteobject;

void KQStepping::ChgDSNodeDBGFlagsFlags(int32_t nodeOrAll, int32_t nodeDebugFlags, bool on)
{
    ChangeUserBreakPoints(nodeOrAll, NodeDebugFlags(uint8_t(nodeDebugFlags)), on);
    const bool isShared = nodeDebugFlags == kNodeSignalBreak || nodeDebugFlags == kNodeBreak;
    if (!isShared || !m_unit->HasClones())
        return;
    for (Gexon* const clone : *m_unit->m_clones)
        // Removing flags needs no new debugger: a clone without one has no marks.
        if (IDebugger* const debugger = on ? clone->GetDebugger() : clone->m_debugger.Get())
            debugger->ChgDSNodeDBGFlagsFlags(nodeOrAll, nodeDebugFlags, on);
}

void KQStepping::KQUpdateSStepMask(bool on)
{
    const AutoTransaction transaction(Transactions(), kKQUpdateSStepMaskRTxID);
    ChangeDebugState(kDebugStepping, on);
    ChgDSNodeDBGFlagsFlags(kAllNodes, kNodeStep, on);
    if (on)
        Component<IEditor>::Get().ClearDBGFlagsForDiagSkipNodes(m_unit, kNodeStep);
}

void KQStepping::SetKQPaused()
{
    const AutoTransaction transaction(Transactions(), kSetKQPausedRTxID);
    ChangeDebugState(kDebugPaused, true);
    KQUpdateSStepMask(true);
}

void KQStepping::SetKQUnPaused()
{
    const AutoTransaction transaction(Transactions(), kSetKQUnPausedRTxID);
    ChangeDebugState(kDebugPaused, false);
    KQUpdateSStepMask(false);
}

void KQStepping::SetKQOn()
{
    const AutoTransaction transaction(Transactions(), kSetKQOnRTxID);
    const bool wasStepping = IsSingleStepping();
    SetKQUnPaused();
    if (!wasStepping)
        return;
    if (IsHiliting())
        Raise(DbgEvent_StartHiliting(m_unit, 0));
    else
        Raise(DbgEvent_RemoveHiliteKQ(m_unit));
    StopStep();
}
