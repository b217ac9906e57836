// Runs a unit for a caller outside compiled code. The caller word of the unit's header names the data space whose
// code made the call, and which goes on when the unit has finished.
#include "core/DebugStream.h"
#include "core/threads/Atomic.h"
#include "core/threads/ThMutex.h"
#include "exec/ClumpCode.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/KQEntryPoint.h"
#include "exec/panel/OwnValues.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/UnitRun.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"

DSHeader* UnitRun::Caller() const { return reinterpret_cast<DataSpace*>(m_header->callerWord)->Header(); }

void* UnitRun::CalleeDone()
{
    DeliverOutputs();  // before this data space is locked, because it locks the called unit's data space
    bool isReset;
    {
        const ThMutexHolder holder(m_header->entry.rights);
        isReset = m_header->goElement.isBeingStopped;
        if (!isReset) {
            m_header->paramTable->flags |= kCallOptionsHold;
            AtomicIncrement(&m_header->callCounter);
        }
    }
    if (isReset)
        return CallerDone();
    TellObservers(&IExecutionObserver::TraceGo, m_clump, m_header);
    const int32_t callers = int32_t(Caller()->systemIndex);
    if (!HasToHopTo(callers))
        return EnterCaller();
    m_header->systemIndex = uint32_t(m_clump->runner->index);  // the execution system to come back to
    return HopTo(callers, kStageEnterCaller);
}

// Stores the outputs in the call's record. Where the call leaves a value out, the record gets the unit's own value.
void UnitRun::DeliverOutputs()
{
    DSHeader* const caller = Caller();
    const DSInit* const init = DSInitBlock(caller);
    const uint32_t* const list = DSDatum<uint32_t>(caller, init->listE);
    for (int32_t i = 0; i < init->countE; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(caller, int32_t(list[i]));
        if (!element || element->connNum < 0 || element->connNum >= m_header->paramTable->count)
            continue;
        KQParam& slot = m_header->paramTable->Params()[element->connNum];
        void* const value = caller->paramTable->Params()[element->connNum].value;
        const bool isChanged = slot.size & kParamInPlace;  // the last call left the value that the unit changed in place
        if (!isChanged && !(slot.size & kKQParamOwnParent))
            continue;
        if (!isChanged && !(m_header->paramTable->flags & kCallCopiesOutputs))
            slot.value = value;
        else if (const MgErr err = CopyOwnValue(caller, element, slot.value))  // another thread may be setting a default
            DBG_REPORT(kDWarn, "The default of an input that a call leaves out can't be copied, error " << err);
    }
}

bool UnitRun::HasToHopTo(ESystemIndex systemIndex) const
{
    return m_header->paramTable->flags & kCallReturnsHome && m_clump->runner->index != systemIndex;
}

void* UnitRun::HopTo(ESystemIndex systemIndex, RunStage nextStage)
{
    m_clump->stage = nextStage;
    EnqESystemRunQ(GetESystem(systemIndex), m_clump);
    return nullptr;
}

void* UnitRun::EnterCaller()
{
    QElement& go = m_header->goElement;
    go.waitingRunner = go.runner;
    go.state = kQEBusy;
    go.stage = kStageCallerDone;
    return EnterEntryOf(Caller(), m_clump->runner);
}

void* UnitRun::CallerDone()
{
    const int32_t own = int32_t(m_header->systemIndex);
    return HasToHopTo(own) ? HopTo(own, kStageEndOfCall) : EndOfCall();
}

void* UnitRun::EndOfCall()
{
    m_header->systemIndex = kStandardNormalSystem;
    TellObservers(&IExecutionObserver::TraceFinish, m_clump, m_header);
    if (m_header->proxyCallerRef && Component<IAppServerExec>::Get().ProxyCallerAsyncRef_InSyncGo(m_header->proxyCallerRef))
        return EndSynchronousCall(), nullptr;
    return TellOfEnd();
}

void UnitRun::EndSynchronousCall()
{
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, m_clump);
    EContext* const runner = m_clump->runner;
    {
        const ThMutexHolder holder(m_header->entry.rights);
        const bool aborted = m_clump->isBeingStopped;
        if (aborted) {
            m_header->goElement.isBeingStopped = 0;
            m_header->entry.callee.state = kQEIdle;
            m_header->entry.callee.isBeingStopped = 0;
        }
        Component<IAppServerExec>::Get().ProxyCallerAsyncRef_RawSetStage(m_header->proxyCallerRef, !aborted);
        AtomicIncrement(&m_header->callCounter);
        m_header->goElement.state = kQEIdle;  // from here on the caller may go on
    }
    if (runner->synchronous == m_clump)
        return;
    for (EContext* const other : runner->system->Contexts())
        if (other->synchronous == m_clump)
            ThEventSignal(other->event);
}
