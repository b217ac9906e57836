// Handles units with debugging support. They come here before and after each node, with a record that says where
// their code goes on.
#include "core/threads/ThMutex.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/UnitRun.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ExecObserver.h"
#include <cstring>
#include <utility>

static const DSHeader* TopLevelOf(const DSHeader* header)
{
    const QElement* caller = __atomic_load_n(&header->entry.caller, __ATOMIC_ACQUIRE);
    while (caller && caller->index != kQEGo) {
        header = caller->dataSpace;
        caller = __atomic_load_n(&header->entry.caller, __ATOMIC_ACQUIRE);
    }
    return header;
}

// Returns whether the node has no break points or probes, which is so for most nodes. Programs pass them by the
// million, so this has to be fast.
bool UnitRun::IsAtUnwatchedNode() const
{
    const SStepArgs* const record = StopRecord();
    if (record->nextCall || m_clump->isBeingStopped || ExecObserverDispatcher::HasObservers())
        return false;
    if (!m_header->debugTable || record->node >= m_header->debugNodeCount)
        return true;
    uint32_t marks;  // flags of the debugger and of probes: the second half of the node's entry
    std::memcpy(&marks, DSGetTableEntryByIdx(m_header->debugTable, record->node) + sizeof marks, sizeof marks);
    return !marks;
}

void* UnitRun::GoOn()
{
    const auto* const record = static_cast<const SStepArgs*>(std::exchange(m_clump->savedResumePoint, nullptr));
    m_clump->stage = kStageInCode;
    return m_clump->resumePoint = m_header->codeBase + record->goOnCode;
}

void* UnitRun::Resume()
{
    if (m_clump->isBeingStopped || TopLevelRunsUnstepped(TopLevelOf(m_header)))
        return Leave();
    TheDebuggee().SStepProbesCompleteStage(m_header, m_clump);
    m_clump->stage = kStageAfterPause;
    return TheDebuggee().SingleNodeExec(m_clump, StopRecord()) ? nullptr : GoOn();
}

void* UnitRun::Leave()
{
    const auto* const record = static_cast<const SStepArgs*>(std::exchange(m_clump->savedResumePoint, nullptr));
    m_clump->resumePoint = m_header->codeBase + (m_clump->isBeingStopped ? record->abortCode : record->goOnCode);
    m_clump->stage = kStageInCode;
    TheDebuggee().SStepCompleteStage(m_header, record);
    return m_clump->resumePoint;
}

void* UnitRun::BeforeNode()
{
    if (IsAtUnwatchedNode())
        return GoOn();
    const SStepArgs* const record = StopRecord();
    TheDebuggee().SStepCallStage(m_header, record);
    const uint8_t probes = record->stage ? TheDebuggee().ProbeFlag(m_header, record) : 0;
    if (probes) {
        m_clump->stage = kStageAfterProbe;
        if (Component<IProbeRuntime>::Get().NodeProbeUpdate(record->probes[0], record->probes[1], m_header->owner, m_clump, probes))
            return nullptr;
    }
    return Resume();
}

void* UnitRun::AfterProbe()
{
    constexpr uint8_t kBrokeAtProbe = 7;
    if (m_clump->isBeingStopped)
        return Leave();
    if (m_clump->state == kBrokeAtProbe) {
        m_clump->state = kQEBusy;
        TheDebuggee().ChangeTempBreakPoint(m_header, StopRecord()->node, true);
    }
    return Resume();
}

// Stops at an error. The clump's record holds the node and the error. If the code learns the error only as it runs, it
// leaves it in its context instead.
void* UnitRun::ErrorStop()
{
    const SStepArgs* const record = StopRecord();
    const MgErr error = record->abortCode ? record->abortCode : m_clump->runner->stopError;
    const int32_t node = int32_t(record->stage);
    void* const goOn = m_header->codeBase + record->goOnCode;
    if (m_header->isSubroutine) {
        if (QElement* const caller = m_clump->runner->subroutineCaller)
            caller->state = kQEEndsWithCall;
        NormalKQErrorStopProc(m_header, node, error, m_header->unit);
        return goOn;
    }
    m_clump->resumePoint = goOn;
    m_clump->state = kQESuspended;  // a reset resumes it
    NormalKQErrorStopProc(m_header, node, error, m_header->unit);
    return nullptr;
}

// -- Probes that are units themselves

void* UnitRun::ProbeCall()
{
    constexpr uint32_t kNewCall = 0xFFFF;
    QElement& go = m_header->goElement;
    bool isReset;
    {
        const ThMutexHolder holder(m_header->entry.rights);
        isReset = go.isBeingStopped;
        go.stage = kStageProbeDone;
        if (!isReset) {
            if (m_header->paramTable)
                m_header->paramTable->flags = kNewCall;
            go.state = kQEBusy;
            go.waitingRunner = go.runner;
            go.paramTable = m_header->paramTable;
        }
    }
    return isReset ? ProbeDone() : EnterEntryOf(m_header, go.runner);
}

// Reads the probe's answer before another clump can start the probe with another value.
void* UnitRun::ProbeDone()
{
    constexpr uint8_t kBrokeAtProbe = 7;
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    QElement* probed;
    {
        const ThMutexHolder holder(m_header->entry.rights);
        probed = std::exchange(m_header->probedElement, nullptr);
        if (probed) {
            probes.SetSmartProbeParams(m_header, false);
            const int32_t breakParam = m_header->paramTable ? probes.GetProbeBreakParmIdx(m_header->paramTable) : -1;
            const void* const breaks = breakParam >= 0 ? m_header->paramTable->Params()[breakParam].value : nullptr;
            const bool isForIt = probed->stage == kStageAfterProbe;  // otherwise the clump was only waiting until the probe is free
            if (isForIt && breaks && *static_cast<const uint8_t*>(breaks))
                probed->state = kBrokeAtProbe;
        }
        m_clump->isBeingStopped = 0;
        m_clump->state = kQEIdle;
    }
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, m_clump);
    if (probed)
        (void)probes.ScheduleProbedQE(probed);
    return nullptr;
}
