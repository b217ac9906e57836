#include "server/proxy/ProxyCallerAsyncRef.h"
#include "context/ContextApi.h"
#include "core/Surely.h"
#include "exec/calls/SynchGo.h"
#include "exec/dataspace/DataSpace.h"
#include "remotecall/ServerLog.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"
#include <algorithm>

static std::vector<KQParam> ParamsOf(OrNull<KQParamTable*> table)
{
    return table ? std::vector<KQParam>(table->Params(), table->Params() + table->count) : std::vector<KQParam>();
}

ProxyCallerAsyncRef::ProxyCallerAsyncRef(AppRefCore* app, uint32_t kqRef, DataSpace* dataSpace, OrNull<const ProxyCallerAsyncRef*> sibling)
    : AsyncRef(app), m_kqRef(kqRef), m_dataSpace(dataSpace), m_params(ParamsOf(Table())),
      m_running(sibling ? sibling->m_running : std::make_shared<std::atomic<int32_t>>(0))
{
}

KQParamTable* ProxyCallerAsyncRef::Table() const { return m_dataSpace->Header()->paramTable; }

// -- Stages

MgErr ProxyCallerAsyncRef::TransitionTo(CallStage stage, MgErr result, const std::string& errorTextOrNone)
{
    if (stage == kNNRunning && (m_stage != kIdle || !BeginCall()))
        return kWrongStateErr;
    err = result;
    (void)CodeOf([&] { eStr = errorTextOrNone; });  // without memory for the text, the error code is enough
    switch (stage) {
    case kNNRunning: return Start();
    case kKQRefDoneSuccessful:
    case kKQRefDoneErrorStop:
    case kKQRefDoneReset: End(stage); break;
    case kIdle: BecomeIdle(); break;
    }
    return kNoErr;
}

MgErr ProxyCallerAsyncRef::Start()
{
    constexpr int32_t kEnqueues = 1;
    Gexon* const unit = m_dataSpace->Header()->unit;
    unit->SetExecState((unit->m_execution.GetKQExecState() & ~kKQIdle) | kKQActive, false);
    m_turn++;
    SetStage(kNNRunning);
    Surely([&] {
        TSrvrLog(kLogServer, "Starting KQ call", "kqRef=0x%08lx; ds=0x%lx: \"%s\"", static_cast<unsigned long>(m_kqRef),
                 reinterpret_cast<unsigned long>(m_dataSpace), unit->m_identity.GetDelimitedName().c_str());
    });
    AddAsyncRef(this);  // added before the start, since the call may end at once
    GoDS(m_dataSpace, unit->m_priority, kEnqueues);
    return kNoErr;
}

// Ends the call and runs its callback. During the callback the data space is still in use, so a release of the reference waits for the main
// loop.
void ProxyCallerAsyncRef::End(CallStage doneStage)
{
    (void)RemoveAsyncRef(apro, this);
    pTab = Table();
    SetStage(doneStage);
    EndCall();  // before the callback, which may start the next call
    if (cbak) {
        if (gMustPostThisKQRefRelease)
            DBG_REPORT(kDWarnInternal, "ProxyCallerAsyncRef::TransitionTo : Not handling multiple KQRefs to postpone close");
        const uint32_t outer = gMustPostThisKQRefRelease.exchange(m_kqRef);
        Surely([&] { cbak(this, uDat); });
        gMustPostThisKQRefRelease = outer;
    }
    BecomeIdle();
    err = kNoErr;
    eStr.clear();
}

void ProxyCallerAsyncRef::BecomeIdle()
{
    if (m_stage == kIdle)
        return;
    std::ranges::copy(m_params, Table()->Params());
    SetStage(kIdle);
}

// -- The other operations

void ProxyCallerAsyncRef::UserCancel()
{
    if (m_stage == kNNRunning)
        ContextResetDataSpace(m_dataSpace, 0);
    else
        DBG_REPORT(kDPrintf, "ProxyCallerAsyncRef: call to " << m_kqRef << " " << m_dataSpace->Header()->unit << " no longer in progress");
}

void ProxyCallerAsyncRef::Finish(MgErr, const std::string&, OrNull<ConnInfo*>) { DBG_REPORT(kDWarnInternal,
    "ProxyCallerAsyncRef::Finish: who called me??"); }

void ProxyCallerAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (ProxyCallerAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; vRef=" << m_kqRef << "\n\t\tpTab="
                                                                         << static_cast<const void*>(pTab) << "; stag=" << int32_t(m_stage));
}

// -- Starting by refnum

MgErr KQRefStartProxyCall(uint32_t reservedRef, ProxyCallerAsyncRef** out)
{
    *out = nullptr;
    const KQRef* const record = ResolveKQRef(reservedRef);
    if (!record || record->kqroFlags & kKqroMarked)
        return kBadKQRefErr;
    if (!record->app->IsThisApp())
        return kArgErr;
    if (record->app->GetContext()->IsRemoteExecution())
        return kNotInThisSystemErr;
    if (record->reservation != kKQRefReserved)
        return kNotReservedErr;
    if (!record->targetKQ || record->targetKQ->m_flags6 & kKQBeingDisposedOf)
        return kBadKQRefErr;  // the proxy caller may no longer be bound to the unit, whose last calls are ending
    auto* const async = record->proxyCaller ? static_cast<ProxyCallerAsyncRef*>(record->proxyCaller->Header()->proxyCallerRef) : nullptr;
    if (!async)
        return kArgErr;
    const MgErr err = async->TransitionTo(ProxyCallerAsyncRef::kNNRunning, kNoErr, "");
    *out = err ? nullptr : async;
    return err;
}
