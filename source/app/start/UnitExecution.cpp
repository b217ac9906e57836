#include "app/start/UnitExecution.h"
#include "app/events/MainEvents.h"
#include "app/events/PostEvents.h"
#include "app/interfaces/JQMainImports.h"
#include "context/ContextApi.h"
#include "components/IGexon.h"
#include "core/times/Clock.h"
#include "data/DataImports.h"
#include "diagnostics/DebugTools.h"
#include "exec/calls/CallChain.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/InvariantCode.h"
#include "exec/debugging/Debuggee.h"
#include "exec/outside/NestedCall.h"
#include "exec/posted/ExecPostedProc.h"
#include "exec/running/DefaultExecBehavior.h"
#include "exec/running/ExecEvents.h"
#include "exec/systems/EContext.h"
#include "instruments/ivi/IVIReferences.h"
#include "instruments/visa/VisaSession.h"
#include "objects/ObjMgrImports.h"
#include "services/events/EventRegistrations.h"
#include "services/events/EventService.h"
#include "units/Gexon.h"

template <CodeEvent code> static void Handle(const uint32_t args[8]) { HandleExecEvent(code, args); }

struct EventHandler {
    CodeEvent code;
    CodeHandler handler;
};
template <CodeEvent code> static constexpr EventHandler kHandler = {code, Handle<code>};
static constexpr EventHandler kHandlers[] = {
    kHandler<kPanelOpenEvent>, kHandler<kPanelCloseEvent>, kHandler<kPanelLateCloseEvent>, kHandler<kKQDoneEvent>, kHandler<kPanelWaitEvent>,
    kHandler<kErrorStopEvent>, kHandler<kRunStateEvent>, kHandler<kSubKQCallEvent>, kHandler<kStepDoneEvent>,
};

static struct : IRunningCode {
    const JQContext* GetContextOfRunningClump() override
    {
        const QElement* const clump = GetCurrentQElement();
        Gexon* const unit = clump && clump->dataSpace ? clump->dataSpace->unit : nullptr;
        return unit ? Component<IGexon>::Get().GetContext(unit) : nullptr;
    }
    void TellOfWrongData() override
    {
        constexpr uint32_t kOften = 1000;  // a loop may call this all the time
        static std::atomic<const Gexon*> told;
        static std::atomic<uint32_t> moment;
        const QElement* const clump = GetCurrentQElement();
        const Gexon* const unit = clump && clump->dataSpace ? clump->dataSpace->unit : nullptr;
        const uint32_t now = MilliSecs();
        if (unit && (told.exchange(unit) != unit || now - moment >= kOften)) {
            moment = now;
            TellUser("The code of " + unit->m_identity.FileName() + " was made for other types than its file contains. Data of these types are ignored", kDWarn);
        }
    }
} gRunningCode;

static struct : IObjMgrImports {
    void CloseVisaSessions(RefObject* refnum) override
    {
        VForgetRecord(refnum);
        IVIForgetRecord(refnum);
    }
    int32_t SetCleanupProc(void (*proc)(void*), OrNull<void*> refnum, int32_t mode) override { return RTSetCleanupProc(proc, refnum,
        CleanupMode(mode)); }
    int32_t SetCleanupProcWithKQ(void (*proc)(void*, Gexon*), OrNull<void*> refnum, int32_t mode) override
    {
        return RTSetCleanupProcWithKQ(proc, refnum, CleanupMode(mode));
    }
    Gexon* GetRunningTopLevelUnit() override
    {
        const QElement* const clump = GetCurrentQElement();
        DataSpace* const top = clump && clump->dataSpace ? FindTopLevelDataSpace(clump->dataSpace->owner, false, nullptr) : nullptr;
        return top ? top->Header()->unit : nullptr;
    }
    bool ShouldGenerateEvent(RefnumKind kind, uint32_t eventCode, RefObject** senderInOut) override
    {
        return gEventOracle.ShouldGenerateEvent({EventSource(uint32_t(kind)), eventCode, 0}, senderInOut);
    }
    void CreateAndOccurEvent(ClockTime time, RefnumKind kind, uint32_t eventCode, void* eventDataGivenAway, uint32_t session, const TDR& type,
                             RefObject* sender) override
    {
        // the waiting clumps may have ended
        (void)::CreateAndOccurEvent(time, EventSource(uint32_t(kind)), eventCode, eventDataGivenAway, session, TDRCluster(type), sender);
    }
    MgErr FlushPendingUDRefnumEvents(RefObject* refnum) override { return gEventOracle.FlushPendingUDRefnumEvents(refnum); }
    std::vector<uint32_t> GetUDRefnumEvents(const RefObject* refnum) override { return ::GetUDRefnumEvents(refnum); }
    void UnregisterUDRefnumEvents(RefObject* refnum) override { ::UnregisterUDRefnumEvents(refnum); }
} gObjMgrImports;

// Used on the main thread only.
static struct : INestedCalls {
    void Enter() override { NestedCallScope(true, &m_outer.emplace_back()); }
    void Leave() override
    {
        NestedCallScope(false, &m_outer.back());
        m_outer.pop_back();
    }
    bool IsInside() override { return !m_outer.empty(); }

private:
    std::vector<NestedCallState> m_outer;
} gNestedCalls;

// Resets the unit that called this one, so that the caller continues with an error. It also resets a unit
// whose code the main thread is running before it starts. Either one may have begun within the other.
static bool ResetCallingUnit()
{
    const EContext* const runner = GetCurrentECTX();
    const QElement* const call = runner ? runner->synchronous : nullptr;
    DataSpace* const awaited[] = {call ? call->dataSpace->owner : nullptr, GetInvariantDataSpace()};
    for (DataSpace* const dataSpace : awaited)
        if (dataSpace)
            ContextResetDataSpace(dataSpace, 0);
    return awaited[0] || awaited[1];
}

MgErr StartUnitExecution()
{
    if (const MgErr err = InitCleanupTable(nullptr))
        return err;
    InitEPPCache();
    for (const EventHandler& each : kHandlers)
        RegisterCodeHandler(each.code, each.handler);
    gNewDefaultExecBehavior = NewDefaultExecBehavior;
    Component<IRunningCode>::Provide(&gRunningCode);
    Component<IDebuggee>::Provide(GetDebuggee());
    Component<IObjMgrImports>::Provide(&gObjMgrImports);
    Component<INestedCalls>::Provide(&gNestedCalls);
    gJQMainImports.resetCallingUnit = ResetCallingUnit;
    return kNoErr;
}

void StopUnitExecution()
{
    gJQMainImports.resetCallingUnit = nullptr;
    Component<INestedCalls>::Provide(nullptr);
    Component<IObjMgrImports>::Provide(nullptr);
    Component<IDebuggee>::Provide(nullptr);
    Component<IRunningCode>::Provide(nullptr);
    gNewDefaultExecBehavior = nullptr;
    for (const EventHandler& each : kHandlers)
        RegisterCodeHandler(each.code, nullptr);
    UninitEPPCache();
    DisposeCleanupTable();
}
