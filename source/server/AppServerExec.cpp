#include "server/AppServerExec.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/PanelData.h"
#include "components/IJQMain.h"
#include "server/InternalCommands.h"
#include "server/refs/CallGate.h"
#include "server/refs/KQRef.h"
#include "server/refs/KQRefCloseBatch.h"
#include "server/NetworkServers.h"
#include "server/objects/JQObjRef.h"
#include "server/calls/CallKQ.h"
#include "server/cinterface/MainCall.h"
#include "server/posted/PostedRefs.h"
#include "server/ProjRef.h"
#include "server/proxy/PxCallers.h"
#include "server/running/RunKQMethod.h"
#include "server/ThisApp.h"
#include "units/Gexon.h"
#include "units/KQReservation.h"

static void MarkKQRefAndPostEnd(uint32_t ref)
{
    {
        const ThMutexHolder holder(gKQRefMutex);
        KQRef* const record = ResolveKQRef(ref);
        if (!record)
            return;
        const PausedCalls calls(*record);
        record->kqroFlags |= kKqroMarked;
    }
    if (Component<IJQMain>::Get().PostUserEvent(kDestroyKQRefEvent, {ref}, false))
        DBG_REPORT(kDWarn, "A reference to a unit can't be released, because memory is short");
}

void HandleDestroyKQRef(const uint32_t args[8]) { (void)KQRefDestroyMessage(args[0]); }

// -- Runs in the data space of a reference

static MgErr RunForRef(DataSpace* dataSpace)
{
    if (!DSHasKQRef(dataSpace))
        return kBadKQRefErr;
    const Gexon* const unit = dataSpace->Header()->unit;
    if (!IsRunnableKQType(unit->Kind()))
        return kWrongKQKindErr;
    TargetExecBehavior* const behavior = unit->GetContext()->ExecBehavior();
    return behavior ? behavior->Go(dataSpace) : kWrongStateErr;
}

// Every run passes here, also one that a development host starts. A second one would queue the data space's element twice.
static MgErr PrepareForRef(Gexon* unit, DataSpace* dataSpace)
{
    KQRef* const ref = DSHasKQRef(dataSpace);
    if (!ref)
        return kBadKQRefErr;
    if (!IsRunnableKQType(unit->Kind()))
        return kNoErr;
    if (IsKqroReentrantTargetRunning(ref)) {
        DBG_REPORT(kDPrintf, "KqroDoRunCommand: " << unit << " can not be run. This target KQ is already active");
        return kWrongStateErr;
    }
    KqroDoRunCommand(ref);
    NoteStarter(unit);
    DSHeader* const header = dataSpace->Header();
    if (header->paramTable)
        header->paramTable->flags = 0;
    header->prefEClass = int8_t(unit->m_prefExecSystem);
    header->priority = uint8_t(unit->m_priority);
    unit->m_execution.AdjustPriority();
    return kNoErr;
}

static ProxyCallerAsyncRef* CallIn(void* ref) { return static_cast<ProxyCallerAsyncRef*>(ref); }

namespace {

class AppServerExec final : public IAppServerExec {
    int32_t AppServerActive() override { return gKQRefJar.Size() > 0 || Component<IRemoteCallServer>::Get().IsConnected(); }
    void AppServerShutDown(OrNull<JQContext*> context) override { Component<IRemoteCallServer>::Get().ShutDown(context); }
    void UninitCIntToKQServer() override { StopCInterface(); }

    ThisApp* CreateThisApp(JQContext& context) override { return gAppRefJar.IsValid() ? new (std::nothrow) ThisApp(&context) : nullptr; }
    void DeleteThisApp(ThisApp* app) override { delete app; }
    uint32_t GetSelfRef(ThisApp* app) override { return app->GetSelfRef(); }
    int32_t NAppRefs(OrNull<ThisApp*> app) override { return app ? app->NumAppRefs() : 0; }
    JQContext* GetContextFromAppRef(uint32_t ref) override { return ::GetContextFromAppRef(ref); }
    MgErr IntCmds_CallCommand(const char* command, OrNull<JqVariant*> in, OrNull<JqVariant**> out) override
    {
        return ::IntCmds_CallCommand(command, in, out);
    }

    bool IsLocalKQRef(uint32_t ref) override { return ::IsLocalKQRef(ref); }
    Gexon* TargetKQ(uint32_t ref) override { return ::TargetKQ(ref); }
    DataSpace* TargetDS(uint32_t ref) override { return ::TargetDS(ref); }
    MgErr KQRefGetByPtr(Gexon* unit, uint32_t* ref, uint32_t kqRefOptions, OrNull<void*> errorPStr, OrNull<void*> callerUnit) override
    {
        return ::KQRefGetByPtr(unit, ref, KQRefOptions(kqRefOptions), static_cast<PStr>(errorPStr), static_cast<Gexon*>(callerUnit));
    }
    MgErr KQRefGetKQParamTable(uint32_t ref, OrNull<KQParamTable**> table, OrNull<DSHeader**> header, Bool32 asIs) override
    {
        return ::KQRefGetKQParamTable(ref, table, header, asIs);
    }
    MgErr KQRefGetAttribute(uint32_t ref, int32_t property, void* value, const uint32_t* propMethOptions, OrNull<void*> unused,
                            OrNull<void*> unused2) override
    {
        return ::KQRefGetAttribute(ref, uint32_t(property), value, PropMethOptions(*propMethOptions).Has(PropMethOptions::kLocalCaller) ? kLocalCaller : Caller());
    }
    MgErr KQRefRelease(uint32_t ref) override { return ::KQRefRelease(ref); }
    MgErr ProjRefRelease(uint32_t ref) override { return ::ProjRefRelease(ref); }
    MgErr JQAppRefRelease(uint32_t ref) override { return ::JQAppRefRelease(ref); }
    MgErr JQObjRefRelease(uint32_t ref) override { return ::JQObjRefRelease(ref); }
    void KQRefDestroy(uint32_t ref) override { MarkKQRefAndPostEnd(ref); }
    void KQRefDestroyMessage(uint32_t ref) override { (void)::KQRefDestroyMessage(ref); }
    bool IsGetKQRefEventProc(void* proc) override { return proc == reinterpret_cast<void*>(GetKQRefEventProc); }
    void CallAllAutoKQRefReleaseProcs() override { ::CallAllAutoKQRefReleaseProcs(); }
    MgErr ReleaseKQReferenceFromAppRef(uint32_t ref) override
    {
        KQRef* const record = ResolveKQRef(ref);
        return record ? record->app->Release(record) : kNoErr;
    }

    bool KQHasReferences(Gexon* unit, OrNull<void*> int32Count) override { return ::KQHasReferences(unit, static_cast<int32_t*>(int32Count)); }
    bool GetJQObjClassTDR(Gexon* unit, TDR* type) override { return *type = ::GetJQObjClassTDR(unit), type->IsValid(); }
    void DisposeKQRefList(Gexon* unit) override { (void)::DisposeKQRefList(unit); }
    void CleanUpKQObjReferences(Gexon* unit) override
    {
        (void)::CleanUpKQObjReferences(unit);
        if (unit->Kind() == kPxCallerKQ)
            DetachAllFrom(unit);
    }
    void UpdateKQRefsTargetDS(Gexon* unit, DataSpace* old) override { (void)::UpdateKQRefsTargetDS(unit, old); }
    bool DSHasKQRef(OrNull<DataSpace*> dataSpace) override { return ::DSHasKQRef(dataSpace); }
    void ForgetDSInKQRefList(DataSpace* dataSpace) override { ::ForgetDSInKQRefList(dataSpace); }

    bool IsKqroReentrantTargetRunning(OrNull<DataSpace*> dataSpace) override
    {
        const ThMutexHolder holder(gKQRefMutex);
        return ::IsKqroReentrantTargetRunning(::DSHasKQRef(dataSpace));
    }
    MgErr KqroDoRunCommand(DataSpace* dataSpace) override { return RunForRef(dataSpace); }
    MgErr KqroLocalGoRights(Gexon* unit, DataSpace* dataSpace) override { return PrepareForRef(unit, dataSpace); }
    void KqroKQBecomeIdle(OrNull<DataSpace*> dataSpace) override
    {
        ShrinkFPDCOData(dataSpace);  // first, because the next run may begin as soon as the reference isn't marked as running
        ::KqroKQBecomeIdle(::DSHasKQRef(dataSpace));
    }

    bool ProxyCallerAsyncRef_InSyncGo(OrNull<void*> proxyCallerRef) override { return proxyCallerRef && CallIn(proxyCallerRef)->InSyncGo(); }
    void ProxyCallerAsyncRef_RawSetStage(OrNull<void*> proxyCallerRef, bool succeeded) override
    {
        if (proxyCallerRef)
            CallIn(proxyCallerRef)->RawSetStage(succeeded);
    }
    void ProxyCallerAsyncRef_SetInSyncGo(OrNull<void*> proxyCallerRef, bool on) override
    {
        if (proxyCallerRef)
            CallIn(proxyCallerRef)->SetInSyncGo(on);
    }
    void PxCallerDone(DataSpace* dataSpace, bool wasReset) override { ::PxCallerDone(dataSpace, wasReset); }
    void ResetPxCaller(DataSpace* dataSpace) override { ::ResetPxCaller(dataSpace); }

    KQRefCloseBatchManager* CreateKQRefCloseBatchManager(bool start) override
    {
        return new (std::nothrow) KQRefCloseBatchManager(start, true);
    }
    MgErr KQRefCloseBatchManager_Finish(OrNull<KQRefCloseBatchManager*> batch) override { return batch ? batch->Finish(), kNoErr : kNoErr; }
    MgErr KQRefCloseBatchManager_GetError(OrNull<KQRefCloseBatchManager*> batch) override { return batch ? batch->GetError() : kMemErr; }
    int32_t KQRefCloseBatchManager_StripDyingKQPtrFromBatches(Gexon* unit) override { return KQRefCloseBatchManager::StripDyingKQPtrFromBatches(unit); }
    void DeleteKQRefCloseBatchManager(OrNull<KQRefCloseBatchManager*> batch) override { delete batch; }
};

}  // namespace

IAppServerExec* GetAppServerExecInterface()
{
    static constinit AppServerExec server;
    return &server;
}
