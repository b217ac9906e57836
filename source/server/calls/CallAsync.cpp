#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "server/calls/CallRecord.h"
#include "server/refs/TemporaryRef.h"
#include "server/running/RunKQMethod.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "units/Gexon.h"

static MgErr Start(uint32_t ref, const KQCallParams& params, ProxyCallerAsyncRef::Callback callback, void* userData)
{
    Gexon* const unit = TargetKQ(ref);
    if (!unit)
        return kBadKQRefErr;
    DSHeader* header = nullptr;
    if (const MgErr err = KQRefGetKQParamTable(ref, nullptr, &header, false))
        return err;
    for (const KQCallParam& param : params)
        if (int32_t terminal = 0; const MgErr err = MatchKQCallParam(param, TDRFunction(unit->GetCPTM()), &terminal)) {
            DBG_REPORT(kDWarn, "Call Instrument: Param " << param.name.c_str() << " not found");
            return err;
        }
    if (const MgErr err = CallRecord(header, unit->GetCPTM()).Fill(params))
        return err;
    auto* const async = static_cast<ProxyCallerAsyncRef*>(header->proxyCallerRef);
    async->cbak = callback;
    async->uDat = userData;
    return async->TransitionTo(ProxyCallerAsyncRef::kNNRunning, kNoErr, "");
}

MgErr CallInstrumentAsync(ConstPath path, OrNull<ProxyCallerAsyncRef::Callback> callback, void* argument, uint32_t* ref, KQRefReservation* reservation,
                          const KQCallParams& params)
{
    *ref = 0;
    if (!gEditorJQContext)
        return kBadAppRefErr;
    TemporaryRef opened(gEditorJQContext->GetImportedHandle(), path);
    if (opened.Error())
        return opened.Error();
    ReservedForCall reserved(opened.Ref());
    if (reserved.Error())
        return reserved.Error();
    if (const MgErr err = CodeOf([&] { return Start(opened.Ref(), params, callback, argument); }))
        return err;
    *reservation = reserved.Before();
    reserved.Keep();
    *ref = opened.Take();
    return kNoErr;
}

// May also be called in the callback. The data space is still in use then, so KQRefRelease only posts the release.
MgErr CleanupAfterCallInstrumentAsyncCore(uint32_t ref, KQRefReservation reservation)
{
    if (ref != gMustPostThisKQRefRelease)
        // An error doesn't matter: the release also gives up the reservation.
        (void)KQRefSetRefReservation(ref, reservation);
    return KQRefRelease(ref);
}

static void SetControl(uint32_t ref, const KQCallParam& param)
{
    if (param.isOutput)
        DBG_REPORT(kDWarnInternal, "It doesn't make sense to supply output parameters for an asynchronous KQ call, but whatever...");
    if (param.index >= 0) {
        DBG_REPORT(kDWarn, "CallKQAsynchronously does not yet support supplying parameters by index; implement it if you need it.");
        throw JQExcept(kArgErr, "CallKQAsynchronously does not support supplying parameters by index.", __FILE__, __LINE__);
    }
    if (!param.data)
        return;
    AutoDSHandle<LStrHandle> name;
    OrThrow(LStrFromPtr(name.Slot(), int32_t(param.name.size()), param.name.data()));
    OrThrow(KQRefSetControlValueFromC(ref, name, param.type, param.data, nullptr));
}

void CallKQAsynchronously(uint32_t ref, const KQCallParams& params, bool waits, bool releases, OrNull<MethAsyncRef**> async)
{
    for (const KQCallParam& param : params)
        SetControl(ref, param);
    uint8_t flags[] = {waits, releases};
    JQObjParamRec parameters[3];  // the first is for a result
    for (int32_t i = 0; i < 2; i++) {
        parameters[i + 1].type = GetBoolTD();
        parameters[i + 1].data = &flags[i];
    }
    MethodOutcome outcome{.mayWait = async != nullptr};
    const JQMethCallRec run{.method = kRunMethod, .count = std::size(parameters), .parameters = parameters, .caller = kLocalCaller};
    const MgErr err = KQRefDoMethod(ref, run, &outcome);
    if (async)
        *async = outcome.async;
    OrThrow(err);
}
