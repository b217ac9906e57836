// What the engine does before and after a unit's own code when compiled code calls the unit. If panels have to catch
// up first, the unit's clump waits, and the panel's side queues it again.
#include "core/DebugStream.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/SubrCalls.h"
#include "exec/dataspace/CProcs.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/running/ExecEvents.h"
#include "exec/running/UnitRun.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ExecObserver.h"
#include <algorithm>
#include <span>
#include <utility>

static std::span<const uint32_t> List(DSHeader* header, int32_t count, int32_t offset)
{
    return {DSDatum<const uint32_t>(header, offset), size_t(count)};
}

// -- Inputs

bool UnitRun::PanelHasToCatchUp() const
{
    const DSInit* const init = DSInitBlock(m_header);
    const auto hasNews = [this](uint32_t index) {
        const FPDCOInfoTableEntry* const element = DSFPElement(m_header, int32_t(index));
        return element && DSFPStatus(m_header, element)->hasTransferData;
    };
    return m_header->fpHeapStatus && std::ranges::any_of(List(m_header, init->countF, init->listF), hasNews);
}

void* UnitRun::CheckPanel()
{
    const bool waits = ApplyCallerOptions(m_header) || PanelHasToCatchUp();
    Callee().stage = kStageTakeInputs;
    if (waits && !Component<IFrontPanelExec>::Get().QueueUpdate(m_header, 0, kQECallee, kUQSynchronize))
        return Status(kRunWaits);
    return TakeInputs();
}

MgErr UnitRun::CopyToPanel(int32_t panelElement)
{
    const FPDCOInfoTableEntry* const element = DSFPElement(m_header, panelElement);
    void* const value = element && element->valueSlot > 0 ? *DSDatum<void*>(m_header, element->valueSlot) : nullptr;
    return value ? NormalKQDCOCopyToOpProc(m_header, panelElement, value, kTransferCode, element->arrayView != 0) : kNoErr;
}

MgErr UnitRun::CopyInputs(bool alsoForPanel)
{
    constexpr uint8_t kShownByItself = 8;
    const DSInit* const init = DSInitBlock(m_header);
    MgErr err = kNoErr;
    const auto copy = [&](uint32_t index) {
        err = CopyToPanel(int32_t(index));
        if (!err)
            return true;
        Callee().stage = kStageFailed;
        NormalKQErrorStopProc(m_header, -int32_t(index), err, m_header->unit);
        return false;
    };
    const auto copyIfShown = [&](uint32_t index) {
        const FPDCOInfoTableEntry* const element = DSFPElement(m_header, int32_t(index));
        if (!element)
            return true;
        if (m_header->panelUpdateLatch || element->needsUpdate)
            return element->displayFlags & kShownByItself || copy(index);
        DSFPStatus(m_header, element)->changedOnPanel = 0;
        return true;
    };
    if (!std::ranges::all_of(List(m_header, init->countA, init->listA), copy))
        return err;
    if (alsoForPanel && !std::ranges::all_of(List(m_header, init->countB, init->listB), copyIfShown))
        return err;
    for (const uint32_t entry : List(m_header, init->countC, init->listC))
        if (const FPDCOInfoTableEntry* const element = DSFPElement(m_header, int32_t(entry & ~kConditionalElement)))
            DSFPStatus(m_header, element)->takenOver = 0;
    return kNoErr;
}

static void CheckIsCalled(const DSHeader* header)
{
    if (!header->callerRecord)
        DBG_REPORT(kDWarn, "subroutine not to run top level");
}

void* UnitRun::TakeInputs()
{
    CheckIsCalled(m_header);
    return CopyInputs(true) ? Status(kRunIsReset) : PanelNotice(false);
}

void* UnitRun::TakeInputsOnly()
{
    CheckIsCalled(m_header);
    return Status(CopyInputs(false) ? kRunIsReset : kRunGoesOn);
}

// -- Notices to the panel

static uint32_t Word(const void* object) { return uint32_t(reinterpret_cast<uintptr_t>(object)); }

// Suspends the clump and tells the panel. A reset must find the clump either waiting, with its event posted, or
// running: otherwise the clump would be resumed twice.
RunStatus UnitRun::SuspendAndTell(QElementState state, CodeEvent code, uint32_t panelFlags)
{
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, &Callee());
    const ThMutexHolder holder(m_header->entry.rights);
    if (IsCalleeReset())
        return kRunIsReset;
    Callee().state = state;
    const MgErr err = Component<IJQMain>::Get().PostUserEvent(
        code, {Word(m_header->unit), Word(&Callee()), Word(m_header), DSCallCounter(m_header), panelFlags}, 0);
    if (!err)
        return kRunWaits;
    Callee().state = kQEBusy;  // without the event nothing would wake the clump
    return kRunGoesOn;
}

// Asks for the panel to be opened or closed. A panel that was open already isn't closed after the call. Clients
// report that for their own panels: one client can have the panel open already while another gets it for the call.
void* UnitRun::PanelNotice(bool isAsked)
{
    if (IsCalleeReset())
        return Status(kRunIsReset);
    const uint8_t notice = m_header->callPanelFlags;
    m_header->stopNotice = 0;
    if (!notice && !m_header->callSuspends)
        return Status(kRunGoesOn);
    const bool staysOpen = !isAsked && m_header->windowOpen;
    m_header->callPanelFlags = m_header->stopNotice = staysOpen ? 0 : notice & kPanelOpens;
    Callee().stage = kStageAfterPanel;
    return Status(SuspendAndTell(kQESuspendedForPanel, kPanelOpenEvent, notice));
}

void* UnitRun::AfterPanel()
{
    if (IsCalleeReset() || Component<IEditor>::Get().ResetKQForOpenFPCompleteIfNecessary(m_header))
        return Status(kRunIsReset);
    if (!m_header->callSuspends)
        return Status(kRunGoesOn);
    Callee().resumePoint = m_header->codeBase + DSInitBlock(m_header)->resumeCode;
    TellObservers<QElement*>(&IExecutionObserver::SuspendExecution, &Callee());
    const MgErr err = Component<IJQMain>::Get().PostUserEvent(kPanelWaitEvent, {Word(m_header)}, 1);
    return Status(err ? kRunGoesOn : kRunWaits);
}

void* UnitRun::StopNotice()
{
    if (Callee().isBeingStopped)
        return Status(kRunIsReset);
    Callee().stage = kStageAfterStop;
    if (!std::exchange(m_header->stopNotice, 0))
        return Status(kRunAfterStop);
    const RunStatus status = SuspendAndTell(kQESuspendedForNotice, kPanelCloseEvent, 0);
    return Status(status == kRunGoesOn ? kRunAfterStop : status);
}

// -- Outputs

void* UnitRun::ShowOutputs() { return Status(NormalKQCopyOutIndicators(m_header) ? kRunWaits : kRunIsOver); }

void* UnitRun::EndOfCallee()
{
    (void)NormalKQCopyOutIndicators(m_header);  // on an error it has already stopped the unit
    if (!m_header->hookFlags)
        return Status(kRunIsOver);
    Callee().stage = kStageAfterFinish;
    return Status(SubKQFinish(m_header) ? kRunIsOver : kRunWaits);
}
