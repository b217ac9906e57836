#include "host/RTEmbEditor.h"
#include "components/IFrontPanelExec.h"
#include "components/IJQMain.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "debugger/KQDebugger.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "external/ExtCode.h"
#include "files/resources/ResourceManager.h"
#include "host/notices/Notifications.h"
#include "panels/updates/PanelUpdate.h"
#include "panels/viewers/PanelControl.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include "units/testset/TreeMarks.h"
#include <atomic>
#include <map>

int32_t OneButtonAlert(int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> button, int32_t x, int32_t y, OrNull<ConstPStr>)
{
    return SendOneButtonAlert(kind, text, button, uint32_t(x), uint32_t(y));
}

int32_t TwoButtonAlert(int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> first, OrNull<ConstPStr> second, int32_t defaultButtonNumber,
                       int32_t x, int32_t y)
{
    return SendTwoButtonAlert(kind, text, {first, second, uint32_t(defaultButtonNumber)}, uint32_t(x), uint32_t(y));
}

void HandleBuildKQHier(const uint32_t[8]) { Component<IEditor>::Get().UpdateVisibleKQFlag(); }

static void ErrorText(Gexon* unit, OrNull<Gexon*> called, PStr text)
{
    constexpr int32_t kErrorTexts = 313;
    uint8_t format[256] = {};
    if (!gMGApp || RGetIndString(gMGApp->GetJQRsrcFileRefNum(), format, kErrorTexts, 4) || !format[0])
        CToPStr("%p stopped at %p%p of %p", format);
    static constexpr uint8_t kUnknown[] = "\7unknown", kNothing[] = {0};
    PPrintfp(text, format, unit->m_identity.GetDelimitedNamePStr(), kUnknown, kNothing, called ? called->m_identity.GetDelimitedNamePStr() : kNothing);
}

// Main thread only. An error is forgotten at the end of its run, or when the unit is removed: the next unit may get the same address.
static std::map<const Gexon*, std::string> gErrorsOfRuns;
static void ForgetErrorOfRun(void* unit) { gErrorsOfRuns.erase(static_cast<Gexon*>(unit)); }

static void KeepErrorOfRun(Gexon* unit, MgErr err, OrNull<ConstPStr> meaning)
{
    const bool runs = HasOwnRun(unit->m_execution.GetKQExecState());  // its end may have been handled first
    if (!runs || !RTSetCleanupProcForKey(unit, ForgetErrorOfRun, unit, kCleanupOnIdle))
        return;
    (void)CodeOf([&] {  // if memory is short, the error is only in the log
        gErrorsOfRuns[unit] = "error " + std::to_string(err) + (meaning ? " (" + StdStringFromPStr(meaning) + ")" : "");
    });
}

std::string ErrorOfRun(const Gexon* unit)
{
    const auto found = gErrorsOfRuns.find(unit);
    return found == gErrorsOfRuns.end() ? "" : found->second;
}

namespace {

class RTEmbEditor final : public IEditor {
public:
    // -- Whether a unit can run

    int32_t GetKQCompileNeeded(Gexon* unit) override { return unit->m_instrState & kKQNeedsCompile ? 1 : 0; }
    int32_t TypePropNeeded(Gexon* unit) override { return unit->m_instrState & kKQNeedsTypes ? 1 : 0; }
    void SetKQCompileNeeded(Gexon* unit, int32_t) override
    {
        Gexon* const original = unit->GetOriginal();
        if (!original->m_execution.GetKQExecState())
            return;
        original->m_execution.SetCompiledBad();
        ChgKQState(original, true);
    }
    void PostBuildKQHierEvt() override
    {
        m_hasNewCallers = true;
        (void)Component<IJQMain>::Get().PostUserEvent(kBuildKQHierEvent, {}, 1);  // if posting fails, the next change posts the event again
    }
    void UpdateVisibleKQFlag() override
    {
        if (m_hasNewCallers.exchange(false))
            ::UpdateVisibleKQFlag();
    }

    IDebugger* CreateDebugger(Gexon* unit, JQContext* context, bool local, bool throwOnNoMemory) override
    {
        try {
            return new KQDebugger(unit, context, local);
        } catch (const std::bad_alloc&) {
            if (throwOnNoMemory)
                throw;
            return nullptr;
        }
    }

    // -- Panels

    DataSpace* CurrentDS(Gexon* unit) override { return unit->m_execution.DataBlock(); }
    void FPHeapOpValueUpdatePrivateCore(Gexon* unit, int32_t element, Bool32 force) override;
    void GetFPDCODisplayValMasks(DataSpace* dataSpace, int32_t, uint32_t* setInOut, uint32_t* clearInOut) override
    {
        const DSHeader* const header = dataSpace->Header();
        const bool hasViewers = header->unit->m_remoteViewers;
        if (!header->fpHeapStatus && !hasViewers)
            *clearInOut |= 5;
        else if (hasViewers)
            *setInOut |= 4, *clearInOut |= 1;
        else
            *clearInOut |= 4;
    }
    void SetDataSpaceWindowStatus(DataSpace* dataSpace, Bool32 isOpen) override
    {
        DSHeader* const header = dataSpace->Header();
        const bool wasOpen = header->windowOpen;
        header->windowOpen = isOpen || KQIsProbe(header->unit);
        if (!header->windowOpen) {
            HostGivesUpControl(header->unit);  // a closed window can't operate the panel, and clients may be waiting for control
            header->unit->Close(kMarksAndPurges);
        } else if (!wasOpen && header->fpHeapStatus)
            // A host gets messages about values only while its window is open, so it may have missed some.
            RefreshFPDCOs(dataSpace, true, Refreshed::kAll);
    }

    // -- The user

    void KQErrorNotify(Gexon* unit, DataSpace*, OrNull<Gexon*> called, int32_t, MgErr err, OrNull<IKQErrorNotifyModifyString*> modifier) override
    {
        if (err == kCancelledErr)
            return;
        uint8_t text[256];
        ErrorText(unit, called, text);
        if (modifier)
            modifier->ModifyString(text);
        uint8_t meaning[256];
        const bool isKnown = GetErrorText(err, meaning, nullptr);
        if (!err || unit->Kind() == kPxCallerKQ)
            return;
        KeepErrorOfRun(unit, err, isKnown ? meaning : nullptr);
        const AlwaysLogged event;
        DBG_REPORT(kDWarn, "Internal error " << err << " occurred. " << DbgFmtPStr(text) << (isKnown ? ": " : "") << DbgFmtPStr(meaning));
    }
    int32_t OneButtonAlert(int32_t kind, ConstPStr text, OrNull<ConstPStr> button, int32_t x, int32_t y, OrNull<ConstPStr> help) override
    {
        return ::OneButtonAlert(kind, text, button, x, y, help);
    }
    int32_t TwoButtonAlert(int32_t kind, ConstPStr text, OrNull<ConstPStr> first, OrNull<ConstPStr> second, int32_t defaultButtonNumber,
                           int32_t x, int32_t y) override
    {
        return ::TwoButtonAlert(kind, text, first, second, defaultButtonNumber, x, y);
    }

private:
    std::atomic<bool> m_hasNewCallers = false;  // if so, the set of units that users can see may have changed
};

void RTEmbEditor::FPHeapOpValueUpdatePrivateCore(Gexon* unit, int32_t wanted, Bool32 force)
{
    DataSpace* const dataSpace = unit->m_execution.DataBlock();
    DSHeader* const header = dataSpace && Component<IFrontPanelExec>::IsProvided() ? dataSpace->Header() : nullptr;
    for (int32_t i = 0; header && i < header->fpElementCount; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(header, i);
        if (!element || (wanted >= 0 && i != wanted) || !(force || DSFPStatus(header, element)->hasTransferData))
            continue;
        if (header->updateQueue)
            (void)Component<IFrontPanelExec>::Get().QueueUpdate(header, i, 0, kUQNewValue);
        else
            DBG_REPORT(kDWarn, "FPHeapOpValueUpdate: No dsp->udq");
    }
}

}  // namespace

IEditor* GetRTEmbEditorInterface()
{
    static constinit RTEmbEditor editor;
    return &editor;
}
