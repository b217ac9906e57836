#include "exec/outside/KQEntryPoint.h"
#include "components/IDebugger.h"
#include "components/PostWork.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "exec/calls/ResetList.h"
#include "exec/calls/SynchGo.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/outside/NestedCall.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystem.h"
#include "types/kinds/containers/TDFunction.h"

static IAppServerExec& Server() { return Component<IAppServerExec>::Get(); }

// -- One call

static bool SharesItsBuffer(const TDRFunction& pane, uint32_t input)
{
    for (uint32_t i = 0; i < pane.NumTerminals(); i++)
        if (i != input && pane.IsInplaceOutput(i) && pane.GetInplaceTerminal(i) == input)
            return true;
    return false;
}

static uint32_t ClassOf(const TDRFunction& pane, uint32_t terminal)
{
    if (pane.IsOutputTerminal(terminal))
        return kParamOut;
    if (pane.IsStompedInput(terminal))
        return kParamInPlace;
    return (SharesItsBuffer(pane, terminal) ? kParamInPlace : kParamByValue) | uint32_t(pane.GetEltTD(terminal).DataSize());
}

MgErr InitParamTableFlags(KQParam* paramsInOut, const TDR& connectorPane)
{
    const TDRFunction pane(connectorPane);
    if (!pane || !paramsInOut)
        return kArgErr;
    for (uint32_t i = 0; i < pane.NumTerminals(); i++)
        if (paramsInOut[i].size)
            paramsInOut[i].size = ClassOf(pane, i);
    return kNoErr;
}

// A unit that has ended with an error is being stopped for a moment after its caller has heard of it. A call in that
// moment would end with the former call, and answer that one's outputs or its stop.
static void AwaitEndOfFormerCall(const DSHeader* header)
{
    const auto* const called = reinterpret_cast<const DataSpace*>(header->callerWord);
    const uint32_t start = MilliSecs();
    while (IsWorthWaitingFor(header->owner, start) || IsWorthWaitingFor(called, start))
        ThSleep(1);
}

// Runs the unit. On the main thread the unit may need work that is done only by the outermost message loop, such as
// opening another unit, so the call's own loop does that work meanwhile.
static MgErr RunCall(DSHeader* header, EContext* runner, Bool32 keepPauseMark)
{
    if (!ThIsStartUpThread())  // the end of a stop needs that thread
        AwaitEndOfFormerCall(header);
    const NestedCall standsInForRootLoop;
    const int32_t mark = TakePauseWord(runner, keepPauseMark);
    if (header->paramTable)
        header->paramTable->flags |= kCallOptionsHold;
    const bool ran = SynchGo(runner, header, kSynchGoCall);
    if (mark)
        SetPauseWord(runner, mark);
    return ran ? kNoErr : kUnspecifiedErr;
}

MgErr CallKQEntryOnECTX(DSHeader* proxyHeader, OrNull<EContext*> runner, Bool32 keepPauseMark)
{
    if (!proxyHeader)
        return kUnspecifiedErr;
    if (runner)
        return RunCall(proxyHeader, runner, keepPauseMark);
    EContext* const borrowed = GetEntryPointEC();
    if (!borrowed)
        return kUnspecifiedErr;
    const MgErr err = RunCall(proxyHeader, borrowed, keepPauseMark);
    ReleaseEntryPointEC(0);
    return err;
}

// -- Data spaces for many calls

// Marks a new instance as paused if a debugger waits for units and wants them to start like that.
static void PauseForDebugger(Gexon* unit)
{
    JQContext* const context = ExecUnits().GetKQContext(unit);
    if (!context || ExecUnits().IsCloneKQ(unit) || !context->Config().debugServerEnabled || !context->Config().debugServerWaitOnLaunch)
        return;
    const IDebugger* const debugger = ExecUnits().GetDebugger(unit);
    if ((!debugger || !debugger->IsPaused()) && context->DoPauseCommand(unit) == kNoExecBehaviorErr)
        DBG_REPORT(kDWarnInternal, "Missing Execution Interface!!");
}

// Makes a reference that has a data space of its own.
static MgErr NewKQEntryRef(Gexon* unit, uint32_t* ref)
{
    constexpr uint32_t kWithDataSpace = 0xA00;
    if (!unit || !ref)
        return kArgErr;
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    const MgErr err = Server().KQRefGetByPtr(unit, ref, kWithDataSpace, nullptr, nullptr);
    const DataSpace* const dataSpace = err || !*ref ? nullptr : Server().TargetDS(*ref);
    if (dataSpace && dataSpace->Header()->unit)
        PauseForDebugger(dataSpace->Header()->unit);
    return err;
}

KQEntryPoint::KQEntryPoint(uint32_t localKQRef) : m_kqRef(localKQRef)
{
    if (!Component<IAppServerExec>::IsProvided())
        OrThrow(kNotSupportedErr);
    if (!localKQRef || !Server().IsLocalKQRef(localKQRef))
        OrThrow(kArgErr);
    m_targetKQ = Server().TargetKQ(localKQRef);
    if (!m_targetKQ)
        OrThrow(kBadKQRefErr);
    if (const TDR* const type = ExecUnits().GetCPTM(m_targetKQ)) {
        const TDRFunction pane(*type);
        for (uint32_t i = 0; i < pane.NumTerminals(); i++)
            m_types.push_back(pane.GetEltTD(i));
        for (const TDR& terminal : m_types)
            m_paramTDs.push_back(&terminal);
    }
    m_error = AddDS();
    IncreaseKQEPCache();
    if (m_error) {
        ReleaseRefs();
        OrThrow(m_error);
    }
}

KQEntryPoint::~KQEntryPoint() { ReleaseRefs(); }

void KQEntryPoint::ReleaseRefs()
{
    for (const uint32_t ref : m_refs)
        if (ThIsStartUpThread())
            (void)Server().KQRefRelease(ref);  // the reference is invalid either way
        else
            Server().KQRefDestroy(ref);
}

MgErr KQEntryPoint::AddDS()
{
    uint32_t ref = 0;
    if (const MgErr err = NewKQEntryRef(m_targetKQ, &ref))
        return err;
    DSHeader* header = nullptr;
    if (Server().KQRefGetKQParamTable(ref, nullptr, &header, 0) || !header) {
        (void)Server().KQRefRelease(ref);
        return kBadKQRefErr;
    }
    m_refs.push_back(ref);
    return AddElt(header) ? kNoErr : kMemErr;
}

void KQEntryPoint::IncreaseKQEPCache()
{
    const int32_t count = (NumWaiters() + 2) & ~1;  // enough for all that wait, and some for the next callers
    for (int32_t i = 0; i < count && !m_error && !m_closing; i++)
        m_error = CodeOf([this] { return AddDS(); });
}

void KQEntryPoint::PostedGrowth(KQEntryPoint* self)
{
    self->GrowForCallers();
    self->Drop();
}

// Makes data spaces for waiting callers, and wakes them. A caller can miss a data space that another one gives back
// at the same moment, so after waking it looks again, and also checks whether the entry point was closed.
void KQEntryPoint::GrowForCallers()
{
    if (int32_t(m_refs.size()) < m_callers)
        IncreaseKQEPCache();
    WakeWaiters();
}

int32_t KQEntryPoint::CacheExhausted()
{
    if (m_error || m_closing)
        return 0;
    if (ThIsStartUpThread()) {
        GrowForCallers();
        return !m_error;
    }
    Hold();
    if (PostWork<PostedGrowth>({}, this)) {
        Drop();
        return 0;
    }
    return 1;
}

static void PassAll(OrNull<KQParamTable*> table)
{
    for (int32_t i = 0; table && i < table->count; i++)
        table->Params()[i].size = 0;
}

MgErr KQEntryPoint::ReserveDS(DSHeader** header)
{
    if (!header)
        return kUnspecifiedErr;
    *header = nullptr;
    if (m_error)
        return m_error;
    if (m_closing || !GetEntryPointEC())
        return kUnspecifiedErr;
    Hold();
    m_callers++;
    *header = GetElt();
    if (*header) {
        PassAll((*header)->paramTable);
        return kNoErr;
    }
    m_callers--;
    const MgErr err = m_error ? m_error.load() : kUnspecifiedErr;
    ReleaseEntryPointEC(0);
    Drop();
    return err;
}

MgErr KQEntryPoint::ReleaseDS(DSHeader* header)
{
    if (!header)
        return kUnspecifiedErr;
    m_callers--;
    ReleaseElt(header);
    ReleaseEntryPointEC(0);
    Drop();
    return kNoErr;
}

void KQEntryPoint::Drop()
{
    if (--m_users == 0)
        delete this;
}

// Stops the calls in progress, and waits for them for at most that long.
void KQEntryPoint::StopCalls(uint32_t timeoutMs)
{
    constexpr int32_t kAsItStands = 1;
    std::vector<DataSpace*> called;
    for (const uint32_t ref : m_refs) {
        DSHeader* header = nullptr;
        if (!Server().KQRefGetKQParamTable(ref, nullptr, &header, kAsItStands) && header &&
            Server().ProxyCallerAsyncRef_InSyncGo(header->proxyCallerRef))
            called.push_back(header->owner);
    }
    (void)StopAndWait(called, timeoutMs);
}

void KQEntryPoint::Close()
{
    constexpr uint32_t kPatienceMs = 1000;
    m_closing = true;
    WakeWaiters();
    for (int32_t posted = PurgeWork<PostedGrowth>(this); posted > 0; posted--)
        Drop();
    if (m_users > 1) {
        const uint32_t begin = MilliSecs();
        uint32_t waited = 0;
        for (; m_users > 1 && waited < kPatienceMs; waited = MilliSecs() - begin) {
            (void)CodeOf([&] { StopCalls(kPatienceMs - waited); });  // repeated, because a call may be just about to begin
            ThSleep(1);
        }
        uint8_t unit[256];
        ExecUnits().GetKQDebugString(m_targetKQ, unit);
        if (m_users > 1)
            DBG_REPORT(kDWarn, "EntryPoint for " << DbgFmtPStr(unit) << " still in use when disposed");
        else
            DBG_REPORT(kDWarn, "EntryPoint for " << DbgFmtPStr(unit) << " waited " << waited << " ms for its callers");
    }
}

void KQEntryPoint::Dispose()
{
    Close();
    Drop();
}

MgErr KQEntryPoint::GetRefAttribute(void* data) const
{
    constexpr int32_t kAttribute = 547;
    const uint32_t options[] = {0x200, 0, 0, 0};
    return Server().KQRefGetAttribute(m_kqRef, kAttribute, data, options, nullptr, nullptr);
}

// -- Without exceptions

MgErr CreateKQEntryPoint(KQEntryPoint** entryPoint, uint32_t localKQRef)
{
    *entryPoint = nullptr;
    return CodeOf([=] { *entryPoint = new KQEntryPoint(localKQRef); });
}

void DisposeKQEntryPoint(KQEntryPoint** entryPoint)
{
    if (KQEntryPoint* const old = std::exchange(*entryPoint, nullptr))
        old->Dispose();
}

MgErr ReserveKQEPDS(KQEntryPoint* entryPoint, DSHeader** header, OrNull<const TDR* const**> paramTDs)
{
    if (!entryPoint) {
        *header = nullptr;
        return kUnspecifiedErr;
    }
    if (paramTDs)
        *paramTDs = entryPoint->ParamTDs();
    return entryPoint->ReserveDS(header);
}

MgErr ReleaseKQEPDS(KQEntryPoint* entryPoint, DSHeader* header)
{
    return entryPoint ? entryPoint->ReleaseDS(header) : kUnspecifiedErr;
}
