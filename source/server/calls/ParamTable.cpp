#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "server/calls/CallKQ.h"
#include "server/refs/KQRef.h"

static MgErr Missing(const char* report)
{
    DBG_REPORT(kDWarn, report);
    return kFailureErr;
}

// Prepares the reference's call record for new values. After a call the record keeps the values that it was filled with.
static MgErr PrepareForCall(const KQRef& ref, bool remote)
{
    if (remote)
        return ref.proxyCaller ? kNoErr : Missing("KQRefGetKQParamTable: pxCaller not set up for remote call");
    if (!ref.proxyArgument || !ref.proxyCaller)
        return Missing("KQRefGetKQParamTable: pxCaller not set up for local call");
    auto* const async = static_cast<ProxyCallerAsyncRef*>(ref.proxyCaller->Header()->proxyCallerRef);
    if (!async)
        return Missing("Async Ref was NULL");
    if (async->Stage() == ProxyCallerAsyncRef::kNNRunning || async->InSyncGo())
        return kWrongStateErr;  // the record holds the values of a call that still runs
    return async->TransitionTo(ProxyCallerAsyncRef::kIdle, kNoErr, "");
}

MgErr KQRefGetKQParamTable(uint32_t reservedRef, OrNull<KQParamTable**> table, OrNull<DSHeader**> header, bool asIs, bool remote)
{
    const ThMutexHolder holder(gKQRefMutex);
    const KQRef* const record = ResolveKQRef(reservedRef);
    if (!record)
        return kBadKQRefErr;
    if (record->app->IsThisApp() == remote)
        return kArgErr;
    if (record->reservation != kKQRefReserved)
        return kNotReservedErr;
    if (record->refFlags & kKQRefClonesHere)
        return kArgErr;
    if (!asIs)
        if (const MgErr err = PrepareForCall(*record, remote))
            return err;
    if (!record->proxyCaller)
        return kFailureErr;
    if (header)
        *header = record->proxyCaller->Header();
    if (table)
        *table = record->proxyCaller->Header()->paramTable;
    return kNoErr;
}
